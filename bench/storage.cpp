// One million records of 40 bytes: inserted in a transaction, found by key in random order, walked
// in the order of an index, deleted. The same steps in sqlite3, with as many pages in memory,
// without journal and without waiting for the disk.
//
//   build/bench/storage [RECORDS]

#include <sqlite3.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <functional>
#include <iostream>
#include <numeric>
#include <random>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "cursor.h"
#include "krv_exception.h"

namespace {

using namespace krv;

// Together about 4 MB. A positive cache_size in sqlite counts pages, so kPages can be passed on as
// it is.
constexpr int kPages = 1000, kPageSize = 4096;
constexpr size_t kTextSize = 34;  // with an integer, a null byte and the closing zero: 40 bytes

// Holds each number from 1 to its size once. The steps that insert, and sqlite's that deletes,
// count up to that size instead of reading the keys, so no number may be left out.
std::vector<int32_t> keys;  // in random order; records come and go in that of their keys
const std::string kText(kTextSize - 1, 'x');

// Measure runs these in the order of declaration, and each relies on the one before: insert fills
// the empty table, find and walk read it, remove empties it, and single fills a tenth of it again.
struct Steps {
  std::function<void()> insert, find, walk, remove, single;
};

// The processor time of this process, with that in the system: other programs hardly change it.
double ProcessorSeconds() {
  timespec time;
  // Counts all threads of the process but no time spent waiting, for the disk for instance.
  clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &time);
  return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) * 1e-9;
}

// Best of three rounds.
std::vector<double> Measure(const std::function<Steps()>& open) {
  // Each step keeps its own best time, so the five may come from different rounds.
  std::vector<double> best(5, 1e9);
  for (int round = 0; round < 3; ++round) {
    // Opening is not timed. The steps of a round are destroyed at the end of the loop's body,
    // which closes and deletes their database before the next round creates one under the same
    // name.
    const Steps steps = open();
    // The same order as the columns that main prints.
    const std::function<void()>* all[] = {&steps.insert, &steps.find, &steps.walk, &steps.remove,
                                          &steps.single};
    for (size_t i = 0; i < std::size(all); ++i) {
      const double start = ProcessorSeconds();
      (*all[i])();
      best[i] = std::min(best[i], ProcessorSeconds() - start);
    }
  }
  return best;
}

// Checks in every build, unlike assert. The exception ends the whole run in main.
void Require(bool condition) {
  if (!condition) throw std::runtime_error("a wrong result");
}

std::string FileName(const std::string& name) {
  const std::string path = std::filesystem::temp_directory_path() / ("bench_" + name);
  // A database left by an interrupted run would make CREATE TABLE fail. Removing a file that does
  // not exist is no error.
  std::filesystem::remove(path);
  return path;
}

