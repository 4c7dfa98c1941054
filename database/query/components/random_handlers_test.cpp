// Event handlers do whatever comes to mind: close, move, edit and copy. Whatever they do is refused
// or done, and the components go on working.

#include <gtest/gtest.h>

#include <functional>
#include <initializer_list>
#include <iterator>
#include <random>

#include "database_session.h"
#include "query.h"
#include "table.h"

namespace krv {
namespace {

class RandomHandlers : public testing::TestWithParam<unsigned> {
 protected:
  void SetUp() override {
    query.SetInMemory(true);
    query.SetSQL(
        "CREATE TABLE makers (id INTEGER PRIMARY KEY, name VARCHAR(20), note MEMO);"
        "CREATE TABLE parts (id INTEGER PRIMARY KEY, maker INTEGER, name VARCHAR(20), note MEMO,"
        " INDEX by_maker (maker))");
    query.ExecSQL();
    for (TKRVTable* table : {&makers, &parts}) {
      table->SetInMemory(true);
      table->AddCalculatedField({.Name = "Short", .DataType = ftString, .Size = 3});
    }
    makers.SetTableName("makers");
    parts.SetTableName("parts");
    parts.AddLookupField({.Name = "MakerName", .DataType = ftString, .Size = 5},
                         {"maker", &makers, "id", "name"});
    parts.SetIndexName("by_maker");
    for (int i = 0; i < 12; ++i) {
      query.SetSQL("INSERT INTO makers VALUES (" + std::to_string(i) + ", 'maker', 'a note');" +
                   "INSERT INTO parts VALUES (" + std::to_string(i) + ", " + std::to_string(i / 3) +
                   ", 'part', 'another')");
      query.ExecSQL();
    }
    source.SetDataSet(&makers);
  }
  void TearDown() override {
    mayAct_ = false;
    parts.Cancel();
    source.SetDataSet(nullptr);
    makers.Cancel();
    for (TDataSet* set : std::initializer_list<TDataSet*>{&parts, &makers, &query}) set->Close();
    query.SetSQL("DROP TABLE makers; DROP TABLE parts; DROP TABLE copy");
    query.ExecSQL();
  }

  size_t Below(size_t limit) { return random_() % limit; }

  void Do(TKRVDataSet& set) {
    TKRVVariant number;
    number.SetAsInteger(static_cast<int32_t>(Below(14)));
    std::string log;
    if (Below(2)) set.Open();
    const std::function<void()> operations[] = {
        [&] { set.Close(); },
        [&] { makers.Close(); },
        [&] { DefaultSession().FindDatabase("MEMORY")->Close(); },
        [&] { set.Next(); },
        [&] { set.Prior(); },
        [&] { set.First(); },
        [&] { set.Last(); },
        [&] { set.Edit(); },
        [&] { set.Append(); },
        [&] { set.Insert(); },
        [&] { set.Post(); },
        [&] { set.Cancel(); },
        [&] { set.Refresh(); },
        [&] { set.Delete(); },
        [&] { set.FieldByName("name").SetAsString("another name"); },
        [&] { set.FieldByName("note").SetAsString(std::string(Below(9000), 'n')); },
        [&] { set.CreateBlobStream(set.FieldByName("note"), bmReadWrite)->SetSize(5); },
        [&] { set.Locate("id", {number}); },
        [&] { set.Lookup("id", {number}, "name;note;Short"); },
        [&] { set.SetFilter(Below(2) ? "id < 9" : ""); },
        [&] { set.SetFiltered(Below(2)); },
        [&] { set.FindNext(); },
        [&] { set.SetRecNo(set.GetRecNo() + set.GetRecordCount() / 3); },
        [&] { parts.SetMasterSource(Below(2) ? &source : nullptr); },
        [&] { parts.SetMasterFields(Below(2) ? "id" : ""); },
        [&] { parts.SetIndexName(Below(3) ? "by_maker" : ""); },
        [&] { query.SetSQL("SELECT id, name, note, 'x' AS Short FROM parts"), query.Run(); },
        [&] { query.SetSQL("UPDATE parts SET name = 'new' WHERE id = 2"), query.Run(); },
        [&] { copy.ImportTable(set, log); },
        [&] { copy.RestructureTable(log); },
    };
    operations[Below(std::size(operations))]();
  }
  void Try() {
    TKRVDataSet* const sets[] = {&makers, &parts, &query};
    try {
      Do(*sets[Below(3)]);
    } catch (const std::exception&) {
      // Refused.
    }
  }
  void Handle() {
    if (!mayAct_ || depth_ == 2 || Below(3)) return;
    ++depth_;
    Try();
    --depth_;
  }

  void Install() {
    TKRVDataSet* const sets[] = {&makers, &parts, &query};
    const auto handle = [this](TDataSet&) { Handle(); };
    for (TKRVDataSet* set : sets) {
      for (const auto event :
           {&TDataSet::BeforeOpen,   &TDataSet::AfterOpen,     &TDataSet::BeforeClose,
            &TDataSet::AfterClose,   &TDataSet::BeforeInsert,  &TDataSet::AfterInsert,
            &TDataSet::BeforeEdit,   &TDataSet::AfterEdit,     &TDataSet::BeforePost,
            &TDataSet::AfterPost,    &TDataSet::BeforeCancel,  &TDataSet::AfterCancel,
            &TDataSet::BeforeDelete, &TDataSet::AfterDelete,   &TDataSet::BeforeScroll,
            &TDataSet::AfterScroll,  &TDataSet::BeforeRefresh, &TDataSet::AfterRefresh,
            &TDataSet::OnNewRecord,  &TDataSet::OnCalcFields}) {
        set->*event = Below(6) ? TDataSet::NotifyEvent() : handle;
      }
    }
    copy.OnImportProgress =
        copy.OnRestructureProgress = [this](TComponent&, int, bool&) { Handle(); };
  }

  TKRVTable makers, parts, copy;
  TKRVQuery query;
  TDataSource source;

 private:
  std::mt19937 random_{GetParam()};
  int depth_ = 0;
  bool mayAct_ = true;
};

TEST_P(RandomHandlers, LeaveTheComponentsWorking) {
  copy.SetInMemory(true);
  copy.SetTableName("copy");
  for (int round = 0; round < 20; ++round) {
    Install();
    if (Below(4) == 0) {
      try {
        makers.SetOnFilterRecord([this](TDataSet&, bool&) { Handle(); });
      } catch (const std::exception&) {
      }
    }
    for (int i = 0; i < 60; ++i) Try();
  }
}

INSTANTIATE_TEST_SUITE_P(Seeds, RandomHandlers, testing::Range(0u, 8u));

}  // namespace
}  // namespace krv
