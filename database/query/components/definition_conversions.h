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
// 20048 without a name, 20049 without fields, 20050 for a field that isn't among `fields`.
TKRVIndexDef BuildEngineIndexDef(const TIndexDef& index, const TFieldDefs& fields);

}  // namespace krv
