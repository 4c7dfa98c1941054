// Everyday queries and changes through the query component, beside sqlite3 on the same data in the
// same process. Both are timed by the processor, from the text to the last row; a ratio below 1
// means that ours is faster.
//
//   build/bench/queries [ROWS [WORD]]    200000 rows; with a word, the queries that contain it,
//                                         for longer

#include <sqlite3.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <ctime>
#include <filesystem>
#include <random>
#include <regex>
#include <string>

#include "database.h"
#include "query.h"

namespace {

// t is large; its columns c and r name rows of the smaller tables. $ stands for a random number
// below the size of c.
constexpr const char* kQueries[] = {
    "SELECT * FROM t WHERE id = $",
    "SELECT COUNT(*), SUM(t.w) FROM c JOIN t ON t.id = c.id + 1",
    "SELECT COUNT(*), SUM(t.w) FROM c JOIN t ON t.id BETWEEN c.id AND c.id + 2",
    "SELECT COUNT(*), SUM(t.w) FROM t JOIN c ON c.id = t.w + 1",
    "SELECT COUNT(*), SUM(t.w) FROM c JOIN t ON t.id = c.id OR t.v = c.id",
    "SELECT r.name, COUNT(*) FROM t, r, c WHERE t.c = c.id AND c.r = r.id GROUP BY r.name",
    "SELECT t.id, c.name FROM t, r, c WHERE t.c = c.id AND c.r = r.id AND r.id = 3 AND t.w < 50",
    "SELECT t.id, r.name FROM t, r, c WHERE t.c = c.id AND c.r = r.id AND t.id = $",
    "SELECT t.id, c.name FROM c JOIN t ON t.c = c.id WHERE c.id = $",
    "SELECT t.id, c.name FROM c JOIN t ON t.w = c.id WHERE c.id = $",
    "SELECT t.id, c.name FROM c LEFT JOIN t ON t.c = c.id WHERE t.id = $",
    "SELECT b.name FROM t a JOIN t b ON b.id = a.v WHERE a.id = $",
    "SELECT COUNT(*) FROM t a JOIN t b ON b.id = a.v WHERE a.w < 100",
    "SELECT COUNT(*) FROM t JOIN c ON t.c = c.id",
    "SELECT c.name, SUM(t.w) FROM t JOIN c ON t.c = c.id GROUP BY c.name",
    "SELECT c.id FROM c LEFT JOIN t ON t.c = c.id WHERE t.id IS NULL",
    "SELECT COUNT(*) FROM t LEFT JOIN c ON c.id = t.w + 4500 WHERE c.id IS NULL",
    "SELECT id FROM c WHERE id NOT IN (SELECT c FROM t)",
    "SELECT COUNT(*) FROM t WHERE w NOT IN (SELECT id FROM c WHERE r = 3)",
    "SELECT id FROM c WHERE NOT EXISTS (SELECT * FROM t WHERE t.c = c.id)",
    "SELECT COUNT(*) FROM t WHERE c IN (SELECT id FROM c WHERE r = 3)",
    "SELECT id, (SELECT COUNT(*) FROM t WHERE t.c = c.id) FROM c",
    "SELECT id FROM c x WHERE id < 40 AND EXISTS (SELECT * FROM t JOIN c ON c.r = t.w WHERE c.id = "
    "x.id)",
    "SELECT COUNT(*) FROM c WHERE EXISTS (SELECT * FROM (SELECT w, COUNT(*) n FROM t GROUP BY w) g "
    "WHERE g.w = c.id)",
    "SELECT id FROM c WHERE EXISTS (SELECT * FROM t WHERE t.c = c.id AND t.w > c.r)",
    "SELECT id FROM c WHERE EXISTS (SELECT * FROM t WHERE t.c = c.id AND t.r = c.r AND t.v > 9)",
    "SELECT id FROM c WHERE EXISTS (SELECT * FROM t WHERE t.id > 20 * c.id AND t.w <> c.r)",
    "SELECT id FROM r WHERE EXISTS (SELECT * FROM t WHERE UPPER(t.name) = UPPER(r.name))",
    "SELECT * FROM (SELECT id, 1 + w AS x FROM t) d WHERE d.id = $",
    "SELECT COUNT(*) FROM t WHERE v BETWEEN $ AND 50000",
    "SELECT SUM(v) FROM t WHERE v BETWEEN $ AND 30000",
    "SELECT SUM(w) FROM t WHERE c IN (1, 5, 9, 17, $)",
    "SELECT SUM(w) FROM t WHERE v BETWEEN $ AND 30000",
    "SELECT COUNT(*) FROM t WHERE w < 500",
    "SELECT c, COUNT(*) FROM t GROUP BY c",
    "SELECT DISTINCT c FROM t",
    "SELECT COUNT(DISTINCT c) FROM t",
    "SELECT MAX(v) FROM t WHERE v < $",
    "SELECT MIN(v) FROM t WHERE c = $",
    "SELECT TOP 10 * FROM t WHERE id > $ ORDER BY id",
    "SELECT TOP 10 * FROM t ORDER BY v DESC",
    "SELECT TOP 10 * FROM t ORDER BY r DESC",
    "SELECT TOP 10 * FROM t ORDER BY v DESC, id",
    "SELECT TOP 10 * FROM t WHERE c = $ ORDER BY v DESC",
    "SELECT TOP 10 * FROM t WHERE r = 3 ORDER BY id DESC",
    "SELECT TOP 10 * FROM t ORDER BY w",
    "SELECT TOP 10 t.id, c.name FROM t JOIN c ON c.id = t.c ORDER BY t.id DESC",
    "SELECT TOP 10 t.id, c.name FROM t JOIN c ON c.id = t.c",
    "SELECT id FROM t WHERE name LIKE 'name $%'",
    "SELECT COUNT(*) FROM t WHERE name LIKE 'name 1%'",
    "SELECT id FROM t WHERE name LIKE '%$'",
    "UPDATE t SET w = w + 1",
    "UPDATE t SET v = v + 1",
    "UPDATE t SET w = w + 1 WHERE c = $",
    "DELETE FROM t WHERE w < 500",
    "DELETE FROM t WHERE c = $",
    "INSERT INTO other SELECT * FROM t",
};

std::mt19937 generator;
std::string Below(int limit) { return std::to_string(generator() % static_cast<unsigned>(limit)); }

std::string MakeData(int rows) {
  std::string script =
      "CREATE TABLE t (id INTEGER PRIMARY KEY, c INTEGER, r INTEGER, v INTEGER, w INTEGER, "
      "name VARCHAR(20));"
      "CREATE TABLE other (id INTEGER, c INTEGER, r INTEGER, v INTEGER, w INTEGER, "
      "name VARCHAR(20));"
      "CREATE TABLE c (id INTEGER PRIMARY KEY, r INTEGER, name VARCHAR(20));"
      "CREATE TABLE r (id INTEGER PRIMARY KEY, name VARCHAR(20)); START TRANSACTION;";
  const auto insert = [&](const char* table, int id, const std::string& numbers, int names) {
    script += "INSERT INTO " + std::string(table) + " VALUES (" + std::to_string(id) + ", " +
              numbers + "'name " + Below(names) + "');";
  };
  for (int i = 0; i < 20; ++i) insert("r", i, "", 1000);
  for (int i = 0; i < rows / 40; ++i) insert("c", i, Below(20) + ", ", rows);
  for (int i = 0; i < rows; ++i) {
    const std::string keys = Below(rows / 41) + ", " + Below(20) + ", ";
    insert("t", i, keys + Below(rows) + ", " + Below(1000) + ", ", 1'000'000);
  }
  return script +
         "COMMIT; CREATE INDEX t_c ON t (c); CREATE INDEX t_r ON t (r);"
         "CREATE INDEX t_v ON t (v); CREATE INDEX t_name ON t (name);";
}

std::string InPeersDialect(std::string text) {
  if (const size_t start = text.find("START TRANSACTION"); start != std::string::npos) {
    return text.replace(start, std::string_view("START").size(), "BEGIN");
  }
  return std::regex_replace(text, std::regex("TOP (\\d+) (.*)"), "$2 LIMIT $1");
}

double Seconds(auto work) {
  timespec start, end;
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &start);
  work();
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &end);
  return double(end.tv_sec - start.tv_sec) + double(end.tv_nsec - start.tv_nsec) / 1e9;
}

