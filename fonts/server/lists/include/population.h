// Population: what a scan found becomes fonts, CMaps and groups of a context.
#pragma once

#include "font_dict.h"
#include "font_handler.h"

namespace kerjet {

enum class Population {
  Add,
  // The scan covered all of the context's sources. Fonts whose files are as they were stay
  // untouched; the others are rebuilt under their handles if their name is found, or else gone.
  Refresh,
};

// Fonts of scripts that the engine doesn't serve are left out, and so are duplicates. When memory
// runs out, what was added stays.
void PopulateFontContext(KJFontContext& owner, ScanResult found, Population mode);

// After fonts or CMaps came or went: links CMaps and components, and tells the observers.
void UpdateFontSet(KJFontContext& context);

// Rebuilds a font, which may have been a stand-in, as the genuine font of a file.
void ReloadFont(KJFontDict& font, const FontRecord& record, const FontNameRecord& names);

// An unlocked font of the system context that no scan finds. Null for a duplicate, and for a
// rearranged font that lacks a component.
KJFontDict* AddFontFromRecord(const FontRecord& record, const FontNameRecord& names);

// Makes the CMap of a file known, unless one of its name is.
void AddCMap(KJFontContext& owner, const FontRecord& record, const FontNameRecord& names);

}  // namespace kerjet
