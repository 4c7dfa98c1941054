/*
 * Keeps a table's index definitions together with the B-trees opened for them, and passes record
 * changes on to the trees. A definition and its tree are linked only by the object ID: GetIndex
 * opens a tree on first use and finds it again by that ID. Building an index writes the root page
 * and the records' change counter into the definition, and the counter later shows whether a
 * temporary index still matches the records. Changes to the list of definitions or to its column
 * names also raise defsVersion_.
 */
#include "index_manager.h"

#include <algorithm>

#include "btree_record_index.h"
#include "index_filler.h"
#include "native_errors.h"
#include "table_data.h"
#include "unique_name.h"

namespace krv {

TKRVBaseIndexManager::TKRVBaseIndexManager(TKRVTableData& table, TKRVPageManager& pages,
                                           TKRVPageManager& temporaryPages)
    : table_(table), pages_(pages), temporaryPages_(temporaryPages) {}

TKRVBaseIndexManager::~TKRVBaseIndexManager() = default;

void TKRVBaseIndexManager::SetDefs(const TKRVIndexDefs& defs) {
  table_.StartEpoch();
  // All trees are closed, since they were opened from definitions that are about to be replaced.
  // GetIndex opens new ones on demand.
  open_.clear();
  Defs = defs;
  ++defsVersion_;
}

void TKRVBaseIndexManager::RestoreDefs(const TKRVIndexDefs& defs) {
  // Unlike SetDefs, this keeps trees open whose ID is in the restored list. With trees 5 and 6
  // open and only 5 in `defs`, just 6 is closed.
  std::erase_if(open_, [&](const auto& index) { return !defs.FindByObjectID(index->ID); });
  Defs = defs;
  ++defsVersion_;
}

// The returned reference stays valid while further trees are opened, because open_ holds pointers
// and only these move when it grows. It ends when SetDefs, RestoreDefs or Forget removes the tree.
// An ID with neither a tree nor a definition throws.
TKRVBTreeRecordIndex& TKRVBaseIndexManager::GetIndex(int32_t id) {
  const auto found = std::ranges::find(open_, id, &TKRVBTreeRecordIndex::ID);
  if (found != open_.end()) return **found;
  const TKRVIndexDef* def = Defs.FindByObjectID(id);
  if (!def) throw EKRVException(errors::IndexMissing, "Index not found");
  open_.push_back(std::make_unique<TKRVBTreeRecordIndex>(*def, table_.Fields.Defs, *table_.Records,
                                                         PagesOf(*def)));
  return *open_.back();
}

// The definition gets its new root page and counter only after Create has succeeded. After a
// failure it still has the old values, on which RebuildStaleTemporaryIndexes relies.
void TKRVBaseIndexManager::BuildIndex(TKRVSessionID session, TKRVIndexDef& def) {
  // This comes before GetIndex, which makes a tree that isn't open yet from this very definition.
  for (TKRVIndexColumn& column : def.Columns) column.HasOlderOrder = column.MayHaveTraces = false;
  TKRVBTreeRecordIndex& index = GetIndex(def.ObjectID);
  if (!index.Create(session)) TKRVBaseConstraintManager::RefuseDuplicate(def.Primary, def.Name);
  def.RootPageNo = index.Tree.RootPageNo;
  def.ChangeCounter = table_.Records->ChangeCounter;
}

void TKRVBaseIndexManager::Fill(TKRVSessionID session, const std::function<void()>& onFilled) {
  // From here on InsertRecordKeys adds keys again, even if the filling below throws.
  arePostponed_ = false;
  std::vector<TKRVBTreeRecordIndex*> indexes;
  for (const TKRVIndexDef& def : Defs) indexes.push_back(&GetIndex(def.ObjectID));
  // The result is the index that refused a duplicate key, or null if all were filled. Its ID leads
  // back to the definition, which has the name for the error.
  if (const auto* const refused = FillIndexes(indexes, *table_.Records, session, onFilled)) {
    const TKRVIndexDef* const def = Defs.FindByObjectID(refused->ID);
    TKRVBaseConstraintManager::RefuseDuplicate(def->Primary, def->Name);
  }
}

int32_t TKRVBaseIndexManager::AddIndex(TKRVSessionID session, const TKRVIndexDef& def) {
  ++defsVersion_;
  TKRVIndexDef& added = Defs.Add(def);
  added.ObjectID = table_.Database.GetNextObjectID();
  added.RootPageNo = -1;
  added.SessionID = session;
  const int32_t id = added.ObjectID;
  try {
    BuildIndex(session, added);
  } catch (...) {
    // A failed build, for instance because of duplicate keys, must not leave a definition without
    // a usable tree in the list.
    Forget(id);
    throw;
  }
  return id;
}

void TKRVBaseIndexManager::BuildAllIndexes(TKRVSessionID session) {
  for (TKRVIndexDef& def : Defs) BuildIndex(session, def);
}

// Returns the ID of an index that already suits the columns and the session, and builds one only
// if there is none.
int32_t TKRVBaseIndexManager::FindOrCreateTemporaryIndex(TKRVSessionID session,
                                                         std::span<const TKRVIndexColumn> columns) {
  if (const auto found = Defs.FindMatchingIndex(columns, session)) return *found;
  TKRVIndexDef def;
  do def.Name = MakeUniqueName("TEMPORARY_INDEX_");
  while (Defs.FindByName(def.Name));
  def.Columns.assign(columns.begin(), columns.end());
  // Dropping, marking as stale and rebuilding all select their indexes by this flag.
  def.Temporary = true;
  return AddIndex(session, def);
}

void TKRVBaseIndexManager::RebuildStaleTemporaryIndexes(TKRVSessionID session) {
  for (TKRVIndexDef& def : Defs) {
    // An index built at counter 12 is rebuilt once the records are at 15, unless MarkCurrent has
    // moved its counter along. Indexes of other sessions are left to these.
    if (!def.Temporary || !def.IsFor(session) || def.ChangeCounter == table_.Records->ChangeCounter)
      continue;
    TKRVBTree& tree = GetIndex(def.ObjectID).Tree;
    // Keep is reached only when both the drop and the new build have succeeded. An exception ends
    // the savepoint without it.
    PageSavepoint pages(temporaryPages_, session);
    try {
      tree.Drop(session);
      BuildIndex(session, def);
    } catch (...) {
      // The definition still has the old root, because BuildIndex replaces it only at the end. The
      // open tree has to agree with it again.
      tree.RootPageNo = def.RootPageNo;
      throw;
    }
    pages.Keep();
    temporaryPages_.ApplyChanges(session);
  }
}

void TKRVBaseIndexManager::MarkTemporaryStale(TKRVSessionID session) {
  for (TKRVIndexDef& def : Defs)
    if (def.Temporary && def.IsFor(session)) def.ChangeCounter = -1;
}

// Removes the open tree object and the definition but doesn't touch the tree's pages. DropIndex
// frees these beforehand.
void TKRVBaseIndexManager::Forget(int32_t id) {
  table_.StartEpoch();
  ++defsVersion_;
  std::erase_if(open_, [&](const auto& index) { return index->ID == id; });
  Defs.Delete(Defs.IndexOfObjectID(id));
}

void TKRVBaseIndexManager::DropIndex(TKRVSessionID session, int32_t id) {
  // The tree goes first: GetIndex may have to open it from the definition, which Forget deletes.
  GetIndex(id).Tree.Drop(session);
  Forget(id);
}

// Each DropIndex removes one definition, so the first one is always the next to drop.
void TKRVBaseIndexManager::DropAllIndexes(TKRVSessionID session) {
  while (!Defs.IsEmpty()) DropIndex(session, Defs[0].ObjectID);
}

void TKRVBaseIndexManager::DropTemporaryIndexes(TKRVSessionID session) {
  // Counting down keeps the remaining positions right while entries are deleted. With temporary
  // indexes at 1 and 2, deleting 2 doesn't move 1.
  for (size_t i = Defs.GetCount(); i-- > 0;)
    if (Defs[i].Temporary) DropIndex(session, Defs[i].ObjectID);
}

void TKRVBaseIndexManager::EmptyAllIndexes(TKRVSessionID session) {
  for (const TKRVIndexDef& def : Defs)
    if (def.IsFor(session)) GetIndex(def.ObjectID).Tree.Empty(session);
}

void TKRVBaseIndexManager::RenameField(std::string_view oldName, std::string_view newName) {
  ++defsVersion_;
  for (TKRVIndexDef& def : Defs)
    for (TKRVIndexColumn& column : def.Columns)
      if (EqualIgnoringCase(column.Name, oldName)) column.Name = newName;
}

void TKRVBaseIndexManager::InsertRecordKeys(TKRVSessionID session, const std::byte* record,
                                            TKRVRecordID id) {
  // Fill makes the keys of these records later, in one go.
  if (arePostponed_) return;
  for (const TKRVIndexDef& def : Defs)
    if (def.IsFor(session)) GetIndex(def.ObjectID).InsertKey(session, record, id);
}

void TKRVBaseIndexManager::UpdateRecordKeys(TKRVSessionID session, const std::byte* oldRecord,
                                            const std::byte* newRecord, TKRVRecordID id) {
  for (const TKRVIndexDef& def : Defs)
    if (def.IsFor(session)) GetIndex(def.ObjectID).UpdateKey(session, oldRecord, newRecord, id);
}

void TKRVBaseIndexManager::DeleteRecordKeys(TKRVSessionID session, const std::byte* record,
                                            TKRVRecordID id) {
  for (const TKRVIndexDef& def : Defs)
    if (def.IsFor(session)) GetIndex(def.ObjectID).DeleteKey(session, record, id);
}

// To be called when the trees have followed the records' changes, so that temporary indexes aren't
// rebuilt for nothing.
void TKRVBaseIndexManager::MarkCurrent(TKRVSessionID session) {
  for (TKRVIndexDef& def : Defs)
    if (def.IsFor(session)) def.ChangeCounter = table_.Records->ChangeCounter;
}

}  // namespace krv
