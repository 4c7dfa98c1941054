/*
 * Finds what a character code maps to, through CMaps that can each build on another one. All
 * objects stand in one shared list, which constructors and destructors keep up to date and
 * FindCMapObj searches from its newest end. A scan adds or reveals CMaps by their header names;
 * ResolveUseCMaps then links each to its base, and only after that do lookups reach beyond the
 * CMap's own trees. The trees are read from the file by Load and can be dropped by Purge at the
 * price of another reading. ResetUseCMaps must come before a new resolving, since existing links
 * are left alone.
 */
#include "cmap_obj.h"

#include <algorithm>

#include "font_context.h"
#include "font_data.h"
#include "font_keys.h"
#include "font_limits.h"

namespace kerjet {
namespace {

constexpr int kPurgeWeight = 5;

// The order matters: later entries are preferred in a search by name. The pointers are plain ones,
// so an object must leave the list when it dies.
constinit EngineLocal<Vector<CMapObj*>> cmaps;

}  // namespace

CMapObj::CMapObj(KJFontContext* context, const FontRecord* record, const CMapNames& names)
    : KJCacheBlock(OnPurge::Keep, kPurgeWeight),
      context_(context),
      cameWithDocument_(record && record->handler == HandlerId::Stream &&
                        context != systemFontContext),
      names_(names) {
  if (record) fileRecord_ = *record;
  // An empty name becomes the null atom, because the rest of the code tests for a base with a
  // plain "!".
  if (names_.useCMap.empty()) names_.useCMap = Atom();
  cmaps->push_back(this);
}

CMapObj::~CMapObj() {
  // The list may be gone already at shutdown, and asking this way doesn't make a new one.
  if (!cmaps.IfMade()) return;
  std::erase(*cmaps, this);
  for (CMapObj* other : *cmaps) {
    // Others may be built on this CMap; their links are cut so that they don't dangle.
    if (other->useCMap_ == this) other->useCMap_ = nullptr;
  }
}

// The link may lead to another context's CMap, which has been hidden since.
CMapObj* CMapObj::UseCMap() {
  if (useCMap_ && useCMap_->hidden_) useCMap_ = FindCMapObj(names_.useCMap, context_, true);
  return useCMap_;
}

bool CMapObj::IsIdentity() const { return Ordering() == atom::kIdentity; }

bool CMapObj::HasUnicodeCodes() const {
  const std::string_view name = Name().view();
  // The name decides, as in UniJIS-UCS2-H or UniJIS-UTF16-H; a Unicode CMap with another code form
  // answers false.
  return name.starts_with("Uni") &&
         (name.find("-UCS2-") != name.npos || name.find("-UTF16-") != name.npos);
}

bool CMapObj::KeepsASCII(uint8_t code) {
  if (!MapOneByte(' ') || !HasLongerCodes()) return false;
  CMapObj* cmap = this;
  for (int depth = 0; cmap && depth <= kMaxUseCMapDepth; cmap = cmap->UseCMap(), ++depth) {
    const CMapTrees* trees = cmap->Trees();
    // The first CMap in the chain that maps the code must map the space as well. If a CMap
    // redefines only 0x5C and leaves the rest to its base, 0x5C answers false, but "a", found in
    // the base next to the space, answers true.
    if (trees && trees->oneByteMap.Lookup(code)) return trees->oneByteMap.Lookup(' ').has_value();
  }
  return true;
}

void CMapObj::Reveal(const FontRecord& record) {
  fileRecord_ = record;
  hidden_ = false;
  // The trees and the damage mark belong to the former file, so both must go before the new one is
  // read.
  Purge();
}

const CMapTrees* CMapObj::Load() {
  if (hidden_ || damaged_) return nullptr;
  const Locked<CMapObj> lock(this);
  auto trees = std::make_unique<CMapTrees>();
  if (fileRecord_) {
    const Ref<FontData> file = OpenFontData(*fileRecord_);
    // A file that can't be opened isn't marked as damaged, so a later call tries again. One that
    // fails in the reading is marked and left alone until Purge.
    if (!file) return nullptr;
    damaged_ = !LoadCMapFile(platform::ByteView(file->Bytes()), *trees);
    if (damaged_) return nullptr;
  }
  // The trees are published only when complete, so a half-read file never shows.
  trees_ = std::move(trees);
  return trees_.get();
}

bool CMapObj::IsVertical() {
  const CMapTrees* trees = Trees();
  // The direction comes from the CMap's own file; that of its base isn't inherited.
  return trees && trees->vertical;
}

// The first answer along the "usecmap" chain that isn't empty.
template <typename Ask>
auto CMapObj::AskChain(Ask ask) -> decltype(ask(std::declval<const CMapTrees&>())) {
  CMapObj* cmap = this;
  // The nearest CMap answers first, so its entries override those of its base. The depth limit
  // also ends a cycle, and a CMap without trees is passed over.
  for (int depth = 0; cmap && depth <= kMaxUseCMapDepth; cmap = cmap->UseCMap(), ++depth) {
    const CMapTrees* trees = cmap->Trees();
    if (!trees) continue;
    if (auto answer = ask(*trees)) return answer;
  }
  return {};
}

bool CMapObj::HasLongerCodes() {
  return AskChain([](const CMapTrees& trees) {
    return !trees.codeSpace.Empty() || trees.longCodes.HasCodeSpace();
  });
}

bool CMapObj::InCodeSpace(uint16_t code) {
  return AskChain([&](const CMapTrees& trees) { return trees.codeSpace.Lookup(code).has_value(); });
}

std::optional<RangeValue> CMapObj::MapOneByte(uint8_t code) {
  return AskChain([&](const CMapTrees& trees) { return trees.oneByteMap.Lookup(code); });
}

std::optional<RangeValue> CMapObj::MapTwoByte(uint16_t code) {
  return AskChain([&](const CMapTrees& trees) { return trees.twoByteMap.Lookup(code); });
}

LongCode CMapObj::LongCodeOf(uint32_t cid) {
  return AskChain([&](const CMapTrees& trees) { return trees.longCodes.CodeOf(cid); });
}

// Codes outside the code space are skipped whole, or the text after them would be misread.
size_t CMapObj::LengthOutsideCodeSpace(CodeBytes text) {
  if (HasUnicodeCodes()) return 2;  // a surrogate
  const uint8_t lead = text[0];
  // The first byte can start a two-byte code, but the pair lies outside the code space. Only the
  // first byte is given up, so the second can start a code of its own.
  if (AskChain([&](const CMapTrees& trees) { return trees.codeSpace.HasLead(lead); })) return 1;
  const size_t length =
      AskChain([&](const CMapTrees& trees) { return trees.longCodes.LengthOfLead(lead); });
  // An unknown lead gives 0, which is raised to 1 so that the text always advances, and a code cut
  // off by the end of the text doesn't reach past it.
  return std::clamp<size_t>(length, 1, text.size());
}

MappedCode CMapObj::MapCode(CodeBytes text, CMapObj* codeSpace) {
  const Code head = Code::Head(text);
  if (!head) return {};
  Touch();
  // One CMap may cut the text into codes while this one maps them; the lengths then come from the
  // other.
  CMapObj& cutter = codeSpace ? *codeSpace : *this;
  if (!head.IsTwoBytes()) return {MapOneByte(head.First()), 1};
  // A code in the two-byte code space takes two bytes even if it maps to nothing. This is tested
  // before the longer codes.
  if (cutter.InCodeSpace(head.Value())) return {MapTwoByte(head.Value()), 2};
  if (!cutter.HasLongerCodes()) return {MapOneByte(head.First()), 1};

  const size_t length =
      cutter.AskChain([&](const CMapTrees& trees) { return trees.longCodes.LengthOf(text); });
  if (length) {
    const LongCode code = LongCode::Head(text, length);
    const uint32_t cid =
        AskChain([&](const CMapTrees& trees) { return trees.longCodes.CIDOf(code); });
    // CID 0 stands for "no mapping" here, but the whole code is consumed all the same.
    return {cid ? std::optional(RangeValue{cid}) : std::nullopt, static_cast<uint32_t>(length)};
  }
  const size_t skipped = cutter.LengthOutsideCodeSpace(text);
  if (skipped > 1) return {std::nullopt, static_cast<uint32_t>(skipped)};
  return {MapOneByte(head.First()), 1};
}

uint32_t CMapObj::NotdefCIDOf(CodeBytes code) {
  if (code.empty() || code.size() > 2) return 0;
  const uint16_t value = Code::Head(code).Value();
  const auto found = AskChain([&](const CMapTrees& trees) {
    return (code.size() == 1 ? trees.oneByteNotdef : trees.twoByteNotdef).Lookup(value);
  });
  // Glyph names and codes don't count. The answer 0 also covers codes that are empty or longer
  // than two bytes.
  return found && found->IsCID() ? found->number : 0;
}

bool CMapObj::Purge() {
  // Clearing the mark lets a damaged file be tried once more. The result tells whether there were
  // trees to drop.
  damaged_ = false;
  return std::exchange(trees_, nullptr) != nullptr;
}

// A cycle shows by a chain that exceeds the depth limit.
bool CMapObj::HasWholeChain() const {
  const CMapObj* cmap = this;
  for (int depth = 0; cmap && depth <= kMaxUseCMapDepth; ++depth) {
    if (!cmap->names_.useCMap) return true;
    // The chain is followed by names, as the links may not be set yet, and includes unavailable
    // CMaps, whose own state may still be open. A missing base ends the loop with false.
    cmap = FindCMapObj(cmap->names_.useCMap, cmap->context_, /*includeUnavailable=*/true);
  }
  return false;
}

// The constructor has already put the object into the list, from which DeleteAllCMaps will delete
// it; the caller gets a pointer, not ownership.
CMapObj* NewCMapObj(KJFontContext* context, const FontRecord* record, const CMapNames& names) {
  CMapObj* cmap = new CMapObj(context, record, names);
  cmap->Unlock();
  return cmap;
}

void AddScannedCMap(KJFontContext* context, const FontRecord& record, const CMapNames& names) {
  const auto isNamed = [&](const CMapObj* cmap) { return cmap->Name() == names.name; };
  for (CMapObj* cmap : AllCMaps()) {
    if (!isNamed(cmap) || cmap->Context() != context) continue;
    // The same object is reused, so pointers to it stay valid. A visible CMap of this name and
    // context is left as it is.
    if (cmap->IsHidden()) cmap->Reveal(record);
    return;
  }
  CMapObj* added = NewCMapObj(context, &record, names);
  // FindCMapObj prefers the newest, so the added CMap goes before the others of its name.
  const auto first = std::ranges::find_if(*cmaps, isNamed);
  // The new CMap stands last. With A1, X, A2 and the new A3, the rotation gives A3, A1, X, A2, so
  // that a search from the back meets A2 first.
  std::rotate(first, std::ranges::find(*cmaps, added), cmaps->end());
}

CMapObj* FindCMapObj(Atom name, const KJFontContext* context, bool includeUnavailable,
                     bool includeHidden) {
  CMapObj* installed = nullptr;
  CMapObj* ofOthers = nullptr;
  const std::span<CMapObj* const> all = AllCMaps();
  for (auto at = all.rbegin(); at != all.rend(); ++at) {
    CMapObj* const cmap = *at;
    if (cmap->Name() != name || (!includeUnavailable && !cmap->IsAvailable()) ||
        (!includeHidden && cmap->IsHidden())) {
      continue;
    }
    // A document's own CMap wins at once. Otherwise an installed one goes before those of other
    // documents, and in each group the first met, which is the newest, is kept.
    if (cmap->CameWithDocument() && context && cmap->Context() == context) return cmap;
    CMapObj*& found = cmap->CameWithDocument() ? ofOthers : installed;
    if (!found) found = cmap;
  }
  return installed ? installed : ofOthers;
}

std::span<CMapObj* const> AllCMaps() {
  // The span is valid only until the list changes, so no CMap may be added or deleted in a loop
  // over it.
  if (!cmaps.IfMade()) return {};
  return *cmaps;
}

bool CMapServesOrdering(const CMapObj& cmap, Atom ordering) {
  return cmap.IsIdentity() || cmap.Ordering() == ordering;
}

void ResolveUseCMaps(KJFontContext* context) {
  for (CMapObj* cmap : AllCMaps()) {
    if (!IsVisibleIn(cmap->Context(), context)) continue;
    // A CMap without a base has nothing to resolve, and one with a link keeps it.
    if (!cmap->names_.useCMap || cmap->useCMap_) continue;
    cmap->available_ = cmap->HasWholeChain();
    if (cmap->available_) cmap->useCMap_ = FindCMapObj(cmap->names_.useCMap, cmap->context_, true);
  }
}

void ResetUseCMaps(KJFontContext* context) {
  for (CMapObj* cmap : AllCMaps()) {
    if (!IsVisibleIn(cmap->Context(), context)) continue;
    cmap->useCMap_ = nullptr;
    // Until the next resolving, every CMap counts as available, even if its base is missing.
    cmap->available_ = true;
  }
}

void HideCMaps(KJFontContext* context) {
  for (CMapObj* cmap : AllCMaps()) {
    // Hidden CMaps stay in the list, where AddScannedCMap can find and reveal them.
    if (!IsVisibleIn(cmap->Context(), context)) continue;
    // A CMap from a host's stream stays: no scan would find it again.
    if (!cmap->fileRecord_ || cmap->fileRecord_->handler != HandlerId::Stream) cmap->hidden_ = true;
  }
}

bool ForgetContextInCMaps(const KJFontContext* dying) {
  bool anyHidden = false;
  for (CMapObj* cmap : AllCMaps()) {
    if (cmap->context_ != dying) continue;
    // The context is about to go, so the pointer is cleared even in CMaps that stay visible.
    cmap->context_ = nullptr;
    // Hiding takes effect at once for the CMaps that follow: of two with the same name, the first
    // is hidden and the second then finds no visible rival, so one remains.
    const bool isSpare = !cmap->hidden_ && std::ranges::any_of(AllCMaps(), [&](CMapObj* other) {
      return other != cmap && !other->hidden_ && other->Name() == cmap->Name();
    });
    if (isSpare) cmap->hidden_ = anyHidden = true;
  }
  return anyHidden;
}

void DeleteAllCMaps() {
  if (!cmaps.IfMade()) return;
  // The list is emptied before the deletions, so the destructors don't change the vector that this
  // loop runs over.
  for (CMapObj* cmap : std::exchange(*cmaps, {})) delete cmap;
  cmaps.Reset();
}

}  // namespace kerjet
