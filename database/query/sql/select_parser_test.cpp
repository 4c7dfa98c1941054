#include "select_parser.h"

#include <gtest/gtest.h>

#include "krv_exception.h"

namespace krv {
namespace {

// A host that parses subqueries and forgets them.
class TestHost : public TKRVExpressionHost {
  std::unique_ptr<TKRVExprNodeSubquery> ParseSubquery(TKRVLexer& lexer, bool, bool) override {
    TKRVSelectParser(lexer, *this).ParseQuery();
    struct Subquery : TKRVExprNodeSubquery {
      TKRVVariant value;
      std::vector<TKRVVariant> values;
      const TKRVVariant& GetValue() override { return value; }
      const std::vector<TKRVVariant>& GetValues() override { return values; }
      bool HasRows() override { return false; }
      bool Contains(const TKRVVariant&) override { return false; }
      bool Compares(const TKRVVariant&, TKRVExprOperator, TKRVQuantifier) override { return false; }
    };
    return std::make_unique<Subquery>();
  }
  TKRVExprNode::Ptr MakeLastAutoinc(std::string_view, bool, std::string_view) override {
    return nullptr;
  }
};

// The structure in a few signs: [LEFT join], {derived table}, (SELECT) UNION (SELECT).
std::string Describe(const TKRVQueryExpression& query);

std::string Describe(const TKRVTableReference& reference) {
  std::string text;
  if (reference.IsJoin()) {
    static constexpr const char* kTypes[] = {"CROSS", "INNER", "LEFT", "RIGHT", "FULL"};
    text = "[" + Describe(*reference.Left) + (reference.Natural ? " NATURAL " : " ") +
           kTypes[static_cast<int>(reference.JoinType)] + " " + Describe(*reference.Right);
    if (!reference.OnCondition.IsEmpty()) text += " ON";
    for (const std::string& field : reference.UsingFields) text += " USING " + field;
    text += "]";
  } else if (reference.Subquery) {
    text = "{" + Describe(*reference.Subquery) + "}";
  } else {
    if (reference.Table.InMemory) text += "MEMORY ";
    if (!reference.Table.DatabaseName.empty()) text += reference.Table.DatabaseName + ".";
    text += reference.Table.TableName;
    if (!reference.Table.Password.empty()) text += "#" + reference.Table.Password;
  }
  return reference.Pseudonym.empty() ? text : text + "=" + reference.Pseudonym;
}

std::string Describe(const std::vector<TKRVSortSpecification>& order) {
  std::string text;
  for (const TKRVSortSpecification& column : order) {
    text += text.empty() ? " ORDER " : ",";
    if (!column.TableName.empty()) text += column.TableName + ".";
    text += column.FieldName + (column.Descending ? "-" : "+");
  }
  return text;
}

std::string Describe(const TKRVSelect& select) {
  std::string text;
  if (select.Distinct) text += "DISTINCT ";
  if (select.TopCount >= 0) {
    text +=
        "TOP " + std::to_string(select.TopCount) + "@" + std::to_string(select.TopFirstRow) + " ";
  }
  for (const TKRVSelectListItem& item : select.SelectList) {
    if (!item.TableName.empty()) text += item.TableName + ".";
    text += item.IsExpression() ? "()" : item.FieldName;
    if (!item.Pseudonym.empty()) text += "=" + item.Pseudonym;
    text += " ";
  }
  if (!select.Into.TableName.empty()) {
    text += select.Into.Immediate ? "INTO! " : "INTO ";
    text += select.Into.DatabaseName + "." + select.Into.TableName + " ";
  }
  text += "FROM";
  for (const TKRVTableReference& reference : select.TableRefs) text += " " + Describe(reference);
  if (!select.WhereCondition.IsEmpty()) text += " WHERE";
  for (const TKRVFieldReference& field : select.GroupByFields) text += " BY " + field.FieldName;
  if (!select.HavingCondition.IsEmpty()) text += " HAVING";
  return text + Describe(select.SortSpecs);
}

std::string Describe(const TKRVQueryExpression& query) {
  if (query.Select) return Describe(*query.Select) + Describe(query.SortSpecs);
  static constexpr const char* kOperations[] = {"", "UNION", "EXCEPT", "INTERSECT"};
  std::string text = "(" + Describe(*query.Left) + ") " +
                     kOperations[static_cast<int>(query.Operation)] + (query.All ? " ALL" : "") +
                     (query.Corresponding ? " CORRESPONDING" : "");
  for (const std::string& field : query.CorrespondingFields) text += " " + field;
  return text + " (" + Describe(*query.Right) + ")" + Describe(query.SortSpecs);
}

// The structure that the parser builds, and the text that it leaves.
std::string Parse(const std::string& text) {
  TestHost host;
  TKRVLexer lexer(text, nullptr);
  lexer.NextCommand();
  std::string result = Describe(*TKRVSelectParser(lexer, host).ParseQuery());
  TToken rest;
  if (lexer.GetCurrentToken(rest)) result += " and then " + std::string(rest.Text);
  return result;
}

TEST(SelectParser, UnderstandsQueries) {
  const struct {
    const char* text;
    const char* query;
  } cases[] = {
      {"SELECT * FROM t", "FROM t"},
      {"SELECT DISTINCT a b, t.c AS d, e 'f', a + 1 g, t.* FROM t x",
       "DISTINCT a=b t.c=d e=f ()=g t.* FROM t=x"},
      {"SELECT TOP 10, 5 a FROM t ORDER BY t.a DESC, 2, b ASC",
       "TOP 10@5 a FROM t ORDER t.a-,2+,b+"},
      {"SELECT a INTO MEMORY IMMEDIATE db.r FROM t", "a INTO! db.r FROM t"},
      {"SELECT * FROM MEMORY t1 x PASSWORD 'p', file.t2", "FROM MEMORY t1#p=x file.t2"},
      {"SELECT * FROM t WHERE a = 1 GROUP BY a, t.b HAVING COUNT(*) > 1 extra words",
       "FROM t WHERE BY a BY b HAVING and then extra"},
      {"SELECT * FROM a JOIN b ON a.x = b.x LEFT JOIN c USING (k)",
       "FROM [[a INNER b ON] LEFT c USING k]"},
      {"SELECT * FROM a CROSS JOIN b JOIN c ON b.x = c.x", "FROM [[a CROSS b] INNER c ON]"},
      {"SELECT * FROM a NATURAL LEFT JOIN b NATURAL JOIN c JOIN d ON d.x = a.x",
       "FROM [[[a NATURAL LEFT b] NATURAL INNER c] INNER d ON]"},
      {"SELECT * FROM (a NATURAL FULL OUTER JOIN b) x", "FROM [a NATURAL FULL b]=x"},
      {"SELECT * FROM (SELECT a FROM t UNION SELECT a FROM u) s, SELECT b FROM v",
       "FROM {(a FROM t) UNION (a FROM u)}=s {b FROM v}"},
      {"SELECT a FROM t UNION ALL SELECT a FROM u INTERSECT SELECT a FROM v",
       "(a FROM t) UNION ALL ((a FROM u) INTERSECT (a FROM v))"},
      {"SELECT a FROM t MINUS CORRESPONDING BY (a, b) SELECT a FROM u EXCEPT SELECT a FROM v",
       "((a FROM t) EXCEPT CORRESPONDING a b (a FROM u)) EXCEPT (a FROM v)"},
      {"SELECT a FROM t UNION SELECT a FROM u ORDER BY a", "(a FROM t) UNION (a FROM u) ORDER a+"},
      {"SELECT a FROM t UNION (SELECT a FROM u ORDER BY a)",
       "(a FROM t) UNION (a FROM u ORDER a+)"},
      {"(SELECT a FROM t UNION SELECT a FROM u) ORDER BY a",
       "(a FROM t) UNION (a FROM u) ORDER a+"},
      // As many parentheses are closed as were opened.
      {"SELECT * FROM t WHERE (EXISTS ((SELECT a FROM u))) AND b = 1", "FROM t WHERE"},
      {"SELECT * FROM t WHERE ((SELECT MAX(a) FROM u) + 1) * 2 > 1", "FROM t WHERE"},
      {"SELECT * FROM t WHERE (SELECT MAX(a) FROM u) + 1 > b AND c IN (SELECT a FROM u) ORDER BY c",
       "FROM t WHERE ORDER c+"},
      {"SELECT * FROM t WHERE a > ALL (SELECT a FROM u) OR a = ANY ((SELECT a FROM u))",
       "FROM t WHERE"},
  };
  for (const auto& c : cases) {
    std::string query;
    try {
      query = Parse(c.text);
    } catch (const EKRVException& e) {
      query = "error " + std::to_string(e.NativeError);
    }
    EXPECT_EQ(query, c.query) << c.text;
  }
}

TEST(SelectParser, ReportsWhatItExpected) {
  const struct {
    const char* text;
    int code;
  } cases[] = {
      {"SELECT *, a FROM t", 30184},
      {"SELECT a", 30184},
      {"SELECT FROM t", 30160},
      {"SELECT TOP x a FROM t", 30158},
      {"SELECT * FROM 5", 30180},
      {"SELECT * FROM t,", 30181},
      {"SELECT * FROM t1 PASSWORD p", 30178},
      {"SELECT * FROM a LEFT b", 30171},
      {"SELECT * FROM a LEFT WHERE a = 1", 30175},
      {"SELECT * FROM a JOIN", 30176},
      {"SELECT * FROM t GROUP a", 30185},
      {"SELECT * FROM t GROUP BY a + 1", 10409},
      {"SELECT * FROM t ORDER a", 30188},
      {"SELECT * FROM t ORDER BY (a)", 30187},
      {"SELECT a INTO r FROM t UNION SELECT a FROM u", 20272},
      {"SELECT a FROM t UNION t", 30194},
  };
  for (const auto& c : cases) {
    try {
      ADD_FAILURE() << c.text << " gave " << Parse(c.text);
    } catch (const EKRVException& e) {
      EXPECT_EQ(e.NativeError, c.code) << c.text << ": " << e.what();
      EXPECT_EQ(std::string(e.what()).find("but 'p'"), std::string::npos) << "tells the password";
    }
  }
  std::string nested = "SELECT a FROM t";
  for (int i = 0; i < 1000; ++i) nested = "SELECT a FROM (" + nested + ")";
  EXPECT_THROW(Parse(nested), EKRVException);
}

}  // namespace
}  // namespace krv
