// "TEMP", a database for working tables. The process has one, and each query one of its own for results. Records are
// added and read, never changed; what is too much for the memory goes to temporary files.
#pragma once

#include "memory_database.h"
#include "temporary_page_manager.h"
#include "temporary_records.h"

namespace krv {

class TKRVTemporaryTableData : public TKRVMemoryTableData {
 public:
  using TKRVMemoryTableData::TKRVMemoryTableData;
  bool IsAppendOnly() const override { return true; }

 protected:
  std::unique_ptr<TKRVPageManager> MakePages() override {
    return std::make_unique<TKRVTemporaryPageManager>(isInMemoryOnly_);
  }
  std::unique_ptr<TKRVBaseRecordManager> MakeRecords(size_t recordSize) override {
    return std::make_unique<TKRVTemporaryRecordManager>(recordSize, isInMemoryOnly_);
  }
  std::unique_ptr<TKRVBlobStore> MakeBlobs() override {
    return std::make_unique<TKRVTemporaryBlobStore>(isInMemoryOnly_);
  }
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
