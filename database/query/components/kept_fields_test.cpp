// Fields and bookmarks that a program keeps mean the same after the data set has read its records anew.

#include <gtest/gtest.h>

#include "expect_error.h"
#include "query.h"
#include "table.h"

namespace krv {
namespace {

class KeptFields : public testing::Test {
 protected:
  void SetUp() override {
    Run("CREATE TABLE sales (id INTEGER PRIMARY KEY, region VARCHAR(9), amount LARGEINT, INDEX r "
        "(region));"
        "INSERT INTO sales VALUES (1, 'north', 5000); INSERT INTO sales VALUES (2, 'north', 10);"
        "INSERT INTO sales VALUES (3, 'south', 700)");
    query.SetInMemory(true);
  }
  void TearDown() override {
    query.Close();
    Run("DROP TABLE sales");
  }
  static void Run(std::string_view sql) {
    TKRVQuery query;
    query.SetInMemory(true);
    query.SetSQL(sql);
    query.ExecSQL();
  }
  void Show(std::string_view sql) {
    query.SetSQL(sql);
    query.Open();
  }

  TKRVQuery query;
};

TEST_F(KeptFields, StandForTheirColumnAfterEachRun) {
  Show("SELECT region, COUNT(*) AS n, SUM(amount) AS total FROM sales GROUP BY region");
  TField& count = query.FieldByName("n");
  TField& total = query.FieldByName("total");
  total.DisplayLabel = "Total";
  Run("INSERT INTO sales VALUES (4, 'north', 1)");
  for (int i = 0; i < 3; ++i) {
    query.Refresh();
    EXPECT_EQ(count.AsInteger(), 3);
    EXPECT_EQ(total.AsInteger(), 5011);
    EXPECT_EQ(&query.FieldByName("total"), &total);
  }
  EXPECT_EQ(total.DisplayName(), "Total");

  // Another statement may have the column at another place and with another type.
  Show("SELECT 'much' AS total, 7 AS x, region FROM sales");
  EXPECT_EQ(total.AsString(), "much");
  EXPECT_EQ(total.DataType, query.FieldDefs[0].DataType);
  EXPECT_EQ(total.DisplayName(), query.FieldDefs[0].Name) << "the program has closed the query";
  EXPECT_THROW(count.AsString(), EDatabaseError) << "and x isn't n";
  EXPECT_THROW(count.SetAsInteger(1), EDatabaseError);
  query.Close();
  EXPECT_TRUE(total.IsNull());
}

TEST_F(KeptFields, KeepTheirHandlersInAListThatFollowsItsMaster) {
  TKRVTable regions;
  regions.SetInMemory(true);
  regions.SetTableName("sales");
  regions.Open();
  TDataSource source;
  source.SetDataSet(&regions);
  query.RequestLive = true;
  query.SetDataSource(&source);
  Show("SELECT id, amount FROM sales WHERE region = :region");
  TField& id = query.FieldByName("id");
  TField& amount = query.FieldByName("amount");
  int validated = 0;
  amount.OnValidate = [&](TField&, const TKRVVariant& value) {
    ++validated;
    if (value.GetAsInteger() < 0) throw EDatabaseError("below zero");
  };
  regions.Last();
  EXPECT_EQ(id.AsInteger(), 3);
  query.Edit();
  EXPECT_THROW(amount.SetAsInteger(-1), EDatabaseError);
  amount.SetAsInteger(800);
  query.Post();
  EXPECT_EQ(id.AsInteger(), 3);
  EXPECT_EQ(amount.AsInteger(), 800);

  // Closing the query drops OnValidate: the variables that a handler refers to may have ended by then.
  query.Close();
  query.Open();
  query.Edit();
  amount.SetAsInteger(-1);
  query.Cancel();
  EXPECT_EQ(validated, 2);
}

TEST_F(KeptFields, OutliveAHandlerThatClosesTheirQuery) {
  query.RequestLive = true;
  Show("SELECT id, amount FROM sales");
  TField& amount = query.FieldByName("amount");
  amount.OnValidate = [&](TField&, const TKRVVariant&) {
    query.Close();
    query.Open();
  };
  query.Edit();
  EXPECT_ANY_THROW(amount.SetAsInteger(1)) << "nothing is edited any more";
  EXPECT_EQ(amount.AsInteger(), 5000);
  query.FieldByName("id").OnValidate = [&](TField&, const TKRVVariant&) { query.Close(); };
  EXPECT_ANY_THROW(query.AppendRecord({TKRVVariant(9), TKRVVariant(9)}));
}

TEST_F(KeptFields, BookmarksLeadToTheSameRow) {
  Show("SELECT region, amount FROM sales ORDER BY region, amount");
  query.Last();
  const TBookmark south = query.GetBookmark();
  Run("INSERT INTO sales VALUES (4, 'east', NULL)");
  query.Refresh();
  query.GotoBookmark(south);
  EXPECT_EQ(query.FieldByName("amount").AsInteger(), 700);
  const TBookmark again = query.GetBookmark();
  query.First();
  EXPECT_EQ(query.CompareBookmarks(south, again), 0);
  EXPECT_TRUE(query.BookmarkValid(south));
  EXPECT_GT(query.CompareBookmarks(south, query.GetBookmark()), 0);
  EXPECT_EQ(query.FieldByName("region").AsString(), "east");
  Run("UPDATE sales SET amount = 1 WHERE region = 'south'");
  query.Refresh();
  EXPECT_FALSE(query.BookmarkValid(south));
  query.Next();
  EXPECT_THROW(query.GotoBookmark(south), EDatabaseError);
  EXPECT_EQ(query.FieldByName("amount").AsInteger(), 10) << "the place stays";
}

}  // namespace
}  // namespace krv
