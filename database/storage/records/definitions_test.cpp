// The bytes in which database files keep definitions: other programs read them.

#include <gtest/gtest.h>

#include "constraint_definitions.h"
#include "field_definitions.h"
#include "index_definitions.h"
#include "stream.h"

namespace krv {
namespace {

// Takes any list with SaveToStream. Bytes come out in stream order, so a 4-byte 2 reads
// "02000000": the low byte comes first.
std::string HexOf(const auto& definitions) {
  TKRVMemoryStream stream;
  definitions.SaveToStream(stream);
  std::string hex;
  for (const std::byte byte : stream.Memory()) {
    constexpr char kDigits[] = "0123456789ABCDEF";
    // The high half goes first, so the byte 0x4A becomes "4A".
    hex += kDigits[std::to_integer<int>(byte >> 4)];
    hex += kDigits[std::to_integer<int>(byte & std::byte{15})];
  }
  return hex;
}

// Read back and written again, nothing may change.
template <class Defs>
Defs Reload(const Defs& definitions) {
  TKRVMemoryStream stream;
  definitions.SaveToStream(stream);
  // Saving leaves the position behind the last byte, and loading starts at the position.
  stream.SetPosition(0);
  Defs loaded;
  loaded.LoadFromStream(stream);
  // A load that stops short of the end has missed something that was saved, even if the
  // definitions look right.
  EXPECT_EQ(stream.GetPosition(), stream.GetSize());
  // Compares the stored forms, so what SaveToStream leaves out, such as offsets or temporary
  // indexes, may differ.
  EXPECT_EQ(HexOf(loaded), HexOf(definitions));
  return loaded;
}

// The autoincrement part of a field with default settings: increment 1, initial value 0, minimum
// 0, the largest int64_t as maximum, and 00 for not cycled.
const std::string kAutoinc =
    "0100000000000000"
    "0000000000000000"
    "0000000000000000"
    "FFFFFFFFFFFFFF7F"
    "00";

TEST(FieldDefs, AreStoredFieldByField) {
  TKRVFieldDefs fields;
  fields.AddFieldDef("ID", AdvancedType::AutoInc).ObjectID = 5;
  // The reference is taken after the last AddFieldDef, as another one could move the items.
  TKRVFieldDef& note = fields.AddFieldDef("T", AdvancedType::Memo);
  note.BlobCompressionAlgorithm = TKRVCompressionAlgorithm::Zlib;
  note.BlobCompressionMode = 6;
  note.AutoincCycled = true;
  // The second field shows the BLOB part, which the first lacks: 01 and 06 are the algorithm and
  // mode set above, and 00900100 is 0x19000, the default block size of 102400. FFFFFFFF is the
  // ObjectID -1 of a field that was given none. substr(0, 64) keeps the four 8-byte numbers of
  // kAutoinc and drops its last byte, so that FF can stand for AutoincCycled.
  EXPECT_EQ(HexOf(fields),
            "02000000"
            "024944"
            "05000000"
            "07"
            "0C"
            "00000000" +
                kAutoinc +
                "00FF"
                "0154"
                "FFFFFFFF"
                "13"
                "21"
                "00000000"
                "01"
                "06"
                "00900100" +
                kAutoinc.substr(0, 64) +
                "FF"
                "00FF");
  const TKRVFieldDefs loaded = Reload(fields);
  // Two fields need a null bitmap of (2 + 7) / 8 = 1 byte, so the first starts at 1 and, with 4
  // bytes, the second at 5. A record buffer then takes 1 + 4 + 10 = 15 bytes, a stored record 1 +
  // 4 + 6 = 11, as the BLOB field is shorter there.
  EXPECT_EQ(loaded[0].MemoryOffset, 1);
  EXPECT_EQ(loaded[1].MemoryOffset, 5);
  EXPECT_EQ(loaded[1].MemorySize, 10);
  EXPECT_EQ(loaded[1].RecordSize, 6);
  EXPECT_EQ(loaded.GetMemoryRecordSize(), 15);
  EXPECT_EQ(loaded.GetRecordSize(), 11);
}

TEST(FieldDefs, RefuseWhatNoRecordCanHold) {
  TKRVFieldDefs fields;
  // A refused field isn't added, so the list is still empty after these three. The last length, 1
  // << 30, is above kMaxFieldLength, 1 << 20.
  EXPECT_THROW(fields.AddFieldDef("x", AdvancedType::None), EKRVException);
  EXPECT_THROW(fields.AddFieldDef("x", AdvancedType::String, -1), EKRVException);
  EXPECT_THROW(fields.AddFieldDef("x", AdvancedType::Bytes, 1 << 30), EKRVException);
  fields.AddFieldDef("ID", AdvancedType::Integer);
  fields.AddFieldDef("id", AdvancedType::Integer);
  // Adding accepts equal names; only CheckNames finds them. Case doesn't count: the search for
  // "id" stops at item 0, "ID", and not at its own place 1.
  EXPECT_THROW(fields.CheckNames("field"), EKRVException);
}

TEST(IndexDefs, LeaveTemporaryOnesOut) {
  TKRVIndexDefs indexes;
  TKRVIndexDef& index = indexes.AddIndexDef("I", {{.Name = "AB", .Descending = true}});
  // The index is filled in before "J" is added, because that may move the items and end the
  // reference.
  index.ObjectID = 3;
  index.Primary = true;
  index.RootPageNo = 17;
  indexes.AddIndexDef("J", {{.Name = "AB"}}).Temporary = true;
  // The count is 1 although the list has two indexes. 11000000 is the root page 17; behind the
  // column name "AB" come FF for Descending, 00 for CaseInsensitive and 14000000 for the default
  // MaxIndexedSize of 20.
  EXPECT_EQ(HexOf(indexes),
            "01000000"
            "0149"
            "03000000"
            "00"
            "00"
            "FF"
            "01000000"
            "11000000"
            "024142"
            "FF"
            "00"
            "14000000");
  Reload(indexes);
}

TEST(IndexDefs, FindAnIndexThatSortsSo) {
  TKRVIndexDefs indexes;
  indexes.AddIndexDef("up", {{.Name = "a"}, {.Name = "b"}}).ObjectID = 1;
  indexes.AddIndexDef("down", {{.Name = "a", .Descending = true}}).ObjectID = 2;
  TKRVIndexDef& sorted = indexes.AddIndexDef("sorted", {{.Name = "b"}});
  sorted.ObjectID = 3;
  sorted.Temporary = true;
  sorted.SessionID = TKRVSessionID{7};

  using Columns = std::vector<TKRVIndexColumn>;
  const auto find = [&](const Columns& columns, int session) {
    return indexes.FindMatchingIndex(columns, TKRVSessionID{session});
  };
  // "up" sorts by a and then b, so it also serves a search for its first column alone, in whatever
  // case the name is written.
  EXPECT_EQ(find({{.Name = "A"}}, 0), 1);
  EXPECT_EQ(find({{.Name = "A", .Descending = true}}, 0), 2);
  // "up" has b only as its second column and can't serve here. The temporary index does, but just
  // for session 7, which owns it.
  EXPECT_EQ(find({{.Name = "b"}}, 7), 3);
  EXPECT_EQ(find({{.Name = "b"}}, 8), std::nullopt);
  // An index with fewer columns than asked for is not enough.
  EXPECT_EQ(find({{.Name = "a"}, {.Name = "b"}, {.Name = "c"}}, 0), std::nullopt);
}

TEST(ConstraintDefs, HaveTwoForms) {
  TKRVConstraintDefs constraints;
  constraints.AddNotNull("");
  constraints.AddUnique("");
  // Both start alike: the type number (3 or 2), an empty name, the ObjectID -1 and twelve zero
  // bytes. From there the forms differ: three groups of 2 bytes for NotNull, but three of 5 bytes
  // and another 4 for Unique.
  EXPECT_EQ(HexOf(constraints),
            "02000000"
            "03"
            "00"
            "FFFFFFFF"
            "000000000000000000000000"
            "0100"
            "0100"
            "0100"
            "02"
            "00"
            "FFFFFFFF"
            "000000000000000000000000"
            "0100000000"
            "0100000000"
            "0100000000"
            "00000000");

  // One character less than kMaxNameSize; it must come back uncut.
  constraints.AddNotNull(std::string(254, 'n'));
  TKRVVariant low;
  low.SetAsInteger(10);
  // The maximum is a null of type Integer, which means no upper bound.
  constraints.AddCheck("age", low, TKRVVariant(BaseType::Integer)).TableName = "People";
  TKRVIndexDef key;
  key.Name = "PK";
  key.ObjectID = 9;
  key.Primary = key.Unique = true;
  key.Columns = {{.Name = "ID"}, {.Name = "NAME"}};
  // Stops the test if nothing was added, since loaded[4] below would then lie outside the list.
  ASSERT_TRUE(CreateConstraintFromIndexDef(key, constraints));
  const TKRVConstraintDefs loaded = Reload(constraints);
  EXPECT_EQ(loaded[2].Target.Name.size(), 254u);
  EXPECT_EQ(loaded[3].MinValue.GetAsInteger(), 10);
  EXPECT_TRUE(loaded[3].MaxValue.IsNull());
  // "C_PK" comes from the kind of index, not from its name, which just happens to be "PK". Primary
  // also wins over Unique in the type.
  EXPECT_EQ(loaded[4].Name, "C_PK$ID$NAME");
  EXPECT_EQ(loaded[4].Type, TKRVConstraintType::PrimaryKey);
  EXPECT_EQ(loaded[4].Columns[1].Name, "NAME");
}

// Random bytes give an exception or definitions, without endless loops or huge allocations.
TEST(Definitions, SurviveDamage) {
  TKRVFieldDefs fields;
  fields.AddFieldDef("ID", AdvancedType::AutoInc);
  fields.AddFieldDef("text", AdvancedType::String, 20).DefaultValue.SetAsString("none");
  fields.AddFieldDef("note", AdvancedType::Blob);
  TKRVIndexDefs indexes;
  indexes.AddIndexDef("PK", {{.Name = "ID"}}).Primary = true;
  TKRVConstraintDefs constraints;
  constraints.AddNotNull("text");
  CreateConstraintFromIndexDef(indexes[0], constraints);

  // Takes the list by value, so the damaged loads overwrite a copy.
  const auto damage = [](auto definitions) {
    TKRVMemoryStream stream;
    definitions.SaveToStream(stream);
    for (size_t i = 0; i < stream.Memory().size(); ++i) {
      // In the highest byte of a 4-byte count or length, 0x7F makes a huge number, and 0x80 or
      // 0xFF a negative one.
      for (const int value : {0x00, 0x7F, 0x80, 0xFF}) {
        const std::byte old = std::exchange(stream.Memory()[i], std::byte(value));
        stream.SetPosition(0);
        // Any other exception, such as a failed allocation, leaves the loop and fails the test.
        try {
          definitions.LoadFromStream(stream);
        } catch (const EKRVException&) {
        }
        // Puts the byte back, so that each load meets a single damaged byte.
        stream.Memory()[i] = old;
      }
    }
  };
  damage(fields);
  damage(indexes);
  damage(constraints);
}

}  // namespace
}  // namespace krv
