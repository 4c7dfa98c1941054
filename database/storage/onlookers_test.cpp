// Onlookers: while a program uses a database file alone, others may open it to read.

#include <signal.h>

#include <cstring>
#include <functional>
#include <map>
#include <stdexcept>
#include <utility>

#include "retry.h"
#include "test_processes.h"

namespace krv {
namespace {

// Each test runs a writer in a process of its own and looks at the same database from another. The
// two share no objects but those in Shared, by which they tell each other how far they are.
class Onlookers : public TProcessesTest {
 protected:
  void ChangeAllAlike(std::atomic<int>& committed) const;
  static int ReadAlike(Cursor& log);
  // The number of the next record.
  static int ReadNext(Cursor& log) {
    // The end of the table and a failed read both give -1, which no test writes as a number.
    return log.GetRecord(TKRVGetMode::Next) == TKRVGetResult::Ok ? log.Integer(1) : -1;
  }
  pid_t StartSingleUser(const std::function<void(TKRVLocalSession&)>& work) const {
    return Start([&] {
      TKRVLocalSession session;
      Connect(session, false);
      work(session);
    });
  }

  // Makes two processes take turns.
  class Steps {
   public:
    // Steps must be reached in rising order. Await also passes if a later step has been reached,
    // so a process that comes late misses nothing.
    void Reach(int step) const { *step_ = step; }
    void Await(int step) const {
      while (*step_ < step) std::this_thread::yield();
    }