// The same data in both engines.
class Databases {
 public:
  explicit Databases(int rows)
      : folder_(std::filesystem::temp_directory_path() / ("queries." + std::to_string(getpid()))) {
    std::filesystem::create_directory(folder_);
    database_.SetDatabaseName("Bench");
    database_.SetDatabaseFileName((folder_ / "ours").string());
    database_.MultiUser = true;
    database_.CreateDatabase();
    database_.Open();
    query_.SetDatabaseName("Bench");
    query_.ParamCheck = false;
    sqlite3_open((folder_ / "peer").c_str(), &peer_);
    RunPeer("PRAGMA synchronous = OFF; PRAGMA case_sensitive_like = ON");
    const std::string data = MakeData(rows);
    Run(data);
    RunPeer(InPeersDialect(data));
  }
  ~Databases() {
    sqlite3_close(peer_);
    std::filesystem::remove_all(folder_);
  }

  void Run(const std::string& script) {
    query_.SetSQL(script);
    if (!query_.Run()) return;
    for (query_.First(); !query_.Eof();) query_.Next();
    query_.Close();
  }
  void RunPeer(const std::string& script) {
    if (sqlite3_exec(peer_, script.c_str(), nullptr, nullptr, nullptr) == SQLITE_OK) return;
    throw std::runtime_error(sqlite3_errmsg(peer_));
  }

