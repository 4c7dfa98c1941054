// The file "registry.reg", in UTF-8 with LF or CR LF:
//
//   REGEDIT4                            the first line
//   ; a comment                         read, but not written back
//   [HKEY_LOCAL_MACHINE\Software\A]     a key; its parents are implied
//   @="the default value"
//   "text"="with \\ and \" escaped"
//   "number"=dword:0000001e
//   "bytes"=hex:00,ff                   a "\" at the end of the line continues the list
//   "any type"=hex(7):61,00,00          the type's number in hexadecimal; also used for a text that
//                                       holds a control character

#include "registry_text.h"

#include <algorithm>
#include <charconv>
#include <cstdio>

#include "text_file.h"

namespace platform {
namespace {

using Type = RegistryValue::Type;
constexpr std::string_view kFirstLine = "REGEDIT4";

// Takes `start` off the front, with the blanks around what follows. When it isn't there, `text`
// stays untouched, so callers can try one form after another.
bool TakeStart(std::string_view& text, std::string_view start) {
  if (!StartsWithIgnoringCase(text, start)) return false;
  text = Trimmed(text.substr(start.size()));
  return true;
}

template <class Number>
bool TakeHex(std::string_view& text, Number& number) {
  // A number that doesn't fit the type is an error: "100" fails for a byte. `text` moves on even
  // then, so a caller has to give up after a failure.
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number, 16);
  text = Trimmed(text.substr(static_cast<size_t>(end - text.data())));
  return error == std::errc();
}

// Appends to `content`, which callers pass in empty. Without a closing quote it returns false and
// leaves a part of the text there.
bool TakeQuoted(std::string_view& text, std::string& content) {
  if (!text.starts_with('"')) return false;
  for (size_t i = 1; i < text.size(); ++i) {
    if (text[i] == '"') {
      text = Trimmed(text.substr(i + 1));
      return true;
    }
    const std::string_view pair = text.substr(i, 2);
    // Only a backslash or a quote can be escaped. Before anything else the backslash stands for
    // itself, so "C:\temp" reads the same as "C:\\temp".
    if (pair == "\\\\" || pair == "\\\"") ++i;
    content += text[i];
  }
  return false;
}

// `rest` is the file after this line: a list of bytes may go on there.
bool ParseBytes(std::string_view line, std::string_view& rest, std::string& bytes) {
  while (!line.empty()) {
    // With "00,\" and then "  ff", the first byte and its comma are taken, the lone backslash
    // fetches the next line, and "ff" follows. A backslash without a comma before it is refused
    // below.
    if (line == "\\") {
      line = Trimmed(TakeLine(rest));
      continue;
    }
    uint8_t byte;
    if (!TakeHex(line, byte) || !(line.empty() || TakeStart(line, ","))) return false;
    bytes += static_cast<char>(byte);
  }
  return true;
}

bool ParseValue(std::string_view line, std::string_view& rest, RegistryValue& value) {
  // After "@" the name stays empty, which is how the default value is stored.
  if (!(TakeStart(line, "@") || TakeQuoted(line, value.name)) || !TakeStart(line, "="))
    return false;
  if (line.starts_with('"')) return TakeQuoted(line, value.data) && line.empty();

  // The type for a plain "hex:"; a number in brackets replaces it.
  uint32_t number = static_cast<uint32_t>(Type::Binary);
  if (TakeStart(line, "dword:")) {
    if (!TakeHex(line, number) || !line.empty()) return false;
    value = NumberValue(value.name, number);
    return true;
  }
  if (!TakeStart(line, "hex")) return false;
  if (TakeStart(line, "(") && !(TakeHex(line, number) && TakeStart(line, ")"))) return false;
  value.type = static_cast<Type>(number);
  if (!TakeStart(line, ":") || !ParseBytes(line, rest, value.data)) return false;
  // FormatData ends such a text with a zero byte. Taking off one here lets the text come back as
  // it was.
  if (value.type == Type::Text && value.data.ends_with('\0')) value.data.pop_back();
  return true;
}

std::string Quoted(std::string_view text) {
  std::string quoted = "\"";
  for (char c : text) {
    if (c == '\\' || c == '"') quoted += '\\';
    quoted += c;
  }
  return quoted + '"';
}

std::string Hex(uint32_t number, int digits) {
  // Room for the eight digits of the largest number and the terminator. `digits` is only a
  // minimum, so longer numbers aren't cut.
  char text[9];
  std::snprintf(text, sizeof text, "%0*x", digits, number);
  return text;
}

std::string FormatData(const RegistryValue& value) {
  if (value.type == Type::Text && !HasControlCharacter(value.data)) return Quoted(value.data);
  // A value of the number type that doesn't have four bytes gives nothing here and is written as a
  // list, so its data isn't lost.
  if (const auto number = value.AsNumber()) return "dword:" + Hex(*number, 8);

  std::string text = "hex";
  if (value.type != Type::Binary) text += '(' + Hex(static_cast<uint32_t>(value.type), 1) + ')';
  text += ':';
  for (char byte : value.data) text += Hex(static_cast<uint8_t>(byte), 2) + ',';
  if (value.type == Type::Text) text += "00";
  // Removes the comma after the last byte. An empty list stays "hex:", which ParseBytes accepts.
  if (text.ends_with(',')) text.pop_back();
  return text;
}

}  // namespace

