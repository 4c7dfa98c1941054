// The common parts of field, index and constraint definitions: a name, an ID, and lists of them.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "code_page.h"

namespace krv {

class TKRVStream;

struct TKRVMetaObjectDef {
  static constexpr size_t kMaxNameSize = 255;  // in characters: see CheckName

  std::string Name;
  int32_t ObjectID = -1;  // unique in the database; -1 until the database has given one

 protected:
  // Files hold 255 for true; when read, anything but 0 is.
  static uint8_t StoredFlag(bool flag) { return flag ? 255 : 0; }

  void LoadBase(TKRVStream& stream);
  void SaveBase(TKRVStream& stream) const;
};

[[noreturn]] void FailNameTaken(std::string_view kind, std::string_view name);

// An ordered list. Names are found whatever their case. Like any vector, it moves its items when it
// grows: hold on to a number or an ObjectID, not to a reference.
template <class Def>
class TKRVMetaObjectDefs {
 public:
  size_t GetCount() const { return items_.size(); }
  bool IsEmpty() const { return items_.empty(); }
  Def& operator[](size_t index) { return items_[index]; }
  const Def& operator[](size_t index) const { return items_[index]; }
  auto begin() { return items_.begin(); }
  auto end() { return items_.end(); }
  auto begin() const { return items_.begin(); }
  auto end() const { return items_.end(); }

  Def& Add(Def def = Def()) { return items_.emplace_back(std::move(def)); }
  void Insert(size_t index, Def def) { items_.insert(items_.begin() + index, std::move(def)); }
  void Delete(size_t index) { items_.erase(items_.begin() + index); }
  void Clear() { items_.clear(); }
  void Move(size_t from, size_t to) {
    Def moved = std::move(items_[from]);
    Delete(from);
    Insert(to, std::move(moved));
  }

  // Searches return -1 or null when there is none.
  int IndexOfName(std::string_view name) const {
    return IndexOf([&](const Def& def) { return EqualIgnoringCase(def.Name, name); });
  }
  int IndexOfObjectID(int32_t id) const {
    return IndexOf([&](const Def& def) { return def.ObjectID == id; });
  }
  const Def* FindByName(std::string_view name) const { return At(IndexOfName(name)); }
  const Def* FindByObjectID(int32_t id) const { return At(IndexOfObjectID(id)); }
  Def* FindByName(std::string_view name) { return const_cast<Def*>(At(IndexOfName(name))); }
  Def* FindByObjectID(int32_t id) { return const_cast<Def*>(At(IndexOfObjectID(id))); }

  // Throws (NameTaken) when two items have the same name. `kind` says what they are.
  void CheckNames(std::string_view kind) const {
    for (size_t i = 1; i < items_.size(); ++i) {
      if (IndexOfName(items_[i].Name) != static_cast<int>(i)) FailNameTaken(kind, items_[i].Name);
    }
  }

 protected:
  std::vector<Def> items_;

 private:
  int IndexOf(auto matches) const {
    const auto found = std::ranges::find_if(items_, matches);
    return found == items_.end() ? -1 : static_cast<int>(found - items_.begin());
  }
  const Def* At(int index) const { return index < 0 ? nullptr : &items_[index]; }
};

}  // namespace krv
