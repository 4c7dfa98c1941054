// Positioning collects, in font units, each glyph's offset, its change of advance and the glyph to
// which it is attached. One pass then moves the run, so nothing is rounded twice and marks follow
// their bases.
//
//   single 1   format | coverage | value format | value
//   single 2   format | coverage | value format | count | value...
//   pair 1     format | coverage | two value formats | count | set...
//              set: count | {second glyph, two values}...
//   pair 2     format | coverage | two value formats | two class tables | two class counts
//              | {two values}...
//   cursive    format | coverage | count | {entry anchor, exit anchor}...
//   mark       format | marks' coverage | bases' coverage | classes | marks | bases
//              marks: count | {class, anchor}...    bases: count | {an anchor a class}...
//              For ligatures, bases: count | offset...; each is as bases, a row a component.
//   anchor     format | x | y
//   device     first size | last size | format | packed deltas...
#include <algorithm>
#include <bit>
#include <cmath>

#include "blank_glyphs.h"
#include "layout_run.h"
#include "opentype_layout.h"

namespace kerjet {
namespace {

enum PositioningType : uint16_t {
  kSingleAdjustment = 1,
  kPairAdjustment,
  kCursiveAttachment,
  kMarkToBase,
  kMarkToLigature,
  kMarkToMark,
  kContextPositioning,
  kChainingPositioning,
};

struct Offset {
  Offset operator+(Offset other) const { return {x + other.x, y + other.y}; }
  Offset operator-(Offset other) const { return {x - other.x, y - other.y}; }

  double x = 0, y = 0;
};

enum class Attachment : uint8_t { None, Mark, Cursive };

struct Adjustment {
  Offset placement, advance;  // y up
  Attachment attachment = Attachment::None;
  size_t letter = kNoGlyph;  // the nearest earlier glyph that marks stand on
  size_t parent = 0;         // an earlier glyph, from whose position the placement counts
  bool liftsParent = false;  // this glyph keeps its height, and the placement moves the parent's
};

// The correction that a device table has for `size` pixels an em, in pixels.
int DeviceAdjustment(ByteView device, int size) {
  if (device.Empty()) return 0;
  const int format = device.U16(4);
  if (format < 1 || format > 3 || size < device.U16(0) || size > device.U16(2)) return 0;
  const int bits = 1 << format, firstBit = (size - device.U16(0)) * bits;
  const uint16_t word = device.U16(6 + 2 * size_t(firstBit / 16));
  return static_cast<int16_t>(word << firstBit % 16) >> (16 - bits);
}

size_t ValueSize(uint16_t format) { return 2 * size_t(std::popcount(format)); }

// Fonts class the vowel signs of these scripts as marks, but many stand beside their letter and need
// the room that their advance gives them.
bool MarksHaveRoom(const char* script) {
  constexpr std::string_view kScripts =
      "beng bng2 deva dev2 gujr gjr2 guru gur2 khmr knda knd2 mlym mlm2 orya ory2 taml tml2 telu "
      "tel2";
  return script && kScripts.find(std::string_view(script, kTagSize)) != kScripts.npos;
}

Offset AnchorPoint(ByteView anchor) { return {double(anchor.I16(2)), double(anchor.I16(4))}; }

// A rotated matrix may seem this much too small, in pixels an em, since its numbers are rounded.
constexpr double kTurningError = 0.01;

class PositioningRun final : public LayoutRun {
 public:
  PositioningRun(const LayoutTable& table, std::span<const KJGlyphEntry> run,
                 const KJMatrix& matrix, bool marksHaveRoom)
      : LayoutRun(table, run),
        adjustments_(run.size()),
        marksHaveRoom_(marksHaveRoom),
        matrix_(matrix),
        unitsPerEm_(table.Program().UnitsPerEm()),
        size_(static_cast<int>(std::hypot(matrix.c, matrix.d) / kFixedOne + kTurningError)) {
    // Nobody sees a soft hyphen or a joiner, so its neighbours stand side by side.
    for (size_t i = 0; i < run.size(); ++i) glyphs_[i].isSkipped = BlankOf(run[i]) == Blank::Hidden;
    for (size_t i = 1; i < run.size(); ++i) {
      const auto isMark = [&](size_t at) { return glyphs_[at].classFlag == kMarkGlyph; };
      const bool isLater = glyphs_[i - 1].place.follows && i > 1 && !isMark(i - 2);
      const bool isLetter = !isMark(i - 1) && !isLater && !glyphs_[i - 1].isSkipped;
      adjustments_[i].letter = isLetter ? i - 1 : adjustments_[i - 1].letter;
    }
  }

