// The font server's entries that make, copy and split runs. Each kind of run that is handed out is
// the base of an object that owns what the run points to.

#include <algorithm>
#include <memory>

#include "font_server.h"
#include "run_geometry.h"

namespace kerjet {
namespace {

constexpr uint32_t kPositionedGlyphs = OLMRunGlyphEntries | OLMRunAbsolute;

// A run that no longer depends on the client's text and encoding.
struct RunCopy : OLMTextRun, Allocated {
  // The base copy still points to the client's text and encoding until the body redirects both
  // into this object. The source needs an encoding, as it is dereferenced here; the other pointers
  // are taken over as they are.
  explicit RunCopy(const OLMTextRun& source)
      : OLMTextRun(source), ownEncoding(*static_cast<const KJEncoding*>(source.encoding)) {
    const auto* bytes = static_cast<const uint8_t*>(source.data);
    if (bytes) ownData.assign(bytes, bytes + std::max(dataLength, 0));
    data = ownData.data();
    encoding = &ownEncoding;
  }

  KJEncoding ownEncoding;
  Vector<uint8_t> ownData;
};

struct OneGlyphRun : OLMTextRun, Allocated {
  OneGlyphRun(const OLMTextRun& model, const KJGlyphEntry& glyph)
      : OLMTextRun(model), entry(glyph) {
    next = nullptr;
    data = &entry;
    dataLength = sizeof entry;
    // The entry's place is already Fixed and absolute, so OLMRunFloatPositions must not carry
    // over. OLMRunVertical does, since splitting never calls AdjustForVerticalText.
    flags = kPositionedGlyphs | (model.flags & OLMRunVertical);
    originX = entry.x;
    originY = entry.y;
  }
  // A default copy would leave data pointing to the other run's entry. ownDesign stays empty,
  // which suits runs in a SplitRunList: their designVector points to the list's design.
  OneGlyphRun(const OneGlyphRun& other) : OneGlyphRun(other, other.entry) {}

  KJGlyphEntry entry;
  Vector<Fixed> ownDesign;  // for a run outside a SplitRunList
};

struct SplitRunList : Allocated {
  DesignVector design{};
  Vector<OneGlyphRun> runs;
  size_t next = 0;
};

}  // namespace

void FontServerCopyTextRun(const OLMFontServer*, const OLMTextRun* run, const OLMTextRun** use,
                           OLMTextRun** copy) {
  *copy = Guarded([&]() -> OLMTextRun* {
    auto* font = static_cast<KJFontDict*>(run->font);
    const auto* encoding = static_cast<const KJEncoding*>(run->encoding);
    // Only a run with an encoding of its own that is not predefined gets a copy; otherwise the
    // client's run is used directly and *copy is null.
    if (!Live(font) || !font->IsUsable() || !encoding || encoding->IsPredefined()) return nullptr;
    return new RunCopy(*run);
  });
  *use = *copy ? *copy : run;
}

void FontServerFreeTextRunCopy(const OLMFontServer*, void*, OLMTextRun* copy) {
  // The cast takes the pointer for a RunCopy, so pass what came back in copy, not use, which may
  // be the client's own run.
  delete static_cast<RunCopy*>(Live(copy));
}

// Both results are set last: on failure *list is null and *origin keeps its value.
uint8_t FontServerSplitTextRun(const OLMTextRun* run, OLMFixedPoint* origin, void** list) try {
  *list = nullptr;
  RunGeometry geometry(*run, {});
  const DoublePoint end = geometry.Place(DoublePoint::FromFixed(*origin));
  // A OneGlyphRun has just the Fixed place in its entry and no room for a far offset.
  if (!geometry.FarOffsets().empty()) return OLMSplitFailed;

  KJFontDict& font = geometry.Font();
  auto split = std::make_unique<SplitRunList>();
  // The runs share this design, so it lives in the list, whose address survives the release below.
  // Asking for the default gives them a full vector even if the client passed none.
  split->design = DesignOfRun(*run, font, true).value_or(DesignVector{});
  OLMTextRun model = *run;
  model.designVector = font.axisCount ? split->design.data() : nullptr;
  model.designCount = static_cast<int32_t>(font.axisCount);
  split->runs.reserve(geometry.Glyphs().size());
  for (const KJGlyphEntry& entry : geometry.Glyphs()) split->runs.emplace_back(model, entry);

  *origin = end.Truncated();
  *list = split.release();
  return font.fontRecord.handler == HandlerId::Stream ? OLMSplitDoneOfStreamFont : OLMSplitDone;
} catch (...) {
  return OLMSplitFailed;
}

// The list keeps ownership of the run, which is valid until FontServerFreeSplitRuns. At the end
// *run and *glyph are left untouched.
uint8_t FontServerNextSplitRun(void* list, OLMTextRun** run, uint32_t* glyph) {
  auto& split = *static_cast<SplitRunList*>(list);
  if (split.next == split.runs.size()) return false;
  OneGlyphRun& next = split.runs[split.next++];
  *run = &next;
  if (glyph) *glyph = next.entry.glyph;
  return true;
}

void FontServerFreeSplitRuns(void* list) { delete static_cast<SplitRunList*>(Live(list)); }

uint8_t FontServerNewTextRun(void* font, const OLMFixedMatrix* matrix, uint8_t wantDesign,
                             int32_t designCount, uint32_t glyph, OLMTextRun** run) {
  *run = Guarded([&]() -> OLMTextRun* {
    if (!IsEngineStarted()) return nullptr;
    OLMTextRun model{};
    model.font = font;
    model.matrix = *matrix;
    auto made = std::make_unique<OneGlyphRun>(model, KJGlyphEntry{0, 0, glyph, nullptr});
    // Without a wanted design or a positive count, designVector stays null from the empty model.
    if (wantDesign && designCount > 0) {
      made->ownDesign.resize(designCount);
      made->designVector = made->ownDesign.data();
      made->designCount = designCount;
    }
    return made.release();
  });
  return *run != nullptr;
}

// Only for runs from FontServerNewTextRun; those of a split are elements of the list's vector and
// go with it.
void FontServerFreeTextRun(OLMTextRun* run) { delete static_cast<OneGlyphRun*>(Live(run)); }

}  // namespace kerjet
