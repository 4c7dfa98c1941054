/*
 * Looks up buffer names for messages, in full or from after the last slash, as pointers into the
 * table's own strings.
 */
#include "buffer_names.h"

namespace kvx {

const char* BufferNameTable::GetName(size_t slot) const {
  return slot < kBuffers ? names_[slot].c_str() : "Index_Out_of_Range";
}

const char* BufferNameTable::GetShortName(size_t slot) const {
  const std::string& name = names_[slot];
  return name.c_str() + (name.rfind('/') + 1);  // npos + 1 is 0
}

}  // namespace kvx
