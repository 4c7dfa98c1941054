#include "buffer_names.h"

namespace kvx {

BufferNameTable::BufferNameTable()
    : names_{"Original Foreground",
             "Clean Plate",
             "Background",
             "Garbage Matte",
             "Holdout Matte",
             "Corrected Foreground",
             "Corrected Clean Plate",
             "Subject Region",
             "Clear Region",
             "Crude Prelim Matte",
             "Overlay",
             "BG Ref",
             "Shadow Channel",
             "Final BG Ref",
             "Internal Distance Buffer",
             "Processed Foreground",
             "Matte",
             "Processed Foreground",
             "Processed Foreground",
             "Processed Foreground",
             "Matte",
             "Processed Foreground",
             "Matte",
             "Composite",
             "Shadow Matte",
             "Output",
             "Snapshot",
             "Auxilliary Line buffer 0",
             "Auxilliary Line buffer 1",
             "Auxilliary Line buffer 2",
             "Auxilliary Line buffer 3",
             "Auxilliary Line buffer 4",
             "Auxilliary 3 Line buffer 0",
             "Auxilliary 3 Line buffer 1",
             "Auxilliary 3 Line buffer 2",
             "Auxilliary 3 Line buffer 3",
             "Auxilliary 3 Line buffer 4",
             "Auxilliary Channel buffer 0",
             "Auxilliary Channel buffer 1",
             "Auxilliary Channel buffer 2",
             "Auxilliary Channel buffer 3",
             "Auxilliary Channel buffer 4",
             "Auxilliary Channel buffer 5",
             "Auxilliary Channel buffer 6",
             "Derivative Region 1",
             "Derivative Region 2",
             "Derivative Region 3",
             "Aux Display Buffer"} {}

const char* BufferNameTable::GetName(size_t slot) const {
  return slot < kBuffers ? names_[slot].c_str() : "Index_Out_of_Range";
}

const char* BufferNameTable::GetShortName(size_t slot) const {
  const std::string& name = names_[slot];
  return name.c_str() + (name.rfind('/') + 1);  // npos + 1 is 0
}

}  // namespace kvx
