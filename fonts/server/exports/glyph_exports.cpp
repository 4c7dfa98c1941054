// The exports that place, measure and draw glyphs.

#include <algorithm>
#include <exception>

#include "export_guard.h"
#include "font_inst.h"
#include "glyph_locations.h"
#include "kerjet.h"
#include "outline_iter.h"

using namespace kerjet;

namespace {

// Turns a caller's pointer and count into a span. A count of 0 is fine with a null pointer, while
// a count of 3 with null is refused. Negative counts must be caught before the cast, where -1
// would become a huge size. It throws, so it may be called only inside an export's guarded body.
template <typename T>
std::span<T> ArrayOf(T* first, int32_t count) {
  if (count < 0 || (count > 0 && !first)) throw StatusError(Status::Refused);
  return {first, static_cast<size_t>(count)};
}

// T is deduced from the place alone, so the value converts to the caller's type. Null places are
// skipped.
template <typename T>
void Put(T* place, std::type_identity_t<T> value) {
  if (place) *place = value;
}

// Maps a caller's number to a raster mode. An unknown number throws, so this too belongs inside
// the guarded body.
RasterMode ModeOfKind(int32_t kind) {
  switch (kind) {
    case KJMapsBiLevel:
      return RasterMode::BiLevel;
    case KJMapsGrey:
      return RasterMode::Grey;
    case KJMapsColor:
      return RasterMode::Color;
    case KJMapsGreyFineHints:
      return RasterMode::GreyFineHints;
    default:
      throw StatusError(Status::Refused);
  }
}

// Shared by the hinted and the unhinted export. The font is checked first, so a bad font is
// reported even when the position is null as well. The position is passed on by reference, as the
// place where the pen starts and may be moved.
KJStatus LocateGlyphs(KJFontDict* font, KJGlyphEntry* glyphs, int32_t count, const KJMatrix* matrix,
                      const KJFixed* design, KJFixedPoint* position, bool vertical, bool hinted,
                      int32_t kind) {
  return ExportedStatus([&] {
    KJFontDict& usable = UsableFont(font);
    if (!position) return Status::Refused;
    GlyphAdvances(usable, matrix, design, DirectionOf(vertical), hinted, ModeOfKind(kind))
        .ComputeGlyphLocations(ArrayOf(glyphs, count), *position);
    return Status::Ok;
  });
}

// A glyph that can't be drawn gets an empty map. The call fails only when no glyph can be drawn.
void MakeMaps(FontInstanceCache& instance, std::span<KJGlyphEntry> glyphs) {
  // Static, because the entries keep pointing to this map after the call has returned.
  static constexpr KJGlyphMap kNoInk{};
  size_t made = 0;
  std::exception_ptr failure;
  for (KJGlyphEntry& entry : glyphs) {
    // A blank needs no map and counts as a success, so a run of spaces and one damaged glyph
    // doesn't fail. Its spare field is left as it was.
    if (IsBlank(entry)) {
      ++made;
      continue;
    }
    // Set before the attempt, so that an exception leaves the entry with the empty map and not
    // with an old pointer.
    entry.spare = &kNoInk;
    try {
      entry.spare = instance.MakeGlyphMap(entry.glyph, entry.x, NibbleOrder::LowFirst);
      ++made;
    } catch (const StatusError&) {
      // Only these two kinds of exception are held back so that the loop can go on, and the last
      // one is kept. Anything else, such as a lack of memory, ends the whole call at once.
      failure = std::current_exception();
    } catch (const platform::DamagedData&) {
      failure = std::current_exception();
    }
  }
  // With three glyphs of which one fails, made is 2 and the call succeeds. With one glyph that
  // fails, made is 0 and its exception goes on to the caller. An empty run has no failure and
  // succeeds.
  if (failure && made == 0) std::rethrow_exception(failure);
}

bool IsRearranged(const KJFontDict* font) {
  // Live comes first, since the technology may be read only from a living font.
  return Live(font) && font->technology() == Technology::Rearranged;
}

bool LacksOutlines(const KJFontDict& font) {
  // Only System fonts carry this mark in their record. For the other technologies the answer is
  // false.
  return font.technology() == Technology::System && !font.fontRecord.hasOutlines;
}

}  // namespace

