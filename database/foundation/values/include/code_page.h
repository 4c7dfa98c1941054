// The 8-bit text of databases: code page 1252, one byte a character.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace krv {

// What the bytes of a text mean.
enum class TTextEncoding : uint8_t { CodePage1252, Utf8 };

// Every byte has a wide character of its own. The way back gives '?' for characters that the code
// page lacks.
char16_t WideCharacter(char character);
std::u16string WidenText(std::string_view text);
std::string NarrowText(std::u16string_view text);
// The first of those characters, in UTF-8; empty when there is none.
std::string FindUnknownCharacter(std::u16string_view text);

// UTF-8 is what the world outside speaks. Nothing comes back for text that isn't UTF-8, or holds a
// character that the code page lacks; `wrong` then takes the place of that.
void AppendTextAsUtf8(std::string_view text, std::string& utf8);
std::string TextToUtf8(std::string_view text);
std::string WideTextToUtf8(std::u16string_view text);
std::optional<std::string> TextFromUtf8(std::string_view utf8, size_t* wrong = nullptr);
std::optional<std::u16string> WideTextFromUtf8(std::string_view utf8);  // any character

std::string UpperCase(std::string_view text);
std::string LowerCase(std::string_view text);
std::u16string UpperCase(std::u16string_view text);
std::u16string LowerCase(std::u16string_view text);

// Names of tables, fields and the like.
bool EqualIgnoringCase(std::string_view left, std::string_view right);

}  // namespace krv
