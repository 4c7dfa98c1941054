// Every definition begins with:
//
//   1  n, the size of the name
//   n  the name
//   4  object ID

#include "definition_list.h"

#include "stream.h"

namespace krv {

void TKRVMetaObjectDef::LoadBase(TKRVStream& stream) {
  Name.resize(LoadValue<uint8_t>(stream, 10166));
  LoadDataFromStream(std::as_writable_bytes(std::span(Name)), stream, 10167);
  ObjectID = LoadValue<int32_t>(stream, 10169);
}

void TKRVMetaObjectDef::SaveBase(TKRVStream& stream) const {
  const std::string_view name = std::string_view(Name).substr(0, kMaxNameSize);
  SaveValue(static_cast<uint8_t>(name.size()), stream, 10164);
  SaveDataToStream(std::as_bytes(std::span(name)), stream, 10165);
  SaveValue(ObjectID, stream, 10168);
}

}  // namespace krv
