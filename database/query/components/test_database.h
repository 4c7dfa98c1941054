// A database in a folder of its own, for tests of the components.
#pragma once

#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <string>
#include <string_view>

#include "database.h"
#include "table.h"

namespace krv {

// Gives each test an empty folder and a database component that is named and pointed at a file
// there, but neither created nor opened, which is left to the test. The helpers reach it by its
// name, through tables of their own.
class DatabaseTest : public testing::Test {
 protected:
  void SetUp() override {
    // The process id keeps test programs that run at the same time apart.
    folder = std::filesystem::temp_directory_path() / ("krv_database_" + std::to_string(getpid()));
    std::filesystem::create_directories(folder);
    file = folder / "company.krv";
    database.SetDatabaseName("Company");
    database.SetDatabaseFileName(file);
  }
  void TearDown() override {
    // The file is closed before its folder is removed.
    database.Close();
    std::filesystem::remove_all(folder);
  }

  // A file that is opened by another name counts as opened by another process.
  void LetLookOn(TKRVDatabase& onlooker) const {
    const std::string otherName = folder / "onlooker.krv";
    // The link needs an existing file, so the database must have been created before.
    std::filesystem::create_hard_link(file, otherName);
    onlooker.SetDatabaseName("Onlooker");
    onlooker.SetDatabaseFileName(otherName);
  }

  void AddPeople(int count) {
    TKRVTable table;
    table.SetDatabaseName("Company");
    table.SetTableName("People");
    // Later calls only add records, and their names start at Name0 again.
    if (!table.Exists()) {
      table.FieldDefs = {{.Name = "Id", .DataType = ftAutoInc},
                         {.Name = "Name", .DataType = ftString, .Size = 20},
                         {.Name = "Notes", .DataType = ftMemo}};
      table.IndexDefs = {{.Name = "Key", .Fields = "Id", .Primary = true}};
      table.CreateTable();
    }
    table.Open();
    for (int i = 0; i < count; ++i) {
      table.Append();
      table.FieldByName("Name").SetAsString("Name" + std::to_string(i));
      table.FieldByName("Notes").SetAsString(std::string(300, 'n'));
      table.Post();
    }
  }
  int64_t CountPeople(std::string_view databaseName = "Company") {
    TKRVTable table;
    table.SetDatabaseName(databaseName);
    table.SetTableName("People");
    table.Open();
    return table.GetRecordCount();
  }

  std::filesystem::path folder;
  std::string file;
  TKRVDatabase database;
};

}  // namespace krv
