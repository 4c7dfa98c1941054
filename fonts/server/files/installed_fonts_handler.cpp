#include "installed_fonts_handler.h"

#include <fontconfig/fontconfig.h>

#include <algorithm>
#include <memory>
#include <optional>
#include <tuple>

#include "engine_settings.h"
#include "logical_font.h"
#include "rux_driver.h"
#include "system_code_page.h"
#include "system_version.h"
#include "unread_fonts.h"

namespace kerjet {
namespace {

// Fontconfig's state at the last scan; null without one. Loading it takes tens of milliseconds, so
// all queries about installed fonts share it.
constinit FcConfig* fontSet = nullptr;
// An index of `fontSet`, made on first use.
using PatternsByFile = HashMap<Atom, Vector<FcPattern*>>;
constinit EngineLocal<PatternsByFile> patternsByFile;
constinit EngineLocal<Vector<String>> usualFamilies;  // that serve in place of any other

void ReplaceFontSet(FcConfig* newer) {
  patternsByFile.Reset();
  usualFamilies.Reset();
  if (FcConfig* old = std::exchange(fontSet, newer)) FcConfigDestroy(old);
}

// CJK faces whose outlines the engine can't use: the system draws them. Their names follow a
// prefix.
struct DrawnFaces {
  int32_t script;
  std::string_view prefix;
  std::string_view names;  // each between commas
};
constexpr DrawnFaces kDrawnFaces[] = {
    {KJScriptTraditionalChinese, "Chn ",
     ",System,FMing S5,FFangsong S5,FHei M5,FKai M5,FYuan M5,FYuan S5,FLi M5,FLi S5,FXing M5,"
     "FWeibei M5,FDieyuan L5,FZongyi L5,FHei L5,FYao M5,Fixed Courier Normal,Prop Arial Normal,"
     "Prop Times Normal,"},
    {KJScriptSimplifiedChinese, "Chn ",
     ",JSong SG,JSong LG,JFangsong SG,JHei MG,JHei LG,JKai MG,FYuan SG,JYuan MG,JYuan SG,JLi MG,"
     "JLi SG,JXing MG,JWeibei MG,JYao SG,"},
    {KJScriptKorean, "Krn ", ",System,Myungjo S,Gothic M,RoundGothic M,Gungsuh M,"},
    {KJScriptJapanese, "Jpn ",
     ",System,Mincho S,Mincho L,Gothic M,RoundGothic M,Kai sho M TT,Kanteiryu L TT,Lei sho M TT,"
     "Shiromaru Pop L TT,Kuromaru Pop L TT,Pop M TT,Gyo sho M TT,Gyo sho S TT,Gyokai sho M TT,"
     "Gyokai sho S TT,Koin M TT,Gothic M@St,"},
};

std::optional<int32_t> ScriptOfDrawnFace(std::string_view face) {
  for (const auto& [script, prefix, names] : kDrawnFaces) {
    if (!face.starts_with(prefix)) continue;
    String wanted(1, ',');
    wanted.append(face.substr(prefix.size())).push_back(',');
    if (names.find(wanted) != names.npos) return script;
  }
  return std::nullopt;
}

using Pattern = std::unique_ptr<FcPattern, decltype(&FcPatternDestroy)>;

std::string_view TextOf(FcPattern* pattern, const char* property, int index = 0) {
  FcChar8* text = nullptr;
  FcPatternGetString(pattern, property, index, &text);
  return text ? reinterpret_cast<const char*>(text) : "";
}

// The family of at most four styles by which menus know the face, such as "Sample Condensed".
// Fontconfig lists it last, after the typographic family "Sample", for each language.
std::string_view MenuFamily(FcPattern* pattern) {
  const std::string_view language = TextOf(pattern, FC_FAMILYLANG);
  std::string_view family;
  for (int i = 0;; ++i) {
    const std::string_view next = TextOf(pattern, FC_FAMILY, i);
    if (next.empty()) return family;
    if (TextOf(pattern, FC_FAMILYLANG, i) == language) family = next;
  }
}

int NumberOf(FcPattern* pattern, const char* property, int absent) {
  FcPatternGetInteger(pattern, property, 0, &absent);
  return absent;
}

bool IsSet(FcPattern* pattern, const char* property) {
  FcBool value = FcFalse;
  FcPatternGetBool(pattern, property, 0, &value);
  return value == FcTrue;
}

// Of two equal fonts the first is listed, so OpenType goes before Type 1, and both before bitmaps.
enum class FaceKind { Sfnt, PostScript, DrawnOutlines, Raster };

struct Face {
  explicit Face(FcPattern* pattern)
      : path(TextOf(pattern, FC_FILE)),
        name(TextOf(pattern, FC_POSTSCRIPT_NAME)),
        format(TextOf(pattern, FC_FONTFORMAT)),
        family(MenuFamily(pattern)),
        version(NumberOf(pattern, FC_FONTVERSION, 0)),
        index(NumberOf(pattern, FC_INDEX, 0)),
        weight(FcWeightToOpenType(NumberOf(pattern, FC_WEIGHT, FC_WEIGHT_REGULAR))),
        italic(NumberOf(pattern, FC_SLANT, FC_SLANT_ROMAN) != FC_SLANT_ROMAN) {
    if (!IsSet(pattern, FC_OUTLINE) && !IsSet(pattern, FC_SCALABLE)) {
      kind = FaceKind::Raster;
    } else if (ScriptOfDrawnFace(family)) {
      kind = FaceKind::DrawnOutlines;
    } else if (format.ends_with("Type 1")) {
      kind = FaceKind::PostScript;
    }
  }

