// The writers of whole downloads.
#pragma once

#include <cstdint>

#include "cff_converter.h"
#include "download_font.h"
#include "entry_writer.h"
#include "glyph_programs.h"
#include "program_stream.h"
#include "source_font.h"

namespace kerjet {

// The state of one call of CffConvDownloadGlyphs.
struct FontDownload {
  EntryWriter Entries(const DictValues& values, Masters masters = Masters::Blended) {
    return {out, font, values, options, masters};
  }

  // Calls visit(glyph, name) for each glyph that is asked for.
  template <typename Visit>
  void ForEachGlyph(Visit visit) const {
    const size_t count = glyphs.wholeFont ? font.glyphCount : glyphs.ids.size();
    for (size_t i = 0; i < count; ++i) visit(glyphs.wholeFont ? i : glyphs.ids[i], glyphs.Name(i));
  }

  const SourceFont& font;
  const CffConvOptions& options;
  GlyphPrograms& programs;
  const GlyphList& glyphs;
  DownloadProgress& progress;
  ProgramStream out;
  uint32_t charstringBytes = 0;
};

// type1_writer.cpp
void CffWriteType1Font(FontDownload& download);
void CffAddType1Glyphs(FontDownload& download);
// Notes that CharStrings gets the glyph under `name`, or its own if that is empty. False if it is
// there already.
bool NoteGlyphKey(const SourceFont& font, size_t glyph, std::string_view name,
                  DownloadProgress& progress);

// blend_writer.cpp: what a multiple-master font adds to each part of a Type 1 font.
void WriteBlendFontInfo(FontDownload& download);
void WriteDesignVectors(FontDownload& download);
void WriteBlendDictAndProcs(FontDownload& download);
void WriteDesignProgramEntries(FontDownload& download);
void WriteBlendPrivate(FontDownload& download);
void CffWriteBlendOtherSubrs(FontDownload& download);  // from OtherSubr 7 on

// cid_font_writer.cpp
void CffWriteCIDFont(FontDownload& download);
void CffAddCIDGlyphs(FontDownload& download);
void CffWriteType13CIDFont(FontDownload& download);

}  // namespace kerjet
