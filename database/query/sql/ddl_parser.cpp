#include "ddl_parser.h"

#include <charconv>
#include <limits>

#include "krv_exception.h"
#include "native_errors.h"
#include "syntax_hints.h"

namespace krv {

namespace {

constexpr std::string_view kBlankCommand = "Blank SQL command";
constexpr std::string_view kFieldNameExpected =
    "Field name expected, but '%s' found at line %d, column %d";
constexpr std::string_view kIndexExpected =
    "'INDEX' keyword expected, but '%s' found at line %d, column %d";
constexpr std::string_view kClosingExpected =
    "')' or ',' symbol expected, but '%s' found at line %d, column %d";
constexpr std::string_view kOpeningExpected =
    "'(' symbol expected, but '%s' found at line %d, column %d";

// The autoincrement type that counts in an integer type; None for other types.
AdvancedType AutoincTypeOf(AdvancedType type) {
  using enum AdvancedType;
  switch (type) {
    case ShortInt:
      return AutoIncShortInt;
    case SmallInt:
      return AutoIncSmallInt;
    case Integer:
      return AutoInc;
    case LargeInt:
      return AutoIncLargeInt;
    case Byte:
      return AutoIncByte;
    case Word:
      return AutoIncWord;
    case Cardinal:
      return AutoIncCardinal;
    default:
      return IsAdvancedAutoincType(type) ? type : None;
  }
}

}  // namespace

void TKRVDDLParser::RequireToken(int code) const {
  if (Is(tktNone)) throw EKRVException(code, kBlankCommand);
}

void TKRVDDLParser::CheckEnd() const {
  if (!Is(tktNone)) Fail(errors::DdlUnexpectedWord, kUnexpectedToken);
}

// Throws when the word after CREATE, DROP or ALTER is none that can stand there.
void TKRVDDLParser::FailAtObject(int code, int endCode) const {
  if (Is(tktNone)) FailAt(endCode, kEndOfCommand);
  Fail(code, "Object type keyword expected, but '%s' found at line %d, column %d");
}

TKRVDDLParser::CommandPtr TKRVDDLParser::ParseCreate() {
  if (Accept(Keyword::Table)) return ParseCreateTable();
  if (Is(Keyword::Unique) || Is(Keyword::Index)) return ParseCreateIndex();
  FailAtObject(errors::CreateObjectMissing, errors::CreateObjectUnknown);
}

TKRVDDLParser::CommandPtr TKRVDDLParser::ParseDrop() {
  if (Accept(Keyword::Index)) return ParseDropIndex();
  if (!Accept(Keyword::Table)) FailAtObject(errors::DropObjectMissing, errors::DropObjectUnknown);
  RequireToken(errors::DropTableEndsEarly);
  if (Accept(Keyword::If)) Expect(Keyword::Exists, errors::DropTableIfExists);
  auto drop = std::make_unique<TKRVDDLDropTable>();
  drop->Table = ParseTableName(errors::DdlTableMissing, errors::DdlTableExpected);
  CheckEnd();
  return drop;
}

TKRVDDLParser::CommandPtr TKRVDDLParser::ParseTruncate() {
  RequireToken(errors::TruncateTableEndsEarly);
  Accept(Keyword::Table);
  auto truncate = std::make_unique<TKRVDDLTruncateTable>();
  truncate->Table = ParseTableName(errors::DdlTableMissing, errors::DdlTableExpected);
  CheckEnd();
  return truncate;
}

TKRVDDLParser::CommandPtr TKRVDDLParser::ParseRename() {
  if (Is(tktNone)) FailAt(errors::RenameTableEndsEarly, kEndOfCommand);
  Accept(Keyword::Table);
  RequireToken(errors::RenameTableNameMissing);
  auto rename = std::make_unique<TKRVDDLAlterTable>();
  rename->Table = ParseTableName(errors::DdlTableMissing, errors::DdlTableExpected);
  Expect(Keyword::To, errors::RenameTableToExpected);
  rename->NewName = TakeNewName();
  ExpectEnd();
  return rename;
}

TKRVDDLParser::CommandPtr TKRVDDLParser::ParseAlter() {
  if (!Accept(Keyword::Table)) FailAtObject(errors::AlterObjectMissing, errors::AlterObjectUnknown);
  RequireToken(errors::AlterTableEndsEarly);
  auto alter = std::make_unique<TKRVDDLAlterTable>();
  alter->Table = ParseTableName(errors::DdlTableMissing, errors::DdlTableExpected);
  if (Accept(Keyword::Add)) {
    alter->AlterKind = TKRVAlterKind::AddColumns;
    alter->Columns = ParseColumnList();
    alter->Notes = alter->Columns.Notes;
  } else if (Accept(Keyword::Modify)) {
    alter->AlterKind = TKRVAlterKind::ModifyColumns;
    alter->Columns = ParseColumnList();
    alter->Notes = alter->Columns.Notes;
  } else if (Accept(Keyword::Drop)) {
    alter->AlterKind = TKRVAlterKind::DropColumns;
    if (!Accept(Keyword::Column) && !Accept(tktLeftParenthesis))
      FailExpecting(errors::ColumnWordExpected, "COLUMN");
    alter->DropFieldNames = ParseFieldNameList();
    Accept(tktRightParenthesis);
  } else if (Accept(Keyword::Rename)) {
    if (!Accept(Keyword::To)) {
      alter->AlterKind = TKRVAlterKind::RenameColumn;
      Accept(Keyword::Column);
      alter->OldName = Token.Text;
      NextToken();
      Expect(Keyword::To, errors::RenameFieldToExpected);
    }
    alter->NewName = TakeNewName();
  } else {
    Fail(Is(tktReservedWord) ? errors::AlterActionExpected : errors::AlterActionMissing,
         "ADD, DROP or MODIFY keyword expected, but '%s' found at line %d, column %d");
  }
  ExpectEnd();
  return alter;
}

// Takes the new name of a table or a column, which may also be a number.
std::string TKRVDDLParser::TakeNewName() {
  if (Is(tktNone)) FailAt(errors::CommandEndsEarly, kEndOfCommand);
  if (!IsName() && !Is(tktReservedWord) && !Is(tktInt))
    Fail(errors::CommandEndsEarly, kUnexpectedToken);
  std::string name(Token.Text);
  NextToken();
  return name;
}

TKRVDDLParser::CommandPtr TKRVDDLParser::ParseCreateTable() {
  RequireToken(errors::CreateTableEndsEarly);
  auto create = std::make_unique<TKRVDDLCreateTable>();
  if (Accept(Keyword::If)) {
    Expect(Keyword::Not, errors::CreateTableIfNot);
    Expect(Keyword::Exists, errors::CreateTableIfNotExists);
    create->IfNotExists = true;
  }
  create->Table = ParseTableName(errors::DdlTableMissing, errors::DdlTableExpected);
  create->Columns = ParseColumnList();
  create->Notes = create->Columns.Notes;
  CheckEnd();
  return create;
}

// CREATE [UNIQUE] INDEX name ON table (column [ASC | DESC] [CASE | NOCASE] {, column …}). A
// PASSWORD may stand among the columns; it has no effect.
TKRVDDLParser::CommandPtr TKRVDDLParser::ParseCreateIndex() {
  auto create = std::make_unique<TKRVDDLCreateIndex>();
  create->Index.Unique = Accept(Keyword::Unique);
  if (!Accept(Keyword::Index))
    Fail(Is(tktReservedWord) ? errors::IndexWordExpected : errors::IndexWordMissing,
         kIndexExpected);
  TakeIndexName(create->Index);
  if (!Accept(Keyword::On)) {
    Fail(Is(tktReservedWord) ? errors::IndexOnExpected : errors::IndexOnMissing,
         "'ON' keyword expected, but '%s' found at line %d, column %d");
  }
  if (!IsName() && !Is(tktReservedWord)) Fail(errors::IndexTableExpected, kTableNameExpected);
  create->Table.TableName = Token.Text;
  NextToken();
  if (!Accept(tktLeftParenthesis)) Fail(errors::IndexColumnsOpening, kOpeningExpected);
  std::string password;
  do {
    if (Is(Keyword::Password)) {
      ParsePassword(password, errors::IndexPassword);
      if (!Is(tktComma) && !Is(tktRightParenthesis))
        Fail(errors::IndexColumnsClosing, kClosingExpected);
    } else {
      create->Index.Columns.push_back(ParseIndexColumn());
    }
  } while (Accept(tktComma));
  Expect(tktRightParenthesis, errors::IndexColumnsClosing);
  ExpectEnd();
  return create;
}

TKRVDDLParser::CommandPtr TKRVDDLParser::ParseDropIndex() {
  auto drop = std::make_unique<TKRVDDLDropIndex>();
  const auto takeName = [this](int code) {
    if (Is(tktNone)) FailAt(code, kEndOfCommand);
    std::string name(Token.Text);
    NextToken();
    return name;
  };
  drop->Table.TableName = takeName(errors::DropIndexTableExpected);
  if (Is(tktNone)) FailAt(errors::DropIndexEndsEarly, kEndOfCommand);
  Expect(tktDot, errors::DropIndexDotExpected);
  drop->IndexName = takeName(errors::DropIndexNameExpected);
  std::string password;  // has no effect
  ParsePassword(password, errors::DropIndexPassword);
  ExpectEnd();
  return drop;
}

TSQLColumnList TKRVDDLParser::ParseColumnList() {
  TSQLColumnList columns;
  Expect(tktLeftParenthesis, errors::ColumnsOpening);
  do {
    if (!IsName() && !Is(tktReservedWord)) Fail(errors::ColumnNameExpected, kFieldNameExpected);
    if (Accept(Keyword::Primary)) {
      ParseTableKey(columns);
    } else if (Is(Keyword::Unique) || Is(Keyword::Index)) {
      ParseTableIndex(columns);
    } else {
      ParseColumn(columns);
    }
  } while (Accept(tktComma));
  Expect(tktRightParenthesis, errors::ColumnsClosing);
  return columns;
}

// PRIMARY [KEY] [name] (columns)
void TKRVDDLParser::ParseTableKey(TSQLColumnList& columns) {
  Accept(Keyword::Key);
  TKRVIndexDef& index = columns.Indexes.emplace_back();
  index.Primary = true;
  if (!Is(tktLeftParenthesis)) {
    index.Name = Token.Text;
    NextToken();
  }
  index.Columns = ParseIndexColumns();
}

// [UNIQUE] INDEX [name] (columns)
void TKRVDDLParser::ParseTableIndex(TSQLColumnList& columns) {
  TKRVIndexDef& index = columns.Indexes.emplace_back();
  index.Unique = Accept(Keyword::Unique);
  if (!Accept(Keyword::Index))
    Fail(Is(tktReservedWord) ? errors::IndexWordExpected : errors::IndexWordMissing,
         kIndexExpected);
  if (!Is(tktLeftParenthesis)) {
    TakeIndexName(index);
  }
  index.Columns = ParseIndexColumns();
}

// An index called ON needs brackets: without them, ON means that the name was left out.
void TKRVDDLParser::TakeIndexName(TKRVIndexDef& index) {
  if ((!IsName() && !Is(tktReservedWord)) || Is(Keyword::On))
    Fail(errors::IndexNameExpected, "index name expected, but '%s' found at line %d, column %d");
  index.Name = Token.Text;
  NextToken();
}

std::vector<TKRVIndexColumn> TKRVDDLParser::ParseIndexColumns() {
  std::vector<TKRVIndexColumn> columns;
  if (!Accept(tktLeftParenthesis)) Fail(errors::IndexColumnsOpening, kOpeningExpected);
  do columns.push_back(ParseIndexColumn());
  while (Accept(tktComma));
  Expect(tktRightParenthesis, errors::IndexColumnsClosing);
  return columns;
}

TKRVIndexColumn TKRVDDLParser::ParseIndexColumn() {
  if (!IsName() && !Is(tktReservedWord)) Fail(errors::IndexColumnExpected, kFieldNameExpected);
  TKRVIndexColumn column;
  column.Name = Token.Text;
  NextToken();
  while (true) {
    if (Accept(Keyword::Desc)) {
      column.Descending = true;
    } else if (Accept(Keyword::NoCase)) {
      column.CaseInsensitive = true;
    } else if (!Accept(Keyword::Asc) && !Accept(Keyword::Case)) {
      return column;
    }
  }
}

void TKRVDDLParser::ParseColumn(TSQLColumnList& columns) {
  TSQLFieldDef field;
  if (Accept(Keyword::If)) {
    Expect(Keyword::Not, errors::AddFieldIfNot);
    Expect(Keyword::Exists, errors::AddFieldIfNotExists);
    field.IfNotExists = true;
  }
  field.Name = Token.Text;
  NextToken();
  if ((!IsName() && !Is(tktReservedWord)) || Is(tktQuotedString)) {
    Fail(errors::ColumnTypeExpected, "Field type expected, but '%s' found at line %d, column %d");
  }
  ParseColumnType(field);
  ParseColumnAttributes(columns, field);
  columns.Fields.push_back(std::move(field));
}

void TKRVDDLParser::ParseColumnType(TSQLFieldDef& field) {
  field.DataType = SQLNameToAdvancedType(Token.Text);
  if (field.DataType == AdvancedType::None) {
    Fail(errors::ColumnTypeUnknown,
         "Unknown field type '%s' at line %d, column %d" + GetTypeHint(Lexer, false));
  }
  NextToken();
  if (IsAdvancedStringOrBytesType(field.DataType)) {
    if (!Accept(tktLeftParenthesis)) Fail(errors::ColumnLengthOpening, kOpeningExpected);
    const std::string_view text = Token.Text;
    const auto parsed = std::from_chars(text.data(), text.data() + text.size(), field.Size);
    if (!Is(tktInt) || parsed.ec != std::errc()) {
      Fail(errors::ColumnLengthExpected,
           "Decimal constant expected, but '%s' found at line %d, column %d");
    }
    NextToken();
    if (!Accept(tktRightParenthesis)) Fail(errors::ColumnLengthClosing, kClosingExpected);
  } else if (IsAdvancedAutoincType(field.DataType) && Accept(tktLeftParenthesis)) {
    ParseAutoincOptions(field);
  }
}

void TKRVDDLParser::ParseAutoincOptions(TSQLFieldDef& field) {
  bool hasMinimumOfZero = false;
  while (!Accept(tktRightParenthesis)) {
    if (Is(tktNone)) FailAt(errors::ColumnOptionsEndEarly, kEndOfCommand);
    if (Accept(tktComma)) continue;
    if (Accept(Keyword::Increment)) {
      field.AutoincIncrement = ParseInteger();
    } else if (Accept(Keyword::InitialValue)) {
      field.AutoincInitialValue = ParseInteger();
    } else if (Accept(Keyword::MinValue)) {
      field.AutoincMinValue = ParseInteger();
      hasMinimumOfZero = field.AutoincMinValue == 0;
    } else if (Accept(Keyword::MaxValue)) {
      field.AutoincMaxValue = ParseInteger();
    } else if (Accept(Keyword::NoMinValue)) {
      field.AutoincMinValue = 0;
    } else if (Accept(Keyword::NoMaxValue)) {
      field.AutoincMaxValue = std::numeric_limits<int64_t>::max();
    } else if (Accept(Keyword::Cycled)) {
      field.AutoincCycled = true;
    } else if (Accept(Keyword::NoCycled)) {
      field.AutoincCycled = false;
    } else if (field.DataType == AdvancedType::AutoInc) {
      const AdvancedType type = AutoincTypeOf(SQLNameToAdvancedType(Token.Text));
      if (type == AdvancedType::None) {
        Fail(errors::AutoincTypeUnsupported,
             "Unsupported Autoinc DataType (%s) found at line %d, column %d");
      }
      field.DataType = type;
      NextToken();
    } else {
      Fail(errors::AutoincOptionUnexpected, kUnexpectedToken);
    }
  }
  if (hasMinimumOfZero && field.AutoincIncrement.value_or(1) < 0)
    field.AutoincMinValue = TKRVFieldDef::kMinimumOfZero;
}

void TKRVDDLParser::ParseColumnAttributes(TSQLColumnList& columns, TSQLFieldDef& field) {
  const auto addKey = [&](bool isPrimary) {
    TKRVIndexDef& index = columns.Indexes.emplace_back();
    index.Primary = isPrimary;
    index.Unique = !isPrimary;
    index.Columns.emplace_back().Name = field.Name;
  };
  const int32_t line = Token.LineNum;
  std::string skipped;
  while (!Is(tktRightParenthesis) && !Is(tktComma)) {
    if (Is(tktNone)) FailAt(errors::CommandEndsEarly, kEndOfCommand);
    if (Accept(Keyword::Not)) {
      if (!Is(tktReservedWord)) FailAt(errors::NotNullExpected, kEndOfCommand);
      if (!Accept(Keyword::Null)) {
        Fail(2011, "'NULL' expected (for NOT NULL), but '%s' found at line %d, column %d");
      }
      field.Required = true;
    } else if (Accept(Keyword::Null)) {
      field.Required = false;
    } else if (Accept(Keyword::BlobBlockSize)) {
      const int64_t size = ParseInteger();
      field.BlobBlockSize = std::in_range<int32_t>(size) ? static_cast<int32_t>(size) : 0;
    } else if (Accept(Keyword::BlobCompressionMode)) {
      field.BlobCompressionMode = static_cast<uint8_t>(ParseInteger());
    } else if (Accept(Keyword::BlobCompressionAlgorithm)) {
      field.BlobCompressionAlgorithm = GetCompressionAlgorithmByName(Token.Text);
      const bool isKnown = field.BlobCompressionAlgorithm != TKRVCompressionAlgorithm::None ||
                           EqualIgnoringCase(Token.Text, "NONE");
      if (!isKnown) {
        skipped.append(" ").append(KeywordText(Keyword::BlobCompressionAlgorithm));
        skipped.append(" ").append(Token.Text);
      }
      NextToken();
    } else if (Accept(Keyword::Default)) {
      if (field.DefaultValue) {
        throw EKRVException::CreateFmt(errors::DefaultDeclaredTwice,
                                       "default value for column '%s' declared twice", field.Name);
      }
      field.DefaultValue = ParseConstant();
    } else if (Accept(Keyword::MinValue)) {
      field.MinValue = ParseConstant();
    } else if (Accept(Keyword::MaxValue)) {
      field.MaxValue = ParseConstant();
    } else if (Accept(Keyword::NoMinValue)) {
      field.MinValue = TKRVVariant();
    } else if (Accept(Keyword::NoMaxValue)) {
      field.MaxValue = TKRVVariant();
    } else if (Accept(Keyword::Primary)) {
      Accept(Keyword::Key);
      addKey(true);
    } else if (Accept(Keyword::Unique)) {
      addKey(false);
    } else if (IsName() || Is(tktReservedWord)) {
      // Skips words of other SQL dialects, but not a column behind a missing comma.
      TToken next;
      Lexer.PeekNextToken(next);
      if (IsName() && !Is(tktQuotedString) && next.TokenType != tktQuotedString &&
          SQLNameToAdvancedType(next.Text) != AdvancedType::None) {
        Fail(errors::ColumnsClosing, kClosingExpected);
      }
      skipped += " " + std::string(Token.Text);
      NextToken();
    } else {
      Fail(errors::ColumnsClosing, kClosingExpected);
    }
  }
  if (skipped.empty()) return;
  columns.Notes.push_back("Line " + std::to_string(line) + ": column '" + field.Name +
                          "' is made without" + skipped + ", which has no effect here");
}

// Parses NULL, a text, or a number with its sign. Text is converted to the column's type when the
// table is made.
TKRVVariant TKRVDDLParser::ParseConstant() {
  if (Accept(Keyword::Null)) return TKRVVariant();
  const bool isNegated = AcceptSymbol("-");
  if (!isNegated) AcceptSymbol("+");
  if (Is(tktNone)) FailAt(errors::CommandEndsEarly, kEndOfCommand);
  TKRVVariant value(BaseType::String);
  if (Is(tktQuotedString) && Token.ParamValue) {
    value = *Token.ParamValue;
  } else if (Is(tktInt) || Is(tktFloat)) {
    value.SetAsString((isNegated ? "-" : "") + std::string(Token.Text));
    value.ConvertToType(Is(tktInt) ? BaseType::LargeInt : BaseType::Float);
  } else {
    value.SetAsString(Token.Text);
    if (isNegated) value.Negate();
  }
  NextToken();
  return value;
}

int64_t TKRVDDLParser::ParseInteger() {
  constexpr std::string_view kMessage = "Integer expected, but '%s' found at line %d, column %d";
  const bool isNegated = AcceptSymbol("-");
  if (!Is(tktInt)) Fail(errors::ColumnOptionNumberExpected, kMessage);
  int64_t value = 0;
  const std::string text = (isNegated ? "-" : "") + std::string(Token.Text);
  if (std::from_chars(text.data(), text.data() + text.size(), value).ec != std::errc()) {
    Fail(errors::ColumnOptionOutOfRange, kMessage);
  }
  NextToken();
  return value;
}

}  // namespace krv
