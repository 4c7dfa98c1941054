// A list is its count (4 bytes), and for each constraint a type byte and the definition. After name
// and ID it has three references: the first is always empty, the second names the table, the third
// is Target. In NotNull and Check they take
//
//   4  three object IDs, 4 bytes each
//      three names: 1 byte n + 1, 1 byte n, n bytes
//      of Check only: minimum and maximum, as TKRVVariant stores them
//
// and in PrimaryKey and Unique
//
//   4  three object IDs
//      three names: 4 bytes n + 1, 1 byte n, n bytes
//   4  number of columns
//      for each: 4 bytes object ID, and a name like those above

#include "constraint_definitions.h"

#include <array>

#include "names.h"
#include "native_errors.h"
#include "stream.h"

namespace krv {
namespace {

// The raise codes of one kind's elements: three IDs, and for each of the three names its size and
// its bytes.
struct Codes {
  // The index in all three arrays is the order in the stream: 0 for the empty reference, 1 for the
  // table, 2 for Target.
  std::array<int32_t, 3> ids;
  std::array<int32_t, 3> sizes;
  std::array<int32_t, 3> names;
};
constexpr Codes kLoadNotNull = {
    {errors::LoadNotNullFieldID, errors::LoadNotNullTableID, errors::LoadNotNullTargetID},
    {errors::LoadNotNullFieldNameSize, errors::LoadNotNullTableNameSize,
     errors::LoadNotNullTargetNameSize},
    {errors::LoadNotNullFieldName, errors::LoadNotNullTableName, errors::LoadNotNullTargetName}};
constexpr Codes kSaveNotNull = {
    {errors::SaveNotNullFieldID, errors::SaveNotNullTableID, errors::SaveNotNullTargetID},
    {errors::SaveNotNullFieldNameSize, errors::SaveNotNullTableNameSize,
     errors::SaveNotNullTargetNameSize},
    {errors::SaveNotNullFieldName, errors::SaveNotNullTableName, errors::SaveNotNullTargetName}};
constexpr Codes kLoadCheck = {
    {errors::LoadCheckFieldID, errors::LoadCheckTableID, errors::LoadCheckTargetID},
    {errors::LoadCheckFieldNameSize, errors::LoadCheckTableNameSize,
     errors::LoadCheckTargetNameSize},
    {errors::LoadCheckFieldName, errors::LoadCheckTableName, errors::LoadCheckTargetName}};
constexpr Codes kSaveCheck = {
    {errors::SaveCheckFieldID, errors::SaveCheckTableID, errors::SaveCheckTargetID},
    {errors::SaveCheckFieldNameSize, errors::SaveCheckTableNameSize,
     errors::SaveCheckTargetNameSize},
    {errors::SaveCheckFieldName, errors::SaveCheckTableName, errors::SaveCheckTargetName}};
constexpr Codes kLoadKey = {
    {errors::LoadKeyFieldID, errors::LoadKeyTableID, errors::LoadKeyTargetID},
    {errors::LoadKeyFieldNameSize, errors::LoadKeyTableNameSize, errors::KeyNameSize},
    {errors::LoadKeyFieldName, errors::LoadKeyTableName, errors::KeyName}};
constexpr Codes kSaveKey = {
    {errors::SaveKeyFieldID, errors::SaveKeyTableID, errors::SaveKeyTargetID},
    {errors::SaveKeyFieldNameSize, errors::LoadKeyTargetID, errors::SaveKeyTargetNameSize},
    {errors::ConstraintTypeUnknown, errors::SaveKeyTargetID, errors::SaveKeyTargetName}};

// PrimaryKey and Unique share their codes, and so would a type that is not named here.
const Codes& CodesOf(TKRVConstraintType type, bool load) {
  if (type == TKRVConstraintType::NotNull) return load ? kLoadNotNull : kSaveNotNull;
  if (type == TKRVConstraintType::Check) return load ? kLoadCheck : kSaveCheck;
  return load ? kLoadKey : kSaveKey;
}

// `Size` is the type of the size in front. A byte can't say that 255 characters follow.
template <class Size>
constexpr size_t kMaxName = sizeof(Size) == 1 ? 254 : 255;

// The size in front includes the length byte: "AB" is stored as 3, 2, 'A', 'B'. The buffer takes
// the length byte and 255 more, so a size outside 1 to 256 is refused before any of the name is
// read. A negative 32-bit size fails the first comparison, before the cast could make it large.
// All bytes that the size announces are consumed, even if the length byte claims fewer, so the
// stream then stands at the next element.
template <class Size>
std::string LoadName(TKRVStream& stream, int32_t sizeCode, int32_t code) {
  std::array<std::byte, 256> image{};
  const auto size = LoadValue<Size>(stream, sizeCode);
  if (size < 1 || static_cast<size_t>(size) > image.size())
    throw EKRVException(sizeCode, "Invalid constraint name");
  LoadDataFromStream(std::span(image).first(size), stream, code);
  const auto length = std::to_integer<size_t>(image[0]);
  // The length has to leave room for its own byte: with a size of 3, at most 2 is valid.
  if (length >= static_cast<size_t>(size)) throw EKRVException(code, "Invalid constraint name");
  return TextToUtf8({reinterpret_cast<const char*>(&image[1]), length});
}

// A name that is too long is cut without an error. The cut follows GetStoredName, so it counts the
// bytes that go into the stream. With a 4-byte size, 255 bytes give a size of 256, the largest
// that LoadName accepts.
template <class Size>
void SaveName(std::string_view givenName, TKRVStream& stream, int32_t sizeCode, int32_t code) {
  const std::string name = GetStoredName(givenName).substr(0, kMaxName<Size>);
  SaveValue(static_cast<Size>(name.size() + 1), stream, sizeCode);
  SaveValue(static_cast<uint8_t>(name.size()), stream, code);
  SaveDataToStream(std::as_bytes(std::span(name)), stream, code);
}

}  // namespace

// Type must be set before the call: it decides the raise codes, the width of the name sizes and
// which parts follow.
void TKRVConstraintDef::LoadFromStream(TKRVStream& stream) {
  LoadBase(stream);
  const Codes& codes = CodesOf(Type, true);
  // Both IDs are read only to move the stream on. They are not kept, and SaveToStream writes 0 for
  // them.
  LoadValue<int32_t>(stream, codes.ids[0]);
  LoadValue<int32_t>(stream, codes.ids[1]);
  Target.ObjectID = LoadValue<int32_t>(stream, codes.ids[2]);
  const auto loadName = [&](int i) {
    return IsKey() ? LoadName<int32_t>(stream, codes.sizes[i], codes.names[i])
                   : LoadName<uint8_t>(stream, codes.sizes[i], codes.names[i]);
  };
  // Dropped as well, but it must be read to reach the table's name.
  loadName(0);
  TableName = loadName(1);
  Target.Name = loadName(2);
  if (Type == TKRVConstraintType::Check) {
    MinValue.LoadFromStream(stream);
    MaxValue.LoadFromStream(stream);
  }
  if (!IsKey()) return;
  // Loading into a used definition replaces its columns instead of adding to them.
  Columns.clear();
  for (int32_t left = LoadValue<int32_t>(stream, errors::LoadKeyColumnCount); left > 0; --left) {
    // The ID comes first in the stream but second in Reference. It has to be read before the
    // braces, which evaluate their elements from left to right.
    const auto id = LoadValue<int32_t>(stream, errors::LoadKeyColumnID);
    Columns.push_back(
        {LoadName<int32_t>(stream, errors::LoadKeyColumnNameSize, errors::LoadKeyColumnName), id});
  }
}

// Elements, order and widths must match LoadFromStream, because nothing in the stream marks where
// one element ends.
void TKRVConstraintDef::SaveToStream(TKRVStream& stream) const {
  SaveBase(stream);
  const Codes& codes = CodesOf(Type, false);
  SaveValue(int32_t{0}, stream, codes.ids[0]);
  SaveValue(int32_t{0}, stream, codes.ids[1]);
  SaveValue(Target.ObjectID, stream, codes.ids[2]);
  const std::string_view names[] = {"", TableName, Target.Name};
  for (int i = 0; i < 3; ++i) {
    if (IsKey())
      SaveName<int32_t>(names[i], stream, codes.sizes[i], codes.names[i]);
    else
      SaveName<uint8_t>(names[i], stream, codes.sizes[i], codes.names[i]);
  }
  if (Type == TKRVConstraintType::Check) {
    MinValue.SaveToStream(stream);
    MaxValue.SaveToStream(stream);
  }
  if (!IsKey()) return;
  SaveValue(static_cast<int32_t>(Columns.size()), stream, errors::SaveKeyColumnCount);
  for (const Reference& column : Columns) {
    SaveValue(column.ObjectID, stream, errors::SaveKeyColumnID);
    SaveName<int32_t>(column.Name, stream, errors::KeyNameSize, errors::KeyName);
  }
}

// What the target is depends on the type: a field for NotNull and Check, an index for keys.
TKRVConstraintDef& TKRVConstraintDefs::Add(TKRVConstraintType type, std::string_view target) {
  TKRVConstraintDef& def = TKRVMetaObjectDefs::Add();
  def.Type = type;
  def.Target.Name = target;
  return def;
}

TKRVConstraintDef& TKRVConstraintDefs::AddNotNull(std::string_view field) {
  return Add(TKRVConstraintType::NotNull, field);
}
TKRVConstraintDef& TKRVConstraintDefs::AddCheck(std::string_view field, TKRVVariant min,
                                                TKRVVariant max) {
  TKRVConstraintDef& def = Add(TKRVConstraintType::Check, field);
  def.MinValue = std::move(min);
  def.MaxValue = std::move(max);
  return def;
}
TKRVConstraintDef& TKRVConstraintDefs::AddPrimary(std::string_view index) {
  return Add(TKRVConstraintType::PrimaryKey, index);
}
TKRVConstraintDef& TKRVConstraintDefs::AddUnique(std::string_view index) {
  return Add(TKRVConstraintType::Unique, index);
}

// Replaces the whole list. Each definition is added before it is read, so if the stream fails
// midway, the finished ones and the unfinished one stay in the list.
void TKRVConstraintDefs::LoadFromStream(TKRVStream& stream) {
  Clear();
  for (int32_t left = LoadValue<int32_t>(stream, errors::LoadConstraintCount); left > 0; --left) {
    const auto type = LoadValue<uint8_t>(stream, errors::LoadConstraintType);
    // Lets 0, 2, 3 and 4 through. The check precedes the cast, so no other number becomes a
    // TKRVConstraintType.
    if (type > 4 || type == 1)
      throw EKRVException::CreateFmt(errors::ConstraintTypeUnknown, "Unknown Constraint Type: '%d'",
                                     type);
    // The empty target is only a start value; loading overwrites it. Add also sets Type, which the
    // loading depends on.
    Add(static_cast<TKRVConstraintType>(type), "").LoadFromStream(stream);
  }
}

void TKRVConstraintDefs::SaveToStream(TKRVStream& stream) const {
  SaveValue(static_cast<int32_t>(GetCount()), stream, errors::SaveConstraintCount);
  for (const TKRVConstraintDef& def : items_) {
    // The enum is written as it is, so it must stay as wide as the one byte that LoadFromStream
    // reads.
    SaveValue(def.Type, stream, errors::SaveConstraintType);
    def.SaveToStream(stream);
  }
}

// NotNull on field Amount of table Orders gives $C_NotNull$Orders$Amount. Any other type gets the
// Check prefix; keys are named in CreateConstraintFromIndexDef.
std::string MakeConstraintName(const TKRVConstraintDef& constraint, std::string_view table) {
  const bool isNotNull = constraint.Type == TKRVConstraintType::NotNull;
  return (isNotNull ? "$C_NotNull$" : "$C_Check$") + std::string(table) + '$' +
         constraint.Target.Name;
}

// For an index that is neither primary nor unique, nothing is added and the result is null. One
// that is both becomes a primary key only. The result points to the entry in constraints, which
// owns it.
TKRVConstraintDef* CreateConstraintFromIndexDef(const TKRVIndexDef& index,
                                                TKRVConstraintDefs& constraints) {
  if (!index.Primary && !index.Unique) return nullptr;
  TKRVConstraintDef& def =
      index.Primary ? constraints.AddPrimary(index.Name) : constraints.AddUnique(index.Name);
  def.Target.ObjectID = index.ObjectID;
  // A primary index on columns A and B ends up as C_PK$A$B.
  def.Name = index.Primary ? "C_PK" : "C_Unique";
  for (const TKRVIndexColumn& column : index.Columns) {
    def.Name += '$' + column.Name;
    // Columns are referred to by name here; their object ID stays 0.
    def.Columns.push_back({column.Name, 0});
  }
  return &def;
}

}  // namespace krv
