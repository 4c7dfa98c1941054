// Three structures meet: as the program read it, as the program wants it, and as the table is now.
// Columns are matched by object ID, or by name if the table has been rebuilt since it was read.

#include "structure_changes.h"

#include <tuple>
#include <vector>

#include "cursor.h"
#include "database_data.h"
#include "native_errors.h"

namespace krv {

struct TKRVReadStructure {
  std::string Database, Table;
  int64_t Opening;  // of the database
  TKRVTableStructure Structure;
};

namespace {

bool IsSame(const TKRVVariant& a, const TKRVVariant& b) {
  if (a.IsNull() || b.IsNull()) return a.IsNull() == b.IsNull();
  return a.DataType() == b.DataType() && std::ranges::equal(a.Data(), b.Data());
}

// Whether all settings but the names are equal.
bool IsAlike(const TKRVAdvFieldDef& a, const TKRVAdvFieldDef& b) {
  const auto settings = [](const TKRVAdvFieldDef& field) {
    return std::tie(field.Declared, field.Length, field.Required, field.BlobCompressionAlgorithm,
                    field.BlobCompressionMode, field.BlobBlockSize, field.AutoincIncrement,
                    field.AutoincInitialValue, field.AutoincMinValue, field.AutoincMaxValue,
                    field.AutoincCycled);
  };
  return settings(a) == settings(b) && IsSame(a.DefaultValue, b.DefaultValue) &&
         IsSame(a.MinValue, b.MinValue) && IsSame(a.MaxValue, b.MaxValue);
}

bool IsAlike(const TKRVIndexDef& a, const TKRVIndexDef& b) {
  return a.Unique == b.Unique && a.Primary == b.Primary &&
         std::ranges::equal(a.Columns, b.Columns, [](const auto& left, const auto& right) {
           return left.SortsLike(right) && left.MaxIndexedSize == right.MaxIndexedSize;
         });
}

class ChangedStructure {
 public:
  ChangedStructure(const TKRVAdvFieldDefs& wanted, const TKRVReadStructure* lastReading,
                   const TKRVLocalCursor& table)
      : wanted_(wanted),
        lastReading_(lastReading),
        table_(table),
        now_(ReadStructure(table)),
        columns_(wanted.GetCount(), kNew),
        names_(now_.Fields.GetCount()) {
    if (IsOfThisTable(wanted.ReadAs.get()))
      read_ = wanted.ReadAs.get();
    else if (lastReading)
      GuessReading();
    hasSameIDs_ = read_ && HasSameIDs(*read_);
    MatchColumns();
    // An own list that has none of the table's columns only adds some.
    if (read_ != wanted.ReadAs.get() &&
        std::ranges::all_of(columns_, [](int column) { return column == kNew; }))
      read_ = nullptr;
    isWhole_ = IsReadFromTable() || std::ranges::count(columns_, 0) > 0;
  }

  TKRVTableStructure Make(const TKRVIndexDefs& indexes) {
    TKRVTableStructure made;
    made.Fields = MakeFields();
    made.Indexes = MakeIndexes(indexes);
    return made;
  }

 private:
  static constexpr int kNew = -1;

  const TKRVDatabaseData& Database() const { return *table_.Session->DatabaseData(); }

  // Whether the table hasn't been rebuilt since.
  bool HasSameIDs(const TKRVReadStructure& reading) const {
    return reading.Opening == Database().Opening &&
           std::ranges::any_of(reading.Structure.Fields, [&](const auto& field) {
             return now_.Fields.FindByObjectID(field.ObjectID);
           });
  }
  bool IsOfThisTable(const TKRVReadStructure* reading) const {
    return reading &&
           (HasSameIDs(*reading) || (reading->Database == Database().Name &&
                                     EqualIgnoringCase(reading->Table, table_.TableName)));
  }

  // False for an own list: the program has put it together, or has cleared the one that it had read.
  bool IsReadFromTable() const {
    return wanted_.ReadAs && std::ranges::count(wanted_, wanted_.ReadAs, &TKRVAdvFieldDef::Reading);
  }

  // An own list leaves out on purpose what was there when its fields were read or, if they weren't, what its component
  // has read last.
  void GuessReading() {
    // Fields of a query have IDs, but no reading that would tell whether the program has renamed them.
    if (std::ranges::any_of(wanted_, [](const auto& f) { return f.ObjectID >= 0 && !f.Reading; }))
      return;
    std::vector<const TKRVReadStructure*> readings;
    for (const TKRVAdvFieldDef& field : wanted_)
      if (std::ranges::count(readings, field.Reading.get()) == 0)
        readings.push_back(field.Reading.get());
    std::erase_if(readings, [this](const auto* reading) { return !IsOfThisTable(reading); });
    if (readings.empty() && IsOfThisTable(lastReading_)) readings.push_back(lastReading_);
    if (readings.empty()) return;
    read_ = readings.back();
    isOfOneStructure_ = std::ranges::all_of(readings, [this](const auto* reading) {
      return std::ranges::equal(reading->Structure.Fields, read_->Structure.Fields, {},
                                &TKRVAdvFieldDef::Name, &TKRVAdvFieldDef::Name);
    });
  }

