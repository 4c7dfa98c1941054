// The two lists:
//
//   registry   each value of "Type 1 Fonts" is named after a font and holds a list of texts: a
//              letter for the kind, the metrics file, the outline file, and maybe a better metrics
//              file. Bare file names are those of the user's Fonts folder.
//   RUX.INI    in [MMFonts] and [Fonts]:  Family,BOLD=metrics file,outline file
//
// An entry whose name has a "_" may be an instance of a multiple-master font, which has no outlines
// of its own. A faulty entry is passed over.

#include "rux_font_handler.h"

#include <algorithm>
#include <array>
#include <optional>

#include "drive_path.h"
#include "engine_settings.h"
#include "ignoring_case.h"
#include "logical_font.h"
#include "profile_file.h"
#include "rux_driver.h"
#include "system_version.h"

namespace kerjet {
namespace {

using Text = std::string_view;

constexpr char kProfile[] = "RUX.INI";
constexpr Text kProfileSections[] = {"MMFonts", "Fonts"};
constexpr char kFontDriversKey[] =
    "HKEY_LOCAL_MACHINE\\SOFTWARE\\Microsoft\\Windows NT\\CurrentVersion\\Font Drivers";
constexpr char kInstallerKey[] =
    "HKEY_LOCAL_MACHINE\\Software\\Microsoft\\Windows NT\\CurrentVersion\\Type 1 Installer\\"
    "Type 1 Fonts";
constexpr char kShellFoldersKey[] =
    "HKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\Shell Folders";

bool IsTypeManagerOn(const platform::Registry& registry, const platform::ProfileFile& profile) {
  constexpr int kFirstWithBuiltInTypeManager = 5;
  const auto version = platform::SystemVersion::Read(registry);
  if (!version.isNT) {
    const std::string setting = profile.Get("Settings", "RUX").value_or("On");
    return !setting.empty() && !platform::EqualIgnoringCase(setting, "Off");
  }
  return version.majorNumber >= kFirstWithBuiltInTypeManager ||
         !registry.GetText(kFontDriversKey, "Quennel Rux").value_or("").empty();
}

// Answers what stands before the first `separator`, and leaves what follows it in `text`.
Text TakeField(Text& text, char separator) {
  const Text field = text.substr(0, text.find(separator));
  text.remove_prefix(std::min(field.size() + 1, text.size()));
  return field;
}

bool IsFullPath(Text path) {
  return path.starts_with('/') || (path.size() > 1 && (path[1] == ':' || path[1] == '\\'));
}

KJLogFont MakeFace(Text name, bool bold, bool italic) {
  KJLogFont face{};
  face.weight = bold ? kBoldWeight : kRegularWeight;
  face.italic = italic;
  name.copy(face.faceName, sizeof face.faceName - 1);
  return face;
}

std::optional<KJLogFont> FaceFromDriver(Text fontName) {
  const std::optional<RUXMenuRecord> menu = GetDriverMenuName(fontName);
  if (!menu) return std::nullopt;
  return MakeFace(menu->name, menu->style & RUXMenuRecord::kBold,
                  menu->style & RUXMenuRecord::kItalic);
}

KJLogFont FaceFromKey(Text key) {
  const Text family = TakeField(key, ',');
  const auto styleIs = [&](Text word) { return platform::StartsWithIgnoringCase(key, word); };
  return MakeFace(family, styleIs("Bold"), styleIs("BoldItalic") || styleIs("Italic"));
}

// Whether this is the name of an instance, as "Sample_400_600_", not of a font, as "My_Sample".
bool IsInstanceName(Text name) {
  const size_t underscore = name.find('_');
  return underscore + 1 < name.size() && name[underscore + 1] >= '0' && name[underscore + 1] <= '9';
}

// An instance's stub file (".pss") is a PostScript segment, after a header of 6 bytes, in which the
// instance's name is the first word with a "_". Empty for any other file.
String InstanceNameInStub(const std::string& path) {
  using namespace std::string_view_literals;
  constexpr size_t kHeaderSize = 6, kLongestStub = 1 << 20;
  if (!platform::LowerCase(path).ends_with(".pss")) return {};
  const String stub = ReadWholeFile(path.c_str(), kLongestStub).value_or("");
  const Text text = Text(stub).substr(std::min(kHeaderSize, stub.size()));
  const size_t underscore = text.find('_');
  if (underscore == text.npos) return {};
  const size_t start = text.find_last_of(" \t\r\n]}/", underscore) + 1;
  return String(text.substr(start, text.find_first_of("\0 \t\r\n[{"sv, underscore) - start));
}

class ListScan {
 public:
  ListScan(const FontHandler& handler, FontScan& scan) : handler_(handler), scan_(scan) {}

