// The numbered texts of the setup: its own English ones, and those of a loaded language module.
#pragma once

#include <initializer_list>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "messages.h"
#include "pe_resources.h"

namespace dorwin {

// The text in the language of the loaded module, or in English if the module lacks it. Empty for an
// unknown number.
std::string GetText(int number);
// Always English, as the log is.
std::string GetProgramText(int number);

// Makes the bytes of a module's file the source of texts; no bytes mean English again.
void SetLanguageModule(std::string bytes);
std::optional<DialogTexts> TranslatedDialog(int number);

// Fills %1 to %9 and %A to %Z with arguments 1 to 35; an absent one inserts nothing. "%" before any
// other character stands for that character.
std::string FormatArgs(std::string_view pattern, std::span<const std::string> arguments);

// Fills %s, %d, %ld and %u with the arguments in their order. A pattern may come from a language
// module, so it never reaches printf: other placeholders stay as they are.
std::string FormatText(std::string_view pattern, std::initializer_list<std::string> arguments);

}  // namespace dorwin
