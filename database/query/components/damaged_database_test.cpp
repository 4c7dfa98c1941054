// Each page of a small database in turn is lost, older than the others, or has the content of another one. All
// rows of the other pages are there, or an error says that they aren't, and a repair brings them back.

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <map>
#include <optional>
#include <regex>
#include <set>
#include <sstream>
#include <string>

#include "database.h"
#include "engine_error.h"
#include "page_header.h"
#include "query.h"
#include "table.h"

namespace krv {
namespace {

// Page n begins at kFirstPage + n * kPageSize, so page 2 is at 380 + 8192 = 8572. What lies before
// page 0 is the header.
constexpr size_t kFirstPage = 380, kPageSize = 4096;

// The parameter is the password, empty for none. SetUp leaves the file closed, and a test changes
// its bytes only while it is closed, so that the next opening meets the damage.
class DamagedDatabase : public testing::TestWithParam<const char*> {
 protected:
  void SetUp() override {
    // The process ID keeps test processes that run at the same time apart. Tests of one process
    // share the name, so TearDown has to remove the folder.
    folder_ = std::filesystem::temp_directory_path() / ("krv_damaged_" + std::to_string(getpid()));
    std::filesystem::create_directories(folder_);
    file_ = folder_ / "company.krv";
    database_.SetDatabaseName("Company");
    database_.SetDatabaseFileName(file_);
    // The rows lie in the same places with a password and without one.
    MakeDatabase();
    plainOlder_ = older_;
    plain_ = whole_;
    // The tests look for rows in the bytes of plain_ and plainOlder_, so these stay those of the
    // database without a password. older_ and whole_ are made anew with it.
    if (*GetParam() == '\0') return;
    database_.DeleteDatabase();
    database_.Settings.Password.Text = GetParam();
    MakeDatabase();
  }
  void TearDown() override {
    database_.Close();
    std::filesystem::remove_all(folder_);
  }

  // older_ gets rows 0 to 29 of "a" and "b"; whole_ gets 0 to 89 of these and 30 to 89 of "c".
  // Pages that only the second step appends are missing in older_.
  void MakeDatabase() {
    database_.CreateDatabase();
    Run("CREATE TABLE a (id INTEGER PRIMARY KEY, s VARCHAR(300));"
        "CREATE TABLE b (id INTEGER, s VARCHAR(300))");
    AddRows(0, 30);
    older_ = Read();
    Run("CREATE TABLE c (id INTEGER, s VARCHAR(300))");
    AddRows(30, 90);
    whole_ = Read();
  }

  void Run(const std::string& sql) {
    TKRVQuery query;
    query.SetDatabaseName("Company");
    query.SetSQL(sql);
    query.ExecSQL();
  }
  // Each table gets the same rows. They lie among those of the other tables; "c" comes later.
  void AddRows(int from, int to) {
    std::string sql = "START TRANSACTION;";
    for (int i = from; i < to; ++i)
      for (const char* table : {"a", "b", "c"})
        if (*table != 'c' || i >= 30)
          sql += "INSERT INTO " + std::string(table) + " VALUES (" + std::to_string(i) + ", '<" +
                 table + std::to_string(i) + ">');";
    Run(sql + "COMMIT");
    database_.Close();
  }

  std::string Read() const {
    std::ifstream stream(file_, std::ios::binary);
    return (std::ostringstream() << stream.rdbuf()).str();
  }
  // A page that isn't completely in the content gives an empty string, which callers take as "no
  // such page".
  static std::string PageAt(const std::string& content, size_t at) {
    return at + kPageSize <= content.size() ? content.substr(at, kPageSize) : "";
  }
  static PageType TypeAt(const std::string& content, size_t at) {
    return PageHeader::ReadType(reinterpret_cast<const std::byte*>(content.data() + at));
  }
  void Write(const std::string& content) const {
    std::ofstream(file_, std::ios::binary | std::ios::trunc) << content;
  }