  // Coordinates wrap around, so only the distances between neighbours need to fit 16.16.
  void Move(std::span<KJGlyphEntry> run) const {
    const Vector<double> lifts = Lifts();
    const Vector<double> steps = Steps(run);
    const bool isVertical = GoesDown(run);
    const bool takesRooms = placesMarks_ && !marksHaveRoom_;
    const Vector<Offset> markRooms =
        takesRooms && !isVertical ? MarkRooms(run, steps) : Vector<Offset>(run.size());
    Vector<Offset> moved(run.size());
    Offset given, shift;
    KJFixedPoint previous{};
    for (size_t i = 0; i < run.size(); ++i) {
      given = given + Offset{Distance(previous.x, run[i].x), Distance(previous.y, run[i].y)};
      previous = {run[i].x, run[i].y};
      const Adjustment& adjustment = adjustments_[i];
      Offset advance =
          InRun(isVertical ? Offset{0, adjustment.advance.y} : Offset{adjustment.advance.x, 0});
      if (takesRooms && glyphs_[i].classFlag == kMarkGlyph) advance = Offset{} - markRooms[i];
      // Right to left, a glyph stands at the end of its advance.
      const bool isLeftward = !isVertical && steps[i] < 0;
      if (isLeftward) shift = shift - advance;
      const bool free = adjustment.attachment == Attachment::None;
      moved[i] = (free ? given + shift + InRun({0, lifts[i]}) : moved[adjustment.parent]) +
                 InRun(adjustment.placement);
      if (adjustment.attachment == Attachment::Cursive) {
        shift = shift + Along(isVertical, moved[i] - given - shift);
      }
      if (!isLeftward) shift = shift + advance;
      run[i].x = static_cast<Fixed>(std::llround(moved[i].x));
      run[i].y = static_cast<Fixed>(std::llround(moved[i].y));
    }
  }

 private:
  // The height above the baseline at which each chain of cursively joined glyphs begins, if the
  // chain's last glyph stands on the baseline.
  Vector<double> Lifts() const {
    Vector<double> lifts(adjustments_.size());
    for (size_t i = lifts.size(); i-- > 0;) {
      const Adjustment& adjustment = adjustments_[i];
      if (adjustment.liftsParent) lifts[adjustment.parent] = lifts[i] - adjustment.placement.y;
    }
    return lifts;
  }

  // The direction in which the text goes on after each glyph, along the baseline: negative to the
  // left. Glyphs without an advance take the direction of a neighbour.
  Vector<double> Steps(std::span<const KJGlyphEntry> run) const {
    Vector<double> steps(run.size());
    for (size_t i = run.size(); i-- > 1;) {
      const Offset step = {Distance(run[i - 1].x, run[i].x), Distance(run[i - 1].y, run[i].y)};
      steps[i - 1] = step.x * matrix_.a + step.y * matrix_.b;
      if (steps[i - 1] == 0) steps[i - 1] = steps[i];
    }
    for (size_t i = 1; i < run.size(); ++i) {
      if (steps[i] == 0) steps[i] = steps[i - 1];
    }
    return steps;
  }

  // Marks stand on letters and need no advance, though many fonts give them one. Answers how far
  // each mark's advance has moved the glyphs behind it; nothing where an earlier call has placed
  // the mark.
  Vector<Offset> MarkRooms(std::span<const KJGlyphEntry> run, std::span<const double> steps) const {
    const FontProgram& program = table_.Program();
    const AdvanceTable& advances = program.HorizontalMetrics();
    Vector<Offset> rooms(run.size());
    if (advances.Empty()) return rooms;
    // The distance from a glyph to the next, if it equals the advance of the first or, in leftward
    // text, of the second.
    const auto roomAfter = [&](size_t i) -> std::optional<Offset> {
      const Offset room = {Distance(run[i].x, run[i + 1].x), Distance(run[i].y, run[i + 1].y)};
      const bool isLeftward = steps[i] < 0;
      const double units = advances.Advance(glyphs_[isLeftward ? i + 1 : i].glyph);
      const Offset own = InRun({isLeftward ? -units : units, 0}), rest = room - own;
      constexpr double kRounding = 0.125;  // of an advance, as hints change it
      const bool isOwn = std::hypot(rest.x, rest.y) <= kRounding * std::hypot(own.x, own.y);
      return isOwn ? std::optional(room) : std::nullopt;
    };
    for (size_t i = 0; i < run.size(); ++i) {
      if (glyphs_[i].classFlag != kMarkGlyph) continue;
      const auto before = i > 0 ? roomAfter(i - 1) : Offset{};
      const auto after = i + 1 < run.size() ? roomAfter(i) : Offset{};
      if (before && after) rooms[i] = steps[i] < 0 ? Offset{} - *before : *after;
    }
    return rooms;
  }

