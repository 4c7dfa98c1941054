#include "data_link.h"

#include <algorithm>

#include "data_set.h"

namespace krv {

TDataSource::~TDataSource() {
  SetDataSet(nullptr);
  while (!links_.empty()) links_.back()->SetDataSource(nullptr);
}

void TDataSource::SetDataSet(TDataSet* dataSet) {
  if (dataSet && dataSet->IsLinkedTo(this))
    DatabaseError("Circular datalinks are not allowed", this);
  if (dataSet_) std::erase(dataSet_->sources_, this);
  dataSet_ = dataSet;
  if (dataSet_) dataSet_->sources_.push_back(this);
  DataEvent(deUpdateState, nullptr);
}

void TDataSource::DataEvent(TDataEvent event, TField* field) {
  // A link may leave while it hears of an event.
  const std::vector<TDataLink*> links = links_;
  for (TDataLink* link : links) {
    if (std::ranges::find(links_, link) != links_.end()) link->DataEvent(event, field);
  }
}

TDataLink::~TDataLink() {
  if (dataSource_) std::erase(dataSource_->links_, this);
}

void TDataLink::SetDataSource(TDataSource* dataSource) {
  if (dataSource_) std::erase(dataSource_->links_, this);
  dataSource_ = dataSource;
  if (dataSource_) dataSource_->links_.push_back(this);
  UpdateActive();
}

void TDataLink::UpdateActive() {
  const bool active = DataSet() && DataSet()->Active();
  if (active == active_) return;
  active_ = active;
  ActiveChanged();
}

void TDataLink::DataEvent(TDataEvent event, TField* field) {
  if (event == deUpdateState) {
    UpdateActive();
  } else if (!active_) {
    return;
  } else if (event == deCheckBrowseMode) {
    CheckBrowseMode();
  } else {
    RecordChanged(event == deFieldChange ? field : nullptr);
  }
}

void TMasterDataLink::SetFieldNames(std::string_view names) {
  fieldNames_ = names;
  ActiveChanged();
}

void TMasterDataLink::ActiveChanged() {
  fields_.clear();
  if (Active()) {
    for (const std::string& name : SplitNameList(fieldNames_)) {
      fields_.push_back(&DataSet()->FieldByName(name));
    }
  }
  if (!fields_.empty()) {
    if (OnMasterChange) OnMasterChange();
  } else if (OnMasterDisable) {
    OnMasterDisable();
  }
}

void TMasterDataLink::RecordChanged(TField* field) {
  if (fields_.empty() || DataSet()->State() == dsSetKey) return;
  if (field && std::ranges::find(fields_, field) == fields_.end()) return;
  if (OnMasterChange) OnMasterChange();
}

}  // namespace krv
