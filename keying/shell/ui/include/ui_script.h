// The Tcl/Tk program that builds the editing window and reacts to its events. The library carries
// it, pictures included, as one zlib stream, so an installed library needs no other file.
#pragma once

#include <string>

namespace kvx {

// The text of the script, to be evaluated once, at global level, in an interpreter that has Tk and
// the library's commands. Throws std::bad_alloc, or std::runtime_error if the stream is damaged.
std::string InflateUiScript();

}  // namespace kvx
