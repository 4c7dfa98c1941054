// The latest transforms of Little CMS that pass through one profile.
#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

namespace color_engine {

class TransformStore {
 public:
  using Key = std::vector<uint64_t>;  // everything that the transform depends on
  using Transform = std::shared_ptr<void>;

  // The transform of the key; make() makes it if it isn't there.
  template <typename Make>
  Transform Get(Key key, Make make) {
    const auto found = std::ranges::find(entries_, key, &Entry::first);
    if (found != entries_.end()) return found->second;
    entries_.insert(entries_.begin(), {std::move(key), make()});
    if (entries_.size() > kMostEntries) entries_.pop_back();
    return entries_.front().second;
  }

 private:
  using Entry = std::pair<Key, Transform>;
  static constexpr size_t kMostEntries = 8;  // every other one may have a megabyte of tables

  std::vector<Entry> entries_;  // the latest first
};

}  // namespace color_engine
