/*
 * Writes, lends, reads and deletes BLOB values in real database files and checks both the bytes
 * and the number of pages left. The fixture drives one table through one page manager. The later
 * tests open several page managers on the same file, to see how values that one has lent fare when
 * another deletes them. Changes count for other managers once ApplyChanges has run, and
 * CancelChanges or the end of a PageSavepoint takes them back, so tests that undo changes also put
 * back their own list of references. Several tests end by counting pages, which shows room that
 * was never given back.
 */
#include "disk_blob_manager.h"

#include <array>
#include <deque>
#include <memory>
#include <optional>
#include <random>
#include <string>

#include "lent_page_locks.h"
#include "little_endian.h"
#include "native_errors.h"
#include "test_files.h"

namespace krv {
namespace {

class DiskBlobManager : public testing::Test {
 protected:
  // The new storage is committed at once, so that a test may call CancelChanges without losing the
  // tree of small values.
  DiskBlobManager() {
    blobs.CreateBlobStorage(kOnlySession);
    manager->ApplyChanges(kOnlySession);
  }

  // The block count 3 and twice the size are arbitrary marks that Read checks again. The size must
  // be taken before the content is moved into the stream.
  static TKRVBlobImage ImageOf(std::vector<std::byte> content) {
    const auto size = static_cast<int64_t>(content.size());
    return {std::make_unique<TKRVMemoryStream>(std::move(content)), 3, 2 * size};
  }
  // The same seed and size give the same bytes, so a test can make the expected content again
  // instead of keeping it. With equal seeds a shorter content is the beginning of a longer one,
  // and only the size tells them apart.
  static std::vector<std::byte> Content(size_t size, int seed = 1) {
    std::mt19937 random(seed);
    std::vector<std::byte> content(size);
    for (std::byte& byte : content) byte = std::byte(random());
    return content;
  }
  TKRVBlobReference Write(const std::vector<std::byte>& content) {
    return blobs.WriteBlob(kOnlySession, ImageOf(content));
  }
  std::vector<std::byte> Read(TKRVBlobReference reference) {
    TKRVBlobImage image = ImageOf({});
    blobs.ReadBlob(kOnlySession, reference, image);
    const auto bytes = static_cast<TKRVMemoryStream&>(*image.Stream).Memory();
    EXPECT_EQ(image.BlockCount, 3);
    EXPECT_EQ(image.UncompressedSize, 2 * static_cast<int64_t>(bytes.size()));
    // Copies the bytes, since they belong to the stream of the local image.
    return {bytes.begin(), bytes.end()};
  }

