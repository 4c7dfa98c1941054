#include "table_definitions.h"

#include <algorithm>

#include "krv_exception.h"
#include "stream.h"

namespace krv {

TTableDefinitions::TTableDefinitions(std::vector<std::byte> content) {
  TKRVMemoryStream stream(std::move(content));
  Fields.LoadFromStream(stream);
  Indexes.LoadFromStream(stream);
  Constraints.LoadFromStream(stream);
  if (Fields.IsEmpty())
    throw EKRVException(errors::DiskTableWithoutFields,
                        "Error creating table - no fields were specified");
  RecordsRoot = LoadValue<int32_t>(stream, errors::LoadTableRoots);
  BlobsRoot = LoadValue<int32_t>(stream, errors::LoadTableRoots);
}

const TTableDefinitions& TKnownTableDefinitions::Parse(TStoredContent file) {
  constexpr size_t kMost = 16;
  const auto found = std::ranges::find(known_, file, &TKnown::File);
  if (found != known_.end()) return found->Definitions;
  TTableDefinitions definitions(TStoredContent(file).Unpack());
  if (known_.size() == kMost) known_.pop_front();
  return known_.emplace_back(TKnown{std::move(file), std::move(definitions)}).Definitions;
}

}  // namespace krv
