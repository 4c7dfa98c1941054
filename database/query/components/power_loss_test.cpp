// Databases after the power went, after a program was killed, and on disks that fail. The system
// writes data in any order, except that a program can wait until they are on the disk. Here the
// writes are recorded, and some of them get lost. When a program is killed, none of the writes that
// it has made is lost.

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <filesystem>
#include <fstream>
#include <functional>
#include <iterator>
#include <random>
#include <sstream>
#include <string>
#include <vector>

#include "database.h"
#include "query.h"
#include "table.h"
#include "test_files.h"

namespace {

struct Write {
  bool isSync;  // everything before it is on the disk
  size_t place;
  std::string bytes;
};
bool isRecording = false;
std::vector<Write> writes;

// Writes that the disk refuses. A full one still takes what fits into the file.
struct Trouble {
  std::function<bool(size_t number)> refuses;
  int reason = EIO;
  size_t seen = 0;

  bool IsNext(int file, off_t end) {
    struct stat status;
    if (!refuses) return false;
    if (reason == ENOSPC && fstat(file, &status) == 0 && end <= status.st_size) return false;
    if (!refuses(seen++)) return false;
    errno = reason;
    return true;
  }
};
Trouble trouble;

std::atomic<size_t> writesToLive = SIZE_MAX;  // then the program is killed

}  // namespace

// Replaces the function of the C library.
extern "C" ssize_t pwrite(int file, const void* bytes, size_t size, off_t place) {
  if (writesToLive-- == 0) _exit(0);
  if (trouble.IsNext(file, place + static_cast<off_t>(size))) return -1;
  if (isRecording)
    writes.push_back(
        {false, static_cast<size_t>(place), std::string(static_cast<const char*>(bytes), size)});
  return syscall(SYS_pwrite64, file, bytes, size, place);
}
extern "C" int fallocate(int file, int mode, off_t place, off_t size) {
  if (trouble.IsNext(file, place + size)) return -1;
  if (isRecording) writes.push_back({false, static_cast<size_t>(place + size), {}});
  return static_cast<int>(syscall(SYS_fallocate, file, mode, place, size));
}
extern "C" int fdatasync(int file) {
  if (trouble.reason != ENOSPC && trouble.IsNext(file, 0)) return -1;
  if (isRecording) writes.push_back({true, 0, {}});
  return 0;
}

namespace krv {
namespace {

class PowerLoss : public testing::Test {
 protected:
  PowerLoss() {
    database.SetDatabaseName("Company");
    database.SilentMode = true;
    database.OnNeedRepair = [](TKRVDatabase&, bool& repair) { repair = true; };
  }

  static void Execute(const std::string& script) {
    TKRVQuery query;
    query.SetDatabaseName("Company");
    query.SetSQL(script);
    query.ExecSQL();
  }
  void Run(const std::string& file, const std::string& script) {
    database.SetDatabaseFileName(file);
    Execute(script);
    database.Close();
  }
  std::string Read(const std::string& file, const std::string& select) {
    database.SetDatabaseFileName(file);
    const std::string row = Ask(select);
    database.Close();
    return row;
  }
  static std::string Ask(const std::string& select) {
    TKRVQuery query;
    query.SetDatabaseName("Company");
    query.SetSQL(select);
    query.Open();
    std::string row;
    for (const auto& field : query.Fields()) row += field->AsString() + " ";
    return row;
  }

  // Runs the script with its writes recorded, and gives the file as it was before. `then` follows
  // when `onEnd` was called, in the same connection.
  std::string Record(
      const std::string& file, const std::string& script,
      const std::function<void()>& onEnd = [] {}, const std::string& then = {}) {
    std::ifstream before(file, std::ios::binary);
    const std::string image = (std::ostringstream() << before.rdbuf()).str();
    writes.clear();
    isRecording = true;
    database.SetDatabaseFileName(file);
    database.Open();
    Execute(script);
    onEnd();
    if (!then.empty()) Execute(then);
    database.Close();
    isRecording = false;
    return image;
  }