  using Rows = std::multiset<std::string>;
  // Searches raw bytes, so it needs content without a password. The multiset keeps duplicates, as
  // a row that is shown twice is an error too.
  static Rows RowsIn(const std::string& bytes) {
    static const std::regex row("<[abc][0-9]+>");
    Rows rows;
    for (std::sregex_iterator at(bytes.begin(), bytes.end(), row), end; at != end; ++at)
      rows.insert(at->str());
    return rows;
  }
  // Returns the rows of a table, or nothing when there is an error.
  std::optional<Rows> Show(const std::string& table) {
    try {
      Rows rows;
      if (table == "b") {  // as data sets see it, from its end
        TKRVTable shown;
        shown.SetDatabaseName("Company");
        shown.SetTableName(table);
        shown.Open();
        for (shown.Last(); !shown.Bof(); shown.Prior()) rows.insert(shown.Fields()[1]->AsString());
        return rows;
      }
      TKRVQuery query;
      query.SetDatabaseName("Company");
      query.SetSQL("SELECT s FROM " + table);
      for (query.Open(); !query.Eof(); query.Next()) rows.insert(query.Fields()[0]->AsString());
      query.Close();
      // The count must agree with the rows just fetched: a damaged table may give an error, but
      // not two different answers.
      query.SetSQL("SELECT COUNT(*) FROM " + table);
      query.Open();
      EXPECT_EQ(query.Fields()[0]->AsInteger(), std::ssize(rows));
      return rows;
    } catch (const std::exception&) {
      return {};
    }
  }
  std::map<std::string, std::optional<Rows>> ShowAll() {
    std::map<std::string, std::optional<Rows>> all;
    for (const std::string table : {"a", "b", "c"}) all[table] = Show(table);
    // Closed, so that the file can be overwritten and the next look starts from its bytes.
    database_.Close();
    return all;
  }

  // `had`: the rows that the damaged page has or had.
  static void ExpectAllBut(const Rows& had, const std::string& table, const Rows& shown) {
    Rows missing, wrong;
    for (int i = table == "c" ? 30 : 0; i < 90; ++i) {
      const std::string row = "<" + table + std::to_string(i) + ">";
      // A row has to be there exactly once unless it is in `had`; then it may be missing or
      // doubled. If the page had row a12, none or two of it pass, but two of a13 don't.
      if (shown.count(row) != 1 && !had.contains(row)) missing.insert(row);
    }
    // The rows that the test inserts later have only the letter of "b" between the brackets: three
    // characters, so they pass here. An empty text doesn't.
    for (const std::string& row : shown)
      if (row.size() < 3 || row[1] != table[0]) wrong.insert(row);
    // The message is built only on a failure, so begin() of an empty set isn't dereferenced.
    EXPECT_TRUE(missing.empty()) << missing.size() << " rows of " << table << " as "
                                 << *missing.begin();
    EXPECT_TRUE(wrong.empty()) << wrong.size() << " rows in " << table << " as " << *wrong.begin();
  }

  // After false or an exception, no file may be left. After true, there must be no errors, and
  // each table of the copy must open with its rows.
  void ExpectWholeCopyOrNone(const Rows& had) {
    const std::string copy = file_ + ".copy";
    std::string errors;
    bool isCopied = false;
    try {
      isCopied = database_.CopyDatabase(copy, {}, {}, false, errors);
    } catch (const std::exception&) {
    }
    ASSERT_EQ(std::filesystem::exists(copy), isCopied) << errors;
    if (!isCopied) return;
    EXPECT_EQ(errors, "");
    database_.SetDatabaseFileName(copy);
    for (const auto& [table, rows] : ShowAll()) {
      EXPECT_TRUE(rows) << table;
      if (rows) ExpectAllBut(had, table, *rows);
    }
    // The component leaves the copy before that is removed, and the repairs that follow work on
    // file_ again.
    database_.SetDatabaseFileName(file_);
    std::filesystem::remove(copy);
  }

