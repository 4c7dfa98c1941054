#include "settings_transfer.h"

#include <algorithm>

#include "desktop.h"
#include "file_record.h"
#include "install_file.h"
#include "option_parser.h"
#include "paths.h"
#include "questions.h"
#include "settings.h"
#include "setup_errors.h"
#include "setup_registry.h"
#include "texts.h"

namespace dorwin {
namespace {

using enum CBsrSettings::Location;
using platform::EqualIgnoringCase;

// The new name of an older runtime's profile once its settings are in the registry.
constexpr char kRetiredKeyProfile[] = "DUVOKEY.old";
constexpr size_t kLongestName = 255;  // of a section or key; the rest is cut off

// Where a value goes.
struct Destination {
  CBsrSettings::Location location;
  bool numeric;
  std::string subkey, name;

  bool NamesKeyFile() const {
    return location == HlmFiles || (location == ServerFiles && !numeric);
  }
};

struct SectionRow {
  const char* section;
  CBsrSettings::Location location;
  bool numeric;
  const char* subkey = "";
};

constexpr SectionRow kSections[] = {
    {"General", General, false},
    {"Driver", Driver, false},
    {"Setting", DriverManagement, false},
    {"ZaVAV", ZaVav, true},
    {"Net User", NetworkUser, true, "Application"},
    {"ZaVAV Client", ZaVavAccess, false},
    {"VaRur Clients", VaRurAccess, false, "Application"},
    {"Server", ServerSetting, true},
    {"ZaVAV Server", ServerSetting, true},
    {"Server HLM files", HlmFiles, false},
};

// The place of a value in the registry; nothing for a value that isn't transferred.
std::optional<Destination> DestinationOf(const std::string& section, const std::string& key) {
  const auto keyIs = [&](const char* name) { return EqualIgnoringCase(key, name); };
  if (EqualIgnoringCase(section, "Server") &&
      (keyIs("AppWindowPos") || keyIs("HideStartDialog") || keyIs("TaskbarEntry")))
    return std::nullopt;
  // The install folders of this run must not be overwritten: a removal works on them.
  if (EqualIgnoringCase(section, "General") &&
      (keyIs(kInstallFolderName) || keyIs(kCompanyFolderName)))
    return std::nullopt;
  const bool renamed = EqualIgnoringCase(section, "ZaVAV Server") && keyIs("Timeout");
  for (const SectionRow& row : kSections)
    if (EqualIgnoringCase(section, row.section))
      return Destination{row.location, row.numeric, row.subkey, renamed ? "ZaVAVTimeout" : key};
  const std::string server = ServerNameOf(section);
  if (server.empty()) return std::nullopt;
  return Destination{ServerFiles, !keyIs("ServerFile"), server, key};
}

// The whole text has to be the number.
uint32_t ReadNumber(const std::string& text) {
  CBsrOptionParser parser(text);
  const uint32_t number = parser.ReadUnsigned(CBsrOptionParser::kSkipBlanks);
  if (!parser.AtEnd()) throw CBsrException(message::kNumberExpected, text);
  return number;
}

class Transfer {
 public:
  Transfer(const SetupOptions& options, SettingsLeft& left)
      : ask_(options.gui && !options.forceOverwrite),
        overwrite_(options.forceOverwrite),
        left_(left) {}

  void TransferFile(const std::string& path, const KeyFiles& keyFiles) {
    if (!FileExists(path)) return;
    CBsrSettings file;
    file.UseProfile(path);
    for (const std::string& section : file.EnumSections()) {
      file.Select(section);
      for (const std::string& key : file.EnumValues())
        TransferSettingValue(section.substr(0, kLongestName), key.substr(0, kLongestName),
                             file.ReadString(key), keyFiles);
      PumpMessages();
    }
  }

  void Finish() {
    store_.Flush();
    if (malformed_) throw *malformed_;
  }

