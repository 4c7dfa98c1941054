// ObjectList: the ordered lists without duplicates that clients build of colour spaces, images,
// functions and the like.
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
