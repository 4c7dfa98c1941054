// Texts, bytes and large objects that go through the fields of a table.

#include <gtest/gtest.h>

#include "expect_error.h"
#include "native_errors.h"
#include "query.h"
#include "test_table.h"

namespace krv {
namespace {

// Sends texts, bytes and large objects into tables by different ways, through fields, blob
// streams, appended variants and query parameters, and reads them back. A value is written while
// the record is in edit or insert, becomes permanent with Post and is dropped by Cancel, and
// several tests check what a stream sees or does between those steps. The values hold zero bytes,
// high bytes and letters of several alphabets, which a careless conversion would cut or change.
// Tests that need other columns create tables of their own and delete them at the end.
TEST_F(TableTest, StoresLargeObjects) {
  const std::string text(200000, 'n');
  TField& notes = table.FieldByName("Notes");
  table.First();
  EXPECT_TRUE(notes.IsNull());
  table.Edit();
  notes.SetAsString(text);
  table.Post();
  EXPECT_EQ(notes.AsString(), text);

  table.Edit();
  {
    auto stream = table.CreateBlobStream(notes, bmReadWrite);
    // Shrinks the 200000 characters to the first 5 without writing any, which must still mark the
    // field as modified.
    stream->SetSize(5);
  }
  EXPECT_TRUE(notes.Modified);
  table.Post();
  EXPECT_EQ(notes.AsString(), "nnnnn");
  table.Edit();
  notes.Clear();
  // The stream has to show the state of this edit, not the 5 characters that are still stored.
  // Cancel brings those back, as the read below shows.
  EXPECT_EQ(table.CreateBlobStream(notes, bmReadWrite)->GetSize(), 0) << "emptied by this edit";
  table.Cancel();
  // Only writing needs an edit; the same field can be read in any case, as the next line does.
  EXPECT_KRV_ERROR(table.CreateBlobStream(notes, bmWrite), 10111, "Dataset not in edit or insert");
  EXPECT_EQ(table.CreateBlobStream(notes, bmRead)->GetSize(), 5);
  table.ReadOnly = true;
  EXPECT_KRV_ERROR(table.CreateBlobStream(notes, bmWrite), 10107, "Dataset is in read only mode");
  EXPECT_THROW(table.Edit(), EDatabaseError);
}

TEST_F(TableTest, SaysThatACompressedObjectIsNotOverwrittenInPlace) {
  MemoryTable photos("Photos");
  TKRVAdvFieldDef& column = photos.AdvFieldDefs.AddFieldDef("Photo", AdvancedType::Blob);
  column.BlobCompressionAlgorithm = TKRVCompressionAlgorithm::Zlib;
  column.BlobCompressionMode = 1;
  photos.CreateTable();
  photos.Open();
  photos.AppendRecord({"old"});
  photos.Edit();
  TField& photo = photos.FieldByName("Photo");
  const auto bytes = std::as_bytes(std::span("new", 3));
  {
    const auto stream = photos.CreateBlobStream(photo, bmReadWrite);
    // Compressed data can't be replaced piece by piece, so writing over the old content fails.
    // Once SetSize(0) has emptied the object, the same bytes are accepted.
    EXPECT_KRV_ERROR(stream->Write(bytes), errors::SaveBlobField, "Cannot write into a compressed");
    stream->SetSize(0);
    stream->Write(bytes);
  }
  photos.Post();
  EXPECT_EQ(photo.AsString(), "new");
  photos.DeleteTable();
}

TEST_F(TableTest, KeepsAllBytesOfALargeObject) {
  MemoryTable photos("Photos");
  photos.FieldDefs = {{.Name = "Photo", .DataType = ftBlob}, {.Name = "Note", .DataType = ftMemo}};
  photos.CreateTable();
  photos.Open();
  // The lengths are given because a plain literal would end at its first zero byte. The text has
  // 11 bytes: 7 for Größe, whose ö and ß take two each, and 4 for the rest.
  const std::string bytes("\x89PNG\0\0\x1a\0", 8), text("Größe\0\0a\0", 11);
  photos.AppendRecord({});
  photos.Edit();
  photos.FieldByName("Photo").SetAsString(bytes);
  photos.FieldByName("Note").SetAsString(text);
  photos.Post();
  EXPECT_EQ(photos.FieldByName("Photo").AsString(), bytes);
  EXPECT_EQ(photos.FieldByName("Note").AsString(), text);
  photos.DeleteTable();
}

// Texts are UTF-8 for the program, whatever the column's type is, and whichever way they take.
TEST_F(TableTest, SpeaksUtf8) {
  MemoryTable people("Größen");
  people.FieldDefs = {{.Name = "Name", .DataType = ftString, .Size = 6, .Required = true},
                      {.Name = "Übername", .DataType = ftWideString, .Size = 6},
                      {.Name = "Notiz", .DataType = ftMemo},
                      {.Name = "Foto", .DataType = ftBlob}};
  people.IndexDefs = {{.Name = "Schlüssel", .Fields = "Name"}};
  people.AddCalculatedField({.Name = "Kürzel", .DataType = ftString, .Size = 3});
  people.OnCalcFields = [](TDataSet& self) {
    // The size 3 counts UTF-16 units: é takes one and each of the others two. The first two
    // characters fill the field, and the third is dropped whole. The field is also found by a name
    // in lower case.
    self.FieldByName("kürzel").SetAsString("é\U0001F600\U0001F600");
  };
  people.CreateTable();
  people.Open();
  people.AppendRecord({"Jürgen", "Ωμέγα", "schön €", "Ω"});
  people.AppendRecord({"Žofie", "ß"});
  EXPECT_EQ(people.FieldByName("Kürzel").AsString(), "é\U0001F600") << "whole characters";

  // Names are compared without regard to case, beyond ASCII too: Ü finds ü.
  people.SetIndexName("SCHLÜSSEL");
  people.First();
  const std::string texts[] = {"Jürgen", "Ωμέγα", "schön €", "Ω"};
  for (size_t i = 0; i < std::size(texts); ++i) EXPECT_EQ(people.Fields()[i]->AsString(), texts[i]);
  people.SetFilter("Name = 'jürgen' OR Übername = 'Ωμέγα'");
  people.SetFiltered(true);
  EXPECT_EQ(people.GetRecordCount(), 1);
  people.SetFiltered(false);
  EXPECT_TRUE(people.Locate("übername", {"Ωμέγα"}));
  // A text that the column could never hold is simply not found. Searching for it is no error,
  // unlike storing it.
  EXPECT_FALSE(people.Locate("Name", {"Ωμέγα"}));
  EXPECT_EQ(people.Lookup("Name", {"Jürgen"}, "Notiz")[0].GetAsString(), "schön €");
  // From here to ApplyRange the assignments set the bounds of the range and not the record. The
  // end may therefore be longer than the column's 6 characters, which an edit would refuse.
  people.SetRangeStart();
  people.FieldByName("Name").SetAsString("Žo");
  people.SetRangeEnd();
  people.FieldByName("Name").SetAsString("Žzzzzzzzz");
  people.ApplyRange();
  EXPECT_EQ(people.Names(), "Žofie ");
  people.CancelRange();

  TKRVQuery query;
  query.SetInMemory(true);
  query.SetSQL("SELECT LENGTH(Name) AS Länge FROM größen WHERE Name = :Größe AND Notiz LIKE '%ö%'");
  query.Params.ParamByName("größe").SetValue("Jürgen");
  query.Open();
  // The name is stored with one byte for each letter, so Jürgen has 6, though its UTF-8 form has
  // 7.
  EXPECT_EQ(query.FieldByName("Länge").AsInteger(), 6) << "a byte a letter";
  query.Close();

  people.First();
  people.Edit();
  TField &name = people.FieldByName("Name"), &note = people.FieldByName("Notiz");
  // Each refusal has its own code: 30614 for a character that the column can't hold, 30615 for
  // bytes that aren't UTF-8, 30612 for too many characters. None of them may change the field.
  EXPECT_KRV_ERROR(name.SetAsString("Ωμέγα"), 30614,
                   "Field 'Name' of type STRING cannot hold the character 'Ω'");
  EXPECT_KRV_ERROR(note.SetAsString("Łódź"), 30614, "");
  EXPECT_KRV_ERROR(name.SetAsString("J\xFCrgen"), 30615, "");
  EXPECT_KRV_ERROR(name.SetAsString("Jürgens"), 30612, "Text of 7 characters is too long");
  EXPECT_EQ(name.AsString(), "Jürgen");
  const auto write = [&](std::string_view text) {
    // The stream is a temporary and ends with this statement. A bad text raises no error here; it
    // is Post that reports it.
    people.CreateBlobStream(note, bmWrite)->Write(std::as_bytes(std::span(text)));
  };
  write("Łódź");
  people.CreateBlobStream(people.FieldByName("Foto"), bmWrite);
  EXPECT_KRV_ERROR(people.Post(), 30614, "");  // whatever other streams have done since
  // The failed Post leaves the record in edit, so a valid text can replace the bad one and the
  // next Post succeeds.
  note.SetAsString("Bonn");
  people.Post();
  people.Edit();
  write("Köln");
  people.Post();
  EXPECT_EQ(note.AsString(), "Köln");
  const auto stream = people.CreateBlobStream(note, bmRead);
  // The size counts the bytes of the UTF-8 text, 5 for Köln, so a buffer of that size receives it
  // exactly.
  std::string text(static_cast<size_t>(stream->GetSize()), '\0');
  stream->Read(std::as_writable_bytes(std::span(text)));
  EXPECT_EQ(text, "Köln");
  people.Close();
  // Names of tables are limited to certain characters as well. The refused rename leaves the table
  // under its old name, by which it is deleted.
  EXPECT_KRV_ERROR(people.RenameTable("Ωμέγα"), 30616, "Name 'Ωμέγα' has the character 'Ω'");
  people.DeleteTable();
}

TEST_F(TableTest, StoresBytesGivenByEveryWay) {
  MemoryTable photos("Photos");
  photos.FieldDefs = {{.Name = "Id", .DataType = ftInteger},
                      {.Name = "Photo", .DataType = ftBlob, .Required = true},
                      {.Name = "Key", .DataType = ftBytes, .Size = 5}};
  photos.CreateTable();
  photos.Open();
  const std::string bytes("\xFF\0\0\x01\x80", 5);
  TKRVVariant photo(BaseType::Blob), key(BaseType::Bytes);
  photo.SetAsString(bytes);
  key.SetAsString(bytes);
  // The first of three ways: typed variants in one call. The second record uses fields and a
  // stream, the third parameters of a statement.
  photos.AppendRecord({1, photo, key});
  photos.Append();
  photos.FieldByName("Id").SetAsInteger(2);
  photos.FieldByName("Key").SetAsString(bytes);
  const auto stream = photos.CreateBlobStream(photos.FieldByName("Photo"), bmWrite);
  stream->Write(std::as_bytes(std::span(bytes)));
  photos.Post();  // while it is open
  TKRVQuery query;
  query.SetInMemory(true);
  query.SetSQL("INSERT INTO Photos VALUES (3, :photo, :key)");
  query.Params.ParamByName("photo").SetValue(photo);
  // The blob variant is given for the column of type bytes too, so the statement has to convert
  // it.
  query.Params.ParamByName("key").SetValue(photo);
  query.ExecSQL();
  for (photos.First(); !photos.Eof(); photos.Next())
    for (const char* name : {"Photo", "Key"}) {
      EXPECT_EQ(photos.FieldByName(name).AsString(), bytes);
      EXPECT_EQ(photos.FieldByName(name).GetValue().GetAsString(), bytes);
    }
  EXPECT_EQ(photos.GetRecordCount(), 3);
  EXPECT_EQ(photos.Lookup("Key", {key}, "Photo")[0].GetAsString(), bytes);
  photos.DeleteTable();
}

TEST_F(TableTest, RequiresLargeObjectsWhoseStreamIsStillOpen) {
  MemoryTable letters("Letters");
  letters.FieldDefs = {{.Name = "Text", .DataType = ftMemo, .Required = true}};
  letters.CreateTable();
  letters.Open();
  letters.AppendRecord({"Dear Anna"});
  letters.Edit();
  const auto stream = letters.CreateBlobStream(letters.FieldByName("Text"), bmWrite);
  // A stream opened with bmWrite starts empty. Post has to judge the required field by that open
  // stream and not by the stored text, which is still there after Cancel.
  EXPECT_THROW(letters.Post(), EDatabaseError) << "it is empty";
  letters.Cancel();
  EXPECT_EQ(letters.FieldByName("Text").AsString(), "Dear Anna");
  letters.DeleteTable();
}

// For a large object, IsNull looks at the record alone.
TEST_F(TableTest, KnowsWhichLargeObjectsAreNull) {
  TField& notes = table.FieldByName("Notes");
  table.Append();
  EXPECT_TRUE(notes.IsNull());
  notes.SetAsString("x");
  EXPECT_FALSE(notes.IsNull());
  notes.SetAsString("");
  // An empty text assigned to a large object makes it null.
  EXPECT_TRUE(notes.IsNull());
  table.CreateBlobStream(notes, bmWrite);
  // Nothing was written to the stream. Whether that counts as null is left open; the field and its
  // value only have to agree, before and after Post.
  EXPECT_EQ(notes.IsNull(), notes.GetValue().IsNull()) << "empty";
  table.FieldByName("Id").SetAsInteger(5);
  table.Post();
  EXPECT_EQ(notes.IsNull(), notes.GetValue().IsNull());
  table.First();
  EXPECT_TRUE(notes.IsNull());
}

TEST_F(TableTest, ReadsALargeObjectFromAnyPosition) {
  TField& notes = table.FieldByName("Notes");
  table.Edit();
  notes.SetAsString(std::string(200000, 'n') + "the end");
  table.Post();
  const auto stream = table.CreateBlobStream(notes, bmRead);
  std::string text(10, '?');
  // The text has 200007 characters. From position 199999 there are 8 left, the last n and "the
  // end", so two characters of the buffer keep their question marks.
  stream->SetPosition(199999);
  EXPECT_EQ(stream->Read(std::as_writable_bytes(std::span(text))), 8u);
  EXPECT_EQ(text, "nthe end??");
  EXPECT_EQ(stream->GetPosition(), 200007);
  stream->SetPosition(0);
  table.Close();
  // The stream outlives the open table. It then reads nothing instead of failing.
  EXPECT_EQ(stream->Read(std::as_writable_bytes(std::span(text))), 0u);
}

TEST_F(TableTest, KeepsAndComparesBytes) {
  MemoryTable keys("Keys");
  keys.FieldDefs = {{.Name = "Id", .DataType = ftAutoInc},
                    {.Name = "Fixed", .DataType = ftBytes, .Size = 3},
                    {.Name = "Varied", .DataType = ftVarBytes, .Size = 3}};
  keys.CreateTable();
  keys.Open();
  const auto bytesOf = [](BaseType type, const char* three) {
    TKRVVariant value;
    // The length is passed because the values contain zero bytes.
    value.SetData(std::as_bytes(std::span(three, 3)), type);
    return value;
  };
  for (const char* bytes : {"\0\2\1", "\xFF\0\0", "\0\1\2", "\0\2\1"}) {
    // The null in the first place lets the table number the records, 1 to 4.
    keys.AppendRecord(
        {TKRVVariant(), bytesOf(BaseType::Bytes, bytes), bytesOf(BaseType::VarBytes, bytes)});
  }
  EXPECT_EQ(keys.GetLastAutoincValue("Id"), 4);
  TKRVQuery query;
  query.SetInMemory(true);
  const auto ids = [&](const std::string& sql) {
    query.SetSQL(sql);
    query.Open();
    std::string all;
    for (; !query.Eof(); query.Next()) all += query.Fields()[0]->AsString();
    query.Close();
    return all;
  };
  for (const std::string field : {"Fixed", "Varied"}) {
    // The first round runs without an index and the second adds one, so both ways of finding
    // records must give the same answers.
    for (const bool isIndexed : {false, true}) {
      SCOPED_TRACE(field + (isIndexed ? " with an index" : ""));
      if (isIndexed) keys.AddIndex({.Name = field, .Fields = field});
      // Bytes compare as unsigned numbers: 0 1 2 of record 3 comes first, then the equal records 1
      // and 4 by Id, and FF 0 0 of record 2 last.
      EXPECT_EQ(ids("SELECT Id, " + field + " FROM Keys ORDER BY 2, 1"), "3142");
      // The groups in that order have 1, 2 and 1 records.
      EXPECT_EQ(ids("SELECT COUNT(*), " + field + " FROM Keys GROUP BY " + field + " ORDER BY 2"),
                "121");
      const std::string join = "SELECT a.Id FROM Keys a, Keys b WHERE b.Id = 1 AND a." + field;
      EXPECT_EQ(ids(join + " = b." + field + " ORDER BY 1"), "14");
      EXPECT_EQ(ids(join + " < b." + field), "3");
    }
  }
  keys.DeleteTable();
}

TEST(FieldValues, AnExtendedKeepsItsDigitsWhenItIsStoredAgain) {
  MemoryTable table("Numbers");
  table.AdvFieldDefs.AddFieldDef("n", AdvancedType::Extended);
  table.CreateTable();
  table.Open();
  TKRVVariant third;
  third.SetAsExtended(1.0L / 3);
  table.AppendRecord({third});
  TField& field = table.FieldByName("n");
  table.Edit();
  // The value is read from the field and written back. A detour through double would lose digits
  // wherever long double is wider.
  field.Assign(field);
  table.Post();
  EXPECT_EQ(field.GetValue().GetAsExtended(), 1.0L / 3);
  table.DeleteTable();
}

}  // namespace
}  // namespace krv
