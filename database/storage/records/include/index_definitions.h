// The indexes of a table. A table of a database file keeps them there, the temporary ones apart, in
// the form that index_definitions.cpp draws.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "definition_list.h"
#include "session_ids.h"

namespace krv {

struct TKRVIndexColumn {
  std::string Name;  // of the field
  bool Descending = false;
  bool CaseInsensitive = false;
  int32_t MaxIndexedSize = 20;  // how many leading bytes of the field a key holds
  // The column has the order that wide text had in older versions (CompareWideTextByNumbers). It still finds equal
  // texts.
  bool HasOlderOrder = false;
  // The column holds amounts that older versions may have stored with rounding errors (amount.h). Records with the
  // same amount lie together, but not in the order of the columns that follow.
  bool MayHaveTraces = false;

  // Whether both have the same field, direction and case. Sizes may differ.
  bool SortsLike(const TKRVIndexColumn& other) const;
};

struct TKRVIndexDef : TKRVMetaObjectDef {
  std::vector<TKRVIndexColumn> Columns;
  bool Unique = false;
  bool Primary = false;
  int32_t RootPageNo = -1;  // of its tree; -1 until it is built

  bool Temporary = false;  // made for one session's sorting; ends with the table's last cursor
  TKRVSessionID SessionID = kNoSession;  // whose temporary index it is
  int32_t ChangeCounter = 0;  // of the records, when a temporary index was last in step with them

  // Whether the session can use the index. Sessions may see different records, and a temporary index holds those of
  // its own session.
  bool IsFor(TKRVSessionID session) const { return !Temporary || SessionID == session; }

  void LoadFromStream(TKRVStream& stream);
  void SaveToStream(TKRVStream& stream) const;
};

class TKRVIndexDefs : public TKRVMetaObjectDefs<TKRVIndexDef> {
 public:
  TKRVIndexDef& AddIndexDef(std::string_view name, std::vector<TKRVIndexColumn> columns);

  // The ID of the first index that sorts by these columns and maybe by more after them. Temporary
  // indexes of other sessions don't count; MaxIndexedSize doesn't matter.
  std::optional<int32_t> FindMatchingIndex(std::span<const TKRVIndexColumn> columns,
                                           TKRVSessionID session) const;
  // Whether a unique index has the field among its columns.
  bool HasUniqueWith(std::string_view field) const;

  void LoadFromStream(TKRVStream& stream);
  void SaveToStream(TKRVStream& stream) const;
};

}  // namespace krv
