// This process and the others that it starts. No shell is ever involved. Paths are drive paths.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>

namespace dorwin {

std::string ProgramPath();

// The arguments after the program's name, joined into one line. A path, also of a file that isn't there,
// becomes a drive path in quotes, since "/" would start a switch.
std::string GetCommandTail(std::span<const std::string> arguments);

// Replaces this process by another program. Returns only when that fails.
void ReplaceProcess(std::string_view program, std::span<const std::string> arguments);

// Hands a document to the desktop's viewer, without waiting for its end. False when there is no
// viewer for it.
bool OpenDocument(std::string_view path);

struct LibraryCall {
  enum class Outcome { Returned, NotLoaded, NoFunction, Crashed, GivenUp };
  Outcome outcome = Outcome::NotLoaded;
  int32_t result = 0;
};

// Loads a shared object in a child process and calls its `int32_t function(void)`. The library's
// code is not confined to the machine's root. `goesOn` is asked several times a second: when it says
// no, the child is killed with those that it has started. It never outlives this process.
LibraryCall CallLibrary(std::string_view path, const char* function,
                        const std::function<bool()>& goesOn);

}  // namespace dorwin
