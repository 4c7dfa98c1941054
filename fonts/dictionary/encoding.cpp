#include "encoding.h"

#include <algorithm>
#include <array>
#include <optional>

#include "engine_observer.h"
#include "glyph_name_vectors.h"

namespace kerjet {
namespace {

constinit uint64_t lastStamp = 0;

struct Recipe {
  EncodingKind kind;
  std::optional<NameVector> names;
  bool keepsBuiltIn;
};

// By number. The two platform encodings are the Windows ones, whose rows they repeat.
constexpr Recipe kRecipes[] = {
    {EncodingKind::Custom, {}, false},
    {EncodingKind::Macintosh, NameVector::MacRoman, false},
    {EncodingKind::Windows, NameVector::WinAnsi, false},
    {EncodingKind::Windows, NameVector::WinAnsi, false},
    {EncodingKind::Custom, {}, true},
    {EncodingKind::Macintosh, NameVector::MacRoman, true},
    {EncodingKind::Windows, NameVector::WinAnsi, true},
    {EncodingKind::Windows, NameVector::WinAnsi, true},
    {EncodingKind::UCS2BigEndian, {}, false},
    {EncodingKind::UCS2LittleEndian, {}, false},
    {EncodingKind::Custom, NameVector::PDFDoc, false},
    {EncodingKind::Custom, NameVector::PDFDoc, true},
    {EncodingKind::UTF16BigEndian, {}, false},
    {EncodingKind::UTF16LittleEndian, {}, false},
};

struct PredefinedEncodings {
  PredefinedEncodings() {
    for (size_t i = 0; i < byNumber.size(); ++i) {
      KJEncoding& encoding = byNumber[i];
      encoding.kind = kRecipes[i].kind;
      encoding.keepsBuiltIn = encoding.matchesTrueTypeNames = kRecipes[i].keepsBuiltIn;
      if (kRecipes[i].names) encoding.glyphNames = GlyphNameVector(*kRecipes[i].names)->items;
      if (encoding.kind == EncodingKind::Windows) encoding.cmap = {.platform = 3, .encodingID = 1};
    }
  }

  std::array<KJEncoding, std::size(kRecipes)> byNumber;
};

constinit EngineLocal<PredefinedEncodings> predefined;

}  // namespace

KJEncoding::KJEncoding() : stamp(++lastStamp) {}

bool KJEncoding::IsPredefined() const {
  const PredefinedEncodings* all = predefined.IfMade();
  return all && std::ranges::any_of(all->byNumber, [this](auto& one) { return &one == this; });
}

void KJEncoding::BeginChange() {
  NotifyObservers([this](EngineObserver& observer) { observer.EncodingChanging(*this); });
  stamp = ++lastStamp;
}

KJEncoding* GetPredefinedEncoding(int32_t number) {
  if (number == KJEncodingPlatform) number = KJEncodingWindows;
  if (number == KJEncodingPlatformBuiltin) number = KJEncodingWindowsBuiltin;
  return number >= 0 && number < std::ssize(kRecipes) ? &predefined->byNumber[number] : nullptr;
}

void CreatePredefinedEncodings() { *predefined; }
void FreePredefinedEncodings() { predefined.Reset(); }

std::shared_ptr<const KJEncoding> KeepEncoding(const KJEncoding* encoding) {
  if (!encoding || encoding->IsPredefined()) return {std::shared_ptr<void>(), encoding};
  return std::allocate_shared<KJEncoding>(Allocator<KJEncoding>(), *encoding);
}

}  // namespace kerjet
