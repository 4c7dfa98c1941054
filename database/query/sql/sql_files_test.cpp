// Scripts on database files, which other sessions use at the same time.

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <iterator>

#include "memory_manager.h"
#include "retry.h"
#include "table_maintenance.h"
#include "test_sql.h"

namespace krv {
namespace {

class SqlFiles : public testing::Test {
 protected:
  struct TFileContext : TTestContext {
    explicit TFileContext(const std::string& path) {
      file.DatabaseName = "file";
      file.DatabaseFileName = path;
      file.MultiUser = true;
      if (!std::filesystem::exists(path)) file.CreateDatabase();
      file.SetConnected(true);
    }
    TKRVLocalSession& GetSession() override { return file; }
    void StartTransaction() override { file.StartTransaction(); }
    void Commit(bool flushBuffers) override { file.Commit(flushBuffers); }
    void Rollback() override { file.Rollback(); }
    TKRVLocalSession file;
  };
  struct TUser {
    explicit TUser(const std::string& path) : context(path) {}
    std::string Run(const std::string& script) { return sql.RunSQL(script); }
    TFileContext context;
    TTestSQL sql{context};
  };

  SqlFiles() { std::filesystem::remove(path_); }
  ~SqlFiles() override { std::filesystem::remove(path_); }

  const std::string path_ = testing::TempDir() + "sql_" + std::to_string(getpid()) + ".krv";
};

TEST_F(SqlFiles, RefuseNamesThatTheyCannotHold) {
  TUser user(path_);
  std::string longest;
  for (int i = 0; i < 255; ++i) longest += "ü";
  const std::string tooLong = longest + "ü";
  const auto run = [&](std::string script) {
    const auto replace = [&](std::string_view word, const std::string& name) {
      for (size_t at; (at = script.find(word)) != std::string::npos;)
        script.replace(at, word.size(), name);
    };
    replace("LONGEST", longest);
    replace("TOO_LONG", tooLong);
    return user.Run(script);
  };
  EXPECT_EQ(run("CREATE TABLE LONGEST (LONGEST INTEGER NOT NULL PRIMARY KEY MINVALUE 1);"
                "CREATE INDEX LONGEST ON LONGEST (LONGEST DESC); INSERT INTO LONGEST VALUES (3);"
                "SELECT LONGEST AS TOO_LONG FROM LONGEST ORDER BY 1"),
            "3");
  EXPECT_EQ(run("INSERT INTO LONGEST VALUES (0)"), "error -8");
  for (const char* script :
       {"CREATE TABLE TOO_LONG (a INTEGER)", "CREATE TABLE t (TOO_LONG INTEGER)",
        "CREATE TABLE t (a INTEGER, INDEX TOO_LONG (a))", "RENAME TABLE LONGEST TO TOO_LONG",
        "CREATE INDEX TOO_LONG ON LONGEST (LONGEST)", "SELECT * INTO TOO_LONG FROM LONGEST",
        "ALTER TABLE LONGEST RENAME COLUMN LONGEST TO TOO_LONG",
        "ALTER TABLE LONGEST ADD (TOO_LONG INTEGER)"}) {
    EXPECT_EQ(run(script).substr(0, 5), "error") << script;
    EXPECT_NE(user.sql.Message().find("but 255 are the most"), std::string::npos)
        << user.sql.Message();
  }
  EXPECT_EQ(run("SELECT LONGEST FROM LONGEST"), "3");
  EXPECT_EQ(run("CREATE TABLE t (LONGEST INTEGER, a INTEGER, b INTEGER, INDEX (LONGEST, a),"
                "INDEX (LONGEST, b)); INSERT INTO t VALUES (1, 2, 3)"),
            "1 rows");
}

// Another user changes `b` and needs `a` for that: waiting for `b` with a lock on `a` would be a
// deadlock.
TEST_F(SqlFiles, ChangeATableWithoutBlockingThoseItWaitsFor) {
  TUser me(path_), other(path_);
  me.Run(
      "CREATE TABLE a (v INTEGER); INSERT INTO a VALUES (1);"
      "CREATE TABLE b (v INTEGER); INSERT INTO b VALUES (2)");
  TKRVLocalCursor a(other.context.file, "a"), b(other.context.file, "b");
  a.Open();
  b.Open();
  for (const char* change :
       {"UPDATE a SET v = (SELECT MAX(v) FROM b)", "DELETE FROM a WHERE v IN (SELECT v FROM b)"}) {
    ASSERT_TRUE(b.LockTable(TKRVTableLockType::Write, kOneTry));
    bool hasWaited = false;
    const auto sleep = std::exchange(SleepBetweenTries, [&](auto) {
      if (std::exchange(hasWaited, true)) return;
      EXPECT_TRUE(a.LockTable(TKRVTableLockType::Read, kOneTry)) << change;
      a.UnlockTable(TKRVTableLockType::Read);
      b.UnlockTable(TKRVTableLockType::Write);
    });
    EXPECT_EQ(me.Run(change), "1 rows");
    SleepBetweenTries = sleep;
    EXPECT_TRUE(hasWaited);
  }
}

TEST_F(SqlFiles, KeepNothingOfAStatementThatFailsInATransaction) {
  TUser me(path_);
  const std::string rows = me.Run(
      "CREATE TABLE a (id INTEGER PRIMARY KEY, v VARCHAR(5), m MEMO);"
      "INSERT INTO a VALUES (1, NULL, 'x'); INSERT INTO a VALUES (2, 'b', 'y');"
      "START TRANSACTION; INSERT INTO a VALUES (3, 'c', 'z'); SELECT * FROM a");
  EXPECT_EQ(rows, "1|.|x; 2|b|y; 3|c|z");
  for (const char* change : {"UPDATE a SET m = m || 'new', v = 'new', id = id + 9 / (3 - id)",
                             "INSERT INTO a SELECT 8 / id, v, m FROM a"}) {
    EXPECT_TRUE(me.Run(change).starts_with("error")) << change;
    EXPECT_EQ(me.Run("SELECT * FROM a"), rows) << change;
  }
  EXPECT_EQ(me.Run("COMMIT; SELECT * FROM a WHERE id > 0"), rows);
}

// A transaction covers a single file: changes that ROLLBACK couldn't undo are refused.
TEST_F(SqlFiles, ChangeNoOtherFileInATransaction) {
  const std::string other = path_ + "2";
  std::filesystem::remove(other);
  {
    TUser me(path_), another(other);
    me.Run("CREATE TABLE a (v INTEGER); INSERT INTO a VALUES (1)");
    another.Run("CREATE TABLE b (v INTEGER); INSERT INTO b VALUES (2)");
    const auto in = [](const std::string& file, const char* table) {
      return "\"" + file + "\"." + table;
    };
    const std::string b = in(other, "b"), own = in(path_, "a");
    for (const std::string& change :
         {"DELETE FROM " + b, "TRUNCATE TABLE " + b, "DROP TABLE " + b,
          "ALTER TABLE " + b + " ADD (x INTEGER)", "RENAME TABLE " + b + " TO c",
          "CREATE TABLE " + b + "2 (v INTEGER)"}) {
      EXPECT_EQ(me.Run("START TRANSACTION; INSERT INTO a VALUES (3); " + change), "error 30619")
          << change;
      EXPECT_NE(me.sql.Message().find("in a transaction"), std::string::npos);
      EXPECT_EQ(me.Run("SELECT COUNT(*) FROM " + b), "1") << "reading goes on";
      EXPECT_EQ(me.Run("CREATE TABLE MEMORY m (v INTEGER); DROP TABLE MEMORY m"), "0 rows");
      me.Run("ROLLBACK");
      EXPECT_EQ(me.Run("SELECT * FROM a"), "1");
    }
    // The transaction's own file is none of the others, whatever it is called.
    me.Run("START TRANSACTION; INSERT INTO a VALUES (3)");
    EXPECT_EQ(me.Run("DELETE FROM " + own), "2 rows");
    EXPECT_EQ(me.Run("ROLLBACK; SELECT * FROM " + own), "1");
    EXPECT_EQ(me.Run("UPDATE a SET v = 1 WHERE v IN (SELECT v FROM " + own + ")"), "1 rows");
    EXPECT_EQ(me.Run("DELETE FROM " + in(other, "b")), "1 rows");
  }
  std::filesystem::remove(other);
}

TEST_F(SqlFiles, KeepAllRowsInATransactionWhileOneIsEdited) {
  TUser me(path_), other(path_);
  me.Run(
      "CREATE TABLE a (id INTEGER); INSERT INTO a VALUES (1); INSERT INTO a VALUES (2);"
      "INSERT INTO a VALUES (3)");
  TKRVLocalCursor edited(other.context.file, "a");
  edited.Open();
  const CursorRecord record(edited);
  edited.SetToEnd();
  ASSERT_EQ(edited.GetRecord(TKRVGetMode::Prior), TKRVGetResult::Ok);
  edited.Edit();
  const auto sleep = std::exchange(SleepBetweenTries, [](auto) {});
  for (const char* change : {"DELETE FROM a WHERE id > 0", "DELETE FROM a", "UPDATE a SET id = 7"})
    EXPECT_EQ(me.Run(std::string("START TRANSACTION; ") + change), "error -12") << change;
  EXPECT_EQ(me.Run("DELETE FROM a WHERE id < 3"), "2 rows") << "of which none is edited";
  SleepBetweenTries = sleep;
  edited.Cancel();
  EXPECT_EQ(me.Run("COMMIT; SELECT * FROM a"), "3");
}

// Undoing the changes needs memory, too.
TEST_F(SqlFiles, TakeBackAChangeThatMeetsTheMemoryLimit) {
  TUser user(path_);
  std::string script =
      "CREATE TABLE a (id INTEGER, t VARCHAR(3000)); CREATE TABLE b (id INTEGER, t VARCHAR(3000));";
  for (int i = 0; i < 30; ++i) script += "INSERT INTO a VALUES (1, 'text');";
  user.Run(script + "START TRANSACTION");
  std::string result;
  int refusals = 0;
  for (size_t room = 20000;; room += 1000) {
    MemoryManager.MemoryLimit = MemoryManager.AllocatedSize() + room;
    result = user.Run("INSERT INTO b SELECT * FROM a");
    MemoryManager.MemoryLimit = 0;
    if (result != "error 30004") break;
    ++refusals;
    ASSERT_EQ(user.Run("SELECT COUNT(*) FROM b"), "0") << room;
  }
  EXPECT_GT(refusals, 5);
  EXPECT_EQ(result, "30 rows");
  EXPECT_EQ(user.Run("COMMIT; SELECT COUNT(*) FROM b"), "30");
}

// Makes the system refuse writes behind a given file size, as on a full disk.
class TFullDisk {
 public:
  explicit TFullDisk(uintmax_t size) : handler_(signal(SIGXFSZ, SIG_IGN)) {
    getrlimit(RLIMIT_FSIZE, &before_);
    const rlimit limit{size, before_.rlim_max};
    setrlimit(RLIMIT_FSIZE, &limit);
  }
  ~TFullDisk() {
    setrlimit(RLIMIT_FSIZE, &before_);
    signal(SIGXFSZ, handler_);
  }
  TFullDisk(const TFullDisk&) = delete;

