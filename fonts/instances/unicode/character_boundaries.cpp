// UTF-16 is cut by giving each unit a class and deciding, from the classes of two neighbours,
// whether a boundary lies between them. The two analyses differ only in the classes.
#include "character_boundaries.h"

#include "character_properties.h"
#include "code_pages.h"
#include "transcoder.h"

namespace kerjet {
namespace {

// The group classes mark a private-use unit that binds the units after it. Other always starts a
// new cluster.
enum class UnitClass {
  LowSurrogate,
  HighSurrogate,
  CR,
  LF,
  Control,
  Extend,
  LeadingJamo,
  VowelJamo,
  TrailingJamo,
  Other,
  GroupOf2,
  GroupOf3,
  GroupOf4,
};
using enum UnitClass;

constexpr bool IsSurrogate(UnitClass c) { return c == LowSurrogate || c == HighSurrogate; }
constexpr bool IsControl(UnitClass c) { return c == CR || c == LF || c == Control; }
constexpr bool IsJamo(UnitClass c) {
  return c == LeadingJamo || c == VowelJamo || c == TrailingJamo;
}
// Zero for every class that opens no group, so the result also serves as a test.
constexpr size_t GroupSize(UnitClass c) {
  return c == GroupOf2 ? 2 : c == GroupOf3 ? 3 : c == GroupOf4 ? 4 : 0;
}

// Finds cluster ends by looking at neighbouring units, working in unit indices while its callers
// count bytes. It keeps a reference to the property table, which must outlive it.
class ClusterScanner {
 public:
  ClusterScanner(const UnicodePropertyTable& table, CodeBytes text, ByteOrder order,
                 ClusterAnalysis analysis)
      : table_(table), text_(text), order_(order), analysis_(analysis) {}

  // An odd last byte is left out: 7 bytes hold 3 units.
  size_t UnitCount() const { return text_.size() / 2; }

  // The index after the last unit of the cluster that begins at unit `k`.
  size_t ClusterEnd(size_t k) const {
    while (k + 1 < UnitCount()) {
      UnitClass before = ClassAt(k);
      // A group of N takes N + 1 followers.
      while (OpensGroup(k, before)) {
        // A group of 2 at unit 0 moves `k` to 3, its last follower. If the text ends there or
        // earlier, the cluster takes all that is left.
        k += GroupSize(before) + 1;
        if (k + 1 >= UnitCount()) return UnitCount();
        if (analysis_ == ClusterAnalysis::Simple) {
          before = ClassAt(k - 1);
          break;
        }
        // The last follower is classed afresh, so it can open a further group and lengthen the
        // same cluster.
        before = ClassAt(k);
      }
      if (IsBoundaryAfter(k, before)) return k + 1;
      ++k;
    }
    return UnitCount();
  }

 private:
  // A group needs all its N units in the text: a group of 3 at unit 4 needs at least 8 units. If
  // they are missing or include a surrogate, the opening unit is treated like any ungrouped one.
  bool OpensGroup(size_t k, UnitClass unit) const {
    const size_t size = GroupSize(unit);
    if (size == 0 || k + size >= UnitCount()) return false;
    for (size_t i = 1; i <= size; ++i) {
      if (IsSurrogate(ClassAt(k + i))) return false;
    }
    return true;
  }

  // The order of the tests matters, as each relies on what the earlier ones have ruled out. Past
  // the first two, `b` can only be an extending unit, a Jamo or a low surrogate.
  bool IsBoundaryAfter(size_t k, UnitClass a) const {
    const UnitClass b = ClassAt(k + 1);
    if (b == HighSurrogate || b == Other || GroupSize(b)) return true;
    if (IsControl(a) || IsControl(b)) return !(a == CR && b == LF);
    // Jamo may only move forward from leading to vowel to trailing, or repeat their kind. Leading,
    // vowel, trailing stays whole, but a leading Jamo after a trailing one starts a new cluster.
    if (IsJamo(a)) {
      return !IsJamo(b) || (b == LeadingJamo && a != LeadingJamo) ||
             (b == VowelJamo && a == TrailingJamo);
    }
    if (IsJamo(b) && b != TrailingJamo) return true;
    // Splits both kinds of broken pair: a high surrogate without a low one behind it, and a low
    // one without a high one before it.
    if ((a == HighSurrogate) != (b == LowSurrogate)) return true;
    // What follows a low surrogate joins it only if that surrogate completes a pair. The test for
    // 0 keeps the look back inside the text.
    return a == LowSurrogate && (k == 0 || ClassAt(k - 1) != HighSurrogate);
  }

