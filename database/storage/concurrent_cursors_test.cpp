// Cursors on a table that other cursors change meanwhile, also those of other threads.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <set>
#include <thread>
#include <vector>

#include "cursor.h"
#include "expect_error.h"
#include "little_endian.h"
#include "retry.h"
#include "table_data.h"
#include "test_cursor.h"

namespace krv {
namespace {

using testing::ElementsAre;

// Also those of cursor_test.cpp: the thread sanitizer's build has none but this file.
INSTANTIATE_TEST_SUITE_P(Places, CursorTest,
                         testing::Values(Place::Memory, Place::File, Place::SharedFile));

// Two cursors of one session edit the same record. The first to post wins, and the other learns
// from StatusCode, not from an exception, whether the record was changed or deleted meanwhile.
TEST_P(CursorTest, TellsThatAnotherChangedTheRecord) {
  if (GetParam() == Place::SharedFile) GTEST_SKIP() << "locks don't let it come to that";
  CreatePeople();
  People mine(session_), theirs(session_);
  mine.Insert("Ann", "41");
  ASSERT_TRUE(mine.Find("name", {"Ann"}));
  ASSERT_TRUE(theirs.Find("name", {"Ann"}));
  // Both edits begin before either is posted, so both start from age 41. Once theirs has posted
  // 42, what mine read is out of date, and both its post and its delete are refused.
  mine.EditRecord();
  theirs.EditRecord();
  theirs.Set(2, "42");
  theirs.Post(false);
  mine.Set(2, "43");
  mine.Post(false);
  EXPECT_EQ(mine.StatusCode, csUpdateOfModified);
  mine.Delete();
  EXPECT_EQ(mine.StatusCode, csDeleteOfModified);
  // The cursor that posted last knows the present record and may delete it. The same two calls of
  // mine then report a deleted record instead of a modified one.
  theirs.Delete();
  mine.Post(false);
  EXPECT_EQ(mine.StatusCode, csUpdateOfDeleted);
  mine.Delete();
  EXPECT_EQ(mine.StatusCode, csDeleteOfDeleted);
}

// Neither another cursor's work nor a post that could not be done ends the edit of a record.
TEST_P(CursorTest, KeepsTheRecordThatIsEditedFromOthers) {
  CreatePeople();
  People mine(session_), besides(session_);
  mine.Insert("Ann", "1");
  TKRVLocalSession session;
  ConnectToSame(session);
  People theirs(session);
  // The work runs in another thread, but the caller waits for its end. So the steps stay in order,
  // and a plain variable such as found needs no atomic.
  const auto inOtherThread = [](const auto& work) { std::jthread(work).join(); };
  const auto isLocked = [&] {
    bool found = false;
    inOtherThread([&] {
      const TKRVTableData& table = *theirs.TableData();
      // The list of locks is read under the lock of the database, which is released when this
      // piece of work ends.
      const std::lock_guard lock(table.Database.Lock());
      found = table.Locks().IsRecordLocked(session.LockID, mine.CurrentRecordID);
    });
    return found;
  };
  mine.EditRecord();
  // This cursor shares the session of mine but edits nothing. Its Cancel must leave alone the lock
  // that the edit of mine holds.
  besides.Cancel();
  EXPECT_TRUE(isLocked());

  mine.Set(1, "Anna");
  // A read lock of another session stands in the way of the post. It is taken here and given back
  // below in the same manner, by the same cursor.
  inOtherThread([&] { EXPECT_TRUE(theirs.LockTable(TKRVTableLockType::Read)); });
  // The post tries several times to get its lock. With an empty function in place of the pause the
  // tries run out at once; the real one is put back right after the post.
  const auto sleep = std::exchange(SleepBetweenTries, [](auto) {});
  mine.Post(false);
  SleepBetweenTries = sleep;
  EXPECT_EQ(mine.StatusCode, csTableLocked);
  EXPECT_TRUE(isLocked());
  inOtherThread([&] { theirs.UnlockTable(TKRVTableLockType::Read); });
  // The name "Anna" is still in the buffer, as the failed post didn't end the edit. The same call
  // succeeds now, and this time it releases the record.
  mine.Post(false);
  EXPECT_EQ(mine.StatusCode, csOk);
  EXPECT_FALSE(isLocked());
}

// One cursor walks while another changes the age of the record just read. The filter doesn't ask
// for the age, so the walk must give exactly the rows that were noted before it.
TEST_P(CursorTest, WalksOnWhileRecordsChange) {
  CreatePeople();
  People all(session_), view(session_);
  // As 37 and 200 have no common divisor, the names are p100 to p299, each once, in another order
  // than the IDs: i = 1 gives p137, i = 6 gives p122. With unique names, a new age can't move a
  // record past others in the order of byName.
  for (int i = 0; i < 200; ++i) all.Insert("p" + std::to_string(i * 37 % 200 + 100), "1");
  for (const char* order : {"", "byName"}) {
    view.SetIndexName(order);
    view.SetFilter(
        view.Where("id", TKRVKeyRelation::LessOrEqual, "60"));  // quicker by another index
    // Noted anew for each order, since the first walk leaves other ages behind.
    std::vector<std::string> rows = view.Rows();
    view.SetToBegin();
    for (const std::string& row : rows) {
      ASSERT_EQ(view.GetRecord(TKRVGetMode::Next), TKRVGetResult::Ok);
      ASSERT_EQ(view.Row(), row);
      ASSERT_TRUE(all.Find("id", {view.Get(0)}));
      all.EditRecord();
      all.Set(2, "2");
      all.Post(false);
    }
    // The end comes after 60 rows: no change made a record appear twice or drop out.
    EXPECT_EQ(view.GetRecord(TKRVGetMode::Next), TKRVGetResult::Eof);
    EXPECT_EQ(view.GetRecordCount(), 60);
  }
}

// A cursor's cached results end with the index or the transaction on which they depend. In the
// order of an index, steps continue from the key that was read last.
TEST_P(CursorTest, WalksOnFromARecordThatOthersDeleteOrMove) {
  CreatePeople();
  // None walks without a filter, Searched with one that all records pass, and Counted also asks
  // for the number of records in the middle of the walk. With two kinds of change and two
  // directions that makes twelve walks.
  enum Filter { None, Searched, Counted };
  for (const bool isDeleted : {true, false})
    for (const Filter filter : {None, Searched, Counted})
      for (const TKRVGetMode mode : {TKRVGetMode::Next, TKRVGetMode::Prior}) {
        SCOPED_TRACE(testing::Message() << isDeleted << filter << static_cast<int>(mode));
        People mine(session_), theirs(session_);
        mine.RemoveAll();
        for (const char* name : {"Ed", "Ann", "Di", "Cy", "Bo", "Flo"}) mine.Insert(name, "30");
        mine.SetIndexName("byName");
        if (filter != None)
          mine.SetFilter(mine.Where("age", TKRVKeyRelation::GreaterOrEqual, "20"));
        std::vector<std::string> names;
        mode == TKRVGetMode::Next ? mine.SetToBegin() : mine.SetToEnd();
        while (mine.GetRecord(mode) == TKRVGetResult::Ok) {
          names.push_back(mine.Get(1));
          // The change happens once in a walk, after the third name. Forwards that is Cy, after
          // Ann and Bo; backwards it is Di, after Flo and Ed.
          if (names.size() != 3) continue;
          ASSERT_TRUE(theirs.Find("name", {names.back()}));
          if (isDeleted) {
            theirs.Delete();
          } else {
            theirs.EditRecord();
            // The new name lies on the side that the walk has already passed: Aaron comes before
            // Ann, Zoe after Flo. So the record isn't met a second time.
            theirs.Set(1, mode == TKRVGetMode::Next ? "Aaron" : "Zoe");
            theirs.Post(false);
          }
          ASSERT_EQ(theirs.StatusCode, csOk);
          // All ages are 30 and pass the filter, so five records are left after a deletion and six
          // after a move. Though the count is taken anew, the next step must go on from the place
          // of the third name.
          if (filter == Counted) {
            EXPECT_EQ(mine.GetRecordCount(), isDeleted ? 5 : 6);
          }
        }
        // The third name was read before it changed, so all six original names are expected in
        // either case.
        std::vector<std::string> expected = {"Ann", "Bo", "Cy", "Di", "Ed", "Flo"};
        if (mode == TKRVGetMode::Prior) std::ranges::reverse(expected);
        EXPECT_EQ(names, expected);
      }
}

// Where others don't see a transaction, the table has two versions, and is read in either.
TEST_P(CursorTest, ShowsATransactionsChangesWhenOthersHaveReadTheTable) {
  CreatePeople();
  TKRVLocalSession session;
  ConnectToSame(session);
  // The first two share a session, and with it the transaction; theirs looks on from another
  // session.
  People mine(session_), besides(session_), theirs(session);
  mine.SetFilter(mine.Where("age", TKRVKeyRelation::GreaterOrEqual, "20"));
  // The last change is an insert in the first round and an update of Bo in the second.
  for (const bool isNew : {true, false}) {
    SCOPED_TRACE(isNew);
    mine.RemoveAll();
    for (const char* name : {"Ann", "Bo", "Cy"}) mine.Insert(name, "30");
    session_.StartTransaction();
    ASSERT_TRUE(mine.Find("name", {"Bo"}));
    EXPECT_EQ(mine.GetRecordCount(), 3);  // so it knows which records it has
    // What mine has just counted grows old: Di comes and Ann goes through another cursor, while
    // mine still stands on Bo.
    besides.Insert("Di", "30");
    ASSERT_TRUE(besides.Find("name", {"Ann"}));
    besides.Delete();
    // The rows don't matter here, but that another session reads them does: it happens between the
    // changes of besides and that of mine, with the transaction still open.
    theirs.Rows();
    if (isNew) {
      mine.Insert("Ed", "30");
    } else {
      mine.EditRecord();
      mine.Set(2, "31");
      mine.Post(false);
    }
    EXPECT_EQ(mine.StatusCode, csOk);
    // The filter of mine lets the ages 30 and 31 pass, so both cursors must show the same: Bo, Cy,
    // Di and Ed in the first round, Bo with 31, Cy and Di in the second.
    EXPECT_EQ(mine.Rows(), besides.Rows());
    session_.Commit();
  }
}

// A walk by an index must survive a failed attempt to add another index, and must end with an
// error, not with wrong records, when its own index goes.
TEST_P(CursorTest, GoesOnWhenOthersChangeIndexes) {
  CreatePeople();
  People mine(session_), theirs(session_);
  for (const char* name : {"Bo", "Ann", "Bo"}) mine.Insert(name, "1");
  mine.SetIndexName("byName");
  mine.SetToBegin();
  ASSERT_EQ(mine.GetRecord(TKRVGetMode::Next), TKRVGetResult::Ok);
  TKRVIndexDef unique;
  unique.Name = "U";
  unique.Unique = true;
  unique.Columns = {{.Name = "name"}};
  // Bo occurs twice, so the unique index is refused. In the order of byName the walk stood on Ann,
  // and the next step still leads to the first Bo.
  EXPECT_KRV_ERROR(theirs.AddIndex(unique), 30320, "Constraint unique 'U' violated");
  ASSERT_EQ(mine.GetRecord(TKRVGetMode::Next), TKRVGetResult::Ok);
  EXPECT_EQ(mine.Row(), "1 Bo 1");
  theirs.DeleteIndex("byName");
  EXPECT_KRV_ERROR(mine.GetRecord(TKRVGetMode::Next), 20018, "Index not found");
  // Without an index name the cursor works again and shows the records as they were inserted.
  mine.SetIndexName("");
  EXPECT_THAT(mine.Rows(), ElementsAre("1 Bo 1", "2 Ann 1", "3 Bo 1"));
}

// The handler of a filter lets other threads work.
TEST_P(CursorTest, KeepsATemporaryIndexWhileAThreadReadsByIt) {
  if (GetParam() == Place::SharedFile) GTEST_SKIP() << "each session has its own";
  CreatePeople();
  People mine(session_);
  for (const char* name : {"Bo", "Ann"}) mine.Insert(name, "1");
  const std::vector<TKRVIndexColumn> byAge = {{.Name = "age"}};
  const std::string index = mine.CreateTemporaryIndex(byAge);
  // The first tells that a thread had to pause before another try, the second that the index has
  // been deleted. Both are set in one thread and read in the other.
  std::atomic<bool> waits = false, isDone = false;
  // The substitute takes note of the pause and then really sleeps. It refers to variables of this
  // test, so the old function is put back only after the other thread has ended.
  const auto sleep = std::exchange(SleepBetweenTries, [&](std::chrono::microseconds pause) {
    waits = true;
    std::this_thread::sleep_for(pause);
  });
  std::jthread other;
  mine.SetIndexName(index);
  mine.SetFilterCallback([&](const std::byte*) {
    // The thread starts with the first record that is tested; later calls while it exists just let
    // the record pass.
    if (other.joinable()) return true;
    other = std::jthread([&] {
      TKRVLocalSession session;
      ConnectToSame(session);
      TKRVLocalCursor people(session, "People");
      people.Open();
      people.DeleteIndex(index);
      isDone = true;
    });
    while (!waits && !isDone) std::this_thread::yield();
    // The loop above ends with either outcome, so a mistake fails the test instead of hanging it.
    // Here mine is still in the midst of a step by the index, and the deletion must be waiting.
    EXPECT_FALSE(isDone);
    return true;
  });
  mine.SetToBegin();
  EXPECT_EQ(mine.GetRecord(TKRVGetMode::Next), TKRVGetResult::Ok);
  // The step is over, so the deletion can go through. After the join it is certain that the index
  // is gone.
  other.join();
  SleepBetweenTries = sleep;
  // A joined thread is no longer joinable, so one more call of the handler would start another. It
  // has to be removed before the next read.
  mine.SetFilterCallback(nullptr);
  EXPECT_KRV_ERROR(mine.GetRecord(TKRVGetMode::Next), 20018, "Index not found");
}

// Each thread has a session and a cursor of its own; they take turns at the database.
TEST_P(CursorTest, ServesThreads) {
  CreatePeople();
  constexpr int kThreads = 4, kRecords = 50;
  std::vector<std::thread> threads;
  std::atomic<int> failures = 0;
  for (int thread = 0; thread < kThreads; ++thread) {
    // The name is made while the loop stands at this thread and is kept as a copy, "a" to "d",
    // because the loop variable moves on.
    threads.emplace_back([&, name = std::string(1, static_cast<char>('a' + thread))] {
      // An exception that left the function of a thread would end the whole program; this way it
      // fails the test.
      try {
        TKRVLocalSession session;
        ConnectToSame(session);
        People people(session);
        // With only its own records in view, a thread can foretell its counts, whatever the others
        // insert meanwhile.
        people.SetFilter(people.Where("name", TKRVKeyRelation::Equal, name));
        for (int i = 0; i < kRecords; ++i) {
          people.Insert(name, std::to_string(i));
          if (people.StatusCode != csOk || people.GetRecordCount() != i + 1) ++failures;
        }
        // Steps of two make 25 turns, and each deletes the first record that is left of the 50.
        for (int i = 0; i < kRecords; i += 2) {
          people.SetToBegin();
          people.GetRecord(TKRVGetMode::Next);
          people.Delete();
          if (people.StatusCode != csOk) ++failures;
        }
      } catch (const std::exception& failure) {
        ADD_FAILURE() << failure.what();
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(failures, 0);
  People people(session_);
  // Four threads leave 25 records each, 100 in all. The walk by name below must find as many, or
  // index and records would have parted.
  EXPECT_EQ(people.GetRecordCount(), kThreads * kRecords / 2);
  people.SetIndexName("byName");
  EXPECT_EQ(people.Rows().size(), static_cast<size_t>(kThreads * kRecords / 2));
}

// A thread that opens a table again and again doesn't keep others from getting exclusive use of it.
TEST_P(CursorTest, GivesATableToWhoWantsItAloneBeforeNewcomers) {
  CreatePeople();
  std::atomic<bool> isOpen = false, isAwaited = false, hasBeenAlone = false;
  std::atomic<bool> isNewcomerDone = false, newcomerWaits = false, holderWaits = false;
  // The function that replaces the pause is the same for all threads, so each thread points here
  // to the flag that its own pauses set. With a null pointer, they set none.
  thread_local std::atomic<bool>* waits = nullptr;
  const auto sleep = std::exchange(SleepBetweenTries, [](std::chrono::microseconds pause) {
    if (waits) *waits = true;
    std::this_thread::sleep_for(pause);
  });
  std::jthread holder([&] {
    TKRVLocalSession first, second;
    ConnectToSame(first);
    ConnectToSame(second);
    TKRVLocalCursor people(first, "People");
    people.Open();
    isOpen = true;
    while (!isAwaited) std::this_thread::yield();
    // A session that has the table open doesn't wait: others wait until it closes the table.
    waits = &holderWaits;
    // These cursors are temporary and close the table at once, but people keeps it open until the
    // loop below has seen the newcomer wait or finish. Then the holder's end lets the owner in.
    for (TKRVLocalSession* session : {&first, &second}) TKRVLocalCursor(*session, "People").Open();
    while (!newcomerWaits && !isNewcomerDone) std::this_thread::yield();
  });
  std::jthread newcomer([&] {
    TKRVLocalSession session;
    ConnectToSame(session);
    while (!isAwaited) std::this_thread::yield();
    waits = &newcomerWaits;
    // This begins when the owner is already waiting. Open may return only after the owner has had
    // the table to itself.
    TKRVLocalCursor(session, "People").Open();
    EXPECT_TRUE(hasBeenAlone);
    isNewcomerDone = true;
  });
  while (!isOpen) std::this_thread::yield();
  // From here on a pause of this thread means that the owner waits, which sets the other two
  // threads going.
  waits = &isAwaited;
  {
    TKRVLocalCursor owner(session_, "People");
    owner.Exclusive = true;
    owner.Open();
    // Set while the table is still held alone. The newcomer gets in after the end of this block at
    // the earliest, and so must find it true.
    hasBeenAlone = true;
  }
  holder.join();
  newcomer.join();
  SleepBetweenTries = sleep;
  // The pointer lives as long as its thread, longer than the flag on this stack, so it must not
  // keep pointing there.
  waits = nullptr;
  EXPECT_FALSE(holderWaits);
}

// A statement reads a consistent state, large objects included, though others change the table.
TEST_P(CursorTest, LetsThreadsSeeWholeStatements) {
  CreatePeople();
  constexpr size_t kAge = 2, kNotes = 3;
  constexpr int kRounds = 20;
  People people(session_);
  for (const char* name : {"Ann", "Bo", "Cy", "Di", "Ed"}) people.Insert(name, "0");

  std::atomic<bool> isDone = false;
  std::vector<std::jthread> readers;
  for (int i = 0; i < 3; ++i) {
    readers.emplace_back([&] {
      try {
        TKRVLocalSession session;
        ConnectToSame(session);
        People seen(session);
        while (!isDone) {
          // All reads of a round happen under this one lock, so they must show the same state of
          // the table.
          ASSERT_TRUE(seen.LockTable(TKRVTableLockType::Read));
          std::set<std::string> ages;
          const auto rows = seen.Rows();
          for (seen.SetToBegin(); seen.GetRecord(TKRVGetMode::Next) == TKRVGetResult::Ok;) {
            ages.insert(seen.Get(kAge));
            TKRVLocalBLOBStream* const notes = seen.OpenBlob(kNotes, TKRVBlobOpenMode::Read);
            // Both the value that a new record begins with, "none", and the written ones, such as
            // "note 7", begin so.
            EXPECT_THAT(ReadAll(*notes), testing::StartsWith("no"));
            seen.CloseBlob(notes);
          }
          EXPECT_THAT(ages, testing::SizeIs(1));
          // Guest comes and goes outside the writer's lock, but must not do so between the two
          // readings.
          EXPECT_EQ(seen.Rows(), rows);
          seen.UnlockTable(TKRVTableLockType::Read);
        }
      } catch (const std::exception& failure) {
        ADD_FAILURE() << failure.what();
      }
    });
  }
  // Its object is declared after the readers and so is destroyed before them: isDone is set first,
  // then they are joined. This holds also when an ASSERT leaves the test early; without it, the
  // join would wait forever.
  struct Ending {
    std::atomic<bool>& isDone;
    ~Ending() { isDone = true; }
  } const ending{isDone};
  for (int i = 1; i <= kRounds; ++i) {
    const std::string age = std::to_string(i);
    ASSERT_TRUE(people.LockTable(TKRVTableLockType::Write));
    for (people.SetToBegin(); people.GetRecord(TKRVGetMode::Next) == TKRVGetResult::Ok;) {
      // Keeps the record as it was read beside the one that is changed, by hand instead of by
      // EditRecord.
      std::copy_n(people.RecordBuffer, people.BufferSize, people.OldRecordBuffer);
      people.Set(kAge, age);
      WriteAll(*people.OpenBlob(kNotes, TKRVBlobOpenMode::Write, false, true), "note " + age);
      people.Post(false);
      EXPECT_EQ(people.StatusCode, csOk);
    }
    people.UnlockTable(TKRVTableLockType::Write);
    // Guest has the age that the others have just got, so a reader who sees six records still
    // finds a single age.
    people.Insert("Guest", age);
    EXPECT_EQ(people.StatusCode, csOk);
    // The insert left the cursor on Guest, so this deletes no one else.
    people.Delete();
    EXPECT_EQ(people.StatusCode, csOk);
  }
}

// A search by key doesn't stand back for a writer that waits until others have read, but a long one does: it would keep
// the writer out after the others, too.
TEST_P(CursorTest, FindsRecordsAtOnceWhileAWriterWaitsForAReader) {
  if (GetParam() == Place::SharedFile)
    GTEST_SKIP() << "each search locks the table for other processes";
  CreatePeople();
  People people(session_);
  session_.StartTransaction();
  for (int i = 0; i < 10'001; ++i) people.Insert("Ann", "1");
  session_.Commit();
  TKRVLocalSession readers, writers;
  ConnectToSame(readers);
  ConnectToSame(writers);
  People read(readers), written(writers);

  const auto sleep = SleepBetweenTries;
  // Tells the replaced pause in which thread it runs: pauses of the writer and of those who search
  // are noted apart.
  static thread_local bool isWriter = false;
  std::atomic<bool> isWaiting = false, isDone = false;
  std::atomic<int> waits = 0;  // of who searches
  SleepBetweenTries = [&](std::chrono::microseconds pause) {
    isWriter ? static_cast<void>(isWaiting = true) : static_cast<void>(++waits);
    sleep(pause);
  };
  // Keeps the writer waiting during all the searches below.
  ASSERT_TRUE(read.LockTable(TKRVTableLockType::Read));
  std::thread writer([&] {
    isWriter = true;
    EXPECT_TRUE(written.LockTable(TKRVTableLockType::Write));
    written.UnlockTable(TKRVTableLockType::Write);
  });
  while (!isWaiting) std::this_thread::yield();
  // The end of a search wakes the writer, who then has the right to go first.
  for (int i = 0; i < 3; ++i) {
    EXPECT_TRUE(people.Locate(*people.Where("id", TKRVKeyRelation::Equal, "1")));
    // Gives the writer, woken by the search, time to ask again before the next search comes.
    std::this_thread::sleep_for(std::chrono::milliseconds(2));
  }
  EXPECT_EQ(waits, 0);
  std::thread longSearch([&] {
    // Nobody has this age, so the search can't end early at a match.
    EXPECT_FALSE(people.Find("age", {"2"}));
    isDone = true;
  });
  while (waits == 0 && !isDone) std::this_thread::yield();
  EXPECT_GT(waits, 0);
  // The writer can't finish before this lock is gone, so it must be released before the joins.
  read.UnlockTable(TKRVTableLockType::Read);
  writer.join();
  longSearch.join();
  SleepBetweenTries = sleep;
}

// Threads search at the same time: they test their conditions without the lock of the database. The model has no lock of
// its own, so that the thread sanitizer sees whether those of the table do.
TEST_P(CursorTest, LetsThreadsSearchBetweenTheChangesOfAnother) {
  CreatePeople();
  constexpr int kPeople = 1500, kAges = 30, kChanges = 20, kChanged = 10;
  constexpr size_t kAge = 2;
  std::vector<int> ages;  // of the people by their IDs, which begin with 1
  People people(session_);
  ASSERT_TRUE(people.LockTable(TKRVTableLockType::Write));
  people.BeginImplicitTransaction();
  for (int i = 0; i < kPeople; ++i) {
    people.InitRecord(people.RecordBuffer);
    people.Set(1, "Ann");
    // emplace_back returns the new element, so model and table get the same number: i = 31 gives
    // the age 1.
    people.Set(kAge, std::to_string(ages.emplace_back(i % kAges)));
    people.Add();
  }
  people.CommitImplicitTransaction();
  people.UnlockTable(TKRVTableLockType::Write);

  std::atomic<bool> isDone = false;
  std::vector<std::jthread> readers;
  for (int reader = 0; reader < 3; ++reader)
    readers.emplace_back([&, reader] {
      try {
        TKRVLocalSession session;
        ConnectToSame(session);
        People seen(session);
        std::vector<std::byte> records(64 * seen.RecordSize());
        // As 7 and 30 have no common divisor, a reader comes to all 30 ages: the first one begins
        // with 0, 7, 14, 21, 28, 5.
        for (int age = reader; !isDone; age = (age + 7) % kAges) {
          // By a search in the whole table, along an index, and in the records to which one leads.
          seen.SetIndexName(age % 3 ? "" : "PK");
          seen.SetFilter(seen.Where("age", TKRVKeyRelation::Equal, std::to_string(age)));
          const auto isYoung = seen.Where("id", TKRVKeyRelation::LessOrEqual, "300");
          // Even ages get the second condition, IDs up to 300, and the model is searched just as
          // far. Odd ones go through all 1500 people.
          const int end = age % 2 ? kPeople : 300;
          seen.SetSQLFilterExpression(age % 2 ? nullptr : isYoung.get());
          // The model changes only under the write lock, so this lock covers the reading of ages
          // as well as that of the table.
          ASSERT_TRUE(seen.LockTable(TKRVTableLockType::Read));
          std::vector<int> expected, found;
          for (int i = 0; i < end; ++i)
            if (ages[static_cast<size_t>(i)] == age) expected.push_back(i + 1);
          seen.SetToBegin();
          // A block that isn't full is the last one. Fifty matches take one call; exactly 64 would
          // take a second, which gives none.
          for (size_t count = 64; count == 64;) {
            count = seen.GetNextRecords(records.data(), count);
            for (size_t i = 0; i < count; ++i)
              found.push_back(Load<int32_t>(
                  records, i * seen.RecordSize() + seen.TableFieldDefs[0].MemoryOffset));
          }
          ASSERT_EQ(found, expected);
          ASSERT_EQ(seen.Find("age", {std::to_string(age)}), !expected.empty());
          if (!expected.empty()) {
            ASSERT_EQ(seen.Get(0), std::to_string(expected[0]));
          }
          seen.UnlockTable(TKRVTableLockType::Read);
          // The cursor was given a bare pointer and isYoung ends with this turn of the loop, so
          // the pointer must go first.
          seen.SetSQLFilterExpression(nullptr);
        }
      } catch (const std::exception& failure) {
        ADD_FAILURE() << failure.what();
      }
    });
  struct Ending {
    std::atomic<bool>& isDone;
    ~Ending() { isDone = true; }
  } const ending{isDone};
  for (int change = 0; change < kChanges; ++change) {
    ASSERT_TRUE(people.LockTable(TKRVTableLockType::Write));
    for (int i = 0; i < kChanged; ++i) {
      // With change = 1 and i = 2 this is 389 + 194 = 583, the person with ID 584. The ten places
      // of one change differ, since i * 97 stays below 1500.
      const int id = (change * 389 + i * 97) % kPeople;
      int& age = ages[static_cast<size_t>(id)];
      // The age moves on by 1 to 10, so it is a new one each time. It changes here and in the
      // table under the same lock, and readers can't see one without the other.
      age = (age + 1 + i) % kAges;
      EXPECT_TRUE(people.Find("id", {std::to_string(id + 1)}));
      people.EditRecord();
      people.Set(kAge, std::to_string(age));
      people.Post(false);
      EXPECT_EQ(people.StatusCode, csOk);
    }
    people.UnlockTable(TKRVTableLockType::Write);
    std::this_thread::yield();
  }
}

}  // namespace
}  // namespace krv
