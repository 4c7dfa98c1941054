// Keeps the names of a job's fonts apart. Two fonts may have one PostScript name: a Type 1 font and
// its OpenType version, or the subsets that two documents embed. In the printer each would replace
// the other, and receive its glyphs.
#pragma once

#include <string_view>

#include "print_device.h"

namespace kerjet {

// A name that no other claim holds on the same printer, for as long as this one lives.
class NameClaim {
 public:
  // `owner` is the claiming font's record, which `device` keeps.
  NameClaim(std::string_view wanted, const KJPSResource& owner, const PrintDevice& device);
  NameClaim(const NameClaim&) = delete;
  ~NameClaim();

  // The wanted name, cut if it leaves no room for suffixes; "NAME~2", "NAME~3" when that is taken.
  const String& Name() const { return name_; }

 private:
  static bool IsTaken(const String& name, const PrintDevice& device);

  const KJPSResource& owner_;
  String name_;
};

}  // namespace kerjet
