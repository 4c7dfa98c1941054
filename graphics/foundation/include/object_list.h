// The lists that clients build: objects of one class in the order in which they came, each once.
#pragma once

#include <algorithm>
#include <span>

#include "olm_object.h"

namespace olm {

template <typename T, ObjectClass kClass>
class ObjectList : public OLMObject {
 public:
  ObjectList() : OLMObject(kClass) {}

  bool Add(Ref<T> object) {  // false when it is there already
    if (std::ranges::find(objects_, object) != objects_.end()) return false;
    objects_.push_back(std::move(object));
    return true;
  }
  std::span<const Ref<T>> Objects() const { return objects_; }

 private:
  Vector<Ref<T>> objects_;
};

}  // namespace olm
