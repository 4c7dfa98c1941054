// Results go on showing the large objects that they found, whatever becomes of the records.

#include <gtest/gtest.h>

#include <map>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "database.h"
#include "query.h"
#include "test_files.h"

namespace krv {
namespace {

// Checks that an open result keeps the rows and large objects it found while its table is changed,
// emptied, rebuilt or rolled back. A walk takes seeded random steps in a database and mirrors them
// in a map from ids to photos. Opening a query stores a copy of that map beside it, and later
// checks compare the query with its copy, not with the table as it is now. A photo is kept as a
// seed and a size, from which the same bytes can be made again. The test repeats this for five
// kinds of storage with three seeds each.
struct Photo {
  uint32_t seed;
  size_t size;

  std::string Content() const {
    std::mt19937 random(seed);
    std::string content(size, '\0');
    // Half of it can be compressed.
    for (char& byte : content) byte = static_cast<char>(random() % 16 + 'a');
    return content;
  }
};
using Photos = std::map<int, Photo>;

struct Kind {
  const char* name;
  bool multiUser = false;
  const char* password = "";
  const char* compression = "";
  const char* table = "photos";
};

// Random changes beside results that stay open, against what each of these found.
class Walk {
 public:
  Walk(const Kind& kind, uint32_t seed) : kind_(kind), random_(seed) {
    for (TKRVDatabase* database : {&database_, &other_}) {
      database->SetDatabaseFileName(file_.path);
      database->MultiUser = kind.multiUser;
      database->Settings.Password.Text = kind.password;
    }
    database_.SetDatabaseName("Walk");
    other_.SetDatabaseName("Other");
    database_.CreateDatabase();
    database_.Open();
    // With a table name of "MEMORY result_values" this becomes CREATE TABLE MEMORY result_values.
    Run("CREATE TABLE " + Table() + " (id INTEGER PRIMARY KEY, photo BLOB " + kind.compression +
        ")");
  }

  ~Walk() {
    // The queries go first, so that none is open on the table when it is dropped. The walk with
    // the next seed creates a table of the same name again.
    results_.clear();
    if (!IsInFile()) Run("DROP TABLE " + Table());
  }

  void Step() {
    // Of twelve equal chances, four store a photo, two open a result and two (10 and 11) check the
    // open ones.
    switch (Below(12)) {
      case 0:
      case 1:
      case 2:
        return Put();
      case 3:
        return Put();
      case 4:
        if (photos_.empty()) return;
        photos_.erase(Pick());
        // Pick left the id in picked_, so it is still known after the map has lost the entry.
        return Run("DELETE FROM " + Table() + " WHERE id = " + std::to_string(picked_));
      case 5:
        return ChangeAll();
      case 6:
        return ChangeTransaction();
      case 7:
      case 8:
        return Look();
      case 9:
        if (!results_.empty())
          results_.erase(results_.begin() + static_cast<ptrdiff_t>(Below(results_.size())));
        return;
      default:
        return Check();
    }
  }

  void Check() {
    for (const Result& result : results_) CheckOne(result);
  }

 private:
  struct Result {
    std::unique_ptr<TKRVQuery> query;
    Photos photos;
  };

  // The end must not be 0, as it is a divisor. Callers first make sure that the map or vector they
  // draw from isn't empty.
  size_t Below(size_t end) { return random_() % end; }
  std::string Table() const { return kind_.table; }
  bool IsInFile() const { return Table() == "photos"; }
  int Pick() {
    return picked_ =
               std::next(photos_.begin(), static_cast<ptrdiff_t>(Below(photos_.size())))->first;
  }

  void Run(const std::string& sql) {
    TKRVQuery query;
    query.SetDatabaseName("Walk");
    query.SetSQL(sql);
    query.ExecSQL();
  }

  // A new photo, or another one in the place of an old one.
  void Put() {
    static constexpr size_t kSizes[] = {30, 3000, 4100, 9000, 70'000, 400'000};
    const Photo photo{static_cast<uint32_t>(random_()),
                      kSizes[Below(std::size(kSizes))] + Below(50)};
    const bool isNew = photos_.empty() || Below(2) == 0;
    // A rollback doesn't set lastID_ back, so a new id was never used before, and the SELECT below
    // finds no row for it.
    const int id = isNew ? ++lastID_ : Pick();
    TKRVQuery query;
    query.SetDatabaseName("Walk");
    query.RequestLive = true;
    query.SetSQL("SELECT * FROM " + Table() + " WHERE id = " + std::to_string(id));
    query.Open();
    isNew ? query.Append() : query.Edit();
    query.FieldByName("id").SetAsInteger(id);
    query.FieldByName("photo").SetAsString(photo.Content());
    query.Post();
    photos_[id] = photo;
  }