  // A content that the disk may have when the power goes after `count` writes.
  std::string Lose(const std::string& image, size_t count) {
    const auto end = writes.begin() + static_cast<ptrdiff_t>(count);
    const auto sync = std::find_if(std::make_reverse_iterator(end), writes.rend(),
                                   [](const Write& write) { return write.isSync; });
    const auto safe = static_cast<size_t>(writes.rend() - sync);
    std::bernoulli_distribution arrives(std::uniform_real_distribution(0.1, 0.9)(random));
    return Apply(image, count, [&](size_t i) { return i < safe || arrives(random); });
  }

  // The image with those of the first `count` writes that are kept.
  static std::string Apply(std::string image, size_t count,
                           const std::function<bool(size_t)>& keeps) {
    for (size_t i = 0; i < count; ++i) {
      const auto& [isSync, place, bytes] = writes[i];
      if (isSync || !keeps(i)) continue;
      image.resize(std::max(image.size(), place + bytes.size()));
      image.replace(place, bytes.size(), bytes);
    }
    return image;
  }

  TKRVDatabase database;
  std::mt19937 random;
};

// With so many tables, their list takes several pages, which don't reach the disk together.
TEST_F(PowerLoss, LeavesTheRowsOfTablesThatAreChanged) {
  const TestFile file, lost;
  database.SetDatabaseFileName(file.path);
  database.CreateDatabase();
  std::string script = "CREATE TABLE t (id AUTOINC PRIMARY KEY, name VARCHAR(9), note MEMO);";
  for (int i = 0; i < 20; ++i) script += "CREATE TABLE o" + std::to_string(i) + " (a INTEGER);";
  script += "START TRANSACTION;";
  for (int i = 0; i < 200; ++i)
    script += "INSERT INTO t (name, note) VALUES ('name', 'some text');";
  Run(file.path, script + "COMMIT FLUSH");
  const std::string check = "SELECT COUNT(*), SUM(id), COUNT(name), MIN(note) FROM t";
  const std::string rows = Read(file.path, check);

  for (const char* change :
       {"ALTER TABLE t ADD (x INTEGER); INSERT INTO o1 SELECT id FROM t",
        "SELECT * INTO t FROM t; INSERT INTO o1 SELECT id FROM t",
        "DROP TABLE o2; CREATE INDEX i ON t (name); RENAME TABLE o3 TO other"}) {
    const std::string image = Record(file.path, change);
    ASSERT_GT(writes.size(), 10u) << change;
    for (int trial = 0; trial < 40; ++trial) {
      const size_t count = std::uniform_int_distribution<size_t>(1, writes.size())(random);
      std::ofstream(lost.path, std::ios::binary) << Lose(image, count);
      std::string found;
      try {
        found = Read(lost.path, check);
      } catch (const std::exception& error) {
        found = error.what();
      }
      EXPECT_EQ(found, rows) << change << ", after " << count << " of " << writes.size();
    }
  }
}

// A commit's journal lies where the one before had its own, and reaches the disk in any order with the
// header that names it.
TEST_F(PowerLoss, KeepsWhatWasFlushedWhenItCutsTheNextCommit) {
  const TestFile file, lost;
  for (const bool multiUser : {false, true})
    for (const std::string end : {"COMMIT FLUSH", "COMMIT"}) {
      SCOPED_TRACE(end + (multiUser ? ", one of many users" : ", the only user"));
      std::filesystem::remove(file.path);
      database.MultiUser = multiUser;
      database.SetDatabaseFileName(file.path);
      database.CreateDatabase();
      std::string script =
          "CREATE TABLE t (id AUTOINC PRIMARY KEY, name VARCHAR(9), points INTEGER);";
      for (int i = 0; i < 300; ++i) script += "INSERT INTO t (name, points) VALUES ('old', 1);";
      Run(file.path, script);

      size_t flushed = 0;
      const std::string image = Record(
          file.path, "START TRANSACTION; UPDATE t SET name = 'new'; COMMIT FLUSH",
          [&] { flushed = writes.size(); }, "START TRANSACTION; UPDATE t SET points = 2; " + end);
      ASSERT_GT(writes.size(), flushed + 3);
      for (int trial = 0; trial < 40; ++trial) {
        const size_t count = std::uniform_int_distribution(flushed, writes.size())(random);
        std::ofstream(lost.path, std::ios::binary) << Lose(image, count);
        EXPECT_EQ(Read(lost.path, "SELECT COUNT(*) FROM t WHERE name = 'new'"), "300 ")
            << "after " << count - flushed << " of " << writes.size() - flushed;
      }
    }
}

// A program that is killed leaves a file that needs no repair.
TEST_F(PowerLoss, IsNoneWhenAProgramIsKilledAtAnyWrite) {
  const TestFile file, killed;
  database.SetDatabaseFileName(file.path);
  database.CreateDatabase();
  database.SilentMode = false;
  database.MultiUser = true;
  database.OnNeedRepair = [](TKRVDatabase&, bool&) { ADD_FAILURE() << "needs a repair"; };
  std::string script = "CREATE TABLE t (id AUTOINC PRIMARY KEY, name VARCHAR(9), note MEMO);";
  for (int i = 0; i < 60; ++i) script += "INSERT INTO t (name, note) VALUES ('name', 'some text');";
  Run(file.path, script);
  const std::string check = "SELECT COUNT(*), SUM(id), COUNT(name), MIN(note) FROM t";
  const std::string rows = Read(file.path, check);

  // A new table takes the place of one of its name.
  const std::string old = Record(file.path, "SELECT * INTO n FROM t", [] {
    TKRVTable table;
    table.SetDatabaseName("Company");
    table.SetTableName("n");
    table.FieldDefs = {{.Name = "a", .DataType = ftInteger}};
    table.CreateTable();
  });
  bool wasThere = false;
  for (size_t count = 0; count <= writes.size(); ++count) {
    std::ofstream(killed.path, std::ios::binary) << Apply(old, count, [](size_t) { return true; });
    database.SetDatabaseFileName(killed.path);
    const bool isThere = database.TableExists("n");
    EXPECT_TRUE(isThere || !wasThere) << "after write " << count;
    wasThere |= isThere;
    database.Close();
  }
  EXPECT_TRUE(wasThere);

  for (const char* change :
       {"ALTER TABLE t ADD (x INTEGER)", "SELECT * INTO t FROM t", "CREATE INDEX i ON t (name)",
        "DROP INDEX t.i; CREATE TABLE u (a MEMO); RENAME TABLE u TO v; DROP TABLE v"}) {
    const std::string image = Record(file.path, change);
    for (size_t count = 0; count <= writes.size(); ++count) {
      SCOPED_TRACE(std::string(change) + ", after write " + std::to_string(count));
      std::ofstream(killed.path, std::ios::binary)
          << Apply(image, count, [](size_t) { return true; });
      EXPECT_EQ(Read(killed.path, check), rows);
    }
  }
}

// Keys that aren't in the order of the records are written once, and not with each part of the copy.
TEST_F(PowerLoss, IsNoReasonToWriteAnIndexTimeAndAgain) {
  const TestFile file;
  database.SetDatabaseFileName(file.path);
  database.CreateDatabase();
  std::string script = "CREATE TABLE t (id INTEGER, mixed INTEGER); INSERT INTO t VALUES (0, 0);";
  for (int rows = 1; rows < 100'000; rows *= 2) {
    const std::string next = "id + " + std::to_string(rows);
    script += "INSERT INTO t SELECT " + next + ", (" + next + ") * 7919 - (" + next +
              ") * 7919 / 10007 * 10007 FROM t;";
  }
  Run(file.path, script);
  const std::string check = "SELECT COUNT(*), MAX(id) FROM t WHERE mixed = 3";
  const std::string rows = Read(file.path, check);
  const auto countBytes = [&](const std::string& change) {
    Record(file.path, change);
    size_t bytes = 0;
    for (const Write& write : writes) bytes += write.bytes.size();
    return bytes;
  };
  const size_t apart = countBytes("ALTER TABLE t ADD (a INTEGER)") +
                       countBytes("CREATE INDEX i ON t (mixed); CREATE UNIQUE INDEX u ON t (id)");
  EXPECT_LT(countBytes("ALTER TABLE t ADD (b INTEGER)"), apart * 3 / 2);
  EXPECT_ANY_THROW(Run(file.path, "ALTER TABLE t MODIFY (id LOGICAL)")) << "they are the same";
  EXPECT_EQ(Read(file.path, check), rows);
}

// Whichever writes the disk refuses, once, twice or from then on: what failed has changed nothing, and
// what was done is there.
TEST_F(PowerLoss, IsNoneWhenTheDiskRefusesWrites) {
  const char* const changes[] = {"UPDATE t SET name = 'other'",
                                 "DELETE FROM t WHERE id > 20 AND id < 180",
                                 "INSERT INTO t (name, note) SELECT name, note FROM t",
                                 "ALTER TABLE t ADD (x INTEGER)",
                                 "SELECT * INTO t FROM t WHERE id < 90",
                                 "TRUNCATE TABLE t",
                                 "CREATE INDEX i ON t (name)",
                                 "START TRANSACTION; UPDATE t SET note = 'third text'; DELETE FROM "
                                 "t WHERE id < 9; COMMIT FLUSH"};
  const std::string check = "SELECT COUNT(*), SUM(id), MAX(name), MAX(note) FROM t";
  for (const bool multiUser : {true, false}) {
    const TestFile original, file;
    const auto startAnew = [&] {
      std::filesystem::copy_file(original.path, file.path,
                                 std::filesystem::copy_options::overwrite_existing);
    };
    database.MultiUser = multiUser;
    database.SetDatabaseFileName(original.path);
    database.CreateDatabase();
    std::string script =
        "CREATE TABLE t (id AUTOINC PRIMARY KEY, name VARCHAR(9), note MEMO); START TRANSACTION;";
    for (int i = 0; i < 200; ++i)
      script += "INSERT INTO t (name, note) VALUES ('name', 'some text');";
    Run(original.path, script + "COMMIT");
    const std::string before = Read(original.path, check);
    for (const std::string change : changes) {
      startAnew();
      Run(file.path, change);
      const std::string after = Read(file.path, check);
      // How many writes there were.
      const auto tryWith = [&](const std::function<bool(size_t)>& refuses, int reason) -> size_t {
        startAnew();
        database.SetDatabaseFileName(file.path);
        database.Open();
        trouble = {refuses, reason};
        bool isDone = true;
        try {
          Execute(change);
        } catch (const std::exception&) {
          isDone = false;
        }
        const size_t writes = trouble.seen;
        if (database.InTransaction()) {
          try {
            database.Rollback();
          } catch (const std::exception&) {
            // The change is rolled back as soon as the disk takes writes.
          }
        } else if (change.ends_with("FLUSH")) {
          isDone = true;  // but perhaps not on the disk
        }
        const std::string& expected = isDone ? after : before;
        EXPECT_EQ(Ask(check), expected) << "while the disk is as it is";
        trouble = {};
        EXPECT_EQ(Ask(check), expected);
        EXPECT_EQ(
            Ask("UPDATE t SET name = name; INSERT INTO t (id) VALUES (999); DELETE FROM t WHERE "
                "id = 999;" +
                check),
            expected);
        database.Close();
        EXPECT_EQ(Read(file.path, check), expected) << "when the file is opened again";
        return writes;
      };
      for (const int reason : {EIO, ENOSPC}) {
        const std::string when = change + (multiUser ? ", one of many users" : ", the only user") +
                                 ", reason " + std::to_string(reason);
        for (const size_t count : {size_t{1}, size_t{2}, size_t{3}, SIZE_MAX})
          for (size_t first = 0, writes = 1; first < writes && !HasFailure(); ++first) {
            SCOPED_TRACE(when + ": " + std::to_string(count) + " from " + std::to_string(first));
            writes = tryWith([&](size_t i) { return i >= first && i - first < count; }, reason);
          }
        for (unsigned seed = 0; seed < 20 && !HasFailure(); ++seed) {
          SCOPED_TRACE(when + ": at random, seed " + std::to_string(seed));
          std::minstd_rand dice(seed);
          std::bernoulli_distribution isRefused(0.1 + seed % 4 * 0.2);
          tryWith([&](size_t) { return isRefused(dice); }, reason);
        }
      }
    }
  }
}

// As on a network drive that is away for a moment.
TEST_F(PowerLoss, LeavesAMemoToBePostedAgain) {
  const TestFile file;
  database.SetDatabaseFileName(file.path);
  database.MultiUser = true;
  database.CreateDatabase();
  Execute("CREATE TABLE t (id AUTOINC PRIMARY KEY, note MEMO); INSERT INTO t (note) VALUES ('a')");
  TKRVTable table;
  table.SetDatabaseName("Company");
  table.SetTableName("t");
  table.Open();
  for (const bool isNew : {false, true}) {
    size_t refusals = 0;
    for (bool isRefused = true; isRefused && !HasFailure(); refusals += isRefused) {
      SCOPED_TRACE((isNew ? "new, from write " : "edited, from write ") + std::to_string(refusals));
      const std::string note(5000 + refusals, 'x');
      isNew ? table.Append() : table.Edit();
      table.FieldByName("note").SetAsString(note);
      trouble = {[=](size_t i) { return i >= refusals; }};
      try {
        table.Post();
      } catch (const std::exception&) {
      }
      trouble = {};
      isRefused = table.State() != dsBrowse;
      EXPECT_EQ(table.FieldByName("note").AsString(), note);
      if (isRefused) table.Post();
      EXPECT_EQ(Ask("SELECT note FROM t WHERE id = " + table.FieldByName("id").AsString()),
                note + " ");
    }
    EXPECT_GT(refusals, 1u);
  }
  table.Close();
  database.Close();
}

// The next repair deletes the files of a killed one, however early that was killed. Other files
// stay.
TEST_F(PowerLoss, LeavesNoHalfOfARepair) {
  for (const char* password : {"", "secret"}) {
    const TestFile file;
    database.Settings.Password.Text = password;
    database.SetDatabaseFileName(file.path);
    database.CreateDatabase();
    Run(file.path, "CREATE TABLE t (a INTEGER); INSERT INTO t VALUES (7)");
    const std::string copy = file.path + ".tmp", others = copy + "2";
    {
      TKRVDatabase other;
      other.SetDatabaseName("Other");
      other.SetDatabaseFileName(others);
      other.Settings.Password.Text = "another";
      other.CreateDatabase();
    }
    std::string errors;
    for (size_t count = 0; count < 12; ++count) {
      const pid_t child = fork();
      if (child == 0) {
        writesToLive = count;
        database.RepairDatabase(errors);
        _exit(1);
      }
      int status = 0;
      waitpid(child, &status, 0);
      ASSERT_EQ(status, 0) << "it has not been killed";
      EXPECT_TRUE(std::filesystem::exists(copy)) << count;
      EXPECT_TRUE(database.RepairDatabase(errors)) << errors;
      EXPECT_FALSE(std::filesystem::exists(copy)) << "killed before write " << count;
      EXPECT_TRUE(std::filesystem::exists(others));
      EXPECT_EQ(Read(file.path, "SELECT a FROM t"), "7 ");
    }
    std::filesystem::remove(others);
  }
}

}  // namespace
}  // namespace krv
