// Databases after the power went, and after a program was killed. The system writes what programs gave
// it in any order, but for what they waited for: here the writes are recorded, and some of them get
// lost. Of a killed program, none does that it had made.

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <functional>
#include <iterator>
#include <random>
#include <string>
#include <vector>

#include "database.h"
#include "query.h"
#include "test_files.h"

namespace {

struct Write {
  bool isSync;  // everything before it is on the disk
  size_t place;
  std::string bytes;
};
bool isRecording = false;
std::vector<Write> writes;

}  // namespace

// In place of the C library's.
extern "C" ssize_t pwrite(int file, const void* bytes, size_t size, off_t place) {
  if (isRecording)
    writes.push_back(
        {false, static_cast<size_t>(place), std::string(static_cast<const char*>(bytes), size)});
  return syscall(SYS_pwrite64, file, bytes, size, place);
}
extern "C" int fallocate(int file, int mode, off_t place, off_t size) {
  if (isRecording) writes.push_back({false, static_cast<size_t>(place + size), {}});
  return static_cast<int>(syscall(SYS_fallocate, file, mode, place, size));
}
extern "C" int fdatasync(int) {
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
    TKRVQuery query;
    query.SetDatabaseName("Company");
    query.SetSQL(select);
    query.Open();
    std::string row;
    for (const auto& field : query.Fields()) row += field->AsString() + " ";
    query.Close();
    database.Close();
    return row;
  }

  // Runs the script with its writes recorded, and gives the file as it was before. `then` follows
  // when `onEnd` was called, in the same connection.
  std::string Record(
      const std::string& file, const std::string& script,
      const std::function<void()>& onEnd = [] {}, const std::string& then = {}) {
    std::ifstream before(file, std::ios::binary);
    const std::string image(std::istreambuf_iterator<char>(before), {});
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

  // What the disk may have when the power goes after `count` writes.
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

}  // namespace
}  // namespace krv
