#include "table_lock_manager.h"

#include <atomic>
#include <barrier>
#include <filesystem>
#include <functional>
#include <thread>

#include "retry.h"
#include "test_files.h"

namespace krv {
namespace {

using Type = TKRVTableLockType;
using std::chrono::milliseconds;

// Two processes, as far as locks can tell, with room for 500 sessions: the locks file has two
// pages.
class TableLocks : public testing::Test {
 protected:
  struct Process {
    std::unique_ptr<TKRVDiskPageManager> manager;
    TKRVTableLocksFile table;
    TKRVDatabaseTableLockManager locks;

    Process(const TestFile& file, int32_t page)
        : manager([&] {
            TKRVDiskPageManager::OpenMode mode{.multiUser = true};
            return TKRVDiskPageManager::OpenDatabaseFile(file.path, {}, mode);
          }()),
          table(*manager) {
      table.OpenFile(page);
      locks.Begin(*manager);
    }
    // Each lock is taken by a new thread: a single one would wait for itself.
    bool Lock(int32_t session, Type type) { return Lock(session, type, table); }
    bool Lock(int32_t session, Type type, const TKRVTableLocksFile& other) {
      TKRVLockAnswer answer;
      std::jthread([&] { answer = locks.LockTable(session, type, other); }).join();
      return answer == TKRVLockAnswer::Locked;
    }
    void Unlock(int32_t session, Type type) { locks.UnlockTable(session, type, table); }
    bool LockRecord(int32_t session, TKRVRecordID record) {
      return locks.LockRecord(session, table, record) == TKRVLockAnswer::Locked;
    }
  };

  int32_t CreateTable() {
    const auto manager = TKRVDiskPageManager::CreateDatabaseFile(file.path, {}, 8, 4096);
    const int32_t page = TKRVTableLocksFile(*manager).CreateFile(500);
    manager->ApplyChanges(kSystemSession);
    return page;
  }

