// What wraps the text of a Type 1 font program in its file: the segments of a PFB file, and the
// encryption of its eexec section.
#pragma once

#include <string_view>

#include "byte_view.h"
#include "engine_memory.h"

namespace kerjet {

// Whether it is a PFB file.
bool IsSegmented(platform::ByteView file);

// The first segment of a PFB file, if that is text; any other file as it is.
platform::ByteView FirstTextSegment(platform::ByteView file);

// What becomes of a segment with a bad header, or one that the file doesn't hold.
enum class DamagedSegments {
  Refuse,    // DamagedData is thrown
  CutShort,  // what there is of it counts
};

// The segments of a PFB file without their headers; any other file as it is.
String JoinSegments(platform::ByteView file, DamagedSegments damaged);

// The plain text of an eexec section, which begins with Type1Cipher::kLeadBytes random bytes.
String DecryptEexec(std::string_view section, bool isHex);

}  // namespace kerjet