  // The definition as it was when the field was read, from whatever table; null for a new one. That may be a copy, under
  // another name, of a definition that is also in the list.
  const TKRVAdvFieldDef* AsRead(const TKRVAdvFieldDef& field) const {
    const TKRVAdvFieldDef* const read =
        field.Reading ? field.Reading->Structure.Fields.FindByObjectID(field.ObjectID) : nullptr;
    if (!read || read->Name == field.Name) return read;
    const TKRVAdvFieldDef* const original = wanted_.FindByName(read->Name);
    const bool isCopy = original && original != &field && original->Reading == field.Reading &&
                        original->ObjectID == field.ObjectID;
    return isCopy ? nullptr : read;
  }

  void MatchColumns() {
    std::vector<bool> isTaken(now_.Fields.GetCount());
    const auto match = [&](auto find) {
      for (size_t i = 0; i < columns_.size(); ++i) {
        if (columns_[i] != kNew) continue;
        const int column = find(wanted_[i]);
        if (column == kNew || isTaken[static_cast<size_t>(column)]) continue;
        columns_[i] = column;
        isTaken[static_cast<size_t>(column)] = true;
      }
    };
    match([&](const auto& field) {
      return AsRead(field) && field.Reading->Opening == Database().Opening
                 ? now_.Fields.IndexOfObjectID(field.ObjectID)
                 : kNew;
    });
    match([&](const auto& field) {
      const TKRVAdvFieldDef* const read = AsRead(field);
      return read ? now_.Fields.IndexOfName(read->Name) : kNew;
    });
    match([&](const auto& field) { return now_.Fields.IndexOfName(field.Name); });
  }

  // Whether names still identify the columns that were read. They may not if another program has
  // rebuilt the table, and a column is gone or stands elsewhere.
  bool AreNamesSure() const {
    auto next = now_.Fields.begin();
    for (const TKRVAdvFieldDef& field : read_->Structure.Fields) {
      next = std::find_if(next, now_.Fields.end(),
                          [&](const auto& now) { return EqualIgnoringCase(now.Name, field.Name); });
      if (next == now_.Fields.end()) return false;
      ++next;
    }
    return true;
  }
  void RequireSureNames() const {
    if (hasSameIDs_ || AreNamesSure()) return;
    throw EKRVException(
        errors::DefinitionsOutdated,
        "Others have changed the table since its definitions were read. Read them again");
  }

  bool HasSeen(const TKRVAdvFieldDef& column) const {
    if (!read_ || !isWhole_ || !isOfOneStructure_) return false;
    const TKRVAdvFieldDefs& fields = read_->Structure.Fields;
    const TKRVAdvFieldDef* const seen =
        hasSameIDs_ ? fields.FindByObjectID(column.ObjectID) : fields.FindByName(column.Name);
    if (!seen || EqualIgnoringCase(seen->Name, column.Name)) return seen;
    // Others have renamed it since. An own list, or a definition that the program has made itself, may mean it by its old
    // name.
    const TKRVAdvFieldDef* const named = wanted_.FindByName(seen->Name);
    return read_ == wanted_.ReadAs.get() && (!named || named->Reading.get() == read_);
  }

  TKRVAdvFieldDefs MakeFields() {
    TKRVAdvFieldDefs fields;
    for (size_t i = 0; i < columns_.size(); ++i) {
      const TKRVAdvFieldDef& wanted = wanted_[i];
      const TKRVAdvFieldDef* const read = wanted.Reading.get() == read_ ? AsRead(wanted) : nullptr;
      const bool isRenamed = read && read->Name != wanted.Name,
                 isChanged = !read || !IsAlike(*read, wanted);
      if (columns_[i] == kNew) {
        if (!isChanged && !isRenamed) continue;  // others have deleted it
        if (read) RequireSureNames();            // or renamed it
        fields.Add(wanted).ObjectID = -1;
        continue;
      }
      const auto column = static_cast<size_t>(columns_[i]);
      const TKRVAdvFieldDef& now = now_.Fields[column];
      TKRVAdvFieldDef& field = fields.Add(isChanged ? wanted : now);
      field.Name = read && !isRenamed ? now.Name : wanted.Name;
      field.ObjectID = now.ObjectID;
      names_[column] = field.Name;
      if (isRenamed && !EqualIgnoringCase(now.Name, wanted.Name)) RequireSureNames();
    }
    // The other columns stay behind those that they follow in the table now.
    size_t place = 0;
    for (size_t column = 0; column < names_.size(); ++column) {
      const TKRVAdvFieldDef& now = now_.Fields[column];
      if (!names_[column].empty()) {
        place = static_cast<size_t>(fields.IndexOfObjectID(now.ObjectID)) + 1;
      } else if (HasSeen(now)) {
        RequireSureNames();
      } else {
        fields.Insert(place++, now);
        names_[column] = now.Name;
      }
    }
    return fields;
  }

