// A form of patients, their visits, and the items of a visit: details follow their master, whatever was switched,
// refused or closed before.

#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <memory>

#include "engine_error.h"
#include "query.h"
#include "table.h"

namespace krv {
namespace {

class Control : public TDataLink {
 public:
  std::string Shown;

 protected:
  void ActiveChanged() override { Read(); }
  void RecordChanged(TField*) override { Read(); }

 private:
  void Read() { Shown = Active() ? DataSet()->FieldByName("id").AsString() : "closed"; }
};

// Shows all records, as data_link.h tells.
class List : public TDataLink {
 public:
  std::string Shown;

 protected:
  void ActiveChanged() override { RecordChanged(nullptr); }
  void RecordChanged(TField*) override {
    if (isReading_ || !Active() || DataSet()->State() != dsBrowse) return;
    isReading_ = true;
    Shown.clear();
    for (TDataSetWalk walk(*DataSet()); walk.Next();)
      Shown += DataSet()->FieldByName("id").AsString() + " ";
    isReading_ = false;
  }

 private:
  bool isReading_ = false;
};

// An edit field for the name.
class Box : public TDataLink {
 public:
  std::string Typed;

 protected:
  void CheckBrowseMode() override {
    const std::string name = std::exchange(Typed, "");
    if (!name.empty() && DataSet()->State() != dsBrowse)
      DataSet()->FieldByName("name").SetAsString(name);
  }
};

class MasterDetail : public testing::Test {
 protected:
  void SetUp() override {
    database.SetDatabaseName("practice");
    database.SetDatabaseFileName(file_);
    database.CreateDatabase();
    Run("CREATE TABLE patients (id INTEGER PRIMARY KEY, name VARCHAR(20));"
        "CREATE TABLE visits (id INTEGER PRIMARY KEY, patient INTEGER, reason VARCHAR(20) NOT NULL,"
        " INDEX byPatient (patient), INDEX newest (id DESC));"
        "CREATE TABLE items (id INTEGER PRIMARY KEY, visit INTEGER);"
        "INSERT INTO patients VALUES (1, 'Anna'); INSERT INTO patients VALUES (2, 'Ben');"
        "INSERT INTO patients VALUES (3, 'Carl')");
    for (const int visit : {11, 12, 21, 31})
      Run("INSERT INTO visits VALUES (" + std::to_string(visit) + ", " +
          std::to_string(visit / 10) + ", 'check'); INSERT INTO items VALUES (" +
          std::to_string(visit * 10) + ", " + std::to_string(visit) + ")");
    patients = std::make_unique<TKRVTable>();
    source = std::make_unique<TDataSource>();
    UseTable(*patients, "patients");
    patients->Open();
    UseTable(today, "patients");
    today.SetFilter("id > 1");
    today.SetFiltered(true);
    today.Open();
    UseTable(visits, "visits");
    visits.SetIndexFieldNames("patient");
    visits.SetMasterFields("id");
    items.SetDatabaseName("practice");
    items.SetSQL("SELECT * FROM items WHERE visit = :id");
    items.RequestLive = true;
    items.SetDataSource(&visitSource);
    source->SetDataSet(patients.get());
    visits.SetMasterSource(source.get());
    visits.Open();
    visitSource.SetDataSet(&visits);
    items.Open();
  }
  void TearDown() override {
    database.Close();
    std::filesystem::remove(file_);
  }

  static void UseTable(TKRVTable& table, const char* name) {
    table.SetDatabaseName("practice");
    table.SetTableName(name);
  }
  static void Run(const std::string& sql) {
    TKRVQuery query;
    query.SetDatabaseName("practice");
    query.SetSQL(sql);
    query.ExecSQL();
  }
  static void OpenQuery(TKRVQuery& list, const std::string& sql) {
    list.SetDatabaseName("practice");
    list.SetSQL(sql);
    list.Open();
  }
  void OpenLiveVisits(TKRVQuery& query) {
    query.RequestLive = true;
    query.SetDataSource(source.get());
    OpenQuery(query, "SELECT * FROM visits WHERE patient = :id ORDER BY id");
  }
  static std::string Ids(TDataSet& set) {
    std::string ids;
    for (set.First(); !set.Eof(); set.Next()) ids += set.FieldByName("id").AsString() + " ";
    set.First();
    return ids;
  }
  // A record that can't be stored before it gets a reason.
  void BeginVisit(int id) {
    visits.Append();
    visits.FieldByName("id").SetAsInteger(id);
  }

  TKRVDatabase database;
  std::unique_ptr<TKRVTable> patients;
  std::unique_ptr<TDataSource> source;
  TKRVTable today, visits;
  TDataSource visitSource;
  TKRVQuery items;