  // A bitmap family is listed once, by its plainest face.
  auto Order() const {
    const int style = kind == FaceKind::Raster ? 2 * std::abs(weight - kRegularWeight) + italic : 0;
    return std::tuple(kind, style, isOfOldFile, path, index);
  }

  KJLogFont LogFont() const {
    KJLogFont font{};
    font.weight = weight;
    font.italic = italic;
    font.charSet = kDefaultCharSet;
    if (kind != FaceKind::Raster) font.outPrecision = kOutlinesOnly;
    family.copy(font.faceName, sizeof font.faceName - 1);
    return font;
  }

  std::string_view path, name, format, family;
  int version;
  int index;  // in a collection; above 16 bits, that of an instance of a variable font
  int weight;
  bool italic;
  FaceKind kind = FaceKind::Sfnt;
  bool isOfOldFile = false;  // another file has a newer version
};

// The source of OpenType fonts with CFF outlines. Older systems leave these to the type manager:
// its driver names the faces, or their files. Without the driver fontconfig's list serves.
enum class CffSupport { System, DriverNamesFaces, DriverNamesFiles };

CffSupport FindCffSupport() {
  if (!RUXDriverUsable()) return CffSupport::System;
  const platform::Registry registry;
  const auto version = platform::SystemVersion::Read(registry);
  if (!version.isNT) return CffSupport::DriverNamesFiles;
  const std::string pack = registry.GetText(platform::kNtVersionKey, "CSDVersion").value_or("");
  const bool isEarlyPack = pack.empty() || pack == "Service Pack 1" || pack == "Service Pack 2" ||
                           pack == "Service Pack 3";
  const bool isEarlyNT = version.majorNumber < 4 || (version.majorNumber == 4 && isEarlyPack);
  return isEarlyNT ? CffSupport::DriverNamesFaces : CffSupport::System;
}

// Empty for a face that the driver doesn't take for PostScript OpenType.
std::string_view PathFromDriver(const Face& face, std::string_view fullName, CffSupport support) {
  constexpr uint32_t kPostScriptOpenType = 1 << 17;
  if (!(GetDriverNtmValue(fullName) & kPostScriptOpenType)) return {};
  if (support == CffSupport::DriverNamesFaces) return face.path;
  const Atom path = GetDriverOutlinePathAtom(fullName);
  return path ? path.view() : std::string_view();
}

std::span<FcPattern* const> PatternsOf(FcConfig* config) {
  const FcFontSet* set = config ? FcConfigGetFonts(config, FcSetSystem) : nullptr;
  return std::span(set ? set->fonts : nullptr, set ? set->nfont : 0);
}

// A newer version, which may have more letters, goes before an older one beside it, as Liberation 2
// before Liberation 1. Versions of different formats say nothing about one another.
void MarkOldFiles(std::span<Face> faces) {
  HashMap<std::string_view, Vector<const Face*>> newest;  // by PostScript name, one for each format
  HashSet<std::string_view> old;                          // paths
  for (const Face& face : faces) {
    Vector<const Face*>& named = newest[face.name];
    const auto other = std::ranges::find(named, face.format, &Face::format);
    if (other == named.end()) {
      named.push_back(&face);
    } else if (face.version != (*other)->version) {
      const bool isNewer = face.version > (*other)->version;
      old.insert(isNewer ? (*other)->path : face.path);
      if (isNewer) *other = &face;
    }
  }
  for (Face& face : faces) face.isOfOldFile = old.contains(face.path);
}

Vector<Face> InstalledFaces(FcConfig* config) {
  Vector<Face> faces;
  const CffSupport cffSupport = FindCffSupport();
  for (FcPattern* pattern : PatternsOf(config)) {
    Face face(pattern);
    if (cffSupport != CffSupport::System && TextOf(pattern, FC_FONTFORMAT) == "CFF") {
      face.path = PathFromDriver(face, TextOf(pattern, FC_FULLNAME), cffSupport);
    }
    if (!face.path.empty() && face.index >> 16 == 0 && !IsSet(pattern, FC_VARIABLE)) {
      faces.push_back(face);
    }
  }
  MarkOldFiles(faces);
  std::ranges::sort(faces, {}, &Face::Order);
  return faces;
}

// A face that the system draws is named from its logical font alone.
ScannedFont SystemFace(const Face& face, const FileStatus& status) {
  ScannedFont font;
  auto& [record, names] = font;
  record.handler = HandlerId::Installed;
  record.technology = Technology::System;
  record.outlinePath = InternString(face.path);
  record.offset = face.index;
  record.fileTime = status.time;
  record.fileLength = status.length;
  record.fileNode = status.inode;
  record.logFont = face.LogFont();
  names.fontName = names.familyName = names.fullName = face.family;
  names.styleName = StyleFromLogFont(*record.logFont);
  if (face.kind == FaceKind::DrawnOutlines) names.fontName += "-" + names.styleName;
  names.script = ScriptOfDrawnFace(face.family).value_or(KJScriptRoman);
  return font;
}

// The metrics files beside a Type 1 font, which hold its kerning. Fontconfig doesn't list them.
Vector<String> MetricsFilesBeside(std::string_view fontPath) {
  Vector<String> paths;
  const std::string_view stem = fontPath.substr(0, fontPath.rfind('.'));
  for (const char* ending : {".afm", ".AFM", ".pfm", ".PFM"}) {
    String path = String(stem) + ending;
    const auto status = GetFileStatus(path.c_str());
    if (status && !status->isFolder) paths.push_back(std::move(path));
  }
  return paths;
}

}  // namespace

WinTTFontHandler::~WinTTFontHandler() { ReplaceFontSet(nullptr); }

void WinTTFontHandler::Scan(FontScan& scan) {
  if (!scan.Request().folder.empty()) return;
  ReplaceFontSet(FcInitLoadConfigAndFonts());
  if (!fontSet) return;
  otherFiles_.clear();
  timeToLookAgain_ = 0;
  const SecondLook second = LookAgainForFonts(fontSet);
  if (second.hasRead) ReplaceFontSet(FcInitLoadConfigAndFonts());
  if (!fontSet) return;
  for (const auto& [path, time] : second.doubtful) {
    const auto isOfFile = [&](FcPattern* font) { return TextOf(font, FC_FILE) == path; };
    if (std::ranges::any_of(PatternsOf(fontSet), isOfFile)) continue;
    otherFiles_.push_back(path);
    timeToLookAgain_ = std::max(timeToLookAgain_, time + kMomentOfDoubt);
  }

  const Vector<Face> faces = InstalledFaces(fontSet);
  for (const Face& face : faces) {
    if (face.kind == FaceKind::PostScript)
      std::ranges::move(MetricsFilesBeside(face.path), std::back_inserter(otherFiles_));
  }
  signature_ = SourceSignature();

  for (auto next = faces.begin(); next != faces.end();) {
    const Face& first = *next;
    const auto end = std::find_if(next, faces.end(), [&](auto& f) { return f.path != first.path; });
    const std::span<const Face> ofFile(std::exchange(next, end), end);
    const auto status = GetFileStatus(first.path.data());
    if (!status) continue;
    if (first.kind >= FaceKind::DrawnOutlines) {
      for (const Face& face : ofFile) {
        if (!face.family.empty()) scan.AddFont(SystemFace(face, *status));
      }
      continue;
    }
    if (first.kind == FaceKind::PostScript) {
      for (const String& path : MetricsFilesBeside(first.path))
        if (const auto found = GetFileStatus(path.c_str())) scan.AddFile(*this, path, *found);
    }
    const auto fonts = scan.AddFile(*this, first.path, *status, first.family);
    // Fonts and faces pair off only when none of a collection's members was left out.
    if (fonts.size() != ofFile.size()) continue;
    for (size_t i = 0; i < fonts.size(); ++i) {
      KJLogFont& logFont = fonts[i].record.logFont.emplace(ofFile[i].LogFont());
      // Byte text in an installed font is read in the code page of this character set.
      if (const int charSet = CharSetOfScript(fonts[i].names.script)) {
        logFont.charSet = static_cast<uint8_t>(charSet);
      }
    }
  }
}

// Fontconfig compares whole seconds, and so misses a change in the second of its last look. It also
// looks at folders only, whose time a file that is overwritten in place leaves alone.
size_t WinTTFontHandler::SourceSignature() const {
  size_t signature = 0;
  const auto add = [&](const char* path) {
    const auto status = GetFileStatus(path);
    signature = signature * 31 + (status ? status->time : 0);
    signature = signature * 31 + (status ? status->length : 0);
    signature = signature * 31 + (status ? status->inode : 0);
  };
  for (const String& path : otherFiles_) add(path.c_str());
  if (FcStrList* folders = FcConfigGetFontDirs(fontSet)) {
    while (const FcChar8* folder = FcStrListNext(folders))
      add(reinterpret_cast<const char*>(folder));
    FcStrListDone(folders);
  }
  std::string_view last;  // the faces of a collection follow one another
  for (FcPattern* pattern : PatternsOf(fontSet)) {
    const std::string_view path = TextOf(pattern, FC_FILE);
    if (path != std::exchange(last, path)) add(path.data());
  }
  return signature;
}

bool WinTTFontHandler::CheckForChanges() {
  if (!fontSet || (engineFlags & KJFlagIgnoreFontChanges)) return false;
  if (timeToLookAgain_ && FileTimeNow() > timeToLookAgain_) return true;
  return SourceSignature() != signature_ || !FcConfigUptoDate(fontSet);
}

Vector<String> FamiliesInPlaceOf(std::string_view family) {
  const auto families = [](const String& name) {
    Vector<String> all;
    const Pattern wanted(FcPatternBuild(nullptr, FC_FAMILY, FcTypeString, name.c_str(), nullptr),
                         FcPatternDestroy);
    if (!wanted) return all;
    FcConfigSubstitute(fontSet, wanted.get(), FcMatchPattern);
    for (int i = 0; !TextOf(wanted.get(), FC_FAMILY, i).empty(); ++i)
      all.emplace_back(TextOf(wanted.get(), FC_FAMILY, i));
    return all;
  };
  if (!fontSet) return {};
  if (!usualFamilies.IfMade()) *usualFamilies = families("-");
  Vector<String> own = families(String(family));
  // The list ends with the families that serve in place of any other: cut these off.
  const auto usual = std::ranges::mismatch(own.rbegin(), own.rend(), usualFamilies->rbegin(),
                                           usualFamilies->rend());
  own.erase(usual.in1.base(), own.end());
  std::erase(own, String(family));
  return own;
}

Vector<Atom> InstalledFontsFor(const char* language) {
  using FontSet = std::unique_ptr<FcFontSet, decltype(&FcFontSetDestroy)>;
  Vector<Atom> names;
  if (!fontSet) return names;
  const Pattern wanted(FcPatternBuild(nullptr, FC_FAMILY, FcTypeString, "serif", FC_LANG,
                                      FcTypeString, language, nullptr),
                       FcPatternDestroy);
  if (!wanted) return names;
  FcConfigSubstitute(fontSet, wanted.get(), FcMatchPattern);
  FcDefaultSubstitute(wanted.get());
  FcResult result;
  const FontSet sorted(FcFontSort(fontSet, wanted.get(), FcFalse, nullptr, &result),
                       FcFontSetDestroy);
  for (FcPattern* font : std::span(sorted ? sorted->fonts : nullptr, sorted ? sorted->nfont : 0))
    if (const Atom name = FindAtom(TextOf(font, FC_POSTSCRIPT_NAME))) names.push_back(name);
  return names;
}

std::optional<size_t> CountInInstalledFont(const KJFontDict& font, std::u16string_view characters) {
  if (font.fontRecord.handler != HandlerId::Installed) return std::nullopt;
  if (!patternsByFile.IfMade()) {
    PatternsByFile patterns;  // kept when whole
    for (FcPattern* pattern : PatternsOf(fontSet))
      if (const Atom path = FindAtom(TextOf(pattern, FC_FILE))) patterns[path].push_back(pattern);
    *patternsByFile = std::move(patterns);
  }
  const auto ofFile = patternsByFile->find(font.fontRecord.outlinePath);
  if (ofFile == patternsByFile->end()) return std::nullopt;
  // The members of a collection have names of their own.
  const Vector<FcPattern*>& patterns = ofFile->second;
  const auto isNamed = [&](FcPattern* pattern) {
    return patterns.size() == 1 || TextOf(pattern, FC_POSTSCRIPT_NAME) == font.FontName().view();
  };
  const auto found = std::ranges::find_if(patterns, isNamed);
  FcCharSet* known = nullptr;
  if (found == patterns.end() ||
      FcPatternGetCharSet(*found, FC_CHARSET, 0, &known) != FcResultMatch) {
    return std::nullopt;
  }
  return std::ranges::count_if(
      characters, [known](char16_t character) { return FcCharSetHasChar(known, character); });
}

Vector<InstalledFontName> NamesOfInstalledFonts() {
  Vector<InstalledFontName> names;
  for (FcPattern* pattern : PatternsOf(fontSet)) {
    if (NumberOf(pattern, FC_INDEX, 0) >> 16 != 0) continue;  // an instance of a variable font
    const std::string_view font = TextOf(pattern, FC_POSTSCRIPT_NAME),
                           path = TextOf(pattern, FC_FILE);
    for (const char* property : {FC_FAMILY, FC_FULLNAME}) {
      std::string_view text;
      for (int i = 0; !(text = TextOf(pattern, property, i)).empty(); ++i)
        names.push_back({font, path, text, property == std::string_view(FC_FAMILY)});
    }
  }
  return names;
}

String StyleFromLogFont(const KJLogFont& font) {
  String style;
  if (font.weight >= kBoldWeight) style += "Bold ";
  if (font.italic) style += "Italic";
  if (font.underline) style += "Underline";
  if (font.strikeOut) style += "Strike-Out";
  return style.empty() ? "Regular" : style;
}

}  // namespace kerjet
