// OpenType layout: substitution (GSUB) and positioning (GPOS) features applied to a run of glyphs,
// and queries about those tables. The records and the statuses are those of the KJOT functions in
// kerjet.h.
//
// A damaged table is reported by platform::DamagedData, and so is one whose lookups nest too deeply
// or do unreasonably much work. The run is changed only on success.
#pragma once

#include <cstdint>
#include <span>

#include "engine_status.h"
#include "font_dict.h"
#include "kerjet.h"

namespace kerjet {

// `count` glyphs of the `capacity` at `run` are in use. TooSmall sets `capacity` to what is needed.
Status ApplyGSUBFeatures(KJGlyphEntry* run, int32_t& count, int32_t& capacity, KJFontDict& font,
                         const KJOTRequest& request);
// `matrix` maps ems to the run's coordinates.
Status ApplyGPOSFeature(KJFontDict& font, std::span<KJGlyphEntry> run, const KJMatrix& matrix,
                        const KJOTRequest& request);

// With a tag: whether the font's default language system has that feature. Without a tag: adds the
// system's features to the string `tags`, which has room for `*count` of them; with null `tags`,
// counts them.
Status FindGSUBFeature(KJFontDict& font, const char* tag, char* tags, int32_t* count);
Status FindLayoutFeature(KJFontDict& font, const char* tag, char* tags, int32_t* count);  // GPOS

// The alternates of the glyph run[0] replace the run. A null tag is 'aalt'.
Status CountGSUBAlternates(KJGlyphEntry* run, int32_t& capacity, KJFontDict& font, const char* tag,
                           int32_t& alternates);

// Reports how the features reach `glyph`, or, for KJOTAllGlyphs, every glyph that they reach.
Status AccessGlyphs(KJFontDict& font, uint32_t glyph, const KJOTAccessRequest& request);

// The start-up step: installs the makers of the tables' values, and the decoders' access to
// vertical forms.
void StartLayout();

}  // namespace kerjet
