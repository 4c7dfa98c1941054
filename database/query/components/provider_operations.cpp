// Operations of tables and queries for a provider: the component that reads a data set on behalf of
// a client, and writes the client's changes back.

#include <algorithm>
#include <charconv>

#include "cursor.h"
#include "lexer.h"
#include "query.h"
#include "session.h"
#include "table.h"

namespace krv {

namespace {

bool IsUnique(const TIndexDef& index) { return index.Unique || index.Primary; }

// The tokens of a text's first statement that stand outside parentheses, from behind a keyword on.
class TokensBehind {
 public:
  TokensBehind(const std::string& sql, Keyword keyword)
      : params_(AnyValuesFor(sql)), lexer_(sql, &params_) {
    if (!lexer_.NextCommand()) return;
    int depth = 0;
    bool isBehind = false;
    TToken token;
    for (bool hasToken = lexer_.GetCurrentToken(token); hasToken;
         hasToken = lexer_.GetNextToken(token)) {
      if (isBehind && depth == 0) tokens.push_back(token);
      depth += (token.TokenType == tktLeftParenthesis) - (token.TokenType == tktRightParenthesis);
      isBehind |= depth == 0 && IsReservedWord(token, keyword);
    }
  }

  std::vector<TToken> tokens;  // their texts belong to this object's lexer

 private:
  // The lexer wants a value for each parameter.
  static TKRVSQLParams AnyValuesFor(const std::string& sql) {
    TKRVSQLParams params;
    for (const TParam& param : TParams::ParseSQL(sql)) {
      TKRVSQLParam& any = params.Add();
      any.Name = param.Name;
      any.SetAsInteger(0);
    }
    return params;
  }

