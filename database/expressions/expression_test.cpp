/*
 * Runs expression texts through the lexer and the parser, binds the result to one test row and
 * checks values, truth, column types, error messages and the key conditions offered to scans. The
 * fixture's Parse does the preparation, and Evaluate and Test turn its result into something a
 * table can state. Many tests are such tables of a text and its expected outcome, so a new case is
 * usually one more row. The row, the parameters and the latest lexer live in the fixture because
 * expressions are used after Parse has returned. GoogleTest builds a new fixture for each test, so
 * a changed row does not reach the next one.
 */
#include "expression.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "expr_aggregate.h"
#include "expression_parser.h"
#include "function_table.h"
#include "krv_exception.h"
#include "test_rows.h"

namespace krv {
namespace {

// Holds table t with a single row. Fields are numbered from 0 in the order of the Add calls, and
// tests use these numbers: Set(3, ...) changes name, and the key conditions expected of scans
// begin with them. Add new fields at the end, or those tests break.
class Expression : public testing::Test {
 protected:
  Expression() {
    rows_.Add("a", AdvancedType::Integer, "7");
    rows_.Add("b", AdvancedType::Integer, "2");
    rows_.Add("f", AdvancedType::Float, "2.5");
    rows_.Add("name", AdvancedType::String, "Smith");
    rows_.Add("date", AdvancedType::Date, "2024-03-15");
    // An empty text for a number gives NULL, which the conditions below confirm with nothing IS
    // NULL. It serves the cases about missing values.
    rows_.Add("nothing", AdvancedType::Integer, "");
    rows_.Add("empty", AdvancedType::String, "");
    rows_.Add("flag", AdvancedType::Logical, "true");
    rows_.Add("text", AdvancedType::Memo, "a long story");
    // Does not fit in 32 bits, so arithmetic and comparisons with it need the larger integer type.
    rows_.Add("big", AdvancedType::LargeInt, "5000000000");
  }

  // Returns the expression bound and ready to compute. Errors in the text come out as exceptions,
  // which the tests collect with MessageOf.
  TKRVExpression Parse(const std::string& text, bool isCondition, TComparisonOptions options = {}) {
    // Replaces the lexer of the previous call. It stays in the fixture so that Evaluate can ask it
    // what the parser left unread.
    lexer_ = std::make_unique<TKRVLexer>(text, &params_);
    lexer_->NextCommand();
    // The null host makes the parser treat the text like a filter, so a subquery is an error here.
    TKRVExpressionParser parser(*lexer_, nullptr, options);
    TKRVExpression expression(isCondition ? parser.ParseCondition() : parser.ParseExpression());
    expression.Bind({&rows_});
    return expression;
  }
  // The value as text, and what the parser left of the text.
  std::string Evaluate(const std::string& text) {
    TKRVExpression expression = Parse(text, false);
    // The parser reports a text that begins with no value by an empty expression, not by an
    // exception. The reserved word date without brackets is such a case.
    if (expression.IsEmpty()) return "no value";
    const TKRVVariant& value = expression.GetValue();
    std::string result = value.IsNull() ? "<null>" : value.GetAsString();
    TToken rest;
    // ParseExpression stops behind the first complete value, so "a b" yields "7 and then b".
    if (lexer_->GetCurrentToken(rest)) result += " and then " + std::string(rest.Text);
    return result;
  }
  TTruth Test(const std::string& text, TComparisonOptions options = {}) {
    // Asks for the truth and not for IsTrue, because the tables tell False from Unknown.
    return Parse(text, true, options).Root()->GetTruth();
  }
  // Turns an exception into text that can be compared. Exceptions of other types pass through and
  // fail the test in GoogleTest.
  static std::string MessageOf(const std::function<void()>& action) {
    try {
      action();
      return "no error";
    } catch (const EKRVException& e) {
      return e.what();
    }
  }