  std::filesystem::path folder_;
  std::string file_, older_, whole_, plainOlder_, plain_;
  TKRVDatabase database_;
};

TEST_P(DamagedDatabase, KeepsAllRowsOfOtherPages) {
  // When a page of these types is damaged, only reading and INSERT are tried; neither a copy nor a
  // repair is demanded.
  const std::set needed = {PageType::SystemDirectory, PageType::TableList, PageType::TableMetadata};
  for (size_t page = 0; kFirstPage + (page + 1) * kPageSize <= whole_.size(); ++page) {
    const size_t at = kFirstPage + page * kPageSize;
    const PageType type = TypeAt(whole_, at);
    // Picks the page whose content is taken. In a file of 20 pages, page 3 gets that of page (3 *
    // 7 + 5) % 19 = 7; the modulus keeps the choice inside the file.
    const size_t other = kFirstPage + (page * 7 + 5) % (whole_.size() / kPageSize - 1) * kPageSize;
    // `content` goes into the file; `plain` is the same page from the database without a password,
    // where its rows can be read.
    const struct {
      const char* way;
      std::string content, plain;
    } contents[] = {{"zeros", std::string(kPageSize, '\0'), ""},
                    {"older", PageAt(older_, at), PageAt(plainOlder_, at)},
                    {"another's", PageAt(whole_, other), PageAt(plain_, other)}};
    for (const auto& [way, content, plain] : contents) {
      if (content.empty()) continue;
      SCOPED_TRACE(way + (" in page " + std::to_string(page)) + " of type " +
                   std::to_string(static_cast<int>(type)));
      std::string damaged = whole_;
      Write(damaged.replace(at, kPageSize, content));
      // Rows of the replaced content may be missing, and those of the new content may now lie on
      // two pages, so both are excused.
      const Rows had = RowsIn(PageAt(plain_, at) + plain);

      const auto before = ShowAll();
      // A table that gave an error passes here. What fails is a table that opens and silently
      // lacks rows.
      const auto expect = [&](const auto& shown) {
        for (const auto& [table, rows] : shown)
          if (rows) ExpectAllBut(had, table, *rows);
      };
      expect(before);
      try {
        for (int i = 1000; i < 1040; ++i)
          Run("INSERT INTO b VALUES (" + std::to_string(i) + ", '<b>')");
      } catch (const std::exception&) {
      }
      database_.Close();
      const auto after = ShowAll();
      // The INSERTs themselves may fail, but a table that could be read before them must still be
      // readable.
      for (const auto& [table, rows] : after)
        EXPECT_TRUE(rows || !before.at(table)) << "an INSERT has destroyed " << table;

      if (needed.contains(type)) continue;
      if (way == std::string("older")) ExpectWholeCopyOrNone(had);
      // The second repair works on the result of the first, and must succeed and keep the rows as
      // well.
      for (int time = 0; time < 2; ++time) {
        std::string errors;
        EXPECT_TRUE(database_.RepairDatabase(errors));
        const auto repaired = ShowAll();
        for (const auto& [table, rows] : repaired) EXPECT_TRUE(rows) << table << ": " << errors;
        expect(repaired);
      }
      if (HasFailure()) return;
    }
  }
}

// A disk loses whole sectors: the header, and the last ID that was given out.
TEST_P(DamagedDatabase, KeepsAllPagesUnderAnOlderHeader) {
  Write(older_.substr(0, kFirstPage) + whole_.substr(kFirstPage));
  // Table "d" is made under the older header. If it took over pages or an ID already in use, rows
  // of the other tables would be lost, and expectAll would miss them.
  std::string sql = "CREATE TABLE d (id INTEGER, s VARCHAR(300));";
  for (int i = 0; i < 90; ++i) sql += "INSERT INTO d VALUES (1, '<d" + std::to_string(i) + ">');";
  Run(sql);
  const auto expectAll = [this] {
    for (const std::string table : {"a", "b", "c", "d"}) {
      const auto rows = Show(table);
      ASSERT_TRUE(rows) << table;
      ExpectAllBut({}, table, *rows);
    }
    database_.Close();
  };
  expectAll();

  // When all lists of pages are gone, only the pages tell whose they are.
  std::string content = Read();
  for (size_t at = kFirstPage; at + kPageSize <= content.size(); at += kPageSize)
    if (TypeAt(content, at) == PageType::Index) content.replace(at, kPageSize, kPageSize, '\0');
  Write(content);
  std::string errors;
  EXPECT_TRUE(database_.RepairDatabase(errors));
  expectAll();
}

// The list of a table's pages is long here: several pages have it.
TEST_P(DamagedDatabase, CountsAllRecordsUnderOlderCounters) {
  constexpr size_t kSmallPage = 512;
  database_.DeleteDatabase();
  database_.Settings.PageSize = kSmallPage;
  database_.CreateDatabase();
  Run("CREATE TABLE a (id INTEGER, s VARCHAR(300)); INSERT INTO a VALUES (0, '')");
  // Each pass doubles the rows: 1, 2, 4 and so on to 512, with the IDs 0 to 511. older_ ends as
  // the file before the last pass, with 256 rows.
  for (int count = 1; count < 512; count *= 2) {
    database_.Close();
    older_ = Read();
    Run("INSERT INTO a SELECT id + " + std::to_string(count) + ", s FROM a");
  }
  database_.Close();
  std::string content = Read();
  // Puts pages from the time of 256 rows into the file with 512, each at its own place. The loop
  // ends with older_, which has no content for later pages.
  for (size_t at = kFirstPage; at + kSmallPage <= older_.size(); at += kSmallPage)
    if (TypeAt(content, at) == PageType::TableMostUpdated)
      content.replace(at, kSmallPage, older_, at, kSmallPage);
  Write(content);

  const auto count = [] {
    TKRVQuery query;
    query.SetDatabaseName("Company");
    query.SetSQL("SELECT COUNT(*) FROM a");
    query.Open();
    return query.Fields()[0]->AsInteger();
  };
  EXPECT_EQ(count(), 512);
  Run("INSERT INTO a VALUES (512, '')");
  database_.Close();
  EXPECT_EQ(count(), 513);
  database_.Close();

  // Damages the file anew, as the INSERT may have corrected it. Record numbers start at 1, so
  // record 500 has the ID 499.
  Write(content);
  TKRVTable table;
  table.SetDatabaseName("Company");
  table.SetTableName("a");
  table.Open();
  table.SetRecNo(500);
  EXPECT_EQ(table.Fields()[0]->AsInteger(), 499);
  database_.Close();

  Write(content);
  TKRVQuery query;
  query.SetDatabaseName("Company");
  query.SetSQL("DELETE FROM a");
  query.ExecSQL();
  EXPECT_EQ(query.RowsAffected(), 512);
}

// The search for a key misses a leaf of the index. Who follows the index, and shares the file, still comes to the end.
TEST_P(DamagedDatabase, ListsByADamagedIndexEnd) {
  if (*GetParam() != '\0') GTEST_SKIP() << "the test changes a key in the file";
  constexpr int kRows = 1024;
  Run("CREATE TABLE d (s VARCHAR(60) PRIMARY KEY, id INTEGER);"
      "INSERT INTO d VALUES ('<a1000>', 0)");
  // Ten passes give the IDs 0 to 1023 with the keys a1000 to a2023, each key number being 1000
  // more than its ID.
  for (int count = 1; count < kRows; count *= 2)
    Run("INSERT INTO d SELECT '<a' + CAST(id + " + std::to_string(1000 + count) +
        " AS VARCHAR(9)) + '>', id + " + std::to_string(count) + " FROM d");
  database_.Close();
  std::string content = Read();
  int changed = 0;
  for (size_t at = kFirstPage; at + kPageSize <= content.size(); at += kPageSize) {
    const size_t data = at + PageHeader::kSize;
    // The search may run on into later pages or find nothing. Both give a position behind this
    // page's end, so the page is skipped below.
    const size_t key = content.find("<a15", data);
    const bool isRoot = content[data] == 1 && content[data + 1] == 0;
    if (TypeAt(content, at) != PageType::Index || !isRoot || key > at + kPageSize) continue;
    // The new key has the same seven characters in length, so nothing moves in the page, but it
    // sorts after all real keys.
    content.replace(key, 7, "<a9999>");
    ++changed;
  }
  ASSERT_EQ(changed, 1);
  Write(content);

  // Set before the table opens the database, as the connection takes the setting over when it is
  // made.
  database_.MultiUser = true;
  TKRVTable table;
  table.SetDatabaseName("Company");
  table.SetTableName("d");
  table.SetIndexFieldNames("s");
  int rows = 0;
  // The limit of 2048 turns an endless walk through the index into a failure.
  for (table.Open(); !table.Eof() && rows < 2 * kRows; table.Next()) ++rows;
  EXPECT_EQ(rows, kRows);
}

INSTANTIATE_TEST_SUITE_P(Passwords, DamagedDatabase, testing::Values("", "secret"));

}  // namespace
}  // namespace krv