std::optional<RegistryKeys> ParseRegistryText(std::string_view text, size_t& badLine) {
  RegistryKeys keys;
  if (text.starts_with(kByteOrderMark)) text.remove_prefix(kByteOrderMark.size());
  const std::string_view whole = text;
  badLine = 1;
  if (!text.empty() && Trimmed(TakeLine(text)) != kFirstLine) return std::nullopt;

  RegistryValues* values = nullptr;
  while (!text.empty()) {
    // Where this line begins. A list of bytes can take further lines from `text`, but an error is
    // reported for the line on which the value starts.
    const size_t start = whole.size() - text.size();
    const std::string_view line = Trimmed(TakeLine(text));
    if (line.empty() || line.starts_with(';')) continue;
    if (line.starts_with('[') && line.ends_with(']')) {
      // A key that appears twice goes on with the same values, and a repeated name replaces the
      // earlier one.
      values = &AddKey(keys, NormalKeyPath(line.substr(1, line.size() - 2)));
      continue;
    }
    RegistryValue value;
    if (!values || !ParseValue(line, text, value)) {
      badLine += static_cast<size_t>(std::ranges::count(whole.substr(0, start), '\n'));
      return std::nullopt;
    }
    values->Put(std::move(value));
  }
  badLine = 0;
  return keys;
}

std::string FormatRegistryText(const RegistryKeys& keys) {
  std::string text = std::string(kFirstLine) + '\n';
  for (const auto& [key, values] : keys) {
    // The first key that sorts at or after the path with a backslash is a descendant, if there is
    // one. A key without values is then left out, because reading the descendant creates it again;
    // an empty key without descendants must be written or it would vanish.
    const auto child = keys.lower_bound(key + '\\');
    const bool implied = child != keys.end() && StartsWithIgnoringCase(child->first, key + '\\');
    if (values.All().empty() && implied) continue;
    text += "\n[" + key + "]\n";
    for (const RegistryValue& value : values.All())
      text += (value.name.empty() ? "@" : Quoted(value.name)) + '=' + FormatData(value) + '\n';
  }
  return text;
}

std::string NormalKeyPath(std::string_view key) {
  std::string path;
  // A backslash is kept only after another character, so at most one is left at the end: "\A\\B\"
  // becomes "A\B".
  for (char c : key)
    if (c != '\\' || !(path.empty() || path.ends_with('\\'))) path += c;
  if (path.ends_with('\\')) path.pop_back();
  return path;
}

bool HasControlCharacter(std::string_view text) {
  // As a signed char, the bytes of non-ASCII letters would be negative and count as control
  // characters; hence the cast. Tabs count as well.
  return std::ranges::any_of(text, [](char c) { return static_cast<uint8_t>(c) < ' '; });
}

RegistryValues& AddKey(RegistryKeys& keys, std::string_view key) {
  if (const auto found = keys.find(key); found != keys.end()) return found->second;
  // Parents that exist keep their spelling.
  std::string path;
  // Each round adds one part and creates that key if it is missing; the last part has no backslash
  // after it and gives the result. The path must be normal, as an empty part would become a key of
  // its own.
  for (size_t start = 0;;) {
    const size_t end = key.find('\\', start);
    const auto entry = keys.try_emplace(path.append(key.substr(start, end - start))).first;
    if (end == std::string_view::npos) return entry->second;
    // Continues from the stored spelling: with "HKEY_USERS\Soft" present, "hkey_users\SOFT\New" is
    // stored as "HKEY_USERS\Soft\New".
    path = entry->first + '\\';
    start = end + 1;
  }
}

RegistryValue NumberValue(std::string_view name, uint32_t number) {
  RegistryValue value = {std::string(name), Type::Number, ""};
  // Lowest byte first, as AsNumber expects: 0x11E becomes 1e 01 00 00.
  for (int shift = 0; shift < 32; shift += 8) value.data += static_cast<char>(number >> shift);
  return value;
}

}  // namespace platform