// ---- Runs of glyphs ----

KJStatus KJGetGlyphLocations(KJFontDict* font, KJGlyphEntry* glyphs, int32_t count,
                             const KJMatrix* matrix, const KJFixed* designVector,
                             KJFixedPoint* position, KJBool vertical) {
  // Unhinted advances take no kind from the caller, so the grey mode is passed as a fixed choice.
  return LocateGlyphs(font, glyphs, count, matrix, designVector, position, vertical, false,
                      KJMapsGrey);
}

KJStatus KJGetHintedGlyphLocations(KJFontDict* font, KJGlyphEntry* glyphs, int32_t count,
                                   const KJMatrix* matrix, const KJFixed* designVector,
                                   KJFixedPoint* position, KJBool vertical, int32_t kind) {
  return LocateGlyphs(font, glyphs, count, matrix, designVector, position, vertical, true, kind);
}

KJStatus KJGetGlyphMaps(KJFontDict* font, KJGlyphEntry* glyphs, int32_t count,
                        const KJMatrix* matrix, const KJFixed* designVector, int32_t kind,
                        int32_t* depth, KJFixed* roundX, KJFixed* roundY, void** lock) {
  // Without a place for the lock the caller could never release the instance, so nothing is begun.
  // The place is cleared first, so that it holds null after any failure.
  if (!lock) return KJStatusRefused;
  *lock = nullptr;
  return ExportedStatus([&] {
    KJFontDict& usable = UsableFont(font);
    // The lock is held while the maps are made. If something throws, it is released on the way
    // out. On success Yield hands it to the caller, who must give it to KJReleaseGlyphMapLocks
    // when done with the maps.
    Locked instance = GetFontInst(usable, matrix, designVector, ModeOfKind(kind));
    MakeMaps(*instance, ArrayOf(glyphs, count));
    Put(depth, instance->Raster().depth);
    Put(roundX, instance->Raster().PhaseRounding().x);
    Put(roundY, instance->Raster().PhaseRounding().y);
    *lock = instance.Yield();
    return Status::Ok;
  });
}

void KJReleaseGlyphMapLocks(void* lock) {
  // The pointer must be the one that KJGetGlyphMaps stored, since void* tells nothing of its type
  // and the cast relies on it.
  ReleaseFontInst(static_cast<FontInstanceCache*>(Live(lock)));
}

KJStatus KJTranslateBaseline(KJFontDict* font, KJFixedPoint* first, int32_t firstCount,
                             KJFixedPoint* second, int32_t secondCount, const KJMatrix* matrix,
                             int32_t from, int32_t to, int32_t direction) {
  return ExportedStatus([&] {
    KJFontDict& usable = UsableFont(font);
    // Baselines run from 0 to KJBaselineCount - 1 and the direction is 0 or 1. The bounds must
    // hold before these numbers are used as indices below.
    if (direction < 0 || direction > 1 || std::min(from, to) < 0 ||
        std::max(from, to) >= KJBaselineCount) {
      return Status::Absent;
    }
    // Decided before the baselines are read, so it succeeds also for a font that has none.
    if (from == to) return Status::Ok;
    Fixed baselines[KJBaselineCount][2];
    if (!usable.GetVal(key::kj_baselines, baselines, sizeof baselines)) return Status::Failed;

    // The difference of two 32-bit numbers may need 33 bits, so it is taken in 64 and clamped.
    // From a baseline at 0.25 to one at -0.5 the distance is 0.75.
    const Fixed distance =
        SaturateFixed(int64_t{baselines[from][direction]} - baselines[to][direction]);
    // Direction 0 moves the points along y and direction 1 along x, before the matrix is applied.
    // With the identity, a distance of 0.75 in direction 0 gives the shift (0, 0.75).
    const FixedPoint shift =
        FixedDTransform(direction ? FixedPoint{distance, 0} : FixedPoint{0, distance},
                        matrix ? *matrix : kIdentityMatrix);
    // Both arrays are checked before the first point moves, so a bad second array leaves the first
    // one unchanged.
    for (std::span points : {ArrayOf(first, firstCount), ArrayOf(second, secondCount)})
      for (FixedPoint& point : points) point += shift;
    return Status::Ok;
  });
}