   private:
    Shared<std::atomic<int>> step_;
  };
};

TEST_F(Onlookers, ReadWhileASingleUserWrites) {
  CreateDatabase();
  const Shared<std::atomic<int>> written;
  const pid_t writer = StartSingleUser([&](TKRVLocalSession& session) {
    CreateTable(session, "Log");
    Cursor log(session, "Log");
    for (int i = 1;; ++i) {
      // The number is published only after Insert has returned, so a reader may count on at least
      // that many records.
      log.Insert(i, std::string(50, 'x') + std::to_string(i));
      *written = i;
    }
  });
  while (*written == 0) std::this_thread::yield();

  TKRVLocalSession session;
  Connect(session, false);
  EXPECT_TRUE(session.ReadOnly);
  Cursor log(session, "Log");
  for (int round = 0; round < 20; ++round) {
    // Read before the records are counted: the writer goes on meanwhile, so the count may be
    // higher, but not lower.
    const int before = *written;
    EXPECT_GE(log.GetRecordCount(), before);
    while (*written < before + 20) std::this_thread::yield();
  }
  EXPECT_THROW(log.Insert(0, "mine"), EKRVException);
  TKRVLocalCursor other(session, "Other");
  TKRVFieldDefs fields;
  fields.AddFieldDef("ID", AdvancedType::Integer);
  EXPECT_EQ(ErrorOf([&] { other.CreateTable(fields); }), 20251);

  // The writer's loop has no end, so it has to be killed.
  kill(writer, SIGKILL);
  WaitFor(writer);
  int count = 0;
  for (log.SetToBegin(); log.GetRecord(TKRVGetMode::Next) == TKRVGetResult::Ok;)
    EXPECT_EQ(log.Text(2), std::string(50, 'x') + std::to_string(++count));
  // The kill may fall between an insert and its publication, so one record more than published is
  // right, too.
  EXPECT_GE(count, *written);
}

// A statement that reads several tables opens the second one while it holds off the writer's commits.
TEST_F(Onlookers, OpenTablesWhileASingleUserWaitsToCreateOne) {
  CreateDatabase();
  const Steps steps;
  const pid_t writer = StartSingleUser([&](TKRVLocalSession& session) {
    for (const char* name : {"First", "Second"}) CreateTable(session, name);
    steps.Reach(1);
    steps.Await(2);
    const auto sleep = SleepBetweenTries;
    // Replaced in the writer's process only. Its first pause shows that it has met the read lock
    // and is waiting, which is the moment that the test needs.
    SleepBetweenTries = [&](auto pause) {
      steps.Reach(3);
      sleep(pause);
    };
    CreateTable(session, "Third");
  });
  steps.Await(1);
  TKRVLocalSession session;
  Connect(session, false);
  Cursor first(session, "First");
  ASSERT_TRUE(first.LockTable(TKRVTableLockType::Read));
  steps.Reach(2);
  steps.Await(3);
  // From here on, any wait in this process fails the test: the writer waits for the lock held
  // here, so neither opening the second table nor listing the tables may wait for the writer.
  const auto sleep = std::exchange(SleepBetweenTries, [](auto) { FAIL() << "waits"; });
  EXPECT_EQ(Cursor(session, "Second").GetRecordCount(), 0);
  EXPECT_EQ(session.GetTablesList().size(), 2u);
  SleepBetweenTries = sleep;
  first.UnlockTable(TKRVTableLockType::Read);
  EXPECT_EQ(WaitFor(writer), 0);
  EXPECT_EQ(session.GetTablesList().size(), 3u);
}

// Nothing keeps a single user from changing and replacing tables that others have open.
TEST_F(Onlookers, LearnThatASingleUserHasReplacedATable) {
  CreateDatabase();
  const Steps steps;
  const pid_t writer = StartSingleUser([&](TKRVLocalSession& session) {
    const auto create = [&](int batch) {
      CreateTable(session, "Log");
      Cursor log(session, "Log");
      for (int i = 0; i < 1000; ++i) log.Insert(batch, std::string(50, 'x'));
    };
    create(1);
    steps.Reach(1);
    steps.Await(2);
    // Done while the other process has the table open. That cursor must still read afterwards, and
    // one opened later must know the new index.
    Cursor(session, "Log").AddIndex({{.Name = "ByBatch"}, {{.Name = "Batch"}}});
    steps.Reach(3);
    steps.Await(4);
    // The new table gets the old one's name but other records, batch 2 instead of 1, so a cursor
    // that mixed them up would show it.
    TKRVLocalCursor(session, "Log").DeleteTable();
    create(2);
    steps.Reach(5);
  });
  steps.Await(1);
  TKRVLocalSession session;
  Connect(session, false);
  Cursor old(session, "Log");
  steps.Reach(2);
  steps.Await(3);
  ASSERT_EQ(old.GetRecord(TKRVGetMode::Next), TKRVGetResult::Ok);
  EXPECT_EQ(Cursor(session, "Log").IndexDefs.GetCount(), 2u);
  steps.Reach(4);
  steps.Await(5);
  EXPECT_EQ(ErrorOf([&] { old.GetRecord(TKRVGetMode::Next); }), 20280);
  Cursor log(session, "Log");
  EXPECT_EQ(ReadNext(log), 2);
  // Nor does it show what stands in its pages now, though all of that is in memory.
  for (log.SetToBegin(); log.GetRecord(TKRVGetMode::Next) == TKRVGetResult::Ok;) {
  }
  // The error must come each time, not just at the first read after the change.
  for (int i = 0; i < 30; ++i) EXPECT_EQ(ErrorOf([&] { old.GetRecord(TKRVGetMode::Next); }), 20280);
  EXPECT_EQ(ErrorOf([&] { old.GetRecordCount(); }), 20280);
  EXPECT_EQ(log.GetRecordCount(), 1000);
  EXPECT_EQ(WaitFor(writer), 0);
}

// As ALTER TABLE does: the old table is deleted a moment later, or never if the program is killed.
TEST_F(Onlookers, LearnThatATableHasLostItsNameToAnother) {
  CreateDatabase();
  const Steps steps;
  const pid_t writer = StartSingleUser([&](TKRVLocalSession& session) {
    // Log holds the number 1 and the unfinished table the number 2. After the exchange, a cursor
    // newly opened on Log must therefore read 2.
    const std::string names[] = {"Log", std::string(1, TKRVLocalSession::kUnfinishedTable) + "Log"};
    for (int i = 0; i < 2; ++i) {
      CreateTable(session, names[i].c_str());
      Cursor(session, names[i].c_str()).Insert(i + 1, "");
    }
    steps.Reach(1);
    steps.Await(2);
    TKRVLocalCursor log(session, names[0]), copy(session, names[1]);
    for (TKRVLocalCursor* table : {&log, &copy}) {
      table->Exclusive = true;
      table->Open();
    }
    log.ExchangeNames(copy);
    steps.Reach(3);
  });
  steps.Await(1);
  TKRVLocalSession session;
  Connect(session, false);
  Cursor old(session, "Log");
  EXPECT_EQ(old.GetRecordCount(), 1);
  steps.Reach(2);
  steps.Await(3);
  // The table that this cursor opened still exists, but under the other name, and that is enough
  // for the error.
  EXPECT_EQ(ErrorOf([&] { old.GetRecord(TKRVGetMode::Next); }), 20280);
  Cursor log(session, "Log");
  EXPECT_EQ(ReadNext(log), 2);
  EXPECT_EQ(WaitFor(writer), 0);
}

TEST_F(Onlookers, TellARenamedTableFromTheNextOneOfItsName) {
  CreateDatabase();
  const Steps steps;
  const pid_t writer = StartSingleUser([&](TKRVLocalSession& session) {
    for (int i = 1; i <= 2; ++i) {
      CreateTable(session, "Log");
      Cursor(session, "Log").Insert(i, "");
      // The first round reaches 1 and awaits 2, the second reaches 3 and awaits 4. So the rename
      // comes after the test has opened the first table, and the writer stays until both are read.
      steps.Reach(2 * i - 1);
      steps.Await(2 * i);
      if (i == 1) TKRVLocalCursor(session, "Log").RenameTable("Older");
    }
  });
  steps.Await(1);
  TKRVLocalSession session;
  Connect(session, false);
  Cursor old(session, "Log");
  steps.Reach(2);
  steps.Await(3);
  Cursor log(session, "Log");
  // Unlike an exchange of names, a rename leaves the open cursor valid: it goes on with its own
  // table, not with the new Log.
  EXPECT_EQ(ReadNext(old), 1);
  EXPECT_EQ(ReadNext(log), 2);
  steps.Reach(4);
  EXPECT_EQ(WaitFor(writer), 0);
}

// A single user changes all records with each commit, so that they have one number at any time.
constexpr int kAlike = 500;

void Onlookers::ChangeAllAlike(std::atomic<int>& committed) const {
  TKRVLocalSession session;
  Connect(session, false);
  if (session.ReadOnly) throw std::runtime_error("read-only");
  // A writer started after another was killed finds the table and goes on with its records.
  if (!session.TableExists("Log")) {
    CreateTable(session, "Log");
    Cursor log(session, "Log");
    session.StartTransaction();
    for (int i = 0; i < kAlike; ++i) log.Insert(0, std::string(50, 'x'));
    session.Commit();
  }
  Cursor log(session, "Log");
  for (;; ++committed) {
    session.StartTransaction();
    for (log.SetToBegin(); log.GetRecord(TKRVGetMode::Next) == TKRVGetResult::Ok;) {
      std::memcpy(log.old.get(), log.buffer.get(), log.RecordSize());
      log.Edit();
      // The counter rises only after the commit, so all records of a transaction get the same
      // number. A writer killed between the two leaves them one ahead, and the next one writes
      // that number again.
      log.Set(1, committed + 1);
      log.Post(false);
    }
    session.Commit();
  }
}

// The number that all records have.
int Onlookers::ReadAlike(Cursor& log) {
  // The lock is held for the whole pass, since a commit between two reads would mix numbers
  // without any fault of the file.
  if (!log.LockTable(TKRVTableLockType::Read)) throw std::runtime_error("locked");
  std::map<int, int> found;
  for (log.SetToBegin(); log.GetRecord(TKRVGetMode::Next) == TKRVGetResult::Ok;)
    ++found[log.Integer(1)];
  log.UnlockTable(TKRVTableLockType::Read);
  // With 500 records of number 7 the result is 7. With 300 of 7 and 200 of 8 it throws "half a
  // transaction: 7x300 8x200". Missing records fail as well.
  if (found.size() == 1 && found.begin()->second == kAlike) return found.begin()->first;
  std::string text = "half a transaction:";
  for (const auto& [number, records] : found)
    text += ' ' + std::to_string(number) + 'x' + std::to_string(records);
  throw std::runtime_error(text);
}

TEST_F(Onlookers, SeeWholeTransactionsOfASingleUser) {
  CreateDatabase();
  const Shared<std::atomic<int>> committed;
  const pid_t writer = Start([&] { ChangeAllAlike(*committed); });
  while (*committed == 0) std::this_thread::yield();

  // Two onlookers, which leave the writer no pause.
  RunAll(false, 2, [&](int) {
    TKRVLocalSession session;
    Connect(session, false);
    Cursor log(session, "Log");
    // At least 50 rounds, and as many more as it takes for the writer to commit three times:
    // readers that shut it out would never finish.
    for (int round = 0, first = *committed; round < 50 || *committed < first + 3; ++round) {
      const int before = *committed;
      if (ReadAlike(log) < before) throw std::runtime_error("an old transaction");
    }
  });
  kill(writer, SIGKILL);
  WaitFor(writer);
}

// Onlookers can't roll back an unfinished commit.
TEST_F(Onlookers, SeeWholeTransactionsOfASingleUserWhoIsKilled) {
  constexpr int kRounds = 20;
  CreateDatabase();
  const Shared<std::atomic<int>> committed;
  int interrupted = 0;
  for (int round = 0; round < kRounds; ++round) {
    const int first = *committed;
    const pid_t writer = Start([&] { ChangeAllAlike(*committed); });
    while (*committed < first + 2) std::this_thread::yield();
    TKRVLocalSession session;
    const auto read = [&] {
      // Does nothing while the session is connected, so the second read of a round uses the
      // session that was open when the writer died.
      session.SetConnected(true);
      EXPECT_FALSE(session.NeedsRepair);
      Cursor log(session, "Log");
      return ReadAlike(log);
    };
    Name(session, false);
    ASSERT_GE(read(), first);
    // Looks for a commit under way, to kill the writer in the middle of it. The limit keeps the
    // test going if none is seen.
    for (int looks = 0; looks < 100000 && !IsBeingWritten(); ++looks) {
    }
    kill(writer, SIGKILL);
    WaitFor(writer);
    // Asked again once the writer is gone, as it may have finished the commit between the last
    // look and the kill.
    interrupted += IsBeingWritten();
    const int last = read();
    // What was published must be there. One more is possible, if the kill came just after a
    // commit.
    EXPECT_GE(last, *committed);
    // A session that opens the file only now must come to the same transaction as the one that was
    // there before the kill.
    session.SetConnected(false);
    session.ReadOnly = true;
    EXPECT_EQ(read(), last) << "also when the file is opened now";
  }
  // Only printed, not checked, because it depends on timing. With 0, the rounds haven't tried the
  // case that the test is about.
  std::cout << interrupted << " of " << kRounds << " killed in the middle of a commit" << std::endl;
}

}  // namespace
}  // namespace krv