 private:
  const std::string file_ =
      std::filesystem::temp_directory_path() / ("master_detail_" + std::to_string(getpid()));
};

TEST_F(MasterDetail, FollowsTheListThatIsShownNow) {
  TDataSource other;
  other.SetDataSet(&today);
  const std::function<void()> ways[] = {[&] { source->SetDataSet(&today); },
                                        [&] { visits.SetMasterSource(&other); }};
  for (const auto& change : ways) {
    source->SetDataSet(patients.get());
    visits.SetMasterSource(source.get());
    EXPECT_EQ(Ids(visits), "11 12 ");
    change();
    EXPECT_EQ(Ids(visits), "21 ");
    EXPECT_EQ(Ids(items), "210 ");
    patients->Close();  // has nothing to do with them any more
    visits.Append();
    EXPECT_EQ(visits.FieldByName("patient").AsInteger(), 2);
    visits.Cancel();
    today.Next();
    EXPECT_EQ(Ids(visits), "31 ");
    today.First();
    patients->Open();
  }
}

TEST_F(MasterDetail, StaysWhereARecordCannotBeStored) {
  TDataSource other;
  other.SetDataSet(&today);
  const std::function<void()> ways[] = {[&] { source->SetDataSet(&today); },
                                        [&] { visits.SetMasterSource(&other); },
                                        [&] { visits.SetMasterSource(nullptr); }};
  for (const auto& change : ways) {
    source->SetDataSet(patients.get());
    visits.SetMasterSource(source.get());
    BeginVisit(13);
    EXPECT_THROW(change(), EDatabaseError);
    EXPECT_EQ(visits.State(), dsInsert);
    visits.Cancel();
    EXPECT_EQ(Ids(visits), "11 12 ");
    change();
    EXPECT_EQ(Ids(visits), visits.MasterSource() ? "21 " : "11 12 21 31 ");
  }
}

TEST_F(MasterDetail, LosesItsMasterWhileARecordIsTyped) {
  const std::function<void()> ways[] = {[&] { source.reset(); }, [&] { patients.reset(); }};
  for (const auto& end : ways) {
    if (!source) source = std::make_unique<TDataSource>();
    source->SetDataSet(patients.get());
    visits.SetMasterSource(source.get());
    BeginVisit(13);
    end();
    EXPECT_EQ(visits.State(), dsInsert);
    EXPECT_EQ(visits.FieldByName("patient").AsInteger(), 1);
    visits.Cancel();
    EXPECT_EQ(Ids(visits), "11 12 21 31 ");
  }
  // A window ends by its destructors, and the handler adds up the visits.
  source = std::make_unique<TDataSource>();
  source->SetDataSet(&today);
  visits.SetMasterSource(source.get());
  std::string added;
  visits.AfterPost = [&](TDataSet&) { added = Ids(visits); };
  visits.Edit();
  visits.FieldByName("reason").SetAsString("cough");
  source.reset();
  EXPECT_EQ(added, "21 ");
  EXPECT_EQ(Ids(visits), "11 12 21 31 ");
}

TEST_F(MasterDetail, LosesATableInWhichFieldsAreLookedUp) {
  auto names = std::make_unique<TKRVTable>();
  UseTable(*names, "patients");
  today.Close();
  TField& name = today.AddLookupField({.Name = "same", .DataType = ftString, .Size = 20},
                                      {"id", names.get(), "id", "name"});
  today.Open();
  EXPECT_EQ(name.AsString(), "Ben");
  names.reset();
  today.Next();
  EXPECT_TRUE(name.IsNull());
}

TEST_F(MasterDetail, EndsWhateverHandlersDo) {
  const TDataSet::NotifyEvent refuse = [](TDataSet&) { throw EDatabaseError("not yet"); },
                              reopen = [](TDataSet&self) { self.Open(); };
  for (const auto& [before, after] : {std::pair(refuse, reopen), std::pair(reopen, reopen)}) {
    for (const bool endsWithDatabase : {true, false}) {
      auto second = std::make_unique<TKRVDatabase>();
      second->SetDatabaseName("second");
      second->SetDatabaseFileName(database.DatabaseFileName());
      auto list = std::make_unique<TKRVTable>();
      UseTable(*list, "patients");
      list->SetDatabaseName("second");
      list->Open();
      list->Edit();
      list->BeforeClose = before;
      list->AfterClose = after;
      endsWithDatabase ? second.reset() : list.reset();
      EXPECT_FALSE(list && list->Active());
    }
  }
  patients->Edit();
  patients->Cancel();
}

TEST_F(MasterDetail, ClosesWithItsDatabase) {
  BeginVisit(13);
  EXPECT_THROW(database.Close(), EDatabaseError);
  EXPECT_TRUE(patients->Active() && items.Active());
  visits.FieldByName("reason").SetAsString("cough");
  database.Close();
  EXPECT_FALSE(patients->Active() || visits.Active() || items.Active());
  visits.Open();
  EXPECT_TRUE(visits.Locate("id", {13})) << "a closing master stores what was typed into details";
}

TEST_F(MasterDetail, RefusesCirclesAlone) {
  source->SetDataSet(patients.get());
  EXPECT_THROW(source->SetDataSet(&visits), EDatabaseError);
  EXPECT_THROW(source->SetDataSet(&items), EDatabaseError);
  EXPECT_THROW(patients->SetMasterSource(&visitSource), EDatabaseError);
  EXPECT_EQ(source->DataSet(), patients.get());
  visitSource.SetDataSet(patients.get());  // the items follow their master's master
  EXPECT_EQ(items.Params[0].Value.GetAsInteger(), 1);
}

TEST_F(MasterDetail, FollowsThoughAnotherDetailFails) {
  TKRVTable failing;
  UseTable(failing, "visits");
  TDataSource first;  // is notified before the other sources
  patients->Close();
  source->SetDataSet(nullptr);
  first.SetDataSet(patients.get());
  source->SetDataSet(patients.get());
  failing.SetMasterFields("id");
  failing.SetMasterSource(&first);
  failing.Open();
  EXPECT_THROW(patients->Open(), EDatabaseError) << "its order has no field for the master's";
  EXPECT_EQ(Ids(visits), "11 12 ");
  EXPECT_EQ(Ids(items), "110 ");
}

TEST_F(MasterDetail, LeavesTheOldRecordsThoughAHandlerFails) {
  visits.BeforeScroll = [](TDataSet&) { throw EDatabaseError("not now"); };
  EXPECT_THROW(patients->Next(), EDatabaseError);
  EXPECT_EQ(visits.FieldByName("id").AsInteger(), 21);
}

// The handler keeps a sum in the patient: it needs him open, and stores what was typed there, too.
TEST_F(MasterDetail, StoresWhatWasTypedBesideADetailWhoseHandlerPostsItsMaster) {
  Box box;
  box.SetDataSource(source.get());  // is told after the visits
  visits.AfterPost = [&](TDataSet&) {
    patients->Edit();
    patients->Post();
  };
  const std::pair<const char*, std::function<void()>> ways[] = {
      {"saved", [&] { patients->Post(); }}, {"left", [&] { patients->Next(); }}};
  int id = 13;
  for (const auto& [name, leave] : ways) {
    SCOPED_TRACE(name);
    patients->First();
    patients->Edit();
    BeginVisit(id);
    EXPECT_THROW(leave(), EDatabaseError) << "the visit has no reason yet";
    EXPECT_EQ(visits.State(), dsInsert);
    EXPECT_EQ(patients->State(), dsEdit);
    visits.FieldByName("reason").SetAsString("cough");
    box.Typed = name;
    leave();
    patients->First();
    EXPECT_EQ(patients->FieldByName("name").AsString(), name);
    EXPECT_TRUE(visits.Locate("id", {id++}));
  }
  BeginVisit(id);
  EXPECT_THROW(patients->Close(), EDatabaseError);
  visits.FieldByName("reason").SetAsString("cough");
  patients->Close();
  patients->Open();
  EXPECT_TRUE(visits.Locate("id", {id}));
}

// The visit must be stored first: otherwise a handler that deletes the details of a patient would
// miss it.
TEST_F(MasterDetail, StoresWhatWasTypedBeforeItsMasterIsDeleted) {
  BeginVisit(13);
  EXPECT_THROW(patients->Delete(), EDatabaseError);
  EXPECT_EQ(patients->GetRecordCount(), 3);
  visits.FieldByName("reason").SetAsString("cough");
  patients->BeforeDelete = [&](TDataSet&) { EXPECT_TRUE(visits.Locate("id", {13})); };
  patients->Delete();
  EXPECT_EQ(Ids(visits), "21 ");
}

// The list shows patients with visits to pay for. What the user does to one who is hidden meanwhile must not happen to
// his neighbour.
TEST_F(MasterDetail, SparesTheNeighbourOfAMasterThatItsDetailsHide) {
  patients->SetFilter("name <> 'paid'");
  patients->SetFiltered(true);
  const TDataSet::NotifyEvent pay = [&](TDataSet&) {
    patients->Edit();
    patients->FieldByName("name").SetAsString("paid");
    patients->Post();
  };
  visits.AfterPost = pay;
  const std::function<void()> ways[] = {[&] { patients->Edit(); }, [&] { patients->Delete(); }};
  for (const auto& change : ways) {
    visits.Edit();
    visits.FieldByName("reason").SetAsString("paid");
    EXPECT_THROW(change(), EDatabaseError);
    EXPECT_EQ(patients->State(), dsBrowse);
  }
  EXPECT_EQ(Ids(*patients), "3 ");
  patients->SetFiltered(false);
  EXPECT_EQ(Ids(*patients), "1 2 3 ");

  Run("UPDATE patients SET name = 'Anna'");
  patients->SetFiltered(true);
  visits.AfterDelete = pay;
  patients->BeforeDelete = [&](TDataSet&) {
    while (!visits.IsEmpty()) visits.Delete();
  };
  EXPECT_THROW(patients->Delete(), EDatabaseError);
  patients->SetFiltered(false);
  EXPECT_EQ(Ids(*patients), "1 2 3 ");
  visits.SetMasterSource(nullptr);
  EXPECT_EQ(Ids(visits), "12 21 31 ");
}

// After a refusal, a query shows the records that belong to its master now.
TEST_F(MasterDetail, CatchesUpWithItsMasterAfterARefusedRecord) {
  TKRVQuery query;
  OpenLiveVisits(query);
  query.Append();
  query.FieldByName("id").SetAsInteger(13);
  BeginVisit(14);
  patients->DisableControls();
  patients->Next();
  EXPECT_THROW(patients->EnableControls(), EDatabaseError);
  EXPECT_EQ(query.FieldByName("id").AsInteger(), 13);
  query.Cancel();
  visits.Cancel();
  EXPECT_EQ(query.FieldByName("id").AsInteger(), 21);
  EXPECT_EQ(visits.FieldByName("id").AsInteger(), 21);
}

// A button that makes a patient with a first visit and its items. The items went to another patient's visit, which had
// taken the place of the new one.
TEST_F(MasterDetail, AddsToANewMasterWhoseControlsAreDisabled) {
  TKRVTable list;
  UseTable(list, "items");
  items.Close();
  Run("CREATE INDEX byVisit ON items (visit)");
  list.SetIndexFieldNames("visit");
  list.SetMasterSource(&visitSource);
  list.SetMasterFields("id");
  list.Open();
  patients->DisableControls();
  patients->AppendRecord({4, "Dora"});
  BeginVisit(41);
  visits.Cancel();
  EXPECT_TRUE(visits.IsEmpty());
  visits.AppendRecord({41, nullptr, "first"});
  EXPECT_EQ(visits.FieldByName("id").AsInteger(), 41);
  list.AppendRecord({411});
  list.AppendRecord({412});
  patients->EnableControls();
  EXPECT_EQ(Ids(visits), "41 ");
  EXPECT_EQ(Ids(list), "411 412 ");
}

// Otherwise the program would end.
TEST_F(MasterDetail, AScopeGuardEnablesControlsWhileARefusalIsOnItsWay) {
  const auto copy = [&] {
    struct Quiet {
      TDataSet& set;
      explicit Quiet(TDataSet& dataSet) : set(dataSet) { set.DisableControls(); }
      ~Quiet() { set.EnableControls(); }
    } quiet(*patients);
    patients->AppendRecord({4, "Dora"});
    BeginVisit(41);
    visits.Post();
  };
  EXPECT_THROW(copy(), EDatabaseError) << "the visit has no reason";
  visits.Cancel();
}

// Another desk has stored the master, which is read anew when its note is drawn.
TEST_F(MasterDetail, KeepsWhatIsTypedWhileTheMasterIsDrawn) {
  Run("CREATE TABLE doctors (id INTEGER PRIMARY KEY, note MEMO); INSERT INTO doctors VALUES (1, "
      "'old')");
  TKRVTable doctors;
  UseTable(doctors, "doctors");
  doctors.Open();
  TDataSource doctor;
  doctor.SetDataSet(&doctors);
  visits.SetMasterSource(&doctor);
  items.SetDataSource(&doctor);
  std::string note = "new";
  for (TDataSet* const detail : {static_cast<TDataSet*>(&visits), static_cast<TDataSet*>(&items)}) {
    detail->Append();
    note += "er";
    Run("UPDATE doctors SET note = '" + note + "'");
    EXPECT_EQ(doctors.FieldByName("note").AsString(), note);
    EXPECT_EQ(detail->State(), dsInsert);
    detail->Cancel();
  }
}

TEST_F(MasterDetail, ShowsTheRecordAgainBehindAKey) {
  Control control;
  control.SetDataSource(&visitSource);
  visits.SetMasterSource(nullptr);
  for (int i = 0; i < 2; ++i) {
    visits.SetRangeStart();
    EXPECT_EQ(control.Shown, "");
    visits.FieldByName("patient").SetAsInteger(2);
    visits.SetRangeEnd();
    visits.FieldByName("patient").SetAsInteger(3);
    visits.ApplyRange();
    EXPECT_EQ(control.Shown, "21");
  }
}

TEST_F(MasterDetail, StoresWhatWasTypedIntoALiveQuery) {
  const std::function<void()> ways[] = {
      [&] {  // as a form that is left
        items.AfterPost = [&](TDataSet&) {
          visits.Edit();
          visits.FieldByName("reason").SetAsString("teeth");
        };
        visits.Close();
        items.Close();
        items.AfterPost = {};
        visits.Open();
        EXPECT_EQ(visits.FieldByName("reason").AsString(), "teeth");
        items.Open();
      },
      [&] { visitSource.SetDataSet(&today); }, [&] { items.SetDataSource(source.get()); }};
  int id = 110;
  for (const auto& change : ways) {
    ASSERT_TRUE(items.GetCanModify());
    items.Append();
    items.FieldByName("id").SetAsInteger(++id);
    change();
    TKRVTable stored;
    UseTable(stored, "items");
    stored.Open();
    EXPECT_TRUE(stored.Locate("id", {id}));
  }
}

// Programs keep sums of the details in the master, and post it from the details' handlers.
TEST_F(MasterDetail, KeepsItsPlaceWhileItsMasterIsPosted) {
  const auto post = [&](TDataSet&) {
    patients->Edit();
    patients->FieldByName("name").SetAsString(patients->FieldByName("name").AsString() + "+");
    patients->Post();
  };
  TKRVQuery query;
  query.SetDatabaseName("practice");
  query.SetSQL("SELECT * FROM visits WHERE patient = :id ORDER BY id");
  query.SetDataSource(source.get());
  visitSource.SetDataSet(&query);
  Run("INSERT INTO visits VALUES (13, 1, 'check'); INSERT INTO items VALUES (121, 12)");
  for (const bool isLive : {false, true}) {
    query.Close();
    query.RequestLive = isLive;
    query.Open();
    query.Next();
    items.Next();
    post(query);
    EXPECT_EQ(query.FieldByName("id").AsInteger(), 12);
    EXPECT_EQ(items.FieldByName("id").AsInteger(), 121);
    int rounds = 0;
    for (query.First(); !query.Eof() && rounds < 9; ++rounds) {
      query.Next();
      post(query);
    }
    EXPECT_EQ(rounds, 3);
  }
  query.Prior();
  query.BeforeEdit = query.BeforePost = query.BeforeDelete = post;
  query.Edit();
  query.FieldByName("reason").SetAsString("cough");
  query.Post();
  EXPECT_EQ(query.FieldByName("id").AsInteger(), 12);
  EXPECT_EQ(query.FieldByName("reason").AsString(), "cough");
  query.Delete();
  EXPECT_EQ(Ids(query), "11 13 ");

  query.BeforeEdit = query.BeforeDelete = [&](TDataSet& self) {
    const int id = self.FieldByName("id").AsInteger();
    Run("DELETE FROM visits WHERE id = " + std::to_string(id) + "; INSERT INTO visits VALUES (" +
        std::to_string(id + 100) + ", 1, 'check')");  // stored in its place
    post(self);
  };
  EXPECT_THROW(query.Delete(), EDatabaseError) << "the user has chosen no other one";
  EXPECT_EQ(Ids(query), "13 111 ");
  EXPECT_THROW(query.Edit(), EDatabaseError);
  EXPECT_EQ(Ids(query), "111 113 ");
}

// Somebody types, presses Delete by mistake, and answers "No".
TEST_F(MasterDetail, GoesOnWithAnEditThatAHandlerRefusesToDelete) {
  Run("CREATE TABLE parts (id INTEGER PRIMARY KEY, name VARCHAR(20), note MEMO, isOld BOOLEAN)");
  TKRVTable parts;
  UseTable(parts, "parts");
  parts.Open();
  const std::pair<const char*, std::function<void()>> handlers[] = {
      {"asks", [] {}},
      {"marks by Edit",
       [&] {
         parts.Edit();
         parts.FieldByName("isOld").SetAsBoolean(true);
         parts.Post();
       }},
      {"marks without Post",
       [&] {
         parts.Edit();
         parts.FieldByName("isOld").SetAsBoolean(true);
       }},
      {"marks by SQL", [&] { Run("UPDATE parts SET isOld = TRUE"); }},
      {"goes on", [&] { parts.Next(); }}};
  for (const auto& [name, handler] : handlers) {
    SCOPED_TRACE(name);
    Run("DELETE FROM parts; INSERT INTO parts VALUES (1, 'nut', 'small', FALSE);"
        "INSERT INTO parts VALUES (2, 'bolt', 'long', FALSE)");
    parts.Refresh();
    parts.First();
    parts.BeforeDelete = [&](TDataSet& self) {
      EXPECT_EQ(self.FieldByName("name").AsString(), "nut");
      handler();
      throw EAbort();
    };
    parts.Edit();
    parts.FieldByName("name").SetAsString("screw");
    parts.FieldByName("note").SetAsString("");
    EXPECT_THROW(parts.Delete(), EAbort);
    parts.Last();
    EXPECT_EQ(parts.FieldByName("name").AsString(), "bolt");
    parts.First();
    const bool hasLeft = *name == 'g', isMarked = *name == 'm';
    EXPECT_EQ(parts.FieldByName("name").AsString(), hasLeft ? "nut" : "screw");
    EXPECT_EQ(parts.FieldByName("note").AsString(), hasLeft ? "small" : "");
    EXPECT_EQ(parts.FieldByName("isOld").AsBoolean(), isMarked);
  }
}

// A handler counts the versions of a record, and leaves it to the next move to store that.
TEST_F(MasterDetail, StoresOnceWhatAfterPostChanges) {
  Run("CREATE TABLE parts (id INTEGER PRIMARY KEY, name VARCHAR(20), version INTEGER);"
      "INSERT INTO parts VALUES (1, 'nut', 0); INSERT INTO parts VALUES (2, 'bolt', 0)");
  TKRVTable parts;
  UseTable(parts, "parts");
  parts.Open();
  parts.AfterPost = [](TDataSet& self) {
    self.Edit();
    TField& version = self.FieldByName("version");
    version.SetAsInteger(version.AsInteger() + 1);
  };
  const auto type = [&](const char* name) {
    parts.Edit();
    parts.FieldByName("name").SetAsString(name);
  };
  const auto expect = [&](int version) {
    parts.First();
    EXPECT_EQ(parts.FieldByName("version").AsInteger(), version);
  };
  type("screw");
  parts.Next();
  expect(1);
  type("nail");
  parts.Post();
  expect(2);
  type("pin");
  parts.Post();
  type("tack");
  expect(4);
  parts.SetFilter("name <> 'cog'");
  parts.SetFiltered(true);
  type("cog");
  parts.Next();
  expect(0);  // the neighbour, at which AfterPost was called
  parts.SetFiltered(false);
  parts.AfterPost = [count = parts.AfterPost](TDataSet& self) {
    self.First();
    count(self);
  };
  parts.Last();
  type("rivet");
  parts.Prior();
  expect(4);
}

// Queries in three levels: the user has chosen the last visit, and its last item.
TEST_F(MasterDetail, AddsUpAllDetailsThoughTheUserHasChosenALaterOne) {
  Run("INSERT INTO items VALUES (115, 11); INSERT INTO items VALUES (125, 12)");
  List list;
  TKRVQuery query;
  query.SetDatabaseName("practice");
  query.SetSQL("SELECT * FROM visits WHERE patient = :id ORDER BY id");
  visitSource.SetDataSet(&query);
  items.SetDataSource(nullptr);
  list.SetDataSource(&visitSource);  // is told before the items
  items.SetDataSource(&visitSource);
  query.SetDataSource(source.get());
  const std::function<void()> stays[] = {[&] { patients->Refresh(); },
                                         [&] {
                                           patients->Edit();
                                           patients->FieldByName("name").SetAsString("Ann");
                                           patients->Post();
                                         },
                                         [&] {
                                           const TBookmark place = patients->GetBookmark();
                                           patients->DisableControls();
                                           patients->Last();
                                           patients->GotoBookmark(place);
                                           patients->EnableControls();
                                         },
                                         [&] { patients->Locate("id", {1}); },
                                         [&] {
                                           const int64_t place = patients->GetRecNo();
                                           patients->DisableControls();
                                           for (patients->First(); !patients->Eof();)
                                             patients->Next();
                                           patients->SetRecNo(place);
                                           patients->EnableControls();
                                         }};
  const std::function<void()> turns[] = {[&] { patients->First(); },
                                         [&] {
                                           patients->Close();
                                           patients->Open();
                                         },
                                         [&] {
                                           patients->DisableControls();
                                           patients->First();
                                           patients->EnableControls();
                                         }};
  for (const bool isLive : {false, true}) {
    query.Close();
    query.RequestLive = isLive;
    query.Open();
    for (const auto& turn : turns) {
      query.Last();
      items.Last();
      for (const auto& stay : stays) {
        stay();
        EXPECT_EQ(items.FieldByName("id").AsInteger(), 125);
      }
      turn();
      EXPECT_EQ(list.Shown, "11 12 ");
      std::string ids;
      for (; !query.Eof(); query.Next())
        for (; !items.Eof(); items.Next()) ids += items.FieldByName("id").AsString() + " ";
      EXPECT_EQ(ids, "110 115 120 125 ");
    }
    query.First();
    items.Last();
    query.Refresh();
    EXPECT_EQ(items.FieldByName("id").AsInteger(), 115);
  }
}

// Prices are typed one below the other. Each brings the header up to date, whose handler adds them up.
TEST_F(MasterDetail, KeepsItsPlaceThoughAHandlerOfTheMasterAddsItUp) {
  TKRVQuery list, query;
  OpenQuery(list, "SELECT * FROM patients ORDER BY id DESC");
  OpenLiveVisits(query);
  Run("INSERT INTO visits VALUES (13, 1, 'check')");
  List view;
  view.SetDataSource(&visitSource);
  for (TDataSet* const master : std::initializer_list<TDataSet*>{patients.get(), &list}) {
    source->SetDataSet(master);
    for (TDataSet* const details : std::initializer_list<TDataSet*>{&visits, &query}) {
      visitSource.SetDataSet(details);
      for (const char* const ending : {"", "First", "GotoBookmark", "no handler"}) {
        int sum = 0, shown = 0;
        const auto addUp = [&](TDataSet&) {
          const TBookmark place = details->GetBookmark();
          sum = 0;
          for (details->First(); !details->Eof(); details->Next())
            sum += details->FieldByName("id").AsInteger();
          if (*ending == 'F') details->First();
          if (*ending == 'G') details->GotoBookmark(place);
        };
        if (*ending != 'n') master->AfterScroll = addUp;
        details->AfterPost = [&](TDataSet&) {
          master->Close();
          master->Open();
          master->Locate("id", {1});
        };
        details->AfterScroll = [&](TDataSet& self) { shown = self.FieldByName("id").AsInteger(); };
        master->Locate("id", {1});
        details->First();
        for (const int id : {11, 12, 13}) {
          EXPECT_EQ(details->FieldByName("id").AsInteger(), id) << ending;
          EXPECT_EQ(shown, id) << ending;
          details->Edit();
          details->FieldByName("reason").SetAsString(ending + std::to_string(id));
          details->Post();
          EXPECT_EQ(sum, *ending == 'n' ? 0 : 11 + 12 + 13);
          details->Next();
        }
        details->AfterPost = details->AfterScroll = master->AfterScroll = {};
      }
    }
  }
}

// The user corrects the record that the master's handler has left, without a step before.
TEST_F(MasterDetail, StaysWhereAHandlerOfTheMasterHasLedIt) {
  TKRVQuery query;
  OpenLiveVisits(query);
  for (TDataSet* const details : std::initializer_list<TDataSet*>{&visits, &query}) {
    patients->AfterScroll = [&](TDataSet&) { details->Last(); };
    patients->First();
    patients->AfterScroll = {};
    details->AfterPost = [&](TDataSet&) {
      patients->Last();
      patients->First();
    };
    details->Edit();
    details->FieldByName("reason").SetAsString("corrected");
    details->Post();
    EXPECT_EQ(details->FieldByName("id").AsInteger(), 12);
    details->AfterPost = {};
  }
}

// Such as the one that keeps its customer's sum, and makes sure that it finds the right one.
TEST_F(MasterDetail, GoesOnWithALoopWhoseHandlerFindsTheMasterAgain) {
  items.SetDataSource(source.get());
  items.SetSQL("SELECT * FROM visits WHERE patient = :id ORDER BY id");
  items.Open();
  items.AfterPost = [&](TDataSet& self) {
    EXPECT_TRUE(patients->Locate("id", {self.FieldByName("patient").GetValue()}));
    patients->Edit();
    patients->FieldByName("name").SetAsString("Ann");
    patients->Post();
  };
  int rounds = 0;
  for (items.First(); !items.Eof() && rounds < 9; items.Next(), ++rounds) {
    items.Edit();
    items.FieldByName("reason").SetAsString("cough");
    items.Post();
  }
  EXPECT_EQ(rounds, 2);
}

// Handlers and timers that read the patients anew, to show what others have changed.
TEST_F(MasterDetail, KeepsItsPlaceWhileItsMasterIsReadAnew) {
  Run("INSERT INTO visits VALUES (13, 1, 'check'); INSERT INTO patients VALUES (4, 'Zoe')");
  TKRVQuery list, query;
  OpenQuery(list, "SELECT * FROM patients WHERE id IN (1, 4) ORDER BY name DESC");  // Zoe, Anna
  OpenLiveVisits(query);
  int changes = 0;
  for (TDataSet* const master : std::initializer_list<TDataSet*>{patients.get(), &list}) {
    source->SetDataSet(master);
    const auto refresh = [&] {
      Run("UPDATE patients SET name = 'Anna" + std::to_string(++changes) + "' WHERE id = 1");
      const TBookmark place = master->GetBookmark();
      master->Refresh();
      master->GotoBookmark(place);
    };
    const auto reopen = [&] {
      master->Close();
      master->Open();
      master->Locate("id", {1});
    };
    for (TDataSet* const details : std::initializer_list<TDataSet*>{&visits, &query}) {
      for (const std::function<void()>& way : {std::function<void()>(refresh), {reopen}}) {
        master->Locate("id", {1});
        details->BeforeEdit = details->BeforePost = details->AfterPost = [&](TDataSet&) { way(); };
        query.AfterScroll = query.AfterPost;
        std::string ids;
        for (details->First(); !details->Eof() && ids.size() < 20; details->Next()) {
          ids += details->FieldByName("id").AsString() + " ";
          details->Edit();
          details->FieldByName("reason").SetAsString("cough" + std::to_string(++changes));
          details->Post();
        }
        EXPECT_EQ(ids, "11 12 13 ");
        details->BeforeEdit = details->BeforePost = details->AfterPost = query.AfterScroll = {};
      }
      refresh();
      EXPECT_EQ(details->FieldByName("id").AsInteger(), 13);
      std::string ids;  // of a report, which asks for the first patient alone
      master == &list ? master->Refresh() : master->First();
      for (; !master->Eof(); master->Next())
        for (; !details->Eof(); details->Next()) ids += details->FieldByName("id").AsString() + " ";
      EXPECT_EQ(ids, master == &list ? "11 12 13 " : "11 12 13 21 31 ");
    }
  }
}

// The user is at the first visit when another desk adds an earlier one, and changes the patient.
TEST_F(MasterDetail, KeepsItsPlaceThoughANewRecordComesBeforeIt) {
  Run("CREATE INDEX byNumber ON visits (patient, id)");
  visits.SetIndexFieldNames("patient;id");
  TKRVQuery list, query;
  OpenQuery(list, "SELECT * FROM patients ORDER BY id");
  OpenLiveVisits(query);
  int changes = 0;
  for (TDataSet* const master : std::initializer_list<TDataSet*>{patients.get(), &list}) {
    source->SetDataSet(master);
    for (TDataSet* const details : std::initializer_list<TDataSet*>{&visits, &query})
      for (const int patient : {1, 2})
        for (const std::string way :
             {"a timer", "BeforeEdit", "BeforeEdit, and AfterScroll: Last"}) {
          SCOPED_TRACE(std::to_string(patient) + " is read anew by " + way);
          const std::string number = std::to_string(patient), earlier = number + "0";
          const auto readAnew = [&](TDataSet&) {
            Run("INSERT INTO visits VALUES (" + earlier + ", " + number + ", 'check');" +
                "UPDATE patients SET name = '" + std::to_string(++changes) +
                "' WHERE id = " + number);
            master->Refresh();
            EXPECT_NE(details->FieldByName("id").AsInteger(), 10 * patient);
            master->Locate("id", {patient});
          };
          for (const int each : {3, patient}) master->Locate("id", {each});
          if (way.ends_with("Last")) master->AfterScroll = [&](TDataSet&) { details->Last(); };
          way == "a timer" ? readAnew(*details) : void(details->BeforeEdit = readAnew);
          details->Edit();
          EXPECT_EQ(details->FieldByName("id").AsInteger(), 10 * patient + 1);
          details->Cancel();
          details->BeforeEdit = master->AfterScroll = {};
          Run("DELETE FROM visits WHERE id = " + earlier);
        }
  }
}

TEST_F(MasterDetail, IsWhereItsHandlersLeaveIt) {
  TKRVQuery list;
  OpenQuery(list, "SELECT * FROM patients ORDER BY id DESC");
  source->SetDataSet(&list);
  std::string ids;
  const std::pair<std::function<void()>, int> handlers[] = {
      {[&] { visits.First(); }, 11},
      {[&] { visits.Locate("id", {11}); }, 11},
      {[&] { visits.SetRecNo(1); }, 11},
      {[&] { list.Locate("id", {2}); }, 21},
      {[&] {  // adds them up
         for (ids.clear(); !visits.Eof(); visits.Next())
           ids += visits.FieldByName("id").AsString() + " ";
       },
       12}};
  for (const auto& [handler, id] : handlers) {
    visits.AfterPost = {};
    list.Locate("id", {1});
    visits.Last();
    visits.AfterPost = [&](TDataSet&) {
      list.Refresh();
      list.Locate("id", {1});
      handler();
    };
    visits.Edit();
    visits.FieldByName("reason").SetAsString("cough");
    visits.Post();
    EXPECT_EQ(visits.FieldByName("id").AsInteger(), id);
  }
  EXPECT_EQ(ids, "11 12 ");

  visits.Last();
  visits.AfterPost = [&](TDataSet&) {
    list.Refresh();
    list.Locate("id", {1});
    throw std::runtime_error("The next free date is in May");
  };
  visits.Edit();
  visits.FieldByName("reason").SetAsString("check");
  EXPECT_THROW(visits.Post(), std::runtime_error);
  EXPECT_EQ(visits.FieldByName("id").AsInteger(), 12);
  visits.AfterPost = {};
  visits.Last();
  list.Refresh();
  for (const int id : {2, 1}) list.Locate("id", {id});
  EXPECT_EQ(visits.FieldByName("id").AsInteger(), 11) << "others were shown meanwhile";

  Run("INSERT INTO items VALUES (121, 12)");
  list.Locate("id", {1});
  visits.Last();
  items.Last();
  items.AfterPost = [&](TDataSet&) {
    list.Close();
    list.Open();
    list.Locate("id", {1});
  };
  visits.AfterPost = {};
  items.Edit();
  items.Post();
  EXPECT_EQ(visits.FieldByName("id").AsInteger(), 12);
  EXPECT_EQ(items.FieldByName("id").AsInteger(), 121);

  for (const bool isMoved : {false, true}) {
    auto form = std::make_unique<TKRVTable>();
    UseTable(*form, "visits");
    form->SetIndexFieldNames("patient");
    form->SetMasterFields("id");
    form->SetMasterSource(source.get());
    form->Open();
    form->AfterPost = [&](TDataSet&) { form.reset(); };
    form->Edit();
    form->FieldByName("reason").SetAsString("cough");
    if (isMoved)
      EXPECT_THROW(form->Next(), EDatabaseError);
    else
      form->Post();
    EXPECT_FALSE(form);
  }
}

// As invoices count their lines.
TEST_F(MasterDetail, NumbersANewRecordByItsMaster) {
  items.SetSQL("SELECT * FROM visits WHERE patient = :id ORDER BY id");
  items.SetDataSource(source.get());
  items.Open();
  for (TDataSet* const details : std::initializer_list<TDataSet*>{&visits, &items}) {
    for (const bool isOfNewPatient : {false, true}) {
      patients->First();
      details->OnNewRecord = [&](TDataSet& self) {
        isOfNewPatient ? patients->Append() : patients->Edit();
        if (isOfNewPatient)
          patients->FieldByName("id").SetAsInteger(static_cast<int>(patients->GetRecordCount()) +
                                                   1);
        patients->FieldByName("name").SetAsString("13");
        patients->Post();
        self.FieldByName("id").SetValue(patients->FieldByName("name").GetValue());
        self.FieldByName("patient").SetValue(patients->FieldByName("id").GetValue());
      };
      details->FieldByName("reason").OnValidate = [&](TField&, const TKRVVariant& reason) {
        patients->Edit();
        patients->FieldByName("name").SetValue(reason);
        patients->Post();
      };
      details->Append();
      EXPECT_EQ(details->State(), dsInsert);
      details->FieldByName("reason").SetAsString("cough");
      details->Post();
      EXPECT_EQ(details->FieldByName("id").AsInteger(), 13);
      EXPECT_EQ(details->GetRecordCount(), isOfNewPatient ? 1 : 3);
      details->Delete();
    }
    details->OnNewRecord = {};
  }
}

// An invoice counts its lines, and is stored with the first one.
TEST_F(MasterDetail, KeepsANewDetailWhoseHandlersStoreItsMaster) {
  Run("CREATE TABLE invoices (id AUTOINC PRIMARY KEY, lines INTEGER);"
      "CREATE TABLE lines (id INTEGER, invoice INTEGER NOT NULL, INDEX byInvoice (invoice))");
  TKRVTable invoices, lines;
  UseTable(invoices, "invoices");
  invoices.Open();
  source->SetDataSet(nullptr);
  source->SetDataSet(&invoices);
  UseTable(lines, "lines");
  lines.SetIndexFieldNames("invoice");
  lines.SetMasterFields("id");
  lines.SetMasterSource(source.get());
  lines.Open();
  const TDataSet::NotifyEvent number = [&](TDataSet& self) {
    invoices.Edit();
    invoices.FieldByName("lines").SetAsInteger(invoices.FieldByName("lines").AsInteger() + 1);
    invoices.Post();
    self.FieldByName("id").SetAsInteger(invoices.FieldByName("lines").AsInteger());
  };
  for (const auto event : {&TDataSet::OnNewRecord, &TDataSet::AfterInsert, &TDataSet::BeforePost}) {
    lines.*event = number;
    invoices.Append();
    for (int line = 1; line <= 3; ++line) {
      lines.Append();
      lines.Post();
      EXPECT_EQ(lines.FieldByName("id").AsInteger(), line);
    }
    lines.*event = {};
    invoices.Edit();
    invoices.Post();
    EXPECT_EQ(lines.FieldByName("id").AsInteger(), 3);
    invoices.Edit();
    lines.Append();
    lines.FieldByName("id").SetAsInteger(4);
    invoices.Post();
    EXPECT_EQ(Ids(lines), "1 2 3 4 ") << "from outside, the master stores it";
  }
}

// Lines that are typed one below the other, beside a list of the visits and a label that adds up the items of each.
TEST_F(MasterDetail, KeepsANewDetailThoughItsMasterIsWalkedThrough) {
  TKRVQuery query;
  OpenLiveVisits(query);
  visitSource.SetDataSet(&query);
  List list;
  list.SetDataSource(&visitSource);
  query.AfterScroll = [&](TDataSet&) { Ids(items); };
  items.AfterPost = [&](TDataSet&) {
    query.Edit();
    query.FieldByName("reason").SetAsString("check " + items.FieldByName("id").AsString());
    query.Post();
    patients->Refresh();
    items.Append();
  };
  patients->Locate("id", {2});
  items.Append();
  for (const int id : {211, 212}) {
    ASSERT_EQ(items.State(), dsInsert);
    items.FieldByName("id").SetAsInteger(id);
    items.FieldByName("visit").SetAsInteger(21);
    items.Post();
  }
  items.Cancel();
  EXPECT_EQ(Ids(items), "210 211 212 ");
}

// The visit of an unknown patient belongs to nobody whom a search didn't find.
TEST_F(MasterDetail, HasNoDetailsWithoutAMaster) {
  Run("INSERT INTO visits VALUES (91, NULL, 'check'); INSERT INTO items VALUES (910, NULL);"
      "CREATE INDEX byVisit ON items (visit)");
  TKRVTable list;
  UseTable(list, "items");
  list.SetIndexFieldNames("visit");
  list.SetMasterSource(&visitSource);
  list.SetMasterFields("id");
  list.Open();
  items.SetSQL("SELECT * FROM items WHERE visit = :id AND :id IS NOT NULL");
  items.Open();
  const auto expectNone = [&] {
    EXPECT_EQ(visits.GetRecordCount(), 0);
    EXPECT_EQ(list.GetRecordCount(), 0);
    EXPECT_EQ(items.GetRecordCount(), 0);
  };
  patients->SetFilter("name = 'Nobody'");
  patients->SetFiltered(true);
  expectNone();
  visits.ApplyRange();
  expectNone();
  patients->SetFiltered(false);
  EXPECT_EQ(Ids(visits), "11 12 ");
  patients->Append();
  expectNone();
  patients->FieldByName("id").SetAsInteger(2);
  EXPECT_EQ(Ids(visits), "21 ");
  patients->Cancel();

  Run("CREATE TABLE wards (patient INTEGER); INSERT INTO wards VALUES (NULL)");
  TKRVTable wards;
  UseTable(wards, "wards");
  wards.Open();
  visits.SetMasterFields("");
  source->SetDataSet(&wards);
  visits.SetMasterFields("patient");
  EXPECT_EQ(Ids(visits), "91 ") << "a stored NULL still finds the others";
}

// A report reads the details of each record to the end.
TEST_F(MasterDetail, BeginsAnewForAnotherRecordWithTheSameValue) {
  Run("UPDATE patients SET name = 'Anna'");
  patients->Refresh();
  TKRVQuery query;
  query.SetDatabaseName("practice");
  query.SetSQL("SELECT * FROM visits WHERE reason <> :name ORDER BY id");
  query.SetDataSource(source.get());
  query.Open();
  query.Last();
  patients->Refresh();
  EXPECT_TRUE(query.Eof());
  patients->Next();
  EXPECT_TRUE(query.Bof());

  query.SetSQL("SELECT reason FROM visits WHERE patient = :id");
  patients->First();
  query.Open();
  query.AfterScroll = [&](TDataSet&) { patients->Next(); };
  query.Next();
  EXPECT_TRUE(query.Bof()) << "the visit of the next patient has the same reason";
}

// A report that opens the patients anew reads the visits of each to the end.
TEST_F(MasterDetail, BeginsAnewForAMasterThatWasOpenedDuringAnEdit) {
  TKRVQuery query;
  OpenLiveVisits(query);
  for (const std::string reason : {"check", "cough", "flu"}) {
    if (reason == "flu") query.AfterEdit = [&](TDataSet&) { patients->Edit(), patients->Post(); };
    query.Last();
    query.Edit();
    if (query.FieldByName("reason").AsString() != reason)
      query.FieldByName("reason").SetAsString(reason);
    patients->Close();
    patients->Open();
    EXPECT_EQ(query.FieldByName("id").AsInteger(), 11) << reason;
    query.Last();
    EXPECT_EQ(query.FieldByName("reason").AsString(), reason);
  }
}

TEST_F(MasterDetail, HandlersMayDoWhatComesBackToThem) {
  visits.BeforePost = [&](TDataSet&) {
    patients->Edit();
    patients->FieldByName("name").SetAsString("Anne");
    patients->Post();
  };
  visits.Edit();
  visits.FieldByName("reason").SetAsString("cough");
  visits.Post();
  EXPECT_EQ(visits.FieldByName("reason").AsString(), "cough");
  visits.BeforePost = {};
  visits.AfterPost = [&](TDataSet&) {
    patients->Edit();
    patients->FieldByName("name").SetAsString("Ann");
    patients->Post();
  };
  patients->Edit();
  visits.Edit();
  visits.FieldByName("reason").SetAsString("fever");
  patients->Post();  // after the visit
  EXPECT_EQ(visits.FieldByName("reason").AsString(), "fever");
  EXPECT_EQ(patients->FieldByName("name").AsString(), "Ann");
  visits.AfterPost = {};
  visits.BeforeEdit = [&](TDataSet&) { visits.Locate("id", {TKRVVariant(12)}); };
  visits.Edit();  // what the program has selected elsewhere
  EXPECT_EQ(visits.FieldByName("id").AsInteger(), 12);
  visits.Cancel();
  visits.BeforeEdit = {};
  visits.BeforePost = [](TDataSet& self) { self.Next(); };
  visits.Edit();
  visits.FieldByName("reason").SetAsString("fever");
  EXPECT_THROW(visits.Post(), EDatabaseError);
  visits.BeforePost = {};
  visits.Post();
  visits.AfterScroll = [&](TDataSet&) { patients->First(); };
  visits.First();
  visits.Next();
  EXPECT_EQ(visits.FieldByName("id").AsInteger(), 12);
  visits.AfterScroll = {};
  visits.BeforeScroll = [](TDataSet& self) { self.Close(); };
  EXPECT_THROW(patients->Next(), EDatabaseError);
  EXPECT_FALSE(visits.Active());
}

// A query that sorts leaves a temporary index, which would serve the same fields.
TEST_F(MasterDetail, KeepsItsOrderBesideALiveQuery) {
  TKRVQuery sorted;
  sorted.SetDatabaseName("practice");
  sorted.RequestLive = true;
  sorted.SetSQL("SELECT * FROM visits ORDER BY reason, id");
  sorted.Open();
  EXPECT_TRUE(sorted.GetCanModify());
  TKRVTable newest;
  UseTable(newest, "visits");
  newest.Open();
  EXPECT_THROW(newest.SetIndexFieldNames("reason"), EDatabaseError);
  const TKRVIndexColumn byReason[] = {{.Name = "reason"}};
  newest.CreateTemporaryIndex(byReason);
  newest.SetIndexFieldNames("reason");
}

}  // namespace
}  // namespace krv
