#!/usr/bin/env bash
# A small order book in one file: filled, joined, grouped and changed by SQL, by several programs.
set -euo pipefail
file=$1/orders.krv
rm -f "$file"

show() { printf '\n%s\n' "$1"; }

show "Customers and their orders are stored in $file:"
Pallix "$file" <<'SQL'
CREATE TABLE customers (id INTEGER PRIMARY KEY, name VARCHAR(30), city VARCHAR(30));
CREATE TABLE orders (id AUTOINC PRIMARY KEY, customer INTEGER, item VARCHAR(30), pieces INTEGER, price MONEY, ordered DATE);
CREATE INDEX by_customer ON orders (customer);

START TRANSACTION;
INSERT INTO customers (id, name, city) VALUES (1, 'Anna Berg', 'Ulm');
INSERT INTO customers (id, name, city) VALUES (2, 'Bruno Cole', 'Lyon');
INSERT INTO customers (id, name, city) VALUES (3, 'Clara Dahl', 'Ulm');
INSERT INTO orders (customer, item, pieces, price, ordered) VALUES (1, 'Lamp', 2, 39.90, '2024-03-01');
INSERT INTO orders (customer, item, pieces, price, ordered) VALUES (1, 'Shelf', 1, 120.00, '2024-03-04');
INSERT INTO orders (customer, item, pieces, price, ordered) VALUES (2, 'Lamp', 1, 39.90, '2024-03-05');
INSERT INTO orders (customer, item, pieces, price, ordered) VALUES (3, 'Chair', 4, 65.50, '2024-03-09');
COMMIT;
SQL

show "Who ordered what:"
Pallix "$file" <<'SQL'
SELECT c.name, o.item, o.pieces, o.pieces * o.price AS total
FROM customers c INNER JOIN orders o ON c.id = o.customer ORDER BY total DESC
SQL

show "By city, after lamps became cheaper:"
Pallix "$file" <<'SQL'
UPDATE orders SET price = 29.90 WHERE item = 'Lamp';
SELECT c.city, COUNT(*) AS orders, SUM(o.pieces * o.price) AS total
FROM customers c INNER JOIN orders o ON c.id = o.customer GROUP BY c.city
SQL

show "Two programs take orders at once; a third reads the book:"
writers=()
for customer in 2 3; do
  for piece in 1 2 3 4 5; do
    echo "INSERT INTO orders (customer, item, pieces, price) VALUES ($customer, 'Cup', $piece, 4.50);"
  done | Pallix "$file" >/dev/null &
  writers+=($!)
done
for writer in "${writers[@]}"; do wait "$writer"; done
Pallix "$file" <<'SQL'
SELECT item, COUNT(*) AS orders, SUM(pieces) AS pieces FROM orders GROUP BY item
SQL
