// The database component on files.

#include "database.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <functional>
#include <memory>
#include <random>
#include <thread>
#include <vector>

#include "database_session.h"
#include "dialogs.h"
#include "engine_error.h"
#include "expect_error.h"
#include "query.h"
#include "table.h"
#include "test_database.h"
#include "test_files.h"
#include "test_table.h"

namespace krv {
namespace {

TEST_F(DatabaseTest, IsHeldForTheTransactionOfAProvider) {
  database.CreateDatabase();
  AddPeople(3);
  database.SetKeepConnection(false);
  TKRVTable table;
  table.SetDatabaseName("Company");
  // The rollback has to come first: it gives back the three people that the second round deletes
  // again. After the commit nobody is left, so the DELETE below the loop finds 0 rows.
  for (const bool commit : {false, true}) {
    table.PSStartTransaction();
    EXPECT_EQ(table.PSExecuteStatement("DELETE FROM People", {}), 3);
    EXPECT_TRUE(database.InTransaction());
    table.PSEndTransaction(commit);
    // With KeepConnection off, the end of the transaction closes the connection, whether it was
    // committed or rolled back.
    EXPECT_FALSE(database.Connected());
  }
  EXPECT_EQ(table.PSExecuteStatement("DELETE FROM People", {}), 0);
}

TEST_F(DatabaseTest, StaysOpenUntilItsTransactionEnds) {
  database.CreateDatabase();
  AddPeople(3);
  database.SetKeepConnection(false);
  EXPECT_FALSE(database.Connected());
  TKRVQuery query;
  query.SetDatabaseName("Company");
  // Tells whether the database is still connected right after the statement, when nothing but an
  // open transaction can hold it.
  const auto run = [&](const char* sql) {
    query.SetSQL(sql);
    query.ExecSQL();
    return database.Connected();
  };
  for (const bool bySql : {false, true}) {
    // StartTransaction() throws on a closed database, and the end of the previous round has closed
    // this one.
    database.Open();
    bySql ? void(run("START TRANSACTION")) : database.StartTransaction();
    EXPECT_TRUE(run("DELETE FROM People WHERE Id = 1"));
    EXPECT_TRUE(run("DELETE FROM People WHERE Id = 2"));
    bySql ? void(run("ROLLBACK")) : database.Rollback();
    EXPECT_FALSE(database.Connected());
    // Both deletions are undone, so the second round starts with three people, too.
    EXPECT_EQ(CountPeople(), 3);
  }
}

TEST_F(DatabaseTest, IsNotNamedLikeThoseWithoutAFile) {
  for (const char* name : {"MEMORY", "Temp"})
    EXPECT_THROW(database.SetDatabaseName(name), EDatabaseError);
  database.CreateDatabase();
  std::string errors;
  // A copy needs a file name of its own. Neither an empty name nor that of an existing folder will
  // do.
  for (const std::string& copy : {std::string(), folder.string()})
    EXPECT_THROW(database.CopyDatabase(copy, {}, {}, false, errors), EDatabaseError) << copy;
}

TEST_F(DatabaseTest, IsCreatedOpenedAndDeleted) {
  EXPECT_THROW(database.Open(), EDatabaseError) << "there is no file";
  database.Settings.PageSize = 8192;
  database.CreateDatabase();
  EXPECT_FALSE(database.Connected());
  // A value that differs from the one used at creation, so that the check after Open() shows that
  // the size was read from the file: 4096 becomes 8192 again.
  database.Settings.PageSize = 4096;
  database.Open();
  EXPECT_EQ(database.Settings.PageSize, 8192) << "that of the file";
  // An open database can be neither renamed nor deleted. The deletion below succeeds because
  // Close() comes before it.
  EXPECT_THROW(database.SetDatabaseName("Other"), EDatabaseError);
  EXPECT_THROW(database.DeleteDatabase(), EDatabaseError);
  AddPeople(10);
  EXPECT_EQ(database.GetTablesList(), std::vector<std::string>{"People"});
  database.Close();
  database.TruncateDatabaseFile();
  EXPECT_FALSE(database.Connected());
  // The table was created as "People", so this also checks that case doesn't matter in table
  // names.
  EXPECT_TRUE(database.TableExists("people"));
  EXPECT_EQ(CountPeople(), 10);
  database.Close();
  database.DeleteDatabase();
  EXPECT_FALSE(std::filesystem::exists(file));
}

TEST_F(DatabaseTest, ReplacesNoTableThatIsOpen) {
  database.CreateDatabase();
  AddPeople(3);
  TKRVTable source, table;
  // Both components stand for the same table, so the import would have to replace the very table
  // that `source` holds open.
  for (TKRVTable* const people : {&source, &table}) {
    people->SetDatabaseName("Company");
    people->SetTableName("People");
  }
  source.Open();
  // The refusal has to come before the first row is copied, so a single call of this handler fails
  // the test.
  table.OnImportProgress = [](TComponent&, int, bool&) { ADD_FAILURE() << "copied in vain"; };
  std::string log;
  // ImportTable() reports this failure by its result and the log, not by an exception.
  EXPECT_FALSE(table.ImportTable(source, log));
  EXPECT_NE(log.find("Cannot access table 'People'"), std::string::npos) << log;
  source.Close();
  EXPECT_EQ(CountPeople(), 3);
}

TEST_F(DatabaseTest, AsksForThePassword) {
  database.Settings.Password = {.Text = "secret", .CipherType = TKRVCipherType::Blowfish};
  database.CreateDatabase();
  database.Open();
  AddPeople(3);
  database.Close();

  database.Settings.Password = {};
  EXPECT_KRV_ERROR(database.Open(), 30445, "Cannot open database");
  int asked = 0;
  database.OnPassword = [&](TKRVDatabase& self, bool& retry) {
    // The first answer is wrong on purpose. Since `retry` is set, Open() asks again, and the
    // second answer fits, which makes two calls.
    self.Settings.Password.Text = ++asked == 1 ? "guess" : "secret";
    retry = true;
  };
  database.Open();
  EXPECT_EQ(asked, 2);
  // The password was reset as a whole and the handler fills in just its text, so the cipher type
  // has to be found by opening the file.
  EXPECT_EQ(database.Settings.Password.CipherType, TKRVCipherType::Blowfish);
  EXPECT_EQ(CountPeople(), 3);

  // A component that opens the file while it is open needs the password, too.
  TKRVDatabase other;
  other.SetDatabaseName("other");
  other.SetDatabaseFileName(file);
  other.Settings.Password.Text = "guess";
  EXPECT_KRV_ERROR(other.Open(), 30445, "Cannot open database");
  other.Settings.Password.Text = "secret";
  EXPECT_NO_THROW(other.Open());
}

TEST_F(DatabaseTest, KeepsTablesThatAProgramCouldNotSee) {
  database.Settings.Password.Text = "secret";
  database.MultiUser = true;
  database.CreateDatabase();
  database.Open();
  AddPeople(3);
  database.Close();

  database.Settings.Password = {};
  bool isAnswered = false;
  // The text is filled in either way, but while `isAnswered` is false Open() gives up with the
  // error for a wrong password. The first look of a round therefore fails, and later calls
  // succeed.
  database.OnPassword = [&](TKRVDatabase& self, bool& retry) {
    self.Settings.Password.Text = "secret";
    retry = isAnswered;
  };
  using Look = void (*)(TKRVDatabase&, TKRVTable&);
  // Five ways to look for a table, each converted to the same function pointer type so that they
  // fit into one list. None of them may take a database that can't be opened for one without the
  // table, or CreateTable() might replace the people.
  for (const Look look : {Look([](TKRVDatabase&, TKRVTable&people) { people.Exists(); }),
                          Look([](TKRVDatabase&, TKRVTable&people) { people.Open(); }),
                          Look([](TKRVDatabase&, TKRVTable&people) { people.UpdateDefs(); }),
                          Look([](TKRVDatabase&file, TKRVTable&) { file.TableExists("People"); }),
                          Look([](TKRVDatabase&file, TKRVTable&) { file.GetTablesList(); })}) {
    TKRVTable people, other;
    for (TKRVTable* const table : {&people, &other}) {
      table->SetDatabaseName("Company");
      table->SetTableName("People");
      // With a field defined, CreateTable() has something to create, so that its refusal is due to
      // the existing table.
      table->FieldDefs = {{.Name = "Id", .DataType = ftInteger}};
    }
    isAnswered = false;
    EXPECT_KRV_ERROR(look(database, people), 30445, "Cannot open database");
    EXPECT_THROW(database.CreateDatabase(), EDatabaseError);
    isAnswered = true;
    // `other` has not looked before, while `people` has just failed to. Both must find the
    // existing table now and leave its three rows alone.
    EXPECT_KRV_ERROR(other.CreateTable(), 30247, "Cannot create table");
    EXPECT_KRV_ERROR(people.CreateTable(), 30247, "Cannot create table");
    EXPECT_EQ(CountPeople(), 3);

    // A second connection to the same file, under a name of its own, that can lock the table
    // against the first.
    TKRVDatabase second;
    second.SetDatabaseName("Second");
    second.SetDatabaseFileName(file);
    second.Settings.Password.Text = "secret";
    second.MultiUser = true;
    second.Open();
    {
      // The exclusive hold lasts until the end of this block. A table that can't be opened because
      // of it still exists, which CreateTable() has to respect afterwards.
      TKRVTable alone;
      alone.SetDatabaseName("Second");
      alone.SetTableName("People");
      alone.Exclusive = true;
      alone.Open();
      EXPECT_KRV_ERROR(people.Open(), 20209, "Cannot open table");
    }
    EXPECT_KRV_ERROR(other.CreateTable(), 30247, "Cannot create table");
    EXPECT_EQ(CountPeople(), 3);
    // Without the password and the open connection, the next way of looking meets the same failure
    // as the first one did.
    database.Close();
    database.Settings.Password = {};
  }
}

TEST_F(DatabaseTest, RunsTransactions) {
  database.CreateDatabase();
  EXPECT_THROW(database.StartTransaction(), EDatabaseError) << "closed";
  database.Open();
  AddPeople(1);
  database.StartTransaction();
  // The refused second start leaves the running transaction intact: the rollback below still takes
  // back the five people added after this line.
  EXPECT_THROW(database.StartTransaction(), EDatabaseError);
  AddPeople(5);
  database.Rollback();
  EXPECT_EQ(CountPeople(), 1);
  database.StartTransaction();
  AddPeople(5);
  database.Commit();
  // One person from before the transactions and five from the committed one. The five that were
  // rolled back don't count.
  EXPECT_EQ(CountPeople(), 6);
  EXPECT_KRV_ERROR(database.Commit(), 20229, "Database is not in transaction");
}

TEST_F(DatabaseTest, SharesItsConnection) {
  database.CreateDatabase();
  database.HandleShared = true;
  database.Open();
  TKRVDatabase other;
  other.HandleShared = true;
  // The name differs in case alone and no file name is set, so Open() has to find the file through
  // the connection that `database` has already opened.
  other.SetDatabaseName("COMPANY");
  other.Open();
  EXPECT_EQ(other.Handle(), database.Handle());
  // The shared connection lives until its last user closes it. This is tried both ways round:
  // first `other` leaves, then `database`.
  other.Close();
  EXPECT_TRUE(database.Connected());
  other.Open();
  database.Close();
  EXPECT_TRUE(other.Connected());
}

// Four threads race for a missing file in each of 20 rounds. Several may see no file and try to
// create it, so CreateDatabase() may fail for the losers, but Open() has to succeed for every
// thread.
TEST_F(DatabaseTest, IsMadeByWhoeverComesFirst) {
  for (int i = 0; i < 20; ++i) {
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < 4; ++thread)
      threads.emplace_back([&, thread] {
        TKRVDatabase own;
        // Different names keep the components independent of each other. The file is what they
        // have in common.
        own.SetDatabaseName("Own" + std::to_string(thread));
        own.SetDatabaseFileName(file);
        own.MultiUser = true;
        try {
          if (!std::filesystem::exists(file)) own.CreateDatabase();
        } catch (const std::exception&) {
          // Another thread uses the component already.
        }
        EXPECT_NO_THROW(own.Open());
      });
    // Destroying a std::jthread joins it. By then the components of the threads are gone, too, so
    // nobody has the file open when it is deleted.
    threads.clear();
    database.DeleteDatabase();
  }
  // Nothing else that was made beside the database file may stay behind either.
  EXPECT_TRUE(std::filesystem::is_empty(folder));
}

TEST_F(DatabaseTest, ClosesItsDataSets) {
  database.CreateDatabase();
  database.Open();
  AddPeople(1);
  TKRVTable table;
  table.SetDatabaseName("Company");
  table.SetTableName("People");
  table.Open();
  database.Close();
  EXPECT_FALSE(table.Active());
  // From here on the connection follows the data sets: opening the table connects the closed
  // database, and closing it disconnects the database again.
  database.SetKeepConnection(false);
  table.Open();
  EXPECT_TRUE(database.Connected());
  table.Close();
  EXPECT_FALSE(database.Connected()) << "with its last data set";
}

// Two components of one process that don't know of each other.
TEST_F(DatabaseTest, KeepsTheTransactionsOfTwoConnectionsApart) {
  database.CreateDatabase();
  AddPeople(1);
  TKRVDatabase other;
  other.SetDatabaseName("Other");
  other.SetDatabaseFileName(file);
  other.Open();
  database.StartTransaction();
  AddPeople(1);
  // This has to be an error at once. Waiting for the other transaction would never end, since its
  // Commit() comes later in the same thread.
  EXPECT_KRV_ERROR(other.StartTransaction(), 20278, "Another connection of this program");
  TKRVQuery query;
  query.SetDatabaseName("Other");
  query.SetSQL("DELETE FROM People");
  EXPECT_KRV_ERROR(query.ExecSQL(), 20278, "Another connection of this program");
  // Reading isn't refused, and it counts the person whose transaction is still open: one from
  // before and one new make 2.
  EXPECT_EQ(CountPeople("Other"), 2);
  database.Commit();
  EXPECT_EQ(CountPeople(), 2);
}

TEST_F(DatabaseTest, SaysThatItsOwnConnectionEditsAnotherRecord) {
  database.MultiUser = true;
  database.CreateDatabase();
  AddPeople(2);
  TKRVTable first, second;
  for (TKRVTable* const table : {&first, &second}) {
    table->SetDatabaseName("Company");
    table->SetTableName("People");
    table->Open();
  }
  first.Edit();
  // Moves to the second of the two people, so that the two components want to edit different
  // records of one table.
  second.Last();
  try {
    second.Edit();
    ADD_FAILURE() << "one record of a table at a time";
  } catch (const EKRVEngineError& error) {
    EXPECT_NE(error.ErrorText.find("is editing another record"), std::string::npos);
  }
  first.Cancel();
  // The refusal leaves `second` usable: once `first` has let go of its record, the same call
  // succeeds.
  second.Edit();
}

// A query that isn't prepared keeps nobody from changing its table between two runs.
TEST_F(DatabaseTest, RunsAQueryAgainWhateverHasBecomeOfItsTable) {
  for (const bool multiUser : {false, true}) {
    SCOPED_TRACE(multiUser);
    database.MultiUser = multiUser;
    database.CreateDatabase();
    // `insert` gets its statement once per round and then runs against a table that `other` keeps
    // changing. It must find the present state of the table on every run instead of relying on
    // what it learned earlier.
    TKRVQuery insert, other;
    for (TKRVQuery* query : {&insert, &other}) query->SetDatabaseName("Company");
    insert.SetSQL("INSERT INTO t (id, name) VALUES (:id, :name)");
    const auto add = [&](std::initializer_list<int> ids) {
      for (const int id : ids) {
        insert.Params[0].Value.SetAsInteger(id);
        insert.Params[1].Value.SetAsString("n" + std::to_string(id));
        insert.ExecSQL();
      }
    };
    const auto run = [&](std::string_view sql) {
      other.SetSQL(sql);
      other.ExecSQL();
    };
    // Writes a row as its values, each followed by a space, and then a bar: the row (1, "n1")
    // becomes "1 n1 | ".
    const auto expect = [&](std::string_view rows) {
      std::string text;
      other.SetSQL("SELECT * FROM t");
      other.Open();
      for (; !other.Eof(); other.Next()) {
        for (const auto& field : other.Fields()) text += field->AsString() + " ";
        text += "| ";
      }
      other.Close();
      EXPECT_EQ(text, rows);
    };

    run("CREATE TABLE t (id INTEGER PRIMARY KEY, name VARCHAR(9))");
    add({1, 2, 3});
    // The id is the primary key, so a second 3 is refused. The failed run must not spoil the next
    // ones.
    EXPECT_ANY_THROW(add({3}));
    expect("1 n1 | 2 n2 | 3 n3 | ");
    TKRVTable alone;
    alone.SetDatabaseName("Company");
    alone.SetTableName("t");
    // Opening the table exclusively shows that `insert`, which has just run, no longer holds it.
    alone.Exclusive = true;
    alone.Open();
    alone.Close();
    // Row 1 stays and gets the default 7 in the new column. Rows added later get it as well,
    // because the INSERT names just two columns.
    run("DELETE FROM t WHERE id > 1; ALTER TABLE t ADD (more INTEGER DEFAULT 7)");
    add({2});
    run("START TRANSACTION");
    add({3, 4});
    run("ROLLBACK");
    // The rollback took back 3 and 4, so the id 3 is free again.
    add({3});
    expect("1 n1 7 | 2 n2 7 | 3 n3 7 | ");
    // Moves "n3" from id 3 to id 4. Adding 3 then meets no equal id but an equal name, so the new
    // index alone can refuse it.
    run("CREATE UNIQUE INDEX names ON t (name); UPDATE t SET id = 4 WHERE id = 3");
    EXPECT_ANY_THROW(add({3})) << "the name is taken";
    run("DROP INDEX t.names");
    add({3});
    run("ALTER TABLE t RENAME COLUMN name TO label");
    // The column `name` that the INSERT refers to is gone, and after the DROP below the whole
    // table is.
    EXPECT_ANY_THROW(add({5}));
    run("DROP TABLE t");
    EXPECT_ANY_THROW(add({5}));
    // The columns have changed places, `id` has become text and there is no key. The values must
    // still reach their columns by name, and the same id can be added twice.
    run("CREATE TABLE t (name VARCHAR(9), id VARCHAR(3))");
    add({5, 5});
    // The statement has to survive this, too: its next run connects the database again.
    database.Close();
    add({6});
    expect("n5 5 | n5 5 | n6 6 | ");
    // The file has to go, since the next round creates the database anew.
    database.Close();
    std::filesystem::remove(file);
  }
}

// The session closes its databases after other static objects have ended.
TEST_F(DatabaseTest, IsClosedInOrderWhenTheProgramExits) {
  database.CreateDatabase();
  AddPeople(2);
  // The child process below starts with a closed database and opens a connection of its own.
  database.Close();
  const auto leave = [&] {
    TKRVTable master, detail;
    for (TKRVTable* const table : {&master, &detail}) {
      table->SetDatabaseName("Company");
      table->SetTableName("People");
      table->SetIndexName("Key");
    }
    TDataSource source;
    Link(detail, "Id", source, master);
    master.Open();
    detail.Open();
    detail.Edit();
    detail.FieldByName("Name").SetAsString("changed");
    // std::exit() runs the destructors of static objects but not those of the local ones here, so
    // the session ends while both tables are still open and one is in the middle of an edit.
    std::exit(0);
  };
  EXPECT_EXIT(leave(), testing::ExitedWithCode(0), "");
  bool isAsked = false;
  database.OnNeedRepair = [&](TKRVDatabase&, bool&) { isAsked = true; };
  // The change was never posted and the file was closed properly, so the people are complete and
  // opening the file asks for no repair.
  EXPECT_EQ(CountPeople(), 2);
  EXPECT_FALSE(isAsked);
}

// Compressed data are written when the stream ends, where nothing can be raised.
TEST_F(DatabaseTest, TellsWhenALargeObjectFoundNoRoom) {
  database.CreateDatabase();
  database.Open();
  TKRVTable table;
  table.SetDatabaseName("Company");
  table.SetTableName("Pictures");
  TKRVAdvFieldDef& picture = table.AdvFieldDefs.AddFieldDef("Picture", AdvancedType::Blob);
  picture.BlobCompressionAlgorithm = TKRVCompressionAlgorithm::Zlib;
  picture.BlobCompressionMode = 1;
  picture.BlobBlockSize = 100 << 20;  // so that all is written at the end
  table.CreateTable();
  table.Open();
  // Random bytes hardly shrink when compressed, so the data really need room. The default seed
  // makes them the same in each run.
  std::mt19937 random;
  std::vector<std::byte> bytes(1 << 20);
  std::ranges::generate(bytes, [&] { return static_cast<std::byte>(random()); });
  // The stream is destroyed when this returns, and that is when the compressed data are written.
  // Each call of Write() before that still reports success.
  const auto write = [&](int times) {
    const auto stream = table.CreateBlobStream(table.FieldByName("Picture"), bmWrite);
    while (times-- > 0) EXPECT_EQ(stream->Write(bytes), bytes.size());
  };
  table.Append();
  {
    // The limit is lifted at the end of the block, before Post(). The error there can therefore
    // come just from the earlier failure, which the table has to remember.
    const FileSizeLimit noRoom(0);
    write(65);  // more than memory takes
  }
  EXPECT_THROW(table.Post(), EKRVWriteFailure);
  // After the failure the record is still being edited, so a new value can replace the lost one
  // and be posted.
  write(1);
  table.Post();
  // The size is that of the data before compression: 1 << 20 bytes.
  EXPECT_EQ(table.CreateBlobStream(table.FieldByName("Picture"), bmRead)->GetSize(),
            std::ssize(bytes));
}

TEST_F(DatabaseTest, AStreamForANewValueEmptiesTheField) {
  database.CreateDatabase();
  AddPeople(1);
  TKRVTable table;
  table.SetDatabaseName("Company");
  table.SetTableName("People");
  table.Open();
  table.Edit();
  // The stream is dropped at once without a byte written. That alone replaces the old notes by
  // null.
  table.CreateBlobStream(table.FieldByName("Notes"), bmWrite);
  table.Post();
  EXPECT_TRUE(table.FieldByName("Notes").IsNull());
}

TEST_F(DatabaseTest, JoinsASessionThatIsMadeLaterAndCopiesATableIntoMemory) {
  database.CreateDatabase();
  database.Open();
  AddPeople(3);
  database.Close();
  database.ReadOnly = true;
  // No session has this name yet. The database has to join the one that is given the name two
  // lines below, or the table there couldn't find "Company".
  database.SetSessionName("Later");
  TKRVSession session;
  session.SetSessionName("Later");
  TKRVTable table, copy;
  table.SetSessionName("Later");
  table.SetDatabaseName("Company");
  table.SetTableName("People");
  table.Open();
  EXPECT_FALSE(table.GetCanModify());

  std::string log;
  EXPECT_TRUE(table.CopyTable("People", "MEMORY", {}, {}, log)) << log;
  // This component names no session, yet it finds the table that was copied into memory through
  // the session "Later".
  copy.SetInMemory(true);
  copy.SetTableName("People");
  copy.Open();
  EXPECT_EQ(copy.GetRecordCount(), 3);
  copy.DeleteTable();
}

TEST_F(DatabaseTest, StatementsOfAnOnlookerFindTablesThatWereReplaced) {
  database.CreateDatabase();
  AddPeople(3);
  TKRVDatabase onlooker;
  LetLookOn(onlooker);
  TKRVQuery change, count;
  change.SetDatabaseName("Company");
  count.SetDatabaseName("Onlooker");
  count.SetSQL("SELECT COUNT(*) AS n FROM People");
  count.SetPrepared(true);  // keeps the table open
  // Each round counts first and then replaces the table by a smaller copy of itself: "Id < 3"
  // leaves 2 people, "Id < 2" leaves 1. The prepared statement has to notice that the table it
  // keeps open was replaced.
  for (const int people : {3, 2, 1}) {
    count.Open();
    EXPECT_EQ(count.FieldByName("n").AsInteger(), people);
    count.Close();
    change.SetSQL("SELECT * INTO People FROM People WHERE Id < " + std::to_string(people));
    change.ExecSQL();
  }
  EXPECT_TRUE(onlooker.ReadOnly);
}

TEST_F(DatabaseTest, FiltersOfAnOnlookerFollowATruncatedTable) {
  database.CreateDatabase();
  AddPeople(3);
  TKRVDatabase onlooker;
  LetLookOn(onlooker);
  TKRVTable people;
  people.SetDatabaseName("Onlooker");
  people.SetTableName("People");
  people.SetFilter("Id = 3");
  people.SetFiltered(true);
  people.Open();
  EXPECT_EQ(people.GetRecordCount(), 1);
  TKRVQuery change;
  change.SetDatabaseName("Company");
  // The person with the Id 3 moves from the third row to the first. A filter that still relied on
  // the old rows would show the third one, which now has the Id 8.
  change.SetSQL(
      "TRUNCATE TABLE People; INSERT INTO People (Id) VALUES (3); INSERT INTO People (Id) VALUES "
      "(7); INSERT INTO People (Id) VALUES (8)");  // as many changes as before
  change.ExecSQL();
  people.First();
  EXPECT_EQ(people.GetRecordCount(), 1);
  EXPECT_EQ(people.FieldByName("Id").AsInteger(), 3);
}

TEST_F(DatabaseTest, TakesRowsAndTransactionsFromAQuery) {
  database.CreateDatabase();
  AddPeople(3);
  // Held by a pointer so that the test can destroy it while a query still shows its rows.
  auto archive = std::make_unique<TKRVDatabase>();
  archive->SetDatabaseName("Archive");
  archive->SetDatabaseFileName((folder / "archive.krv").string());
  archive->CreateDatabase();
  TKRVQuery query;
  query.SetDatabaseName("Company");
  query.SetSQL(
      "START TRANSACTION; DELETE FROM People; ROLLBACK;"
      "START TRANSACTION; DELETE FROM People WHERE Id = 1; COMMIT;"
      "SELECT * INTO Archive.People FROM People");
  // Of three people the rollback keeps all, then the commit removes one, so 2 reach the archive.
  // The transactions of the script have ended by then, as copying into another file requires.
  query.ExecSQL();
  EXPECT_EQ(CountPeople("Archive"), 2);

  query.SetSQL("SELECT * INTO Archive.People FROM People WHERE Id = 3");
  // Open() runs the statement, which replaces the table in the archive, and then shows the rows of
  // the new table.
  query.Open();
  EXPECT_EQ(query.FieldByName("Notes").AsString(), std::string(300, 'n'));
  EXPECT_EQ(CountPeople("Archive"), 1);
  EXPECT_EQ(CountPeople(), 2);

  // ROLLBACK couldn't undo changes in the archive, which is another file.
  TKRVQuery other;
  other.SetDatabaseName("Company");
  other.RequestLive = true;
  // The file name in quotes takes the place of a database name. The rows are editable until
  // "Company" starts a transaction.
  other.SetSQL("SELECT Id, Name FROM \"" + archive->DatabaseFileName() + "\".People");
  other.Open();
  ASSERT_TRUE(other.GetCanModify());
  database.StartTransaction();
  EXPECT_KRV_ERROR(other.Delete(), 30619, "Cannot change");
  other.Close();
  other.SetSQL("SELECT * INTO Archive.People FROM People");
  EXPECT_KRV_ERROR(other.ExecSQL(), 30619, "Cannot change 'Archive' in a transaction");
  database.Rollback();
  EXPECT_EQ(CountPeople("Archive"), 1);
  archive = nullptr;
  EXPECT_FALSE(query.Active()) << "its rows were those of the archive";
}

TEST_F(DatabaseTest, LetsAHandlerUseTheQueryWhoseEndClosesADatabase) {
  database.CreateDatabase();
  AddPeople(1);
  TKRVDatabase archive;
  archive.SetDatabaseName("Archive");
  archive.SetDatabaseFileName((folder / "archive.krv").string());
  archive.CreateDatabase();
  archive.SetKeepConnection(false);
  TKRVQuery query;
  query.SetDatabaseName("Company");
  // `use` is called when the end of the script closes the archive.
  const auto run = [&](const char* script, const std::function<void()>& use) {
    query.SetSQL(script);
    // Runs within ExecSQL() of the same query, so `use` gives the query new SQL while the outer
    // call hasn't returned yet.
    database.Session().OnDBNotify = [&](TKRVDatabaseEvent event, const TKRVDatabase& closed) {
      if (event == TKRVDatabaseEvent::Closed && &closed == &archive) use();
    };
    query.ExecSQL();
    // The handler refers to `use`, which ends with this call, so it must not stay installed.
    database.Session().OnDBNotify = nullptr;
  };
  run("SELECT * INTO Archive.People FROM People", [&] {
    query.SetSQL("DELETE FROM People");
    query.ExecSQL();
  });
  EXPECT_EQ(CountPeople("Archive"), 1);
  EXPECT_EQ(CountPeople(), 0);

  AddPeople(2);
  // This time the handler leaves the query open. The outer ExecSQL() must not close it or take
  // away its rows when it finishes, which the checks below show by moving to "Name1".
  run("SELECT * INTO Archive.Copy FROM People; DELETE FROM People WHERE Name = 'Name0'", [&] {
    query.SetSQL("SELECT * FROM People");
    query.Open();
  });
  EXPECT_TRUE(query.Prepared()) << "it has lost its rows";
  query.Last();
  EXPECT_EQ(query.FieldByName("Name").AsString(), "Name1");
}

TEST_F(DatabaseTest, RenamesAFieldOfATableThatNobodyUses) {
  database.CreateDatabase();
  AddPeople(2);
  TKRVTable table;
  table.SetDatabaseName("Company");
  table.SetTableName("People");
  table.RenameField("Id", "Number");
  // "NOTES" clashes with the existing field "Notes", as case doesn't matter in field names either.
  EXPECT_KRV_ERROR(table.RenameField("Name", "NOTES"), 30344, "Cannot rename field");
  database.Close();
  table.SetIndexFieldNames("Number");
  table.Open();
  // No value is given, so the renamed field counts on by itself: after two people comes 3.
  table.AppendRecord({});
  EXPECT_EQ(table.GetLastAutoincValue("Number"), 3);
  EXPECT_THROW(table.RenameField("Name", "Title"), EDatabaseError);
}

TEST_F(DatabaseTest, RestructuresATableInOneStep) {
  database.CreateDatabase();
  database.Open();
  AddPeople(50);
  TKRVTable table;
  table.SetDatabaseName("Company");
  table.SetTableName("People");
  table.UpdateDefs();
  // UpdateDefs() has filled the definitions from the table. Changing the name in place keeps the
  // field's values, so the first person is still "Name0".
  table.RestructureFieldDefs[1].Name = "FullName";
  std::string log;
  EXPECT_TRUE(table.RestructureTable(log)) << log;
  // No helper table may be left over from the restructuring.
  EXPECT_EQ(database.GetTablesList(), std::vector<std::string>{"People"});
  table.Open();
  EXPECT_EQ(table.GetRecordCount(), 50);
  EXPECT_EQ(table.FieldByName("FullName").AsString(), "Name0");
  EXPECT_EQ(table.FieldByName("Notes").AsString().size(), 300u);
}

// Temporary files aren't encrypted, not even those of an encrypted database.
TEST_F(DatabaseTest, KeepsPicturesOutOfTemporaryFiles) {
  database.CreateDatabase();
  database.Open();
  TKRVQuery query;
  query.SetDatabaseName("Company");
  query.SetSQL("CREATE TABLE scans (scan BLOB); INSERT INTO scans VALUES (NULL)");
  query.ExecSQL();
  query.SetSQL("SELECT * FROM scans");
  query.RequestLive = true;
  const auto countFiles = [] {
    // Counts the open descriptors of this process, which include a temporary file even if it has
    // no name any more. The one used for listing the folder is part of both counts and cancels
    // out.
    return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
  };
  // 3 MiB stay in memory by themselves, while 65 MiB do so because DisableTempFiles is set.
  for (const bool isLarge : {false, true}) {
    database.DisableTempFiles = isLarge;
    const std::vector<std::byte> scan(isLarge ? 65 << 20 : 3 << 20);
    query.Open();
    query.Edit();
    const auto before = countFiles();
    const auto stream = query.CreateBlobStream(query.FieldByName("scan"), bmWrite);
    stream->Write(scan);
    // Checked while the stream is still open, since a temporary file might vanish with it.
    EXPECT_EQ(countFiles(), before);
    query.Cancel();
    query.Close();
  }
}

// Ends all long work at its first word.
struct Impatience : TKRVDialogs {
  bool ShowProgress(int) override { return false; }
};

TEST_F(DatabaseTest, StaysAsItWasWhenSomebodyEndsAStatement) {
  database.CreateDatabase();
  database.Open();
  AddPeople(50);
  SetDialogs(std::make_unique<Impatience>());
  TKRVQuery query;
  query.SetDatabaseName("Company");
  // One statement changes a table, one makes a new one and one replaces the table it reads. When
  // stopped, none may leave a half-made table behind.
  for (const char* sql : {"ALTER TABLE People ADD (Age INTEGER)", "SELECT * INTO Copy FROM People",
                          "SELECT Id INTO People FROM People"}) {
    query.SetSQL(sql);
    EXPECT_THROW(query.ExecSQL(), std::exception) << sql;
    EXPECT_EQ(database.GetTablesList(), std::vector<std::string>{"People"}) << sql;
  }
  // Without this the query below and later tests could be stopped as well.
  SetDialogs(std::make_unique<TKRVDialogs>());
  query.SetSQL("SELECT * FROM People");
  query.Open();
  // Three fields show that neither "Age" was added nor the table reduced to "Id".
  EXPECT_EQ(query.Fields().size(), 3u);
  EXPECT_EQ(query.GetRecordCount(), 50);
}

TEST_F(DatabaseTest, TakesPasswordsAsOlderProgramsGaveThem) {
  // The first is "grüß" in Latin-1, with one byte for each letter, the others are UTF-8. "Łódź"
  // has letters that Latin-1 lacks.
  for (const std::string stored : {"gr\xFC\xDF", "grüß", "Łódź"}) {
    database.Settings.Password.Text = stored;
    database.CreateDatabase();
    database.Open();
    database.Close();
    // Both spellings of "grüß" start with a plain g and must open with the UTF-8 one, even if the
    // file was created with the other. "Łódź" is given as it was stored.
    database.Settings.Password.Text = stored[0] == 'g' ? "grüß" : stored;
    database.Open();
    AddPeople(1);
    database.Close();
    // One letter differs, so accepting both encodings must not make the comparison lax.
    database.Settings.Password.Text = "gruß";
    EXPECT_THROW(database.Open(), std::exception);
    database.DeleteDatabase();
  }
}

TEST(TerminalDialogs, EndTheProgramWhenTheWorkHasEnded) {
  const auto work = [] {
    std::signal(SIGINT, SIG_DFL);  // programs started in the background ignore it
    const auto dialogs = MakeTerminalDialogs();
    dialogs->StartWait("Work...");
    // The exit codes 1 and 2 show which step went wrong. Either of them fails the test, which
    // expects death by the signal.
    if (!dialogs->ShowProgress(1)) _exit(1);
    // raise() returns after the signal was handled, so the next ShowProgress() already has to
    // answer false. The process must live on until StopWait() and end there by SIGINT.
    raise(SIGINT);
    if (dialogs->ShowProgress(2)) _exit(2);
    dialogs->StopWait();
  };
  EXPECT_EXIT(work(), testing::KilledBySignal(SIGINT), "");
}

}  // namespace
}  // namespace krv
