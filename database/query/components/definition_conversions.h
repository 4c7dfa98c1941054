// Between the columns and indexes that an application describes and those of the engine.
#pragma once

#include "constraint_definitions.h"
#include "data_definitions.h"
#include "table_structure.h"

namespace krv {

// The fields that a cursor shows.
TFieldDefs EngineFieldDefsToFieldDefs(const TKRVFieldDefs& fields,
                                      const TKRVConstraintDefs& constraints);
TKRVAdvFieldDefs FieldDefsToAdvFieldDefs(const TFieldDefs& fields);  // 30289 for unknown types
TFieldDefs AdvFieldDefsToFieldDefs(const TKRVAdvFieldDefs& fields);

TIndexDefs EngineIndexDefsToIndexDefs(const TKRVIndexDefs& indexes);
// Throws for an index without a name (20048), without fields (20049), or with a field that isn't
// among `fields` (20050).
TKRVIndexDef BuildEngineIndexDef(const TIndexDef& index, const TFieldDefs& fields);

}  // namespace krv