 private:
  const std::filesystem::path folder_;
  krv::TKRVDatabase database_;
  krv::TKRVQuery query_;
  sqlite3* peer_ = nullptr;
};

// The best of some runs of a script that repeats the query for some milliseconds.
void Measure(Databases& databases, const std::string& query, int rows, int runs) {
  const bool changes = !query.starts_with("SELECT");
  double ours = 1e9, peers = 1e9;
  int repeats = 1;
  for (int run = 0; run < runs; ++run) {
    std::string script, peersScript;
    for (int i = 0; i < repeats; ++i) {
      const std::string text = std::regex_replace(query, std::regex("\\$"), Below(rows / 40));
      script += text + ";";
      peersScript += InPeersDialect(text) + ";";
    }
    // Changes are taken back, so that the next run finds the same rows.
    if (changes) databases.Run("START TRANSACTION"), databases.RunPeer("BEGIN");
    ours = std::min(ours, Seconds([&] { databases.Run(script); }) / repeats);
    peers = std::min(peers, Seconds([&] { databases.RunPeer(peersScript); }) / repeats);
    if (changes) databases.Run("ROLLBACK"), databases.RunPeer("ROLLBACK");
    repeats = std::clamp(static_cast<int>(0.02 / ours), 1, 500);
  }
  std::printf("%10.3f %10.3f %6.2f  %s\n", ours * 1e3, peers * 1e3, ours / peers, query.c_str());
  std::fflush(stdout);
}

}  // namespace

int main(int count, char** words) {
  const int rows = count > 1 ? std::max(std::atoi(words[1]), 100) : 200'000;
  Databases databases(rows);
  std::printf("%10s %10s %6s\n", "ours, ms", "sqlite3", "ratio");
  for (const std::string query : kQueries) {
    if (count < 3 || query.find(words[2]) != std::string::npos)
      Measure(databases, query, rows, count < 3 ? 4 : 40);
  }
}
