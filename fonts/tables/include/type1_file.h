// The containers of a Type 1 font program's text: the segments of a PFB file, and the encrypted
// eexec section.
#pragma once

#include <string_view>

#include "byte_view.h"
#include "engine_memory.h"

namespace kerjet {

// Whether the file is a PFB file.
bool IsSegmented(platform::ByteView file);

// The first segment of a PFB file, if that is text; any other file as it is.
platform::ByteView FirstTextSegment(platform::ByteView file);

// How to treat a PFB segment that has a bad header, or that reaches past the end of the file.
enum class DamagedSegments {
  Refuse,    // DamagedData is thrown
  CutShort,  // the bytes that are there are used
};

// The segments of a PFB file without their headers; any other file as it is.
String JoinSegments(platform::ByteView file, DamagedSegments damaged);

// The plain text of an eexec section, which begins with Type1Cipher::kLeadBytes random bytes.
String DecryptEexec(std::string_view section, bool isHex);

}  // namespace kerjet
