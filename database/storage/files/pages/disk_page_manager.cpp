// Header and free-space maps are used only under the database lock (header_use.h). Under it they
// are read once, changed in memory and written once. A sole writer keeps them in memory for good
// and writes them with its commits, so that its file always shows the last commit whole.
//
// In a file with a password, the data of a page is encrypted, but never its header. Each page stays
// plain in memory.

#include "disk_page_manager.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <random>
#include <utility>

#include "code_page.h"
#include "crc32.h"
#include "header_use.h"
#include "krv_exception.h"
#include "little_endian.h"
#include "memory_manager.h"
#include "native_errors.h"
#include "retry.h"

namespace krv {
namespace {

// Throws unless `accepts` takes the password as it is, or in code page 1252, which older programs used.
void RequirePassword(const std::string& text, auto accepts) {
  const auto older = TextFromUtf8(text);
  if (!accepts(text) && !(older && *older != text && accepts(*older)))
    throw EKRVException(errors::PasswordWrong, "Cannot open database because incorrect password");
}

bool IsWriteProtected(const std::string& fileName) {
  struct stat status;
  return stat(fileName.c_str(), &status) == 0 &&
         (status.st_mode & (S_IWUSR | S_IWGRP | S_IWOTH)) == 0;
}

void CheckCipherType(TKRVCipherType type) {
  if (!IsCipherType(type))
    throw EKRVException(errors::DatabaseFormatInvalid, "Invalid database format");
}

}  // namespace

// Creating and opening

struct TKRVDiskPageManager::OpenedFile {
  std::unique_ptr<TKRVDatabaseFile> file = std::make_unique<TKRVDatabaseFile>();
  int64_t start = 0;
  int64_t nextObjectID = DatabaseLayout::kNextObjectID;
  bool readOnly = false, multiUser = false, exclusive = false;
  DatabaseHeader header;
  TKRVPassword password;
};

TKRVDiskPageManager::TKRVDiskPageManager(OpenedFile opened)
    : TKRVPageManager(opened.header.pageSize, PageHeader::kSize),
      file_(std::move(opened.file)),
      start_(opened.start),
      nextObjectID_(opened.start + opened.nextObjectID),
      readOnly_(opened.readOnly),
      multiUser_(opened.multiUser),
      exclusive_(opened.exclusive),
      password_(std::move(opened.password)),
      cipher_(password_.Text),
      stored_(*file_, nextObjectID_ + 4, PageSize(),
              opened.header.encrypted ? std::optional(password_.Text) : std::nullopt),
      mappedCommit_(multiUser_
                        ? file_->Map(start_ + DatabaseHeader::kCommitCounterOffset, kLastCommitSize)
                        : nullptr),
      releaseNotices_(*file_,
                      mappedCommit_ ? mappedCommit_->Bytes() : std::span<const std::byte>()),
      header_(*file_, start_, opened.header),
      commit_(*file_, start_, header_),
      journal_(*file_),
      oldContent_(*file_, start_),
      knownCommits_(opened.header.commitCounter),
      encrypted_(opened.header.encrypted ? kPreparedPages * opened.header.pageSize : 0),
      end_(*file_, stored_, header_, freeSpace_),
      freeSpace_(*this, end_, header_) {
  end_.LimitPageCount();
  // The cache of one file is small: the system keeps the rest of it in memory anyway.
  const int64_t affordable = MemoryManager.GetFreeMemorySize() / (16 * header_.pageSize);
  SetMaxCachedPages(std::clamp<int64_t>(affordable, 10, 1000));
  spareCachePages_ = std::min<int64_t>(affordable, kLargestCache / header_.pageSize);
}

std::unique_ptr<TKRVDiskPageManager> TKRVDiskPageManager::CreateDatabaseFile(
    const std::string& fileName, const TKRVPassword& password, int32_t pagesPerExtent,
    int32_t pageSize, bool isComplete) {
  if (!DatabaseHeader::AreSizesPossible(pageSize, pagesPerExtent))
    throw EKRVException::CreateFmt(
        errors::DatabaseFormatInvalid,
        "Cannot create a database with %d bytes in a page and %d pages in an extent. There may be "
        "256 to 65535 bytes and 2 to 65535 pages",
        pageSize, pagesPerExtent);
  OpenedFile created;
  created.exclusive = true;
  created.password = password;
  created.header.encrypted = !password.Text.empty();
  if (!isComplete) created.header.commitState = DatabaseHeader::Writing;
  created.header.pageSize = static_cast<uint16_t>(pageSize);
  created.header.pagesPerExtent = static_cast<uint16_t>(pagesPerExtent);

  PasswordCheck check;
  if (created.header.encrypted) {
    CheckCipherType(password.CipherType);
    DatabaseCipher cipher(password.Text);
    check = PasswordCheck::Make(cipher, password.CipherType);
  }

  std::array<std::byte, DatabaseLayout::kFirstPage> bytes = {};
  const std::span all(bytes);
  created.header.Write(all.first<DatabaseHeader::kSize>());
  check.Write(all.subspan<DatabaseLayout::kPasswordCheck, PasswordCheck::kSize>());
  Store(all, DatabaseLayout::kLockArea, static_cast<int16_t>(DatabaseLayout::kLockAreaSize));
  created.file->CreateFile(fileName);
  created.file->WriteBuffer(bytes, errors::SaveNewDatabase, 0);

  std::unique_ptr<TKRVDiskPageManager> manager(new TKRVDiskPageManager(std::move(created)));
  manager->soleWriter_ = true;
  return manager;
}

std::unique_ptr<TKRVDiskPageManager> TKRVDiskPageManager::OpenDatabaseFile(
    const std::string& fileName, const TKRVPassword& password, OpenMode& mode) {
  using Access = TKRVDatabaseFile::Access;
  using Others = TKRVDatabaseFile::Others;
  if (!mode.readOnly) {
    if (IsWriteProtected(fileName)) {
      mode.readOnly = true;
      mode.multiUser = false;
    } else {
      // A single user may write only when nobody else has the file open.
      mode.isInUse = !mode.multiUser && platform::SharedFile::IsInUse(fileName);
      mode.readOnly = mode.isInUse || access(fileName.c_str(), W_OK) != 0;
    }
  }

  OpenedFile opened;
  opened.readOnly = mode.readOnly;
  opened.exclusive = mode.exclusive && !mode.readOnly;
  opened.multiUser = mode.multiUser && !opened.exclusive;
  TKRVDatabaseFile& file = *opened.file;
  file.OpenFile(fileName, mode.readOnly ? Access::Read : Access::ReadWrite,
                opened.exclusive ? Others::Nothing : Others::ReadWrite);

  opened.start = file.FindSignature();
  const int64_t lock = opened.start + DatabaseLayout::kDatabaseLock;
  if (!RetryWithSleep(kLongestWait, [&] { return file.LockByte(lock); }))
    throw EKRVException(errors::DatabaseLocked, "Database is locked");
  if (file.GetSize() < opened.start + static_cast<int64_t>(DatabaseLayout::kFirstPage))
    throw EKRVException::CreateFmt(errors::SignatureMissing,
                                   "Invalid file format. '%s' is not a database", fileName);
  std::array<std::byte, DatabaseLayout::kFirstPage> bytes;
  file.ReadBuffer(bytes, errors::LoadDatabaseHeader, opened.start);
  const int64_t fileSize = file.GetSize();
  file.UnlockByte(lock);

  const std::span all(bytes);
  opened.header = DatabaseHeader::Read(all.first<DatabaseHeader::kSize>());
  mode.isUnfinished = opened.header.commitState != DatabaseHeader::Consistent;
  mode.needsRepair = opened.header.IsOldFormat();
  const auto check =
      PasswordCheck::Read(all.subspan<DatabaseLayout::kPasswordCheck, PasswordCheck::kSize>());
  if (opened.header.encrypted) {
    CheckCipherType(check.cipherType);
    const auto accepts = [&](const std::string& text) {
      DatabaseCipher cipher(text);
      opened.password = {text, check.cipherType};
      return check.Accepts(cipher);
    };
    RequirePassword(password.Text, accepts);
  }
  const auto lockAreaSize = Load<int16_t>(all, DatabaseLayout::kLockArea);
  if (lockAreaSize < 5)
    throw EKRVException(errors::DatabaseFormatInvalid, "Invalid database format");
  opened.nextObjectID = DatabaseLayout::kLockArea + lockAreaSize;
  const int64_t usedPages = opened.header.lastUsedPage + int64_t{1};
  const int64_t firstPage = opened.start + opened.nextObjectID + 4;
  mode.isCutShort = fileSize < firstPage + usedPages * opened.header.pageSize;
  mode.needsRepair |= mode.isCutShort;
  return std::unique_ptr<TKRVDiskPageManager>(new TKRVDiskPageManager(std::move(opened)));
}

TKRVDiskPageManager::~TKRVDiskPageManager() {
  lentPages_.SaveAll();  // while the file is known to have them
  if (hasJournalRoom_ || !reserved_.IsEmpty()) {
    try {
      HeaderUse use(*this, errors::HeaderLocked);
      ReturnReservedPages();
      if (hasJournalRoom_) end_.CutLater();
      use.Finish();
      freeSpace_.FreeEmptyLists();
      use.Finish();
    } catch (const EKRVException&) {
      // The reserved pages stay marked as used: space is lost, no data.
    }
  }
  if (!HasChanges(kOnlySession) && !HasChanges(kSystemSession)) SetSoleWriter(false);
}

void TKRVDiskPageManager::CheckPassword(const std::string& text) const {
  if (header_.encrypted)
    RequirePassword(text, [&](const std::string& given) { return given == password_.Text; });
}

void TKRVDiskPageManager::SetSoleWriter(bool sole) {
  if (soleWriter_ && !sole) {
    try {
      HeaderUse use(*this, errors::HeaderLocked, HeaderUse::Always);
      use.Finish();
    } catch (const EKRVException&) {
      // The file shows the last commit: some free pages may count as used.
    }
  }
  if (sole && !soleWriter_ && !readOnly_) {
    // From here on the header in memory counts, and others may have written since it was read.
    CheckForCommitsOfOthers();
    const HeaderUse readsIt(*this, errors::HeaderLocked, HeaderUse::Always);
  }
  soleWriter_ = sole && !readOnly_;
}

// Header

void TKRVDiskPageManager::ReadHeader() {
  header_.Load();
  end_.LimitPageCount();
  freeSpace_.ForgetMaps();
  if (readOnly_ || oldContent_.IsNeeded()) oldContent_.Follow(header_);
}

// Ordered for a crash between the writes of maps and header. Bits of pages behind the last used one
// mean nothing, so the header is written first when the file grows, and last when it shrinks. Only
// new maps must be there before the header counts them.
void TKRVDiskPageManager::WriteFreeSpace() {
  if (header_.lastUsedPage > header_.Stored().lastUsedPage) {
    freeSpace_.WriteMaps(header_.Stored().lastUsedPage);
    header_.Save();
  }
  freeSpace_.WriteMaps();
  if (header_.IsChanged()) header_.Save();
}

void TKRVDiskPageManager::CountPagesInUse() {
  HeaderUse use(*this, errors::HeaderLocked, HeaderUse::Always);
  if (end_.CountPagesInUse()) use.Finish();
}

int32_t TKRVDiskPageManager::GetPageCount() {
  const HeaderUse use(*this, errors::StateHeaderLocked);
  return header_.pageCount;
}

void TKRVDiskPageManager::TruncateFreeTail() {
  while (FreeGivenUpPages()) {
  }
  HeaderUse use(*this, errors::HeaderLocked, HeaderUse::Always);
  commit_.RequireNoneLeftByOthers();
  freeSpace_.FreeEmptyLists();
  end_.RemovePages(header_.pageCount - header_.lastUsedPage - int64_t{1});
  use.Finish();
  const int64_t end = stored_.PositionOf(header_.pageCount);
  if (file_->GetSize() > end) file_->SetSize(end);  // Cut failed: this throws the reason
}

// Pages

void TKRVDiskPageManager::SetCopying(TKRVSessionID session, bool isCopying) {
  if (isCopying)
    copying_.push_back(session);
  else if (const auto found = std::ranges::find(copying_, session); found != copying_.end())
    copying_.erase(found);
}

// Neighbours are read at once, with all that lies between their headers: that costs less than reading each.
void TKRVDiskPageManager::ForEachHeader(
    TKRVSessionID session, std::span<const int32_t> pages,
    const std::function<void(int32_t pageNo, const std::byte* header)>& visit) {
  constexpr size_t kMost = 64;
  std::vector<std::byte> bytes;
  for (size_t first = 0, end; first < pages.size(); first = end) {
    for (end = first + 1;
         end < pages.size() && end - first < kMost && pages[end] == pages[end - 1] + 1;)
      ++end;
    const auto read = [&](size_t from, size_t to) {
      const std::span place = std::span(bytes).subspan(
          (from - first) * PageSize(), (to - 1 - from) * PageSize() + PageHeader::kSize);
      try {
        ReadCommitted(place, errors::LoadPage, stored_.PositionOf(pages[from]));
        return true;
      } catch (const EKRVException&) {
        std::ranges::fill(place, std::byte{0});
        return false;
      }
    };
    bytes.resize((end - first) * PageSize());
    if (!read(first, end))
      for (size_t i = first; i < end; ++i) read(i, i + 1);
    for (size_t i = first; i < end; ++i) {
      if (IsInMemory(session, pages[i]))
        visit(pages[i], GetPage(session, pages[i], PageType::Any).Header());
      else
        visit(pages[i], &bytes[(i - first) * PageSize()]);
    }
  }
}

void TKRVDiskPageManager::RemovePage(TKRVSessionID session, int32_t pageNo) {
  freeSpace_.CheckNotFreeSpacePage(pageNo);
  lentPages_.SaveBeforeRemoving(pageNo);
  TKRVPageManager::RemovePage(session, pageNo);
}

void TKRVDiskPageManager::InternalAddPage(TKRVPage& page) {
  FinishRollback();
  commit_.RequireNoRollbackOfOthers(page.SessionID);
  AllocBuffer(page);
  std::memset(page.Buffer, 0, PageSize());
  if (reserved_.IsEmpty()) ReservePages();
  page.PageNo = reserved_.Take();
}

void TKRVDiskPageManager::ReadPages(TKRVSessionID session, std::span<const int32_t> pages,
                                    std::span<std::byte> images) {
  const auto isOnlyInFile = [&](size_t i) {
    return !header_.encrypted && !memoryOnly_ && !IsInMemory(session, pages[i]);
  };
  std::optional<HeaderUse> noCommits;
  if (!multiUser_ && headerUses_ == 0) noCommits.emplace(*this, errors::HeaderLocked);
  for (size_t first = 0, end; first < pages.size(); first = end) {
    std::byte* const image = images.data() + first * PageSize();
    end = first + 1;
    if (!isOnlyInFile(first)) {
      std::memcpy(image, GetPage(session, pages[first], PageType::Blobs).Header(), PageSize());
      continue;
    }
    while (end < pages.size() && pages[end] == pages[end - 1] + 1 && isOnlyInFile(end)) ++end;
    ReadCommitted({image, (end - first) * PageSize()}, errors::LoadPage,
                  stored_.PositionOf(pages[first]));
    for (size_t i = first; i < end; ++i) CheckType(images.data() + i * PageSize(), PageType::Blobs);
  }
}

void TKRVDiskPageManager::ReservePages() {
  constexpr std::chrono::milliseconds kPause{100};
  const auto now = std::chrono::steady_clock::now();
  if (now - lookedForGivenUp_ >= kPause) {
    lookedForGivenUp_ = now;
    FreeGivenUpPages();
  }
  HeaderUse use(*this, errors::HeaderLocked);
  commit_.RequireNoneLeftByOthers();
  std::vector<int32_t> pages{freeSpace_.AllocatePage()};
  const size_t wanted = soleWriter_ ? 1 : reserved_.CountWanted();
  // The file doesn't grow for pages that nobody may need.
  while (pages.size() < wanted && header_.lastUsedPage + int64_t{2} < header_.pageCount)
    pages.push_back(freeSpace_.AllocatePage());
  for (const int32_t pageNo : pages) EraseFormerUse(pageNo);
  // A sole writer needs no list of taken pages: its maps reach the file only with a commit.
  if (!soleWriter_) {
    for (const int32_t pageNo : pages) {
      freeSpace_.MakeList(pageNo);
      freeSpace_.SetUse(pageNo, PageUse::Taken);
    }
    freeSpace_.WriteLists();
  }
  use.Finish();
  // Not before the file marks them as used: until then, another process may take them.
  reserved_.Add(pages);
}

// Until a transaction writes a page that it has taken, that looks as it was left. If an older version of the library has
// given it up, a program with that version may free it once more. After a loss of power, it may be one of the lists of
// page uses, which would be written over what the transaction stores.
void TKRVDiskPageManager::EraseFormerUse(int32_t pageNo) {
  if (soleWriter_ && end_.IsNew(pageNo)) return;  // it has none
  const auto header = stored_.ReadHeader(pageNo), freed = MakeFreedHeader();
  const PageType type = PageHeader::ReadType(header.data());
  if ((type == PageType::Empty && header != freed) || type == PageType::PageUses)
    WritePagePart(pageNo, 0, freed);
}

bool TKRVDiskPageManager::MayHaveLostPages() const {
  return header_.lastUsedPage >= 0 &&
         TKRVDatabaseFreeSpaceManager::NamesList(stored_.ReadHeader(0).data());
}

void TKRVDiskPageManager::FreeLostPages() {
  while (FreeGivenUpPages()) {
  }
  HeaderUse use(*this, errors::HeaderLocked, HeaderUse::Always);
  commit_.RequireNoneLeftByOthers();
  for (const int32_t pageNo : freeSpace_.FindPages(PageUse::Taken)) {
    if (freeSpace_.IsPageUsed(pageNo) && PageHeader::IsInUse(stored_.ReadHeader(pageNo).data()))
      freeSpace_.SetUse(pageNo, PageUse::Lasting);
    else
      freeSpace_.FreePage(pageNo);
  }
  use.Finish();
}

// Under the database lock.
void TKRVDiskPageManager::ReturnReservedPages() {
  if (commit_.IsLeftByOthers()) return reserved_.Forget();
  reserved_.GiveBack(freeSpace_);
}

void TKRVDiskPageManager::InternalRemovePage(int32_t pageNo) {
  HeaderUse use(*this, errors::CommitStateLocked);
  if (commit_.IsLeftByOthers()) return;
  if (std::ranges::binary_search(lentRemoved_, pageNo)) {
    WritePagePart(pageNo, PageHeader::kGivenUpOffset, std::array{std::byte{1}});
    return freeSpace_.SetUse(pageNo, PageUse::GivenUp);
  }
  WriteFreed(pageNo);
  freeSpace_.FreePage(pageNo);
  use.Finish();
}

void TKRVDiskPageManager::WriteFreed(int32_t pageNo) {
  std::array<std::byte, 4> freed;
  Store(freed.data(), PageHeader::kFreed);
  file_->WriteBuffer(freed, errors::SavePageCounter,
                     stored_.PositionOf(pageNo, PageHeader::kCounterOffset));
  end_.NoteFreed(pageNo);
}

// Reads bytes as the last finished commit left them. The lock of the header keeps other processes from committing
// during the read, unless table locks do so already, and from rolling back an interrupted commit, whose old content is
// put in here.
void TKRVDiskPageManager::ReadCommitted(std::span<std::byte> bytes, int32_t errorCode,
                                        int64_t position) {
  std::optional<HeaderUse> noCommits;
  if ((!multiUser_ || oldContent_.IsNeeded()) && headerUses_ == 0)
    noCommits.emplace(*this, errors::HeaderLocked);
  file_->ReadBuffer(bytes, errorCode, position);
  oldContent_.PutInto(bytes, position);
}

void TKRVDiskPageManager::ReadPlainPage(TKRVPage& page) {
  AllocBuffer(page);
  ReadCommitted({page.Buffer, PageSize()}, errors::LoadPage, stored_.PositionOf(page.PageNo));
}

// A single pass through a table leaves the cache small; pages that are wanted again make it grow.
void TKRVDiskPageManager::GrowCacheIfReadBefore(int32_t pageNo) {
  if (pageNo < 0 || spareCachePages_ <= 0) return;
  const auto number = static_cast<size_t>(pageNo);
  if (number >= wasRead_.size()) wasRead_.resize(number + 1);
  if (wasRead_[number]) {
    SetMaxCachedPages(MaxCachedPages() + 1);
    --spareCachePages_;
  }
  wasRead_[number] = true;
}

void TKRVDiskPageManager::InternalReadPage(TKRVPage& page) {
  if (memoryOnly_) throw NotInMemory();
  if (page.PageNo >= 0) freeSpace_.CheckNotFreeSpacePage(page.PageNo);
  ReadPlainPage(page);
  GrowCacheIfReadBefore(page.PageNo);
  if (!header_.encrypted) return;
  const PageHeader header = PageHeader::Read(page.Buffer);
  const bool isReadable = IsCipherType(static_cast<TKRVCipherType>(header.cipherType));
  // A process that was killed while it wrote a page may have left the end of it as it was. Pages
  // that list and count records are checked when they are used, so a copy of a damaged file can
  // make do with such a page.
  const bool isContent = header.type == PageType::Records || header.type == PageType::Blobs;
  page.IsDamaged = !stored_.Decrypt(cipher_, page.Buffer);
  if (page.IsDamaged && (!isReadable || isContent || !IsCopying(page.SessionID)))
    TKRVStoredPages::FailDecrypted(page.PageNo);
}

void TKRVDiskPageManager::CountChange(TKRVPage& page) {
  PageHeader header{.changeCounter = Load<int32_t>(page.Buffer + PageHeader::kCounterOffset)};
  header.CountChange();
  Store(page.Buffer + PageHeader::kCounterOffset, header.changeCounter);
}

// Pages are encrypted side by side: eight take little longer than one.
void TKRVDiskPageManager::PrepareWrites(std::span<TKRVPage* const> pages) {
  prepared_.clear();
  if (!header_.encrypted) return;
  std::array<CodedCopy, kPreparedPages> copies;
  for (TKRVPage* page : pages) {
    if (!page->EncryptOnWrite) continue;
    copies[prepared_.size()] = {
        page->Buffer + PageHeader::kSize,
        encrypted_.data() + prepared_.size() * PageSize() + PageHeader::kSize};
    prepared_.push_back(page);
  }
  if (!cipher_.EncryptPages(password_.CipherType, PageDataSize(),
                            std::span(copies).first(prepared_.size())))
    throw EKRVException(errors::EncryptionFailed, "Cannot encrypt pages");
}

std::array<std::byte, PageHeader::kSize> TKRVDiskPageManager::MakeValueHeader() {
  std::array<std::byte, PageHeader::kSize> bytes;
  PageHeader{.changeCounter = RandomChangeCounter(), .type = PageType::Blobs}.Write(bytes.data());
  return bytes;
}

std::array<std::byte, PageHeader::kSize> TKRVDiskPageManager::MakeFreedHeader() {
  std::array<std::byte, PageHeader::kSize> bytes;
  PageHeader{.changeCounter = PageHeader::kFreed, .type = PageType::Empty}.Write(bytes.data());
  return bytes;
}

bool TKRVDiskPageManager::StoreEarly(std::span<TKRVPage* const> pages) {
  if (header_.encrypted) return false;
  std::vector<int32_t> numbers;
  for (const TKRVPage* page : pages) numbers.push_back(page->PageNo);
  const auto dataOf = [&](size_t i) { return std::span(pages[i]->Buffer, PageSize()); };
  // Until the commit, these pages look freed, so that nobody takes them for pages of values. A file that needs a repair
  // anyway, as a copy does until it is complete, gets their final headers at once.
  const bool isFinal = commit_.IsKnownDamaged();
  try {
    WritePages(numbers, isFinal ? MakeValueHeader() : MakeFreedHeader(), dataOf);
  } catch (const EKRVException&) {
    return false;  // the commit will try again, and say why it fails
  }
  if (isFinal)
    for (TKRVPage* page : pages) page->ChangedEnd = 0;
  return true;
}

// Writes pages with `header` in place of their own; `dataOf`(i) returns the whole page `pages`[i]. Neighbours are
// written at once.
void TKRVDiskPageManager::WritePages(std::span<const int32_t> pages,
                                     std::span<const std::byte, PageHeader::kSize> header,
                                     auto dataOf) {
  constexpr size_t kMost = 64;
  for (size_t first = 0, end; first < pages.size(); first = end) {
    neighbours_.clear();
    for (end = first; end < pages.size() && end - first < kMost &&
                      pages[end] == pages[first] + static_cast<int32_t>(end - first);
         ++end) {
      neighbours_.insert(neighbours_.end(), header.begin(), header.end());
      const std::span<const std::byte> data = dataOf(end).subspan(header.size());
      neighbours_.insert(neighbours_.end(), data.begin(), data.end());
    }
    file_->WriteBuffer(neighbours_, errors::SavePageCounter, stored_.PositionOf(pages[first]));
  }
}

void TKRVDiskPageManager::InternalWritePage(TKRVPage& page) {
  if (!page.Buffer) {
    if (page.ChangedEnd > 0)
      file_->WriteBuffer(MakeValueHeader(), errors::SavePage, stored_.PositionOf(page.PageNo));
    return;
  }
  CountChange(page);
  std::span<const std::byte> image(page.Buffer, page.ChangedEnd);
  if (header_.encrypted && page.EncryptOnWrite) {
    const size_t place = std::ranges::find(prepared_, &page) - prepared_.begin();
    const std::span stored = std::span(encrypted_).subspan(place * PageSize(), PageSize());
    PageHeader header = PageHeader::Read(page.Buffer);
    header.cipherType = static_cast<uint8_t>(password_.CipherType);
    header.dataCrc = CRC32(0, {page.Buffer + PageHeader::kSize, PageDataSize()});
    header.Write(stored.data());
    image = stored;
  }
  file_->WriteBuffer(image, errors::EncryptionFailed, stored_.PositionOf(page.PageNo));
}

void TKRVDiskPageManager::InitPage(TKRVPage& page, PageType type) const {
  AllocBuffer(page);
  std::memset(page.Buffer, 0, PageSize());
  PageHeader{.type = type}.Write(page.Buffer);
}

void TKRVDiskPageManager::WriteMapPage(TKRVPage& page) {
  CountChange(page);
  file_->WriteBuffer({page.Buffer, PageSize()}, errors::EncryptionFailed,
                     stored_.PositionOf(page.PageNo));
}

void TKRVDiskPageManager::ReadPagePart(int32_t pageNo, size_t offset, std::span<std::byte> buffer) {
  if (offset + buffer.size() > PageSize())
    throw EKRVException::CreateFmt(errors::PageReadOffsetInvalid,
                                   "Error - invalid page offset = %d, page size = %d",
                                   offset + buffer.size(), PageSize());
  ReadCommitted(buffer, errors::LoadPage, stored_.PositionOf(pageNo, offset));
}

void TKRVDiskPageManager::WritePagePart(int32_t pageNo, size_t offset,
                                        std::span<const std::byte> data) {
  if (offset + data.size() > PageSize())
    throw EKRVException::CreateFmt(errors::PageWriteOffsetInvalid,
                                   "Error - invalid page offset = %d, page size = %d",
                                   offset + data.size(), PageSize());
  file_->WriteBuffer(data, errors::SavePage, stored_.PositionOf(pageNo, offset));
}

bool TKRVDiskPageManager::LockPageByte(int32_t pageNo, size_t offset, size_t count) {
  return file_->LockByte(stored_.PositionOf(pageNo, offset), static_cast<int64_t>(count));
}
bool TKRVDiskPageManager::UnlockPageByte(int32_t pageNo, size_t offset, size_t count) {
  return file_->UnlockByte(stored_.PositionOf(pageNo, offset), static_cast<int64_t>(count));
}
bool TKRVDiskPageManager::IsPageByteLockedElsewhere(int32_t pageNo, size_t offset, size_t count) {
  return file_->IsLockedElsewhere(stored_.PositionOf(pageNo, offset), static_cast<int64_t>(count));
}
std::vector<size_t> TKRVDiskPageManager::FindPageBytesLockedElsewhere(int32_t pageNo, size_t offset,
                                                                      size_t count) {
  const int64_t page = stored_.PositionOf(pageNo);
  std::vector<size_t> bytes;
  for (const auto& [start, end] :
       file_->FindLocksElsewhere(page + static_cast<int64_t>(offset), static_cast<int64_t>(count)))
    for (int64_t byte = start; byte < end; ++byte)
      bytes.push_back(static_cast<size_t>(byte - page));
  return bytes;
}

// Object IDs

int32_t TKRVDiskPageManager::GetNextObjectID(int32_t known) {
  if (lastObjectID_) return ++*lastObjectID_;
  if (!RetryWithSleep(kLongestWait, [&] { return file_->LockByte(nextObjectID_); }))
    throw EKRVException(errors::NextObjectIDLocked,
                        "Cannot get NextObjectID. File area is Locked.");
  struct Unlocker {
    TKRVDiskPageManager& manager;
    ~Unlocker() { manager.file_->UnlockByte(manager.nextObjectID_); }
  } const unlocker{*this};

  std::array<std::byte, 4> bytes;
  file_->ReadBuffer(bytes, errors::LoadNextObjectID, nextObjectID_);
  auto last = Load<uint32_t>(bytes.data());
  if (last <= INT32_MAX) last = std::max(last, static_cast<uint32_t>(known));
  const auto id = static_cast<int32_t>(last + 1);
  if (readOnly_)
    return *(lastObjectID_ = id + static_cast<int32_t>(std::random_device{}() % 10000));
  Store(bytes.data(), id);
  file_->WriteBuffer(bytes, errors::SaveNextObjectID, nextObjectID_);
  return id;
}

}  // namespace krv