  const TestFile file;
  const int32_t page = CreateTable();
  Process a{file, page}, b{file, page};
};

TEST_F(TableLocks, GoTogetherOrNot) {
  const Type types[] = {Type::Open,        Type::Read,  Type::Edit,
                        Type::Transaction, Type::Write, Type::Exclusive};
  // Rows: held. Columns: requested by another session, here or elsewhere.
  const char* const granted[] = {"111110", "111100", "111110", "110000", "101000", "000000"};
  for (int held = 0; held < 6; ++held)
    for (int requested = 0; requested < 6; ++requested) {
      ASSERT_TRUE(a.Lock(3, types[held]));
      for (Process* other : {&a, &b}) {
        const bool got = other->Lock(499, types[requested]);
        EXPECT_EQ(got, granted[held][requested] == '1') << held << " " << requested;
        if (got) other->Unlock(499, types[requested]);
      }
      a.Unlock(3, types[held]);
    }
}

TEST_F(TableLocks, LastUntilTheirOwnRelease) {
  // A write lock covers the read lock, which must still be there when the write lock is released.
  EXPECT_TRUE(a.Lock(1, Type::Write));
  EXPECT_TRUE(a.Lock(1, Type::Read));
  EXPECT_TRUE(a.Lock(1, Type::Read));
  a.Unlock(1, Type::Write);
  EXPECT_FALSE(b.Lock(2, Type::Write));
  a.Unlock(1, Type::Read);
  EXPECT_FALSE(b.Lock(2, Type::Write));
  a.Unlock(1, Type::Read);
  EXPECT_TRUE(b.Lock(2, Type::Write));

  EXPECT_EQ(ErrorOf([&] { a.Unlock(1, Type::Read); }), 20202);
  EXPECT_EQ(ErrorOf([&] { a.locks.UnlockTable(1, Type::Read, a.table, true); }), 0);
  EXPECT_EQ(ErrorOf([&] { a.locks.LockTable(500, Type::Open, a.table); }), 20200);
  EXPECT_TRUE(a.Lock(1, Type::Edit));
  EXPECT_FALSE(a.Lock(1, Type::Edit));
}

TEST_F(TableLocks, KeepRecordsForOneSession) {
  const TKRVRecordID first{7, 3}, second{7, 4};
  EXPECT_TRUE(a.LockRecord(1, first));
  EXPECT_FALSE(a.LockRecord(1, second));
  EXPECT_FALSE(a.LockRecord(2, first));
  EXPECT_FALSE(b.LockRecord(499, first));
  EXPECT_TRUE(b.LockRecord(499, second));
  a.locks.UnlockRecord(1, a.table);
  EXPECT_TRUE(a.LockRecord(2, first));
  EXPECT_FALSE(a.LockRecord(1, second));
}

// A transaction looks for editors only once, which may have been before the record is locked.
TEST_F(TableLocks, ATransactionThatBeginsBeforeTheRecordIsLockedComesFirst) {
  ASSERT_TRUE(a.Lock(1, Type::Edit));
  ASSERT_TRUE(b.Lock(2, Type::Transaction));
  EXPECT_FALSE(a.LockRecord(1, {7, 3}));
  EXPECT_TRUE(b.locks.FindEditors(2, b.table, {7, 3}).empty());
  b.Unlock(2, Type::Transaction);
  EXPECT_TRUE(a.LockRecord(1, {7, 3}));
}

TEST_F(TableLocks, TellWhichRecordsOthersEdit) {
  const TKRVRecordID first{7, 3}, second{7, 4};
  const auto isLocked = [&](TKRVRecordID record) {
    return !a.locks.FindEditors(1, a.table, record).empty();
  };
  ASSERT_TRUE(b.LockRecord(2, first));
  ASSERT_TRUE(a.Lock(1, Type::Transaction));
  EXPECT_TRUE(isLocked(first));
  EXPECT_FALSE(isLocked(second));
  b.locks.UnlockRecord(2, b.table);
  EXPECT_FALSE(isLocked(first));
  // From now on others can edit again.
  a.Unlock(1, Type::Transaction);
  ASSERT_TRUE(b.LockRecord(2, first));
  EXPECT_TRUE(isLocked(first));
}

TEST_F(TableLocks, EndATransactionWithoutLosingEdits) {
  ASSERT_TRUE(a.Lock(1, Type::Transaction));
  ASSERT_TRUE(a.LockRecord(1, {7, 3}));
  EXPECT_FALSE(a.LockRecord(1, {7, 4}));
  ASSERT_TRUE(b.Lock(2, Type::Read));

  // LockModifiedTables waits for the reader, but not for ever.
  milliseconds waited{0};
  std::function<void(std::chrono::microseconds)> sleep =
      std::exchange(SleepBetweenTries, [&](std::chrono::microseconds pause) {
        waited += std::chrono::duration_cast<milliseconds>(pause);
      });
  EXPECT_EQ(a.locks.LockModifiedTables(1), page);
  SleepBetweenTries = sleep;
  EXPECT_GT(waited, std::chrono::seconds(80));
  EXPECT_LT(waited, std::chrono::seconds(100));

  b.Unlock(2, Type::Read);
  EXPECT_FALSE(a.locks.LockModifiedTables(1));
  EXPECT_FALSE(b.Lock(2, Type::Read));
  a.locks.ReleaseTransactionLocks(1);
  EXPECT_TRUE(b.Lock(2, Type::Read));
  EXPECT_FALSE(b.LockRecord(2, {7, 3}));
  a.Unlock(1, Type::Edit);
  a.locks.UnlockRecord(1, a.table);
  EXPECT_TRUE(b.LockRecord(2, {7, 3}));
}

// A reader has the second table and now needs the first. A commit that waits for the second must not hold the first
// meanwhile: that would be a deadlock. Nor may it lock the first again and again, which looks like one.
TEST_F(TableLocks, OfACommitLetReadersFinish) {
  TKRVTableLocksFile second(*a.manager);
  const int32_t secondPage = second.CreateFile(500);
  a.manager->ApplyChanges(kSystemSession);
  TKRVTableLocksFile sameSecond(*b.manager);
  sameSecond.OpenFile(secondPage);

  ASSERT_TRUE(a.Lock(1, Type::Transaction));
  ASSERT_TRUE(a.Lock(1, Type::Transaction, second));
  ASSERT_TRUE(b.Lock(2, Type::Read, sameSecond));
  int tries = 0;
  const auto sleep = std::exchange(SleepBetweenTries, [&](std::chrono::microseconds) {
    if (++tries == 1) {
      ASSERT_TRUE(b.Lock(2, Type::Read));
    } else if (tries == 2) {
      EXPECT_EQ(TKRVTableWaits(*b.manager).FindElsewhere(1)->locksPage, secondPage);
      b.Unlock(2, Type::Read);
      b.locks.UnlockTable(2, Type::Read, sameSecond);
    }
  });
  EXPECT_FALSE(a.locks.LockModifiedTables(1));
  SleepBetweenTries = sleep;
  EXPECT_EQ(tries, 2);
  EXPECT_FALSE(b.Lock(2, Type::Read));
  a.locks.ReleaseTransactionLocks(1);
}

TEST_F(TableLocks, ReadersLetAWaitingWriterGoFirst) {
  ASSERT_TRUE(b.Lock(2, Type::Read));
  ASSERT_FALSE(a.Lock(1, Type::Write));
  a.locks.Await(1, Type::Write, a.table);
  // For a moment, new readers of the same process may still go first.
  std::this_thread::sleep_for(milliseconds(2));
  for (Process* process : {&a, &b}) {
    EXPECT_FALSE(process->Lock(3, Type::Read));
    // A session that has a lock may need this one before it can release that.
    ASSERT_TRUE(process->Lock(3, Type::Edit));
    EXPECT_TRUE(process->Lock(3, Type::Read));
    process->Unlock(3, Type::Read);
    process->Unlock(3, Type::Edit);
  }
  b.Unlock(2, Type::Read);
  EXPECT_TRUE(a.Lock(1, Type::Write));
  a.locks.EndWait(1);
  a.Unlock(1, Type::Write);
  EXPECT_TRUE(b.Lock(3, Type::Read));
  b.Unlock(3, Type::Read);

  // Readers don't wait for a writer that has to wait for another one.
  ASSERT_TRUE(b.Lock(2, Type::Transaction));
  ASSERT_FALSE(a.Lock(1, Type::Write));
  a.locks.Await(1, Type::Write, a.table);
  EXPECT_TRUE(b.Lock(3, Type::Read));
}

// Otherwise, each would let the other one go first.
TEST_F(TableLocks, AReaderDoesNotStandBackForAWriterWhoCameLater) {
  ASSERT_TRUE(a.Lock(1, Type::Write));
  ASSERT_FALSE(a.Lock(2, Type::Read));
  a.locks.Await(2, Type::Read, a.table);
  ASSERT_FALSE(a.Lock(3, Type::Write));
  a.locks.Await(3, Type::Write, a.table);
  std::this_thread::sleep_for(milliseconds(2));
  a.Unlock(1, Type::Write);
  EXPECT_TRUE(a.Lock(2, Type::Read));
  a.locks.EndWait(2);
  a.Unlock(2, Type::Read);
  EXPECT_TRUE(a.Lock(3, Type::Write));
  a.locks.EndWait(3);
}

TEST_F(TableLocks, WhoLetsGoWakesTheNextThread) {
  using std::chrono::steady_clock;
  constexpr std::chrono::seconds kLong{20};
  for (Process* const process : {&a, &b})
    for (const Type type : {Type::Read, Type::Transaction, Type::Write}) {
      ASSERT_TRUE(a.Lock(1, Type::Write));
      std::atomic<bool> isWaiting = false, isAwake = false;
      const auto start = steady_clock::now();
      std::jthread other([&] {
        EXPECT_FALSE(process->Lock(2, type));
        process->locks.Await(2, type, process->table);
        isWaiting = true;
        TKRVNap::OfThisThread().Sleep(kLong);
        isAwake = true;
        EXPECT_TRUE(process->Lock(2, type));
        process->locks.EndWait(2);
        process->Unlock(2, type);
      });
      while (!isWaiting) std::this_thread::yield();
      a.Unlock(1, Type::Write);
      // A thread that is only about to sleep misses a notice of another process: repeat it.
      while (!isAwake) {
        std::this_thread::sleep_for(milliseconds(20));
        if (process != &a) a.manager->ReleaseNotices().Send(page);
      }
      other.join();
      EXPECT_LT(steady_clock::now() - start, kLong);
    }
}

// Else a thread that begins one transaction after the other would always be quicker.
TEST_F(TableLocks, AfterALongTransactionOthersGoFirst) {
  const auto begins = [&] {
    return a.locks.LockTable(1, Type::Transaction, a.table) == TKRVLockAnswer::Locked;
  };
  for (Process* const process : {&b, &a}) {
    ASSERT_TRUE(begins());
    std::atomic<bool> isWaiting = false;
    std::jthread other([&, &process = *process] {
      EXPECT_TRUE(RetryWithSleep(kLongestWait, [&] {
        if (process.locks.LockTable(2, Type::Transaction, process.table) == TKRVLockAnswer::Locked)
          return true;
        process.locks.Await(2, Type::Transaction, process.table);
        isWaiting = true;
        return false;
      }));
      process.locks.EndWait(2);
    });
    while (!isWaiting) std::this_thread::yield();
    std::this_thread::sleep_for(milliseconds(5));
    a.locks.ReleaseTransactionLocks(1);
    EXPECT_FALSE(begins());
    a.locks.ReleaseTransactionLocks(1);
    other.join();
    process->locks.ReleaseTransactionLocks(2);
    EXPECT_TRUE(begins());
  }
}

// Else each of several threads would give way to the next one, and the table would stay unused.
TEST_F(TableLocks, AfterALongTransactionThoseWhoWaitLaterDontGoFirst) {
  const auto begins = [&] {
    return a.locks.LockTable(1, Type::Transaction, a.table) == TKRVLockAnswer::Locked;
  };
  ASSERT_TRUE(begins());
  std::this_thread::sleep_for(milliseconds(5));
  a.locks.ReleaseTransactionLocks(1);
  a.locks.Await(2, Type::Transaction, a.table);
  EXPECT_TRUE(begins());
  a.locks.EndWait(2);
}

// A short statement of the only process shows its locks when others may come.
TEST_F(TableLocks, AreShownWhenOthersAreLetIn) {
  EXPECT_FALSE(a.manager->KeepOthersOut()) << "there is another one";
  const TestFile own;
  std::filesystem::copy_file(file.path, own.path);
  Process first(own, page);
  const TKRVRecordID record{7, 3};
  ASSERT_TRUE(first.manager->KeepOthersOut());
  ASSERT_TRUE(first.Lock(1, Type::Open));
  ASSERT_TRUE(first.Lock(1, Type::Write));
  ASSERT_TRUE(first.Lock(2, Type::Open));
  ASSERT_TRUE(first.Lock(3, Type::Edit));
  ASSERT_TRUE(first.LockRecord(3, record));
  EXPECT_FALSE(first.Lock(2, Type::Read));

  bool hasWaited = false;
  const auto sleep = std::exchange(SleepBetweenTries, [&](std::chrono::microseconds) {
    if (std::exchange(hasWaited, true)) return;
    first.locks.ShowAll();
    first.manager->LetOthersIn();
  });
  Process second(own, page);
  SleepBetweenTries = sleep;
  EXPECT_TRUE(hasWaited);
  EXPECT_FALSE(second.Lock(4, Type::Read));
  first.Unlock(1, Type::Write);
  EXPECT_TRUE(second.Lock(4, Type::Read));
  EXPECT_FALSE(second.LockRecord(4, record));
  EXPECT_FALSE(second.Lock(4, Type::Exclusive));
  EXPECT_FALSE(first.manager->KeepOthersOut());
}

// A deadlock of three sessions in two processes: each has a table that the next one wants. The last
// one has to give up, whoever finds it first.
TEST_F(TableLocks, SendBackOneOfACircle) {
  std::vector<int32_t> pages = {page};
  for (int i = 0; i < 2; ++i) {
    pages.push_back(TKRVTableLocksFile(*a.manager).CreateFile(500));
    a.manager->ApplyChanges(kSystemSession);
  }
  Process* const processes[] = {&a, &b, &a};
  const int32_t sessions[] = {10, 20, 30};
  std::barrier areLocked(3);
  std::atomic<int> givenUp = 0;
  std::vector<std::jthread> users;
  for (int i = 0; i < 3; ++i)
    users.emplace_back([&, i] {
      const auto open = [&](int which) {
        TKRVTableLocksFile file(*processes[i]->manager);
        file.OpenFile(pages[which]);
        return file;
      };
      const TKRVTableLocksFile own = open(i), next = open((i + 1) % 3);
      TKRVDatabaseTableLockManager& locks = processes[i]->locks;
      EXPECT_EQ(locks.LockTable(sessions[i], Type::Transaction, own), TKRVLockAnswer::Locked);
      areLocked.arrive_and_wait();
      while (locks.LockTable(sessions[i], Type::Transaction, next) != TKRVLockAnswer::Locked) {
        if (locks.Await(sessions[i], Type::Transaction, next) ==
            TKRVThreadWaits::Answer::IsInCircle) {
          givenUp += sessions[i];
          break;
        }
        std::this_thread::sleep_for(milliseconds(1));
      }
      locks.EndWait(sessions[i]);
      locks.ReleaseTransactionLocks(sessions[i]);
    });
  users.clear();
  EXPECT_EQ(givenUp, 30);
}

// While a backup reads for long, for example, new readers must not be held up with each statement.
TEST_F(TableLocks, ReadersAreHeldUpOnlyForAMomentWhereOneGoesOnForLong) {
  ASSERT_TRUE(b.Lock(2, Type::Read));
  ASSERT_FALSE(a.Lock(1, Type::Write));
  const auto await = [&] { a.locks.Await(1, Type::Write, a.table); };
  await();
  EXPECT_FALSE(b.Lock(3, Type::Read));
  std::this_thread::sleep_for(milliseconds(1100));
  for (int statement = 0; statement < 3; ++statement) {
    await();
    for (Process* process : {&a, &b}) {
      EXPECT_TRUE(process->Lock(3, Type::Read));
      process->Unlock(3, Type::Read);
    }
  }
  // Nor do more writers hold them up, each anew.
  for (Process* writer : {&a, &b}) {
    ASSERT_FALSE(writer->Lock(5, Type::Write));
    writer->locks.Await(5, Type::Write, writer->table);
    for (Process* process : {&a, &b}) {
      EXPECT_TRUE(process->Lock(3, Type::Read));
      process->Unlock(3, Type::Read);
    }
    writer->locks.EndWait(5);
  }
  b.Unlock(2, Type::Read);
  ASSERT_TRUE(b.Lock(4, Type::Read));
  await();
  EXPECT_FALSE(b.Lock(3, Type::Read)) << "the writer's next chance";
  a.locks.EndWait(1);
}

// A commit to two tables got one of them, and has to wait for the other one, which is read for long. The time
// before doesn't count: short readers of many tables may have taken it, who must not come back one after the other.
TEST_F(TableLocks, ReadersAreHeldUpOnlyForAMomentByACommitThatWaitsForAnotherTable) {
  TKRVTableLocksFile other(*a.manager);
  other.CreateFile(500);
  a.manager->ApplyChanges(kSystemSession);
  ASSERT_TRUE(b.Lock(2, Type::Read));
  a.locks.Await(1, Type::Write, a.table);
  b.Unlock(2, Type::Read);
  std::this_thread::sleep_for(milliseconds(1100));
  a.locks.Await(1, Type::Write, other);
  EXPECT_FALSE(b.Lock(3, Type::Read));
  std::this_thread::sleep_for(milliseconds(1100));
  a.locks.Await(1, Type::Write, other);
  for (Process* process : {&a, &b}) {
    EXPECT_TRUE(process->Lock(3, Type::Read));
    process->Unlock(3, Type::Read);
  }
  a.locks.EndWait(1);
}

TEST_F(TableLocks, WhoOpensATableLetsOneGoFirstWhoWantsItAlone) {
  ASSERT_TRUE(b.Lock(2, Type::Open));
  ASSERT_FALSE(a.Lock(1, Type::Exclusive));
  const auto await = [&] { a.locks.Await(1, Type::Exclusive, a.table); };
  await();
  for (Process* process : {&a, &b}) EXPECT_FALSE(process->Lock(3, Type::Open));
  // A session that has the table open may finish.
  EXPECT_TRUE(b.Lock(2, Type::Open));
  EXPECT_TRUE(b.Lock(2, Type::Write));
  b.Unlock(2, Type::Write);
  b.Unlock(2, Type::Open);

  // Newcomers don't wait for long: the table may stay open, and the waiting process may have been
  // stopped.
  std::this_thread::sleep_for(milliseconds(2100));
  for (const bool isStopped : {true, false}) {
    if (!isStopped) await();
    for (Process* process : {&a, &b}) {
      EXPECT_TRUE(process->Lock(3, Type::Open));
      process->Unlock(3, Type::Open);
    }
  }
  b.Unlock(2, Type::Open);
  EXPECT_TRUE(a.Lock(1, Type::Exclusive));
  a.locks.EndWait(1);
  a.Unlock(1, Type::Exclusive);
  EXPECT_TRUE(b.Lock(3, Type::Open));
}

TEST_F(TableLocks, EndWithTheProcess) {
  {
    Process c(file, page);
    ASSERT_TRUE(c.Lock(5, Type::Exclusive));
    EXPECT_FALSE(a.Lock(1, Type::Open));
  }
  EXPECT_TRUE(a.Lock(1, Type::Open));
}

}  // namespace
}  // namespace krv
