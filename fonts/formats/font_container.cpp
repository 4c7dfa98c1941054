#include "font_container.h"

#include <algorithm>

namespace kerjet {
namespace {

using platform::ByteView;

// The tables 'TYP1' and 'CID ' hold a font program after a header.
constexpr size_t kType1WrapperSize = 24, kCIDWrapperSize = 22;

// A CFF header states version 1, a size of at least four bytes, and offsets of one to four bytes.
bool LooksLikeCff(ByteView file) {
  return file.Size() >= 4 && file.U8(0) == 1 && file.U8(2) >= 4 && file.U8(3) >= 1 &&
         file.U8(3) <= 4;
}

}  // namespace

FontContainer::FontContainer(ByteView file, uint32_t offset) {
  if (const Vector<uint32_t> members = CollectionOffsets(file); !members.empty()) {
    const auto member = offset ? std::ranges::find(members, offset) : members.begin();
    if (member == members.end()) throw platform::DamagedData();
    offset = *member;
    indexInCollection = static_cast<uint32_t>(member - members.begin());
  }
  isSfnt = Sfnt::StartsAt(file, offset);
  if (!isSfnt) {
    (LooksLikeCff(file) ? cff : postScript) = file;
    return;
  }

  tables = Sfnt(file, offset);
  if (tables.HasTable("glyf"_tag)) return;
  if (tables.HasTable("CFF "_tag)) {
    cff = tables.Table("CFF "_tag);
  } else if (tables.HasTable("TYP1"_tag)) {
    postScript = tables.Table("TYP1"_tag).From(kType1WrapperSize);
  } else if (tables.HasTable("CID "_tag)) {
    postScript = tables.Table("CID "_tag).From(kCIDWrapperSize);
    isWrappedCID = true;
  }
}

}  // namespace kerjet
