// A key's path is "Software\company\product\key name\version\subkey". The registry is in memory, so
// no key is kept open: each operation looks its key up.

#include "settings.h"

#include <algorithm>
#include <cstdio>

#include "byte_view.h"
#include "machine.h"
#include "option_parser.h"
#include "paths.h"
#include "product.h"

namespace dorwin {
namespace {

using namespace message;
using Root = CBsrSettings::Root;
using Location = CBsrSettings::Location;
using ValueType = platform::RegistryValue::Type;

constexpr uint16_t kProductVersion = 0x300;

struct KnownLocation {
  Location location;
  const char* keyName;
  const char* subkey;
  Root root;
  uint16_t version = CBsrSettings::kDefaultVersion;
};

constexpr KnownLocation kLocations[] = {
    {Location::General, "General", "", Root::LocalMachine, CBsrSettings::kCurrentVersion},
    {Location::UserDriver, "Driver", "", Root::UserThenMachine, CBsrSettings::kCurrentVersion},
    {Location::Driver, "Driver", "", Root::LocalMachine, CBsrSettings::kCurrentVersion},
    {Location::DriverManagement, "DriverManagement", "Setting", Root::UserThenMachine},
    {Location::ZaVav, "Network", "ZaVAV", Root::LocalMachine},
    {Location::NetworkUser, "Network", "User", Root::UserThenMachine},
    {Location::ZaVavAccess, "Network", "ZaVavAccess", Root::UserThenMachine},
    {Location::VaRurAccess, "Network", "VaRurAccess", Root::UserThenMachine},
    {Location::ServerSetting, "Server", "Setting", Root::LocalMachine},
    {Location::ServerRecent, "Server", "Recent", Root::CurrentUser},
    {Location::ServerFiles, "Server", "VaRur\\Files", Root::LocalMachine},
    {Location::ServerCluster, "Server", "Cluster", Root::LocalMachine},
    {Location::HlmFiles, "Server", "HlmFiles", Root::LocalMachine},
};

std::string HiveOf(Root root) {
  if (root == Root::LocalMachine) return "HKEY_LOCAL_MACHINE\\";
  if (root == Root::CurrentConfig) return "HKEY_CURRENT_CONFIG\\";
  return root == Root::ClassesRoot ? "HKEY_CLASSES_ROOT\\" : "HKEY_CURRENT_USER\\";
}

std::string VersionName(uint16_t version) {
  if (version == CBsrSettings::kNoVersion) return "";
  if (version == CBsrSettings::kCurrentVersion) return "CurrentVersion";
  if (version == CBsrSettings::kDefaultVersion) version = kProductVersion;
  char name[8];
  std::snprintf(name, sizeof name, "%02u.%02u", version >> 8 & 0xFFu, version & 0xFFu);
  return name;
}

// A number that can't be read ends the list.
size_t ParseNumbers(const std::string& text, std::span<uint32_t> numbers) {
  constexpr unsigned kFlags = CBsrOptionParser::kSkipBlanks;
  CBsrOptionParser parser(text);
  size_t count = 0;
  while (count < numbers.size() && (count == 0 || parser.MatchChar(',', kFlags)) &&
         Succeeds([&] { numbers[count] = parser.ReadUnsigned(kFlags); }))
    ++count;
  return count;
}

}  // namespace

void CBsrSettings::UseProfile(const std::string& path) {
  Reset();
  profileMode_ = true;
  profileName_ = path;
}

void CBsrSettings::SetKeyName(std::optional<std::string> name) {
  keyName_ = std::move(name);
  profile_.reset();
}

void CBsrSettings::Select(std::string subkey, Root root, Access access, uint16_t version) {
  subkey_ = std::move(subkey);
  root_ = root;
  access_ = access;
  version_ = version;
}

void CBsrSettings::SelectSubkey(const std::string& subkey, Access access) {
  if (!profileMode_ && MayWrite() && !FindKey(true))
    written_ |= MachineRegistry().CreateKey(HiveOf(root_) + KeyPath(true));
  subkey_ = JoinParts(subkey_, subkey);
  if (access != Access::Unchanged) access_ = access;
}

void CBsrSettings::SelectLocation(Location location, Access access, Root root, uint16_t version) {
  const auto* found = std::ranges::find(kLocations, location, &KnownLocation::location);
  const KnownLocation known =
      found == std::end(kLocations) ? KnownLocation{location, "", "", root} : *found;
  profileMode_ = false;
  SetKeyName(known.keyName);
  Select(known.subkey, root == Root::OfLocation ? known.root : root, access,
         version == kDefaultVersion ? known.version : version);
}

bool CBsrSettings::KeyExists() {
  return profileMode_ ? FileExists(ProfilePath()) : FindKey(false).has_value();
}

bool CBsrSettings::SubkeyExists() {
  return profileMode_ ? !EnumValues().empty() : FindKey(true).has_value();
}

bool CBsrSettings::ValueExists(const std::string& name) { return FindValue(name).has_value(); }

std::string CBsrSettings::ReadString(const std::string& name) {
  const auto value = FindValue(name);
  if (!value && tolerateMissing) return defaultString;
  if (!value) RaiseMissing(name);
  const auto text = value->AsText();
  if (!text) RaiseSettingsError(kSettingBad, name);
  return *text;
}

uint32_t CBsrSettings::ReadNumber(const std::string& name, uint32_t maximum) {
  uint32_t number = 0;
  ReadNumbers(name, {&number, 1}, true);
  if (maximum != 0 && number > maximum)
    RaiseSettingsError(kSettingOutOfRange, name, std::to_string(number));
  return number;
}

size_t CBsrSettings::ReadNumbers(const std::string& name, std::span<uint32_t> numbers,
                                 bool required) {
  const auto value = FindValue(name);
  const auto text = value ? value->AsText() : std::nullopt;
  size_t count = 0;
  if (text) {
    count = ParseNumbers(*text, numbers);
  } else if (value) {
    if (value->type != ValueType::Binary && value->type != ValueType::Number)
      RaiseSettingsError(kSettingBad, name);
    for (const platform::LittleEndianView data(value->data);
         count < numbers.size() && data.Has(4 * count, 4); ++count)
      numbers[count] = data.U32(4 * count);
  }
  if (!required || count == numbers.size()) return count;
  if (!tolerateMissing && !value) RaiseMissing(name);
  if (!tolerateMissing) RaiseSettingsError(kSettingBad, name, text.value_or(""));
  std::ranges::fill(numbers.subspan(count), defaultNumber);
  return count;
}

void CBsrSettings::WriteString(const std::string& name, const std::string& text) {
  const bool done = profileMode_ ? Profile().Set(subkey_, name, text) && !Profile().Save()
                                 : MachineRegistry().SetText(OpenForWriting(name), name, text);
  if (done) return;
  profile_.reset();
  RaiseSettingsError(kSettingDenied, name);
}

void CBsrSettings::WriteNumber(const std::string& name, uint32_t number) {
  if (profileMode_)
    WriteString(name, std::to_string(static_cast<int32_t>(number)));
  else if (!MachineRegistry().SetNumber(OpenForWriting(name), name, number))
    RaiseSettingsError(kSettingDenied, name);
}

std::vector<std::string> CBsrSettings::EnumSubkeys(bool ofSubkey) {
  std::vector<std::string> names;
  if (!profileMode_) {
    const auto key = FindKey(ofSubkey);
    return key ? MachineRegistry().Subkeys(*key) : names;
  }
  const std::string start = AppendPath(ofSubkey ? subkey_ : "", "");
  for (const std::string& section : EnumSections()) {
    if (!platform::StartsWithIgnoringCase(section, start)) continue;
    const std::string name =
        section.substr(0, section.find('\\', start.size())).substr(start.size());
    if (std::ranges::none_of(names, [&](auto& n) { return platform::EqualIgnoringCase(n, name); }))
      names.push_back(name);
  }
  return names;
}

std::vector<std::string> CBsrSettings::EnumValues() {
  if (profileMode_) return Profile().Keys(subkey_);
  std::vector<std::string> names;
  if (const auto key = FindKey(true))
    for (const auto& value : MachineRegistry().Values(*key)) names.push_back(value.name);
  return names;
}

std::vector<std::string> CBsrSettings::EnumSections() { return Profile().Sections(); }

void CBsrSettings::Flush() {
  if (std::exchange(written_, false) && Failed(CommitRegistry()))
    RaiseSettingsError(kSettingDenied, "");
}

void CBsrSettings::Reset() noexcept {
  if (std::exchange(written_, false)) CommitRegistry();
  profile_.reset();
}

void CBsrSettings::RaiseSettingsError(int code, const std::string& name, const std::string& extra) {
  std::string key = HiveOf(root_) + KeyPath(true);
  if (profileMode_) {
    const std::string file = DisplayForm(ProfilePath(), 0, kRelativeForm);
    if (!KeyExists()) throw CBsrException(kFileNotFound, file);
    key = file + ", [" + subkey_ + ']';
  }
  throw CBsrException(code, name, key, extra);
}

std::string CBsrSettings::KeyPath(bool withSubkey) const {
  std::string path = AppendPath("Software", kCompanyName, kProductName);
  path = JoinParts(JoinParts(path, keyName_.value_or(kApplicationName)), VersionName(version_));
  return withSubkey ? JoinParts(path, subkey_) : path;
}

std::optional<std::string> CBsrSettings::FindKey(bool withSubkey) const {
  std::string key = HiveOf(root_) + KeyPath(withSubkey);
  if (root_ == Root::UserThenMachine && !MachineRegistry().HasKey(key))
    key = HiveOf(Root::LocalMachine) + KeyPath(withSubkey);
  return MachineRegistry().HasKey(key) ? std::optional(key) : std::nullopt;
}

bool CBsrSettings::MayWrite() const { return access_ != Access::Read && IsRegistryWritable(); }

std::string CBsrSettings::OpenForWriting(const std::string& name) {
  if (!MayWrite()) RaiseSettingsError(kSettingDenied, name);
  written_ = true;
  return FindKey(true).value_or(HiveOf(root_) + KeyPath(true));
}

std::string CBsrSettings::ProfilePath() const {
  std::string path = profileName_;
  if (path.empty()) {
    path = keyName_.value_or(kApplicationName);
    path = (path.empty() ? kProductName : path) + ".ini";
  }
  // Always a drive path: one that began with "/" would reach the host unconfined.
  return FullPath(FindPart(path, kName) == 0 ? AppendPath(WindowsFolder(), path) : path);
}

platform::ProfileFile& CBsrSettings::Profile() {
  if (!profile_) profile_.emplace(ProfilePath());
  if (profile_->ReadError()) RaiseSettingsError(kSettingDenied, "");
  return *profile_;
}

std::optional<platform::RegistryValue> CBsrSettings::FindValue(const std::string& name) {
  if (profileMode_) {
    const auto text = Profile().Get(subkey_, name);
    if (!text) return std::nullopt;
    return platform::RegistryValue{name, ValueType::Text, *text};
  }
  const platform::RegistryValue* value =
      MachineRegistry().Find(HiveOf(root_) + KeyPath(true), name);
  if (!value && root_ == Root::UserThenMachine)
    value = MachineRegistry().Find(HiveOf(Root::LocalMachine) + KeyPath(true), name);
  return value ? std::optional(*value) : std::nullopt;
}

void CBsrSettings::RaiseMissing(const std::string& name) {
  RaiseSettingsError(SubkeyExists() ? kSettingMissing : kSettingKeyMissing, name);
}

}  // namespace dorwin
