// The internal files that a whole database has: a directory of them, the session slots and the list
// of tables. system_files.cpp draws them.
//
// Changes by these classes belong to the system session; their callers commit them.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "internal_file.h"

namespace krv {

// Names the start pages of the other two. It starts at page 2 of every database.
struct TKRVSystemDirectory {
  int32_t tableList = -1;
  int32_t sessions = -1;

  static void CreateFile(TKRVDiskPageManager& manager);  // SystemDirectoryMisplaced on another page
  // Throws (DatabaseFormatInvalid) when a file is missing. For a repair, it looks for the files if
  // the directory is damaged.
  static TKRVSystemDirectory Load(TKRVDiskPageManager& manager);
  void Save(TKRVDiskPageManager& manager) const;

 private:
  static TKRVSystemDirectory Read(TKRVDiskPageManager& manager);
};

// Gives sessions of all processes IDs of their own. A slot is taken as long as its byte is locked,
// so the end of a process frees its sessions.
class TKRVActiveSessionsFile {
 public:
  explicit TKRVActiveSessionsFile(TKRVDiskPageManager& manager)
      : file_(manager, PageType::Sessions) {}

  int32_t CreateFile(int32_t maxConnections) { return file_.CreateFile(maxConnections); }
  void OpenFile(int32_t startPage) { file_.OpenFile(startPage); }
  int32_t MaxConnections() const { return file_.GetSize(); }

  int32_t Connect();  // TooManyConnections when no slot is free
  void Disconnect(int32_t slot);

  // Runs `work` when no session is connected, and lets none connect meanwhile. False when one is.
  bool RunAlone(const std::function<void()>& work);

  // For single-user mode: no other session can connect until the file is closed. False when one is
  // connected.
  bool LockAllSlots();

 private:
  class FileLock;
  TKRVInternalDBDirectAccessFile file_;
};

class TKRVTableLocksFile;

struct TKRVTableInfo {
  std::string name;
  int32_t tableID = -1;
  int32_t metadataPage = -1;  // start pages of the table's own files
  int32_t mostUpdatedPage = -1;
  int32_t locksPage = -1;  // also names the table among locks

  // The locks file, opened when a cursor first needs it. Its pages stay the same as long as the
  // table exists.
  mutable std::shared_ptr<const TKRVTableLocksFile> locks = nullptr;
};

// The list of tables. Other processes change it, too: call Refresh() first, under the lock of the
// list (TablesLock).
class TKRVTableListFile {
 public:
  TKRVTableListFile(TKRVDiskPageManager& manager, int32_t startPage = -1)
      : manager_(manager), file_(manager, PageType::TableList, startPage) {}

  int32_t CreateFile() { return file_.CreateFile(kSystemSession); }

  // Processes that read the list or open tables share its lock. One that changes the list takes it exclusively, and goes
  // before newcomers. False when the wait took too long.
  bool Lock(bool toChange);
  void Unlock();

  void Load();
  void Refresh();  // loads it, unless nobody else has committed since the last time
  size_t Save();   // returns how many pages change

  const std::vector<TKRVTableInfo>& Tables() const { return tables_; }
  const TKRVTableInfo* FindTable(std::string_view name) const;  // null when there is none

  void AddTable(const TKRVTableInfo& table);  // CreateTableNameTaken, TextTooLong
  const TKRVTableInfo& GetTableInfo(std::string_view name) const;  // OpenTableMissing
  void DeleteTable(std::string_view name);                         // DeletedTableMissing
  void RenameTable(std::string_view name,
                   std::string_view newName);  // RenamedTableMissing, TableExists, TextTooLong
  void ExchangeNames(std::string_view first, std::string_view second);

 private:
  void Write(size_t table);

  TKRVDiskPageManager& manager_;
  TKRVInternalDBTransactedAccessFile file_;
  std::vector<TKRVTableInfo> tables_;
  std::vector<std::byte> content_;    // the same as it is stored
  size_t savedSize_ = 0;              // bytes of that which the file has
  std::optional<uint32_t> loadedAt_;  // by the commits of others
};

}  // namespace krv
