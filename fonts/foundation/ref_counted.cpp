/*
 * Deletes an object as soon as its last reference is released.
 */
#include "ref_counted.h"

namespace kerjet {

void RefCounted::Release() const noexcept {
  if (--references_ == 0) delete this;
}

}  // namespace kerjet
