// Database files that are copied and repaired.

#include <gtest/gtest.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <memory>
#include <thread>
#include <utility>
#include <vector>

#include "cursor.h"
#include "database.h"
#include "dialogs.h"
#include "expect_error.h"
#include "page_header.h"
#include "query.h"
#include "table.h"
#include "table_data.h"
#include "test_database.h"
#include "test_files.h"

namespace krv {
namespace {

// The repair is run twice. The first pass must finish, keep the page size and all 200 people, and
// leave the table open to new ones. The second is ended by its progress handler and must leave the
// 201 people as they were.
TEST_F(DatabaseTest, IsRepaired) {
  database.Settings.PageSize = 1024;
  database.CreateDatabase();
  database.Open();
  AddPeople(200);
  database.Close();

  int last = 0;
  database.OnRepairProgress = [&](TComponent&, int percent, bool&) { last = percent; };
  std::string errors;
  // These 14 bytes stand for a file that the database didn't make. The repair has to keep its
  // hands off it, which the size checked below shows, and must not leave a ".tmp2" of its own
  // either.
  std::ofstream(file + ".tmp") << "somebody's own";
  EXPECT_TRUE(database.RepairDatabase(errors)) << errors;
  EXPECT_EQ(errors, "");
  EXPECT_EQ(last, 100);
  EXPECT_EQ(std::filesystem::file_size(file + ".tmp"), 14u);
  std::filesystem::remove(file + ".tmp");
  EXPECT_FALSE(std::filesystem::exists(file + ".tmp2"));
  EXPECT_EQ(CountPeople(), 200);
  EXPECT_EQ(database.Settings.PageSize, 1024);
  AddPeople(1);  // the counter goes on
  EXPECT_EQ(CountPeople(), 201);

  database.Close();
  // Setting goOn to false ends the repair at the first report. That counts as a false result, not
  // as an exception.
  database.OnRepairProgress = [](TComponent&, int, bool& goOn) { goOn = false; };
  EXPECT_FALSE(database.RepairDatabase(errors));
  EXPECT_EQ(CountPeople(), 201) << "an ended repair changes nothing";
}

// Counters behind their columns or past their ranges, and times of more than a day.
TEST_F(DatabaseTest, MakesUpForWhatOlderBuildsHaveLeft) {
  database.CreateDatabase();
  database.Open();
  TKRVQuery query;
  query.SetDatabaseName("Company");
  const auto run = [&](const std::string& sql) {
    query.SetSQL(sql);
    query.ExecSQL();
  };
  // Stores the raw milliseconds through a cursor, as a time beyond one day is what the test needs
  // in the table. 30 * 3600 * 1000 is 108,000,000, which still fits into an int32_t. Without the
  // 86,400,000 of a full day it is 21,600,000, or 06:00.
  const auto addThirtyHours = [](TKRVLocalCursor& shifts) {
    shifts.Open();
    const OwnedRecord record = shifts.AllocRecordBuffer();
    shifts.RecordBuffer = record.get();
    shifts.InitRecord(record.get());
    const int32_t thirtyHours = 30 * 3600 * 1000;
    shifts.SetFieldData(1, reinterpret_cast<const std::byte*>(&thirtyHours), record.get());
    shifts.Post(true);
  };
  // Nights starts with a row at 06:00 in a unique column, so that the thirty hours added later
  // come to the same time of day as a value that is already there.
  run("CREATE TABLE Shifts (Id AUTOINC PRIMARY KEY, Start TIME);"
      "CREATE TABLE Nights (Id AUTOINC PRIMARY KEY, Start TIME UNIQUE);"
      "INSERT INTO Nights (Start) VALUES ('06:00')");
  for (int i = 0; i < 3; ++i) run("INSERT INTO Shifts (Start) VALUES ('07:00')");
  {
    TKRVLocalCursor shifts(*database.Handle(), "Shifts"), nights(*database.Handle(), "Nights");
    addThirtyHours(shifts);
    addThirtyHours(nights);
    // Rows 1 to 4 exist by now, so a counter of 1 lies behind its column. The insert that follows
    // must still find a free Id, and gets 5, as MAX(Id) shows further down.
    shifts.TableData()->Fields.AutoincCounters[0] = 1;
    run("INSERT INTO Shifts (Start) VALUES ('08:00')");
  }
  // An exception from run would fail the test here, so the table must be rebuilt although 30 hours
  // and 06:00 are the same time of day.
  run("ALTER TABLE Nights ADD (Note MEMO)");  // its unique index has both times
  run("ALTER TABLE Shifts ADD (Note MEMO)");
  // Row 4 was stored with 30 hours. Once the table has been altered it must be found as 06:00, and
  // as the only one, since the other rows have 07:00 and 08:00.
  query.SetSQL("SELECT Id FROM Shifts WHERE [Start] = '06:00'");
  query.Open();
  ASSERT_EQ(query.GetRecordCount(), 1);
  EXPECT_EQ(query.FieldByName("Id").AsInteger(), 4);
  query.Close();
  query.SetSQL("SELECT MAX(Id) AS Id FROM Shifts");
  query.Open();
  EXPECT_EQ(query.FieldByName("Id").AsInteger(), 5);

  // The second row has an Id far above the MAXVALUE of 9, so the highest Id within the range is 7.
  run("CREATE TABLE Orders (Id AUTOINC (MAXVALUE 9) PRIMARY KEY, Item INTEGER);"
      "INSERT INTO Orders VALUES (7, 1); INSERT INTO Orders VALUES (1000, 1)");
  TKRVLocalCursor orders(*database.Handle(), "Orders");
  orders.Open();
  // The counter is now past its range too. The next insert has to go on from 7 and take 8, the one
  // after it takes 9, and the third must throw because no number is left.
  orders.TableData()->Fields.AutoincCounters[0] = 1000;
  run("INSERT INTO Orders (Item) VALUES (2)");
  EXPECT_EQ(orders.TableData()->Fields.AutoincCounters[0], 8);
  run("INSERT INTO Orders (Item) VALUES (2)");
  EXPECT_ANY_THROW(run("INSERT INTO Orders (Item) VALUES (2)"));
}

// A second component with another name points to the same file while the first one has it open.
// Repair and deletion must both be refused, whether or not the second one is in multi-user mode.
TEST_F(DatabaseTest, IsNeitherRepairedNorDeletedWhileItIsInUse) {
  database.CreateDatabase();
  AddPeople(3);
  TKRVDatabase other;
  other.SetDatabaseName("Other");
  other.SetDatabaseFileName(file);
  std::string errors;
  for (const bool multiUser : {false, true}) {
    other.MultiUser = multiUser;
    EXPECT_THROW(other.RepairDatabase(errors), EDatabaseError);
    EXPECT_THROW(other.DeleteDatabase(), EDatabaseError);
  }
  // The first connection must still work after the four refusals: 3 people and 1 more are 4,
  // counted after the file was closed and opened again.
  AddPeople(1);
  database.Close();
  EXPECT_EQ(CountPeople(), 4);
}

TEST_F(DatabaseTest, IsRepairedWhereItLies) {
  database.CreateDatabase();
  database.Open();
  AddPeople(3);
  database.Close();
  using std::filesystem::perms;
  const std::string link = folder / "link";
  std::filesystem::create_symlink(file, link);
  database.SetDatabaseFileName(link);
  // The second pass takes away the right to write, so the repair must also manage with a file that
  // its owner may only read. Both passes go through the link, which has to stay a link while its
  // target gets back the same rights.
  for (const perms rights : {perms::owner_read | perms::owner_write, perms::owner_read}) {
    std::filesystem::permissions(file, rights);
    std::string errors;
    EXPECT_TRUE(database.RepairDatabase(errors)) << errors;
    EXPECT_TRUE(std::filesystem::is_symlink(link));
    EXPECT_EQ(std::filesystem::status(file).permissions(), rights) << "others may read it";
  }
  database.SetDatabaseFileName(file);
  // The file still has the rights of the last pass, so this also reads from a file without write
  // permission.
  EXPECT_EQ(CountPeople(), 3);
}

TEST_F(DatabaseTest, IsLeftAloneWhenTheDiskHasNoRoomForARepair) {
  database.CreateDatabase();
  database.Open();
  AddPeople(500);
  database.Close();
  std::string errors;
  {
    // Half the size of the database is too little for a whole new file. The limit ends with this
    // block, before the people are counted, so that it affects the repair alone.
    const FileSizeLimit noRoom(std::filesystem::file_size(file) / 2);
    EXPECT_KRV_ERROR(database.RepairDatabase(errors), 20199, "Problem occured");
  }
  EXPECT_FALSE(std::filesystem::exists(file + ".tmp"));
  EXPECT_EQ(CountPeople(), 500);
}

// Overwrites `size` bytes of the first page of a type, from `offset` on.
void DamagePage(const std::string& file, PageType type, size_t offset, size_t size,
                char value = '\xFF') {
  // Opening for both input and output keeps the contents of the file. With output alone they would
  // be cut off.
  std::fstream stream(file, std::ios::in | std::ios::out | std::ios::binary);
  std::string bytes{std::istreambuf_iterator<char>(stream), {}};
  // Pages are found by their marker instead of by multiples of a page size, so the caller needs to
  // know neither that size nor what precedes the first page. Each search starts one byte after the
  // last hit, or it would find the same page again.
  for (size_t page = bytes.find("KRVP"); page != std::string::npos;
       page = bytes.find("KRVP", page + 1)) {
    const auto header = reinterpret_cast<const std::byte*>(bytes.data() + page);
    if (PageHeader::ReadType(header) != type) continue;
    stream.clear();
    // The offset counts from the marker of the page. An offset of 0 therefore destroys the header
    // too, while PageHeader::kSize leaves it readable.
    stream.seekp(static_cast<std::streamoff>(page + offset));
    stream << std::string(size, value);
    return;
  }
  // Without this, a test could go on with an undamaged file and pass for the wrong reason.
  ADD_FAILURE() << "no such page";
}

TEST_F(DatabaseTest, IsRepairedWithoutWhatCannotBeRead) {
  database.CreateDatabase();
  database.Open();
  TKRVTable lost;
  lost.SetDatabaseName("Company");
  lost.SetTableName("Lost");
  lost.FieldDefs = {{.Name = "Id", .DataType = ftInteger}};
  lost.CreateTable();
  // People is created after Lost, so the first page of table metadata, the one that gets damaged,
  // belongs to Lost.
  AddPeople(20);
  database.Close();
  DamagePage(file, PageType::TableMetadata, PageHeader::kSize, 200);

  std::string errors;
  // The result is true although a table is missing: it tells that there is a usable database
  // again, and the text in errors tells what was lost on the way.
  EXPECT_TRUE(database.RepairDatabase(errors));
  EXPECT_NE(errors.find("Problem occured while copying table 'Lost'"), std::string::npos) << errors;
  EXPECT_TRUE(std::filesystem::exists(file + ".damaged")) << "somebody may still save more";
  EXPECT_EQ(database.GetTablesList(), std::vector<std::string>{"People"});
  EXPECT_EQ(CountPeople(), 20);
}

// Other pages can make up for these: they also tell where things are, how many records there are,
// and who has them locked.
TEST_F(DatabaseTest, IsRepairedWithAllRecordsWithoutPagesThatOnlyHelpToFindOrShareThem) {
  for (const PageType type : {PageType::SystemDirectory, PageType::Sessions, PageType::TableLocks,
                              PageType::TableMostUpdated, PageType::Index}) {
    SCOPED_TRACE(static_cast<int>(type));
    // Each pass starts with a new file, so that just one type of page is missing at a time.
    std::filesystem::remove(file);
    database.CreateDatabase();
    AddPeople(300);
    database.Close();
    DamagePage(file, type, 0, 4096, '\0');
    database.Exclusive = true;
    // This shows that the damage matters. If the database could still be written to, the
    // successful repair below would prove nothing.
    EXPECT_ANY_THROW(AddPeople(1)) << "only a repair makes do without";
    database.Close();
    database.Exclusive = false;

    std::string errors;
    EXPECT_TRUE(database.RepairDatabase(errors));
    // An empty text means that the repair has nothing to report as lost, unlike in the tests where
    // records or tables are damaged.
    EXPECT_EQ(errors, "");
    EXPECT_EQ(CountPeople(), 300);
    // Inserting one more person uses the rebuilt pages for writing as well as for reading.
    AddPeople(1);
    EXPECT_EQ(CountPeople(), 301);
    database.Close();
  }
}

// The two connections have the same session ID, as all connections of a single user.
TEST_F(DatabaseTest, IsCopiedWhileAnotherConnectionWalksThroughIt) {
  database.CreateDatabase();
  TKRVTable first;  // to be copied, while the walk goes through the other one
  first.SetDatabaseName("Company");
  first.SetTableName("First");
  first.FieldDefs = {{.Name = "Id", .DataType = ftInteger}};
  first.CreateTable();
  first.Open();
  first.Append();
  first.Post();
  first.Close();
  AddPeople(1000);
  TKRVTable table;
  table.SetDatabaseName("Company");
  table.SetTableName("People");
  table.Open();
  TKRVDatabase copied;
  copied.SetDatabaseName("Copied");
  copied.SetDatabaseFileName(file);
  int seen = 0;
  // The copy calls this on the same thread, in the midst of its work. The first call walks to the
  // end of People, and later ones find Eof and add nothing, so `seen` must come to exactly 1000.
  const auto walkOn = [&](int) {
    for (; !table.Eof(); table.Next()) ++seen;
    return true;
  };
  std::string errors;
  EXPECT_TRUE(copied.CopyDatabase(file + ".copy", {}, walkOn, false, errors)) << errors;
  EXPECT_EQ(seen, 1000);
}

// `progress` is asked between the portions of a file that is being saved, and may store something in it.
TEST_F(DatabaseTest, AsksForProgressWhileALargeFileIsSaved) {
  // The pairs are shared, multi-user and exclusive use. Source and database have the same mode in
  // each pass, as both have the file open at once.
  for (const auto& [isMultiUser, isExclusive] :
       {std::pair(false, false), std::pair(true, false), std::pair(false, true)}) {
    database.MultiUser = isMultiUser;
    database.Exclusive = isExclusive;
    database.CreateDatabase();
    database.Open();
    TKRVQuery query;
    query.SetDatabaseName("Company");
    // 3 << 20 is 3,145,728 characters, enough for the file to be saved in several portions with
    // calls of the progress function between them.
    query.SetSQL("CREATE TABLE Notes (Text MEMO); INSERT INTO Notes VALUES ('" +
                 std::string(3 << 20, 'x') + "')");
    query.ExecSQL();
    query.SetSQL("INSERT INTO Notes VALUES ('new')");
    TKRVDatabase source;
    source.SetDatabaseName("Source");
    source.SetDatabaseFileName(file);
    source.MultiUser = isMultiUser;
    source.Exclusive = isExclusive;
    const std::string backup = folder / "backup.krv";
    std::string errors;
    int asked = 0;
    // The first call stores the second note through the other connection, and later calls only let
    // the copy go on. The backup must then hold two rows: the large one and the one that was
    // stored while the copy was running.
    const auto storeOnce = [&](int) {
      if (asked++ == 0) query.ExecSQL();
      return true;
    };
    EXPECT_TRUE(source.CopyDatabase(backup, {}, storeOnce, false, errors)) << errors;
    TKRVDatabase copy;
    copy.SetDatabaseName("Copy");
    copy.SetDatabaseFileName(backup);
    TKRVTable notes;
    notes.SetDatabaseName("Copy");
    notes.SetTableName("Notes");
    notes.Open();
    EXPECT_EQ(notes.GetRecordCount(), 2) << "asked before all was saved";
    notes.Close();
    copy.Close();

    const auto end = [](int) { return false; };
    EXPECT_FALSE(source.CopyDatabase(backup, {}, end, false, errors));
    const auto fail = [](int) -> bool { throw std::runtime_error("mine"); };
    // With true as the fourth argument, a copy puts up with data that it can't read. An exception
    // from the caller's own function is not such a loss and must still get through to the caller.
    EXPECT_THROW(source.CopyDatabase(backup, {}, fail, true, errors), std::runtime_error);
    EXPECT_FALSE(std::filesystem::exists(backup + ".tmp"));
    database.Close();
  }
}

// A process that ends while it writes a page leaves the end of it as it was before.
TEST_F(DatabaseTest, IsRepairedWithoutPagesThatAreHalfWritten) {
  database.Settings.Password.Text = "secret";
  database.CreateDatabase();
  database.Open();
  AddPeople(1000);
  database.Close();
  // Bytes 3800 to 3999 of one page of each type are overwritten. The headers stay whole, so the
  // pages still look like pages of their type.
  for (const PageType type : {PageType::TableList, PageType::TableMetadata,
                              PageType::TableMostUpdated, PageType::Index, PageType::Records})
    DamagePage(file, type, 3800, 200);

  std::string errors;
  EXPECT_TRUE(database.RepairDatabase(errors));
  EXPECT_NE(errors.find("Some records were not copied"), std::string::npos) << errors;
  const int64_t left = CountPeople();
  // Only one page of records was damaged, so most of the 1000 people must survive. The upper bound
  // makes sure that the damage has cost some of them.
  EXPECT_GT(left, 850);
  EXPECT_LT(left, 1000);
  AddPeople(1);
  EXPECT_EQ(CountPeople(), left + 1);
}

// The system wrote the list of record pages before a loss of power, but not one of them.
TEST_F(DatabaseTest, SaysThatRecordsAreMissing) {
  database.CreateDatabase();
  database.Open();
  AddPeople(300);
  database.Close();
  DamagePage(file, PageType::Records, 0, 4096, '\0');

  std::string log;
  {
    // Neither opening nor restructuring may quietly go on with fewer records. The block ends the
    // table before the database is closed and repaired.
    TKRVTable table;
    table.SetDatabaseName("Company");
    table.SetTableName("People");
    EXPECT_THROW(table.Open(), EKRVException);
    EXPECT_THROW(table.RestructureTable(log), EKRVException);
  }
  EXPECT_EQ(database.GetTablesList(), std::vector<std::string>{"People"});
  database.Close();
  std::string errors;
  EXPECT_TRUE(database.RepairDatabase(errors));
  // The expected number comes from what the file still says about the table, so the message can
  // tell the user that there were once 300 records.
  EXPECT_NE(errors.find("should have 300 records"), std::string::npos) << errors;
  EXPECT_TRUE(std::filesystem::exists(file + ".damaged"));
  EXPECT_LT(CountPeople(), 300);
}

TEST_F(DatabaseTest, IsRepairedBehindTheProgramItWasAppendedTo) {
  database.CreateDatabase();
  AddPeople(30);
  database.Close();
  const auto read = [&] {
    std::ifstream stream(file, std::ios::binary);
    return std::string{std::istreambuf_iterator<char>(stream), {}};
  };
  // The program is 17 + 5000 = 5017 bytes long, an odd number, so the pages of the database behind
  // it don't start at multiples of a page size.
  const std::string program = "#!/bin/sh\nexit 0\n" + std::string(5000, '#');
  // The file must be read before the next statement, which empties it on opening.
  const std::string bytes = program + read();
  std::ofstream(file, std::ios::binary) << bytes;
  std::filesystem::permissions(file, std::filesystem::perms(0750));
  std::string errors;
  EXPECT_TRUE(database.RepairDatabase(errors)) << errors;
  EXPECT_EQ(std::filesystem::status(file).permissions(), std::filesystem::perms(0750));
  EXPECT_EQ(read().substr(0, program.size()), program);
  EXPECT_EQ(CountPeople(), 30);
}

// Answers every question, and remembers what it was.
struct Answers : TKRVDialogs {
  // Keeps the text for the test to look at, and gives the answer that the test has set beforehand.
  bool Confirm(std::string_view text) override {
    question = text;
    return answer;
  }
  // Both members are static because SetDialogs takes over the object, and the tests reach them
  // without it. They outlive each test, so a test has to set the answer before it relies on it.
  static inline std::string question;
  static inline bool answer;
};

TEST_F(DatabaseTest, AsksBeforeItRepairsAndConverts) {
  database.CreateDatabase();
  database.Open();
  AddPeople(3);
  database.Close();
  SetDialogs(std::make_unique<Answers>());
  // The second text is built with its length of 8, since a plain literal would end at its first
  // zero byte.
  const struct {
    std::streamoff offset;  // in the header of the file
    std::string bytes;
    const char* question;
  } cases[] = {
      {42, "\x01", "Database file was not correctly closed"},
      {18, std::string("\0\0\0\0\0\0\0\x40", 8), "Database file you are opening is of old"}};
  for (const auto& c : cases) {
    std::fstream(file, std::ios::in | std::ios::out | std::ios::binary).seekp(c.offset) << c.bytes;
    // A refusal leaves the file as it is, so the second pass must be asked again. The second pass
    // agrees, and the third must then open without a question.
    for (const bool answer : {false, true, false}) {
      // This is the answer of the pass before, read before it is overwritten. If it was true, the
      // file has been put right and no question is expected.
      const bool isRepaired = Answers::answer;
      Answers::answer = answer;
      Answers::question.clear();
      database.Open();
      // Only the first 38 characters are compared, as the questions go on after them.
      EXPECT_EQ(Answers::question.substr(0, 38),
                std::string(isRepaired ? "" : c.question).substr(0, 38));
      EXPECT_EQ(CountPeople(), 3);
      database.Close();
    }
    // The next case damages the file anew, so its first pass must not take it for repaired.
    Answers::answer = false;
  }
  SetDialogs(std::make_unique<TKRVDialogs>());
}

TEST_F(DatabaseTest, SaysThatAFileWasCutShortAndWhichTableLostRows) {
  database.CreateDatabase();
  AddPeople(3000);
  database.Close();
  std::filesystem::resize_file(file, std::filesystem::file_size(file) * 2 / 3);
  SetDialogs(std::make_unique<Answers>());
  // The file is opened as it is, and the repair is left to the explicit call below, whose messages
  // the test wants to see.
  Answers::answer = false;
  database.Open();
  EXPECT_NE(Answers::question.find("end of the database file is missing"), std::string::npos)
      << Answers::question;
  database.Close();
  std::string errors;
  EXPECT_TRUE(database.RepairDatabase(errors));
  EXPECT_TRUE(errors.starts_with("Table 'People': ")) << errors;
  // The dialogs are not part of the fixture's database, so the test puts the default ones back for
  // those that follow.
  SetDialogs(std::make_unique<TKRVDialogs>());
}

TEST_F(DatabaseTest, IsCopiedIntoAFileWithOtherSettings) {
  database.CreateDatabase();
  AddPeople(30);
  database.Close();
  std::string errors;
  std::filesystem::create_symlink(file, folder / "soft.krv");
  std::filesystem::create_hard_link(file, folder / "hard.krv");
  // The three names lead to one file, two of them through a symbolic and a hard link. Comparing
  // paths as text would miss the links, and the copy would overwrite its own source.
  for (const char* itself : {"company.krv", "soft.krv", "hard.krv"}) {
    EXPECT_KRV_ERROR(database.CopyDatabase(folder / itself, {}, {}, false, errors), 30449,
                     "Create database error");
  }

  const std::string target = folder / "copy.krv";
  // An ended copy returns false, and must not stand in the way of the next one to the same name.
  EXPECT_FALSE(database.CopyDatabase(
      target, {}, [](int) { return false; }, false, errors));
  TKRVDatabaseSettings settings;
  settings.PageSize = 1024;
  settings.Password.Text = "secret";
  EXPECT_TRUE(database.CopyDatabase(target, settings, {}, false, errors)) << errors;
  EXPECT_EQ(CountPeople(), 30);

  TKRVDatabase copy;
  copy.SetDatabaseName("Copy");
  copy.SetDatabaseFileName(target);
  // The order matters: retry is decided while the password is still empty, and only then is it
  // filled in. If the password were refused, the next call would find it set and give up instead
  // of asking forever.
  copy.OnPassword = [&](TKRVDatabase&, bool& retry) {
    retry = copy.Settings.Password.Text.empty();
    copy.Settings.Password = settings.Password;
  };
  EXPECT_EQ(CountPeople("Copy"), 30);
  EXPECT_EQ(copy.Settings.PageSize, 1024);
  EXPECT_EQ(copy.Settings.Password.Text, "secret");
}

TEST_F(DatabaseTest, ReplacesABackupOnceTheNewOneIsComplete) {
  database.CreateDatabase();
  AddPeople(30);
  database.Close();
  const std::string backup = folder / "backup.krv", link = folder / "link.krv";
  // The target is relative, so it has to be resolved from the folder of the link and not from the
  // current one of the program.
  std::filesystem::create_symlink("backup.krv", link);
  std::string errors;
  EXPECT_TRUE(database.CopyDatabase(link, {}, {}, false, errors)) << errors;
  AddPeople(10);
  database.Close();

  TKRVDatabase copy;
  copy.SetDatabaseName("Copy");
  copy.SetDatabaseFileName(backup);
  EXPECT_EQ(CountPeople("Copy"), 30);
  // CountPeople has left the copy open. A backup that is in use must not be replaced, so this is
  // refused until it is closed.
  EXPECT_KRV_ERROR(database.CopyDatabase(link, {}, {}, false, errors), 30449,
                   "Create database error");
  copy.Close();

  // The file that a killed program leaves is no backup.
  const std::string killed = folder / "killed.krv";
  // Takes a snapshot of the unfinished file, then ends the copy. It can run just once, as
  // copy_file throws if its target exists.
  const auto interrupt = [&](int) {
    std::filesystem::copy_file(backup + ".tmp", killed);
    return false;
  };
  EXPECT_FALSE(database.CopyDatabase(link, {}, interrupt, false, errors));
  EXPECT_FALSE(std::filesystem::exists(backup + ".tmp"));
  EXPECT_EQ(CountPeople("Copy"), 30);
  copy.Close();
  bool isAsked = false;
  copy.OnNeedRepair = [&](TKRVDatabase&, bool&) { isAsked = true; };
  copy.SetDatabaseFileName(killed);
  copy.Open();
  EXPECT_TRUE(isAsked);
  copy.Close();

  // The next copy deletes that file.
  std::filesystem::copy(killed, backup + ".tmp");
  // Leftovers now lie under both temporary names. The next copy must clear them away, whereas the
  // foreign text file in the first test has to survive.
  std::filesystem::rename(killed, backup + ".tmp2");
  isAsked = false;
  EXPECT_TRUE(database.CopyDatabase(link, {}, {}, false, errors)) << errors;
  EXPECT_FALSE(std::filesystem::exists(backup + ".tmp"));
  EXPECT_FALSE(std::filesystem::exists(backup + ".tmp2"));
  EXPECT_TRUE(std::filesystem::is_symlink(link));
  copy.SetDatabaseFileName(backup);
  // The source has had 30 + 10 people since the first backup, so 40 proves that the old backup was
  // replaced.
  EXPECT_EQ(CountPeople("Copy"), 40);
  EXPECT_FALSE(isAsked);
}

// Compressed pictures are copied as they are stored, but not unseen.
TEST_F(DatabaseTest, KeepsTheBackupOfBeforeBesideOneThatLacksSomething) {
  database.CreateDatabase();
  TKRVTable table;
  table.SetDatabaseName("Company");
  table.SetTableName("Pictures");
  TKRVAdvFieldDef& picture = table.AdvFieldDefs.AddFieldDef("Picture", AdvancedType::Blob);
  picture.BlobCompressionAlgorithm = TKRVCompressionAlgorithm::Zlib;
  picture.BlobCompressionMode = 1;
  table.CreateTable();
  table.Open();
  std::string text;
  // The largest square is 29999 * 29999 = 899,940,001, which an int can hold. The changing digits
  // make a text long enough to reach the damaged place after compression.
  for (int i = 0; i < 30000; ++i) text += std::to_string(i * i);
  table.Append();
  table.FieldByName("Picture").SetAsString(text);
  table.Post();
  table.Close();
  database.Close();
  const std::string backup = folder / "backup.krv";
  std::string errors;
  EXPECT_TRUE(database.CopyDatabase(backup, {}, {}, false, errors)) << errors;
  DamagePage(file, PageType::Blobs, 2000, 20);
  // The same damage is met with both settings: with false the copy throws and with true it goes on
  // and describes the loss in errors.
  EXPECT_ANY_THROW(database.CopyDatabase(backup, {}, {}, false, errors));
  EXPECT_TRUE(database.CopyDatabase(backup, {}, {}, true, errors));
  EXPECT_NE(errors.find("kept as '" + backup + ".old'"), std::string::npos) << errors;
  EXPECT_EQ(errors.find("/proc"), std::string::npos) << errors;

  table.SetDatabaseName("Copy");
  TKRVDatabase copy;
  copy.SetDatabaseName("Copy");
  // The new backup has an empty picture, while the one of before, now called ".old", must still
  // have the whole text.
  for (const auto& [name, has] : {std::pair(backup, std::string()), {backup + ".old", text}}) {
    copy.SetDatabaseFileName(name);
    table.Open();
    EXPECT_EQ(table.FieldByName("Picture").AsString(), has) << name;
    table.Close();
    copy.Close();
  }

  // Further incomplete backups replace each other: only the last complete one is kept.
  const auto backUp = [&] { EXPECT_TRUE(database.CopyDatabase(backup, {}, {}, true, errors)); };
  const auto exists = [&](const char* ending) { return std::filesystem::exists(backup + ending); };
  for (int night = 0; night < 2; ++night) backUp();
  EXPECT_FALSE(exists(".old2"));
  EXPECT_TRUE(exists(".incomplete"));

  // The user puts the complete backup back.
  std::filesystem::rename(backup + ".old", backup);
  for (int night = 0; night < 2; ++night) backUp();
  EXPECT_TRUE(exists(".old"));
  EXPECT_FALSE(exists(".old2"));

  // A backup that lacks more doesn't take the place of this one.
  DamagePage(file, PageType::Records, 0, 4000);
  backUp();
  EXPECT_TRUE(exists(".old2")) << errors;

  // The source gets its undamaged contents back from the complete backup. The copy after it lacks
  // nothing, so the incomplete backup has no more use and must be gone.
  std::filesystem::copy_file(backup + ".old", file,
                             std::filesystem::copy_options::overwrite_existing);
  backUp();
  EXPECT_EQ(errors, "");
  EXPECT_FALSE(exists(".incomplete"));
}

TEST_F(DatabaseTest, IsCopiedToOneNameBySeveralAtOnce) {
  database.CreateDatabase();
  AddPeople(30);
  database.Close();
  const std::string backup = folder / "backup.krv";
  int copies = 0;
  // Each copy starts the next from within its own progress call, so three of them are under way at
  // once, and the innermost finishes first. The fourth call only returns, which ends the nesting.
  // The type is written out because a lambda declared with auto can't refer to itself.
  const std::function<bool(int)> copy = [&](int) {
    if (++copies > 3) return true;
    TKRVDatabase source;
    source.SetDatabaseName("Source" + std::to_string(copies));
    source.SetDatabaseFileName(file);
    source.MultiUser = true;
    std::string errors;
    EXPECT_TRUE(source.CopyDatabase(backup, {}, copy, false, errors)) << errors;
    return true;
  };
  copy(0);
  copies = 0;
  copy(0);  // with a backup of before, which all of them replace
  TKRVDatabase made;
  made.SetDatabaseName("Copy");
  made.SetDatabaseFileName(backup);
  EXPECT_EQ(CountPeople("Copy"), 30);
  made.Close();
  for (const auto& entry : std::filesystem::directory_iterator(folder))
    EXPECT_EQ(entry.path().string().find(".tmp"), std::string::npos) << entry.path();
}

// A transaction moves money from one table to the other.
TEST_F(DatabaseTest, IsCopiedWithWholeTransactionsWhileOthersWork) {
  for (const bool isMultiUser : {false, true}) {
    database.MultiUser = isMultiUser;
    database.CreateDatabase();
    database.Open();
    TKRVQuery query;
    query.SetDatabaseName("Company");
    query.SetSQL(
        "CREATE TABLE purse (money INTEGER); INSERT INTO purse VALUES (1000);"
        "CREATE TABLE safe (money INTEGER); INSERT INTO safe VALUES (0)");
    query.ExecSQL();
    std::atomic<bool> isDone = false;
    // Each ExecSQL moves 1 from purse to safe in one transaction, so the sum is 1000 after every
    // commit. The statement is set once, and only this thread uses the query while it runs.
    std::thread worker([&] {
      query.SetSQL(
          "START TRANSACTION; UPDATE purse SET money = money - 1;"
          "UPDATE safe SET money = money + 1; COMMIT");
      while (!isDone) query.ExecSQL();
    });
    for (int i = 0; i < 10; ++i) {
      TKRVDatabase source, copy;
      source.SetDatabaseName("Source");
      source.SetDatabaseFileName(database.DatabaseFileName());
      source.MultiUser = isMultiUser;
      copy.SetDatabaseName("Copy");
      copy.SetDatabaseFileName(database.DatabaseFileName() + ".copy");
      std::string errors;
      EXPECT_TRUE(source.CopyDatabase(copy.DatabaseFileName(), {}, {}, false, errors)) << errors;
      int32_t sum = 0;
      for (const char* name : {"purse", "safe"}) {
        TKRVTable table;
        table.SetDatabaseName("Copy");
        table.SetTableName(name);
        table.Open();
        sum += table.FieldByName("money").AsInteger();
      }
      // A copy that took purse before a transfer and safe after it would come to 1001, and the
      // other way round to 999.
      EXPECT_EQ(sum, 1000);
      copy.Close();
      copy.DeleteDatabase();
    }
    // The worker has to be finished before the database is closed, as its query works on it and
    // both belong to this pass of the loop.
    isDone = true;
    worker.join();
    database.Close();
    database.DeleteDatabase();
  }
}

// Notes the files that are there when a user who has ended long work would end the program.
struct LastLook : TKRVDialogs {
  // The list is held by reference because SetDialogs owns this object and the test needs the names
  // after it is gone. The vector must therefore outlive it.
  LastLook(std::string folder, std::vector<std::string>& files) : Folder(folder), Files(files) {}
  // Returning false is the user's wish to end the work, given at the first report of progress.
  bool ShowProgress(int) override { return false; }
  void StopWait() override {
    for (const auto& entry : std::filesystem::directory_iterator(Folder))
      Files.push_back(entry.path().filename());
  }
  const std::string Folder;
  std::vector<std::string>& Files;
};

TEST_F(DatabaseTest, LeavesNoHalfMadeCopyWhenARepairIsEnded) {
  database.CreateDatabase();
  database.Open();
  AddPeople(50);
  database.Close();
  std::vector<std::string> files;
  SetDialogs(std::make_unique<LastLook>(folder, files));
  std::string errors;
  EXPECT_FALSE(database.RepairDatabase(errors));
  SetDialogs(std::make_unique<TKRVDialogs>());
  // Only the database itself may be there when StopWait is called. If the unfinished copy were
  // deleted later, a program that ended at that moment would leave it behind.
  EXPECT_EQ(files, std::vector<std::string>{"company.krv"});
}

}  // namespace
}  // namespace krv
