// An encoding: how the bytes of a text name glyphs, with a setting for each font technology.
#pragma once

#include <cstdint>
#include <memory>

#include "atom.h"
#include "engine_memory.h"
#include "kerjet.h"

namespace kerjet {

enum class EncodingKind {
  Custom = 0,
  Macintosh = 1,
  Windows = 2,
  UCS2BigEndian = 3,
  UCS2LittleEndian = 4,
  UTF16BigEndian = 5,
  UTF16LittleEndian = 6,
};

inline constexpr size_t kCodeCount = 256;
inline constexpr int32_t kNoCodePage = -1;

// Selects the cmap subtable of a TrueType font.
struct CmapSelection {
  static constexpr int32_t kNone = -1;  // as a language: any

  int32_t platform = kNone;
  int32_t encodingID = kNone;
  int32_t option = 0;
  int32_t language = kNone;

  bool IsSet() const { return platform != kNone; }
};

// A copy has the stamp of its original, and so the same decoders.
class KJEncoding : public Allocated {
 public:
  KJEncoding();

  bool IsPredefined() const;
  bool IsUTF16() const {
    return kind == EncodingKind::UTF16BigEndian || kind == EncodingKind::UTF16LittleEndian;
  }
  bool UsesCodePage() const { return IsUTF16() || codePage != kNoCodePage; }

  // Whether this is a predefined encoding without a code page, such as PDFDocEncoding: only its
  // glyph names tell which characters the codes stand for.
  bool IsOfNames() const;

  // Call it before changing a field: tells the observers and takes a new stamp.
  void BeginChange();

  uint64_t stamp;  // no two states of any encodings have the same
  EncodingKind kind = EncodingKind::Custom;
  Vector<Atom> glyphNames;            // kCodeCount of them, or none
  bool keepsBuiltIn = false;          // a Type 1 font without the standard encoding keeps its own
  bool matchesTrueTypeNames = false;  // glyphNames serve TrueType fonts too
  CmapSelection cmap;
  int32_t codePage = kNoCodePage;
  Atom cmapName;
  bool usesCMap = false;
};

// `number` is KJEncodingWindows or one of its kin; null for any other. They are made on first use.
KJEncoding* GetPredefinedEncoding(int32_t number);
void CreatePredefinedEncodings();
void FreePredefinedEncodings();

// For keeping a host's encoding: a predefined one itself, otherwise a copy. Null for null.
std::shared_ptr<const KJEncoding> KeepEncoding(const KJEncoding* encoding);

}  // namespace kerjet