  // Gives the index the new names of its columns. False when one of them is removed.
  bool Rename(TKRVIndexDef& index) const {
    for (TKRVIndexColumn& column : index.Columns) {
      const std::string& name = names_[static_cast<size_t>(now_.Fields.IndexOfName(column.Name))];
      if (name.empty()) return false;
      column.Name = name;
    }
    return true;
  }

  TKRVIndexDefs MakeIndexes(const TKRVIndexDefs& wanted) const {
    const TKRVIndexDefs none;
    // The list of a component that has never read the table is empty, and leaves out nothing on purpose.
    const bool hasSeen = read_ && (lastReading_ || !wanted.IsEmpty());
    const TKRVIndexDefs& read = hasSeen ? read_->Structure.Indexes : none;
    TKRVIndexDefs indexes;
    for (const TKRVIndexDef& index : wanted) {
      const TKRVIndexDef* const asRead = read.FindByName(index.Name);
      const TKRVIndexDef* const now = now_.Indexes.FindByName(index.Name);
      const bool isChanged = !asRead || !IsAlike(*asRead, index);
      if (!isChanged && !now) continue;  // others have deleted it
      TKRVIndexDef& made = indexes.Add(isChanged ? index : *now);
      if (!isChanged && !Rename(made)) made = index;
    }
    const bool hasKey = std::ranges::any_of(indexes, &TKRVIndexDef::Primary);
    for (TKRVIndexDef index : now_.Indexes) {
      const bool isLeftOut = isWhole_ && read.FindByName(index.Name);
      if (!isLeftOut && !wanted.FindByName(index.Name) && !(index.Primary && hasKey) &&
          Rename(index))
        indexes.Add(std::move(index));
    }
    return indexes;
  }

  const TKRVAdvFieldDefs& wanted_;
  const TKRVReadStructure* const lastReading_;  // of the component; null: none
  const TKRVLocalCursor& table_;
  const TKRVReadStructure* read_ = nullptr;  // of this table; null: it was never read
  bool hasSameIDs_ = false;                  // the table hasn't been rebuilt since it was read
  // Whether the wanted fields are all that the table is to have. An own list may only name those that the program adds or
  // changes, unless the table's first column is among them.
  bool isWhole_ = true;
  // False for an own list with fields from before and after a change of the table's columns. It can't tell what it leaves
  // out on purpose.
  bool isOfOneStructure_ = true;
  const TKRVTableStructure now_;
  std::vector<int> columns_;        // the present column of each wanted field, or kNew
  std::vector<std::string> names_;  // the new name of each present column; empty: removed
};

}  // namespace

void NoteReading(TKRVAdvFieldDefs& fields, const TKRVLocalCursor& table) {
  const TKRVDatabaseData& database = *table.Session->DatabaseData();
  const auto read = std::make_shared<TKRVReadStructure>(
      TKRVReadStructure{database.Name, table.TableName, database.Opening, {fields, {}}});
  for (const TKRVIndexDef& index : table.IndexDefs)
    if (!index.Temporary) read->Structure.Indexes.Add(index);
  for (TKRVAdvFieldDef& field : fields) field.Reading = read;
  fields.ReadAs = read;
}

TKRVIndexDefs ForgetReading(TKRVAdvFieldDefs& fields) {
  const auto read = std::exchange(fields.ReadAs, nullptr);
  if (!read) return {};
  for (size_t i = fields.GetCount(); i-- > 0;)
    if (fields[i].Reading == read) fields.Delete(i);
  return read->Structure.Indexes;
}

TKRVTableStructure ApplyChanges(const TKRVAdvFieldDefs& fields, const TKRVIndexDefs& indexes,
                                const TKRVReadStructure* lastReading,
                                const TKRVLocalCursor& table) {
  return ChangedStructure(fields, lastReading, table).Make(indexes);
}

}  // namespace krv