  UnitClass ClassAt(size_t k) const {
    const char16_t unit = UnitAt(text_, 2 * k, order_);
    // The simple analysis settles units that can't join here, without a table lookup.
    if (analysis_ == ClusterAnalysis::Simple && !MayJoinCluster(unit)) return Other;
    switch (table_.GetCharacterCategory(unit)) {
      case CharacterCategory::OtherLetter:
        // These are the ranges of the modern conjoining Jamo. Other letters of this category,
        // older Jamo included, start their own cluster.
        if (unit >= 0x1100 && unit <= 0x1112) return LeadingJamo;
        if (unit >= 0x1161 && unit <= 0x1175) return VowelJamo;
        return unit >= 0x11A8 && unit <= 0x11C2 ? TrailingJamo : Other;
      case CharacterCategory::Mark:
        return Extend;
      case CharacterCategory::Control:
        return unit == '\r' ? CR : unit == '\n' ? LF : Control;
      case CharacterCategory::Format:
      case CharacterCategory::Space:
      case CharacterCategory::LineOrParagraphSeparator:
        return Control;
      case CharacterCategory::Surrogate:
        return unit < 0xDC00 ? HighSurrogate : LowSurrogate;
      case CharacterCategory::PrivateUse: {
        // Indexed by the number of the hint, so the order must match the enumerators of
        // CorporateHint.
        static constexpr UnitClass kByHint[] = {Other, Extend, GroupOf2, GroupOf3, GroupOf4};
        return kByHint[static_cast<size_t>(table_.GetCorporateHint(unit))];
      }
      default:
        return Other;
    }
  }

  const UnicodePropertyTable& table_;
  CodeBytes text_;
  ByteOrder order_;
  ClusterAnalysis analysis_;
};

bool IsDoubleByte(int32_t codePage) { return IsCJKScript(CodePageToScript(codePage)); }

}  // namespace

// Picks a step function by code page and leaves the walk to CollectBoundaries. The step takes the
// byte offset of a character and returns the offset behind it. Empty text gives an empty result
// before any table or transcoder is fetched.
Boundaries FindCharacterBoundaries(int32_t codePage, CodeBytes text, ClusterAnalysis analysis,
                                   bool firstOnly, std::span<int32_t> offsets) {
  if (text.empty()) return {};
  // Two-byte encodings are walked over whole units only, so an odd last byte gets no boundary.
  const size_t evenLength = text.size() & ~size_t{1};

  if (IsDoubleByte(codePage)) {
    Transcoder transcoder;
    const Status status = GetTranscoder(codePage, codepage::kUnicode, transcoder);
    if (status != Status::Ok) return {status};
    return CollectBoundaries(text.size(), firstOnly, offsets, [&](size_t offset) {
      return offset + transcoder.CharacterLength(text.subspan(offset));
    });
  }
  if (codePage == codepage::kUnicode || codePage == codepage::kUnicodeLowFirst) {
    const UnicodePropertyTable* table = GetUnicodePropertyTable();
    if (!table) return {Status::Absent};
    const ByteOrder order =
        codePage == codepage::kUnicode ? ByteOrder::HighFirst : ByteOrder::LowFirst;
    const ClusterScanner scanner(*table, text, order, analysis);
    // `firstOnly` is passed on for the simple analysis alone. The scanner counts units, so offsets
    // are halved on the way in and doubled on the way out.
    return CollectBoundaries(evenLength, firstOnly && analysis == ClusterAnalysis::Simple, offsets,
                             [&](size_t offset) { return 2 * scanner.ClusterEnd(offset / 2); });
  }
  // Remaining Unicode code pages advance by two bytes, with no joining of units.
  if (GetCodePageKind(codePage) == CodePageKind::Unicode) {
    return CollectBoundaries(evenLength, firstOnly, offsets,
                             [](size_t offset) { return offset + 2; });
  }
  return CollectBoundaries(text.size(), firstOnly, offsets,
                           [](size_t offset) { return offset + 1; });
}

// Works without a transcoder. Three bytes hold one unit and a stray byte, so the answer is 2. From
// four bytes on, a second unit exists to be examined.
size_t GetFirstClusterLength(CodeBytes text, ByteOrder order) {
  if (text.size() < 3) return text.size();
  if (text.size() == 3) return 2;
  // If neither unit can join, the answer is known without fetching the property table. If the
  // table can't be had, one unit is the fallback.
  if (!MayJoinCluster(UnitAt(text, 0, order)) && !MayJoinCluster(UnitAt(text, 2, order))) return 2;
  const UnicodePropertyTable* table = GetUnicodePropertyTable();
  return table ? 2 * ClusterScanner(*table, text, order, ClusterAnalysis::Simple).ClusterEnd(0) : 2;
}

}  // namespace kerjet