Steps Korvel(const std::string& password, bool multiUser = false) {
  // Shared by all the steps, so it lives until the last of them is gone. The cursor goes before
  // its session is disconnected, and the file is deleted last.
  struct State {
    TKRVLocalSession session;
    std::unique_ptr<TKRVLocalCursor> cursor;
    OwnedRecord record, key;
    ~State() {
      cursor.reset();
      session.SetConnected(false);
      std::filesystem::remove(session.DatabaseFileName);
    }
  };
  const auto state = std::make_shared<State>();
  TKRVLocalSession& session = state->session;
  session.DatabaseName = "bench";
  session.DatabaseFileName = FileName("korvel.krv");
  session.Password = {password, TKRVCipherType::Rijndael_128};
  session.PageSize = kPageSize;
  session.MultiUser = multiUser;
  session.CreateDatabase();
  session.SetConnected(true);

  TKRVFieldDefs fields;
  fields.AddFieldDef("ID", AdvancedType::Integer);
  fields.AddFieldDef("Name", AdvancedType::String, kTextSize);
  TKRVIndexDefs indexes;
  indexes.AddIndexDef("ByID", {{.Name = "ID"}}).Unique = true;
  state->cursor = std::make_unique<TKRVLocalCursor>(session, "Records");
  TKRVLocalCursor& cursor = *state->cursor;
  cursor.CreateTable(fields, indexes);
  cursor.Open();
  // Two buffers, so that writing a key to look for leaves the record read last alone. The cursor
  // gets a bare pointer to the first, which state keeps alive.
  state->record = cursor.AllocRecordBuffer();
  state->key = cursor.AllocRecordBuffer();
  cursor.RecordBuffer = state->record.get();

  const size_t id = cursor.FieldDefs[0].MemoryOffset, text = cursor.FieldDefs[1].MemoryOffset;
  Steps steps;
  // The lambdas reach the cursor and the session through state: capturing the local references by
  // value would copy the objects behind them.
  const auto insert = [=](size_t count) {
    TKRVLocalCursor& rows = *state->cursor;
    for (int32_t key = 1; key <= static_cast<int32_t>(count); ++key) {
      rows.InitRecord(rows.RecordBuffer);
      rows.RecordBuffer[0] = std::byte{0};
      std::memcpy(rows.RecordBuffer + id, &key, 4);
      std::memcpy(rows.RecordBuffer + text, kText.data(), kText.size());
      rows.Post(true);
    }
    // Holds only if the table was empty before, as it is when new and again after remove.
    Require(rows.GetRecordCount() == static_cast<int64_t>(count));
  };
  steps.insert = [=] {
    state->session.StartTransaction();
    insert(keys.size());
    state->session.Commit();
  };
  // No transaction is started around these. With a million keys it inserts 100000 records, with
  // fewer than ten none.
  steps.single = [=] { insert(keys.size() / 10); };
  steps.find = [=] {
    TKRVLocalCursor& rows = *state->cursor;
    rows.SetIndexName("ByID");
    for (const int32_t key : keys) {
      std::memcpy(state->key.get() + id, &key, 4);
      Require(rows.FindKey(TKRVKeyRelation::Equal, state->key.get(), 1));
      Require(std::memcmp(rows.RecordBuffer + text, kText.data(), kText.size()) == 0);
    }
  };
  steps.walk = [=] {
    TKRVLocalCursor& rows = *state->cursor;
    int64_t sum = 0;
    // No index is chosen here: the one that find has set stays in force.
    for (rows.SetToBegin(); rows.GetRecord(TKRVGetMode::Next) == TKRVGetResult::Ok;) {
      int32_t key;
      std::memcpy(&key, rows.RecordBuffer + id, 4);
      sum += key;
    }
    // The 64-bit start makes accumulate add in 64 bits; a million keys add up to 500000500000, too
    // much for an int.
    Require(sum == std::accumulate(keys.begin(), keys.end(), int64_t{0}));
  };
  steps.remove = [=] {
    TKRVLocalCursor& rows = *state->cursor;
    state->session.StartTransaction();
    rows.SetToBegin();
    rows.GetRecord(TKRVGetMode::Next);
    for (size_t i = 0; i < keys.size(); ++i) {
      rows.Delete();
      // After a deletion the loop relies on Current to load the record that follows, so the cursor
      // never has to search. The count at the end shows that each turn removed one.
      rows.GetRecord(TKRVGetMode::Current);
    }
    state->session.Commit();
    Require(rows.GetRecordCount() == 0);
  };
  return steps;
}

