// A table of people in memory and in files, used through cursors.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "cursor.h"
#include "field_search.h"
#include "test_files.h"

namespace krv {

// The parameter of the tests: a database in memory, in a file for one user, or in a file for
// several.
enum class Place { Memory, File, SharedFile };

class CursorTest : public testing::TestWithParam<Place> {
 protected:
  // The session gets its names and mode before it creates the database or connects. The one in
  // memory isn't created, just connected to.
  CursorTest() {
    session_.DatabaseName = GetParam() == Place::Memory ? "MEMORY" : "file";
    session_.DatabaseFileName = file_.path;
    session_.MultiUser = GetParam() == Place::SharedFile;
    if (GetParam() != Place::Memory) session_.CreateDatabase();
    session_.SetConnected(true);
  }
  // Not every test creates the table, hence the question. The session is still connected here, as
  // members are destroyed after this body.
  ~CursorTest() override {
    if (session_.TableExists("People")) TKRVLocalCursor(session_, "People").DeleteTable();
  }

  // Another session of the same database.
  void ConnectToSame(TKRVLocalSession& session) const {
    // The mode has to be copied as well, or the two sessions would open one file in different
    // ways.
    session.DatabaseName = session_.DatabaseName;
    session.DatabaseFileName = session_.DatabaseFileName;
    session.MultiUser = session_.MultiUser;
    session.SetConnected(true);
  }

  // People (id, name, age, notes) with a primary key on id and an index on name and age.
  void CreatePeople() {
    TKRVFieldDefs fields;
    fields.AddFieldDef("id", AdvancedType::AutoInc);
    fields.AddFieldDef("name", AdvancedType::String, 40);
    fields.AddFieldDef("age", AdvancedType::SmallInt);
    fields.AddFieldDef("notes", AdvancedType::Memo).DefaultValue.SetAsString("none");
    TKRVIndexDefs indexes;
    indexes.AddIndexDef("PK", {{.Name = "id"}}).Primary = true;
    // Among equal names the oldest comes first: Ann 40 before Ann 30.
    indexes.AddIndexDef("byName", {{.Name = "name"}, {.Name = "age", .Descending = true}});
    TKRVConstraintDefs constraints;
    // The primary key is given twice, as an index and as a constraint made from it.
    CreateConstraintFromIndexDef(indexes[0], constraints);
    constraints.AddNotNull("name");
    TKRVVariant youngest, oldest;
    youngest.SetAsInteger(0);
    oldest.SetAsInteger(150);
    constraints.AddCheck("age", youngest, oldest);
    TKRVLocalCursor(session_, "People").CreateTable(fields, indexes, constraints);
  }

  // Declared before the session, so it is destroyed after it and the file outlasts the connection.
  TestFile file_;
  TKRVLocalSession session_;
};

// A cursor with a record buffer.
class People : public TKRVLocalCursor {
 public:
  explicit People(TKRVLocalSession& session) : TKRVLocalCursor(session, "People") {
    Open();
    record_ = AllocRecordBuffer();
    old_ = AllocRecordBuffer();
    // The cursor works with plain pointers; record_ and old_ own the buffers behind them.
    RecordBuffer = record_.get();
    OldRecordBuffer = old_.get();
  }
  ~People() { FreeRecordBuffer(record_); }

  // Tests give every value as text, even an age such as "30"; SetFieldValue has to bring it to the
  // type of the field.
  void Set(size_t field, std::string_view text) {
    TKRVVariant value;
    value.SetAsString(text);
    SetFieldValue(value, field);
  }
  std::string Get(size_t field) {
    TKRVVariant value;
    GetFieldValue(value, field);
    return value.IsNull() ? "-" : value.GetAsString();
  }
  // For example "1 Ann 30", or "1 Ann -" if the age is null.
  std::string Row() { return Get(0) + ' ' + Get(1) + ' ' + Get(2); }

  // Leaves id and notes as InitRecord has set them, so tests see the automatic number and the
  // default.
  void Insert(std::string_view name, std::string_view age) {
    InitRecord(RecordBuffer);
    Set(1, name);
    Set(2, age);
    Post(true);
  }
  void EditRecord() {
    // Has to come before any change to the record, so that the old buffer keeps the values from
    // before the edit.
    std::copy_n(RecordBuffer, BufferSize, OldRecordBuffer);
    Edit();
  }
  // Starts at the end that suits the mode, so Prior gives the rows in reverse. The cursor is left
  // where reading stopped, not where it was before.
  std::vector<std::string> Rows(TKRVGetMode mode = TKRVGetMode::Next) {
    std::vector<std::string> rows;
    mode == TKRVGetMode::Next ? SetToBegin() : SetToEnd();
    while (GetRecord(mode) == TKRVGetResult::Ok) rows.push_back(Row());
    return rows;
  }
  // Needs one text for each field named in `fields`, in the same order.
  bool Find(std::string_view fields, std::vector<std::string> texts, LocateOptions options = {}) {
    std::vector<TKRVVariant> values(texts.size());
    for (size_t i = 0; i < texts.size(); ++i) values[i].SetAsString(texts[i]);
    return Locate(fields, values, options);
  }
  std::unique_ptr<FieldSearch> Where(std::string_view field, TKRVKeyRelation relation,
                                     std::string_view text) {
    auto search = std::make_unique<FieldSearch>(*this);
    TKRVVariant value;
    value.SetAsString(text);
    // The value gets the type of the field, so that ages compare as numbers: 9 comes before 10,
    // but "9" after "10". An empty text is left as it is, for it can't become a number.
    if (!text.empty()) value.ConvertToType(FieldDefs.FindByName(field)->Type);
    search->Add(field, relation, value);
    return search;
  }

 private:
  OwnedRecord record_, old_;
};

// Reads from the start wherever the stream stands, and leaves it behind what was read. WriteAll,
// in contrast, writes at the current position.
inline std::string ReadAll(TKRVStream& stream) {
  std::string text(stream.GetSize(), '\0');
  stream.SetPosition(0);
  stream.Read(std::as_writable_bytes(std::span(text)));
  return text;
}

inline void WriteAll(TKRVStream& stream, std::string_view text) {
  stream.Write(std::as_bytes(std::span(text)));
}

}  // namespace krv
