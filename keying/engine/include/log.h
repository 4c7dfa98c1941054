// The library's log: lines appended to a file while the Logging control is on.
#pragma once

namespace kvx {

// The Logging control of the render or window at work.
inline bool loggingEnabled = false;

// Appends a line, formatted as by printf, to the file that the environment variable KVX_LOG_FILE
// names, else to "c:/kel_plugin.log". The file is opened for every line; a line is lost when that
// fails.
[[gnu::format(printf, 1, 2)]] void LogPrintf(const char* format, ...);

}  // namespace kvx