  // Whether the text is vertical. Fonts give advances in both directions; only that of the text
  // counts.
  bool GoesDown(std::span<const KJGlyphEntry> run) const {
    double along = 0, down = 0;
    for (size_t i = 1; i < run.size(); ++i) {
      const double x = Distance(run[i - 1].x, run[i].x), y = Distance(run[i - 1].y, run[i].y);
      along += std::abs(x * matrix_.d - y * matrix_.c);
      down += std::abs(y * matrix_.a - x * matrix_.b);
    }
    return down > along;
  }

  static double Distance(Fixed from, Fixed to) { return static_cast<Fixed>(int64_t{to} - from); }

  Offset InRun(Offset units) const {
    const double x = units.x / unitsPerEm_, y = -units.y / unitsPerEm_;
    return {matrix_.a * x + matrix_.c * y, matrix_.b * x + matrix_.d * y};
  }

  // The part of an offset that also moves the following glyphs.
  Offset Along(bool isVertical, Offset offset) const {
    const double a = isVertical ? matrix_.c : matrix_.a, b = isVertical ? matrix_.d : matrix_.b;
    if (a == 0 && b == 0) return {};
    const double share = (offset.x * a + offset.y * b) / (a * a + b * b);
    return {share * a, share * b};
  }

  void BeginLookup(const Lookup& lookup) override {
    if (!lookup.Parts().empty()) NoteMarks(lookup.Parts()[0].subtable);
  }
  void NoteMarks(const Subtable& subtable) {
    if (subtable.type >= kMarkToBase && subtable.type <= kMarkToMark) placesMarks_ = true;
  }

  Applied ApplySubtable(const Subtable& subtable, const Site& site) override {
    if (subtable.type == kContextPositioning || subtable.type == kChainingPositioning) {
      return ApplyContext(subtable, subtable.type == kChainingPositioning, site);
    }
    if (subtable.type < kSingleAdjustment || subtable.type > kMarkToMark) return {};
    NoteMarks(subtable);
    const uint16_t formats = subtable.type <= kPairAdjustment ? 2 : 1;
    if (subtable.Format() < 1 || subtable.Format() > formats) return {};
    const auto covered = CoverageIndex(subtable.Coverage(), glyphs_[site.at].glyph);
    if (!covered) return {};
    switch (subtable.type) {
      case kSingleAdjustment:
        return Single(subtable, *covered, site.at);
      case kPairAdjustment:
        return Pair(subtable, *covered, site);
      case kCursiveAttachment:
        return Cursive(subtable, *covered, site);
      default:
        return Mark(subtable, *covered, site);
    }
  }

  // A record has a word for each bit of its format: x and y placement, x and y advance, then the
  // offsets of their four device tables, which count from `parent`.
  void ApplyGPOSValueRecord(uint16_t format, ByteView record, ByteView parent, size_t at) {
    constexpr int kValues = 4;
    double values[kValues] = {};
    size_t field = 0;
    for (int bit = 0; bit < 2 * kValues; ++bit) {
      if (!(format >> bit & 1)) continue;
      if (bit < kValues) {
        values[bit] = record.I16(field);
      } else if (record.U16(field) && size_ > 0) {
        const int pixels = DeviceAdjustment(parent.From(record.U16(field)), size_);
        values[bit - kValues] += pixels * unitsPerEm_ / size_;
      }
      field += 2;
    }
    Adjustment& adjustment = adjustments_[at];
    adjustment.placement = adjustment.placement + Offset{values[0], values[1]};
    // An advance in y runs down the page.
    adjustment.advance = adjustment.advance + Offset{values[2], -values[3]};
  }

  Applied Single(const Subtable& subtable, uint32_t covered, size_t at) {
    const ByteView data = subtable.data;
    const uint16_t format = data.U16(4);
    const bool shared = subtable.Format() == 1;
    if (!shared && covered >= data.U16(6)) return {};
    ApplyGPOSValueRecord(format, data.From(shared ? 6 : 8 + covered * ValueSize(format)), data, at);
    return at + 1;
  }

  Applied Pair(const Subtable& subtable, uint32_t covered, const Site& site) {
    const size_t next = After(site, 1);
    if (next >= site.end) return {};
    const ByteView data = subtable.data;
    const uint16_t format1 = data.U16(4), format2 = data.U16(6);
    const auto valuesSize = static_cast<uint32_t>(ValueSize(format1) + ValueSize(format2));
    const uint32_t second = glyphs_[next].glyph;
    ByteView parent = data, values;
    if (subtable.Format() == 1) {
      const WordArray sets(data, 8);
      if (covered >= sets.Size()) return {};
      parent = sets.Table(covered);
      const uint32_t size = 2 + valuesSize;
      const auto pair = RecordNotBelow(parent.Array(2, parent.U16(0), size), size, 0, second);
      if (!pair || pair->U16(0) != second) return {};
      values = pair->From(2);
    } else {
      const size_t class1 = ClassOf(Follow(data, 8), glyphs_[site.at].glyph);
      const size_t class2 = ClassOf(Follow(data, 10), second);
      if (class1 >= data.U16(12) || class2 >= data.U16(14)) return {};
      values = data.From(16 + (class1 * data.U16(14) + class2) * valuesSize);
    }
    ApplyGPOSValueRecord(format1, values, parent, site.at);
    ApplyGPOSValueRecord(format2, values.From(ValueSize(format1)), parent, next);
    // A second glyph without a value of its own may begin the next pair.
    return format2 ? next + 1 : next;
  }