Steps Sqlite(const char* table) {
  struct State {
    std::string file = FileName("sqlite.db");
    sqlite3* database = nullptr;
    ~State() {
      sqlite3_close(database);
      std::filesystem::remove(file);
    }
    // Accepts several statements separated by semicolons, as the settings below need.
    void Run(const std::string& sql) const {
      if (sqlite3_exec(database, sql.c_str(), nullptr, nullptr, nullptr) != SQLITE_OK)
        throw std::runtime_error(sqlite3_errmsg(database));
    }
    // Prepares a statement and hands it to `use`.
    void With(const char* sql, const std::function<void(sqlite3_stmt*)>& use) const {
      sqlite3_stmt* statement = nullptr;
      Require(sqlite3_prepare_v2(database, sql, -1, &statement, nullptr) == SQLITE_OK);
      use(statement);
      sqlite3_finalize(statement);
    }
  };
  const auto state = std::make_shared<State>();
  Require(sqlite3_open(state->file.c_str(), &state->database) == SQLITE_OK);
  // The page size has to be set before the first table is created, so the table's statements come
  // last.
  state->Run("PRAGMA page_size=" + std::to_string(kPageSize) +
             "; PRAGMA cache_size=" + std::to_string(kPages) +
             "; PRAGMA journal_mode=OFF; PRAGMA synchronous=OFF; PRAGMA locking_mode=EXCLUSIVE;" +
             table);

  Steps steps;
  const auto insert = [=](size_t count) {
    state->With("INSERT INTO records VALUES (?, ?)", [=](sqlite3_stmt* statement) {
      for (int32_t key = 1; key <= static_cast<int32_t>(count); ++key) {
        sqlite3_bind_int(statement, 1, key);
        // SQLITE_STATIC makes sqlite use the text where it lies, without a copy; kText outlives
        // every statement.
        sqlite3_bind_text(statement, 2, kText.data(), kText.size(), SQLITE_STATIC);
        Require(sqlite3_step(statement) == SQLITE_DONE);
        // A statement that has been stepped must be reset before new values can be bound to it.
        sqlite3_reset(statement);
      }
    });
  };
  steps.insert = [=] {
    state->Run("BEGIN");
    insert(keys.size());
    state->Run("COMMIT");
  };
  // Without BEGIN sqlite makes each INSERT a transaction of its own.
  steps.single = [=] { insert(keys.size() / 10); };
  steps.find = [=] {
    state->With("SELECT name FROM records WHERE id = ?", [](sqlite3_stmt* statement) {
      for (const int32_t key : keys) {
        sqlite3_bind_int(statement, 1, key);
        Require(sqlite3_step(statement) == SQLITE_ROW);
        // Compared before the reset, which ends the life of the returned text.
        Require(kText == reinterpret_cast<const char*>(sqlite3_column_text(statement, 0)));
        sqlite3_reset(statement);
      }
    });
  };
  steps.walk = [=] {
    state->With("SELECT id, name FROM records ORDER BY id", [](sqlite3_stmt* statement) {
      int64_t sum = 0;
      while (sqlite3_step(statement) == SQLITE_ROW) {
        sum += sqlite3_column_int(statement, 0);
        // Asking for the name makes the walk visit the records too, as an index on id alone does
        // not hold it.
        Require(sqlite3_column_text(statement, 1) != nullptr);
      }
      Require(sum == std::accumulate(keys.begin(), keys.end(), int64_t{0}));
    });
  };
  steps.remove = [=] {
    state->Run("BEGIN");
    state->With("DELETE FROM records WHERE id = ?", [](sqlite3_stmt* statement) {
      // In ascending order, like the cursor's deletions, but here each record is looked up by its
      // key.
      for (int32_t key = 1; key <= static_cast<int32_t>(keys.size()); ++key) {
        sqlite3_bind_int(statement, 1, key);
        Require(sqlite3_step(statement) == SQLITE_DONE);
        sqlite3_reset(statement);
      }
    });
    state->Run("COMMIT");
  };
  return steps;
}

void Print(const char* name, const std::vector<double>& times) {
  std::printf("%-24s", name);
  for (const double time : times) std::printf("%10.3f", time);
  std::printf("\n");
  // Shows each row as soon as it is measured, even when the output goes to a file or a pipe.
  std::fflush(stdout);
}

}  // namespace

int main(int argc, char** argv) {
  // Must fit in int32_t, the type of the keys. Text that is no number reads as 0 and gives a run
  // without records.
  keys.resize(argc > 1 ? std::strtoul(argv[1], nullptr, 10) : 1000000);
  std::iota(keys.begin(), keys.end(), 1);
  // The fixed seed gives every row of the table, and every run, the same order.
  std::ranges::shuffle(keys, std::mt19937(1));
  try {
    std::printf("%zu records, processor seconds\n%24s%10s%10s%10s%10s%10s\n", keys.size(), "",
                "insert", "find", "walk", "delete", "single");
    Print("plain", Measure([] { return Korvel(""); }));
    Print("encrypted", Measure([] { return Korvel("secret"); }));
    Print("for several users", Measure([] { return Korvel("", true); }));
    Print("sqlite3, index", Measure([] {
            return Sqlite(
                "CREATE TABLE records (id INTEGER, name TEXT);"
                "CREATE UNIQUE INDEX by_id ON records (id)");
          }));
    // Such a column is the table's own key in sqlite, so no second tree has to be kept up as in
    // the row before.
    Print("sqlite3, primary key", Measure([] {
            return Sqlite("CREATE TABLE records (id INTEGER PRIMARY KEY, name TEXT)");
          }));
  } catch (const std::exception& failure) {
    std::cerr << failure.what() << std::endl;
    return 1;
  }
}
