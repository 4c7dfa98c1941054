#!/usr/bin/env bash
# SQL scripts run by Pallix and by the sqlite3 shell, each on a copy of the same data; output is
# thrown away, nothing waits for the disk, and the time to start is subtracted. A ratio below 1:
# Pallix is faster.
#   bench/sql.sh [ROWS] [LINE...]    200000 rows, all lines
set -euo pipefail
rows=${1:-200000}
shift $(($# > 0))
((${#})) || set -- insert points group join order range update delete exists copy memo clear many union except
top=$(cd "$(dirname "$0")/.." && pwd)
pallix=$top/build/bin/Pallix
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
cd "$work"

awk -v rows="$rows" '
  function any(n) { return int(rand() * n) }
  BEGIN {
    srand(1)
    print "CREATE TABLE items (id INTEGER PRIMARY KEY, kind INTEGER, price INTEGER, " \
          "name VARCHAR(20)); CREATE INDEX by_price ON items (price);" > "create.sql"
    for (i = 1; i <= rows; ++i)
      printf "INSERT INTO items VALUES (%d, %d, %d, \047name %d\047);\n", i, any(1000), any(1e6),
             any(1e6) > "rows.sql"
    for (i = 0; i < 50000; ++i)
      printf "SELECT * FROM items WHERE id = %d;\n", 1 + any(rows) > "points.sql"
  }'
{ echo "START TRANSACTION;"; cat rows.sql; echo "COMMIT;"; } >insert.sql
{ echo "BEGIN;"; cat rows.sql; echo "COMMIT;"; } >insert.sqlite.sql
echo "SELECT id FROM items WHERE id = 1;" >start.sql
echo "SELECT kind, COUNT(*), SUM(price) FROM items GROUP BY kind;" >group.sql
echo "SELECT a.id, b.name FROM items a INNER JOIN items b ON a.id = b.id;" >join.sql
echo "SELECT id, name FROM items ORDER BY name;" >order.sql
echo "SELECT id, name FROM items WHERE price >= 100000 AND price < 200000;" >range.sql
echo "UPDATE items SET price = price + 1 WHERE kind < 100;" >update.sql
echo "DELETE FROM items WHERE kind >= 100 AND kind < 200;" >delete.sql
echo "SELECT id FROM items a WHERE EXISTS" \
  "(SELECT * FROM items b WHERE b.id = a.price AND b.kind > a.kind);" >exists.sql
echo "CREATE TABLE other (id INTEGER, kind INTEGER, price INTEGER, name VARCHAR(20));" \
  "INSERT INTO other SELECT * FROM items;" >copy.sql
echo "CREATE TABLE notes (id INTEGER, note MEMO); INSERT INTO notes SELECT id, name FROM items;" \
  "INSERT INTO notes SELECT id, note FROM notes; UPDATE notes SET note = 'new';" >memo.sql
echo "DELETE FROM items;" >clear.sql
echo "SELECT name, COUNT(*), SUM(price) FROM items GROUP BY name;" >many.sql
echo "SELECT id, price FROM items UNION SELECT price, id FROM items;" >union.sql
echo "SELECT price FROM items EXCEPT SELECT id FROM items;" >except.sql

run_pallix() { "$pallix" "$1" "$2.sql" >/dev/null; }
run_sqlite() {
  local script=$2.sqlite.sql
  [[ -e $script ]] || script=$2.sql
  sqlite3 -cmd 'PRAGMA synchronous=OFF' "$1" <"$script" >/dev/null
}
# The shortest of some runs, in microseconds: run PROGRAM DATABASE LINE
run() {
  local best=999999999 start time
  for _ in 1 2 3 4 5; do
    cp "$2.$1" "work.$1"
    start=${EPOCHREALTIME/./}
    "run_$1" "work.$1" "$3"
    time=$((${EPOCHREALTIME/./} - start))
    ((time < best)) && best=$time
  done
  echo "$best"
}

for program in pallix sqlite; do
  "run_$program" "empty.$program" create
  cp "empty.$program" "full.$program"
  "run_$program" "full.$program" insert
  declare "start_$program=$(run "$program" full start)"
done
printf '%-8s %12s %12s %8s\n' "" "Pallix, ms" "sqlite3, ms" ratio
for line; do
  [[ $line == insert ]] && data=empty || data=full
  a=$(($(run pallix $data "$line") - start_pallix))
  b=$(($(run sqlite $data "$line") - start_sqlite))
  awk -v line="$line" -v a="$a" -v b="$b" \
    'BEGIN { printf "%-8s %12.1f %12.1f %8.2f\n", line, a / 1000, b / 1000, a / b }'
done
