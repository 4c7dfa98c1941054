/*
 * Sets the data folder at the start; at the end frees the maps and properties, then goes back to
 * the default folder.
 */
#include "unicode_library.h"

#include "character_properties.h"
#include "file_parser.h"
#include "trans_map_cache.h"

namespace kerjet {

void InitUnicodeLibrary(const char* dataLocation) { SetDataLocation(dataLocation); }

void TerminateUnicodeLibrary() {
  DeleteTransMapCaches();
  DeleteUnicodePropertyTable();
  SetDataLocation(nullptr);
}

}  // namespace kerjet
