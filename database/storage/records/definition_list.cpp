// Every definition begins with:
//
//   1  n, the size of the name
//   n  the name
//   4  object ID

#include "definition_list.h"

#include "krv_exception.h"
#include "names.h"
#include "native_errors.h"
#include "stream.h"

namespace krv {

void TKRVMetaObjectDef::LoadBase(TKRVStream& stream) {
  std::string name(LoadValue<uint8_t>(stream, errors::LoadNameSize), '\0');
  LoadDataFromStream(std::as_writable_bytes(std::span(name)), stream, errors::LoadName);
  Name = TextToUtf8(name);
  ObjectID = LoadValue<int32_t>(stream, errors::LoadObjectID);
}

// Only a constraint's name can be too long, which is made from those of its table and columns, and
// which nothing looks for.
void TKRVMetaObjectDef::SaveBase(TKRVStream& stream) const {
  const std::string name = GetStoredName(Name).substr(0, kMaxNameSize);
  SaveValue(static_cast<uint8_t>(name.size()), stream, errors::SaveNameSize);
  SaveDataToStream(std::as_bytes(std::span(name)), stream, errors::SaveName);
  SaveValue(ObjectID, stream, errors::SaveObjectID);
}

void FailNameTaken(std::string_view kind, std::string_view name) {
  throw EKRVException::CreateFmt(errors::NameTaken, "Duplicate %s name %s", kind, name);
}

}  // namespace krv