  void ChangeAll() {
    if (database_.InTransaction()) return;
    switch (Below(4)) {
      case 0:
        photos_.clear();
        return Run("DELETE FROM " + Table());
      case 1:
        photos_.clear();
        return Run("TRUNCATE TABLE " + Table());
      case 2:
        if (IsInFile())
          Run("ALTER TABLE photos ADD (c" + std::to_string(++lastColumn_) + " INTEGER)");
        return;
      default:
        if (IsInFile())
          Run("SELECT * INTO copy FROM photos; DROP TABLE photos; RENAME TABLE copy TO photos");
    }
  }

  void ChangeTransaction() {
    if (!IsInFile()) return;  // a rollback leaves it as it is
    if (!database_.InTransaction()) {
      // The copy is what a rollback returns to. Results opened in between keep their own copies,
      // with the changes that were taken back.
      before_ = photos_;
      return database_.StartTransaction();
    }
    if (Below(2)) return database_.Commit();
    database_.Rollback();
    photos_ = before_;
  }

  void Look() {
    if (results_.size() > 5) return;
    // Each query gives one row per photo, ordered by id as the map is. Ids begin at 1, so the half
    // with id < 0 adds nothing.
    static const char* const kQueries[] = {
        "SELECT id, photo FROM # ORDER BY id", "SELECT DISTINCT * FROM # ORDER BY id",
        "SELECT a.id, b.photo FROM # a, # b WHERE a.id = b.id ORDER BY 1",
        "SELECT id, photo FROM # UNION ALL SELECT id, photo FROM # "
        "WHERE id < 0 ORDER BY id"};
    std::string sql = kQueries[Below(std::size(kQueries))];
    for (size_t at; (at = sql.find('#')) != sql.npos;) sql.replace(at, 1, Table());
    Result& result = results_.emplace_back(std::make_unique<TKRVQuery>(), photos_);
    // Another connection of the program sees the same, but in a file of several users.
    const bool byOther = IsInFile() && !kind_.multiUser && Below(2);
    result.query->SetDatabaseName(byOther ? "Other" : "Walk");
    result.query->SetSQL(sql);
    result.query->Open();
  }

  void CheckOne(const Result& result) {
    TKRVQuery& query = *result.query;
    // A failed ASSERT leaves just this function, which is why the test asks HasFailure between
    // steps.
    ASSERT_EQ(query.GetRecordCount(), std::ssize(result.photos));
    query.First();
    for (const auto& [id, photo] : result.photos) {
      ASSERT_EQ(query.FieldByName("id").AsInteger(), id);
      // About a third of the photos are passed over unread, so reading also starts in the middle
      // of a result.
      if (Below(3)) {
        // Compared as a bool, a mismatch prints the id instead of up to 400,049 bytes.
        ASSERT_TRUE(query.FieldByName("photo").AsString() == photo.Content()) << id;
      }
      query.Next();
    }
  }

  const Kind kind_;
  std::mt19937 random_;
  // Members are destroyed in reverse order: the results before the databases, and those before
  // their file.
  const TestFile file_;
  TKRVDatabase database_, other_;
  Photos photos_, before_;
  std::vector<Result> results_;
  int lastID_ = 0, picked_ = 0, lastColumn_ = 0;
};

TEST(ResultValues, StayAsTheyWereFound) {
  const Kind kinds[] = {
      {"of one user"},
      {"encrypted", false, "secret"},
      {"compressed", false, "", "BLOBCOMPRESSIONALGORITHM ZLIB BLOBCOMPRESSIONMODE 1"},
      {"of several users", true},
      {"in memory", false, "", "", "MEMORY result_values"}};
  for (const Kind& kind : kinds)
    for (uint32_t seed = 1; seed <= 3; ++seed) {
      SCOPED_TRACE(std::string(kind.name) + ", seed " + std::to_string(seed));
      Walk walk(kind, seed);
      for (int step = 0; step < 100 && !testing::Test::HasFailure(); ++step) walk.Step();
      walk.Check();
      if (testing::Test::HasFailure()) return;
    }
}

}  // namespace
}  // namespace krv
