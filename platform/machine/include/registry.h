// The machine's registry: a tree of keys that hold named values, kept in the text file
// "registry.reg" of the machine's root (registry_text.cpp shows the format).
//
// A key is named by its whole path, hive first: "HKEY_LOCAL_MACHINE\Software\Maker". The other
// hives are HKEY_CURRENT_USER, HKEY_USERS, HKEY_CLASSES_ROOT and HKEY_CURRENT_CONFIG. Names of keys
// and values are compared ignoring case; the empty value name is the key's default value.
//
// An object is a snapshot with the changes made through it. It serves one thread; any number of
// objects and processes may use the file at once.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <system_error>
#include <vector>

#include "ignoring_case.h"

namespace platform {

struct RegistryValue {
  enum class Type : uint32_t { Text = 1, ExpandableText = 2, Binary = 3, Number = 4, TextList = 7 };

  std::string name;
  Type type = Type::Text;
  // Text: without a terminating zero. Number: 4 bytes, little-endian. Others: the bytes as stored;
  // in a TextList each text ends with a zero byte, and the list with one more.
  std::string data;

  // For the three text types: the data up to the first zero byte.
  std::optional<std::string> AsText() const;
  std::optional<uint32_t> AsNumber() const;

  bool operator==(const RegistryValue&) const = default;
};

// The values of one key in the order in which they were added, each with a name of its own.
class RegistryValues {
 public:
  // Null when missing. Valid until the next change.
  const RegistryValue* Find(std::string_view name) const;
  // Replaces the value of this name, whose spelling and place stay, or adds it.
  void Put(RegistryValue value);
  void Erase(std::string_view name);

  const std::vector<RegistryValue>& All() const { return values_; }
  bool operator==(const RegistryValues& other) const { return values_ == other.values_; }

 private:
  std::vector<uint32_t>::const_iterator Place(std::string_view name) const;

  std::vector<RegistryValue> values_;
  std::vector<uint32_t> byName_;  // the places of the values, in the order of their names
};

// The values of every key, by its path.
using RegistryKeys = std::map<std::string, RegistryValues, LessIgnoringCase>;

class Registry {
 public:
  // Reads the file and creates nothing. A missing file is an empty registry; so is one that can't
  // be read or parsed, which ReadError() tells (std::errc::bad_message for the syntax).
  Registry();
  std::error_code ReadError() const { return readError_; }
  // The number of the line that can't be parsed; 0 when there is none.
  size_t BadLine() const { return badLine_; }

  bool HasKey(std::string_view key) const;
  // The names of the keys directly below; empty for a missing key.
  std::vector<std::string> Subkeys(std::string_view key) const;
  std::vector<RegistryValue> Values(std::string_view key) const;
  // Null when missing. Valid until the next change or Flush.
  const RegistryValue* Find(std::string_view key, std::string_view name) const;
  // Nothing when the value is missing or has another type.
  std::optional<std::string> GetText(std::string_view key, std::string_view name) const;
  std::optional<uint32_t> GetNumber(std::string_view key, std::string_view name) const;

  // CreateKey and the Set functions create the key and its parents. False for an unknown hive and
  // for a name with a line break or another control character.
  bool CreateKey(std::string_view key);
  bool Set(std::string_view key, RegistryValue value);
  bool SetText(std::string_view key, std::string_view name, std::string_view text);
  bool SetNumber(std::string_view key, std::string_view name, uint32_t number);

  // Replaces a text by what `edit` makes of it; a missing value is the empty text, and an empty
  // result deletes it. Flush calls `edit` again, on the text that the file has then, so that
  // several processes can add to one list.
  bool EditText(std::string_view key, std::string_view name,
                std::function<std::string(std::string)> edit);

  // False when there was nothing to delete. A key goes with everything below it.
  bool DeleteValue(std::string_view key, std::string_view name);
  bool DeleteKey(std::string_view key);

  // Stores the changes, which are lost otherwise. They are applied to the file as it is now, under
  // a lock, so what others wrote meanwhile survives, and becomes visible here. A file that can't be
  // parsed is never overwritten. After a failure the changes are still pending.
  std::error_code Flush();

  // Forgets the snapshot and the pending changes, and reads the file again.
  void Reload() { *this = Registry(); }

 private:
  using Change = std::function<void(RegistryKeys&)>;
  void Apply(Change change);

  RegistryKeys keys_;
  std::vector<Change> pending_;
  std::error_code readError_;
  size_t badLine_ = 0;
};

}  // namespace platform
