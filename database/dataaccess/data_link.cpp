#include "data_link.h"

#include <algorithm>
#include <utility>

#include "data_set.h"
#include "observers.h"

namespace krv {

TDataSource::~TDataSource() {
  LoseDataSet();
  while (!links_.empty()) links_.back()->SetDataSource(nullptr);
}

void TDataSource::SetDataSet(TDataSet* dataSet) {
  if (dataSet == dataSet_) return;
  if (dataSet && dataSet->Follows(*this)) DatabaseError("Circular datalinks are not allowed", this);
  DataEvent(deCheckBrowseMode, nullptr);
  Show(dataSet);
}

void TDataSource::Show(TDataSet* dataSet) {
  if (dataSet_) std::erase(dataSet_->sources_, this);
  dataSet_ = dataSet;
  if (dataSet_) dataSet_->sources_.push_back(this);
  DataEvent(deUpdateState, nullptr);
}

// Detaches when the source or its data set is destroyed: a link's exception can't prevent that.
void TDataSource::LoseDataSet() noexcept {
  try {
    Show(nullptr);
  } catch (...) {
    // All links were notified before the first exception was rethrown.
  }
}

void TDataSource::DataEvent(TDataEvent event, TField* field) {
  TellAll(links_, [=](TDataLink& link) { link.DataEvent(event, field); });
}

TDataLink::~TDataLink() {
  if (dataSource_) std::erase(dataSource_->links_, this);
}

void TDataLink::SetDataSource(TDataSource* dataSource) {
  if (dataSource == dataSource_) return;
  if (Active()) CheckBrowseMode();
  if (dataSource_) std::erase(dataSource_->links_, this);
  dataSource_ = dataSource;
  if (dataSource_) dataSource_->links_.push_back(this);
  UpdateActive();
}

void TDataLink::UpdateActive() {
  const uint64_t opening = DataSet() ? DataSet()->Opening() : 0;
  if (std::exchange(opening_, opening) != opening) ActiveChanged();
}

void TDataLink::DataEvent(TDataEvent event, TField* field) {
  if (event == deUpdateState) {
    UpdateActive();
  } else if (!Active()) {
    return;
  } else if (event == deCheckBrowseMode) {
    CheckBrowseMode();
  } else if (event == deUpdateRecord) {
    UpdateRecord();
  } else if (event == deRecordRead) {
    RecordRead();
  } else if (event == deClosing) {
    Closing();
  } else {
    RecordChanged(event == deFieldChange ? field : nullptr);
  }
}

void TMasterDataLink::SetFieldNames(std::string_view names) {
  if (Active()) CheckBrowseMode();
  fieldNames_ = names;
  if (Active()) ActiveChanged();
}

void TMasterDataLink::ActiveChanged() {
  const std::vector<std::string> names =
      Active() ? SplitNameList(fieldNames_) : std::vector<std::string>();
  fields_.clear();
  for (const std::string& name : names)
    if (TField* const field = DataSet()->FindField(name)) fields_.push_back(field);
  const bool isWhole = fields_.size() == names.size();
  if (!isWhole) fields_.clear();
  if (const auto& tell = fields_.empty() ? OnMasterDisable : OnMasterChange) tell();
  if (isWhole) return;
  for (const std::string& name : names) DataSet()->FieldByName(name);  // raises for the missing one
}

void TMasterDataLink::RecordChanged(TField* field) {
  if (fields_.empty() || DataSet()->State() == dsSetKey) return;
  if (field && std::ranges::find(fields_, field) == fields_.end()) return;
  if (OnMasterChange) OnMasterChange();
}

}  // namespace krv