  // The order of these three members matters: the manager needs the path of the file, and blobs
  // keeps a reference to the manager, so it must be made last and destroyed first.
  const TestFile file;
  const std::unique_ptr<TKRVDiskPageManager> manager =
      TKRVDiskPageManager::CreateDatabaseFile(file.path, {}, 8, 4096);
  TKRVDiskBlobManager blobs{*manager};
};

TEST_F(DiskBlobManager, KeepsValuesOfAllSizes) {
  // With 4056 bytes in a page: the largest small one and the smallest large one; images that end at
  // a page's end or leave less there than a page number; lists of one page and of several.
  const struct {
    size_t size;
    // The expected ID, -1 for a large value. A size of 4031 is small because 4031 + 24 = 4055 is
    // below 4056; 4032 reaches 4056 and is large. The first two values share a page as 0 and 1,
    // while 4031 and 4024 each begin a page of their own, so their ID is 0 again.
    int16_t id;
  } cases[] = {{0, 0},     {1, 1},     {4031, 0},   {4032, -1},   {4024, 0},    {4056, -1},
               {8080, -1}, {8078, -1}, {10000, -1}, {100000, -1}, {5000000, -1}};
  // A first page holds 4056 - 32 = 4024 bytes of image. So 8080 bytes end exactly with the second
  // page and the list needs a new one; 8078 leave 2 bytes there, too few for a number, and the
  // list goes on in a linked page. 5,000,000 bytes take 1233 pages: 254 of their numbers fit
  // behind the image, the other 979 go into one more page.
  std::vector<TKRVBlobReference> references;
  for (const auto& c : cases) {
    references.push_back(Write(Content(c.size)));
    EXPECT_EQ(references.back().BlobID, c.id) << c.size;
  }
  manager->ApplyChanges(kOnlySession);
  // Far fewer pages than the values fill, so that most reads have to go to the file.
  manager->SetMaxCachedPages(10);
  for (size_t i = 0; i < std::size(cases); ++i)
    EXPECT_EQ(Read(references[i]), Content(cases[i].size)) << cases[i].size;

  for (const auto reference : references) blobs.DeleteBlob(kOnlySession, reference);
  manager->ApplyChanges(kOnlySession);
  // The page count falls only when free pages at the end are cut off, which takes committed
  // deletions.
  manager->TruncateFreeTail();
  EXPECT_EQ(manager->GetPageCount(), 3) << "all pages came back";
}

TEST_F(DiskBlobManager, SharesPagesAmongSmallValues) {
  // With headers, a and b take 2 + 2 * 1022 = 2046 bytes of the page. c needs 2522 more, which
  // would make 4568, so it gets another page.
  const auto a = Write(Content(1000, 1)), b = Write(Content(1000, 2)), c = Write(Content(2500, 3));
  EXPECT_EQ(a.Page, b.Page);
  EXPECT_NE(a.Page, c.Page);
  blobs.DeleteBlob(kOnlySession, a);
  EXPECT_EQ(Read(b), Content(1000, 2));
  // Without a, the page of b is filled to 1024 bytes, and 2922 more make 3946 of 4056. This works
  // only if the deletion has also told the index about the room.
  const auto d = Write(Content(2900, 4));
  EXPECT_EQ(d.Page, b.Page);
  EXPECT_EQ(Read(b), Content(1000, 2));
  EXPECT_EQ(Read(d), Content(2900, 4));
  // An unknown ID in an existing page is reported differently by the two calls: reading fails as
  // BlobUnreadable, deleting as BlobNotFound.
  EXPECT_EQ(ErrorOf([&] { Read({b.Page, 77}); }), 20162);
  EXPECT_EQ(ErrorOf([&] { blobs.DeleteBlob(kOnlySession, {b.Page, 77}); }), 20171);
}

// The values are those of a log that loses its oldest entries, then of a list in which any entry may be replaced. Each
// day the table is opened anew.
TEST_F(DiskBlobManager, TakesNoMoreRoomWhileValuesComeAndGo) {
  constexpr size_t kValues = 2000, kEachDay = 100;
  for (const bool isLog : {true, false}) {
    const TestFile other;
    const auto pages = TKRVDiskPageManager::CreateDatabaseFile(other.path, {}, 8, 512);
    int32_t root = -1, first = 0;
    std::deque<TKRVBlobReference> values;
    std::mt19937 random(1);
    for (int day = 0; day < 100; ++day) {
      TKRVDiskBlobManager table(*pages);
      day == 0 ? table.CreateBlobStorage(kOnlySession) : table.SetRootPageNo(root);
      // This is read before the day's values are written, and later days open the tree with it.
      // The test therefore relies on the root page keeping its number while the tree changes.
      root = table.GetRootPageNo();
      for (size_t i = 0; i < (day == 0 ? kValues : kEachDay); ++i)
        values.push_back(table.WriteBlob(kOnlySession, ImageOf(Content(50 + random() % 100))));
      pages->ApplyChanges(kOnlySession);
      // The room for 2000 values, as a measure for the end. Later days hold up to 2100 for a
      // while, because they write before they delete.
      if (day == 0) first = pages->GetPageCount();
      while (values.size() > kValues) {
        // There are more than kValues entries here, so the random index is always valid. Index 0
        // is the oldest entry, as new ones are added at the back.
        const auto gone = values.begin() + (isLog ? 0 : static_cast<int>(random() % kValues));
        table.DeleteBlob(kOnlySession, *gone);
        values.erase(gone);
      }
      pages->ApplyChanges(kOnlySession);
    }
    EXPECT_LT(pages->GetPageCount(), 1.5 * first) << isLog;
  }
}

// Each reader leaves a note in the page where the next value lies.
TEST_F(DiskBlobManager, FindsValuesThatHaveMovedSinceTheLastOneWasRead) {
  // All six fit in one page. With their headers they begin at 2, 74, 156, 248, 350 and 462.
  std::vector<TKRVBlobReference> references;
  for (int i = 0; i < 6; ++i) references.push_back(Write(Content(50 + 10 * i, i)));
  manager->ApplyChanges(kOnlySession);
  const auto readFrom = [&](int first) {
    for (int i = first; i < 6; ++i) EXPECT_EQ(Read(references[i]), Content(50 + 10 * i, i)) << i;
  };
  readFrom(0);
  {
    const PageSavepoint savepoint(*manager, kOnlySession);
    // Leaves a note that value 3 is next, at 248. Deleting value 1 then moves it up by 82 bytes to
    // 166, so the old place must not be used unchecked.
    Read(references[2]);
    blobs.DeleteBlob(kOnlySession, references[1]);
    readFrom(3);
    // Makes a note of the place at 166, just before the end of the savepoint puts value 3 back to
    // 248.
    Read(references[2]);
  }
  readFrom(3);
  Read(references[2]);
  // The same with a deletion that CancelChanges takes back: without value 0, value 3 lies 72 bytes
  // further up, at 176.
  blobs.DeleteBlob(kOnlySession, references[0]);
  readFrom(3);
  Read(references[2]);
  manager->CancelChanges(kOnlySession);
  readFrom(3);
  readFrom(0);
  // A search for a missing ID goes through the whole page and leaves the note as it was, since
  // Find works on a copy until it has found something. Reading must work as before after that.
  EXPECT_EQ(ErrorOf([&] { Read({references[0].Page, 77}); }), 20162);
  readFrom(5);
}

// The pages of many values are in the file before they are committed.
TEST_F(DiskBlobManager, ManyValuesLeaveTheMemoryBeforeTheirCommit) {
  struct Value {
    TKRVBlobReference reference;
    size_t size;
    int seed;
  };
  std::vector<Value> values;
  // Every third value is large, the others have 100 to 1099 bytes, so both kinds of pages come and
  // go together.
  const auto write = [&](size_t count) {
    for (size_t i = 0; i < count; ++i) {
      const size_t size = i % 3 == 0 ? 9000 : 100 + i % 1500;
      const int seed = static_cast<int>(values.size());
      values.push_back({Write(Content(size, seed)), size, seed});
    }
  };
  // Steps of 7 meet large and small values alike, as 7 is no multiple of 3. ASSERT_EQ leaves just
  // this lambda at the first wrong value; the test itself goes on.
  const auto check = [&](int step) {
    for (size_t i = 0; i < values.size(); i += 7)
      ASSERT_EQ(Read(values[i].reference), Content(values[i].size, values[i].seed)) << step;
  };
  // Each erasure moves the rest down by one, so steps of 2 remove every third of the original
  // entries: 0, 3, 6 and so on. Of the first 1000 values these are the 334 large ones, and 666
  // small ones stay.
  const auto removeSome = [&] {
    for (size_t i = 0; i < values.size(); i += 2) {
      blobs.DeleteBlob(kOnlySession, values[i].reference);
      values.erase(values.begin() + static_cast<ptrdiff_t>(i));
    }
  };
  write(1000);
  check(1);
  {
    const auto before = values;
    const PageSavepoint savepoint(*manager, kOnlySession);
    removeSome();
    write(700);
    check(2);
    // The savepoint is about to give back the deleted values and take away the new ones, so the
    // list must return to the same state.
    values = before;
  }
  check(3);
  removeSome();
  write(700);
  manager->ApplyChanges(kOnlySession);
  check(4);

  const auto committed = values;
  const int32_t pages = manager->GetPageCount();
  removeSome();
  write(1000);
  manager->CancelChanges(kOnlySession);
  values = committed;
  check(5);
  // These values are deleted before they were ever committed, together with the committed ones, in
  // a single commit.
  write(1000);
  for (const Value& value : values) blobs.DeleteBlob(kOnlySession, value.reference);
  manager->ApplyChanges(kOnlySession);
  manager->TruncateFreeTail();
  EXPECT_LT(manager->GetPageCount(), pages / 10) << "all pages came back";
}

TEST(LentBlobs, StayWhateverBecomesOfTheirPages) {
  for (const char* password : {"", "secret"}) {
    const TestFile path;
    auto pages = TKRVDiskPageManager::CreateDatabaseFile(path.path, {.Text = password}, 8, 4096);
    TKRVDiskBlobManager blobs(*pages);
    blobs.CreateBlobStorage(kOnlySession);
    // Each value consists of one letter, so a page that was used again by another value shows at
    // once.
    const auto write = [&](size_t size, char letter) {
      const std::vector content(size, std::byte(letter));
      return blobs.WriteBlob(kOnlySession, TKRVBlobView{content, 3, 7}.Copy());
    };
    const auto file = std::make_shared<TKRVValueFile>();
    // All loans share one value file, which is what lets the test see whether an image is saved
    // there more than once.
    const auto lend = [&](TKRVBlobReference value) {
      return blobs.LendBlob(kOnlySession, value, file);
    };
    const auto isWhole = [](TKRVLentBlob& lent, size_t size, char letter) {
      TKRVBlobImage image{std::make_unique<TKRVMemoryStream>()};
      lent.Read(image);
      const auto bytes = static_cast<TKRVMemoryStream&>(*image.Stream).Memory();
      return image.BlockCount == 3 && image.UncompressedSize == 7 && bytes.size() == size &&
             std::ranges::all_of(bytes, [=](std::byte byte) { return byte == std::byte(letter); });
    };

    const auto deleted = write(1'000'000, 'd'), stays = write(9000, 's'), small = write(100, 'x');
    // The first value is not committed yet, and LendBlob must return null for it. After the commit
    // the small value still gives null, because small ones are never lent.
    EXPECT_FALSE(lend(deleted)) << "it may be taken back";
    pages->ApplyChanges(kOnlySession);
    EXPECT_FALSE(lend(small));
    const auto lent = lend(deleted), lentToAnother = lend(deleted), other = lend(stays);
    // A loan that ends at once must not end the two others of the same value.
    lend(deleted).reset();
    EXPECT_TRUE(isWhole(*lent, 1'000'000, 'd'));

    // The deletion is cancelled, but the loans have to outlive it anyway. Afterwards the value
    // exists again and can be deleted a second time.
    blobs.DeleteBlob(kOnlySession, deleted);
    pages->CancelChanges(kOnlySession);
    // The image has 1,000,000 bytes and two loans of it are held, so a copy for each would take at
    // least 2,000,000.
    EXPECT_LT(file->Allocate(0), 1'100'000) << "saved once for all who have it";
    blobs.DeleteBlob(kOnlySession, deleted);
    pages->ApplyChanges(kOnlySession);
    // An equal reference means that the new value begins in the same page. The old loans can no
    // longer get their bytes from there.
    EXPECT_EQ(write(1'000'000, 'n'), deleted) << "the pages serve again";
    pages->ApplyChanges(kOnlySession);
    EXPECT_TRUE(isWhole(*lent, 1'000'000, 'd'));
    EXPECT_TRUE(isWhole(*lentToAnother, 1'000'000, 'd'));
    EXPECT_TRUE(isWhole(*other, 9000, 's'));
    EXPECT_TRUE(isWhole(*lend(deleted), 1'000'000, 'n'));

    {
      // This loan has no saved copy when the manager closes, and the limit of 0 leaves no room to
      // write one to a file. The value must be readable all the same.
      const auto unsaved = lend(deleted);
      const FileSizeLimit noRoom(0);
      // From here on blobs refers to a manager that is gone, so only the loans may still be used.
      pages.reset();
      EXPECT_TRUE(isWhole(*unsaved, 1'000'000, 'n'));
    }
    EXPECT_TRUE(isWhole(*lent, 1'000'000, 'd'));
    EXPECT_TRUE(isWhole(*other, 9000, 's'));
  }
}

// Two managers of a file are like two programs.
struct Program {
  static constexpr TKRVSessionID kUser{1};

