// The directory has 5 bytes for each file: what it is (1: table list, 2: sessions) and its start
// page in 4 bytes. The sessions file has one byte for each slot; only locks on it mean something.
// The table list has 272 bytes for each table:
//
//     0  256  name: its length, then the characters
//   256    4  table ID
//   260    4  start page of the definitions
//   264    4  start page of the counters
//   268    4  start page of the locks

#include "system_files.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "code_page.h"
#include "database_file.h"
#include "krv_exception.h"
#include "little_endian.h"
#include "names.h"
#include "native_errors.h"
#include "retry.h"

namespace krv {
namespace {

constexpr int32_t kDirectoryPage = 2;
constexpr size_t kDirectoryEntry = 5;
constexpr uint8_t kTableListEntry = 1, kSessionsEntry = 2;

constexpr size_t kTableEntry = 272;

// Finds the start page of a system file: since the database was made, that is the first page of the
// file's type.
int32_t FindFirstPage(TKRVDiskPageManager& manager, PageType type) {
  const int32_t end = manager.GetPageCount();
  std::array<std::byte, PageHeader::kSize> header;
  for (int32_t page = kDirectoryPage + 1; page < end; ++page) {
    manager.ReadPagePart(page, 0, header);
    if (PageHeader::ReadType(header.data()) == type) return page;
  }
  return -1;
}

}  // namespace

TKRVSystemDirectory TKRVSystemDirectory::Load(TKRVDiskPageManager& manager) {
  try {
    return Read(manager);
  } catch (const EKRVException&) {
    if (!manager.IsCopying(kSystemSession)) throw;
  }
  return {.tableList = FindFirstPage(manager, PageType::TableList),
          .sessions = FindFirstPage(manager, PageType::Sessions)};
}

TKRVSystemDirectory TKRVSystemDirectory::Read(TKRVDiskPageManager& manager) {
  TKRVSystemDirectory directory;
  const std::vector<std::byte> content =
      TKRVInternalDBTransactedAccessFile(manager, PageType::SystemDirectory, kDirectoryPage)
          .ReadFile(kSystemSession);
  // An incomplete entry at the end is left out: of 13 bytes, the entries at 0 and 5 are read and
  // the last 3 bytes ignored.
  for (size_t at = 0; at + kDirectoryEntry <= content.size(); at += kDirectoryEntry) {
    const auto page = krv::Load<int32_t>(&content[at + 1]);
    // Once the field has a page other than -1, further entries of the same kind are ignored.
    if (content[at] == std::byte{kTableListEntry} && directory.tableList == -1)
      directory.tableList = page;
    if (content[at] == std::byte{kSessionsEntry} && directory.sessions == -1)
      directory.sessions = page;
  }
  // Catches a missing entry, which leaves -1, as well as a negative page number in the file.
  if (directory.tableList < 0 || directory.sessions < 0)
    throw EKRVException(errors::DatabaseFormatInvalid, "Invalid database format");
  return directory;
}

void TKRVSystemDirectory::CreateFile(TKRVDiskPageManager& manager) {
  TKRVInternalDBTransactedAccessFile file(manager, PageType::SystemDirectory);
  const int32_t page = file.CreateFile(kSystemSession);
  // Read and Save open the directory at this fixed page, so it must be created when exactly this
  // page is the next to be given out.
  if (page != kDirectoryPage)
    throw EKRVException::CreateFmt(
        errors::SystemDirectoryMisplaced,
        "Error Creating SystemDirectory. SystemDirectoryPageNo=%d. Real PageNo=%d.", page,
        kDirectoryPage);
}

void TKRVSystemDirectory::Save(TKRVDiskPageManager& manager) const {
  std::array<std::byte, 2 * kDirectoryEntry> content;
  // Read accepts the entries in either order. With sessions at page 3 and the table list at page
  // 5, the ten bytes are 2, 3, 0, 0, 0, 1, 5, 0, 0, 0.
  Store(&content[0], kSessionsEntry);
  Store(&content[1], sessions);
  Store(&content[kDirectoryEntry], kTableListEntry);
  Store(&content[kDirectoryEntry + 1], tableList);
  TKRVInternalDBTransactedAccessFile(manager, PageType::SystemDirectory, kDirectoryPage)
      .WriteFile(kSystemSession, content);
}

// Sessions

class TKRVActiveSessionsFile::FileLock {
 public:
  // Holds the lock of the whole sessions file for one scope, so that no other process takes or
  // frees a slot between a test of the slots and what follows from it. If the wait fails, the
  // constructor throws and the destructor doesn't run, so a lock that was never taken isn't
  // released.
  FileLock(const TKRVInternalDBDirectAccessFile& file, int32_t errorCode) : file_(file) {
    if (!RetryWithSleep(kLongestWait, [&] { return file.LockFile(); }))
      throw EKRVException(errorCode, "Database is locked");
  }
  ~FileLock() { file_.UnlockFile(); }

