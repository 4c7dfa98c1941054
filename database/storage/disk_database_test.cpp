// Database files through sessions and cursors, in one process.

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <ctime>
#include <fstream>
#include <functional>
#include <iterator>
#include <map>
#include <mutex>
#include <optional>
#include <random>
#include <sstream>
#include <thread>

#include "cursor.h"
#include "expect_error.h"
#include "retry.h"
#include "table_data.h"
#include "table_locks.h"
#include "test_files.h"

namespace krv {
namespace {

// Each test starts with a new, empty database file that the constructor creates. Tests then open
// sessions on it with Connect, often several at once, and work on tables through People, a cursor
// that brings its own record buffer.
class DiskDatabase : public testing::Test {
 protected:
  DiskDatabase() {
    TKRVLocalSession session;
    Name(session);
    session.CreateDatabase();
  }

  // Creation and connection share these settings. A test that wants others sets them afterwards,
  // or they would be overwritten here.
  void Name(TKRVLocalSession& session) const {
    session.DatabaseName = "test";
    session.DatabaseFileName = file.path;
    session.MaxConnections = 10;
  }
  // Each call makes another connection to the same file, for a single user unless told otherwise.
  // The caller owns the session, so a block around the pointer decides when it ends.
  std::unique_ptr<TKRVLocalSession> Connect(bool multiUser = false) const {
    auto session = std::make_unique<TKRVLocalSession>();
    Name(*session);
    session->MultiUser = multiUser;
    session->SetConnected(true);
    return session;
  }

  // The order of the fields matters: Put, Get and OpenBlob address them by number, with 0 for ID,
  // 1 for Name and 2 for Photo.
  static void CreatePeople(TKRVLocalSession& session, const std::string& name = "People") {
    TKRVFieldDefs fields;
    fields.AddFieldDef("ID", AdvancedType::Integer);
    fields.AddFieldDef("Name", AdvancedType::String, 30);
    fields.AddFieldDef("Photo", AdvancedType::Blob);
    TKRVIndexDefs indexes;
    indexes.AddIndexDef("ByName", {{.Name = "Name"}});
    TKRVLocalCursor(session, name).CreateTable(fields, indexes);
  }

  // A cursor with a buffer.
  struct People : TKRVLocalCursor {
    // RecordBuffer is a plain pointer that owns nothing, so the member keeps the memory alive as
    // long as the cursor is used.
    explicit People(TKRVLocalSession& session, const std::string& name = "People")
        : TKRVLocalCursor(session, name) {
      Open();
      buffer = AllocRecordBuffer();
      RecordBuffer = buffer.get();
    }
    void Put(size_t field, const std::string& text) {
      TKRVVariant value;
      value.SetAsString(text);
      SetFieldValue(value, field);
    }
    // Fills the record, then the photo, then posts. A photo of 0 bytes opens no stream at all; the
    // others consist of one repeated byte, the low byte of the ID. A refusal that shows up in
    // StatusCode fails the test here, while an exception goes on to the caller, where ErrorOf can
    // catch it.
    void Insert(int id, const std::string& name, size_t photo = 0) {
      InitRecord(RecordBuffer);
      Put(0, std::to_string(id));
      Put(1, name);
      if (photo > 0) {
        TKRVLocalBLOBStream* stream = OpenBlob(2, TKRVBlobOpenMode::Write, true);
        stream->Write(std::vector<std::byte>(photo, std::byte(id)));
        CloseBlob(stream);
      }
      Post(true);
      EXPECT_EQ(StatusCode, 0) << StatusText;
    }
    std::string Get(size_t field) {
      TKRVVariant value;
      GetFieldValue(value, field);
      return value.GetAsString();
    }
    // Moves the cursor: it starts at the first record and stops past the last. The keys are IDs as
    // text, so "10" sorts before "2", and two records with one ID would count once.
    std::map<std::string, std::string> All() {
      std::map<std::string, std::string> all;
      for (SetToBegin(); GetRecord(TKRVGetMode::Next) == TKRVGetResult::Ok;) all[Get(0)] = Get(1);
      return all;
    }
    // Reads the whole content and not just the size, so that a size the stored data cannot fill is
    // noticed.
    size_t PhotoSize() {
      TKRVLocalBLOBStream* stream = OpenBlob(2, TKRVBlobOpenMode::Read);
      const auto size = static_cast<size_t>(stream->GetSize());
      std::vector<std::byte> content(size);
      EXPECT_EQ(stream->Read(content), size);
      CloseBlob(stream);
      return size;
    }
    OwnedRecord buffer;
  };

