/*
 * Builds the predefined encodings as one set from a table whose row index is the encoding's
 * number, and hands out pointers into that set. Encodings are recognised in two ways: by address,
 * which tells whether one belongs to the set, and by stamp, which tells whether the contents are
 * still those of a predefined one. Stamps come from a single counter, and announcing a change
 * draws a new one. A caller that wants to hold on to an encoding goes through KeepEncoding, which
 * copies what isn't predefined.
 */
#include "encoding.h"

#include <algorithm>
#include <array>
#include <optional>

#include "engine_observer.h"
#include "glyph_name_vectors.h"

namespace kerjet {
namespace {

// Incremented before each use, so no encoding is given the stamp 0.
constinit uint64_t lastStamp = 0;

struct Recipe {
  int32_t number;
  EncodingKind kind;
  std::optional<NameVector> names = {};
  bool keepsBuiltIn = false;

  // Whether only the glyph names tell the encoding's characters. The other kinds have code pages,
  // too.
  bool IsOfNames() const { return kind == EncodingKind::Custom && names; }
};

// The two platform encodings are the Windows ones, whose rows they repeat.
constexpr Recipe kRecipes[] = {
    {KJEncodingFont, EncodingKind::Custom},
    {KJEncodingMacintosh, EncodingKind::Macintosh, NameVector::MacRoman},
    {KJEncodingWindows, EncodingKind::Windows, NameVector::WinAnsi},
    {KJEncodingPlatform, EncodingKind::Windows, NameVector::WinAnsi},
    {KJEncodingFontBuiltin, EncodingKind::Custom, {}, true},
    {KJEncodingMacintoshBuiltin, EncodingKind::Macintosh, NameVector::MacRoman, true},
    {KJEncodingWindowsBuiltin, EncodingKind::Windows, NameVector::WinAnsi, true},
    {KJEncodingPlatformBuiltin, EncodingKind::Windows, NameVector::WinAnsi, true},
    {KJEncodingUCS2BigEndian, EncodingKind::UCS2BigEndian},
    {KJEncodingUCS2LittleEndian, EncodingKind::UCS2LittleEndian},
    {KJEncodingPDFDoc, EncodingKind::Custom, NameVector::PDFDoc},
    {KJEncodingPDFDocBuiltin, EncodingKind::Custom, NameVector::PDFDoc, true},
    {KJEncodingUTF16BigEndian, EncodingKind::UTF16BigEndian},
    {KJEncodingUTF16LittleEndian, EncodingKind::UTF16LittleEndian},
};
// The exports count the encodings from 0, and each has its row.
static_assert([] {
  for (int32_t i = 0; i < std::ssize(kRecipes); ++i)
    if (kRecipes[i].number != i) return false;
  return std::size(kRecipes) == KJEncodingEnd;
}());

struct PredefinedEncodings {
  PredefinedEncodings() {
    for (size_t i = 0; i < byNumber.size(); ++i) {
      KJEncoding& encoding = byNumber[i];
      encoding.kind = kRecipes[i].kind;
      encoding.keepsBuiltIn = encoding.matchesTrueTypeNames = kRecipes[i].keepsBuiltIn;
      if (kRecipes[i].names) encoding.glyphNames = GlyphNameVector(*kRecipes[i].names)->items;
      // In a TrueType cmap table, platform 3 with encoding 1 is the Windows Unicode subtable.
      if (encoding.kind == EncodingKind::Windows) encoding.cmap = {.platform = 3, .encodingID = 1};
    }
  }

  std::array<KJEncoding, std::size(kRecipes)> byNumber;
};

constinit EngineLocal<PredefinedEncodings> predefined;

}  // namespace

KJEncoding::KJEncoding() : stamp(++lastStamp) {}

// Compares addresses, so a copy of a predefined encoding doesn't count. If the set was not made
// yet, the answer is false without making it.
bool KJEncoding::IsPredefined() const {
  const PredefinedEncodings* all = predefined.IfMade();
  return all && std::ranges::any_of(all->byNumber, [this](auto& one) { return &one == this; });
}

// Compares stamps rather than addresses: a copy that carries the stamp over still matches, until
// BeginChange gives it a new one.
bool KJEncoding::IsOfNames() const {
  for (const Recipe& recipe : kRecipes)
    if (recipe.IsOfNames() && stamp == predefined->byNumber[recipe.number].stamp) return true;
  return false;
}

void KJEncoding::BeginChange() {
  // The observers are told while the old stamp is still in place, so they can find what they hold
  // under it.
  NotifyObservers([this](EngineObserver& observer) { observer.EncodingChanging(*this); });
  stamp = ++lastStamp;
}

// The platform numbers share the objects of the Windows ones (3 becomes 2, and 7 becomes 6), so
// pointers got by either number compare equal. Numbers outside 0 to 13 give null.
KJEncoding* GetPredefinedEncoding(int32_t number) {
  if (number == KJEncodingPlatform) number = KJEncodingWindows;
  if (number == KJEncodingPlatformBuiltin) number = KJEncodingWindowsBuiltin;
  return number >= 0 && number < std::ssize(kRecipes) ? &predefined->byNumber[number] : nullptr;
}

void CreatePredefinedEncodings() { *predefined; }
void FreePredefinedEncodings() { predefined.Reset(); }

std::shared_ptr<const KJEncoding> KeepEncoding(const KJEncoding* encoding) {
  // An empty owner with a plain pointer makes a shared_ptr that frees nothing, as the set owns its
  // encodings. Such a pointer doesn't keep the set alive past FreePredefinedEncodings.
  if (!encoding || encoding->IsPredefined()) return {std::shared_ptr<void>(), encoding};
  return std::allocate_shared<KJEncoding>(Allocator<KJEncoding>(), *encoding);
}

}  // namespace kerjet