KJStatus KJGetComponentGlyphID(KJFontDict* font, int32_t* component, uint32_t* glyph) {
  if (!IsRearranged(font)) return KJStatusBadFont;
  if (!glyph) return KJStatusRefused;
  // The component is read before the glyph is overwritten in place, since both come from the same
  // number.
  Put(component, ComponentOfGlyph(*glyph));
  *glyph = GlyphInComponent(*glyph);
  return KJStatusOk;
}

KJStatus KJGetOKZGlyphID(KJFontDict* font, int32_t component, uint32_t* glyph) {
  // The reverse of KJGetComponentGlyphID: the glyph comes in as a number within the component and
  // is replaced by the number in the whole font.
  if (!IsRearranged(font)) return KJStatusBadFont;
  if (!glyph) return KJStatusRefused;
  *glyph = ComponentGlyphID(component, *glyph);
  return KJStatusOk;
}

KJBool KJConvertDesignVector(KJFontDict* font, const KJFixed* designVector, KJFixed* weightVector) {
  // Both vectors are required, and a null one gives false before the font is looked at.
  return designVector && weightVector && Exported([&] {
           return DesignToWeightVector(UsableFont(font), designVector, weightVector);
         });
}

// ---- Single glyphs ----

KJFontInst* KJCreateFontInstance(KJFontDict* font, const KJMatrix* matrix,
                                 const KJFixed* designVector, const KJEncoding* encoding,
                                 uint32_t options) {
  return Exported([&] {
    // The caller owns the instance and ends it with KJDeleteFontInstance. Of the options only the
    // vertical bit is read here.
    return new KJFontInst(UsableFont(font), matrix, designVector, encoding,
                          DirectionOf(options & KJInstanceVertical));
  });
}

// Deletes through the base class, since a host may pass any EngineObject here.
void KJDeleteFontInstance(KJFontInst* instance) {
  delete reinterpret_cast<EngineObject*>(Live(instance));
}

uint32_t KJGet1GlyphID(KJFontInst* instance, const uint8_t* text, int32_t length, int32_t* used) {
  // Starts as the whole length, with negative lengths taken as 0. For a null instance and 5 bytes,
  // the caller is told glyph 0 and 5 bytes used, so a loop over the text still moves on.
  size_t codeLength = std::max(length, 0);
  // Null text with a positive length throws in ArrayOf, which comes out as glyph 0.
  const uint32_t glyph =
      instance && length > 0
          ? Exported([&] { return instance->GlyphID(ArrayOf(text, length), &codeLength); })
          : 0;
  Put(used, static_cast<int32_t>(codeLength));
  return glyph;
}

void KJGet1GlyphMetrics(KJFontInst* instance, uint32_t glyph, KJFixed* advanceX, KJFixed* advanceY,
                        KJFixed* box, KJFixed* originX, KJFixed* originY) {
  // A null instance and a failure look the same to the caller: value-initialized metrics are
  // delivered.
  const GlyphMetrics metrics =
      instance ? Exported([&] { return instance->Metrics(glyph); }) : GlyphMetrics{};
  Put(advanceX, metrics.advance.x);
  Put(advanceY, metrics.advance.y);
  Put(originX, metrics.origin.x);
  Put(originY, metrics.origin.y);
  // The bounds are computed only when they are wanted, and under a guard of their own, so a
  // failure here doesn't take back the metrics above.
  if (box)
    std::ranges::copy(instance ? Exported([&] { return instance->Bounds(glyph); }) : FixedBox{},
                      box);
}

KJBool KJHasKerningTable(KJFontInst* instance) {
  return instance && Exported([&] { return instance->HasKerning(); });
}