  // The raw bytes of the file, for tests that compare it before and after, or damage it.
  std::string Content() const {
    std::ifstream stream(file.path, std::ios::binary);
    return (std::ostringstream() << stream.rdbuf()).str();
  }

  // Members are initialized before the constructor's body runs, so the path is there when the
  // database is created.
  const TestFile file;
};

using Names = std::map<std::string, std::string>;

// The first session ends with its block, so the second finds nothing but what the file has kept.
// It also opens the table by a name in other case.
TEST_F(DiskDatabase, KeepsTablesWithAllTheyHave) {
  {
    const auto session = Connect();
    CreatePeople(*session);
    People people(*session);
    people.Insert(1, "Ada", 100);
    people.Insert(2, "Grace", 50000);
    people.Insert(3, "Barbara");
  }
  const auto session = Connect();
  EXPECT_EQ(session->GetTablesList(), std::vector<std::string>{"People"});
  People people(*session, "PEOPLE");
  EXPECT_EQ(people.All(), (Names{{"1", "Ada"}, {"2", "Grace"}, {"3", "Barbara"}}));
  people.SetIndexName("ByName");
  std::string order;
  for (people.SetToBegin(); people.GetRecord(TKRVGetMode::Next) == TKRVGetResult::Ok;)
    order += people.Get(1) + " ";
  EXPECT_EQ(order, "Ada Barbara Grace ");
  // Reading past the end has left the last record in the buffer. By name that is Grace, with her
  // 50000 bytes, and she is also the one deleted next.
  EXPECT_EQ(people.PhotoSize(), 50000u);

  people.Delete();
  // The index is still ByName, so the first record is now Ada, whose photo has 100 bytes.
  people.SetToBegin();
  people.GetRecord(TKRVGetMode::Next);
  EXPECT_EQ(people.PhotoSize(), 100u);
  EXPECT_EQ(people.All(), (Names{{"1", "Ada"}, {"3", "Barbara"}}));
}

TEST_F(DiskDatabase, FindsNothingWherePlacesAreNoneOfTheTable) {
  const auto session = Connect();
  CreatePeople(*session);
  People people(*session);
  people.Insert(1, "Ada", 10);
  const TKRVRecordID good = people.CurrentRecordID;
  // The slot stays one that exists, so the page alone must give the place away: negative, at the
  // start of the file, right behind the record's own page, or far beyond the end.
  const int32_t pages[] = {INT32_MIN, -1, 0, 1, 2, good.Page + 1, 1000, INT32_MAX};
  for (const int32_t page : pages) {
    people.SetBookmark({.RecordID = {page, good.Slot}});
    EXPECT_EQ(people.GetRecord(TKRVGetMode::Current), TKRVGetResult::NotFound) << page;
  }
  people.SetBookmark({.RecordID = {good.Page, 0xFFFF}});
  EXPECT_EQ(people.GetRecord(TKRVGetMode::Current), TKRVGetResult::NotFound);
}

// As when somebody copies a backup over a database that is in use.
TEST_F(DiskDatabase, AnEmptiedFileIsAnError) {
  const auto session = Connect(true);
  CreatePeople(*session);
  People people(*session);
  people.Insert(1, "Ada");
  // The file shrinks behind the session's back. Reading and writing must both report it instead of
  // going on with what is in memory.
  std::filesystem::resize_file(file.path, 0);
  EXPECT_NE(ErrorOf([&] { people.All(); }), 0);
  EXPECT_NE(ErrorOf([&] { people.Insert(2, "Grace"); }), 0);
}

// As when somebody writes a backup over a file that is in use. Both were made by the same steps.
TEST_F(DiskDatabase, SeesTheRowsOfACopyThatIsWrittenOverTheFile) {
  // Equal steps give both files the same layout, so only the name in the record can tell the
  // session that the content is another.
  const auto make = [&](const std::string& name) {
    const auto session = Connect();
    CreatePeople(*session);
    People(*session).Insert(1, name);
  };
  make("Ada");
  const TestFile copy;
  // Moves Ada's database away, so that a second one with Grace can be created under the path that
  // the session will open.
  std::filesystem::rename(file.path, copy.path);
  TKRVLocalSession created;
  Name(created);
  created.CreateDatabase();
  make("Grace");
  const auto session = Connect(true);
  People people(*session);
  EXPECT_EQ(people.All(), (Names{{"1", "Grace"}}));
  // Opening for input and output does not truncate, and the file stays the same one. So the
  // session's open handle meets the new bytes, which a rename over the path would not achieve.
  std::fstream(file.path, std::ios::binary | std::ios::in | std::ios::out)
      << std::ifstream(copy.path, std::ios::binary).rdbuf();
  EXPECT_EQ(people.All(), (Names{{"1", "Ada"}}));
}

// A file that was deleted or replaced while it is open takes no changes: they would be lost without
// an error. Who shares a file that was replaced is told when he reads, too.
TEST_F(DiskDatabase, StoresNothingInAFileThatWasDeletedOrReplaced) {
  const TestFile backup, other;
  {
    const auto session = Connect();
    CreatePeople(*session);
  }
  // isLost tells whether changes would vanish with the file that the session has open. After a
  // mere rename that file lives on under its other name, so writing goes on without an error.
  const struct {
    const char* what;
    std::function<void()> happens;
    bool isLost;
  } cases[] = {
      {"renamed", [&] { std::filesystem::rename(file.path, other.path); }, false},
      {"renamed, and replaced",
       [&] {
         std::filesystem::rename(file.path, other.path);
         std::filesystem::copy_file(backup.path, file.path);
       },
       true},
      {"replaced",
       [&] {
         std::filesystem::copy_file(backup.path, other.path);
         std::filesystem::rename(other.path, file.path);
       },
       true},
      {"deleted", [&] { std::filesystem::remove(file.path); }, true},
  };
  for (const bool multiUser : {false, true})
    for (const auto& c : cases) {
      SCOPED_TRACE(c.what);
      // The backup holds the database with an empty People table. It serves as the replacement in
      // some cases and is moved back at the end of each round, so that the next one starts from
      // the same state.
      std::filesystem::copy_file(file.path, backup.path);
      {
        const auto session = Connect(multiUser);
        People people(*session);
        people.Insert(1, "Ada");
        c.happens();
        const int32_t expected = c.isLost ? 20283 : 0;
        EXPECT_EQ(ErrorOf([&] { people.Insert(2, "Grace"); }), expected);
        session->StartTransaction();
        people.Insert(3, "Alan");
        EXPECT_EQ(ErrorOf([&] { session->Commit(); }), expected);
        // The failed commit has left the transaction open. Without this, Alan would still be among
        // the records counted below.
        if (c.isLost) session->Rollback();
        const bool isReplaced = c.isLost && std::filesystem::exists(file.path);
        const auto isTold = [&] { return ErrorOf([&] { people.All(); }) == 20283; };
        // A session that shares a replaced file may notice it a little later, hence the retries.
        // The others still read what they have open: Ada alone if the changes were refused, or
        // Ada, Grace and Alan, which makes 3.
        if (isReplaced && multiUser)
          EXPECT_TRUE(RetryWithSleep(kLongestWait, isTold));
        else
          EXPECT_EQ(people.All().size(), c.isLost ? 1 : 3);
      }
      std::filesystem::remove(other.path);
      std::filesystem::rename(backup.path, file.path);
    }
}

TEST_F(DiskDatabase, ReplacesNoFileByOneThatCannotWork) {
  const std::string before = Content();
  // Each case has one value out of range and the others usable: a page too small or too large, an
  // extent of one page, no connections, or far too many.
  const struct {
    int32_t pageSize, pagesPerExtent, connections;
  } cases[] = {{100, 8, 10}, {65536, 8, 10}, {4096, 1, 10}, {4096, 8, 0}, {4096, 8, INT32_MAX}};
  for (const auto& c : cases) {
    TKRVLocalSession session;
    Name(session);
    session.PageSize = c.pageSize;
    session.ExtentPageCount = c.pagesPerExtent;
    session.MaxConnections = c.connections;
    EXPECT_EQ(ErrorOf([&] { session.CreateDatabase(); }), 20237);
  }
  // The refusal must come before the file is touched, as the path already holds a working
  // database.
  EXPECT_EQ(Content(), before);
}

TEST_F(DiskDatabase, RollsBackWhatIsNotCommitted) {
  const auto session = Connect();
  CreatePeople(*session);
  People people(*session);
  people.Insert(1, "Ada", 100);
  session->StartTransaction();
  // The photos have 0 to 6000 bytes: none for 7, 1000 for 8, 6000 for 13. So the rollback has to
  // undo records with and without large objects.
  for (int i = 2; i < 500; ++i) people.Insert(i, "Name" + std::to_string(i), i % 7 * 1000);
  // The session counts its own uncommitted records: Ada and the 498 with IDs from 2 to 499.
  EXPECT_EQ(people.GetRecordCount(), 499);
  session->Rollback();
  EXPECT_EQ(people.All(), (Names{{"1", "Ada"}}));
  EXPECT_EQ(people.GetRecordCount(), 1);

  session->StartTransaction();
  people.Insert(2, "Grace");
  people.Close();
  // Disconnects with the transaction still open. Grace must be gone when the same session object
  // connects again.
  session->SetConnected(false);
  session->SetConnected(true);
  EXPECT_EQ(People(*session).All(), (Names{{"1", "Ada"}})) << "a lost transaction is no commit";
}

TEST_F(DiskDatabase, GivesAllSpaceOfDeletedTablesBack) {
  const auto session = Connect();
  session->TruncateDatabaseFile();
  CreatePeople(*session);
  // Measured with the empty table in place, so it is the size that emptying and truncating must
  // get back to.
  const auto size = std::filesystem::file_size(file.path);
  {
    People people(*session);
    session->StartTransaction();
    // The photos repeat every 50 records and have 0 to 9800 bytes, so some fit into a page of 4096
    // bytes and some need several.
    for (int i = 0; i < 2000; ++i) people.Insert(i, "Name" + std::to_string(i), i % 50 * 200);
    session->Commit();
  }
  TKRVLocalCursor(*session, "People").EmptyTable();
  session->TruncateDatabaseFile();
  EXPECT_LE(std::filesystem::file_size(file.path), size);
  EXPECT_TRUE(People(*session).All().empty());

  TKRVLocalCursor(*session, "People").RenameTable("Folk");
  EXPECT_EQ(session->GetTablesList(), std::vector<std::string>{"Folk"});
  TKRVLocalCursor(*session, "Folk").DeleteTable();
  session->TruncateDatabaseFile();
  // With the last table gone, 380 bytes in front of the pages and 5 pages of 4096 remain, together
  // 20860.
  EXPECT_EQ(std::filesystem::file_size(file.path), 380u + 5 * 4096) << "maps and system files";
}

TEST_F(DiskDatabase, AFailedTableLeavesNothingBehind) {
  const auto session = Connect();
  CreatePeople(*session);
  session->TruncateDatabaseFile();
  const auto size = std::filesystem::file_size(file.path);
  TKRVFieldDefs fields;
  // A record with 5000 characters does not fit into a page of 4096 bytes, so the table cannot be
  // created.
  fields.AddFieldDef("Wide", AdvancedType::Char, 5000);
  TKRVLocalCursor wide(*session, "Wide");
  EXPECT_EQ(ErrorOf([&] { wide.CreateTable(fields); }), 20174);
  // Pages that the failed attempt had kept would survive the truncation and make the file larger
  // than before.
  session->TruncateDatabaseFile();
  EXPECT_EQ(std::filesystem::file_size(file.path), size);
  EXPECT_EQ(session->GetTablesList().size(), 1u);
}

TEST_F(DiskDatabase, SessionsOfManyUsersSeeWhatIsCommitted) {
  const auto first = Connect(true), second = Connect(true);
  // Shared sessions are numbered from 0 in the order in which they connect, and each gets a number
  // of its own.
  EXPECT_EQ(first->SessionID, TKRVSessionID{0});
  EXPECT_EQ(second->SessionID, TKRVSessionID{1});
  // A connection for a single user would need the file alone, which two sessions already share.
  EXPECT_EQ(ErrorOf([&] { Connect(false); }), 20235);
  CreatePeople(*first);
  People mine(*first), theirs(*second);
  first->StartTransaction();
  mine.Insert(1, "Ada");
  EXPECT_EQ(mine.All().size(), 1u);
  // The uncommitted record is there for its own session only. The other one sees it after the
  // commit, in its records and in its count.
  EXPECT_EQ(theirs.All().size(), 0u);
  first->Commit();
  EXPECT_EQ(theirs.All(), (Names{{"1", "Ada"}}));
  EXPECT_EQ(theirs.GetRecordCount(), 1);
  theirs.Insert(2, "Grace");
  EXPECT_EQ(mine.All().size(), 2u);

  // Deleting needs the table alone, but mine and theirs have it open.
  TKRVLocalCursor alone(*second, "People");
  EXPECT_EQ(ErrorOf([&] { alone.DeleteTable(); }), 20017);
}

// A temporary index holds the records that its session sees.
TEST_F(DiskDatabase, SessionsSortWhatTheySee) {
  const auto mine = Connect(true), theirs = Connect(true);
  CreatePeople(*mine);
  People me(*mine), them(*theirs);
  const std::vector<TKRVIndexColumn> byID = {{.Name = "ID"}};
  for (int i = 0; i < 300; ++i) me.Insert(i, "x");
  me.SetIndexName(me.CreateTemporaryIndex(byID));
  them.SetIndexName(them.CreateTemporaryIndex(byID));
  mine->StartTransaction();
  // Added after both indexes were built, and not committed. As 300 is the highest ID, the first
  // 300 records of both sessions must still agree, and only the last step differs.
  me.Insert(300, "x");
  me.SetToBegin();
  for (int i = 0; i < 300; ++i) {
    ASSERT_EQ(me.GetRecord(TKRVGetMode::Next), TKRVGetResult::Ok);
    ASSERT_EQ(them.GetRecord(TKRVGetMode::Next), TKRVGetResult::Ok);
    ASSERT_EQ(me.Get(0), them.Get(0));
  }
  EXPECT_EQ(me.GetRecord(TKRVGetMode::Next), TKRVGetResult::Ok);
  EXPECT_EQ(them.GetRecord(TKRVGetMode::Next), TKRVGetResult::Eof);
}

TEST_F(DiskDatabase, WhoLeavesTakesNothingOfOthersAlong) {
  const auto mine = Connect();
  CreatePeople(*mine);
  People me(*mine);
  mine->StartTransaction();
  me.Insert(1, "x");
  // The second connection is refused and leaves at once. Its end must neither commit nor undo the
  // open transaction, so the count stays 1.
  EXPECT_KRV_ERROR(Connect()->StartTransaction(), 20278, "Another connection of this program");
  EXPECT_EQ(me.GetRecordCount(), 1);
  mine->Commit();
  me.BeginImplicitTransaction();
  me.Insert(2, "x");
  // Comes and goes while the other's implicit transaction is open, which must still be there to
  // commit.
  Connect();
  me.CommitImplicitTransaction();
  EXPECT_EQ(me.GetRecordCount(), 2);
}

// Sessions of a single user take turns: otherwise each would commit and undo what others have
// changed.
TEST_F(DiskDatabase, SessionsOfOneUserTakeTurns) {
  const auto mine = Connect(), theirs = Connect();
  CreatePeople(*mine);
  People me(*mine), them(*theirs);
  mine->StartTransaction();
  me.Insert(1, "x");
  EXPECT_KRV_ERROR(them.Insert(2, "y"), 20278, "Another connection of this program");
  // Creating a table succeeds during the other's transaction, while emptying that table is
  // refused.
  CreatePeople(*theirs, "Closed");
  EXPECT_KRV_ERROR(TKRVLocalCursor(*theirs, "Closed").EmptyTable(), 20278, "Another connection");
  mine->Commit();

  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    // Each thread has its own session and cursor. The count that makes the next ID is read inside
    // the transaction, so it holds as long as sessions take turns.
    threads.emplace_back([&, i] {
      const auto session = Connect();
      People people(*session);
      for (int turn = 0; turn < 20; ++turn) {
        session->StartTransaction();
        const int id = static_cast<int>(people.GetRecordCount()) + 1;
        people.Insert(id, "z");
        i % 2 ? session->Commit() : session->Rollback();
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  // Of the 8 threads, the 4 with odd numbers commit 20 records each, and the others roll theirs
  // back. With the first record that makes 81; a commit that took another's record along would
  // change it.
  EXPECT_EQ(me.GetRecordCount(), 1 + 4 * 20);
}

// A queue entry that outlives its table would make readers wait for it, if another table's locks
// got the same address.
TEST_F(DiskDatabase, ACommitThatWaitedForTheLastReaderLeavesTheLine) {
  const auto mine = Connect(), theirs = Connect();
  CreatePeople(*mine);
  mine->StartTransaction();
  People(*mine).Insert(1, "x");
  // Carries the address of the table's locks to the main thread, and tells it that the read lock
  // is held, so the commit begins while the reader is still there.
  std::atomic<const void*> locks = nullptr;
  std::thread reader([&] {
    // An optional lets the cursor be destroyed at a chosen moment, while the lock below is still
    // held.
    std::optional<People> people(std::in_place, *theirs);
    EXPECT_TRUE(people->LockTable(TKRVTableLockType::Read));
    locks = &people->TableData()->Locks();
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    // Held over both steps, so the waiting commit cannot slip in between unlocking and closing.
    // When it goes on, the last cursor of the table is closed.
    const std::lock_guard lock(theirs->DatabaseData()->Lock());
    people->UnlockTable(TKRVTableLockType::Read);
    people.reset();
  });
  while (!locks) std::this_thread::yield();
  mine->Commit();
  reader.join();
  std::this_thread::sleep_for(
      std::chrono::milliseconds(5));  // newcomers may be faster for a moment
  // The address serves as a mere key here and is not followed, as the locks it belonged to may be
  // gone.
  EXPECT_FALSE(theirs->DatabaseData()->Line.AreOthersFirst(
      theirs->LockID, {TKRVWaitingLine::Purpose::Read, locks}));
}

// Alone with a file, the sessions of a process share their changes. Sorting commits none of them.
TEST_F(DiskDatabase, SortingCommitsNothing) {
  const auto mine = Connect(), theirs = Connect();
  CreatePeople(*mine);
  People me(*mine), them(*theirs);
  mine->StartTransaction();
  me.Insert(1, "x");
  const std::vector<TKRVIndexColumn> byID = {{.Name = "ID"}};
  // Sorts while the other session has an uncommitted record. If this committed anything, the
  // rollback would come too late and the count would be 1.
  them.CreateTemporaryIndex(byID);
  mine->Rollback();
  EXPECT_EQ(them.GetRecordCount(), 0);
}

TEST_F(DiskDatabase, ManyChangesAtOnceRespectThoseWhoEdit) {
  const auto first = Connect(true), second = Connect(true);
  CreatePeople(*first);
  People mine(*first), theirs(*second);
  mine.Insert(1, "Ada");
  mine.Insert(2, "Grace");
  ASSERT_EQ(theirs.GetRecord(TKRVGetMode::Next), TKRVGetResult::Ok);
  theirs.Edit();
  ASSERT_EQ(theirs.StatusCode, 0);

  std::chrono::microseconds waited{0};
  // Replaces the pause between tries by one that just adds up the time, so that the test need not
  // really wait. The former function is kept and put back at the end.
  const auto sleep =
      std::exchange(SleepBetweenTries, [&](std::chrono::microseconds pause) { waited += pause; });
  ASSERT_TRUE(mine.LockTable(TKRVTableLockType::Write, kOneTry));
  mine.SetToBegin();
  std::string results;
  while (mine.GetRecord(TKRVGetMode::Next) == TKRVGetResult::Ok) {
    // Replace needs the record as it was read, to compare with what is stored, so the copy is made
    // before the name changes.
    const OwnedRecord old = mine.AllocRecordBuffer();
    std::memcpy(old.get(), mine.RecordBuffer, mine.BufferSize);
    mine.OldRecordBuffer = old.get();
    mine.Put(1, "new");
    mine.Replace();
    results += std::to_string(mine.StatusCode) + " ";
  }
  mine.SetToBegin();
  mine.GetRecord(TKRVGetMode::Next);
  mine.Remove();
  results += std::to_string(mine.StatusCode);
  mine.UnlockTable(TKRVTableLockType::Write);
  SleepBetweenTries = sleep;
  // The other user has Ada in edit. So replacing her is refused with -12, Grace is changed, and
  // deleting Ada is refused again: "-12 0 -12".
  EXPECT_EQ(results, "-12 0 -12");
  EXPECT_GT(waited, std::chrono::seconds(1)) << "the other user had time to finish";
  theirs.Cancel();
  EXPECT_EQ(theirs.All(), (Names{{"1", "Ada"}, {"2", "new"}}));
}

TEST_F(DiskDatabase, ReadersSayThatTheyCannotWrite) {
  {
    const auto session = Connect();
    CreatePeople(*session);
    People(*session).Insert(1, "Ada", 5000);
  }
  const std::string before = Content();
  for (const bool multiUser : {false, true}) {
    TKRVLocalSession session;
    Name(session);
    session.MultiUser = multiUser;
    session.ReadOnly = true;
    session.SetConnected(true);
    People people(session);
    ASSERT_EQ(people.GetRecord(TKRVGetMode::Next), TKRVGetResult::Ok);
    EXPECT_EQ(people.PhotoSize(), 5000u);
    TKRVIndexDef index;
    index.Name = "ByID";
    index.Columns = {{.Name = "ID"}};
    // Each of these must end in the same error, whether it changes records, the table's structure
    // or the file's size.
    const std::function<void()> changes[] = {
        [&] { people.Edit(); },
        [&] { people.Delete(); },
        [&] { people.Insert(2, "Grace", 100); },
        [&] { people.AddIndex(index); },
        [&] { people.DeleteIndex("ByName"); },
        [&] { people.RenameField("Name", "Title"); },
        [&] { session.TruncateDatabaseFile(); },
        [&] { TKRVLocalCursor(session, "People").EmptyTable(); },
    };
    for (const auto& change : changes) EXPECT_EQ(ErrorOf(change), 20251);
    // Sorting is no change to the database, so a reader may do it; the comparison of the bytes
    // below confirms it.
    people.CreateTemporaryIndex(index.Columns);
    EXPECT_EQ(people.All(), (Names{{"1", "Ada"}}));
  }
  EXPECT_EQ(Content(), before);
}

TEST_F(DiskDatabase, WhoWaitsForARecordLetsItsEditorFinish) {
  const auto first = Connect(true), second = Connect(true);
  CreatePeople(*first);
  People editor(*first), other(*second);
  editor.Insert(1, "Ada");
  ASSERT_EQ(other.GetRecord(TKRVGetMode::Next), TKRVGetResult::Ok);
  const OwnedRecord old = editor.AllocRecordBuffer();
  std::memcpy(old.get(), editor.RecordBuffer, editor.BufferSize);
  editor.OldRecordBuffer = old.get();
  editor.Edit();
  editor.Put(1, "Grace");
  bool isPosted = false;
  // Lets the editor post during the first pause of the waiting Delete. The flag keeps further
  // pauses from posting again.
  const auto sleep = std::exchange(SleepBetweenTries, [&](auto) {
    if (!std::exchange(isPosted, true)) editor.Post(false);
  });
  other.Delete();
  SleepBetweenTries = sleep;
  EXPECT_EQ(editor.StatusCode, 0);
  // Delete gets the record once the editor is done, but finds Grace where it had read Ada, so it
  // must leave the record alone.
  EXPECT_EQ(other.StatusCode, csDeleteOfModified);
  EXPECT_EQ(other.All(), (Names{{"1", "Grace"}}));
}

TEST_F(DiskDatabase, WhoWaitsForATableLetsOthersFinish) {
  const auto first = Connect(true), second = Connect(true);
  CreatePeople(*first);
  TKRVLocalCursor owner(*first, "People"), next(*second, "People");
  owner.Exclusive = true;
  owner.Open();
  const auto sleep =
      std::exchange(SleepBetweenTries, [&](auto) { std::jthread([&] { owner.Close(); }).join(); });
  EXPECT_NO_THROW(next.Open());
  SleepBetweenTries = sleep;
}

TEST_F(DiskDatabase, WhoWaitsForALargeObjectLetsOthersFinish) {
  const auto first = Connect(true), second = Connect(true);
  CreatePeople(*first);
  People writer(*first), reader(*second);
  writer.Insert(1, "Ada", 9);
  ASSERT_EQ(reader.GetRecord(TKRVGetMode::Next), TKRVGetResult::Ok);
  reader.SetFilterCallback([](const std::byte*) { return true; });  // always needs the lock
  ASSERT_TRUE(writer.LockTable(TKRVTableLockType::Write, kOneTry));
  bool hasWaited = false;
  const auto sleep = std::exchange(SleepBetweenTries, [&](auto) {
    hasWaited = true;
    // Again on another thread, so that a lock which the reader kept while it waits would stop the
    // writer here.
    std::jthread([&] { writer.UnlockTable(TKRVTableLockType::Write); }).join();
  });
  EXPECT_EQ(reader.PhotoSize(), 9u);
  SleepBetweenTries = sleep;
  // Shows that the reader really met the write lock; without a wait, the right size would prove
  // nothing.
  EXPECT_TRUE(hasWaited);
}

// While its user has a record in edit, the session itself changes it, say by SQL, or begins a
// transaction.
TEST_F(DiskDatabase, AnEditEndsWhateverTheSessionDidMeanwhile) {
  const auto session = Connect(true);
  CreatePeople(*session);
  People user(*session), program(*session);
  user.Insert(1, "Ada");
  const OwnedRecord old = user.AllocRecordBuffer();
  std::memcpy(old.get(), user.RecordBuffer, user.BufferSize);
  user.OldRecordBuffer = program.OldRecordBuffer = old.get();
  // The edit belongs to the session, so it does not stop the other cursor of that session from
  // replacing the record below.
  user.Edit();
  ASSERT_EQ(user.StatusCode, 0);
  ASSERT_EQ(program.GetRecord(TKRVGetMode::Next), TKRVGetResult::Ok);
  program.Put(1, "Grace");
  program.Replace();
  ASSERT_EQ(program.StatusCode, 0);

  user.Put(1, "Barbara");
  user.Post(false);
  // The record no longer matches the old copy with Ada, so the post is refused and Grace stays.
  // Cancel must still end the edit properly.
  EXPECT_EQ(user.StatusCode, csUpdateOfModified);
  EXPECT_NO_THROW(user.Cancel());
  EXPECT_EQ(user.All(), (Names{{"1", "Grace"}}));

  // Here each edit begins outside a transaction and is posted inside one. The second round shows
  // that the first has left no lock behind.
  for (const char* name : {"Barbara", "Jean"}) {
    user.SetToBegin();
    user.GetRecord(TKRVGetMode::Next);
    std::memcpy(old.get(), user.RecordBuffer, user.BufferSize);
    user.Edit();
    EXPECT_EQ(user.StatusCode, 0);
    session->StartTransaction();
    user.Put(1, name);
    user.Post(false);
    EXPECT_EQ(user.StatusCode, 0);
    session->Commit();
  }
  EXPECT_EQ(user.All(), (Names{{"1", "Jean"}}));
}

// Bytes changed at random, most of them where pages keep sizes, counts and links.
TEST_F(DiskDatabase, DamagedFilesEndInAnErrorOrInRecords) {
  {
    const auto session = Connect();
    CreatePeople(*session);
    People people(*session);
    session->StartTransaction();
    // Record 7 has a photo of 9000 bytes, more than two pages; the others have 0 to 80. So damage
    // can hit large objects of both kinds.
    for (int i = 0; i < 200; ++i)
      people.Insert(i, "Name" + std::to_string(i), i == 7 ? 9000 : i % 5 * 20);
    session->Commit();
  }
  const std::string good = Content();
  // Walks the table without an index and by name, reads each photo, then deletes and inserts, so
  // that damage meets the code that writes as well.
  const auto read = [&] {
    const auto session = Connect();
    People people(*session);
    for (const char* index : {"", "ByName"}) {
      people.SetIndexName(index);
      int count = 0;
      for (people.SetToBegin(); people.GetRecord(TKRVGetMode::Next) == TKRVGetResult::Ok;) {
        // Links damaged into a circle would never end. The good file has 200 records, so this
        // limit is far from any normal count.
        ASSERT_LT(++count, 100000) << "an endless table";
        people.PhotoSize();
      }
    }
    people.SetToBegin();
    people.GetRecord(TKRVGetMode::Next);
    people.Delete();
    people.Insert(1000, "Name1000", 5000);
  };

  // The environment can ask for more or fewer rounds than the usual 600.
  const char* wanted = std::getenv("KRV_DAMAGES");
  const int damages = wanted ? std::atoi(wanted) : 600;
  // A fixed seed makes each run damage the same bytes, so a failure can be repeated.
  std::mt19937 random(2);
  const auto pages = static_cast<uint32_t>((good.size() - 380) / 4096);
  int failures = 0;
  for (int i = 0; i < damages; ++i) {
    std::string bad = good;
    std::string what;
    for (uint32_t bytes = 1 + random() % 3; bytes > 0; --bytes) {
      const uint32_t page = random() % (pages + 1);
      // The number after the last page stands for the 380 bytes in front of the pages. Otherwise
      // one of the first 100 bytes of a page is hit: for page 2, from 8572 to 8671.
      const size_t at = page == pages ? random() % 380 : 380 + page * 4096 + random() % 100;
      const unsigned long values[] = {0, 1, 0x7F, 0x80, 0xFF, random()};
      bad[at] = static_cast<char>(values[random() % std::size(values)]);
      what += " " + std::to_string(at) + "=" + std::to_string(bad[at]);
    }
    const auto takesLong = [&] {
      std::ofstream(file.path, std::ios::binary) << bad;
      const std::clock_t start = std::clock();
      // Only the library's own exception counts as a proper end. Any other leaves the function and
      // fails the test.
      try {
        read();
      } catch (const EKRVException&) {
        ++failures;
      }
      return std::clock() - start > 2 * CLOCKS_PER_SEC;  // milliseconds suffice
    };
    // Once, it may be the machine.
    EXPECT_FALSE(takesLong() && takesLong()) << what;
  }
  // With 600 rounds, more than 60 errors must occur, or the damage is not noticed, but fewer than
  // 600, or nothing damaged could be read at all.
  EXPECT_GT(failures, damages / 10);
  EXPECT_LT(failures, damages);
}

}  // namespace
}  // namespace krv
