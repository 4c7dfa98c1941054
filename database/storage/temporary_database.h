// "TEMP", the database of the process for results and other working tables. Records are added and
// read, never changed.
#pragma once

#include "memory_database.h"

namespace krv {

class TKRVTemporaryTableData : public TKRVMemoryTableData {
 public:
  using TKRVMemoryTableData::TKRVMemoryTableData;
  bool IsAppendOnly() const override { return true; }
};

class TKRVTemporaryDatabaseData : public TKRVDatabaseData {
 public:
  TKRVTemporaryDatabaseData() : TKRVDatabaseData("TEMP") {}

 protected:
  std::unique_ptr<TKRVTableData> CreateTableData(std::string_view name) override {
    return std::make_unique<TKRVTemporaryTableData>(*this, name);
  }
};

}  // namespace krv