int32_t KJGet1Kern(KJFontInst* instance, const uint32_t* glyphs, int32_t count, KJFixed* adjustX,
                   KJFixed* adjustY) {
  // Fewer than two glyphs have no pair. The check for kerning also covers a null instance, so the
  // loop below can use it.
  if (!glyphs || count < 2 || !KJHasKerningTable(instance)) return 0;
  return Exported([&] {
    // Entry i belongs to the pair of glyphs i and i + 1, so 3 glyphs fill 2 entries and the result
    // is 2. If a pair throws, the result is 0, though earlier entries may have been written.
    for (int32_t i = 0; i < count - 1; ++i) {
      const FixedPoint adjustment = instance->Kern(glyphs[i], glyphs[i + 1]);
      if (adjustX) adjustX[i] = adjustment.x;
      if (adjustY) adjustY[i] = adjustment.y;
    }
    return count - 1;
  });
}

// ---- Outlines ----

KJOutlineIter* KJCreateOutlineIter(KJFontDict* font, const KJMatrix* matrix,
                                   const KJFixed* designVector, const KJGlyphEntry* glyphs,
                                   int32_t count, int32_t kind) {
  return Exported([&]() -> KJOutlineIter* {
    // A font without outlines gives null here, whereas KJNewCreateOutlineIter gives an iterator
    // over no glyphs.
    if (LacksOutlines(UsableFont(font))) return nullptr;
    // Only the low byte of the kind asks for hints: 0x100 gives plain outlines, 0x101 hinted ones.
    return new KJOutlineIter(*font, matrix, designVector, ArrayOf(glyphs, count),
                             {.hinted = (kind & 0xFF) != 0});
  });
}

KJStatus KJNewCreateOutlineIter(KJFontDict* font, KJOutlineIter** iterator, const KJMatrix* matrix,
                                const KJFixed* designVector, KJGlyphEntry* glyphs, int32_t* count,
                                uint32_t flags) {
  if (!iterator || !count) return KJStatusRefused;
  *iterator = nullptr;
  return ExportedStatus([&] {
    // The caller's count is changed too, which tells it that no glyph will be drawn. The span made
    // next is then empty, and the iterator is created all the same.
    if (LacksOutlines(UsableFont(font))) *count = 0;
    const std::span entries = ArrayOf(glyphs, *count);
    const FixedMatrix m = matrix ? *matrix : kIdentityMatrix;
    // The vertical flag wins when both are set. Either step works on the caller's own entries,
    // before the iterator is made from them.
    if (flags & KJOutlinesVertical) {
      ShiftToHorizontalOrigins(*font, designVector, m, entries);
    } else if (flags & KJOutlinesBaselineShift) {
      TurnBaselineShifts(*font, designVector, m, entries);
    }
    *iterator = new KJOutlineIter(*font, &m, designVector, entries,
                                  {.hinted = (flags & KJOutlinesHinted) != 0});
    return Status::Ok;
  });
}

int32_t KJNextOutlineSegment(KJOutlineIter* iterator, KJFixed* x1, KJFixed* y1, KJFixed* x2,
                             KJFixed* y2, KJFixed* x3, KJFixed* y3) {
  if (!iterator) return KJSegmentEnd;
  std::array<FixedPoint, 3> points;
  // If this throws, the segment is the zero value of its type.
  const Segment segment = Exported([&] { return iterator->NextSegment(points); });
  KJFixed* const places[3][2] = {{x1, y1}, {x2, y2}, {x3, y3}};
  // Only the places that the segment uses are written: one with a single point sets x1 and y1 and
  // leaves the other four as they were.
  for (size_t i = 0; i < PointCount(segment); ++i) {
    Put(places[i][0], points[i].x);
    Put(places[i][1], points[i].y);
  }
  return static_cast<int32_t>(segment);
}

// Deleting null does nothing, so a handle that isn't live is ignored.
void KJDeleteOutlineIter(KJOutlineIter* iterator) { delete Live(iterator); }
