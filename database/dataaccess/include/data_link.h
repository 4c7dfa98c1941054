// Data sources and data links: observers of a data set.
//
// A link is notified whenever it shows other records than before: the data set was opened, closed
// or opened anew, its source got another data set, or the link another source. All links are
// notified, even when one of them throws; the first exception then reaches the caller who made the
// change.
//
// A control that lists the records around the current one reads them by a TDataSetWalk. If it moved the data set itself,
// a program's loop would lose its Eof, even after GotoBookmark, and never end. The end of the walk notifies the links,
// too, and its beginning would end an edit:
//
//   void RecordChanged(TField*) override {
//     if (isReading_ || !Active() || DataSet()->State() != dsBrowse) return;
//     const struct Reading {
//       bool& is;
//       ~Reading() { is = false; }  // also after an exception
//     } reading{isReading_ = true};
//     for (TDataSetWalk walk(*DataSet()); walk.Next();) Add(DataSet()->FieldByName("Name").AsString());
//   }
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "component.h"

namespace krv {

class TDataLink;
class TDataSet;
class TField;

enum TDataEvent {
  deFieldChange,      // a value of the current record
  deDataSetChange,    // the current record is another one, or other records are there
  deUpdateState,      // opened, closed, begun or ended an edit
  deCheckBrowseMode,  // the data set is about to leave the record
  deUpdateRecord,     // controls are about to be disabled, or the record to be stored
  deClosing,          // the data set is about to close, and isn't being edited itself
  deRecordRead,       // the current record was read anew while it was shown; details don't follow
};

// If a source or its data set is destroyed before a detail table, as at the end of a program, the table stores the record
// that is being typed there, and calls its handlers: declare what these use before the data sets.
class TDataSource : public TComponent {
 public:
  explicit TDataSource(TComponent* owner = nullptr) : TComponent(owner) {}
  ~TDataSource() override;

  TDataSet* DataSet() const { return dataSet_; }
  // EDatabaseError when the data set follows this very source. Pending edits of detail data sets
  // are stored first; if that fails, the source keeps its data set.
  void SetDataSet(TDataSet* dataSet);

 private:
  friend class TDataLink;
  friend class TDataSet;
  void DataEvent(TDataEvent event, TField* field);
  void Show(TDataSet* dataSet);
  void LoseDataSet() noexcept;

  TDataSet* dataSet_ = nullptr;
  std::vector<TDataLink*> links_;
};

class TDataLink {
 public:
  TDataLink() = default;
  virtual ~TDataLink();
  TDataLink(const TDataLink&) = delete;
  TDataLink& operator=(const TDataLink&) = delete;

  TDataSource* DataSource() const { return dataSource_; }
  virtual void SetDataSource(TDataSource* dataSource);  // as TDataSource::SetDataSet

  TDataSet* DataSet() const { return dataSource_ ? dataSource_->DataSet() : nullptr; }
  bool Active() const { return opening_ != 0; }  // the data set is open

 protected:
  virtual void ActiveChanged() {}  // also from one open data set to another
  virtual void RecordChanged(TField* /*field; null: all*/) {}
  // A control hands over what the user has typed, but asks for the data set's State() first: after Cancel, a list that
  // reads the records may call this before the control has heard that there is nothing to edit any more.
  virtual void CheckBrowseMode() {}
  virtual void UpdateRecord() { CheckBrowseMode(); }
  virtual void RecordRead() { RecordChanged(nullptr); }
  // Details store what is typed there: their AfterPost may need the master.
  virtual void Closing() {}

 private:
  friend class TDataSource;
  void DataEvent(TDataEvent event, TField* field);
  void UpdateActive();

  TDataSource* dataSource_ = nullptr;
  uint64_t opening_ = 0;  // the data set's Opening() at the last notification
};

// The link of a detail data set to its master: watches some of the master's fields.
class TMasterDataLink : public TDataLink {
 public:
  const std::string& FieldNames() const { return fieldNames_; }
  void SetFieldNames(std::string_view names);
  const std::vector<TField*>& Fields() const {
    return fields_;
  }  // empty while the master is closed

  // OnMasterLeave is called before the master moves or is edited: what it raises prevents that.
  std::function<void()> OnMasterLeave, OnMasterChange, OnMasterDisable;

 protected:
  void ActiveChanged() override;
  void CheckBrowseMode() override {
    if (!fields_.empty() && OnMasterLeave) OnMasterLeave();
  }
  void UpdateRecord() override {}
  void RecordRead() override {}
  void Closing() override { CheckBrowseMode(); }
  void RecordChanged(TField* field) override;

 private:
  std::string fieldNames_;
  std::vector<TField*> fields_;
};

}  // namespace krv