 private:
  const sighandler_t handler_;
  rlimit before_{};
};

TEST_F(SqlFiles, KeepNoHalfOfAStatementOnAFullDisk) {
  TUser me(path_), other(path_);
  std::string script = "CREATE TABLE a (id INTEGER, m MEMO); START TRANSACTION;";
  for (int i = 0; i < 200; ++i)
    script +=
        "INSERT INTO a VALUES (" + std::to_string(i) + ", '" + std::string(12000, 'm') + "');";
  me.Run(script + "COMMIT");
  TKRVLocalCursor open(me.context.file, "a");
  open.Open();  // the program keeps what it knows of the table
  const std::string count = "SELECT COUNT(*) FROM a", check = "SELECT id FROM a WHERE m <> 'x'";
  const std::string rows = me.Run(check);

  const auto size = std::filesystem::file_size(path_);
  for (const uintmax_t end : {size / 2, size}) {
    {
      const TFullDisk disk(end);
      EXPECT_TRUE(me.Run("INSERT INTO a SELECT * FROM a").starts_with("error"));
    }
    EXPECT_EQ(me.Run(count), "200");
  }
  // There is room for some new values, but the old ones need more than these give back.
  me.Run("START TRANSACTION");
  {
    const TFullDisk disk(std::filesystem::file_size(path_) / 8 * 9);
    EXPECT_TRUE(me.Run("UPDATE a SET m = SUBSTRING(m, 1, 3500)").starts_with("error"));
  }
  EXPECT_EQ(me.Run("COMMIT"), "error 20274");
  me.Run("ROLLBACK");
  EXPECT_EQ(me.Run(check), rows);
  EXPECT_EQ(me.Run("START TRANSACTION; DELETE FROM a; COMMIT"), "200 rows");
}

TEST_F(SqlFiles, StayAsTheyAreWhenNoRowChanges) {
  TUser me(path_);
  me.Run(
      "CREATE TABLE a (id INTEGER PRIMARY KEY, v VARCHAR(5), m MEMO);"
      "INSERT INTO a VALUES (1, NULL, 'x'); INSERT INTO a VALUES (2, 'b', 'y')");
  const auto read = [&] {
    std::ifstream file(path_, std::ios::binary);
    return std::string(std::istreambuf_iterator<char>(file), {});
  };
  const std::string before = read();
  EXPECT_EQ(me.Run("UPDATE a SET v = v, id = id"), "2 rows");
  EXPECT_TRUE(read() == before);
}

// Others can use the tables even while the program keeps the query.
TEST_F(SqlFiles, LeaveTheTablesToOthersOnceTheyAreDone) {
  TUser me(path_), other(path_);
  me.Run("CREATE TABLE a (v INTEGER); INSERT INTO a VALUES (1); CREATE TABLE b (v INTEGER)");
  for (const char* script :
       {"UPDATE a SET v = (SELECT COUNT(*) FROM b)", "DELETE FROM a WHERE v IN (SELECT v FROM b)",
        "SELECT v, (SELECT COUNT(*) FROM b) FROM a WHERE v NOT IN (SELECT v FROM b)",
        "SELECT a.v FROM a, b"}) {
    EXPECT_FALSE(me.Run(script).starts_with("error")) << script;
    for (const char* name : {"a", "b"}) {
      TKRVLocalCursor table(other.context.file, name);
      table.Exclusive = true;
      const auto sleep = std::exchange(SleepBetweenTries, [](auto) {});
      EXPECT_NO_THROW(table.Open()) << script;
      SleepBetweenTries = sleep;
    }
  }
}

TEST_F(SqlFiles, ChangeAllRowsOrNone) {
  TUser me(path_), other(path_);
  EXPECT_EQ(me.Run("CREATE TABLE t (id INTEGER PRIMARY KEY, a VARCHAR(10));"
                   "INSERT INTO t VALUES (1, 'one'); INSERT INTO t VALUES (2, 'two');"
                   "INSERT INTO t VALUES (5, 'five')"),
            "3 rows");
  const std::string all = "1|one; 2|two; 5|five";
  EXPECT_EQ(me.Run("UPDATE t SET id = id + 3"), "error -8") << "2 + 3 is taken";
  EXPECT_EQ(me.Run("INSERT INTO t SELECT id * 5, 'x' FROM t"), "error -8");
  EXPECT_EQ(other.Run("SELECT * FROM t"), all);

  EXPECT_EQ(me.Run("START TRANSACTION; DELETE FROM t WHERE id < 3; INSERT INTO t VALUES (7, NULL);"
                   "SELECT * FROM t ORDER BY id"),
            "5|five; 7|.");
  EXPECT_EQ(other.Run("SELECT * FROM t"), all);
  EXPECT_EQ(me.Run("ROLLBACK; SELECT * FROM t"), all);
  EXPECT_EQ(me.Run("START TRANSACTION; UPDATE t SET a = 'new' WHERE id = 1; COMMIT WORK FLUSH"),
            "1 rows");
  EXPECT_EQ(other.Run("SELECT a FROM t WHERE id = 1"), "new");
}

// Behind START TRANSACTION, COMMIT and ROLLBACK, words without effect are passed over, but not the
// next statement when its semicolon is missing.
TEST_F(SqlFiles, PassOverNoStatementBehindAMissingSemicolon) {
  TUser me(path_);
  me.Run("CREATE TABLE t (id INTEGER)");
  const std::string insert = "INSERT INTO t VALUES (1)";
  for (const std::string& script :
       {"START TRANSACTION\n" + insert + "; COMMIT",
        "START TRANSACTION READ WRITE " + insert + "; COMMIT",
        "START TRANSACTION; COMMIT WORK " + insert,
        "START TRANSACTION; " + insert + "; ROLLBACK SELECT * FROM t"}) {
    EXPECT_EQ(me.Run(script), "error 20260") << script;
  }
  EXPECT_EQ(me.Run("START TRANSACTION ISOLATION LEVEL READ COMMITTED, READ WRITE; " + insert +
                   "; COMMIT WORK -- DELETE\n; START TRANSACTION; DELETE FROM t;"
                   "ROLLBACK TO SAVEPOINT [select]; SELECT * FROM t"),
            "1");
}

// A DELETE without a condition empties the trees of the table instead of going through its records.
TEST_F(SqlFiles, LoseAllRowsAtOnce) {
  TUser me(path_), other(path_);
  me.Run("CREATE TABLE t (id AUTOINC PRIMARY KEY, a INTEGER, note MEMO); CREATE INDEX i ON t (a)");
  const std::string note(20000, 'n');
  std::string script = "START TRANSACTION;";
  for (int i = 0; i < 500; ++i)
    script += "INSERT INTO t (a, note) VALUES (" + std::to_string(i % 7) + ", '" +
              (i % 50 ? "short" : note) + "');";
  me.Run(script + "COMMIT");
  const std::string check = "SELECT COUNT(*), MAX(id) FROM t WHERE a = 3";
  const std::string before = me.Run(check);
  EXPECT_EQ(other.Run(check), before);  // the table stays open there
  const auto size = std::filesystem::file_size(path_);

  EXPECT_EQ(me.Run("START TRANSACTION; DELETE FROM t; INSERT INTO t (a) VALUES (3)"), "501 rows");
  EXPECT_EQ(me.Run("SELECT id, a FROM t"), "501|3");
  EXPECT_EQ(other.Run(check), before);
  me.Run("ROLLBACK");
  EXPECT_EQ(me.Run(check), before);
  EXPECT_EQ(me.Run("SELECT note FROM t WHERE id = 51"), note);

  EXPECT_EQ(me.Run("DELETE FROM t"), "500 rows");
  EXPECT_EQ(other.Run(check), "0|.");
  EXPECT_EQ(other.Run(script + "COMMIT"), "500 rows");
  EXPECT_EQ(me.Run("SELECT MIN(id), COUNT(*) FROM t"), "501|500") << "the counter goes on";
  EXPECT_LT(std::filesystem::file_size(path_), size * 5 / 4) << "the old pages serve again";
}

// Numbers from all sources count, even when their rows were deleted.
TEST_F(SqlFiles, GiveNoNumberOutTwice) {
  const std::string insert = "INSERT INTO t (a) VALUES (0);", alter = "ALTER TABLE t ADD (b BYTE);";
  struct {
    std::string options, script, expected;
  } const cases[] = {
      {"", "UPDATE t SET id = 9 WHERE id = 1;" + insert, "2; 3; 9; 10"},
      {"", "DELETE FROM t WHERE id = 3;" + alter + insert, "1; 2; 4"},
      {"", "START TRANSACTION; UPDATE t SET id = 9 WHERE id = 1; ROLLBACK;" + insert, "1; 2; 3; 4"},
      {"UNIQUE", "UPDATE t SET id = NULL WHERE id = 2;" + alter + insert, ".; 1; 3; 4"},
      {"(INCREMENT -1)", "DELETE FROM t WHERE id = -3;" + alter + insert, "-4; -2; -1"},
      {"(INCREMENT -1)", "UPDATE t SET id = -9 WHERE id = -1;" + insert, "-10; -9; -3; -2"},
      {"(INCREMENT -1, INITIALVALUE 5, MINVALUE 2)", insert, "error -8"},
      // 3 is free, and the next one, after a round that began with 4.
      {"(MINVALUE 1, MAXVALUE 4, CYCLED)",
       insert + "DELETE FROM t WHERE id < 4;" + insert + insert + alter + insert, "1; 2; 3; 4"},
      // Behind 4, the counter finds the number that is free.
      {"(MINVALUE 1, MAXVALUE 4, CYCLED)", "DELETE FROM t WHERE id = 2;" + insert + insert,
       "1; 2; 3; 4"},
      {"(MINVALUE 1, MAXVALUE 4, CYCLED)", insert + insert, "error -8"},
      // Numbers of another site, and a range for this one.
      {"(MAXVALUE 9)", "UPDATE t SET id = 1000 WHERE id = 1;" + insert, "2; 3; 4; 1000"},
      {"(MAXVALUE 9)", "INSERT INTO t (id) VALUES (1000);" + alter + insert, "1; 2; 3; 4; 1000"},
      {"", "ALTER TABLE t MODIFY (id AUTOINC (MINVALUE 500, MAXVALUE 999, CYCLED));" + insert,
       "1; 2; 3; 500"},
      // A minimum that the counter can't keep to.
      {"(INITIALVALUE -4, MAXVALUE 9, CYCLED)", insert, "-3; -2; -1; 0"},
      {"(MINVALUE 10, MAXVALUE 9, CYCLED)", insert, "1; 2; 3; 4"},
      {"(INITIALVALUE -4, MAXVALUE 0)", insert, "-3; -2; -1; 0"},
      {"(INITIALVALUE -4, MAXVALUE 0)", insert + insert, "error -8"},
      {"(INCREMENT -1, INITIALVALUE 4, MINVALUE 0)", insert, "0; 1; 2; 3"},
      {"(INCREMENT -1, INITIALVALUE 4, MINVALUE 0)", insert + insert, "error -8"},
  };
  TUser me(path_), other(path_);
  for (const std::string memory : {"", "MEMORY "}) {
    for (const auto& [options, script, expected] : cases) {
      if (!memory.empty() && script.find("ROLLBACK") != script.npos) continue;
      const auto run = [&](TUser& user, std::string text) {
        for (size_t at = 0; (at = text.find(" t ", at)) != text.npos; at += memory.size() + 3)
          text.insert(at + 1, memory);
        return user.Run(text);
      };
      run(me, "CREATE TABLE t (id AUTOINC " + options +
                  (options == "UNIQUE" ? "" : " PRIMARY KEY") + ", a INTEGER);" + insert + insert +
                  insert);
      const std::string result = run(other, script);
      EXPECT_EQ(result.starts_with("error") ? result : run(me, "SELECT id FROM t ORDER BY id"),
                expected)
          << memory << options << script;
      run(me, "DROP TABLE t ;");
    }
  }
}

TEST_F(SqlFiles, StoreLargeObjectsWhateverTheirBlockSize) {
  TUser user(path_);
  for (const char* size : {"-1", "0", "1", "2000000000", "3000000000"}) {
    EXPECT_EQ(user.Run(std::string("CREATE TABLE b (m MEMO BLOBBLOCKSIZE ") + size +
                       " BLOBCOMPRESSIONALGORITHM ZLIB BLOBCOMPRESSIONMODE 1);"
                       "INSERT INTO b VALUES ('some text'); SELECT m FROM b"),
              "some text")
        << size;
    user.Run("DROP TABLE b");
  }
}

TEST_F(SqlFiles, ReadLargeObjectsOfAnyRow) {
  TUser user(path_);
  user.Run(
      "CREATE TABLE m (id INTEGER, next INTEGER, note MEMO); INSERT INTO m VALUES (1, 2, 'one');"
      "INSERT INTO m VALUES (2, 3, 'two'); INSERT INTO m VALUES (3, 1, 'three')");
  EXPECT_EQ(user.Run("SELECT id, note FROM m WHERE note LIKE 't%'"), "2|two; 3|three");
  EXPECT_EQ(user.Run("SELECT a.id, b.note FROM m a JOIN m b ON a.next = b.id ORDER BY 1"),
            "1|two; 2|three; 3|one");
  EXPECT_EQ(user.Run("SELECT id, (SELECT note FROM m b WHERE b.id = a.next) FROM m a"),
            "1|two; 2|three; 3|one");
  EXPECT_EQ(user.Run("DELETE FROM m WHERE note < 'p'; SELECT id FROM m"), "2; 3");
}

// Values go from one field to the other as they are stored, or packed anew where the types differ.
TEST_F(SqlFiles, CopyLargeObjectsBetweenFieldsOfAllKinds) {
  TUser user(path_);
  std::string columns, turned;
  for (const std::string kind :
       {"MEMO", "MEMO BLOBCOMPRESSIONALGORITHM ZLIB BLOBCOMPRESSIONMODE 1", "WIDEMEMO",
        "FORMATTEDMEMO BLOBCOMPRESSIONALGORITHM PPM BLOBCOMPRESSIONMODE 1"}) {
    const char number = static_cast<char>('0' + std::ranges::count(columns, ','));
    columns += std::string(", m") + number + " " + kind;
    turned += std::string(", m") + static_cast<char>('0' + (number - '0' + 1) % 4);
  }
  std::string script =
      "CREATE TABLE a (id INTEGER" + columns + "); CREATE TABLE b (id INTEGER" + columns + ");";
  for (const size_t size : {0, 1, 30, 5000, 110000}) {
    std::string text;
    while (text.size() < size) text += "x" + std::to_string(text.size());
    const std::string value = ", '" + text + "'";
    script +=
        "INSERT INTO a VALUES (" + std::to_string(size) + value + value + value + value + ");";
  }
  user.Run(script);
  const std::string rows = user.Run("SELECT * FROM a ORDER BY id");
  EXPECT_GT(rows.size(), 4 * 115000u);
  for (const std::string& source : {std::string("* FROM a"), "id" + turned + " FROM a",
                                    std::string("* FROM a ORDER BY id DESC"),
                                    std::string("a.* FROM a, a one WHERE one.id = 1")}) {
    user.Run("DELETE FROM b; INSERT INTO b SELECT " + source);
    EXPECT_TRUE(user.Run("SELECT * FROM b ORDER BY id") == rows) << source;
  }
  EXPECT_EQ(user.Run("INSERT INTO b SELECT * FROM b"), "5 rows");
  EXPECT_TRUE(user.Run("SELECT DISTINCT * FROM b ORDER BY id") == rows);
  EXPECT_TRUE(user.Run("SELECT * INTO c FROM a; SELECT * FROM c ORDER BY id") == rows);
  user.Run("UPDATE a SET m0 = m1, m1 = m2, m2 = m3, m3 = m0");
  EXPECT_TRUE(user.Run("SELECT * FROM a ORDER BY id") == rows);
}

TEST_F(SqlFiles, ShowATableByWhatOthersNowContain) {
  TUser me(path_), other(path_);
  me.Run(
      "CREATE TABLE t (a INTEGER); INSERT INTO t VALUES (1); INSERT INTO t VALUES (2);"
      "INSERT INTO t VALUES (3); CREATE TABLE u (b INTEGER); INSERT INTO u VALUES (1)");
  me.sql.Processor.RequestLive = true;
  EXPECT_EQ(me.Run("SELECT a FROM t WHERE EXISTS (SELECT * FROM u WHERE b = a)"), "1");
  EXPECT_EQ(other.Run("UPDATE u SET b = 3"), "1 rows");
  TKRVLocalCursor& shown = *me.sql.Processor.ExecQuery();
  EXPECT_EQ(TTestSQL::Describe(shown), "3");
  EXPECT_EQ(other.Run("INSERT INTO u VALUES (2)"), "1 rows");
  shown.SetToBegin();
  EXPECT_EQ(TTestSQL::Describe(shown), "2; 3");
}

TEST_F(SqlFiles, ReachTablesOfOtherFiles) {
  TUser user(path_);
  user.Run("CREATE TABLE t (a INTEGER); INSERT INTO t VALUES (1); INSERT INTO t VALUES (2)");
  TTestSQL memory;
  EXPECT_EQ(memory.RunSQL("SELECT a FROM [" + path_ + "].t x WHERE x.a > 1"), "2");
  EXPECT_EQ(memory.RunSQL("CREATE TABLE [" + path_ + "].u (b INTEGER)"), "0 rows");
  EXPECT_EQ(user.Run("SELECT COUNT(*) FROM u"), "0");
  EXPECT_EQ(user.Run("SELECT a INTO MEMORY kept FROM t; SELECT a FROM MEMORY kept WHERE a = 1"),
            "1");
}

// A repair leaves out as few records as possible; any other copy refuses them all.
TEST(TableCopies, LeaveOutWhatAUniqueIndexRefuses) {
  TTestContext context;
  TTestSQL sql(context);
  sql.RunSQL(
      "CREATE TABLE s (id INTEGER, v VARCHAR(3)); INSERT INTO s VALUES (1, 'a');"
      "INSERT INTO s VALUES (2, 'b'); INSERT INTO s VALUES (1, 'c'); INSERT INTO s VALUES (3, "
      "'d')");
  TKRVLocalCursor source(context.GetSession(), "s");
  source.Open();
  TKRVTableStructure structure = ReadStructure(source);
  structure.Indexes.AddIndexDef("u", {{.Name = "id"}}).Unique = true;
  TCursorRecords records(source);
  TKRVTableCopyOptions options;
  std::string log;
  const auto copy = [&] {
    records.Restart();
    return MakeTableOf(records, structure, context.GetSession(), "copy", options, log);
  };
  EXPECT_ANY_THROW(copy());
  EXPECT_NE(log.find("Duplicate found"), std::string::npos) << log;
  EXPECT_FALSE(context.GetSession().TableExists("copy"));

  log.clear();
  options.IgnoreErrors = true;
  EXPECT_FALSE(copy());
  EXPECT_NE(log.find("Record #3 was not imported"), std::string::npos) << log;
  EXPECT_EQ(sql.RunSQL("SELECT * FROM copy"), "1|a; 2|b; 3|d");
  EXPECT_EQ(sql.RunSQL("SELECT v FROM copy WHERE id = 3"), "d");
}

}  // namespace
}  // namespace krv
