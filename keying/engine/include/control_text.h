// The controls as text, in command values: for settings files, for the sliders of the editing
// window, and for diagnostic dumps.
#pragma once

#include <optional>
#include <string>

#include "controls.h"
#include "messenger.h"

namespace kvx {

// The values of a control, with blanks between them.
std::string ValuesText(const ControlTable& controls, Control control);

// A settings file without its header: a line "setName values" for each control that is saved.
std::string WriteSettings(const ControlTable& controls);

// A whole file, with line ends as scripts know them. None when it can't be read, or is far too
// long for a script.
std::optional<std::string> ReadTextFile(const char* path);

// Writes a text in place of a file. False when it could not all be written: the old file stays.
bool WriteTextFile(const char* path, const std::string& text);

// Moves the sliders and labels of the editing window to the values of the controls.
void SyncSliders(const ControlTable& controls, const kvxMessenger& messenger);

// Writes every entry of the block to a file, stored value and label. False when that fails.
bool DumpToFile(const ControlTable& controls, const char* path);

}  // namespace kvx
