// The indexes of one table, kept in step with its records.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "index_definitions.h"
#include "page_manager.h"
#include "record_buffer.h"

namespace krv {

class TKRVBTreeRecordIndex;
class TKRVTableData;

class TKRVBaseIndexManager {
 public:
  // Temporary indexes have their pages in `temporaryPages`, which may be the same manager.
  TKRVBaseIndexManager(TKRVTableData& table, TKRVPageManager& pages,
                       TKRVPageManager& temporaryPages);
  ~TKRVBaseIndexManager();

  TKRVIndexDefs Defs;
  int32_t DefsVersion() const { return defsVersion_; }  // another one when indexes came or went
  void SetDefs(const TKRVIndexDefs& defs);              // others than before: no open index stays
  // Restores the definitions after a failed change. Readers of an index that it didn't touch can go on.
  void RestoreDefs(const TKRVIndexDefs& defs);

  TKRVBTreeRecordIndex& GetIndex(int32_t id);  // IndexMissing when there is none
  TKRVPageManager& TemporaryPages() { return temporaryPages_; }

  // Build trees over the records there are. AddIndex gives the index its ID and returns it.
  int32_t AddIndex(TKRVSessionID session, const TKRVIndexDef& def);
  void BuildAllIndexes(TKRVSessionID session);
  int32_t FindOrCreateTemporaryIndex(TKRVSessionID session,
                                     std::span<const TKRVIndexColumn> columns);

  // Between Postpone and Fill, new records get no keys. Fill makes all of them, which is much quicker where the order
  // of an index isn't that of the records. For a table that is being filled, and that nobody else has open.
  void Postpone() { arePostponed_ = true; }
  void Fill(TKRVSessionID session, const std::function<void()>& onFilled);
  bool ArePostponed() const { return arePostponed_; }

  // Temporary indexes follow the changes of their own session; those of others make them stale, and
  // so does a rollback.
  void RebuildStaleTemporaryIndexes(TKRVSessionID session);
  void MarkTemporaryStale(TKRVSessionID session);

  void DropIndex(TKRVSessionID session, int32_t id);
  void DropAllIndexes(TKRVSessionID session);
  void DropTemporaryIndexes(TKRVSessionID session);
  void EmptyAllIndexes(TKRVSessionID session);
  void RenameField(std::string_view oldName, std::string_view newName);

  // Change the keys in all indexes of the table and of the session. The order matters, since trees look at stored
  // records: a record is stored before its keys, and moved or deleted after them.
  void InsertRecordKeys(TKRVSessionID session, const std::byte* record, TKRVRecordID id);
  void UpdateRecordKeys(TKRVSessionID session, const std::byte* oldRecord,
                        const std::byte* newRecord, TKRVRecordID id);
  void DeleteRecordKeys(TKRVSessionID session, const std::byte* record, TKRVRecordID id);

  // Call this after the record manager has counted a change, when the keys are up to date.
  void MarkCurrent(TKRVSessionID session);

 private:
  void BuildIndex(TKRVSessionID session, TKRVIndexDef& def);
  void Forget(int32_t id);
  TKRVPageManager& PagesOf(const TKRVIndexDef& def) {
    return def.Temporary ? temporaryPages_ : pages_;
  }

  TKRVTableData& table_;
  TKRVPageManager& pages_;
  TKRVPageManager& temporaryPages_;
  std::vector<std::unique_ptr<TKRVBTreeRecordIndex>> open_;
  int32_t defsVersion_ = 0;
  bool arePostponed_ = false;
};

}  // namespace krv
