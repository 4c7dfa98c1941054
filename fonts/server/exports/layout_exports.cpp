// The exports of OpenType features: they check their arguments and call the layout room.
#include "export_guard.h"
#include "font_dict.h"
#include "kerjet.h"
#include "opentype_layout.h"

using namespace kerjet;

namespace {

// No tags at all is a valid request, and then the pointer may be null. A negative count is refused
// even with a pointer.
bool AreTags(const char* tags, int32_t count) { return count == 0 || (count > 0 && tags); }

// Runs the work with the font locked and returns its status. Usability is tested before the lock
// is taken, and the lock ends with the scope, also when the work throws.
template <typename Work>
KJStatus WithFont(KJFontDict* font, Work work) {
  return ExportedStatus([&] {
    if (!font || !font->IsUsable()) return Status::BadFont;
    const Locked<KJFontDict> locked(font);
    return work();
  });
}

}  // namespace

KJStatus KJOTFeature(KJFontDict* font, const KJOTRequest* request, KJGlyphEntry* run,
                     int32_t* count, int32_t* capacity, const KJMatrix* matrix) {
  return WithFont(font, [&] {
    if (!request || !AreTags(request->tags, request->count)) return Status::Refused;
    // An empty run may come as a null pointer, but a positive count needs a real one.
    if (!count || *count < 0 || (!run && *count > 0)) return Status::Refused;
    if (request->kind == KJOTSubstitution) {
      // Without a capacity the run has room only for the glyphs it already holds, so 5 glyphs
      // can't become 6. The variable also gives the call something it can change when the caller
      // passed no place.
      int32_t room = *count;
      return ApplyGSUBFeatures(run, *count, capacity ? *capacity : room, *font, *request);
    }
    if (request->kind != KJOTPositioning) return Status::Refused;
    // Without a matrix the positions are scaled by exactly 1, in 16.16 numbers.
    constexpr KJMatrix kInEms = {kFixedOne, 0, 0, kFixedOne};
    return ApplyGPOSFeature(*font, {run, size_t(*count)}, matrix ? *matrix : kInEms, *request);
  });
}

KJStatus KJOTAvailableFeatures(KJFontDict* font, int32_t kind, const char* tag, char* tags,
                               int32_t* count) {
  return WithFont(font, [&] {
    // Substitution and positioning have separate searches, and any other kind is refused.
    if (kind == KJOTSubstitution) return FindGSUBFeature(*font, tag, tags, count);
    return kind == KJOTPositioning ? FindLayoutFeature(*font, tag, tags, count) : Status::Refused;
  });
}

KJStatus KJOTNumberOfAlternates(KJFontDict* font, const char* tag, KJGlyphEntry* run,
                                int32_t* capacity, int32_t* alternates) {
  return WithFont(font, [&] {
    // All three are needed because two are dereferenced for the call and the run is what it works
    // on.
    if (!run || !capacity || !alternates) return Status::Refused;
    return CountGSUBAlternates(run, *capacity, *font, tag, *alternates);
  });
}

KJStatus KJOTGlyphAccess(KJFontDict* font, uint32_t glyph, const KJOTAccessRequest* request) {
  return WithFont(font, [&] {
    // Each condition must hold before the callback can be used. Only substitution is served, and a
    // request that names a script or a language is refused, not answered for the default one.
    if (!request || !(request->flags & KJOTSubstitution) || !request->callback ||
        !AreTags(request->tags, request->count) || request->script || request->language) {
      return Status::Refused;
    }
    return AccessGlyphs(*font, glyph, *request);
  });
}
