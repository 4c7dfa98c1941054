// A small font server for tests: every glyph is a square of 2 by 2 units whose top left corner is
// the pen, and moves the pen by 3.
#pragma once

#include <utility>
#include <vector>

#include "olm.h"

// Serves text runs from a SquareFont, which a run's font field points to. The same object holds
// the answers that a test sets beforehand and the record of what the server was asked. Server
// fills the procedure table; glyph maps go out under a lock and outlines through an iterator, and
// the counters rise when either is handed out and fall when it is given back, so both are zero
// after balanced use.
constexpr OLMFixed kOne = 0x10000;
constexpr int kAdvance = 3;

struct SquareFont {
  // The server's answers.
  uint8_t format = OLMGlyphMaps1Bit;
  uint32_t outlineStatus = 0;
  bool isClockwise = true, alwaysNeedsRoom = false;
  // The arguments and calls that the server has seen.
  std::vector<uint32_t> options;
  // Options and design coordinates pile up over all calls, so a repeated request shows up twice.
  std::vector<OLMFixed> design;
  OLMDeviceRect clip{};  // of the latest maps, like the next
  int32_t deviceLeft = -1;
  int locks = 0, iterators = 0, iteratorsMade = 0;
  // Must be set before an outline is appended, since AppendOutline draws through it.
  const _t_OLMPortInterface* draw;

  struct Map {
    OLMGlyphMap head;
    uint8_t rows[16];
  };
  struct Outlines {
    // A reference, so the font must outlive its iterators.
    SquareFont& font;
    OLMMatrix matrix;
    float x, y;
    int left;
  };
  static SquareFont& Of(const OLMTextRun* run) { return *static_cast<SquareFont*>(run->font); }

  static uint8_t GetGlyphMaps(void** lock, const OLMTextRun* run, const OLMMatrix*,
                              const OLMDeviceRect* clip, int32_t* count, OLMPlacedGlyphMap* maps,
                              OLMFixedPoint* origin, uint32_t options, int32_t, int32_t deviceLeft,
                              int32_t, OLMMatrix* remainder) {
    // Static, because the placed maps point to these heads and the caller reads them after the
    // return.
    static const Map kBits = {{1, 2}, {0xC0, 0xC0}}, kNibbles = {{1, 2}, {0xF8, 0xF8}},
                     kBytes = {{2, 2}, {255, 100, 255, 100}},
                     kColors = {{8, 1}, {255, 10, 20, 30, 0, 9, 9, 9}};
    SquareFont& font = Of(run);
    font.options.push_back(options);
    font.clip = *clip;
    font.deviceLeft = deviceLeft;
    font.design.insert(font.design.end(), run->designVector, run->designVector + run->designCount);
    // The flag is masked for the comparisons only; the caller gets the format with it.
    const int format = font.format & ~OLMGlyphMapsReduced;
    // Leaves before the count, pen and lock are touched, so there is nothing to release.
    if (format == OLMGlyphMapsFailed || format == OLMGlyphMapsUseOutlines) return font.format;
    // The count always becomes the number of glyphs, while its old value is tested as the room. A
    // run of 5 with room for 2 sets it to 5 and asks for room; a second call with 5 goes on.
    if (std::exchange(*count, run->dataLength) < run->dataLength || font.alwaysNeedsRoom)
      return OLMGlyphMapsNeedRoom;
    const Map& map = format == OLMGlyphMaps1Bit   ? kBits
                     : format == OLMGlyphMaps4Bit ? kNibbles
                     : format == OLMGlyphMaps8Bit ? kBytes
                                                  : kColors;
    // A pen at 10 puts the glyphs at 10, 13 and 16.
    for (int i = 0; i < *count; ++i)
      maps[i] = {static_cast<int16_t>(origin->x / kOne + kAdvance * i),
                 static_cast<int16_t>(origin->y / kOne), &map.head};
    // Without this option the pen stays where it was, and the caller has to move it.
    if (options & OLMGlyphsAdvance) origin->x += kAdvance * *count * kOne;
    *remainder = {2, 0, 0, 2, 0, 0};
    *lock = &font;
    ++font.locks;
    return font.format;
  }

  static uint32_t NewOutlines(const OLMTextRun* run, OLMFixedPoint* origin, const OLMMatrix* device,
                              uint32_t options, void** iterator) {
    SquareFont& font = Of(run);
    ++font.iterators, ++font.iteratorsMade;
    *iterator = new Outlines{font, device ? *device : OLMMatrix{1, 0, 0, 1, 0, 0},
                             static_cast<float>(origin->x) / kOne,
                             static_cast<float>(origin->y) / kOne, run->dataLength};
    // Moved only after the iterator has copied the starting point, or the outlines would begin at
    // the end of the run.
    if (options & OLMGlyphsAdvance) origin->x += kAdvance * run->dataLength * kOne;
    return font.outlineStatus;
  }

  static uint8_t AppendOutline(ZEVContainer* port, void* iterator, uint8_t whole) {
    // The names refer to the iterator's own fields, so x and left carry over to the next call.
    auto& [font, m, x, y, left] = *static_cast<Outlines*>(iterator);
    // With `whole` zero, each call draws one glyph: a run of three answers 0, 0 and 1.
    do {
      const float a = x * m.a + m.tx, b = (x + 2) * m.a + m.tx;
      // Exchanging the left and right edges turns the direction of the square round.
      font.draw->Rect(port, font.isClockwise ? a : b, y * m.d + m.ty, font.isClockwise ? b : a,
                      (y + 2) * m.d + m.ty);
      x += kAdvance;
    } while (--left > 0 && whole);
    return left == 0;
  }

  static OLMFontServer Server() {
    OLMFontServer server{};
    server.GetGlyphMaps = GetGlyphMaps;
    server.ReleaseGlyphMaps = [](void* lock, const OLMTextRun*) {
      --static_cast<SquareFont*>(lock)->locks;
    };
    server.GetTextBounds = [](const OLMTextRun* run, const OLMMatrix*,
                              OLMDeviceRect* box) -> uint8_t {
      const auto x = static_cast<int16_t>(run->originX / kOne),
                 y = static_cast<int16_t>(run->originY / kOne);
      *box = {x, y, static_cast<int16_t>(x + kAdvance * run->dataLength),
              static_cast<int16_t>(y + 2)};
      return 0;
    };
    server.NewOutlineIter = [](const OLMTextRun* run, OLMFixedPoint* origin,
                               void** iterator) -> uint8_t {
      // The status 0 of the extended procedure becomes 1 here, and any other becomes 0.
      return NewOutlines(run, origin, nullptr, 0, iterator) == 0;
    };
    server.AppendOutline = AppendOutline;
    server.DeleteOutlineIter = [](const OLMTextRun* run, void* iterator) -> uint8_t {
      --Of(run).iterators;
      delete static_cast<Outlines*>(iterator);
      return 1;
    };
    server.marker = OLMFontServerMarker;
    server.NewOutlineIterEx = NewOutlines;
    return server;
  }
};
