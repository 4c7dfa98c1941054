// Several processes at one database file, and processes that end in the middle of their work.

#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <iostream>
#include <map>
#include <memory>
#include <numeric>
#include <random>
#include <thread>

#include "btree_record_index.h"
#include "retry.h"
#include "table_data.h"
#include "test_processes.h"

namespace krv {
namespace {

// The shared bodies take `asThreads`, and a pair of tests runs each of them with its workers as
// processes and then as threads of one process. What the workers count or signal lies in Shared<>
// objects, so the same body works in both cases.
class DiskProcesses : public TProcessesTest {
 protected:
  void ShareTables(bool asThreads);
  void ComeAndGo(bool asThreads);
  void MoveMoney(bool asThreads);
  void ChangeTwoFiles(bool asThreads, bool multiUser = true);
  void MakeIndexes(bool asThreads);
  void ReadWhileOthersWrite(
      const std::function<void(Cursor& log, const std::atomic<int>& committed)>& read);

  // Goes past the cursor to the table data and takes the index that the cursor's first definition
  // names. The cursor must therefore be open on a table with at least one index. Callers use it to
  // check the tree after the records themselves have been compared.
  static TKRVBTreeRecordIndex& IndexOf(TKRVLocalCursor& cursor) {
    return cursor.TableData()->Indexes->GetIndex(cursor.IndexDefs[0].ObjectID);
  }
};

// ---- Processes that are killed ----

// The records of batch `n`: they have texts of their own, and the next batches delete some of them.
constexpr int kBatchRecords = 7, kBatchesKept = 12;

// The run of x makes records of different lengths: batch 3, record 2 gives (21 + 26) % 40 = 7, so
// "xxxxxxx3/2". The numbers at the end make the text unique for each pair, which lets a test find
// lost and doubled records by text alone.
std::string TextOf(int batch, int i) {
  return std::string(static_cast<size_t>(batch * 7 + i * 13) % 40, 'x') + std::to_string(batch) +
         "/" + std::to_string(i);
}

TEST_F(DiskProcesses, LoseNothingThatWasCommittedWhenKilled) {
  // Sets the number of rounds from outside, for longer runs. Text that is no number gives 0 with
  // atoi, and then no round runs.
  const char* wanted = std::getenv("KRV_KILLS");
  const int kills = wanted ? std::atoi(wanted) : 60;
  // Must outlive the killed child: the child raises it after each commit, and the parent reads it
  // afterwards to know what the file has to contain.
  const Shared<std::atomic<int>> committed;
  std::mt19937 random(1);
  int interrupted = 0;

  // Alternates between exclusive use of the file and use with MultiUser, where processes share the list of free
  // space.
  const auto write = [&](bool multiUser) {
    TKRVLocalSession session;
    Connect(session, multiUser);
    Cursor cursor(session, "Batches");
    // Has no end, the signal stops it. It goes on after the last batch that the parent found in
    // the file, so batch numbers stay without gaps over all rounds.
    for (int batch = *committed + 1;; ++batch) {
      session.StartTransaction();
      for (int i = 0; i < kBatchRecords; ++i) cursor.Insert(batch, TextOf(batch, i));
      // Batch 13 deletes the records of batch 1 and leaves batches 2 to 13, 84 records. After a
      // deletion the cursor may stand on another record, so that one is read with Current and
      // tested as well before the outer loop moves on. Otherwise it could be passed over.
      for (cursor.SetToBegin(); cursor.GetRecord(TKRVGetMode::Next) == TKRVGetResult::Ok;)
        while (!cursor.Bof && !cursor.Eof && cursor.Integer(1) <= batch - kBatchesKept) {
          cursor.Delete();
          if (cursor.GetRecord(TKRVGetMode::Current) != TKRVGetResult::Ok) break;
        }
      // The counter is raised after the commit, not before. A kill between the two leaves the file
      // one batch ahead of the counter, while a counted batch must be in the file.
      session.Commit();
      *committed = batch;
    }
  };

  {
    // The block closes the parent's session before the first child starts, as half of the children
    // want the file for themselves.
    CreateDatabase();
    TKRVLocalSession session;
    Connect(session, false);
    CreateTable(session, "Batches");
  }
  // The remainders of the round mix the cases: by 2 for the second thread, by 4 for MultiUser, by
  // 3 for the signal. Twelve rounds go through all combinations, so the default of 60 meets each
  // remainder of 12 five times.
  for (int round = 0; round < kills; ++round) {
    const pid_t child = Start([&] {
      // With a second thread, which takes the signal.
      std::jthread other;
      if (round % 2 == 0) other = std::jthread([] { pause(); });
      write(round % 4 > 1);
    });
    // A random delay below 4 ms lets the signal arrive at different stages of the child's work,
    // also while it is still opening the table.
    std::this_thread::sleep_for(std::chrono::microseconds(random() % 4000));
    const bool isAsked = round % 3 == 0;  // to end, as by Ctrl-C
    // Waits for a moment when the file is being written, to hit commits more often than by chance.
    // The limit lets the round go on if no such moment is seen.
    for (int looks = 0; looks < 100000 && !IsBeingWritten(); ++looks) {
    }
    kill(child, isAsked ? SIGTERM : SIGKILL);
    // The child must have died from the signal. If it ended by itself, something in its work
    // failed before.
    ASSERT_TRUE(WIFSIGNALED(WaitFor(child)));
    // Looked up before the parent connects again, while the file is still as the dead child left
    // it.
    const bool isInterrupted = IsBeingWritten();
    // A child with a single thread that gets SIGTERM must not leave a half-written file, as in
    // rounds 3 and 9. With SIGKILL or with the second thread this may happen, and the next
    // connection has to cope with it.
    ASSERT_FALSE(isInterrupted && isAsked && round % 2 == 1);
    interrupted += isInterrupted;

    TKRVLocalSession session;
    Connect(session, false);
    ASSERT_FALSE(session.NeedsRepair);
    // The last commit may have reached the file without being counted any more.
    std::map<std::string, int> texts;
    Cursor cursor(session, "Batches");
    // The file decides how far the child came, and the counter is set to this value at the end of
    // the round. With the check below, the file may be ahead by one batch and not more.
    int last = *committed;
    for (cursor.SetToBegin(); cursor.GetRecord(TKRVGetMode::Next) == TKRVGetResult::Ok;) {
      last = std::max(last, cursor.Integer(1));
      ++texts[cursor.Text(2)];
    }
    ASSERT_LE(last, *committed + 1);
    std::map<std::string, int> expected;
    // With 20 as the last batch, batches 9 to 20 are expected; with 5, batches 1 to 5; with 0 the
    // loop does not run and the table must be empty.
    for (int batch = std::max(last - kBatchesKept + 1, 1); batch <= last; ++batch)
      for (int i = 0; i < kBatchRecords; ++i) ++expected[TextOf(batch, i)];
    // Comparing numbers of occurrences shows doubled records too, and a batch of which only some
    // records or deletions arrived.
    ASSERT_EQ(texts, expected) << "after " << *committed << " commits";
    // The count that the table reports must agree with the walk, and the tree of the index must be
    // whole as well. Both could be wrong while the records are right.
    ASSERT_EQ(cursor.GetRecordCount(), static_cast<int64_t>(expected.size()));
    ASSERT_NO_THROW(IndexOf(cursor).Tree.CheckIntegrity(cursor.Session->SessionID));
    *committed = last;
  }
  std::cout << kills << " kills, " << interrupted << " in the middle of a commit" << std::endl;
}

// A file that may not grow any more, as on a full disk: whatever fails leaves nothing behind, and
// the work can go on.
TEST_F(DiskProcesses, AFullDiskStopsOnlyWhatNeedsIt) {
  CreateDatabase();
  // The limit on the file size holds for a whole process and, with its hard part lowered too,
  // can't normally be raised again. So a child does this work, and the parent later opens the file
  // without a limit.
  const pid_t child = Start([&] {
    // By default this signal ends a process that writes beyond the limit. When it is ignored, the
    // write fails with an error instead, as it does on a full disk.
    signal(SIGXFSZ, SIG_IGN);
    const rlimit limit{150000, 150000};
    setrlimit(RLIMIT_FSIZE, &limit);
    TKRVLocalSession session;
    Connect(session, false);
    CreateTable(session, "Log");
    Cursor log(session, "Log");
    int count = 0, failures = 0;
    const auto insert = [&] {
      try {
        // `count` is raised after Insert has returned, so it stays the number of records that were
        // really stored. A refused record is tried again with the same values.
        log.Insert(count, TextOf(count * 31 % 1000, count));
        ++count;
      } catch (const EKRVException&) {
        ++failures;
      }
    };
    while (failures < 20) insert();
    // Inserts may also fail inside a transaction. Those that succeeded there must still be
    // committed, without any trace of the refused ones.
    session.StartTransaction();
    for (int i = 0; i < 20; ++i) insert();
    session.Commit();
    // A deletion must work although the file can't grow.
    log.SetToBegin();
    log.GetRecord(TKRVGetMode::Next);
    log.Delete();
    // One less because of the deletion. The lower bound makes sure that the limit was reached
    // after real work and not right at the start. An exception makes the child end with a failure,
    // which the parent sees in WaitFor.
    if (log.GetRecordCount() != count - 1 || count < 500) throw std::runtime_error("wrong count");
    IndexOf(log).Tree.CheckIntegrity(log.Session->SessionID);
  });
  ASSERT_EQ(WaitFor(child), 0);
  TKRVLocalSession session;
  Connect(session, false);
  EXPECT_FALSE(session.NeedsRepair);
  Cursor log(session, "Log");
  int64_t count = 0;
  for (log.SetToBegin(); log.GetRecord(TKRVGetMode::Next) == TKRVGetResult::Ok;) ++count;
  EXPECT_EQ(count, log.GetRecordCount());
  EXPECT_NO_THROW(IndexOf(log).Tree.CheckIntegrity(log.Session->SessionID));
}

// ---- Processes that work together ----

// All four work in one process, or each in its own.
void DiskProcesses::ShareTables(bool asThreads) {
  constexpr int kProcesses = 4, kRounds = 25;
  CreateDatabase();
  {
    TKRVLocalSession session;
    Connect(session, true);
    CreateTable(session, "Shared");
    // This record is the first one in the table, and the workers rely on that: they find the
    // counter by reading the first record. Its field 1 is the number they all raise.
    Cursor(session, "Shared").Insert(0, "counter");
  }
  const auto work = [&](int number) {
    TKRVLocalSession session;
    Connect(session, true);
    const std::string own = "Table" + std::to_string(number);
    CreateTable(session, own);
    Cursor mine(session, own), shared(session, "Shared");
    for (int round = 0; round < kRounds; ++round) {
      mine.Insert(round, "own");
      // Rounds 0, 10 and 20 commit two records, rounds 5 and 15 roll them back. The "+" keeps
      // their texts apart from those with "/" below, so a record that survived a rollback would
      // show up as one text too many.
      if (round % 5 == 0) {
        // Two records at once; every other time none.
        session.StartTransaction();
        for (const char* part : {"a", "b"})
          shared.Insert(number, std::to_string(number) + "+" + std::to_string(round) + part);
        round % 10 == 0 ? session.Commit() : session.Rollback();
      }
      shared.Insert(number, std::to_string(number) + "/" + std::to_string(round));
      // Repeats reading, editing and saving until the counter has been raised once. If another
      // worker was faster, the status is not csOk, and the record must be read anew, or that
      // worker's change would be overwritten.
      for (;;) {
        shared.SetToBegin();
        if (shared.GetRecord(TKRVGetMode::Next) != TKRVGetResult::Ok) continue;
        // Edit needs the record as it was read, to notice that somebody has changed it since.
        std::copy_n(shared.RecordBuffer, shared.RecordSize(), shared.OldRecordBuffer);
        shared.Edit();
        if (shared.StatusCode != csOk) continue;
        shared.Set(1, shared.Integer(1) + 1);
        shared.Post(false);
        if (shared.StatusCode == csOk) break;
      }
    }
  };
  RunAll(asThreads, kProcesses, work);

  TKRVLocalSession session;
  Connect(session, false);
  EXPECT_FALSE(session.NeedsRepair);
  // One table for each worker, plus "Shared".
  EXPECT_EQ(session.GetTablesList().size(), size_t{kProcesses} + 1);
  for (int i = 0; i < kProcesses; ++i)
    EXPECT_EQ(Cursor(session, "Table" + std::to_string(i)).GetRecordCount(), kRounds);

  Cursor shared(session, "Shared");
  shared.SetToBegin();
  ASSERT_EQ(shared.GetRecord(TKRVGetMode::Next), TKRVGetResult::Ok);
  // Four workers with 25 rounds make 100. A smaller number means that one worker overwrote the
  // change of another.
  EXPECT_EQ(shared.Integer(1), kProcesses * kRounds);
  std::map<int32_t, int> ids;
  std::map<std::string, int> texts;
  do {
    ++ids[shared.Integer(0)];
    ++texts[shared.Text(2)];
  } while (shared.GetRecord(TKRVGetMode::Next) == TKRVGetResult::Ok);
  // (25 + 9) / 10 = 3 rounds commit a pair, so a worker adds 25 + 6 = 31 records, and with the
  // counter there are 1 + 4 * 31 = 125. As ids, texts and the record count all have to give this
  // number, no value can occur twice.
  constexpr size_t kRecords = 1 + kProcesses * (kRounds + 2 * ((kRounds + 9) / 10));
  EXPECT_EQ(ids.size(), kRecords) << "autoincrement values are drawn once";
  EXPECT_EQ(texts.size(), kRecords);
  EXPECT_EQ(shared.GetRecordCount(), static_cast<int64_t>(kRecords));
  ASSERT_NO_THROW(IndexOf(shared).Tree.CheckIntegrity(shared.Session->SessionID));
}

TEST_F(DiskProcesses, ShareTablesWithoutLosingAnything) { ShareTables(false); }
TEST_F(DiskProcesses, ShareTablesAsThreadsToo) { ShareTables(true); }

// Tables appear, change their names and vanish under each other's hands. Each step may be refused;
// what is left is whole.
void DiskProcesses::ComeAndGo(bool asThreads) {
  CreateDatabase();
  const auto work = [&](int number) {
    TKRVLocalSession session;
    Connect(session, true);
    // Seeded with the worker's number, so the workers take different steps, while each one's
    // choices are the same in every run. Three names for four workers make them meet often.
    std::mt19937 random(number);
    const auto name = [&] { return std::string(1, static_cast<char>('A' + random() % 3)); };
    for (int round = 0; round < 60; ++round) {
      try {
        // The default takes both 3 and 4, so two rounds in five write records.
        switch (random() % 5) {
          case 0:
            CreateTable(session, name());
            break;
          case 1:
            TKRVLocalCursor(session, name()).DeleteTable();
            break;
          case 2:
            TKRVLocalCursor(session, name()).RenameTable(name());
            break;
          default:
            Cursor cursor(session, name());
            for (int i = 0; i < 5; ++i) cursor.Insert(i, "text" + std::to_string(random() % 100));
            // While this cursor is open, nobody may take the table away, so its five records must
            // be there. The exception is not an EKRVException: it passes the handler below, which
            // swallows refusals, and fails the test.
            if (cursor.GetRecordCount() < 5) throw std::runtime_error("records are gone");
        }
      } catch (const EKRVException&) {
      }
    }
  };
  // Nobody waits for long here.
  const auto sleep = std::exchange(
      SleepBetweenTries, [](auto) { std::this_thread::sleep_for(std::chrono::milliseconds(1)); });
  // The shorter sleep is set before the workers start, so that child processes inherit it. It is a
  // global, therefore the old one is put back afterwards for the tests that follow.
  RunAll(asThreads, 4, work);
  SleepBetweenTries = sleep;

  TKRVLocalSession session;
  Connect(session, false);
  EXPECT_FALSE(session.NeedsRepair);
  // Whatever tables are left must be complete, and then they are deleted, so that the size of the
  // file can be checked at the end.
  for (const std::string& table : session.GetTablesList()) {
    Cursor cursor(session, table);
    int64_t count = 0;
    for (cursor.SetToBegin(); cursor.GetRecord(TKRVGetMode::Next) == TKRVGetResult::Ok;) ++count;
    EXPECT_EQ(count, cursor.GetRecordCount());
    EXPECT_NO_THROW(IndexOf(cursor).Tree.CheckIntegrity(cursor.Session->SessionID));
    cursor.DeleteTable();
  }
  session.TruncateDatabaseFile();
  // Without tables the file must shrink to 380 + 20480 = 20860 bytes. A page that a refused or
  // interleaved step had left taken would keep it larger.
  EXPECT_EQ(std::filesystem::file_size(file.path), 380u + 5 * 4096) << "pages are lost";
}
TEST_F(DiskProcesses, ComeAndGoWithTables) { ComeAndGo(false); }
TEST_F(DiskProcesses, ComeAndGoWithTablesAsThreadsToo) { ComeAndGo(true); }

// Transactions move money between the accounts of several tables, which they use in any order. On a deadlock, one of
// them is rolled back at once; some processes are killed. A reader that locks all tables finds the full sum.
void DiskProcesses::MoveMoney(bool asThreads) {
  constexpr int kTables = 4, kAccounts = 5, kWorkers = 6, kTransfers = 60, kStart = 1000;
  constexpr int32_t kWaitInCircle = 20273;
  // Keeps the expected balances outside the database, for comparison at the end. `working` tells
  // the readers when to stop.
  struct Ledger {
    std::atomic<int> balances[kTables][kAccounts];
    std::atomic<int> refused, working;
  };
  const Shared<Ledger> ledger;
  const auto nameOf = [](int table) { return "Accounts" + std::to_string(table); };
  CreateDatabase();
  {
    TKRVLocalSession session;
    Connect(session, true);
    for (int table = 0; table < kTables; ++table) {
      CreateTable(session, nameOf(table));
      Cursor accounts(session, nameOf(table));
      for (auto& balance : ledger->balances[table]) accounts.Insert(balance = kStart, "account");
    }
  }
  ledger->working = kWorkers;

  // Finds the account by its place, so account 2 is the third record that is read. False means
  // that the change was not made, and the caller must roll back.
  const auto change = [](Cursor& accounts, int account, int amount) {
    accounts.SetToBegin();
    for (int i = 0; i <= account; ++i)
      if (accounts.GetRecord(TKRVGetMode::Next) != TKRVGetResult::Ok) return false;
    std::copy_n(accounts.RecordBuffer, accounts.RecordSize(), accounts.OldRecordBuffer);
    accounts.Edit();
    if (accounts.StatusCode != csOk) return false;  // also where others take too long
    accounts.Set(1, accounts.Integer(1) + amount);
    accounts.Post(false);
    return accounts.StatusCode == csOk;
  };
  const auto transfer = [&](int worker) {
    TKRVLocalSession session;
    Connect(session, true);
    std::vector<std::unique_ptr<Cursor>> tables;
    for (int i = 0; i < kTables; ++i)
      tables.push_back(std::make_unique<Cursor>(session, nameOf(i)));
    std::mt19937 random(worker);
    // `done` is raised after a commit and not by the loop itself. A transfer that was undone is
    // replaced by a new one with other random values.
    for (int done = 0; done < kTransfers;) {
      std::array<int, kTables> order;
      std::iota(order.begin(), order.end(), 0);
      std::ranges::shuffle(order, random);
      // Two to four tables take part, in the shuffled order. That order lets transactions wait for
      // each other in a circle.
      const int stops = 2 + static_cast<int>(random() % (kTables - 1));
      const auto account = static_cast<int>(random() % kAccounts);
      const auto amount = static_cast<int>(random() % 100);
      // The first table pays for all others: with 3 stops and an amount of 50 the changes are
      // -100, +50 and +50, so the sum over all tables stays the same.
      const auto amountAt = [&](int stop) { return stop == 0 ? -amount * (stops - 1) : amount; };
      session.StartTransaction();
      bool isDone = true;
      try {
        for (int stop = 0; stop < stops && isDone; ++stop)
          isDone = change(*tables[order[stop]], account, amountAt(stop));
        // Worker 0 dies after its changes and before the commit, with 30 transfers done. The
        // ledger doesn't get this transfer, so the database must drop it too and let the others go
        // on.
        if (!asThreads && worker == 0 && done == kTransfers / 2) kill(getpid(), SIGKILL);
        isDone ? session.Commit() : session.Rollback();
      } catch (const EKRVException& failure) {
        // A deadlock is the one failure expected here. The rollback gives up the changes already
        // made, on which the others wait.
        if (failure.NativeError != kWaitInCircle) throw;
        ++ledger->refused;
        session.Rollback();
        isDone = false;
      }
      if (!isDone) continue;
      ++done;
      // The ledger follows after the commit. Workers may add in any order, as the sums don't
      // depend on it.
      for (int stop = 0; stop < stops; ++stop)
        ledger->balances[order[stop]][account] += amountAt(stop);
    }
  };
  const auto audit = [&] {
    TKRVLocalSession session;
    Connect(session, true);
    std::vector<std::unique_ptr<Cursor>> tables;
    for (int i = 0; i < kTables; ++i)
      tables.push_back(std::make_unique<Cursor>(session, nameOf(i)));
    while (ledger->working > 0) {
      int sum = 0;
      // All tables are locked before the first one is read, and unlocked after the last. If they
      // were locked one by one while reading, a transfer between two of them could be seen by
      // half, and the sum would not be 20000.
      for (auto& table : tables)
        if (!table->LockTable(TKRVTableLockType::Read)) throw std::runtime_error("not read");
      for (auto& table : tables)
        for (table->SetToBegin(); table->GetRecord(TKRVGetMode::Next) == TKRVGetResult::Ok;)
          sum += table->Integer(1);
      for (auto& table : tables) table->UnlockTable(TKRVTableLockType::Read);
      if (sum != kTables * kAccounts * kStart)
        throw std::runtime_error("half a commit: " + std::to_string(sum));
    }
  };
  const auto work = [&](int number) {
    if (number >= kWorkers) return audit();
    // The destructor also runs when the transfer throws. Otherwise the readers would wait for a
    // worker that is gone, without end.
    const struct End {
      std::atomic<int>& working;
      ~End() { --working; }
    } end{ledger->working};
    transfer(number);
  };
  if (asThreads) {
    RunAll(true, kWorkers + 2, work);
  } else {
    // Started one by one, as the first child has to end by a signal and the others have to end
    // normally.
    std::vector<pid_t> children;
    for (int i = 0; i < kWorkers + 2; ++i) children.push_back(Start([&, i] { work(i); }));
    EXPECT_TRUE(WIFSIGNALED(WaitFor(children[0])));
    // A killed process runs no destructors, so the parent takes worker 0 off the count. Without
    // this the readers would not stop, and the waiting below would hang.
    --ledger->working;
    for (size_t i = 1; i < children.size(); ++i) EXPECT_EQ(WaitFor(children[i]), 0);
  }

  TKRVLocalSession session;
  Connect(session, false);
  EXPECT_FALSE(session.NeedsRepair);
  for (int table = 0; table < kTables; ++table) {
    Cursor accounts(session, nameOf(table));
    for (int account = 0; account < kAccounts; ++account) {
      ASSERT_EQ(accounts.GetRecord(TKRVGetMode::Next), TKRVGetResult::Ok);
      EXPECT_EQ(accounts.Integer(1), ledger->balances[table][account]) << table << " " << account;
    }
  }
  std::cout << ledger->refused << " transactions undone because others waited for them"
            << std::endl;
}
TEST_F(DiskProcesses, MoveMoneyInAnyOrder) { MoveMoney(false); }
TEST_F(DiskProcesses, MoveMoneyInAnyOrderAsThreadsToo) { MoveMoney(true); }

// Each transaction changes a record in two files, in either order. Deadlocks across files, too, end with one
// transaction that is rolled back at once.
void DiskProcesses::ChangeTwoFiles(bool asThreads, bool multiUser) {
  constexpr int kWorkers = 4, kRounds = 25;
  constexpr int32_t kWaitInCircle = 20273;
  struct Results {
    std::atomic<int> changes[2], refused;
  };
  const Shared<Results> results;
  // A second file whose number has the same rest by 127: locks have little room to tell which it is.
  const auto restOf = [](const TestFile& made) {
    // Creates the file, so that it has a number. This also empties an existing file, so it must
    // happen before the databases are made.
    std::ofstream(made.path).flush();
    struct stat status = {};
    stat(made.path.c_str(), &status);
    return status.st_ino % 127;
  };
  // Keeps all candidates until the end. If they were deleted, the system could give the same
  // number to the next one. After 1000 attempts the last file is taken as it is.
  std::vector<std::unique_ptr<TestFile>> tried;
  do tried.push_back(std::make_unique<TestFile>());
  while (restOf(*tried.back()) != restOf(file) && tried.size() < 1000);
  const TestFile& second = *tried.back();
  const auto connect = [&](TKRVLocalSession& session, int which) {
    Name(session, multiUser);
    if (which == 1) {
      session.DatabaseName = "second";
      session.DatabaseFileName = second.path;
    }
  };
  for (const int which : {0, 1}) {
    TKRVLocalSession session;
    connect(session, which);
    session.CreateDatabase();
    session.SetConnected(true);
    CreateTable(session, "Counts");
    Cursor(session, "Counts").Insert(0, "changes");
  }
  RunAll(asThreads, kWorkers, [&](int worker) {
    std::array<TKRVLocalSession, 2> sessions;
    std::vector<std::unique_ptr<Cursor>> counts;
    for (const int which : {0, 1}) {
      connect(sessions[which], which);
      sessions[which].SetConnected(true);
      counts.push_back(std::make_unique<Cursor>(sessions[which], "Counts"));
    }
    for (int done = 0; done < kRounds;) {
      // Neighbouring workers begin with different files, and each one changes its first file from
      // round to round. Two workers can thus hold one file's record each and want the other's.
      const int first = (worker + done) % 2;
      try {
        for (const int which : {first, 1 - first}) {
          sessions[which].StartTransaction();
          Cursor& count = *counts[which];
          do {
            count.SetToBegin();
            count.GetRecord(TKRVGetMode::Next);
            std::copy_n(count.RecordBuffer, count.RecordSize(), count.OldRecordBuffer);
            count.Edit();  // another one may have changed it since it was read
          } while (count.StatusCode == csUpdateOfModified);
          if (count.StatusCode != csOk) throw std::runtime_error("not changed");
          count.Set(1, count.Integer(1) + 1);
          count.Post(false);
          // Holds the changed record for a moment, which makes it likelier that another worker
          // takes the other file's record meanwhile.
          std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        // The files are committed one after the other, and each commit is counted for its own
        // file. So the comparison at the end holds for each file by itself.
        for (const int which : {0, 1}) {
          sessions[which].Commit();
          ++results->changes[which];
        }
        ++done;
      } catch (const EKRVException& failure) {
        if (failure.NativeError != kWaitInCircle) throw;
        ++results->refused;
        // The failure may come before the second session has begun its transaction, so each one is
        // asked first. The round is not counted and starts again.
        for (TKRVLocalSession& session : sessions)
          if (session.InTransaction) session.Rollback();
      }
    }
  });
  for (const int which : {0, 1}) {
    TKRVLocalSession session;
    connect(session, which);
    session.SetConnected(true);
    Cursor count(session, "Counts");
    ASSERT_EQ(count.GetRecord(TKRVGetMode::Next), TKRVGetResult::Ok);
    EXPECT_EQ(count.Integer(1), results->changes[which]);
  }
  std::cout << results->refused << " transactions undone because others waited for them"
            << std::endl;
}
TEST_F(DiskProcesses, ChangeTwoFilesInAnyOrder) { ChangeTwoFiles(false); }
TEST_F(DiskProcesses, ChangeTwoFilesInAnyOrderAsThreadsToo) { ChangeTwoFiles(true); }
// Here the file is not opened for several users, so the threads of one program have to get along
// on the same terms without MultiUser.
TEST_F(DiskProcesses, ChangeTwoFilesInAnyOrderAsThreadsOfOneProgram) {
  ChangeTwoFiles(true, false);
}

// While others open the table and change it, without a pause.
void DiskProcesses::MakeIndexes(bool asThreads) {
  CreateDatabase();
  {
    TKRVLocalSession session;
    Connect(session, true);
    CreateTable(session, "Log");
  }
  TKRVIndexDefs indexes;
  indexes.AddIndexDef("ByBatch", {{.Name = "Batch"}});
  const Shared<std::atomic<bool>> isDone;
  RunAll(asThreads, 4, [&](int user) {
    // User 0 ends the work of the others, also when it fails with an exception, as the destructor
    // runs in both cases. For the others the pointer is null and nothing happens.
    const struct Ending {
      std::atomic<bool>* isDone;
      ~Ending() {
        if (isDone) *isDone = true;
      }
    } ending{user == 0 ? &*isDone : nullptr};
    TKRVLocalSession session;
    Connect(session, true);
    while (user > 0 && !*isDone) {
      // Opened anew for each turn, so it meets the table at times with the index and at times
      // without it.
      Cursor log(session, "Log");
      if (!log.LockTable(TKRVTableLockType::Write))
        throw EKRVException(csTableLocked, "Not locked");
      for (int i = 0; i < 20; ++i) log.Insert(user, "x");
      log.UnlockTable(TKRVTableLockType::Write);
    }
    // User 0 does this part and the others the loop above. Each index must take in the records
    // that were added until then, while the others go on asking for the table.
    for (int i = 0; user == 0 && i < 10; ++i) {
      TKRVLocalCursor log(session, "Log");
      log.Open();
      log.AddIndex(indexes[0]);
      log.DeleteIndex("ByBatch");
    }
  });
}

TEST_F(DiskProcesses, MakeIndexesOfABusyTable) { MakeIndexes(false); }
TEST_F(DiskProcesses, MakeIndexesOfABusyTableAsThreadsToo) { MakeIndexes(true); }

// A session that waits to edit a record gets it as the editor before has left it.
TEST_F(DiskProcesses, EditTheRecordAsTheLastOneLeftIt) {
  CreateDatabase();
  const auto open = [this](TKRVLocalSession& session) { Connect(session, true); };
  const auto edit = [](Cursor& cursor) {
    std::copy_n(cursor.RecordBuffer, cursor.RecordSize(), cursor.OldRecordBuffer);
    cursor.Edit();
    return cursor.StatusCode;
  };
  {
    TKRVLocalSession session;
    open(session);
    CreateTable(session, "Shared");
    Cursor(session, "Shared").Insert(1, "first");
  }

  // 0 means that the other process has no record yet, 1 that it is editing the record, 2 that it
  // may save.
  const Shared<std::atomic<int>> step;
  const pid_t other = Start([&] {
    TKRVLocalSession theirs;
    open(theirs);
    Cursor record(theirs, "Shared");
    record.GetRecord(TKRVGetMode::Next);
    if (edit(record) != csOk) throw std::runtime_error("not edited");
    *step = 1;
    while (*step == 1) std::this_thread::yield();
    record.Set(1, 2);
    record.Post(false);
  });
  while (*step == 0) std::this_thread::yield();
  TKRVLocalSession session;
  open(session);
  Cursor cursor(session, "Shared");
  ASSERT_EQ(cursor.GetRecord(TKRVGetMode::Next), TKRVGetResult::Ok);
  // Called while Edit waits for the record. The first call finds 1, lets the other process save
  // and waits for its end; later calls find 2 and return at once. So the change is certainly in
  // the file before the next try.
  const auto sleep = std::exchange(SleepBetweenTries, [&](auto) {
    if (step->exchange(2) == 2) return;
    EXPECT_EQ(WaitFor(other), 0);
  });
  // The copy that was read says 1, the file now says 2. Edit must report this instead of going on
  // with the old values. Once the record has been read again, the same cursor can edit it.
  EXPECT_EQ(edit(cursor), csUpdateOfModified);
  SleepBetweenTries = sleep;
  ASSERT_EQ(cursor.GetRecord(TKRVGetMode::Current), TKRVGetResult::Ok);
  EXPECT_EQ(edit(cursor), csOk);
  cursor.Cancel();
}

// Texts of records in the order of the index: "0007/12", changed by commit 12.
std::string PlaceOf(int record) {
  // Zeros in front make the order of texts the order of numbers: 12 gives "0012/". A number may
  // have four digits at most, as the count of zeros is unsigned and would wrap around.
  const std::string number = std::to_string(record);
  return std::string(4 - number.size(), '0') + number + "/";
}

constexpr int kWritten = 300;

// Calls `read` again and again, while another process changes all records with each commit.
void DiskProcesses::ReadWhileOthersWrite(
    const std::function<void(Cursor& log, const std::atomic<int>& committed)>& read) {
  constexpr int kCommits = 150;
  CreateDatabase();
  const auto open = [this](TKRVLocalSession& session) { Connect(session, true); };
  {
    TKRVLocalSession session;
    open(session);
    CreateTable(session, "Log");
    Cursor log(session, "Log");
    for (int i = 0; i < kWritten; ++i) log.Insert(0, PlaceOf(i) + "0");
  }
  const Shared<std::atomic<int>> committed;
  const pid_t writer = Start([&] {
    TKRVLocalSession session;
    open(session);
    Cursor log(session, "Log");
    // Each commit writes its number into field 1 and into the text of all 300 records. A reader
    // can tell from a single record whether it is whole and how old it is.
    for (int commit = 1; commit <= kCommits; ++commit) {
      session.StartTransaction();
      int place = 0;
      for (log.SetToBegin(); log.GetRecord(TKRVGetMode::Next) == TKRVGetResult::Ok;) {
        std::copy_n(log.RecordBuffer, log.RecordSize(), log.OldRecordBuffer);
        log.Edit();
        log.Set(1, commit);
        log.Set(2, PlaceOf(place++) + std::to_string(commit));
        log.Post(false);
        if (log.StatusCode != csOk) throw std::runtime_error("not changed");
      }
      session.Commit();
      *committed = commit;
    }
  });
  TKRVLocalSession session;
  open(session);
  Cursor log(session, "Log");
  while (*committed < kCommits && !HasFatalFailure()) read(log, *committed);
  EXPECT_EQ(WaitFor(writer), 0);
}

// Everybody sees each record whole, and as the last commit left it.

TEST_F(DiskProcesses, WalkWhileOthersWrite) {
  ReadWhileOthersWrite([](Cursor& log, const std::atomic<int>& committed) {
    int count = 0;
    log.SetToBegin();
    // `before` is taken before the record is read, so the record must be at least that new. It may
    // be newer, and records of one walk may come from different commits.
    for (int before = committed; log.GetRecord(TKRVGetMode::Next) == TKRVGetResult::Ok;) {
      ASSERT_GE(log.Integer(1), before);
      // The number in the text must agree with field 1, and the places must follow each other
      // without a gap, which shows records that were left out or came twice.
      ASSERT_EQ(log.Text(2), PlaceOf(count++) + std::to_string(log.Integer(1)));
      before = committed;
    }
    ASSERT_EQ(count, kWritten);
  });
}

TEST_F(DiskProcesses, SearchWhileOthersWrite) {
  std::mt19937 random(1);
  ReadWhileOthersWrite([&](Cursor& log, const std::atomic<int>& committed) {
    log.SetIndexName("ByText");
    const OwnedRecord key = log.AllocRecordBuffer();
    for (int round = 0; round < 100; ++round) {
      // Leaves out the last place, as the record after the one found is read too.
      const int place = static_cast<int>(random() % (kWritten - 1));
      // Set writes to the record that RecordBuffer points to. It points to the key while that is
      // filled, and must be set back before the cursor reads records again.
      log.RecordBuffer = key.get();
      log.InitRecord(key.get());
      log.Set(2, PlaceOf(place));
      log.RecordBuffer = log.buffer.get();
      int before = committed;
      const auto check = [&](int expected) {
        ASSERT_GE(log.Integer(1), before);
        ASSERT_EQ(log.Text(2), PlaceOf(expected) + std::to_string(log.Integer(1)));
        before = committed;
      };
      // The key "0012/" is the beginning of "0012/57" and sorts before it, so the first greater
      // text is the record of that place, whatever commit wrote it.
      ASSERT_TRUE(log.FindKey(TKRVKeyRelation::Greater, key.get(), 1));
      check(place);
      ASSERT_EQ(log.GetRecord(TKRVGetMode::Current), TKRVGetResult::Ok);
      check(place);
      // Record numbers begin with 1, so place 12 has number 13.
      ASSERT_EQ(log.GetRecNo(), place + 1);
      ASSERT_EQ(log.GetRecord(TKRVGetMode::Next), TKRVGetResult::Ok);
      check(place + 1);
      ASSERT_EQ(log.GetRecordCount(), kWritten);
    }
  });
}

// A table that is closed may come back with other columns and indexes, on the same pages.
TEST_F(DiskProcesses, OpenATableAsAnotherHasMadeIt) {
  CreateDatabase();
  constexpr int kRounds = 30;
  // The two processes take turns: the maker announces a round in `made` and waits until `seen`
  // reaches it, and the reader does the reverse. So the table isn't replaced while it is being
  // checked.
  const Shared<std::atomic<int>> made, seen;
  const auto await = [](std::atomic<int>& step, int value) {
    while (step < value) std::this_thread::yield();
  };
  const pid_t maker = Start([&] {
    TKRVLocalSession session;
    Connect(session, true);
    for (int round = 1; round <= kRounds; ++round) {
      TKRVFieldDefs fields;
      // One to four columns whose names change with the round. Round 6 makes F6, F7 and F8, as 6 %
      // 4 = 2, and an index on F6, as 6 % 3 = 0. Definitions kept from an earlier round would not
      // fit.
      for (int i = 0; i <= round % 4; ++i)
        fields.AddFieldDef("F" + std::to_string(i + round), AdvancedType::Integer);
      TKRVIndexDefs indexes;
      if (round % 3 == 0) indexes.AddIndexDef("I", {{.Name = fields[0].Name}});
      if (round > 1) TKRVLocalCursor(session, "T").DeleteTable();
      TKRVLocalCursor(session, "T").CreateTable(fields, indexes);
      Cursor cursor(session, "T");
      cursor.InitRecord(cursor.RecordBuffer);
      cursor.Set(fields.GetCount() - 1, round);
      cursor.Post(true);
      // Closed by hand, since the cursor's scope reaches to the end of the round and it would stay
      // open during the wait below.
      cursor.Close();
      *made = round;
      await(*seen, round);
    }
  });
  TKRVLocalSession session;
  Connect(session, true);
  for (int round = 1; round <= kRounds; ++round) {
    await(*made, round);
    for (int i = 0; i < 3; ++i) {
      // Ends with each pass, so the table is closed again before `seen` allows the maker to delete
      // it.
      Cursor cursor(session, "T");
      const size_t last = cursor.FieldDefs.GetCount() - 1;
      EXPECT_EQ(last, round % 4);
      EXPECT_EQ(cursor.FieldDefs[0].Name, "F" + std::to_string(round));
      EXPECT_EQ(cursor.IndexDefs.GetCount(), round % 3 == 0 ? 1 : 0);
      EXPECT_EQ(cursor.GetRecord(TKRVGetMode::Next), TKRVGetResult::Ok);
      EXPECT_EQ(cursor.Integer(last), round);
    }
    *seen = round;
  }
  EXPECT_EQ(WaitFor(maker), 0);
}

TEST_F(DiskProcesses, LeaveNoPagesTakenWhenKilledInATransaction) {
  CreateDatabase();
  TKRVLocalSession session;
  Connect(session, true);
  CreateTable(session, "Log");
  // Optional, so that the cursor can be closed before its session disconnects and be opened again
  // later.
  std::optional<Cursor> log(std::in_place, session, "Log");
  // Leaves the transaction open: the caller decides whether it is committed or lost with its
  // process.
  const auto fill = [](Cursor& cursor, TKRVLocalSession& owner, int records) {
    owner.StartTransaction();
    for (int i = 0; i < records; ++i) cursor.Insert(i, std::string(50, 'x'));
  };
  // Some pages in the middle are free as well.
  fill(*log, session, 3000);
  session.Commit();
  session.StartTransaction();
  log->RemoveAll();
  session.Commit();
  fill(*log, session, 1000);
  session.Commit();
  const auto size = std::filesystem::file_size(file.path);

  // Rounds 0 and 3 keep the parent connected. Rounds 1, 3 and 5 let the child begin its commit, so
  // both outcomes are met with and without another connection.
  for (int round = 0; round < 6; ++round) {
    // As long as others are connected, pages of dead processes stay taken: they might be those of the living.
    const bool isConnected = round % 3 == 0;
    if (!isConnected) {
      log.reset();
      session.SetConnected(false);
    }
    // Reads the bytes from the file itself, as the parent may have no session open at this time.
    const auto lastCommit = [&] {  // its number and state
      std::string bytes(5, '\0');
      std::ifstream(file.path).seekg(38).read(bytes.data(), 5);
      return bytes;
    };
    const std::string before = lastCommit();
    const Shared<std::atomic<bool>> isReady;
    const pid_t child = Start([&] {
      TKRVLocalSession killed;
      Connect(killed, true);
      Cursor cursor(killed, "Log");
      fill(cursor, killed, 5000);
      *isReady = true;
      // The commit comes after the signal to the parent, so that the kill can arrive while it is
      // still running.
      if (round % 2 == 1) killed.Commit();
      pause();
    });
    while (!*isReady) std::this_thread::yield();
    // Waits until the commit has changed these bytes, so the kill comes during or after this step
    // and not before the commit has begun.
    if (round % 2 == 1)
      while (lastCommit() == before) {
      }
    kill(child, SIGKILL);
    WaitFor(child);
    if (isConnected) {
      // The texts of 5000 records alone take 250000 bytes, and the file must still hold their
      // pages while the parent is connected.
      EXPECT_GT(std::filesystem::file_size(file.path), size + 200000);
      log.reset();
      session.SetConnected(false);
    }
    session.SetConnected(true);
    EXPECT_FALSE(session.NeedsRepair);
    log.emplace(session, "Log");
    // Whether the killed commit counts depends on how far it came, and both results are valid. If
    // it does, the table is brought back to 1000 records, so that the size and the count below fit
    // either case.
    if (log->GetRecordCount() > 1000) {  // the commit was through
      session.StartTransaction();
      log->RemoveAll();
      session.Commit();
      fill(*log, session, 1000);
      session.Commit();
    }
    log.reset();
    session.SetConnected(false);
    // Measured after the last connection is closed. If pages of the dead process were still taken,
    // the file would have stayed far larger than at the start.
    EXPECT_LT(std::filesystem::file_size(file.path), size + 100000) << round;
    session.SetConnected(true);
    log.emplace(session, "Log");
    EXPECT_EQ(log->GetRecordCount(), 1000);
    EXPECT_NO_THROW(IndexOf(*log).Tree.CheckIntegrity(session.SessionID));
  }
}

}  // namespace
}  // namespace krv