  TKRVSQLParams params_;
  TKRVLexer lexer_;
};

}  // namespace

// Any data set

void TKRVDataSet::PSStartTransaction() {
  const DatabaseWork work(*this);
  Database().StartTransaction();
  if (!providerUse_) providerUse_.emplace(*this);
}

void TKRVDataSet::PSEndTransaction(bool commit) {
  const DatabaseWork work(*this);
  providerUse_.reset();
  commit ? Database().Commit() : Database().Rollback();
}

bool TKRVDataSet::PSInTransaction() const { return cursor_ && cursor_->Session->InTransaction; }

int64_t TKRVDataSet::PSExecuteStatement(std::string_view sql, const TParams& params) {
  const DatabaseWork work(*this);
  TKRVQuery query;
  query.SetDatabaseName(databaseName_);
  query.SetSessionName(sessionName_);
  query.SetInMemory(inMemory_);
  query.SetSQL(sql);
  // Parameters without names stand for the text's in their order.
  for (size_t i = 0; i < std::min(params.size(), query.Params.size()); ++i) {
    if (params[i].Name.empty()) query.Params[i].SetValue(params[i].Value);
  }
  query.Params.AssignValues(params);
  query.ExecSQL();
  return query.RowsAffected();
}

bool TKRVDataSet::PSUpdateRecord(TUpdateKind kind, TDataSet& delta) {
  TUpdateAction action = uaFail;
  if (OnUpdateRecord) OnUpdateRecord(delta, kind, action);
  return action == uaApplied;
}

void TKRVDataSet::PSReset() {
  if (!Active()) return;
  Close();
  Open();
}

// Tables

// Whether the data set has all fields of an index: persistent fields may leave columns out.
bool TKRVTable::HasFieldsOf(const TIndexDef& index) const {
  const auto isData = [](const auto& field) { return field->FieldKind == TFieldKind::fkData; };
  return std::ranges::none_of(Fields(), isData) ||
         std::ranges::all_of(SplitNameList(index.Fields), [this](const std::string& name) {
           return FindField(name) != nullptr;
         });
}

std::optional<TIndexDef> TKRVTable::PSGetDefaultOrder() {
  UpdateDefs();
  try {
    const TIndexDef* const current = IndexDefs.Find(FindIndexName());
    if (current && HasFieldsOf(*current)) return *current;
  } catch (const EDatabaseError&) {
    // No index has the fields that are asked for.
  }
  for (const bool TIndexDef::*kind : {&TIndexDef::Primary, &TIndexDef::Unique}) {
    for (const TIndexDef& index : IndexDefs) {
      if (index.*kind && HasFieldsOf(index)) return index;
    }
  }
  return {};
}

std::string TKRVTable::PSGetKeyFields() {
  if (!Exists()) return {};
  for (const TIndexDef& index : PSGetIndexDefs(true)) {
    if (HasFieldsOf(index)) return index.Fields;
  }
  std::vector<std::string> names;
  for (const TFieldDef& field : FieldDefs) {
    if (HasFieldsOf({.Fields = field.Name})) names.push_back(field.Name);
  }
  return JoinNameList(names);
}

TIndexDefs TKRVTable::PSGetIndexDefs(bool onlyUnique) {
  UpdateDefs();
  TIndexDefs indexes = IndexDefs;
  if (onlyUnique) std::erase_if(indexes, std::not_fn(IsUnique));
  return indexes;
}

void TKRVTable::PSSetCommandText(std::string_view text) {
  if (!text.empty()) SetTableName(text);
}

// A range needs an index that begins with the fields of the parameters. The records stay in their order.
void TKRVTable::SortByParams(const TParams& params) {
  std::vector<TKRVIndexColumn> columns;
  const auto has = [&columns](const std::string& name) {
    return std::ranges::any_of(
        columns, [&](const auto& column) { return EqualIgnoringCase(column.Name, name); });
  };
  for (size_t i = 0; i < params.size(); ++i) {
    const TField& field = params[i].Name.empty() ? GetIndexField(i) : FieldByName(params[i].Name);
    if (!has(field.FieldName)) columns.emplace_back().Name = field.FieldName;
  }
  const TKRVIndexDef* const order = Cursor()->IndexDefs.FindByName(Cursor()->IndexName());
  const std::vector<TKRVIndexColumn> sorted =
      order ? order->Columns : std::vector<TKRVIndexColumn>();
  const auto first = std::span(sorted).first(std::min(sorted.size(), columns.size()));
  if (first.size() == columns.size() && std::ranges::all_of(first, has, &TKRVIndexColumn::Name))
    return;
  for (const TKRVIndexColumn& column : sorted)
    if (!has(column.Name)) columns.push_back(column);
  Cursor()->SetIndexName(Cursor()->CreateTemporaryIndex(columns));
}

// The records are read anew before the range is set: closing the table would forget it.
void TKRVTable::PSSetParams(const TParams& params) {
  PSReset();
  if (params.empty()) return;
  Open();
  SortByParams(params);
  for (KeyBuffer* key : {&rangeStart_, &rangeEnd_}) {
    EditKey(*key);
    for (size_t i = 0; i < params.size(); ++i) {
      TField& field = params[i].Name.empty() ? GetIndexField(i) : FieldByName(params[i].Name);
      field.SetValue(params[i].Value);
    }
  }
  ApplyRange();
}

// Queries

std::optional<TIndexDef> TKRVQuery::PSGetDefaultOrder() {
  std::vector<std::string> fields, descending;
  bool isQualified = false;
  const TokensBehind order(sql_, Keyword::Order);
  for (const TToken& token : order.tokens) {
    if (IsReservedWord(token, Keyword::Desc) && !fields.empty()) {
      descending.push_back(fields.back());
    } else if (token.TokenType == tktDot) {
      isQualified = true;
    } else if (token.TokenType != tktComma && !IsReservedWord(token, Keyword::By) &&
               !IsReservedWord(token, Keyword::Asc)) {
      if (std::exchange(isQualified, false) && !fields.empty()) fields.pop_back();
      std::string name(token.Text);
      size_t number = 0;
      std::from_chars(name.data(), name.data() + name.size(), number);
      if (number > 0 && number <= FieldDefs.size()) name = FieldDefs[number - 1].Name;
      fields.push_back(std::move(name));
    }
  }
  if (fields.empty()) return {};
  return TIndexDef{.Fields = JoinNameList(fields), .DescFields = JoinNameList(descending)};
}

std::string TKRVQuery::PSGetTableName() const {
  const TokensBehind from(sql_, Keyword::From);
  const std::vector<TToken>& tokens = from.tokens;
  size_t name = !tokens.empty() && IsReservedWord(tokens[0], Keyword::Memory) ? 1 : 0;
  if (name + 2 < tokens.size() && tokens[name + 1].TokenType == tktDot) name += 2;
  if (name >= tokens.size() || tokens[name].TokenType == tktLeftParenthesis) return {};
  return std::string(tokens[name].Text);
}

void TKRVQuery::PSSetCommandText(std::string_view text) {
  if (!text.empty()) SetSQL(text);
}

void TKRVQuery::PSSetParams(const TParams& params) {
  if (!params.empty()) Params = params;
  Close();
}

}  // namespace krv