  void Attach(size_t at, ByteView anchor, Attachment how, size_t parent, ByteView parentAnchor) {
    adjustments_[at].placement = AnchorPoint(parentAnchor) - AnchorPoint(anchor);
    adjustments_[at].attachment = how;
    adjustments_[at].parent = parent;
    adjustments_[at].liftsParent = false;
  }

  Applied Cursive(const Subtable& subtable, uint32_t covered, const Site& site) {
    const size_t next = After(site, 1);
    if (next >= site.end) return {};
    const auto nextCovered = CoverageIndex(subtable.Coverage(), glyphs_[next].glyph);
    if (!nextCovered || std::max(covered, *nextCovered) >= subtable.data.U16(4)) return {};
    const ByteView exit = Follow(subtable.data, 8 + 4 * size_t{covered});
    const ByteView entry = Follow(subtable.data, 6 + 4 * size_t{*nextCovered});
    if (exit.Empty() || entry.Empty()) return {};
    Attach(next, entry, Attachment::Cursive, site.at, exit);
    adjustments_[next].liftsParent = site.lookup.HangsFromLast();
    return next;
  }

  Applied Mark(const Subtable& subtable, uint32_t covered, const Site& site) {
    const ByteView data = subtable.data;
    const size_t base =
        subtable.type == kMarkToMark ? MarkBelow(site) : adjustments_[site.at].letter;
    if (base == kNoGlyph) return {};
    const auto baseIndex = CoverageIndex(Follow(data, 4), glyphs_[base].glyph);
    if (!baseIndex) return {};

    const ByteView marks = Follow(data, 8);
    ByteView bases = Follow(data, 10);
    if (covered >= marks.U16(0) || *baseIndex >= bases.U16(0)) throw platform::DamagedData();
    const size_t classCount = data.U16(6), markClass = marks.U16(2 + 4 * size_t{covered});
    if (markClass >= classCount) throw platform::DamagedData();
    size_t row = *baseIndex;
    if (subtable.type == kMarkToLigature) {
      bases = WordArray(bases, 0).Table(row);
      const size_t components = bases.U16(0);
      if (components == 0) return {};
      // A mark that came behind the whole ligature stands on its last letter.
      const LigaturePlace &place = glyphs_[site.at].place, &ligature = glyphs_[base].place;
      const bool isWithin = place.IsMark() && place.ligature == ligature.ligature;
      row = (isWithin ? std::min<size_t>(place.component, components) : components) - 1;
    }
    const ByteView baseAnchor = Follow(bases, 2 + 2 * (row * classCount + markClass));
    if (baseAnchor.Empty()) return {};
    Attach(site.at, Follow(marks, 4 + 4 * size_t{covered}), Attachment::Mark, base, baseAnchor);
    return site.at + 1;
  }

  // The mark before the one at the site, or kNoGlyph when that stands on another letter.
  size_t MarkBelow(const Site& site) {
    size_t below = site.at;
    do {
      budget_.Spend();
      if (below-- == 0) return kNoGlyph;
    } while (glyphs_[below].isSkipped ||
             site.lookup.IgnoresMark(glyphs_[below].glyph, glyphs_[below].classFlag));
    const LigaturePlace &place = glyphs_[site.at].place, &other = glyphs_[below].place;
    const bool isSameLetter =
        place.ligature == other.ligature
            ? place.component == other.component
            : (place.ligature && !place.IsMark()) || (other.ligature && !other.IsMark());
    return isSameLetter ? below : kNoGlyph;
  }

  Vector<Adjustment> adjustments_;
  bool placesMarks_ = false;
  const bool marksHaveRoom_;
  KJMatrix matrix_;
  double unitsPerEm_;
  int size_;
};

}  // namespace

Status ApplyGPOSFeature(KJFontDict& font, std::span<KJGlyphEntry> run, const KJMatrix& matrix,
                        const KJOTRequest& request) {
  const Ref<LayoutTable> table = GPOSTable(font);
  const Ref<LookupPlan> plan =
      table ? PlanLookups(*table, font, request, run.size()) : Ref<LookupPlan>();
  if (!plan) return Status::Absent;
  PositioningRun work(*table, run, matrix, MarksHaveRoom(request.script));
  work.ApplyLookups(plan->lookups);
  work.Move(run);
  return Status::Ok;
}

}  // namespace kerjet