  // Opens an existing file, which must have been created with the same password. A program that is
  // not multi-user is also set as the sole writer.
  explicit Program(const TestFile& file, bool isMultiUser = true) {
    TKRVDiskPageManager::OpenMode mode{.multiUser = isMultiUser};
    pages = TKRVDiskPageManager::OpenDatabaseFile(file.path, {.Text = "secret"}, mode);
    pages->SetSoleWriter(!isMultiUser);
    blobs.emplace(*pages);
  }
  TKRVBlobReference Write(char letter) {
    const std::vector content(kSize, std::byte(letter));
    const TKRVBlobReference value = blobs->WriteBlob(kUser, TKRVBlobView{content, 3, 7}.Copy());
    pages->ApplyChanges(kUser);
    return value;
  }
  void Delete(TKRVBlobReference value) {
    // The value may have been written or moved into use by another manager, so its commits must be
    // noticed before the pages are read. Lend does the same.
    pages->CheckForCommitsOfOthers();
    blobs->DeleteBlob(kUser, value);
    pages->ApplyChanges(kUser);
  }
  std::shared_ptr<TKRVLentBlob> Lend(TKRVBlobReference value) {
    pages->CheckForCommitsOfOthers();
    return blobs->LendBlob(kUser, value, std::make_shared<TKRVValueFile>());
  }

