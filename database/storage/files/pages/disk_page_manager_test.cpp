/*
 * Exercises the page manager, its file locks and the locks on lent pages against real files, many
 * of which are copied, cut or patched byte by byte to imitate a killed process, a loss of power or
 * damage. Usually a file is created, pages are added and committed with ApplyChanges, and the
 * result is judged through the same manager, a second one on the same file, or the raw bytes. The
 * raw offsets rest on one layout: a 380-byte header, then the pages, each starting with a 40-byte
 * page header, with maps in pages 0 and 1 and data from page 2 on. Two managers on one file stand
 * for two processes, and what one commits is looked for in the other after
 * CheckForCommitsOfOthers. Errors are compared as numbers, which ErrorOf yields, with 0 for
 * success.
 */
#include "disk_page_manager.h"

#include <atomic>
#include <fstream>
#include <iterator>
#include <numeric>
#include <random>
#include <set>
#include <sstream>
#include <string>
#include <string_view>
#include <thread>
#include <utility>

#include "little_endian.h"
#include "native_errors.h"
#include "retry.h"
#include "test_files.h"

namespace krv {
namespace {

using Manager = std::unique_ptr<TKRVDiskPageManager>;
using OpenMode = TKRVDiskPageManager::OpenMode;

// The defaults matter to the tests that patch files: offsets such as 380 + 2 * 4096 hold for this
// page size only. A call whose result is dropped closes the file again at the end of the
// statement, so that it can be opened in another mode.
Manager Create(const TestFile& file, const TKRVPassword& password = {}, int32_t pagesPerExtent = 8,
               int32_t pageSize = 4096) {
  return TKRVDiskPageManager::CreateDatabaseFile(file.path, password, pagesPerExtent, pageSize);
}

// The mode is a copy here, so what OpenDatabaseFile reports in it, such as readOnly or
// needsRepair, is lost. Tests that look at those flags call OpenDatabaseFile themselves.
Manager Open(const TestFile& file, OpenMode mode = {}, const std::string& password = {}) {
  return TKRVDiskPageManager::OpenDatabaseFile(file.path, {password}, mode);
}

// Reads past the manager, through a stream of its own, and so shows what has reached the file at
// this moment, also while managers have it open.
std::string ContentOf(const TestFile& file) {
  std::ifstream stream(file.path, std::ios::binary);
  return (std::ostringstream() << stream.rdbuf()).str();
}

constexpr TKRVSessionID kFirst{1}, kSecond{2}, kThird{3};

// Fills the whole data area with one letter, so that a test can recognise the page by its first
// byte and find runs of the letter in the raw file. The hold ends on return, which matters because
// ApplyChanges fails with 20086 while a page that it has to write is still held.
int32_t AddPage(TKRVDiskPageManager& manager, char content, TKRVSessionID session = kOnlySession) {
  const HeldPage page = manager.AddPage(session, PageType::Records);
  std::memset(page.Data(), content, manager.PageDataSize());
  return page.PageNo();
}

// A file with a page for each letter, from page 2 on.
void CreateWithPages(const TestFile& file, std::string_view contents) {
  const Manager manager = Create(file);
  for (const char content : contents) AddPage(*manager, content);
  manager->ApplyChanges(kOnlySession);
}

// One byte is enough, as AddPage fills a page with a single letter. Asking for PageType::Records
// makes the call fail on a map, so it also checks what kind of page the number stands for.
char ContentOf(TKRVDiskPageManager& manager, int32_t pageNo, TKRVSessionID session = kOnlySession) {
  return static_cast<char>(manager.GetPage(session, pageNo, PageType::Records).Data()[0]);
}

// The order of the calls counts. The first request of the second object is refused because byte 5
// is taken, which shows that the file system has locks. Only then comes the failing request, which
// therefore must not switch that object to doing without them.
TEST(DatabaseFile, ALockThatFailsIsNotHeld) {
  const TestFile name;
  Create(name);
  TKRVDatabaseFile file, other;
  for (TKRVDatabaseFile* each : {&file, &other})
    each->OpenFile(name.path, TKRVDatabaseFile::Access::ReadWrite,
                   TKRVDatabaseFile::Others::ReadWrite);
  EXPECT_TRUE(file.LockByte(5));
  EXPECT_FALSE(other.LockByte(5));
  EXPECT_FALSE(other.LockByte(-5))
      << "the system refuses that, as when it has no memory for a lock";
  EXPECT_FALSE(other.LockByte(5)) << "the file system still has locks";
  EXPECT_TRUE(other.HasLocks());
}

// Without file locks, processes can't be kept apart, but the threads of one can.
TEST(DatabaseFile, LocksBytesAgainstItselfWhereTheFileSystemHasNoLocks) {
  const TestFile name;
  Create(name);
  TKRVDatabaseFile file, other;
  // Each object makes the impossible request first, and concludes from its failure that there are
  // no locks. From then on it keeps its own record of bytes, which is why the second object gets
  // byte 5 although the first one has it too.
  for (TKRVDatabaseFile* each : {&file, &other}) {
    each->OpenFile(name.path, TKRVDatabaseFile::Access::ReadWrite,
                   TKRVDatabaseFile::Others::ReadWrite);
    EXPECT_TRUE(each->LockByte(-5)) << "the first one fails";
    EXPECT_FALSE(each->HasLocks());
    EXPECT_TRUE(each->LockByte(5));
    EXPECT_FALSE(each->LockByte(5));
    // A byte that the object holds itself does not count as locked elsewhere.
    EXPECT_FALSE(each->IsLockedElsewhere(5, 1));
  }
  EXPECT_TRUE(file.UnlockByte(5));
  EXPECT_TRUE(file.LockByte(5));
}

TEST(DiskPageManager, WritesTheFormatToTheByte) {
  const TestFile file;
  {
    const Manager manager = Create(file, {}, 8, 4096);
    // Creating the file writes the header alone. The maps and the first data page follow with the
    // commit.
    EXPECT_EQ(ContentOf(file).size(), 380u);
    EXPECT_EQ(AddPage(*manager, 'a'), 2);
    manager->ApplyChanges(kOnlySession);
  }
  const std::string bytes = ContentOf(file);
  ASSERT_EQ(bytes.size(), 380u + 6 * 4096);
  // Lengths are given explicitly because the strings contain zero bytes, at which a plain literal
  // would end. Numbers are little-endian: 00 10 at offset 26 is 0x1000, the page size of 4096,
  // then come 8 pages per extent, a count of 6 pages at offset 30 and the last used page, 2, at
  // offset 34.
  const std::string header = std::string("KORVEL00DATABASE\x4C\x00", 18) +
                             "\x52\xB8\x1E\x85\xEB\x51\x13\x40" +
                             std::string("\x00\x10\x08\x00\x06\x00\x00\x00\x02\x00\x00\x00", 12) +
                             bytes.substr(38, 4) +  // a random number
                             std::string("\x02\x00", 2) + std::string(32, '\0');
  EXPECT_EQ(bytes.substr(0, 76), header);
  // Two areas that start with their own size fill the rest of the header: 0x118 is 280, which is 2
  // + 278 bytes, and 0x14 is 20, in an area of 24 bytes. 76 + 280 + 24 gives the 380 at which page
  // 0 begins.
  EXPECT_EQ(bytes.substr(76, 304), std::string("\x18\x01", 2) + std::string(278, '\0') +
                                       std::string("\x14\x00", 2) + std::string(22, '\0'));

  const auto page = [&](int number) { return bytes.substr(380 + number * 4096, 4096); };
  EXPECT_EQ(page(0).substr(8, 2), std::string("\x03\x00", 2));
  // A set bit is a page in use, the lowest bit first: 0x07 stands for pages 0, 1 and 2, the two
  // maps and the page just added. One byte and 4055 zeros make up the 4056 bytes behind the page
  // header.
  EXPECT_EQ(page(0).substr(40), '\x07' + std::string(4055, '\0'));
  EXPECT_EQ(page(1).substr(8, 2), std::string("\x02\x00", 2));
  EXPECT_EQ(page(1).substr(40), '\x01' + std::string(4055, '\0'));
  EXPECT_EQ(page(2).substr(0, 4), "KRVP");
  // Bytes 4 to 7 are left out of the comparison, so the check goes on at offset 8 with the page
  // type.
  EXPECT_EQ(
      page(2).substr(8, 32),
      std::string("\x0A\0\xFF\xFF\xFF\xFF\0\0\0\0\0\0\0\0\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF", 22) +
          std::string(10, '\0'));
  EXPECT_EQ(page(2).substr(40), std::string(4056, 'a'));
}

TEST(DiskPageManager, NeverGivesAPageTwiceNorAMap) {
  // Small pages and extents bring many maps: a free-space map every 1728 pages, and an extent map
  // every 1728 (two pages to an extent) or 2592 (three).
  for (const int32_t pagesPerExtent : {2, 3, 8}) {
    const TestFile file;
    const Manager manager = Create(file, {}, pagesPerExtent, 256);
    std::set<int32_t> used;
    // Besides looking for numbers given twice, each new page is read back as a page of records,
    // which fails for a map.
    const auto add = [&] {
      const int32_t page = manager->AddPage(kOnlySession, PageType::Records).PageNo();
      EXPECT_TRUE(used.insert(page).second) << page;
      EXPECT_EQ(ErrorOf([&] { manager->GetPage(kOnlySession, page, PageType::Records); }), 0)
          << page;
      return page;
    };
    for (int i = 0; i < 6000; ++i) add();
    manager->ApplyChanges(kOnlySession);
    const int32_t last = *used.rbegin();
    // With two pages to an extent, 6000 data pages need four maps of each kind, which puts the
    // last page at about 6007. The limit leaves a little room, but would not pass if pages were
    // skipped regularly.
    EXPECT_LT(last, 6020);
    // The file may grow ahead of need by a tenth of its size and one extent, but no more.
    EXPECT_LE(manager->GetPageCount(), last + 1 + last / 10 + 8);

    // Pages that are free at the end of the file make it shrink, and are allocated first again.
    for (int32_t page = last; page > 3000; --page)
      if (used.erase(page)) manager->RemovePage(kOnlySession, page);
    manager->ApplyChanges(kOnlySession);
    // At most pages 0 to 3000 are left in use, so even with a tenth in reserve the count stays
    // below 3400. The loop above removes only numbers found in the set, because RemovePage refuses
    // maps.
    EXPECT_LT(manager->GetPageCount(), 3400);
    EXPECT_EQ(std::filesystem::file_size(file.path), 380u + manager->GetPageCount() * 256u);
    for (int i = 0; i < 6000; ++i) add();
    manager->ApplyChanges(kOnlySession);
    // About 3000 pages were kept and 6000 come on top. Some maps lie among them, so the highest
    // number ends a little above 9000, provided that the freed pages are used before new ones.
    EXPECT_LT(*used.rbegin(), 9040);
  }
}

TEST(DiskPageManager, AFileWithManyMapsShrinksWhoeverMadeThem) {
  const TestFile file;
  Manager manager = Create(file, {}, 8, 256);
  for (int i = 0; i < 6000; ++i) AddPage(*manager, 'a');
  manager->ApplyChanges(kOnlySession);
  // The old manager has to go first. In the assignment below, Open runs before the old pointer is
  // replaced, and a single user who opens a file that another one still has open can only read it.
  manager.reset();
  manager = Open(file);
  // The end is read once, before pages are removed. Maps and free pages fail to load as records
  // and are skipped, so only data pages are given up. What stays are the few pages before page 10.
  for (int32_t page = 10, end = manager->GetPageCount(); page < end; ++page)
    if (ErrorOf([&] { manager->GetPage(kOnlySession, page, PageType::Records); }) == 0)
      manager->RemovePage(kOnlySession, page);
  manager->ApplyChanges(kOnlySession);
  EXPECT_LT(manager->GetPageCount(), 1000);
}

TEST(DiskPageManager, GoesOnWhenMapsWentWithTheEndOfTheFile) {
  const TestFile file;
  const Manager manager = Create(file, {}, 8, 256);
  std::vector<int32_t> pages;
  for (int i = 0; i < 6000; ++i) pages.push_back(AddPage(*manager, 'a'));
  manager->ApplyChanges(kOnlySession);
  // The first 1000 data pages end near page 1001, while a second free-space map is needed only
  // from about page 1728 on. The later maps thus have nothing left to describe and go with the end
  // of the file. The manager stays open here, so it must also forget them in memory.
  for (size_t i = 1000; i < pages.size(); ++i) manager->RemovePage(kOnlySession, pages[i]);
  manager->ApplyChanges(kOnlySession);
  AddPage(*manager, 'b');
  EXPECT_EQ(ErrorOf([&] { manager->ApplyChanges(kOnlySession); }), 0);
}

// Small pages and extents bring a map of extents for every 3456 pages.
TEST(DiskPageManager, AFileGrowsOnlyWhenNoneOfItsPagesIsFree) {
  for (const bool isMultiUser : {false, true}) {
    const TestFile file;
    Manager manager = Create(file, {}, 4, 256);
    std::vector<int32_t> pages;
    for (int i = 0; i < 20000; ++i) pages.push_back(AddPage(*manager, 'a'));
    manager->ApplyChanges(kOnlySession);
    // Opening the file anew makes the manager find free pages through the maps in the file, not
    // through what it remembers from filling it.
    manager.reset();
    manager = Open(file, {.multiUser = isMultiUser});
    const int32_t before = manager->GetPageCount();
    // The fixed seed makes each run choose the same pages, so a failure can be repeated.
    std::minstd_rand random(1);
    for (int round = 0; round < 200; ++round) {
      for (int i = 0; i < 300; ++i) {
        // Moving the chosen page to the end lets it be taken off without shifting the other 20000
        // entries. The pages given up are thus scattered over the file, the hard case for finding
        // them again.
        std::swap(pages[random() % pages.size()], pages.back());
        manager->RemovePage(kOnlySession, pages.back());
        pages.pop_back();
      }
      manager->ApplyChanges(kOnlySession);
      for (int i = 0; i < 300; ++i) pages.push_back(AddPage(*manager, 'b'));
      manager->ApplyChanges(kOnlySession);
    }
    // Each round frees 300 pages and then takes 300, so there is a free page for every request.
    // Any growth means that the search overlooked one.
    EXPECT_LE(manager->GetPageCount(), before) << isMultiUser;
  }
}

// A file of this size would otherwise grow by a tenth.
TEST(DiskPageManager, AFileTakesTheRoomOfANearlyFullDisk) {
  constexpr int kPageSize = 256, kFree = 3500, kForJournals = 1024;
  const TestFile file;
  const Manager manager = Create(file, {}, 8, kPageSize);
  int32_t last = 0;
  for (int i = 0; i < 40000; ++i) last = AddPage(*manager, 'a');
  manager->ApplyChanges(kOnlySession);
  // Drops the free pages behind the last used one, so that the room left under the limit below is
  // known.
  manager->TruncateFreeTail();
  std::vector<int32_t> stored;
  {
    // A tenth of 40000 pages is 4000, more than the 3500 that fit under the limit. Growth by the
    // usual step would fail at once, so the file has to settle for smaller steps.
    const FileSizeLimit limit(ContentOf(file).size() + kFree * kPageSize);
    const auto store = [&] {
      const int32_t page = AddPage(*manager, 'b');
      manager->ApplyChanges(kOnlySession);
      // The number is noted only after its commit succeeded, so the check at the end covers
      // exactly the pages that must have survived.
      stored.push_back(page);
    };
    EXPECT_EQ(ErrorOf([&] {
                for (;;) store();
              }),
              errors::DatabaseFileNotTruncated);
    // The page whose commit failed is still pending and must be dropped before the file can be
    // used further.
    manager->CancelChanges(kOnlySession);
    EXPECT_GT(stored.size(), size_t{kFree} / 2);
    const size_t pages = ContentOf(file).size() / kPageSize;
    // The file is kept longer than its counted pages by more than 1024 pages. This room is what
    // still lets a full file commit, as the removal below needs.
    EXPECT_GT(pages, static_cast<size_t>(manager->GetPageCount() + kForJournals));
    manager->RemovePage(kOnlySession, last);
    manager->ApplyChanges(kOnlySession);
    // The page just given up makes room for one more, without the file having to grow.
    store();
  }
  for (const int32_t page : stored) EXPECT_EQ(ContentOf(*manager, page), 'b') << page;
}

TEST(DiskPageManager, FreesAndReusesPages) {
  const TestFile file;
  const Manager manager = Create(file);
  for (char c = 'a'; c <= 'd'; ++c) AddPage(*manager, c);  // 2 to 5
  manager->ApplyChanges(kOnlySession);
  EXPECT_EQ(manager->GetPageCount(), 6);
  manager->RemovePage(kOnlySession, 3);
  // Removing a page twice in one transaction is allowed and counts once.
  manager->RemovePage(kOnlySession, 3);
  manager->ApplyChanges(kOnlySession);
  EXPECT_EQ(AddPage(*manager, 'x'), 3);
  // The cancelled page becomes free again, and page 3 is given out once more below.
  manager->CancelChanges(kOnlySession);
  for (const int32_t page : {4, 5}) manager->RemovePage(kOnlySession, page);
  manager->ApplyChanges(kOnlySession);
  EXPECT_EQ(manager->GetPageCount(), 6);
  EXPECT_EQ(AddPage(*manager, 'y'), 3);
  for (const int32_t map : {0, 1}) {
    // Maps are refused for removal as well as for reading, even when any type of page would do.
    EXPECT_EQ(ErrorOf([&] { manager->RemovePage(kOnlySession, map); }), 30434);
    EXPECT_EQ(ErrorOf([&] { manager->GetPage(kOnlySession, map, PageType::Any); }), 30434);
  }
  // A number behind the end and a negative one must both give an error, not a read outside the
  // pages.
  EXPECT_NE(ErrorOf([&] { manager->GetPage(kOnlySession, 100, PageType::Any); }), 0);
  EXPECT_NE(ErrorOf([&] { manager->GetPage(kOnlySession, -1, PageType::Any); }), 0);
}

// A process that ends between writing the two maps leaves the file so.
TEST(DiskPageManager, FindsFreePagesBehindAnExtentThatIsWronglyCalledFree) {
  const TestFile file;
  {
    const Manager manager = Create(file, {}, 8, 256);
    // The call in the condition does the work: pages are added until number 4000 has been given
    // out. Page 3000 is then the only gap before the last page.
    while (AddPage(*manager, 'a') < 4000) {
    }
    manager->RemovePage(kOnlySession, 3000);
    manager->ApplyChanges(kOnlySession);
  }
  // Behind the file header and page 0 of 256 bytes lies page 1, the map of extents, and this is
  // its first byte after the page header. It speaks of the start of the file, where no page is
  // free. The search must get past it to the real gap at 3000.
  std::fstream(file.path, std::ios::binary | std::ios::in | std::ios::out)
      .seekp(380 + 256 + 40)
      .put('\xFD');
  EXPECT_EQ(AddPage(*Open(file), 'b'), 3000);
}

// One damaged bit is enough.
TEST(DiskPageManager, TakesNoMapThatIsWronglyCalledFree) {
  for (const char used : {'\xFE', '\xFD'}) {  // all but page 0 or 1
    const TestFile file;
    {
      const Manager manager = Create(file);
      // Fills pages 0 to 7, exactly the first extent, so that page 3 is its only page that is
      // really free.
      while (AddPage(*manager, 'a') < 7) {
      }
      manager->RemovePage(kOnlySession, 3);
      manager->ApplyChanges(kOnlySession);
    }
    // The mask clears the bit of page 3 as well, since that page was removed. For example, 0xFE &
    // 0xF7 is 0xF6, which calls pages 0 and 3 free.
    std::fstream(file.path, std::ios::binary | std::ios::in | std::ios::out)
        .seekp(380 + 40)
        .put(static_cast<char>(used & '\xF7'));
    const Manager manager = Open(file);
    EXPECT_EQ(AddPage(*manager, 'b'), 3);
    // Page 0 or 1 still looks free in the map, but the next page has to come from behind the first
    // extent. A map given out as data would be overwritten by the commit.
    EXPECT_GT(AddPage(*manager, 'c'), 7);
    EXPECT_EQ(ErrorOf([&] { manager->ApplyChanges(kOnlySession); }), 0);
  }
}

TEST(DiskPageManager, EncryptsPagesButNotMaps) {
  for (int type = 0; type < 8; ++type) {
    const TestFile file;
    {
      const Manager manager = Create(file, {"open sesame", static_cast<TKRVCipherType>(type)});
      AddPage(*manager, 'a');
      // The second page opts out of encryption. Its byte 9 lies at offset 49 of the page, behind
      // the 40 bytes of the page header, and must be readable there in the raw file.
      HeldPage plain = manager->AddPage(kOnlySession, PageType::Sessions);
      plain.KeepPlain();
      plain.Data()[9] = std::byte{'p'};
      // Ends the hold before the commit, which would otherwise find a page in use that it has to
      // write.
      plain.Release();
      manager->ApplyChanges(kOnlySession);
      EXPECT_EQ(ContentOf(*manager, 2), 'a') << "the page in memory stays plain";
    }
    const std::string bytes = ContentOf(file);
    EXPECT_EQ(bytes.find("aaa"), std::string::npos);
    // The map can be read without a password: bits 0 to 3 stand for the two maps and the two pages
    // added.
    EXPECT_EQ(bytes[380 + 40], '\x0F');
    EXPECT_EQ(bytes[380 + 3 * 4096 + 49], 'p');
    // An encrypted page names its cipher in its own header, at offset 20.
    EXPECT_EQ(bytes[380 + 2 * 4096 + 20], type);

    // A missing password and a wrong one give the same error, already when the file is opened.
    EXPECT_EQ(ErrorOf([&] { Open(file); }), 30445);
    EXPECT_EQ(ErrorOf([&] { Open(file, {}, "sesame"); }), 30445);
    EXPECT_EQ(ContentOf(*Open(file, {}, "open sesame"), 2), 'a');

    // Changes byte 60 of the encrypted data. The password still fits, so the damage shows up as a
    // different error, 30446, when the page is read.
    std::fstream(file.path, std::ios::binary | std::ios::in | std::ios::out)
        .seekp(380 + 2 * 4096 + 100)
        .put('?');
    EXPECT_EQ(ErrorOf([&] { ContentOf(*Open(file, {}, "open sesame"), 2); }), 30446);
  }
}

TEST(DiskPageManager, ShowsCommitsToOthersAndNothingElse) {
  const TestFile file;
  CreateWithPages(file, "ab");
  const Manager first = Open(file, {.multiUser = true}), second = Open(file, {.multiUser = true});
  EXPECT_EQ(ContentOf(*second, 2), 'a');
  {
    const HeldPage page = first->GetPage(kFirst, 2, PageType::Records);
    page.SetModified();
    page.Data()[0] = std::byte{'c'};
  }
  const int32_t added = AddPage(*first, 'n', kFirst);
  // Both transactions are open, yet they must get different pages. A page is therefore reserved
  // where the other manager can see it, before any commit.
  EXPECT_NE(AddPage(*second, 'm', kSecond), added);
  second->CheckForCommitsOfOthers();
  EXPECT_EQ(ContentOf(*second, 2), 'a');

  first->ApplyChanges(kFirst);
  second->CheckForCommitsOfOthers();
  EXPECT_EQ(ContentOf(*second, 2), 'c');
  EXPECT_EQ(ContentOf(*second, added), 'n');
  second->ApplyChanges(kSecond);

  first->RemovePage(kFirst, 3);
  first->ApplyChanges(kFirst);
  // The page number is the same but its content is new, so the other manager must not go on
  // showing the copy that belongs to the page given up.
  EXPECT_EQ(AddPage(*first, 'e', kFirst), 3);
  first->ApplyChanges(kFirst);
  second->CheckForCommitsOfOthers();
  EXPECT_EQ(ContentOf(*second, 3), 'e');

  std::set<int32_t> ids;
  // Both managers draw in turn. A number given twice would be lost in the set and one left out
  // would leave a gap, so the comparison with 1 to 10 catches both.
  for (int i = 0; i < 5; ++i)
    ids.merge(std::set{first->GetNextObjectID(), second->GetNextObjectID()});
  EXPECT_EQ(ids, (std::set{1, 2, 3, 4, 5, 6, 7, 8, 9, 10}));
}

TEST(DiskPageManager, LosesNoPagesThatWereAllocatedBeforehand) {
  const TestFile file;
  Create(file);
  const Manager first = Open(file, {.multiUser = true}), second = Open(file, {.multiUser = true});
  std::set<int32_t> pages;
  for (int i = 0; i < 500; ++i) {
    EXPECT_TRUE(pages.insert(AddPage(*first, 'a', kFirst)).second);
    if (i % 50 == 0) {
      EXPECT_TRUE(pages.insert(AddPage(*second, 'b', kSecond)).second);
    }
  }
  // About 510 pages are now in use, but the managers may have reserved more than they handed out.
  // The loop below goes on until the numbers have no gap: last + 1 pages exist, of which three
  // hold no records, which gives last - 2.
  first->ApplyChanges(kFirst);
  second->ApplyChanges(kSecond);
  // There are two maps, and the list of what is taken. Whatever was left over is taken before the file grows.
  while (pages.size() < static_cast<size_t>(*pages.rbegin()) - 2) {
    ASSERT_TRUE(pages.insert(AddPage(*second, 'c', kSecond)).second);
    // Ends the test if a reserved page was lost, as the gap would then stay open and the loop
    // would not end.
    ASSERT_LT(pages.size(), 600u);
  }
  const int32_t last = *pages.rbegin();
  // The pages that the first manager cancels must be open to the second one at once, so that it
  // gets the very next number and not one behind these 100.
  for (int i = 0; i < 100; ++i) AddPage(*first, 'd', kFirst);
  first->CancelChanges(kFirst);
  EXPECT_EQ(AddPage(*second, 'e', kSecond), last + 1);
}

TEST(DiskPageManager, DoesNotUsePagesWhoseAllocationFailed) {
  const TestFile file;
  Create(file);
  const Manager first = Open(file, {.multiUser = true}), second = Open(file, {.multiUser = true});
  AddPage(*first, 'a', kFirst);
  first->ApplyChanges(kFirst);
  {
    // Writing fails at offset 300, inside the file header, so the reservation can't reach the
    // file.
    const FileSizeLimit limit(300);  // in front of the maps
    EXPECT_NE(ErrorOf([&] { AddPage(*first, 'b', kFirst); }), 0);
  }
  // The first manager must not keep the pages of the failed attempt in memory. The file does not
  // show them as taken, so the second manager would be given the same ones.
  const int32_t page = AddPage(*first, 'c', kFirst);
  EXPECT_NE(AddPage(*second, 'd', kSecond), page);
}

TEST(DiskPageManager, GivesPagesBackThatAKilledProgramHadTakenButNoneThatIsInUse) {
  const TestFile file, left;
  CreateWithPages(file, "a");
  const Manager manager = Open(file, {.multiUser = true});
  const int32_t page = AddPage(*manager, 'b', kFirst);
  // The page is reserved but not committed at this moment, so this copy is what a killed program
  // would leave behind.
  const std::string inTransaction = ContentOf(file);
  manager->ApplyChanges(kFirst);
  std::string committed = ContentOf(file);

  std::ofstream(left.path, std::ios::binary) << inTransaction;
  {
    const Manager next = Open(left, {.multiUser = true});
    next->FreeLostPages();
    EXPECT_EQ(AddPage(*next, 'c', kFirst), page);
  }

  // After a loss of power, the list may be older than the page.
  constexpr char kPageUses = 13;
  // Finds the page that lists the pages taken, by the type at offset 8 of its page header. The
  // loop counts on there being one, as there is after a multi-user manager has added a page.
  size_t list = 380;
  while (committed[list + 8] != kPageUses) list += 4096;
  // Combines the committed file with the older list, which still names the page as taken by an
  // open transaction. FreeLostPages must see that the page is in use and leave it alone.
  committed.replace(list, 4096, inTransaction, list, 4096);
  std::ofstream(left.path, std::ios::binary) << committed;
  {
    const Manager next = Open(left, {.multiUser = true});
    next->FreeLostPages();
    EXPECT_NE(AddPage(*next, 'c', kFirst), page);
    EXPECT_EQ(ContentOf(*next, page), 'b');
  }

  // The disk may lack pages that are on the list, too.
  for (int i = 0; i < 100; ++i) AddPage(*manager, 'd', kFirst);
  std::string shorter = inTransaction;
  // The list now names pages that lie behind the end of this older copy of the file. Freeing them
  // must not fail.
  shorter.replace(list, 4096, ContentOf(file), list, 4096);
  std::ofstream(left.path, std::ios::binary) << shorter;
  const Manager next = Open(left, {.multiUser = true});
  EXPECT_EQ(ErrorOf([&] { next->FreeLostPages(); }), 0);
}

// All lists are read with each use of the header. A list of small pages tells about 864 of them.
TEST(DiskPageManager, NeedsFewListsHoweverManyPagesWereTakenSinceTheFileWasOpened) {
  const TestFile file;
  Create(file, {}, 8, 256);
  const Manager manager = Open(file, {.multiUser = true});
  // 10000 pages are taken in all. At 864 to a list that would need a dozen lists, so staying
  // within three means that entries are dropped or reused once pages are committed.
  for (int round = 0; round < 20; ++round) {
    for (int i = 0; i < 500; ++i) AddPage(*manager, 'a', kFirst);
    manager->ApplyChanges(kFirst);
  }
  constexpr char kPageUses = 13;
  const std::string content = ContentOf(file);
  int lists = 0;
  for (size_t page = 380; page < content.size(); page += 256)
    lists += content[page + 8] == kPageUses;
  EXPECT_LE(lists, 3);
}

// A loss of power may leave lists of page uses so. Closing the file would never end, and keep all others out.
TEST(DiskPageManager, ClosesAFileWhoseListsFormACircle) {
  const TestFile file;
  Create(file);
  Manager manager = Open(file, {.multiUser = true});
  for (const char content : {'a', 'b'}) AddPage(*manager, content, kFirst);  // around the list
  manager->ApplyChanges(kFirst);
  constexpr size_t kNextPage = 10, kFirstList = 30;
  std::array<std::byte, 4> list;
  // Page 0 holds the number of the first list at offset 30. Writing that number into the list's
  // own link to the next page makes the list follow itself. The reset below must still come to an
  // end.
  manager->ReadPagePart(0, kFirstList, list);
  manager->WritePagePart(Load<int32_t>(list.data()), kNextPage, list);
  manager.reset();
  EXPECT_EQ(ContentOf(*Open(file, {.multiUser = true}), 2), 'a');
}

// After a loss of power, the header may be older than the maps, and not count the page of a list.
TEST(DiskPageManager, WritesNoListOverWhatATransactionHasStoredInItsPage) {
  const TestFile file, left;
  CreateWithPages(file, "a");
  const Manager manager = Open(file, {.multiUser = true});
  manager->TruncateFreeTail();
  const std::string header = ContentOf(file).substr(0, DatabaseHeader::kSize);
  AddPage(*manager, 'b', kFirst);
  manager->ApplyChanges(kFirst);
  // Puts the header from before the transaction in front of the newer maps and pages, so that its
  // page count ends before pages that the maps call used.
  std::ofstream(left.path, std::ios::binary) << ContentOf(file).replace(0, header.size(), header);

  const Manager next = Open(left, {.multiUser = true});
  next->CountPagesInUse();
  const int32_t page = AddPage(*next, 'c', kFirst);
  next->ApplyChanges(kFirst);
  // Reads through another manager, so the letter must come from the file and not from the memory
  // of the one that wrote it.
  EXPECT_EQ(ContentOf(*Open(left, {.multiUser = true}), page), 'c');
}

// Older versions mark a page that they give up while others read it, and several programs may free it by that.
TEST(DiskPageManager, TakesPagesForATransactionWithoutTheMarksOfOlderVersions) {
  const TestFile file;
  CreateWithPages(file, "a");
  const Manager manager = Open(file, {.multiUser = true});
  const int32_t page = AddPage(*manager, 'b', kFirst);
  // Page numbers are given out again after a cancel, so this one can be prepared in the file and
  // then taken a second time.
  manager->CancelChanges(kFirst);
  std::array<std::byte, PageHeader::kSize> header;
  PageHeader{.changeCounter = PageHeader::kFreed, .type = PageType::Empty}.Write(header.data());
  // Byte 38 of the page header carries the mark.
  header[38] = std::byte{1};
  manager->WritePagePart(page, 0, header);
  ASSERT_EQ(AddPage(*manager, 'c', kFirst), page);
  // The mark must be gone as soon as the page is taken, before any commit, since another program
  // could act on it in the meantime.
  manager->ReadPagePart(page, 0, header);
  EXPECT_EQ(header[38], std::byte{0});
}

// The locks must be few: the system searches all of them with each lock that anybody takes.
TEST(LentPageLocks, AreFewWhereverThePagesLie) {
  const TestFile name;
  Create(name);
  TKRVDatabaseFile file, other;
  for (TKRVDatabaseFile* each : {&file, &other})
    each->OpenFile(name.path, TKRVDatabaseFile::Access::ReadWrite,
                   TKRVDatabaseFile::Others::ReadWrite);
  TKRVLentPageLocks locks(file), others(other);
  std::vector<int32_t> all(9000);
  std::iota(all.begin(), all.end(), 0);
  std::set<int32_t> lent;
  std::minstd_rand random(1);
  const auto toggle = [&](int32_t place) {
    // Each place owns 30 page numbers, and a run stays within them: it starts at most 19 after the
    // beginning and has at most 9 pages. Place 7, for example, gives 210 + 49 % 20 = 219 and 8
    // pages, 219 to 226. Runs therefore do not overlap, and 300 places fill the 9000 pages.
    const TKRVPageRun run{place * 30 + place * place % 20, 1 + place % 9};
    const bool isLent = lent.contains(run.first);
    if (isLent)
      locks.Unlock({&run, 1});
    else
      ASSERT_TRUE(locks.Lock({&run, 1}));
    // Keeps the set in step with the locks by turning each page of the run from free to lent or
    // back.
    for (int32_t page = run.first; page < run.first + run.count; ++page)
      if (!lent.erase(page)) lent.insert(page);
  };
  const auto check = [&] {
    const std::vector<int32_t> pages(lent.begin(), lent.end());
    EXPECT_EQ(locks.FindAmong(all), pages);
    // Others must see every lent page, but are asked about those only. With many runs, a lock may
    // also cover gaps between them, so that free pages look lent for a while.
    EXPECT_EQ(others.FindAmong(pages), pages);
    // Around 150 runs may be lent at a time, so a lock for each would exceed 64. Neighbouring runs
    // have to share one.
    EXPECT_LE(other.FindLocksElsewhere(int64_t{1} << 60, int64_t{1} << 31).size(), 64u);
  };
  // Some dozens of gaps stay open: pages in them that are given up are free at once.
  for (int32_t place = 0; place < 60; ++place) toggle(place);
  // With only 60 runs, each has a lock of its own, so here the view of others must be exact.
  EXPECT_EQ(others.FindAmong(all), std::vector<int32_t>(lent.begin(), lent.end()));
  for (int i = 0; i < 2000; ++i) {
    toggle(static_cast<int32_t>(random() % 300));
    if (i % 20 == 0) check();
  }
  for (int32_t place = 0; place < 300; ++place)
    if (lent.contains(place * 30 + place * place % 20)) toggle(place);
  check();
  // After the last run is given back, no lock over a gap may be left behind either.
  EXPECT_EQ(others.FindAmong(all), std::vector<int32_t>());
}

// When a page is freed and reused, other processes must forget what they knew of the old one.
TEST(DiskPageManager, EncryptsPagesThatUsedToBePlain) {
  const TestFile file;
  Create(file, {"open sesame"});
  const Manager first = Open(file, {.multiUser = true}, "open sesame"),
                second = Open(file, {.multiUser = true}, "open sesame");
  // The first manager now knows page 2 as one that stays plain. The second one frees it and reuses
  // it for records, which must be encrypted.
  first->AddPage(kFirst, PageType::Sessions).KeepPlain();
  first->ApplyChanges(kFirst);
  second->RemovePage(kSecond, 2);
  second->ApplyChanges(kSecond);
  ASSERT_EQ(AddPage(*second, 'a', kSecond), 2);
  second->ApplyChanges(kSecond);

  first->CheckForCommitsOfOthers();
  // Writes the page once more through the manager that knew it as plain. If that knowledge had
  // survived, the letters would appear in the file.
  first->GetPage(kFirst, 2, PageType::Records).SetModified();
  first->ApplyChanges(kFirst);
  EXPECT_EQ(ContentOf(file).find("aaa"), std::string::npos);
  second->CheckForCommitsOfOthers();
  EXPECT_EQ(ContentOf(*second, 2, kSecond), 'a');

  // A damaged page is refused again when it is read for the second time.
  std::fstream(file.path, std::ios::binary | std::ios::in | std::ios::out)
      .seekp(380 + 2 * 4096 + 4)
      .write("\1\2\3\4", 4)
      .seekp(380 + 2 * 4096 + 100)
      .put('?');
  // A commit of some other page gives the second manager a reason to look at the file again,
  // instead of staying with what it has in memory.
  AddPage(*first, 'b', kFirst);
  first->ApplyChanges(kFirst);
  second->CheckForCommitsOfOthers();
  // The first refusal must not leave the damaged page in memory, where the second read would find
  // it and return it without an error.
  for (int i = 0; i < 2; ++i) EXPECT_EQ(ErrorOf([&] { ContentOf(*second, 2, kSecond); }), 30446);
}

TEST(DiskPageManager, OpensAsTheFileAllows) {
  const TestFile file;
  Create(file);
  OpenMode first, second, exclusive{.exclusive = true}, shared{.multiUser = true};
  {
    // The mode is read and written: it carries the wish in and tells afterwards how the file was
    // really opened.
    const Manager one = TKRVDiskPageManager::OpenDatabaseFile(file.path, {}, first);
    const Manager two = TKRVDiskPageManager::OpenDatabaseFile(file.path, {}, second);
    EXPECT_FALSE(first.readOnly);
    EXPECT_TRUE(second.readOnly) << "a single user only reads what another one has open";
    // A reader can't store the numbers it draws. It counts on by itself, and the writer still
    // begins with 1.
    const int32_t id = two->GetNextObjectID();
    EXPECT_EQ(two->GetNextObjectID(), id + 1);
    EXPECT_EQ(one->GetNextObjectID(), 1);
  }
  // The two managers above are closed by now, so the file can be had exclusively. While it is,
  // sharing it and creating it anew fail, each with its own error.
  const Manager three = TKRVDiskPageManager::OpenDatabaseFile(file.path, {}, exclusive);
  EXPECT_EQ(ErrorOf([&] { TKRVDiskPageManager::OpenDatabaseFile(file.path, {}, shared); }), 30364);
  EXPECT_EQ(ErrorOf([&] { Create(file); }), 30361);
}

TEST(DiskPageManager, AnInterruptedCommitStaysKnown) {
  const TestFile file;
  CreateWithPages(file, "a");
  const std::string good = ContentOf(file);
  // Places of the journal: none, and some where there is none.
  for (const int64_t place : {int64_t{0}, int64_t{380}, INT64_MAX, INT64_MIN}) {
    std::string bad = good;
    // The byte at offset 42 is 2 in a file at rest, and 1 says that a commit has begun. The eight
    // bytes from offset 44 give the place of the journal.
    bad[42] = 1;
    std::memcpy(&bad[44], &place, 8);
    std::ofstream(file.path, std::ios::binary) << bad;
    OpenMode mode;
    const Manager manager = TKRVDiskPageManager::OpenDatabaseFile(file.path, {}, mode);
    EXPECT_TRUE(mode.isUnfinished);
    // Without a usable journal nothing can be taken back, even for places that would overflow in a
    // calculation. The file still stays open for changes.
    EXPECT_FALSE(manager->TakeBackUnfinishedCommit());
    AddPage(*manager, 'b');
    manager->ApplyChanges(kOnlySession);
  }
}

TEST(DiskPageManager, ChangesNothingBehindAnInterruptedCommitOfOthers) {
  const TestFile file;
  Create(file)->ApplyChanges(kOnlySession);
  const Manager manager = Open(file, {.multiUser = true});
  AddPage(*manager, 'a');
  manager->ApplyChanges(kOnlySession);
  // Sets the mark behind the back of the open manager, as if another process had died while
  // writing.
  std::fstream(file.path, std::ios::binary | std::ios::in | std::ios::out).seekp(42).put(1);
  EXPECT_EQ(ErrorOf([&] { AddPage(*manager, 'b'); }), 20274);
  // Removing a page is only noted at first. The commit is what gets refused, and cancelling brings
  // the page back into view.
  manager->RemovePage(kOnlySession, 2);
  EXPECT_EQ(ErrorOf([&] { manager->ApplyChanges(kOnlySession); }), 20274);
  manager->CancelChanges(kOnlySession);
  EXPECT_EQ(ContentOf(*manager, 2), 'a');
}

TEST(DiskPageManager, AFailedCommitCanBeFinishedOrLeavesAMark) {
  for (const bool isFinished : {true, false}) {
    const TestFile file;
    {
      const Manager manager = Create(file);
      for (int i = 0; i < 20; ++i) AddPage(*manager, 'a');
      manager->ApplyChanges(kOnlySession);
      for (int i = 2; i < 22; ++i) {
        const HeldPage page = manager->GetPage(kOnlySession, i, PageType::Records);
        page.SetModified();
        page.Data()[0] = std::byte{'b'};
      }
      // The later ones of these pages can't be written for a while.
      {
        // Pages 0 to 11 end at 380 + 12 * 4096 = 49532, below the limit, and page 12 no longer
        // fits. Of the changed pages 2 to 21, only some can be written.
        const FileSizeLimit limit(50000);
        EXPECT_EQ(ErrorOf([&] { manager->ApplyChanges(kOnlySession); }), 10469);
      }
      EXPECT_FALSE(manager->CanRollBack());

      // Without the cancel, the changes stay pending and the next commit completes them. With it
      // they are forgotten, but pages already written stay changed in the file, so the file must
      // keep its mark.
      if (!isFinished) manager->CancelChanges(kOnlySession);
      AddPage(*manager, 'c');
      manager->ApplyChanges(kOnlySession);
      EXPECT_TRUE(manager->CanRollBack());
      EXPECT_EQ(ContentOf(*manager, 21), isFinished ? 'b' : 'a');
    }
    OpenMode mode;
    TKRVDiskPageManager::OpenDatabaseFile(file.path, {}, mode);
    EXPECT_EQ(mode.isUnfinished, !isFinished);
  }
}

TEST(DiskPageManager, AFailedCommitIsTakenBackWhole) {
  const TestFile file, killed;
  CreateWithPages(file, "aa");
  const Manager manager = Open(file, {.multiUser = true}), other = Open(file, {.multiUser = true});
  for (const int32_t page : {2, 3}) {
    const HeldPage changed = manager->GetPage(kFirst, page, PageType::Records);
    changed.SetModified();
    changed.Data()[0] = std::byte{'b'};
  }
  {
    // Holding a page that the commit has to write makes the commit fail midway, without any fault
    // of the disk.
    const HeldPage inUse = manager->GetPage(kFirst, 3, PageType::Records);
    EXPECT_EQ(ErrorOf([&] { manager->ApplyChanges(kFirst); }), 20086);
  }
  // Copied before the rollback, this is the file as a process killed at this point would leave it.
  std::filesystem::copy_file(file.path, killed.path,
                             std::filesystem::copy_options::overwrite_existing);
  EXPECT_TRUE(manager->CanRollBack());
  // The rollback would undo what other sessions change now.
  EXPECT_EQ(ErrorOf([&] { AddPage(*manager, 'c', kSecond); }), 20274);
  EXPECT_EQ(ErrorOf([&] { AddPage(*other, 'c', kThird); }), 20274);
  // Ends the rollback, after which other sessions can add pages again.
  manager->CancelChanges(kFirst);
  AddPage(*manager, 'c', kSecond);
  manager->ApplyChanges(kSecond);
  EXPECT_EQ(ContentOf(*manager, 2), 'a');

  // One page had been written when the process was killed. A process that may only read the file sees nothing of that
  // page either, whether another one takes the commit back or not.
  std::fstream(killed.path, std::ios::binary | std::ios::in | std::ios::out)
      .seekp(380 + 2 * 4096 + 40)
      .put('b');
  // Neither reader may repair the file. They have to put the old content of the page together for
  // themselves, from the journal.
  const Manager readers[] = {Open(killed, {.multiUser = true, .readOnly = true}),
                             Open(killed, {.readOnly = true})};
  for (const Manager& reader : readers) {
    EXPECT_TRUE(reader->TakeBackUnfinishedCommit());
    EXPECT_EQ(ContentOf(*reader, 2), 'a');
  }
  const Manager writer = Open(killed, {.multiUser = true});
  writer->CheckForCommitsOfOthers();
  EXPECT_EQ(ContentOf(*writer, 2), 'a');
  // In the first round the readers must see the old page, now that a writer has opened the file.
  // In the second they must see the letter that the writer committed in between, so they may not
  // cling to the journal. Page 3 stays the same in both.
  for (const char content : {'a', 'c'}) {
    for (const Manager& reader : readers) {
      reader->CheckForCommitsOfOthers();
      EXPECT_EQ(ContentOf(*reader, 2), content);
      EXPECT_EQ(ContentOf(*reader, 3), 'a');
    }
    HeldPage page = writer->GetPage(kFirst, 2, PageType::Records);
    page.SetModified();
    page.Data()[0] = std::byte{'c'};
    page.Release();
    writer->ApplyChanges(kFirst);
  }
}

// When the power fails in a commit, the disk may have an older version of a page than the one that the commit changed.
TEST(DiskPageManager, TakesBackWholePagesAlsoOverOlderVersions) {
  const TestFile file, killed;
  CreateWithPages(file, "aa");
  const std::string old = ContentOf(file);
  const size_t page = 380 + 3 * 4096, end = 4000;
  const auto change = [&](TKRVDiskPageManager& manager, int32_t pageNo, size_t at, char content) {
    const HeldPage changed = manager.GetPage(kFirst, pageNo, PageType::Records);
    // Declares only one byte as changed, so that the manager could be tempted to save no more than
    // that byte for a rollback.
    changed.SetModified(at, 1);
    changed.Data()[at] = std::byte(content);
  };
  {
    const Manager manager = Open(file, {.multiUser = true});
    for (const size_t at : {size_t{0}, end}) change(*manager, 3, at, 'b');
    manager->ApplyChanges(kFirst);
    for (const int32_t pageNo : {2, 3}) change(*manager, pageNo, 0, 'c');
    const HeldPage inUse = manager->GetPage(kFirst, 2, PageType::Records);
    EXPECT_EQ(ErrorOf([&] { manager->ApplyChanges(kFirst); }), 20086);
    // Page 3 goes back to its state before both commits. The failed commit touched only byte 0,
    // yet byte 4000 must return as well, which works only if the journal holds the whole page.
    std::ofstream(killed.path, std::ios::binary)
        << ContentOf(file).replace(page, 4096, old, page, 4096);
  }
  const Manager manager = Open(killed, {.multiUser = true});
  EXPECT_TRUE(manager->TakeBackUnfinishedCommit());
  const HeldPage restored = manager->GetPage(kFirst, 3, PageType::Records);
  for (const size_t at : {size_t{0}, end}) EXPECT_EQ(restored.Data()[at], std::byte{'b'}) << at;
}

// Two commits that give up the same page are taken back. What other processes read of it in between
// is outdated.
TEST(DiskPageManager, APageOfACommitThatIsTakenBackLooksNew) {
  const TestFile file;
  CreateWithPages(file, "ax");
  const Manager manager = Open(file, {.multiUser = true}), other = Open(file, {.multiUser = true});
  const auto removeAndTakeBack = [&] {
    manager->RemovePage(kFirst, 2);
    {
      // The held page 3 makes the commit fail after it has begun to give up page 2, so there is
      // something to take back.
      const HeldPage inUse = manager->GetPage(kFirst, 3, PageType::Records);
      inUse.SetModified();
      EXPECT_EQ(ErrorOf([&] { manager->ApplyChanges(kFirst); }), 20086);
    }
    manager->CancelChanges(kFirst);
  };
  removeAndTakeBack();
  other->CheckForCommitsOfOthers();
  // Leaves the other manager with a copy from after the first rollback. If the page looked the
  // same after the second one, this copy would pass for current and show the old letter.
  EXPECT_EQ(ContentOf(*other, 2), 'a');
  {
    const HeldPage page = manager->GetPage(kFirst, 2, PageType::Records);
    page.SetModified();
    page.Data()[0] = std::byte{'b'};
  }
  manager->ApplyChanges(kFirst);
  removeAndTakeBack();
  other->CheckForCommitsOfOthers();
  EXPECT_EQ(ContentOf(*other, 2), 'b');
}

// Readers whose statements overlap must not keep a writer out for ever.
TEST(DiskPageManager, AWaitingCommitGoesBeforeThreadsThatBeginToRead) {
  const TestFile file;
  Create(file)->ApplyChanges(kOnlySession);
  const Manager writer = Open(file), reader = Open(file, {.readOnly = true});
  writer->SetSoleWriter(true);
  AddPage(*writer, 'a');
  ASSERT_TRUE(reader->HoldOffCommits());
  std::atomic<bool> isWaiting = false;
  const auto sleep = SleepBetweenTries;
  // The hook tells the test that the commit has found the reader in its way and is waiting. It
  // refers to local variables, so it must be put back before they are gone, and only after the
  // thread that calls it has been joined.
  SleepBetweenTries = [&](auto pause) {
    isWaiting = true;
    sleep(pause);
  };
  std::jthread commit([&] { writer->ApplyChanges(kOnlySession); });
  while (!isWaiting) std::this_thread::yield();

  // A new thread stands for a reader that is just beginning. The main thread already holds commits
  // off, so its second request succeeds, and it then has to release twice.
  std::jthread([&] { EXPECT_FALSE(reader->HoldOffCommits()); }).join();
  EXPECT_TRUE(reader->HoldOffCommits()) << "what has begun goes on";
  reader->AllowCommits();
  reader->AllowCommits();
  commit.join();
  SleepBetweenTries = sleep;
  std::jthread([&] { EXPECT_TRUE(reader->HoldOffCommits()); }).join();
  // The hold was taken by a thread that has ended. It can be released from this one.
  reader->AllowCommits();
  EXPECT_EQ(ContentOf(*reader, 2), 'a');
}

// Programs that share the file need its header for more than commits.
TEST(DiskPageManager, WhoWaitsForTheHeaderGoesBeforeThemToo) {
  const TestFile file;
  Create(file)->ApplyChanges(kOnlySession);
  const Manager sharer = Open(file, {.multiUser = true}), reader = Open(file, {.readOnly = true});
  ASSERT_TRUE(reader->HoldOffCommits());
  std::atomic<int> naps = 0;
  const auto sleep = SleepBetweenTries;
  SleepBetweenTries = [&](auto pause) {
    ++naps;
    sleep(pause);
  };
  // In a shared file even the page count is read from the header, so this call has to wait for the
  // reader.
  std::jthread look([&] { sharer->GetPageCount(); });
  while (naps < 20) std::this_thread::yield();
  // Twenty naps are awaited above, not just one, so that the waiting call has had time to make
  // itself known to readers.
  std::jthread([&] { EXPECT_FALSE(reader->HoldOffCommits()); }).join();
  reader->AllowCommits();
  look.join();
  SleepBetweenTries = sleep;
  std::jthread([&] { EXPECT_TRUE(reader->HoldOffCommits()); }).join();
  reader->AllowCommits();
}

// Where many processes share the file, one of them always waits to commit.
TEST(DiskPageManager, WhoLooksOnLetsOneCommitGoFirstNotAll) {
  const TestFile file;
  Create(file)->ApplyChanges(kOnlySession);
  const Manager sharer = Open(file, {.multiUser = true}), waiter = Open(file, {.multiUser = true}),
                reader = Open(file, {.readOnly = true});
  // Takes the byte that announces a commit and keeps it for the whole test, like a queue of
  // writers that never runs dry.
  ASSERT_TRUE(waiter->File().LockByte(DatabaseLayout::kCommitRequest));
  for (int turn = 0; turn < 2; ++turn) {
    EXPECT_FALSE(reader->HoldOffCommits());
    // Asking again changes nothing as long as no commit has gone through.
    EXPECT_FALSE(reader->HoldOffCommits());
    AddPage(*sharer, 'a');
    sharer->ApplyChanges(kOnlySession);
    // One commit was let through, so the reader may go on although the request is still there. The
    // second turn shows that it gives way anew each time.
    EXPECT_TRUE(reader->HoldOffCommits());
    reader->AllowCommits();
  }
}

TEST(DiskPageManager, FindsADatabaseBehindOtherData) {
  const TestFile file;
  CreateWithPages(file, "a");
  const std::string database = ContentOf(file);
  const std::string decoy = "KORVEL00DATABASE";
  // The starts are chosen for the search: right behind the beginning, somewhere in the middle, and
  // 9 bytes before 1 MiB, where the signature of 16 bytes lies across the border. Except in the
  // first case, the file opens with a signature that no valid header follows.
  for (const size_t start : {size_t{1}, size_t{9990}, (size_t{1} << 20) - 9}) {
    std::string bytes(start, '-');
    if (start > decoy.size()) bytes.replace(0, decoy.size(), decoy);
    std::ofstream(file.path, std::ios::binary) << bytes << database;
    const Manager manager = Open(file);
    EXPECT_EQ(ContentOf(*manager, 2), 'a');
    EXPECT_EQ(AddPage(*manager, 'b'), 3);
    manager->ApplyChanges(kOnlySession);
    // Positions count from where the database begins, so a commit must leave what lies before it
    // untouched.
    EXPECT_EQ(ContentOf(file).substr(0, start), bytes);
  }
}

TEST(DiskPageManager, DoesNotBelieveInPagesThatTheFileLacks) {
  const TestFile file;
  CreateWithPages(file, "a");
  const std::string good = ContentOf(file);
  const struct {
    int32_t pageCount, lastUsed;
    int32_t error;
  } cases[] = {
      {INT32_MAX, 2, 0},  // a process ended between giving pages back and saying so
      {INT32_MAX, INT32_MAX - 1, 20237},
      {201, 200, 20237},
  };
  for (const auto& c : cases) {
    std::string bad = good;
    // Offsets 30 and 34 are the page count and the last used page. An excessive count alone is put
    // right, but a last used page that the file does not have means that data is missing.
    std::memcpy(&bad[30], &c.pageCount, 4);
    std::memcpy(&bad[34], &c.lastUsed, 4);
    std::ofstream(file.path, std::ios::binary) << bad;
    OpenMode mode;
    const Manager manager = TKRVDiskPageManager::OpenDatabaseFile(file.path, {}, mode);
    EXPECT_EQ(mode.needsRepair, c.error != 0);
    manager->SetSoleWriter(true);
    const auto change = [&] {
      for (int i = 0; i < 300; ++i) AddPage(*manager, 'b');
      manager->RemovePage(kOnlySession, 2);
      manager->ApplyChanges(kOnlySession);
    };
    EXPECT_EQ(ErrorOf(change), c.error);
    // Some 300 pages of 4096 bytes need about 1.2 million bytes. Growing to match the count in the
    // header would go far beyond that.
    EXPECT_LT(ContentOf(file).size(), size_t{2000000});
  }
}

TEST(DiskPageManager, AFileThatWasCutShortAsksForRepairAlsoAfterCommits) {
  const TestFile file;
  CreateWithPages(file, std::string(50, 'a'));
  // Pages up to 51 are in use, but 100000 bytes hold only 24 whole pages, 0 to 23.
  std::filesystem::resize_file(file.path, 100000);
  for (int i = 0; i < 2; ++i) {
    OpenMode mode;
    const Manager manager = TKRVDiskPageManager::OpenDatabaseFile(file.path, {}, mode);
    EXPECT_TRUE(mode.needsRepair);
    // Page 2 is still there, so the commit succeeds. It must not adapt the header to the shorter
    // file, or the second round would no longer notice the loss.
    manager->GetPage(kOnlySession, 2, PageType::Records).SetModified();
    manager->ApplyChanges(kOnlySession);
  }
}

TEST(DiskPageManager, RefusesWhatIsNoDatabase) {
  const TestFile file;
  Create(file);
  const std::string good = ContentOf(file);
  const struct {
    size_t offset;
    std::string bytes;
    int32_t error;
  } cases[] = {
      {0, "k", 10470},                                  // no signature
      {26, std::string(2, '\0'), 20237},                // page size
      {28, std::string("\1\0", 2), 20237},              // pages per extent
      {30, std::string("\xFF\xFF\xFF\xFF", 4), 20237},  // page count
      {34, std::string("\1\0\0\0", 4), 20237},          // last used page, beyond the count
      {43, "\1", 30445},                                // encrypted, with zeros to check
      {76, std::string(1, 0), 20237},                   // size of the password check
      {356, "\4", 20237},                               // size of the lock area
  };
  for (const auto& c : cases) {
    std::string bad = good;
    bad.replace(c.offset, c.bytes.size(), c.bytes);
    std::ofstream(file.path, std::ios::binary) << bad;
    // The password matters only to the case that makes the file look encrypted. In the others the
    // file is not encrypted, and the damaged field decides the error.
    EXPECT_EQ(ErrorOf([&] { Open(file, {}, "x"); }), c.error) << "offset " << c.offset;
  }
  // The signature is intact, but the file ends within the header, which counts as no database at
  // all.
  std::ofstream(file.path, std::ios::binary) << good.substr(0, 100);
  EXPECT_EQ(ErrorOf([&] { Open(file); }), 10470);
  // Ciphers 0 to 7 exist, as the encryption test shows, so 8 is the first number to be refused.
  EXPECT_EQ(ErrorOf([&] { Create(file, {"x", static_cast<TKRVCipherType>(8)}); }), 20237);
}

}  // namespace
}  // namespace krv
