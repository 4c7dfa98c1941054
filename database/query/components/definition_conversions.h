// Converts definitions of columns and indexes between the forms of applications and of the engine.
#pragma once

#include "adv_index_defs.h"
#include "constraint_definitions.h"
#include "data_definitions.h"
#include "table_structure.h"

namespace krv {

// Converts the fields that a cursor shows.
TFieldDefs EngineFieldDefsToFieldDefs(const TKRVFieldDefs& fields,
                                      const TKRVConstraintDefs& constraints);
// Throws (FieldTypeUnknown) for unknown types.
TKRVAdvFieldDefs FieldDefsToAdvFieldDefs(const TFieldDefs& fields);
TFieldDefs AdvFieldDefsToFieldDefs(const TKRVAdvFieldDefs& fields);

TKRVAdvIndexDefs EngineIndexDefsToAdvIndexDefs(const TKRVIndexDefs& indexes);
TKRVAdvIndexDefs IndexDefsToAdvIndexDefs(const TIndexDefs& indexes);
TIndexDefs AdvIndexDefsToIndexDefs(const TKRVAdvIndexDefs& indexes);

// Throws for an index without a name (IndexDefinitionNameInvalid), without fields
// (IndexDefinitionFieldUnknown), or with a field that isn't among `fields`
// (IndexOptionFieldUnknown); EDatabaseError for a size that is no positive number.
TKRVIndexDef BuildEngineIndexDef(const TKRVAdvIndexDef& index, const TFieldDefs& fields);
// The same, without a look at the fields. Temporary indexes are left out.
TKRVIndexDefs AdvIndexDefsToEngineIndexDefs(const TKRVAdvIndexDefs& indexes);
TKRVTableStructure AdvDefsToStructure(const TKRVAdvFieldDefs& fields,
                                      const TKRVAdvIndexDefs& indexes);

}  // namespace krv
