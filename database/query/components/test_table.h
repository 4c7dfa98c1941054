// A table of this process with four people, for tests of the data set.
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <string_view>

#include "table.h"

namespace krv {

inline TKRVVariant Number(int number) {
  TKRVVariant value;
  value.SetAsInteger(number);
  return value;
}

class MemoryTable : public TKRVTable {
 public:
  // The table is put in memory and named before anything creates it.
  explicit MemoryTable(std::string_view name) {
    SetInMemory(true);
    SetTableName(name);
  }

  void Add(int id, std::string_view name, int year) {
    Append();
    FieldByName("Id").SetAsInteger(id);
    FieldByName("Name").SetAsString(name);
    FieldByName("Year").SetAsInteger(year);
    TKRVTable::Post();
  }
  std::string Names() {
    std::string names;
    // Each name is followed by a space, also the last one, and the order is the table's current
    // one: the four people give "Anna Bert Carl Dora " by Id, but "Bert Anna Carl Dora " by Year
    // and Name. The loop leaves the table at its end.
    for (First(); !Eof(); Next()) names += FieldByName("Name").AsString() + " ";
    return names;
  }
};

// Lets a table show the records of its index that belong to the master's record.
inline void Link(TKRVTable& detail, std::string_view masterFields, TDataSource& source,
                 TDataSet& master) {
  // Both links are made through pointers, so the source and the master should outlive their use by
  // the detail table.
  source.SetDataSet(&master);
  detail.SetMasterFields(masterFields);
  detail.SetMasterSource(&source);
}

class TableTest : public testing::Test {
 protected:
  void SetUp() override {
    // Add sets no Notes, so that field stays unset in all four records.
    table.FieldDefs = {{.Name = "Id", .DataType = ftInteger, .Required = true},
                       {.Name = "Name", .DataType = ftString, .Size = 20},
                       {.Name = "Year", .DataType = ftSmallint},
                       {.Name = "Notes", .DataType = ftMemo}};
    table.IndexDefs = {{.Name = "Key", .Fields = "Id", .Primary = true},
                       {.Name = "ByYear", .Fields = "Year;Name"}};
    table.CreateTable();
    table.Open();
    // Anna and Carl share the year 1990, so only the second field of ByYear decides their order.
    table.Add(1, "Anna", 1990);
    table.Add(2, "Bert", 1985);
    table.Add(3, "Carl", 1990);
    table.Add(4, "Dora", 2001);
  }
  void TearDown() override { table.DeleteTable(); }

  MemoryTable table{"People"};
};

}  // namespace krv
