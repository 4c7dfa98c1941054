#include "font_list.h"

#include <algorithm>

#include "engine_observer.h"
#include "font_list_members.h"

namespace kerjet {
namespace {

constinit FontList fonts;
constinit uint64_t lastSerial = 0;
constinit size_t deletions = 0;
constinit EngineLocal<HashMap<Atom, Vector<KJFontDict*>>> fontsByName;  // each in list order

// Clears every pointer from a font to a doomed one.
template <typename Predicate>
void ForgetFonts(Predicate doomed) {
  const auto isDoomed = [&](const KJFontDict* font) { return font && doomed(*font); };
  for (KJFontDict& user : fonts) {
    if (std::ranges::any_of(user.componentFonts, isDoomed)) {
      user.Detach();
      std::ranges::replace_if(user.componentFonts, isDoomed, nullptr);
      user.UndefKey(key::kj_rearrangedprogram);
      user.Purge();  // all that was computed from the components
    }
    const Ref<DictVal> base = user.GetDictVal(key::fauxbasefont, false);
    if (base && std::ranges::any_of(base->As<const KJFontDict*>(), isDoomed)) {
      user.UndefKey(key::fauxbasefont);
    }
  }
}

// Deleting one font may delete others, in which case the walk starts again.
template <typename Predicate>
void DeleteFontsIf(Predicate doomed) {
  // Doomed fonts become unusable first, so that a stand-in that loses its base isn't built on
  // another of them.
  for (KJFontDict& font : fonts) {
    if (doomed(font)) font.Set(kFontUnusable);
  }
  ForgetFonts(doomed);
  for (KJFontDict* font = fonts.Head(); font;) {
    KJFontDict* next = FontList::Next(font);
    const size_t before = deletions;
    if (doomed(*font)) {
      font->Set(kFontUnreferenced);
      delete font;
    }
    font = deletions - before > 1 ? fonts.Head() : next;
  }
}

}  // namespace

const FontList& AllFonts() { return fonts; }

std::span<KJFontDict* const> FontsNamed(Atom name) {
  const auto named = fontsByName->find(name);
  if (named == fontsByName->end()) return {};
  return named->second;
}

void EnterFontList(KJFontDict& font) noexcept {
  font.serial = ++lastSerial;
  fonts.PushFront(&font);
}

void LeaveFontList(KJFontDict& font) noexcept {
  fonts.Remove(&font);
  ++deletions;
  if (!font.Has(kFontUnreferenced)) ForgetFonts([&](auto& other) { return &other == &font; });
}

void MoveInNameIndex(KJFontDict& font, Atom newName) {
  if (!newName.empty()) {
    Vector<KJFontDict*>& named = (*fontsByName)[newName];
    named.insert(std::ranges::lower_bound(named, font.serial, std::greater(), &KJFontDict::serial),
                 &font);
  }
  auto* index = fontsByName.IfMade();
  if (!index) return;
  if (const auto old = index->find(font.FontName()); old != index->end()) {
    std::erase(old->second, &font);
    if (old->second.empty()) index->erase(old);
  }
}

bool FontFilter::Accepts(KJFontDict& font) const {
  return (technology == Technology::Any || technology == font.technology()) &&
         (script == KJScriptAny || script == font.script) && font.IsUsable() &&
         (!genuineOnly || font.IsGenuine()) && !(noEmbedded && IsEmbedded(font));
}

int BestFont::Rank(const KJFontDict& font) const {
  return 2 * font.IsGenuine() + (font.context == context_);
}

bool BestFont::CouldImprove(const KJFontDict& font) const {
  return IsVisibleIn(font.context, context_) && (!best_ || Rank(font) > Rank(*best_));
}

void BestFont::Offer(KJFontDict& font) {
  // Accepting may refresh the font, which changes its rank.
  if (CouldImprove(font) && filter_.Accepts(font) && CouldImprove(font)) best_ = &font;
}

KJFontDict* FindFontByName(KJFontContext* context, Atom name, const FontFilter& filter) {
  const auto named = FontsNamed(name);
  BestFont best(context, filter);
  // A copy, since refreshing a font changes the index.
  for (KJFontDict* font : Vector<KJFontDict*>(named.begin(), named.end())) best.Offer(*font);
  return best.Font();
}

KJFontDict* FirstUsableFontOfScript(int32_t script, KJFontContext* context) {
  for (KJFontDict& font : fonts) {
    if (font.script == script && IsVisibleIn(font.context, context) && font.Has(kFontReal) &&
        !font.Has(kFontUnusable) && !font.Has(kFontRefreshDue)) {
      return &font;
    }
  }
  return nullptr;
}

void MarkGoneFonts() {
  if (shadowFonts) shadowFonts->PrepareForGoneFonts();
  for (KJFontDict& font : fonts) {
    if (!font.Has(kFontReal) || font.IsUsable() || !font.IsGenuine()) continue;
    // A host's rearranged font waits for its components: no scan could turn a stand-in back into
    // it.
    if (font.fontRecord.handler == HandlerId::Stream) continue;
    if (!font.engineMade) font.findOrFauxStatus = FontStatus::Gone;
    if (shadowFonts) shadowFonts->FontVanished(font);
  }
}

void UndefKeyInRealFonts(Atom key) {
  for (KJFontDict& font : fonts) {
    if (font.Has(kFontReal)) font.UndefKey(key);
  }
}

void DeleteFontsOfContext(const KJFontContext* context) {
  DeleteFontsIf([context](const KJFontDict& font) { return font.context == context; });
}

void DeleteAllFonts() {
  shadowFonts = nullptr;
  DeleteFontsIf([](const KJFontDict&) { return true; });
}

}  // namespace kerjet
