// Where a font comes from, and what a scan learns of it.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "atom.h"
#include "engine_memory.h"
#include "font_data.h"
#include "font_limits.h"
#include "kerjet.h"

namespace kerjet {

enum class Technology : int16_t {
  Any = KJTechnologyAny,  // in a search
  Invalid = Any,          // in a record: not a font
  Type1 = KJTechnologyType1,
  TrueType = KJTechnologyTrueType,
  CID = KJTechnologyCID,
  System = KJTechnologySystem,
  Rearranged = KJTechnologyRearranged,
  // Other files that a scan finds.
  CMap = 1000,
  PFM = 1001,  // printer font metrics
  AFM = 1002,  // font metrics as text
  MMM = 1003,  // multiple-master metrics
};

constexpr bool IsMetricsFile(Technology technology) { return technology >= Technology::PFM; }

// The font handler that found a font.
enum class HandlerId : int32_t {
  None = 0,
  Directory = 107,
  TypeManagerData = 108,
  Stream = 109,  // also composed fonts
  Installed = 111,
  TypeManagerFonts = 112,
};

struct FontRecord {
  HandlerId handler = HandlerId::None;
  Technology technology = Technology::Invalid;
  bool isSfnt = false;  // the font sits in an sfnt container
  bool isCFF = false;
  uint32_t offset = 0;  // of its table directory in a collection
  int32_t axisCount = 0;

  Atom outlinePath;  // the full path of the file; none for a stream
  int64_t fileTime = 0;
  uint64_t fileLength = 0;
  uint64_t fileNode = 0;  // tells a file from another that takes its place, time and length

  KJStream* stream = nullptr;  // the host's
  uint32_t streamNumber = 0;   // tells streams and composed fonts apart

  Atom metricsPath;
  bool hasMetricsFile = false;  // metricsPath names a PFM or MMM file that tells the face name

  std::optional<KJLogFont> logFont;
  bool hasOutlines = false;       // of Technology::System only
  bool refusesUserCodes = false;  // raw codes with a lead byte from 0xF0 on are not decoded
};

// An empty name is an absent one.
struct FontNameRecord {
  static constexpr int32_t kNoClass = -1;

  String fontName;  // PostScript name; of a CMap file, the CMap's name
  String familyName, styleName, fullName;
  String weightWord;  // the Weight entry of a PostScript font
  String familyNameNative, styleNameNative, fullNameNative;
  Vector<String> otherFamilyNames, otherFullNames;  // in further languages
  String registry, ordering, useCMap;               // of a CMap file
  int32_t script = KJScriptRoman;
  int32_t axisCount = 0;
  std::array<Atom, kMaxDesignAxes> axisNames;
  Vector<Atom> componentNames;  // of a rearranged font
  bool usesStandardEncoding = false;
  int32_t weightClass = kNoClass, widthClass = kNoClass, angleClass = kNoClass;
};

bool IsSameFontFile(const FontRecord& a, const FontRecord& b);

// The bytes of the whole file or stream; null when they can't be read. All users of a file share
// them, and the last few files stay open, so asking again is cheap. Throws std::bad_alloc.
Ref<FontData> OpenFontData(const FontRecord& record);
// Whether the font's file or stream can't be opened at the moment.
bool IsOutOfReach(const FontRecord& record);
// How often OpenFontData couldn't open a file. If the number grows while a font is read, don't cache
// the result: the font may only seem to lack characters, say, and have them the next time.
size_t FailedOpens() noexcept;
// The paths of the files that OpenFontData couldn't open, until the caller removes them.
HashSet<Atom>& UnopenedFontFiles();
// The next OpenFontData reads the file anew.
void ReleaseFontFile(const FontRecord& record) noexcept;
// Closes the files that nobody holds, but for the last few (Recent), or also those that were removed
// or replaced since (RecentAndLost): texts in these fonts would lose their letters.
enum class Keeping { Recent, RecentAndLost, Nothing };
void ReleaseIdleFontFiles(Keeping keeping) noexcept;

void AttachMetricsFile(FontRecord& font, const FontRecord& metrics);

// The name by which the system's menus know the font, from its logical font or its metrics file;
// empty when neither tells.
String GetFaceName(const FontRecord& record);

}  // namespace kerjet