 private:
  const TKRVInternalDBDirectAccessFile& file_;
};

// Takes the lowest free slot: with 0 and 2 in use, the next session gets 1. The lock on the slot's
// byte outlives the lock of the file, which ends with this method.
int32_t TKRVActiveSessionsFile::Connect() {
  const FileLock lock(file_, errors::ConnectLockFailed);
  for (int32_t slot = 0; slot < MaxConnections(); ++slot)
    if (file_.LockBytes(slot)) return slot;
  throw EKRVException(errors::TooManyConnections,
                      "Cannot connect session. Maximum connections quantity exceeded or database "
                      "is open in single-user mode");
}

void TKRVActiveSessionsFile::Disconnect(int32_t slot) {
  const FileLock lock(file_, errors::DisconnectLockFailed);
  if (!file_.UnlockBytes(slot))
    throw EKRVException(errors::DisconnectUnknownSession, "Cannot disconnect session");
}

bool TKRVActiveSessionsFile::RunAlone(const std::function<void()>& work) {
  const FileLock lock(file_, errors::SessionCountLockFailed);
  if (file_.AreLockedElsewhere(0, MaxConnections())) return false;
  // Runs under the lock of the file. Sessions that want to connect meanwhile wait up to
  // kLongestWait and then fail with ConnectLockFailed, so long work can turn them away. The lock
  // is released even if the work throws.
  work();
  return true;
}

bool TKRVActiveSessionsFile::LockAllSlots() {
  const FileLock lock(file_, errors::SessionCountLockFailed);
  // These locks stay after the return. Connect then finds no free byte and reports
  // TooManyConnections, whose text therefore mentions single-user mode.
  return !file_.AreLockedElsewhere(0, MaxConnections()) && file_.LockBytes(0, MaxConnections());
}

// Tables

void TKRVTableListFile::Load() {
  // If reading fails below, the next Refresh loads again instead of relying on the old list.
  loadedAt_.reset();
  std::vector<std::byte> content = file_.ReadFile(kSystemSession);
  // Cuts off an incomplete entry at the end: of 600 bytes, 544 stay, which are two entries.
  content.resize(content.size() / kTableEntry * kTableEntry);
  savedSize_ = content.size();
  // With equal bytes, tables_ stays untouched, and so do the locks files that its entries have
  // opened and the pointers to them. A new list starts without opened locks files.
  if (content != content_) {  // mostly others have changed records only
    std::vector<TKRVTableInfo> tables;
    for (size_t at = 0; at < content.size(); at += kTableEntry) {
      // The length byte is at most 255, so even in a damaged file the name ends within its 256
      // bytes.
      const std::byte* entry = &content[at];
      tables.push_back({.name = TextToUtf8({reinterpret_cast<const char*>(entry + 1),
                                            std::to_integer<size_t>(*entry)}),
                        .tableID = krv::Load<int32_t>(entry + 256),
                        .metadataPage = krv::Load<int32_t>(entry + 260),
                        .mostUpdatedPage = krv::Load<int32_t>(entry + 264),
                        .locksPage = krv::Load<int32_t>(entry + 268)});
    }
    tables_ = std::move(tables);
    content_ = std::move(content);
  }
  loadedAt_ = manager_.CommitsOfOthers();
}

// Works with two bytes of the file. A changer that doesn't get the lock at once holds the request
// byte while it waits. Readers that come later see this and don't try the lock, so the changer
// waits only for those that already have it.
bool TKRVTableListFile::Lock(bool toChange) {
  TKRVDatabaseFile& file = manager_.File();
  const int64_t lock = manager_.StartInFile() + DatabaseLayout::kAllTablesLock;
  const int64_t request = manager_.StartInFile() + DatabaseLayout::kAllTablesRequest;
  const auto tryLock = [&] {
    if (toChange ? file.LockByte(lock)
                 : !file.IsLockedElsewhere(request, 1) && file.LockShared(lock, 1))
      return true;
    // Pairs with the Send of the same number in Unlock.
    manager_.ReleaseNotices().Expect(DatabaseLayout::kAllTablesLock);
    return false;
  };
  if (tryLock()) return true;
  // Another waiting changer may have the request byte already. This one then waits without it, and
  // must not release it below.
  const bool isTold = toChange && file.LockByte(request);
  const bool isLocked = RetryWithSleep(kLongestWait, tryLock);
  // Released after a failed wait, too, or readers would stay shut out. After a successful one, the
  // lock itself keeps them away.
  if (isTold) file.UnlockByte(request);
  return isLocked;
}

void TKRVTableListFile::Unlock() {
  manager_.File().UnlockByte(manager_.StartInFile() + DatabaseLayout::kAllTablesLock);
  // Sent after the unlocking, so that whoever gets the notice can find the lock free.
  manager_.ReleaseNotices().Send(DatabaseLayout::kAllTablesLock);
}

void TKRVTableListFile::Refresh() {
  // Own changes are in tables_ and content_ already, so only commits of others make these
  // outdated. Before the first loading, loadedAt_ is empty and differs from any number.
  if (loadedAt_ != manager_.CommitsOfOthers()) Load();
}

size_t TKRVTableListFile::Save() {
  // The bytes before savedSize_ are the same in the file. After a change to entry 5, savedSize_ is
  // at most 5 * 272 = 1360.
  const size_t pages = file_.WriteRest(kSystemSession, content_, savedSize_);
  savedSize_ = content_.size();
  return pages;
}

void TKRVTableListFile::Write(size_t number) {
  const TKRVTableInfo& table = tables_[number];
  // Makes room for an entry that AddTable has appended; for the other callers, the size stays the
  // same.
  content_.resize(tables_.size() * kTableEntry);
  savedSize_ = std::min(savedSize_, number * kTableEntry);
  std::byte* entry = &content_[number * kTableEntry];
  // Otherwise, a shorter new name would leave characters of the old one behind it.
  std::fill_n(entry, kTableEntry, std::byte{0});
  const std::string name = GetStoredName(table.name);
  Store(entry, static_cast<uint8_t>(name.size()));
  // Nothing here limits the length. AddTable and RenameTable call CheckName first, and
  // ExchangeNames uses names that are in the list already.
  std::memcpy(entry + 1, name.data(), name.size());
  Store(entry + 256, table.tableID);
  Store(entry + 260, table.metadataPage);
  Store(entry + 264, table.mostUpdatedPage);
  Store(entry + 268, table.locksPage);
}

const TKRVTableInfo* TKRVTableListFile::FindTable(std::string_view name) const {
  const auto found = std::ranges::find_if(
      tables_, [&](const TKRVTableInfo& table) { return EqualIgnoringCase(table.name, name); });
  return found == tables_.end() ? nullptr : &*found;
}

void TKRVTableListFile::AddTable(const TKRVTableInfo& table) {
  if (FindTable(table.name))
    throw EKRVException::CreateFmt(errors::CreateTableNameTaken,
                                   "Cannot create table. Table '%s' already exists", table.name);
  CheckName(table.name);
  // All checks come before this, so a refused table leaves the list as it was. Appending may move
  // the entries, which invalidates pointers and references from FindTable and GetTableInfo.
  tables_.push_back(table);
  Write(tables_.size() - 1);
}

const TKRVTableInfo& TKRVTableListFile::GetTableInfo(std::string_view name) const {
  const TKRVTableInfo* table = FindTable(name);
  if (!table)
    throw EKRVException::CreateFmt(errors::OpenTableMissing, "Table '%s' not exists.", name);
  return *table;
}

void TKRVTableListFile::DeleteTable(std::string_view name) {
  const TKRVTableInfo* table = FindTable(name);
  if (!table)
    throw EKRVException::CreateFmt(errors::DeletedTableMissing, "Table '%s' not exists.", name);
  // Must be computed before the erasing, after which the pointer no longer refers to this table.
  const auto number = table - tables_.data();
  tables_.erase(tables_.begin() + number);
  const auto entry = content_.begin() + number * static_cast<ptrdiff_t>(kTableEntry);
  content_.erase(entry, entry + kTableEntry);
  // The later entries have moved down by one, so from here on the file differs.
  savedSize_ = std::min(savedSize_, static_cast<size_t>(number) * kTableEntry);
}

void TKRVTableListFile::RenameTable(std::string_view name, std::string_view newName) {
  const TKRVTableInfo* table = FindTable(name);
  if (!table)
    throw EKRVException::CreateFmt(errors::RenamedTableMissing, "Table '%s' not exists.", name);
  // Both are the same table when only the case changes, as from "orders" to "Orders", which is
  // allowed.
  if (const TKRVTableInfo* other = FindTable(newName); other && other != table)
    throw EKRVException::CreateFmt(errors::TableExists, "Table %s already exists", newName);
  CheckName(newName);
  const auto number = static_cast<size_t>(table - tables_.data());
  tables_[number].name = newName;
  Write(number);
}

void TKRVTableListFile::ExchangeNames(std::string_view first, std::string_view second) {
  const auto place = [this](std::string_view name) {
    return static_cast<size_t>(&GetTableInfo(name) - tables_.data());
  };
  // Both are looked up before the swap, so a missing table throws while nothing has changed. IDs
  // and start pages stay with their tables; only the names move.
  const auto a = place(first), b = place(second);
  std::swap(tables_[a].name, tables_[b].name);
  Write(a);
  Write(b);
}

}  // namespace krv