  void AddInstallerFonts(const platform::Registry& registry) {
    const std::optional<std::string> folder = registry.GetText(kShellFoldersKey, "Fonts");
    for (const platform::RegistryValue& value : registry.Values(kInstallerKey)) {
      String name(value.name);
      std::ranges::replace(name, ' ', '-');
      if (IsInstanceName(name) && name.find("(OpenType)") == name.npos) {
        scan_.QueueFontPath(name);
        continue;
      }

      Text data = value.data;
      std::array<Text, 4> texts;
      for (Text& text : texts) text = TakeField(data, '\0');
      const auto [kind, metrics, outline, betterMetrics] = texts;
      if (IsFullPath(metrics)) {
        Add(name, betterMetrics.empty() ? metrics : betterMetrics, outline, FaceFromDriver(name));
      } else if (folder) {
        Add(name, JoinPath(*folder, metrics), JoinPath(*folder, outline), FaceFromDriver(name));
      }
    }
  }

  void AddProfileFonts(const platform::ProfileFile& profile, Text section) {
    for (const std::string& key : profile.Keys(section)) {
      const std::string value = profile.Get(section, key).value_or("");
      Text outline = value;
      const Text metrics = TakeField(outline, ',');
      Add(key, metrics, outline, FaceFromKey(key));
    }
  }

 private:
  void Add(Text name, Text metrics, Text outline, const std::optional<KJLogFont>& face) {
    const auto path = platform::HostPathOf(outline);
    const auto status = path ? GetFileStatus(path->c_str()) : std::nullopt;
    if (!status || !status->isRegular) return;
    if (name.find('_') != name.npos) {
      const String instance = InstanceNameInStub(*path);
      if (!instance.empty()) return scan_.QueueFontPath(instance);
    }
    if (!seenFiles_.emplace(*path).second) return;

    const auto metricsPath = metrics.empty() ? std::nullopt : platform::HostPathOf(metrics);
    for (ScannedFont& font : scan_.AddFile(handler_, *path, *status)) {
      font.record.logFont = face;
      if (metricsPath) font.record.metricsPath = InternString(*metricsPath);
      font.record.hasMetricsFile = metricsPath.has_value();
    }
  }

  const FontHandler& handler_;
  FontScan& scan_;
  HashSet<String> seenFiles_;
};

size_t SignatureOf(const platform::Registry& registry, const platform::ProfileFile& profile) {
  String all = IsTypeManagerOn(registry, profile) ? "on" : "off";
  const auto add = [&](Text text) { all.append(text).push_back('\0'); };
  for (const platform::RegistryValue& value : registry.Values(kInstallerKey)) {
    add(value.name);
    add(value.data);
  }
  for (Text section : kProfileSections) {
    for (const std::string& key : profile.Keys(section)) {
      add(key);
      add(profile.Get(section, key).value_or(""));
    }
  }
  return Hash<String>()(all);
}

}  // namespace

RUXFontHandler::RUXFontHandler() : FontHandler(HandlerId::TypeManagerFonts, "WinRUXHandler") {
  RUXDriverStart();
}

void RUXFontHandler::Scan(FontScan& scan) {
  if (!scan.Request().folder.empty()) return;
  const platform::Registry registry;
  const platform::ProfileFile profile(kProfile);
  signature_ = SignatureOf(registry, profile);
  if (!IsTypeManagerOn(registry, profile)) return;
  ListScan lists(*this, scan);
  lists.AddInstallerFonts(registry);
  for (Text section : kProfileSections) lists.AddProfileFonts(profile, section);
}

bool RUXFontHandler::CheckForChanges() {
  return signature_ && !(engineFlags & KJFlagIgnoreFontChanges) &&
         SignatureOf(platform::Registry(), platform::ProfileFile(kProfile)) != signature_;
}

}  // namespace kerjet
