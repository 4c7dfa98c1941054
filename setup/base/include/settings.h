// Named values in a registry key of the product, or in a section of a profile file.
//
// The caller selects a key or section, then reads and writes. Failures are CBsrException, naming
// the value and the key. Changes of the registry are stored by Flush, by Reset and at destruction;
// only Flush reports that storing failed.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "profile_file.h"
#include "registry.h"

namespace dorwin {

class CBsrSettings {
 public:
  enum class Root {
    OfLocation,
    CurrentUser,
    LocalMachine,
    // The user's key, else the machine's; where neither exists, writing creates the user's.
    UserThenMachine,
    CurrentConfig,
    ClassesRoot,
  };
  enum class Access { Read = 1, ReadWrite, WriteIfAllowed, Unchanged };

  // The version in a key's path: one of these, or major * 256 + minor.
  static constexpr uint16_t kNoVersion = 0, kDefaultVersion = 0x7FFE, kCurrentVersion = 0x7FFF;

  enum class Location {
    General = 0,
    UserDriver = 1,
    Driver = 2,
    DriverManagement = 3,
    ZaVav = 7,
    NetworkUser = 8,
    ZaVavAccess = 9,
    VaRurAccess = 10,
    ServerSetting = 11,
    ServerRecent = 12,
    ServerFiles = 14,
    ServerCluster = 15,
    HlmFiles = 16,
  };

  CBsrSettings() = default;
  CBsrSettings(const CBsrSettings&) = delete;
  CBsrSettings& operator=(const CBsrSettings&) = delete;
  ~CBsrSettings() { Reset(); }

  // Switches to a profile file. Without a path it is the key name's ".ini" in the Windows folder.
  void UseProfile(const std::string& path = {});
  // Selects the key below the product's; without a name, that of the program.
  void SetKeyName(std::optional<std::string> name);
  // In a profile file the subkey is the section, and root and version mean nothing.
  void Select(std::string subkey, Root root = Root::LocalMachine, Access access = Access::Read,
              uint16_t version = kDefaultVersion);
  // Descends from the selected subkey, which is created first where writing is allowed.
  void SelectSubkey(const std::string& subkey, Access access = Access::Unchanged);
  // Switches to the registry.
  void SelectLocation(Location location, Access access, Root root = Root::OfLocation,
                      uint16_t version = kDefaultVersion);

  bool KeyExists();
  bool SubkeyExists();
  bool ValueExists(const std::string& name);

  std::string ReadString(const std::string& name);
  uint32_t ReadNumber(const std::string& name, uint32_t maximum = 0);
  // Reads binary data, or a text of numbers between commas. Returns how many numbers were read.
  size_t ReadNumbers(const std::string& name, std::span<uint32_t> numbers, bool required);
  void WriteString(const std::string& name, const std::string& text);
  void WriteNumber(const std::string& name, uint32_t number);

  // In a profile file "\" divides a section's name into subkeys.
  std::vector<std::string> EnumSubkeys(bool ofSubkey = true);
  std::vector<std::string> EnumValues();
  std::vector<std::string> EnumSections();  // of a profile file, by their whole names

  void Flush();
  // Stores what was written and forgets what was read; the selection stays.
  void Reset() noexcept;

  [[noreturn]] void RaiseSettingsError(int code, const std::string& name,
                                       const std::string& extra = {});

  // Missing values read as the defaults instead of failing.
  bool tolerateMissing = false;
  uint32_t defaultNumber = 0;
  std::string defaultString;

 private:
  std::string KeyPath(bool withSubkey) const;
  std::optional<std::string> FindKey(bool withSubkey) const;
  std::string OpenForWriting(const std::string& name);
  bool MayWrite() const;
  std::string ProfilePath() const;
  platform::ProfileFile& Profile();
  std::optional<platform::RegistryValue> FindValue(const std::string& name);
  [[noreturn]] void RaiseMissing(const std::string& name);

  bool profileMode_ = false;
  std::string profileName_;
  std::optional<platform::ProfileFile> profile_;
  std::optional<std::string> keyName_;
  std::string subkey_;
  Root root_ = Root::LocalMachine;
  Access access_ = Access::Read;
  uint16_t version_ = kDefaultVersion;
  bool written_ = false;
};

}  // namespace dorwin
