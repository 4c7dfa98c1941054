// Text has three forms. Whatever comes from outside or goes there is UTF-8: SQL, names, messages and the
// strings of programs. Records hold narrow text, one byte a character in code page 1252, and wide text,
// which is UTF-16.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace krv {

// Every byte has a wide character of its own. The way back gives '?' for characters that the code
// page lacks.
char16_t WideCharacter(char character);
std::u16string WidenText(std::string_view text);
std::string NarrowText(std::u16string_view text);
// The first character of the text that the code page lacks, in UTF-8; empty when there is none.
std::string FindUnknownCharacter(std::u16string_view text);

// Conversions between the three forms. They return nothing for text that isn't UTF-8, or has a character that the
// code page lacks.
std::string TextToUtf8(std::string_view text);
std::string WideTextToUtf8(std::u16string_view text);
std::optional<std::string> TextFromUtf8(std::string_view utf8);
std::optional<std::u16string> WideTextFromUtf8(std::string_view utf8);  // any character
bool IsUtf8(std::string_view bytes);

// Case mappings of narrow and of wide text.
std::string UpperCase(std::string_view text);
std::string LowerCase(std::string_view text);
std::u16string UpperCase(std::u16string_view text);
std::u16string LowerCase(std::u16string_view text);

// Case mappings of names, which are UTF-8.
bool EqualIgnoringCase(std::string_view left, std::string_view right);
std::string UpperCaseName(std::string_view name);

}  // namespace krv