 private:
  void TransferSettingValue(const std::string& section, const std::string& key, std::string value,
                            const KeyFiles& keyFiles) {
    const std::string setting = section + '\\' + key;
    const auto destination = DestinationOf(section, key);
    if (!destination) return left_.unknown.push_back(setting);
    store_.SelectLocation(destination->location, CBsrSettings::Access::ReadWrite);
    if (!destination->subkey.empty()) store_.SelectSubkey(destination->subkey);
    const std::string asWritten = value;  // earlier setups stored this for a key file too
    if (destination->NamesKeyFile()) value = keyFiles.InstalledPath(value);
    if (destination->numeric)  // "0x10" is the stored 16
      Succeeds([&] { value = std::to_string(ReadNumber(value)); });
    const std::string name =
        destination->location == HlmFiles ? PlaceOfHlmFile(value) : destination->name;

    const std::optional<std::string> current = StoredText(name, destination->numeric);
    if (current == value) return;
    if (current && !EqualIgnoringCase(*current, value) && !EqualIgnoringCase(*current, asWritten) &&
        !MayOverwrite(setting, *current, value))
      return left_.kept.push_back(setting);
    if (!destination->numeric)
      store_.WriteString(name, value);
    else if (const auto number = ParseNumber(setting, value))
      store_.WriteNumber(name, *number);
  }

  // The stored value, whatever its type is. Nothing where there is none.
  std::optional<std::string> StoredText(const std::string& name, bool numeric) {
    constexpr char kOtherData[] = "?";
    if (!store_.ValueExists(name)) return std::nullopt;
    std::string text;
    const auto readNumber = [&] { text = std::to_string(store_.ReadNumber(name)); };
    const auto readText = [&] { text = store_.ReadString(name); };
    if (numeric ? Succeeds(readNumber) || Succeeds(readText)
                : Succeeds(readText) || Succeeds(readNumber))
      return text;
    return kOtherData;
  }

  // Every package numbers its HLM files from 1, and the server serves the files of all packages. A
  // file takes the number of the entry that has its name, or the next free one.
  std::string PlaceOfHlmFile(const std::string& path) {
    const std::string file = PathPart(path, kFileName);
    std::string listed;
    size_t number = 1;
    while (Succeeds([&] { listed = store_.ReadString(HlmKey(number)); }) &&
           !EqualIgnoringCase(PathPart(listed, kFileName), file))
      ++number;
    return HlmKey(number);
  }

  std::optional<uint32_t> ParseNumber(const std::string& setting, const std::string& text) try {
    return ReadNumber(text);
  } catch (const CBsrException& error) {
    malformed_ = error;
    left_.malformed.push_back(setting + " (" + MessageOf(error, GetProgramText) + ')');
    return std::nullopt;
  }

  bool MayOverwrite(const std::string& setting, const std::string& current,
                    const std::string& value) {
    if (!ask_) return overwrite_;
    const Answer answer = AskOverwrite(setting, current, value);
    ask_ = answer != Answer::YesToAll && answer != Answer::NoToAll;
    return overwrite_ = answer == Answer::Yes || answer == Answer::YesToAll;
  }

  CBsrSettings store_;
  bool ask_, overwrite_;
  SettingsLeft& left_;
  std::optional<CBsrException> malformed_;
};

}  // namespace

void TransferSettings(const SetupOptions& options, const std::string& packageProfile,
                      const KeyFiles& keyFiles, SettingsLeft& left) {
  Transfer transfer(options, left);
  transfer.TransferFile(AppendPath(WindowsFolder(), kKeyProfile), {});
  transfer.TransferFile(packageProfile, keyFiles);
  transfer.Finish();
}

void RetireKeyProfile() {
  const std::string profile = AppendPath(WindowsFolder(), kKeyProfile);
  const std::string retired = AppendPath(WindowsFolder(), kRetiredKeyProfile);
  if (!FileExists(profile)) return;
  RecordForeignFile(retired, profile);
  try {
    CInstallFile::CommitOwners();
    if (FileExists(retired)) SetAside(retired);
  } catch (const CInstallException&) {
    RaiseFileError(retired, message::kAccessDenied, SystemError::AccessDenied);
  }
  const SystemError error = MoveFile(profile, retired, IfExists::Replace);
  if (Failed(error)) RaiseFileError(profile, message::kAccessDenied, error);
}

void RestoreKeyProfile() {
  const std::string retired = AppendPath(WindowsFolder(), kRetiredKeyProfile);
  if (IsRecordedForeign(retired))
    MoveFile(retired, AppendPath(WindowsFolder(), kKeyProfile), IfExists::Fail);
}

std::string ServerNameOf(const std::string& section) {
  constexpr std::string_view kStart = "VaRur";
  const bool named =
      platform::StartsWithIgnoringCase(section, kStart) && section.size() > kStart.size();
  return named ? section.substr(kStart.size() + 1) : "";
}

}  // namespace dorwin
