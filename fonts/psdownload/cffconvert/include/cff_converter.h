// Writes a CFF font as PostScript for printers that know no CFF: a name-keyed font as a Type 1 font
// (with all masters, if it has several), a CID-keyed one as a CIDFont. The first download holds the
// font with some glyphs, later ones add to it.
//
// Failures are CffConvError, DamagedData and std::bad_alloc. A download is returned whole or not at
// all; after a failure the caller restores its DownloadProgress and may go on.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>

#include "byte_view.h"
#include "cff_fault.h"
#include "cff_numbers.h"
#include "download_font.h"
#include "engine_memory.h"
#include "metric_tables.h"

namespace kerjet {

enum class UniqueIDMode { Keep, None, Given };

struct CffConvOptions {
  static constexpr int kUnencrypted = -1;

  size_t fontIndex = 0;
  int32_t unitsPerEm = 1000;  // of a font without a FontMatrix, as its 'head' table says
  // The advances of an OpenType font. As on the screen, they take precedence over the widths in its
  // charstrings. The table must outlive the converter.
  const AdvanceTable* advances = nullptr;
  UniqueIDMode uniqueIDMode = UniqueIDMode::Keep;
  int32_t uniqueID = 0;
  // Converts each glyph when it is sent. Otherwise all are converted at once, and hint changes
  // become subroutines.
  bool perGlyph = true;
  int lenIV = 4;       // kUnencrypted, or 0 to 4
  bool hex = false;    // no binary data
  bool eexec = false;  // of a Type 1 font's private part
  int fontType = 1;    // 2 keeps the Type 2 charstrings; not with global subroutines or CIDs
  bool notdefEncoding = false;    // the caller fills the Encoding
  bool sharedOtherSubrs = false;  // those of ProcSet::Cff
  // A CIDFont's data goes into an eexec string, so that the download may stand inside a procedure.
  bool hideCIDData = false;
  // Each download of a CIDFont is a whole resource with a CIDMap, as always for CharstringType 13.
  bool completeCIDFont = false;
  bool vertical = false;  // a CIDFont gets vertical metrics
  std::optional<int32_t> fsType = {};
  String fontName = {};  // if empty, the font's own
  // PostScript texts, trusted. Without an encoding text the font's own encoding is written.
  String encodingText = {};
  String blendDesignPositions = {};
  String blendDesignMap = {};
};

// A CID-keyed font with Type 1 charstrings that is no CFF file, but has its values in CFF DICTs.
// The font's glyph ids are its CIDs.
class CIDFontSupplier {
 public:
  struct FontDict {
    platform::ByteView fontDict;
    platform::ByteView privateDict;
    const IndexBuilder* subrs;  // decrypted
  };

  virtual platform::ByteView TopDict() const = 0;
  virtual Vector<FontDict> FontDicts() const = 0;
  virtual std::string_view StringForSID(uint32_t sid) const = 0;
  virtual size_t CIDCount() const = 0;
  // Stores the decrypted charstring and gives the number of its font dictionary, if there is one.
  virtual std::optional<uint8_t> GetCharString(size_t cid, Bytes& charstring) const = 0;

 protected:
  ~CIDFontSupplier() = default;
};

class CffConverter {
 public:
  // The bytes, or the supplier, must outlive the converter.
  CffConverter(platform::ByteView cff, CffConvOptions options);
  CffConverter(const CIDFontSupplier& supplier, CffConvOptions options);
  ~CffConverter();

  bool IsCIDKeyed() const;
  // Whether each download is a complete CIDFont, to which nothing can be added.
  bool WritesCompleteFonts() const;

  // The PostScript that brings the printer from `progress` to having these glyphs, by their
  // indexes; empty if it has them. Names in the list become the glyphs' keys. A name-keyed font
  // fails on an index that it lacks, a CID-keyed one skips it. `charstringBytes` counts what was
  // written.
  String CffConvDownloadGlyphs(const GlyphList& glyphs, DownloadProgress& progress,
                               uint32_t* charstringBytes = nullptr);
  size_t CffConvCountNewGlyphs(const GlyphList& glyphs, const DownloadProgress& progress) const;

  // The CharStrings key of a glyph: `given`, else its own name; "g" and its index where that name
  // can't be used. For a CID-keyed font, the CID in decimal.
  String GlyphName(size_t glyph, std::string_view given = {}) const;
  std::optional<uint32_t> GlyphByName(std::string_view name) const;  // none in a CID-keyed font
  std::optional<uint32_t> GlyphByCID(uint32_t cid) const;

 private:
  struct Parts;
  std::unique_ptr<Parts> parts_;
};

}  // namespace kerjet