  TTestRows rows_{"t"};
  TKRVSQLParams params_;
  std::unique_ptr<TKRVLexer> lexer_;
};

// Some results show the rules behind them. Integers divide without a fraction: 7 / 2 * 3 is 3 * 3
// = 9. Concatenation binds closer than plus: a + b || name joins 2 and Smith first and then puts 7
// in front. ROUND takes halves to the even neighbour, 2 + 4 = 6. An integer sum beyond 2147483647
// goes on in a larger type. NULL counts as nothing on the left of plus, but on the right it makes
// the sum NULL. Day 75 is 31 + 29 + 15, in a leap year.
TEST_F(Expression, ComputesValues) {
  const struct {
    const char* text;
    const char* value;
  } cases[] = {
      {"1 + 2 * 3 - 4", "3"},
      {"a - b - 1", "4"},
      {"a / b * 3", "9"},
      {"-a + 1", "-6"},
      {"a - -b * - 3 + +1", "2"},
      {"(a + b) * 2", "18"},
      {"a * -1", "-7"},
      {"a + f", "9.5"},
      {"2147483646 + 1", "2147483647"},
      {"2147483647 + 1", "2147483648"},
      {"big + 1", "5000000001"},
      {"nothing + 5", "5"},
      {"5 + nothing", "<null>"},
      {"5 * nothing", "<null>"},
      {"t.a", "7"},
      {"[date]", "2024-03-15"},
      {"t.date", "2024-03-15"},
      {"'ab' || 'cd'", "abcd"},
      {"'ab' + 'cd'", "abcd"},
      {"1 + 2 || 'x'", "12x"},
      {"a + b || name", "72Smith"},
      {"name + '!'", "Smith!"},
      {"empty || name", "Smith"},
      {"empty || 20 || 7", "207"},
      {"'' || 20 || empty", "20"},
      {"name || empty", "Smith"},
      {"''", "<null>"},
      {"\"text\"", "text"},
      {"ABS(-3) + SQR(a) + SQRT(4)", "54"},
      {"ROUND(2.5) + ROUND(3.5)", "6"},
      {"CEIL(f) * 10 + FLOOR(f)", "32"},
      {"POWER(2, 10)", "1024"},
      {"ACOS(1.0000000000000002) + ASIN(-1.0000000000000002) / ASIN(-1)", "1"},
      {"SIGN(-f)", "-1"},
      {"UPPER(name) || LOWER('ABC')", "SMITHabc"},
      {"TRIM('  x ') || '|' || LTRIM(' y ') || '|' || RTRIM(' z ')", "x|y | z"},
      {"LENGTH(name) + LENGTH(empty)", "5"},
      {"LENGTH(text)", "12"},
      {"POS('it', name)", "3"},
      {"POSITION('no' IN name)", "0"},
      {"SUBSTRING('abcdef' FROM 2 FOR 3)", "bcd"},
      {"SUBSTRING('abcdef', 4)", "def"},
      {"SUBSTRING(name, 9)", "<null>"},
      {"SUBSTRING(name, nothing)", "<null>"},
      {"SUBSTRING(name, 1, nothing)", "<null>"},
      {"POS('x', empty) + POS('it', 'xit')", "2"},
      {"ABS(nothing) * SQRT(nothing)", "<null>"},
      {"POWER(2, nothing)", "<null>"},
      {"CAST('12' AS INTEGER) + 1", "13"},
      {"CAST('abcdef' AS CHAR(3))", "abc"},
      {"CAST(NULL, INTEGER)", "<null>"},
      {"CASE a WHEN 1 THEN 'one' WHEN 7 THEN 'seven' END", "seven"},
      {"CASE name WHEN 'SMITH' THEN 1 ELSE 2 END", "1"},
      {"CASE NULL WHEN NULL THEN 1 END", "1"},
      {"CASE WHEN nothing > 1 THEN 1 WHEN a > 1 THEN 2 END", "2"},
      {"CASE WHEN b = 0 THEN a / b WHEN TRUE THEN NULL ELSE a / 0 END", "<null>"},
      {"CASE WHEN FALSE THEN 1 END", "<null>"},
      {"TODATE('05/03/07', 'MM/DD/YY')", "2007-05-03"},
      {"TOSTRING([date], 'D.M.YYYY')", "15.3.2024"},
      {"TOSTRING([date] FROM 'DY')", "75"},
      {"TOSTRING(CAST('13:05' AS TIME), 'HH24:NN')", "13:05"},
      {"MIMETOBIN('aGVsbG8=')", "hello"},
      {"MIMETOBIN('')", "<null>"},
      {"flag", "True"},
      {"TRUE", "True"},
      // The parser leaves the text behind the value.
      {"a b", "7 and then b"},
      {"date", "no value"},
  };
  for (const auto& c : cases) {
    // The inner check compares the values. The outer one reports an exception together with its
    // text, so that one failing row does not keep the rest of the table from running.
    EXPECT_EQ(MessageOf([&] { EXPECT_EQ(Evaluate(c.text), c.value) << c.text; }), "no error")
        << c.text;
  }
}

// Comparisons with NULL give False, and NOT makes that True, whereas IN gives Unknown for a tested
// NULL. Unknown then follows three-valued logic: AND with False is False, AND with True stays
// Unknown, and OR with True is True. Case matters for = and LIKE here, but not for IN and BETWEEN:
// name = 'smith' is False and name IN ('SMITH') is True. AND binds closer than OR unless
// parentheses say otherwise.
TEST_F(Expression, AnswersConditions) {
  using enum TTruth;
  const struct {
    const char* text;
    TTruth answer;
  } cases[] = {
      {"a = 7", True},
      {"7 > a", False},
      {"3 < (a + b)", True},
      {"(a + b) > 3", True},
      {"((a + b)) * 2 = 18 AND (b) + 1 = (3)", True},
      {"(a * b) IN (2, 14)", True},
      {"NOT (a + b) IN (9)", False},
      {"(a) BETWEEN 0 AND 7 AND (nothing) IS NULL", True},
      {"(name || 'x') LIKE 'Sm%x' AND ('Sm') || 'ith' = name", True},
      {"((a = 7)) AND ((a) = 7 OR b = 9) IS TRUE", True},
      {"(a + CASE WHEN (a) = 7 THEN 1 ELSE 2 END) = 8", True},
      {"a <> b AND a >= 7 AND b <= 2", True},
      {"f = 2.5 AND f > 2 AND big > 4999999999", True},
      {"name = 'smith'", False},
      {"name = 'Smith' AND name < 'Smithy' AND name > 'Smit'", True},
      {"[date] = '2024-03-15' AND [date] > '2024-03-14'", True},
      {"a = 1 OR b = 2 AND a = 7", True},
      {"(a = 1 OR b = 2) AND a = 8", False},
      {"nothing = 1", False},
      {"nothing <> 1", False},
      {"NOT nothing = 1", True},
      {"nothing = NULL", True},
      {"NULL <> a", True},
      {"name = ''", False},
      {"empty = ''", True},
      {"nothing IS NULL AND a IS NOT NULL", True},
      {"nothing = 1 IS UNKNOWN", False},
      {"a = 1 IS FALSE", True},
      {"a = 7 IS NOT TRUE", False},
      {"flag = TRUE", True},
      {"a IN (1, 7)", True},
      {"a NOT IN (1 2 3)", True},
      {"a IN (9, 3, 7, 1, 12, 4, 8, 6)", True},
      {"a NOT IN (9, 3, 5, 1, 12, 4, 8, 6)", True},
      {"a / 2.0 IN (9, 3, 5, 1, 12, 4, 8, 6)", False},
      {"name IN ('x', 'B', 'SMITH', 'c', 'A', 'z', 'D', 'e')", True},
      {"name IN ('SMITH')", True},
      {"nothing IN (1)", Unknown},
      {"a = 7 AND nothing IN (1)", Unknown},
      {"a = 1 AND nothing IN (1)", False},
      {"a = 7 OR nothing IN (1)", True},
      {"a BETWEEN 7 AND 9 AND b = 2", True},
      {"name NOT BETWEEN 'SMITH' AND 'smith'", False},
      {"name LIKE 'Sm%'", True},
      {"name LIKE 'sm%'", False},
      {"name NOT LIKE '_mith'", False},
      {"name LIKE 'S%%%h%%'", True},
      {"name LIKE '______%'", False},
      {"name LIKE UPPER('s') || '%TH' OR POS('a blacksmith', name) > 0", False},
      {"text LIKE '%long%'", True},
      {"TRUE", True},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(MessageOf([&] { EXPECT_EQ(Test(c.text), c.answer) << c.text; }), "no error")
        << c.text;
  }
  // Both texts below start with a new lexer, so the single parameter serves each of them. NaN
  // equals no number but ranks above 2.5, whereas in C++ both comparisons would be false.
  params_.Add().SetAsDouble(NAN);
  EXPECT_EQ(Test("f = ?"), False);
  EXPECT_EQ(Test("f < ?"), True) << "as indexes order them";
  // These run with both options on. An asterisk limits the comparison to the beginning of the
  // name: for name > 'sl*' the first two letters Sm are compared with sl, regardless of case. An
  // asterisk on the left works the same way, with the operator mirrored. The beginning SMITHY is
  // longer than Smith and is not found. LIKE keeps its own rules: without a percent sign 'sM' must
  // match the whole name.
  const struct {
    const char* text;
    TTruth answer;
  } filters[] = {
      {"name = 'SM*'", True},        {"name = 'SM'", False},     {"name = 'SMITHY*'", False},
      {"'smithy*' <> name", True},   {"'sm*' = name", True},     {"name > 'sl*'", True},
      {"name <= 'Sm*'", True},       {"'SN*' > name", True},     {"name = '*'", True},
      {"nothing = '*'", True},       {"nothing <> '*'", False},  {"a = '7*'", True},
      {"[date] = '2024-03*'", True}, {"name LIKE 'sM%H'", True}, {"name LIKE 'sM'", False}};
  for (const auto& c : filters)
    EXPECT_EQ(Test(c.text, {.CaseInsensitive = true, .PartialCompare = true}), c.answer) << c.text;

  TKRVExpression condition = Parse("a <> 0", true);
  // The expression is already bound and reads the row when it is evaluated, so the change takes
  // effect without parsing again. Before it, a is 7 and the condition would hold.
  rows_.SetMissing(true);
  EXPECT_FALSE(condition.IsTrue()) << "the missing partner of an outer join is null";
}

// Compares two ways to ask the same question, an asterisk and LIKE with a percent sign, on random
// words.
TEST_F(Expression, FindsTextsByTheirBeginning) {
  // The fixed seed repeats the same words in each run, so a failure can be reproduced.
  std::mt19937 random(3);
  const auto makeWord = [&] {
    std::string word;
    // Up to four letters out of just three, two of which differ in case alone. Such words often
    // begin alike, which random texts from a whole alphabet would rarely do.
    for (size_t size = random() % 5; size > 0; --size) word += "aAb"[random() % 3];
    return word;
  };
  for (int i = 0; i < 3000; ++i) {
    const std::string word = makeWord(), beginning = makeWord();
    rows_.Set(3, word);
    // Odd rounds ignore case and even ones respect it, so both settings get 1500 pairs.
    const bool ignoresCase = i % 2;
    const TComparisonOptions options{.CaseInsensitive = ignoresCase, .PartialCompare = true};
    const bool isFound = Test("name = '" + beginning + "*'", options) == TTruth::True;
    // An empty beginning has to find the word whatever it is, the empty word included. LIKE
    // decides the other pairs.
    EXPECT_EQ(isFound,
              beginning.empty() || Test("name LIKE '" + beginning + "%'", options) == TTruth::True)
        << word << " " << beginning << ignoresCase;
  }
}

// ParseFilter needs no row: the error has to come from reading the text, before a field is bound.
TEST_F(Expression, AFilterNumbersNoRows) {
  EXPECT_EQ(MessageOf([] { TKRVExpression::ParseFilter("ROWNUM < 3"); }),
            "A filter cannot use ROWNUM - Native error: 30603");
}

// Group 0 collects 1, 2000000000, NULL and 2000000000 for a; group 1 collects 5 four times.
// COUNT(a) skips the NULL and gives 3, and the sum 4000000001 no longer fits in 32 bits. In SUM(a
// * 0.5 + 1) the NULL row still adds 1, because NULL + 1 is 1: 1.5 + 1000000001 + 1 + 1000000001 =
// 2000000004.5. For the fives it is 4 * 3.5 = 14.
TEST_F(Expression, Aggregates) {
  const struct {
    const char* text;
    const char* value;
    const char* fives;  // the same of a group of fives
    AdvancedType type;
  } cases[] = {
      {"COUNT(*)", "4", "4", AdvancedType::LargeInt},
      {"COUNT(a)", "3", "4", AdvancedType::LargeInt},
      {"COUNT(DISTINCT a)", "2", "1", AdvancedType::LargeInt},
      {"SUM(a)", "4000000001", "20", AdvancedType::LargeInt},
      {"SUM(a * 0.5 + 1)", "2000000004.5", "14", AdvancedType::Float},
      {"AVG(a * 1.0) * 3", "4000000001", "15", AdvancedType::Float},
      {"MIN(a) + MAX(a)", "2000000001", "10", AdvancedType::LargeInt},
  };
  for (const auto& c : cases) {
    TKRVExpression expression = Parse(c.text, false);
    EXPECT_TRUE(expression.IsAggregated());
    std::vector<TKRVExprNodeAggregated*> aggregates;
    // Collects the aggregates and binds their arguments to the row. MIN(a) + MAX(a) needs both of
    // its aggregates here, so answering false at the first must not end the whole walk.
    expression.ForEachNode([&](TKRVExprNode& node) {
      auto* aggregate = dynamic_cast<TKRVExprNodeAggregated*>(&node);
      if (!aggregate) return true;
      aggregate->BindArgument({&rows_});
      aggregates.push_back(aggregate);
      return false;
    });
    // Two groups, which take turns.
    for (const char* value : {"1", "2000000000", "", "2000000000"}) {
      for (const size_t group : {0, 1}) {
        // Field 0 is a. The row changes before the aggregates read it, and both groups feed the
        // same aggregate objects, so mixed-up group states would show in the results.
        rows_.Set(0, group == 0 ? value : "5");
        for (auto* aggregate : aggregates) aggregate->Accumulate(group);
      }
    }
    // Returns to group 0 at the end, to see that selecting and reading group 1 leaves the first
    // result intact.
    for (const size_t group : {0, 1, 0}) {
      for (auto* aggregate : aggregates) aggregate->SelectGroup(group);
      EXPECT_EQ(expression.GetValue().GetAsString(), group == 0 ? c.value : c.fives) << c.text;
    }
    EXPECT_EQ(expression.Root()->GetDataType(), c.type) << c.text;
  }
}

// Sizes of joined texts add up: name takes 20 characters and an integer 11, enough for
// -2147483648, so name || a needs 31 and a || b needs 22. A memo has size 0, and joining with one
// gives a memo. SUBSTRING of a memo becomes a short text if its length is a small constant; with a
// length from a column or a huge one it stays a memo. MONTH needs 9 characters, as September does.
TEST_F(Expression, KnowsTheColumnThatHoldsItsValues) {
  const struct {
    const char* text;
    AdvancedType type;
    size_t size;
  } cases[] = {
      {"a + f", AdvancedType::Float, 0},
      {"name + name", AdvancedType::String, 40},
      {"name + a", AdvancedType::String, 31},
      {"name || 'abc'", AdvancedType::String, 23},
      {"name || a", AdvancedType::String, 31},
      {"a || b", AdvancedType::String, 22},
      {"UPPER(name)", AdvancedType::String, 20},
      {"UPPER(text)", AdvancedType::Memo, 0},
      {"a || text", AdvancedType::Memo, 0},
      {"text + text", AdvancedType::Memo, 0},
      {"SUBSTRING(text, 1, 5)", AdvancedType::String, 5},
      {"SUBSTRING(text, 1, a)", AdvancedType::Memo, 0},
      {"SUBSTRING(text, 1, 2000000000)", AdvancedType::Memo, 0},
      {"SUBSTRING([date], 1, 4)", AdvancedType::String, 26},
      {"CAST(name AS VARCHAR(a))", AdvancedType::String, 20},
      {"CAST(a AS VARCHAR)", AdvancedType::String, 11},
      {"CASE a WHEN 1 THEN 'one' ELSE name END", AdvancedType::String, 20},
      {"CASE a WHEN 1 THEN text ELSE a END", AdvancedType::Memo, 0},
      {"CASE a WHEN 1 THEN flag ELSE NULL END", AdvancedType::Logical, 0},
      {"CASE a WHEN 1 THEN CAST(f AS MONEY) ELSE 0 END", AdvancedType::Currency, 0},
      {"CASE a WHEN 1 THEN CAST(a AS SHORTINT) ELSE CAST(a AS WORD) END", AdvancedType::Integer, 0},
      {"TOSTRING([date], 'MONTH')", AdvancedType::String, 9},
      {"LENGTH(name)", AdvancedType::Integer, 0},
      {"-CAST(a AS BYTE)", AdvancedType::LargeInt, 0},
      {"CAST(a AS WORD) - CAST(b AS WORD)", AdvancedType::LargeInt, 0},
      {"[date] - [date]", AdvancedType::LargeInt, 0},
      {"[date] - NOW + 1", AdvancedType::Float, 0},
  };
  for (const auto& c : cases) {
    TKRVExpression expression = Parse(c.text, false);
    EXPECT_EQ(expression.Root()->GetDataType(), c.type) << c.text;
    EXPECT_EQ(expression.Root()->GetDataSize(), c.size) << c.text;
  }
  TKRVExpression mixed = Parse("CASE WHEN a = 7 THEN 1 ELSE 'x' END", false);
  // Asks for the size before the value, in the order of someone who creates the column first. The
  // branch taken holds the number 1, yet it must come out as text like the other branch.
  mixed.Root()->GetDataSize();
  EXPECT_TRUE(mixed.GetValue().IsString()) << "all branches yield the type of the column";
}

// Walks the function table itself, so a new row is tested without a change here, as long as its
// function accepts one of the argument lists below.
TEST_F(Expression, FunctionsAreWhatTheirRowsSay) {
  for (const TFunction& function : kFunctions) {
    const std::string name(KeywordText(function.Word));
    EXPECT_TRUE(IsFunctionName(function.Word)) << name << " can't be a column's name any more";
    // An aggregate has no value until rows are accumulated and a group is selected, which this
    // loop does not do.
    if (function.Kind == TFunctionKind::Aggregate) continue;
    // f / 5 is 0.5, which lies within the range from -1 to 1 that ACOS and ASIN accept and also
    // suits SQRT.
    const char* const numbers = function.Arguments > 1 ? "(f, f)" : "(f / 5)";
    TKRVExpression expression =
        Parse(name + (function.Kind == TFunctionKind::Text ? "('x')" : numbers), false);
    // The type announced before evaluation must be the type of the computed value.
    EXPECT_EQ(expression.GetValue().DataType(),
              AdvancedTypeToBaseType(expression.Root()->GetDataType()))
        << name;
  }
}

// Compares whole messages, so wording, position and error number are all fixed by this table. For
// (a + b) AND a = 7 the position is that of the parenthesis, since the parser returns there once
// no predicate follows. At the end of the text the last token gives the position: column 7 for a =
// 1 AND. If a text is accepted, MessageOf yields "no error" and the row fails.
TEST_F(Expression, ReportsErrorsWhereTheyAre) {
  const struct {
    const char* text;
    const char* message;
  } cases[] = {
      {"(a + b)",
       "Boolean expression expected, but '(' found at line 1, column 1 - Native error: 30066"},
      {"(a + b) AND a = 7",
       "Boolean expression expected, but '(' found at line 1, column 1 - Native error: 30066"},
      {"a > date",
       "Expression expected, but 'date' found at line 1, column 5. It is a reserved word: a "
       "column of that name is written [date] - Native error: 30066"},
      {"flag",
       "Boolean expression expected, but 'flag' found at line 1, column 1. A column is compared, "
       "as "
       "in paid = TRUE or stock <> 0 - Native error: 30066"},
      {"a = 1 AND",
       "Boolean expression expected, but '' found at line 1, column 7 - Native error: 30066"},
      {"a = 1 - FOO(2)",
       "Expression expected, but 'FOO' found at line 1, column 9 - Native error: 30066"},
      {"name = 'x' || (FOO(2))",
       "Expression expected, but 'FOO' found at line 1, column 16 - Native error: 30066"},
      {"a = 2 * 'x'",
       "Not numeric argument in numeric operator '*'. For a text, write CAST(text AS DATE) or "
       "CAST(text AS FLOAT) - Native error: 30126"},
      {"name = 'x' || LENGTH(name)",
       "String argument expected for function '||', but 'LENGTH' found at line 1, column 15. Put "
       "a computed number in parentheses, as in 'No. ' || (ROUND(a)) - Native error: 30092"},
      {"UPPER(name)",
       "Boolean expression expected, but 'UPPER' found at line 1, column 1 - Native error: 30066"},
      {"EXISTS a",
       "Token 'SELECT' expected, but 'a' found at line 1, column 8 - Native error: 30066"},
      {"SUM(1 + COUNT(a)) = 3", "Function 'COUNT' cannot be used here - Native error: 30609"},
      {"a != 1",
       "Unexpected token '!' found at line 1, column 3. Instead of !, write a <> b - "
       "Native error: 30066"},
      {"a IN (1, )",
       "Expression expected, but ')' found at line 1, column 10 - Native error: 30066"},
      {"a = 1 IS 5",
       "Token 'TRUE, FALSE or UNKNOWN' expected, but '5' found at line 1, column 10 - Native "
       "error: 30067"},
      {"unknown_field = 1", "Field 'unknown_field' not found - Native error: 30115"},
      {"SUBSTRING('abc' 2) = 'x'",
       "Token ',' or 'from' expected, but '2' found at line 1, column 17 - Native error: 30100"},
      {"CAST(a AS FOO) = 1",
       "Cannot convert an expression to specified type: 'FOO' at line 1, column 11 - Native "
       "error: 30077"},
      {"CAST(a AS BLOB) = 1",
       "Cannot convert an expression to specified type: 'BLOB' at line 1, column 11 - Native "
       "error: 30077"},
      {"CASE a WHEN 1 THEN 'a'",
       "Token 'END' expected, but '' found at line 1, column 20 - Native error: 30472"},
      {"TOSTRING([date], name) = 'x'",
       "Const DateFormat string expected, but 'name' found at line 1, column 18 - Native error: "
       "30096"},
      {"a = (SELECT b FROM t)",
       "A filter cannot hold a subquery: '(' found at line 1, column 5 - Native error: 30603"},
      {"a = 99999999999999999999",
       "'99999999999999999999' is out of range for LARGEINT at line 1, column 5 - Native error: "
       "30051"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(MessageOf([&] { Test(c.text); }), c.message) << c.text;
  }
  const std::string deep = std::string(100000, '(') + "a = 1" + std::string(100000, ')');
  // Compares just the beginning of the message; find gives 0 if it starts with these words. The
  // parser has to refuse the text at a limited depth, before the recursion uses up the stack.
  EXPECT_EQ(MessageOf([&] { Test(deep); }).find("SQL is nested too deeply"), 0u);
}

// The 200 levels make repeated reading visible: if a level read its content twice, the work would
// double with each one and the test would not finish. The expected value is Smith, then 200 times
// 7, then x.
TEST_F(Expression, ReadsEachTokenOnce) {
  // Every level is a sum until the last one turns out to be text.
  const size_t depth = 200;
  std::string text = "name";
  for (size_t i = 0; i < depth; ++i) text = "(" + text + " + a)";
  EXPECT_EQ(Evaluate(text + " || 'x'"), "Smith" + std::string(depth, '7') + "x");
  // Only the text behind the last parenthesis shows whether the parentheses hold a condition or a
  // value.
  EXPECT_EQ(Test(text + " <> 'x'"), TTruth::True);
}

// Conditions appear in the order in which they are found; 2 < b is turned round to b > 2, and 1 +
// 1 is computed first. An upper bound brings "> null" with it, because NULL lies below all values
// in an index. Comparing with NULL gives "< null", which no entry meets. Nothing is offered for a
// < 2.5, as an integer key cannot say it, nor for a text of 25 characters on a column of 20. In a
// BETWEEN 2 AND b the lower bound alone is usable.
TEST_F(Expression, OffersScansItsComparisons) {
  const struct {
    const char* text;
    const char* comparisons;  // field number, relation, key
  } cases[] = {
      {"a = 5 AND 2 < b", "0 = 5; 1 > 2; "},
      {"a = 1 + 1 AND (b <= 3 AND b >= 1)", "0 = 2; 1 <= 3; 1 > null; 1 >= 1; "},
      {"a = 1 OR b = 2", ""},
      {"a <> 1", ""},
      {"a = b", ""},
      {"a < 2.5 AND a > 2.0", "0 > 2; "},
      {"a = '5' AND a < '5'", "0 = 5; 0 < 5; 0 > null; "},
      {"f = '2.5'", ""},
      {"UPPER(name) > 'M'", "3 >= M ignoring case; "},
      {"name = 'longer than the column is'", ""},
      {"[date] = '2024-03-15'", "4 = 2024-03-15; "},
      {"nothing IS NULL AND a IS NOT NULL", "5 = null; 0 > null; "},
      {"a BETWEEN 2 AND b", "0 >= 2 ignoring case; "},
      {"a = 1 + NULL AND UPPER(name) > LOWER(NULL)", "0 < null; 3 < null; "},
  };
  // Indexed by the numeric value of the relation, so the order must match that of TKRVKeyRelation.
  static constexpr const char* kRelations[] = {"any", "=", "<", ">", "<=", ">="};
  for (const auto& c : cases) {
    std::vector<TKRVFieldComparison> found;
    // Must outlive the list: the comparisons found point to keys that the expression owns, and
    // another call of ListComparisons clears them.
    const TKRVExpression condition = Parse(c.text, true);
    condition.ListComparisons(found);
    std::string text;
    for (const TKRVFieldComparison& comparison : found) {
      text += std::to_string(comparison.FieldNo) + " " +
              kRelations[static_cast<size_t>(comparison.Relation)] + " " +
              (comparison.Value->IsNull() ? "null" : comparison.Value->GetAsString()) +
              (comparison.IgnoreCase ? " ignoring case; " : "; ");
    }
    EXPECT_EQ(text, c.comparisons) << c.text;
  }
}

// The numbers of all choices stand in one row: b = 1 AND (a = 5 OR a = 7) AND b IN (2) offers two
// choices, the first with two ways and the second with one. b > 2 AND b < 7 counts 3, as the upper
// bound also excludes NULL. One way without a key drops its whole choice, since rows it accepts
// could be missed: a IN (5, b) offers nothing.
TEST_F(Expression, OffersScansItsAlternatives) {
  const struct {
    const char* text;
    std::vector<size_t> comparisons;  // of each alternative, that of the second choice behind them
  } cases[] = {
      {"a = 5", {}},
      {"a IN (5, 6)", {1, 1}},
      {"a NOT IN (5, 6)", {}},
      {"a IN (5, b)", {}},
      {"a IN (5, 1 + NULL)", {1, 1}},
      {"a = 5 OR b > 2 AND b < 7 OR (a IN (1, 2))", {1, 3, 1, 1}},
      {"a = 5 OR a <> 7", {}},
      {"b = 1 AND (a = 5 OR a = 7) AND b IN (2)", {1, 1, 1}},
  };
  for (const auto& c : cases) {
    std::vector<TKRVAlternatives> found;
    const TKRVExpression condition = Parse(c.text, true);
    condition.ListAlternatives(found);
    std::vector<size_t> counts;
    for (const TKRVAlternatives& alternatives : found) {
      for (const auto& comparisons : alternatives) counts.push_back(comparisons.size());
    }
    EXPECT_EQ(counts, c.comparisons) << c.text;
  }
}

// Joins give copies of conditions to their tables.
TEST_F(Expression, CopiesGiveTheSameValues) {
  for (const char* const text :
       {"a - b * 2 + f", "name || ' ' || a", "UPPER(name)", "CAST(a AS VARCHAR(3))",
        "CASE a WHEN '7' THEN name ELSE 'none' END", "CASE WHEN a > b THEN 1 END",
        "TOSTRING([date], 'DD.MM.YYYY')", "TODATE('15.03.2024', 'DD.MM.YYYY')", "CURRENT_DATE"}) {
    const TKRVExpression expression = Parse(text, false);
    // The copy is not bound again, so it has to keep what binding gave the original and read the
    // same row.
    const TKRVExprNode::Ptr copy = expression.Root()->Copy();
    // Ends the test at once if there is no copy, because the next line dereferences it.
    ASSERT_TRUE(copy) << text;
    EXPECT_EQ(copy->GetValue().GetAsString(), expression.Root()->GetValue().GetAsString()) << text;
  }
}

// Follows a condition of four parts as it is divided between two tables and joined again. t is the
// table of the fixture, u the other table, and v stands for an enclosing query.
TEST_F(Expression, GivesAwayConditionsThatApplyElsewhere) {
  TTestRows others("u");
  others.Add("k", AdvancedType::Integer, "7");
  TTestRows outside("v");
  outside.Add("z", AdvancedType::Integer, "1");

  lexer_ = std::make_unique<TKRVLexer>("t.a = 7 AND u.k = 7 AND z = 1 AND name = 'Smith'", nullptr);
  lexer_->NextCommand();
  TKRVExpression condition(TKRVExpressionParser(*lexer_).ParseCondition());
  // Binds z = 1 alone and beforehand. z is found in the second set of rows, which marks it as a
  // value from outside, so the condition can go along to u. The other three parts are still
  // unbound when they are divided.
  condition.Root()->Children[2]->Bind({&rows_, &outside});
  // Moves out the parts for which the function answers true. t.a = 7 and name = 'Smith' remain
  // behind.
  TKRVExpression moved =
      condition.TakeConditions([&](TKRVExprNode& node) { return node.AppliesTo(others); });
  EXPECT_EQ(moved.Root()->Children.size(), 2u) << "u.k = 7, and z = 1 of the enclosing query";
  EXPECT_EQ(condition.Root()->Children.size(), 2u);
  // The parts taken now read other rows, so they need a binding to u and the enclosing row before
  // they can be evaluated.
  moved.Bind({&others, &outside});
  EXPECT_TRUE(moved.IsTrue());
  moved.AndWith(std::move(condition));
  // The two and two parts end up side by side under one AND; a nested AND would give a smaller
  // number here.
  EXPECT_EQ(moved.Root()->Children.size(), 4u);
}

}  // namespace
}  // namespace krv