  // Large enough to get pages of its own, at least 98 of them with 4096 bytes each. Such values
  // never touch the tree of small values, which is why a Program can write, lend and delete them
  // without knowing the root page.
  static constexpr size_t kSize = 400'000;
  std::unique_ptr<TKRVDiskPageManager> pages;
  // Optional because it needs the manager, which the constructor's body opens. As the last member
  // it is destroyed before the manager.
  std::optional<TKRVDiskBlobManager> blobs;
};

std::string ContentOf(TKRVLentBlob& lent) {
  TKRVBlobImage image{std::make_unique<TKRVMemoryStream>()};
  lent.Read(image);
  const auto bytes = static_cast<TKRVMemoryStream&>(*image.Stream).Memory();
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

TEST(SharedLentBlobs, StayUntilNobodyReadsThemAndAreFreeThen) {
  const TestFile file;
  TKRVDiskPageManager::CreateDatabaseFile(file.path, {.Text = "secret"}, 8, 4096);
  std::optional<Program> writer(file), reader(file), other(file);
  writer->blobs->CreateBlobStorage(Program::kUser);
  const std::string first(Program::kSize, 'a'), second(Program::kSize, 'b');
  const TKRVBlobReference a = writer->Write('a'), b = writer->Write('b');
  const int32_t pageCount = writer->pages->GetPageCount();

  // Three kinds of loan: two other programs hold a, and the writer itself holds b.
  auto lent = reader->Lend(a), lentToOther = other->Lend(a), lentToWriter = writer->Lend(b);
  {
    // The file may not grow beyond its present size, so deleting a value that others read must
    // work without adding pages to it.
    const FileSizeLimit limit(DatabaseLayout::kFirstPage + rlim_t{4096} * pageCount);
    EXPECT_EQ(ErrorOf([&] { writer->Delete(a); }), 0) << "that needs no room";
  }
  EXPECT_EQ(ContentOf(*lent), first);
  writer->Delete(b);
  // Each round may use the room of the round before, but not that of a and b. Without such use,
  // ten rounds would add at least 980 pages and break the limit checked below.
  for (int i = 0; i < 10; ++i) {
    const TKRVBlobReference next = writer->Write('c');
    EXPECT_NE(next.Page, a.Page);
    EXPECT_NE(next.Page, b.Page);
    writer->Delete(next);
  }
  EXPECT_EQ(ContentOf(*lent), first);
  EXPECT_EQ(ContentOf(*lentToOther), first);
  EXPECT_EQ(ContentOf(*lentToWriter), second);
  EXPECT_LT(writer->pages->GetPageCount(), 2 * pageCount);

  // The program that deleted the values is gone.
  writer.reset();
  EXPECT_EQ(ContentOf(*lentToWriter), second) << "saved before the file was closed";
  // One of the two readers of a leaves. The other must still find the pages untouched, although
  // the program that deleted them has closed.
  lent.reset();
  reader.reset();
  EXPECT_EQ(ContentOf(*lentToOther), first);
  lentToOther.reset();
  other.reset();
  writer.emplace(file);
  // Nobody reads a or b any more, so their pages, 196 or more, have to be free by now.
  writer->pages->TruncateFreeTail();
  EXPECT_LT(writer->pages->GetPageCount(), 20);
}

TEST(SharedLentBlobs, StayForThoseWhoLookOnWhileOneWritesAlone) {
  const TestFile file;
  TKRVDiskPageManager::CreateDatabaseFile(file.path, {.Text = "secret"}, 8, 4096);
  TKRVBlobReference value;
  {
    std::optional<Program> writer(std::in_place, file, false);
    writer->blobs->CreateBlobStorage(Program::kUser);
    value = writer->Write('a');
    Program onlooker(file, false);
    auto lent = onlooker.Lend(value);
    const auto lentToWriter = writer->Lend(value);
    writer->Delete(value);
    EXPECT_NE(writer->Write('b').Page, value.Page);
    // The list in the loop holds copies of both pointers, which are gone when it ends. The reset
    // below therefore really ends the onlooker's loan.
    for (const auto& each : {lent, lentToWriter})
      EXPECT_EQ(ContentOf(*each), std::string(Program::kSize, 'a'));
    // The loan ends before the writer closes. The next block counts on that: its first value must
    // get the same page again.
    lent.reset();
    writer.reset();
  }

  // The writer closes the file while the onlooker still reads the value.
  {
    std::optional<Program> writer(std::in_place, file, false);
    // Large values all have the ID -1, so an equal page makes the old reference valid for the new
    // value, too.
    EXPECT_EQ(writer->Write('c').Page, value.Page);
    Program onlooker(file, false);
    auto lent = onlooker.Lend(value);
    writer->Delete(value);
    writer.reset();
    Program next(file);
    // Even a program that looks for lost pages must leave these alone as long as the onlooker's
    // loan lasts.
    next.pages->FreeLostPages();
    EXPECT_NE(next.Write('d').Page, value.Page);
    EXPECT_EQ(ContentOf(*lent), std::string(Program::kSize, 'c'));
    // After this loan nothing holds the pages, and the next program to open the file must be able
    // to write there.
    lent.reset();
  }
  EXPECT_EQ(Program(file).Write('e').Page, value.Page);
}

// The first 1,000 pages of a file, locked as by a program that shows values on both sides of them (lent_page_locks.h).
class LockedPages {
 public:
  explicit LockedPages(const TestFile& name) {
    file_.OpenFile(name.path, TKRVDatabaseFile::Access::Read, TKRVDatabaseFile::Others::ReadWrite);
    const TKRVPageRun all{0, 1000};
    EXPECT_TRUE(locks_.Lock({&all, 1}));
  }

 private:
  TKRVDatabaseFile file_;
  // Made from file_, so it has to stay behind it.
  TKRVLentPageLocks locks_{file_};
};

// Otherwise, a program that shows other values from morning to night, with locks around them, would
// keep the room of the days before.
TEST(SharedLentBlobs, LeaveTheirRoomToWhoeverOpensTheFileAlone) {
  const TestFile name;
  TKRVDiskPageManager::CreateDatabaseFile(name.path, {.Text = "secret"}, 8, 4096);
  TKRVBlobReference value;
  {
    Program writer(name), reader(name);
    writer.blobs->CreateBlobStorage(Program::kUser);
    value = writer.Write('a');
    const auto lent = reader.Lend(value);
    writer.Delete(value);
  }
  // The loan, the reader and the writer are gone, in this order. This program frees the pages
  // while no locks are set; those that come afterwards must not keep it from writing there.
  Program next(name);
  next.pages->FreeLostPages();
  const LockedPages around(name);
  EXPECT_EQ(next.Write('b').Page, value.Page);
}

// Such locks cover other pages, too. A program that knows a record there must see that it is gone.
TEST(SharedLentBlobs, DoNotKeepRecordsThatLieBetweenThem) {
  const TestFile name;
  TKRVDiskPageManager::CreateDatabaseFile(name.path, {.Text = "secret"}, 8, 4096);
  Program writer(name), reader(name);
  const int32_t page = writer.pages->AddPage(Program::kUser, PageType::Records).PageNo();
  writer.pages->ApplyChanges(Program::kUser);
  const LockedPages around(name);
  writer.pages->RemovePage(Program::kUser, page);
  writer.pages->ApplyChanges(Program::kUser);
  std::array<std::byte, PageHeader::kSize> header;
  // Reads the header through the other manager, which must see the page as free in spite of the
  // locks.
  reader.pages->ReadPagePart(page, 0, header);
  EXPECT_FALSE(PageHeader::IsInUse(header.data()));
}

// When the power goes, the disk may have what was stored there, but the list of page uses as it was before.
TEST(SharedLentBlobs, LeaveTheirRoomToWhatWasStoredThereSinceAlsoAfterALossOfPower) {
  const TestFile file;
  TKRVDiskPageManager::CreateDatabaseFile(file.path, {.Text = "secret"}, 8, 4096);
  TKRVBlobReference value;
  {
    Program writer(file), reader(file);
    writer.blobs->CreateBlobStorage(Program::kUser);
    value = writer.Write('a');
    auto lent = reader.Lend(value);
    writer.Delete(value);
    std::array<std::byte, 4> number;
    // These 4 bytes of page 0 hold the number of the page with the list. The list is copied now,
    // while the deleted value is still lent.
    writer.pages->ReadPagePart(0, 30, number);
    const auto listPage = Load<int32_t>(number.data());
    std::vector<std::byte> list(writer.pages->PageSize());
    writer.pages->ReadPagePart(listPage, 0, list);
    lent.reset();
    // The loan has ended, so the pages become free and the next value gets exactly the same ones
    // to begin with.
    writer.pages->FreeLostPages();
    EXPECT_EQ(writer.Write('b'), value) << "it takes the room";
    // Puts back the older list, which knows nothing of the value b written since.
    writer.pages->WritePagePart(listPage, 0, list);
  }
  Program next(file);
  // Going by the old list alone would free the pages of b. The write below must go elsewhere, and
  // b must still be whole.
  next.pages->FreeLostPages();
  EXPECT_NE(next.Write('c').Page, value.Page);
  EXPECT_TRUE(ContentOf(*next.Lend(value)) == std::string(Program::kSize, 'b'));
}

// A program may be killed when it has freed pages, and before their list says so.
TEST(SharedLentBlobs, AreListedInPagesThatStayWhateverOlderListsSay) {
  const TestFile file;
  TKRVDiskPageManager::CreateDatabaseFile(file.path, {.Text = "secret"}, 8, 256);
  TKRVBlobReference value;
  {
    Program writer(file);
    writer.blobs->CreateBlobStorage(Program::kUser);
    std::vector<int32_t> before;
    // Nine pages in front of the value, which are removed again before the commit, so that free
    // pages lie there.
    for (int i = 0; i < 9; ++i)
      before.push_back(writer.pages->AddPage(Program::kUser, PageType::Blobs).PageNo());
    value = writer.Write('a');  // so large that several lists describe its pages
    for (const int32_t page : before) writer.pages->RemovePage(Program::kUser, page);
    writer.pages->ApplyChanges(Program::kUser);
  }
  {
    Program writer(file), reader(file);
    // Takes pages without committing them, just to get a list that counts them as used. The list
    // is written back after CancelChanges, when the pages are free again.
    for (int i = 0; i < 9; ++i) writer.pages->AddPage(Program::kUser, PageType::Blobs);
    std::array<std::byte, 4> number;
    writer.pages->ReadPagePart(0, 30, number);
    std::vector<std::byte> list(writer.pages->PageSize());
    writer.pages->ReadPagePart(Load<int32_t>(number.data()), 0, list);
    writer.pages->CancelChanges(Program::kUser);
    writer.pages->WritePagePart(Load<int32_t>(number.data()), 0, list);
    const auto lent = reader.Lend(value);
    writer.Delete(value);
  }
  Program next(file);
  next.pages->FreeLostPages();
  next.pages->TruncateFreeTail();
  // With 256 bytes a page, the value alone took more than 1,500 pages.
  EXPECT_LT(next.pages->GetPageCount(), 20);
  value = next.Write('b');
  EXPECT_TRUE(ContentOf(*next.Lend(value)) == std::string(Program::kSize, 'b'));
}

TEST(SharedLentBlobs, AreNeverReadFromPagesThatAnOlderProgramHasReused) {
  const TestFile file;
  TKRVDiskPageManager::CreateDatabaseFile(file.path, {.Text = "secret"}, 8, 4096);
  Program writer(file), reader(file);
  writer.blobs->CreateBlobStorage(Program::kUser);
  const TKRVBlobReference value = writer.Write('a');
  const auto lent = reader.Lend(value);
  // An older program frees pages without looking at who reads them.
  constexpr size_t kChangeCounter = 4;
  std::array<std::byte, 4> freed;
  Store(freed.data(), PageHeader::kFreed);
  // Changes the header of the first page only. The image behind it stays as it was, so nothing but
  // a check of the header can tell the reader that the page is no longer the value's.
  writer.pages->WritePagePart(value.Page, kChangeCounter, freed);
  EXPECT_EQ(ErrorOf([&] { ContentOf(*lent); }), errors::BlobUnreadable);
}

TEST_F(DiskBlobManager, DamagedValuesEndInAnError) {
  const auto small = Write(Content(100)), large = Write(Content(20000));
  manager->ApplyChanges(kOnlySession);
  // Offsets count from the start of the page's data. In a page of small values the first header
  // begins at 2, so its size is at 2 + 6 = 8; a large value has it at 6. The list of the large
  // value starts at 3808 in its fifth page. When case 5 points it to the first page, image bytes
  // are read as page numbers, and the first one does not match the reference.
  const struct {
    TKRVBlobReference reference;
    size_t offset;
    int64_t value;
    size_t size;
  } cases[] = {
      {small, 0, 0xFFFF, 2},     // number of values
      {small, 8, INT64_MAX, 8},  // size
      {small, 8, -1, 8},        {large, 6, INT64_MAX, 8},
      {large, 6, -1, 8},        {large, 22, large.Page, 4},  // where the list is
      {large, 26, 0xFFFF, 2},   {large, 28, INT32_MAX, 4},   // its length
      {large, 28, -1, 4},
  };
  for (size_t i = 0; i < std::size(cases); ++i) {
    const auto& c = cases[i];
    {
      const HeldPage page = manager->GetPage(kOnlySession, c.reference.Page, PageType::Blobs);
      page.SetModified();
      // Copies the low bytes of the number, which come first on a little-endian machine: -1 with
      // size 4 becomes the 32-bit -1.
      std::memcpy(page.Data() + c.offset, &c.value, c.size);
    }
    // With a wrong count alone, the value is still found in its place and can be read. Deleting it
    // also needs the end of the last value, and the walk there runs out of the page.
    if (i > 0) {
      EXPECT_NE(ErrorOf([&] { Read(c.reference); }), 0) << "case " << i;
    }
    EXPECT_NE(ErrorOf([&] { blobs.DeleteBlob(kOnlySession, c.reference); }), 0) << "case " << i;
    // Restores the page, so that each case has just its own damage.
    manager->CancelChanges(kOnlySession);
  }
  EXPECT_EQ(Read(large), Content(20000));
}

// The page counts more values than it has: behind the last one, zeros or anything else follow.
TEST_F(DiskBlobManager, SoundValuesOfADamagedPageStayReadable) {
  const auto value = Write(Content(100));
  for (const int8_t rest : {0, -1}) {
    {
      const HeldPage page = manager->GetPage(kOnlySession, value.Page, PageType::Blobs);
      page.SetModified();
      Store(page.Data(), uint16_t{2});
      // The value ends at 124, where the second one would begin. Zeros there read as an empty
      // value with ID 0, the same ID as the real one; bytes of -1 give a negative size.
      std::memset(page.Data() + 2 + 22 + 100, rest, 1000);
    }
    // The first read finds the value by search and notes 124 as the next place. The following
    // reads try that place first and must reject it.
    for (int i = 0; i < 3; ++i) EXPECT_EQ(Read(value), Content(100)) << int{rest} << ", " << i;
  }
}

}  // namespace
}  // namespace krv
