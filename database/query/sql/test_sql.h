// Runs scripts on the MEMORY tables of the process, for tests.
#pragma once

#include <string>

#include "cursor.h"
#include "cursor_record.h"
#include "engine_error.h"
#include "krv_exception.h"
#include "sql_processor.h"

namespace krv {

class TTestContext : public TKRVSQLContext {
 public:
  TTestContext() {
    session_.DatabaseName = "MEMORY";
    session_.SetConnected(true);
  }
  ~TTestContext() override {
    for (const std::string& table : session_.GetTablesList()) {
      TKRVLocalCursor(session_, table).DeleteTable();
    }
  }
  TKRVLocalSession& GetSession() override { return session_; }
  TKRVLocalSession& GetMemorySession() override { return session_; }
  TKRVLocalSession& GetSessionOf(std::string_view) override { return session_; }
  void StartTransaction() override { session_.StartTransaction(); }
  void Commit(bool flushBuffers) override { session_.Commit(flushBuffers); }
  void Rollback() override { session_.Rollback(); }

 private:
  TKRVLocalSession session_;
};

class TTestSQL {
 public:
  TTestSQL() : Processor(own_) {}
  explicit TTestSQL(TKRVSQLContext& context) : Processor(context) {}

 private:
  TTestContext own_;

 public:
  TKRVSQLProcessor Processor;

  // Runs a script. Returns the rows of the last statement as "a|b; c|d", with NULL as a dot; or "N
  // rows" for a change; or the number of an error.
  std::string RunSQL(const std::string& script) {
    Processor.SQLText = script;
    try {
      TKRVLocalCursor* const rows = Processor.ExecQuery();
      return rows ? Describe(*rows) : std::to_string(Processor.RowsAffected()) + " rows";
    } catch (const EKRVException& error) {
      message_ = error.what();
      return "error " + std::to_string(error.NativeError);
    } catch (const EKRVEngineError& error) {
      message_ = error.what();
      return "error " + std::to_string(error.ErrorCode);
    }
  }
  const std::string& Message() const { return message_; }

  // The names of the columns.
  std::string Names(const std::string& script) {
    Processor.SQLText = script;
    std::string names;
    for (const TKRVFieldDef& field : Processor.ExecQuery()->FieldDefs) {
      names += (names.empty() ? "" : "|") + field.Name;
    }
    return names;
  }

  static std::string Describe(TKRVLocalCursor& cursor) {
    std::string text;
    const CursorRecord record(cursor);
    while (cursor.GetRecord(TKRVGetMode::Next) == TKRVGetResult::Ok) {
      if (!text.empty()) text += "; ";
      for (size_t i = 0; i < cursor.FieldDefs.GetCount(); ++i) {
        if (i) text += "|";
        if (!cursor.GetFieldData(i, nullptr, cursor.RecordBuffer)) {
          text += ".";
        } else if (IsBaseBlobType(cursor.FieldDefs[i].Type)) {
          TKRVLocalBLOBStream* stream = cursor.OpenBlob(i, TKRVBlobOpenMode::Read);
          std::string bytes(static_cast<size_t>(stream->GetSize()), ' ');
          stream->Read(std::as_writable_bytes(std::span(bytes)));
          cursor.CloseBlob(stream);
          TKRVVariant object;
          object.SetData(std::as_bytes(std::span(bytes)), cursor.FieldDefs[i].Type);
          text += object.DataType() == BaseType::WideMemo ? object.GetLargeObject() : bytes;
        } else {
          TKRVVariant value;
          cursor.GetFieldValue(value, i);
          text += value.GetAsString();
        }
      }
    }
    return text;
  }

 private:
  std::string message_;
};

}  // namespace krv
