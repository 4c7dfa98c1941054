#include "shadow_font_table.h"

#include <algorithm>
#include <memory>

#include "code_pages.h"
#include "default_search.h"
#include "engine_file.h"
#include "face_style.h"
#include "font_list.h"
#include "genuine_fonts.h"
#include "population.h"

namespace kerjet {
namespace {

constexpr uint32_t kSyntheticStyles = kFontUnlisted | kFontSyntheticBold | kFontSyntheticItalic;

constinit EngineLocal<ShadowFontTable> table;

struct Observer final : EngineObserver {
  void FontDying(KJFontDict& font) noexcept override {
    if (table.IfMade()) table->FontDestroyed(font);
  }
  void DetachFont(KJFontDict& font) noexcept override {
    if (table.IfMade()) table->known.Forget(font);
  }
  void FontSetChanged(KJFontContext&) override {
    if (table.IfMade()) table->FontSetChanged();
  }
};
constinit Observer observer;

// A name that is no atom is removed.
void SetName(KJFontDict& font, Atom key, Atom& field, Atom name) {
  font.UndefKey(key);
  field = name;
}

// Whether this is a substitute in another style than its name asks for: a font that came may have it.
bool LacksItsStyle(const KJFontDict& standIn, const KJFontDict* shadow) {
  return standIn.findOrFauxStatus == FontStatus::Substitute && shadow &&
         !IsSameStyleClass(StyleOfPSName(standIn.FontName().view()), StyleOf(*shadow));
}

}  // namespace

void ShadowFontTable::Start() {
  AddObserver(observer);
  shadowFonts = &*table;
  table->known.defaults.FillDefaultFonts();
}

void ShadowFontTable::Stop() {
  shadowFonts = nullptr;
  table.Reset();
}

ShadowFontTable* ShadowFontTable::Get() { return table.IfMade(); }

const ShadowFontTable::Links& ShadowFontTable::LinksOf(const KJFontDict& font) const {
  static constinit const Links kNone;
  const auto links = links_.find(&font);
  return links != links_.end() ? links->second : kNone;
}

// Whether the search parameters of a stand-in, if it has any, allow this genuine font.
bool ShadowFontTable::WouldAccept(const KJFontDict& standIn, KJFontDict& genuine) {
  KJSearchParam param = *standIn.GetSearchParam(true);
  if (!standIn.searchParam)
    param.script = LinksOf(standIn).answer ? LinksOf(standIn).answer->script : KJScriptAny;
  return (param.technology == KJTechnologyAny ||
          param.technology == int32_t(genuine.technology())) &&
         (param.script == genuine.script || known.CanShow(standIn.context, genuine, param.script));
}

// Whether this stand-in is for a subset of a font that is there as a whole, but isn't its shadow.
bool ShadowFontTable::HasOtherWholeFont(const KJFontDict& standIn, const KJFontDict* shadow) {
  const std::string_view name = standIn.FontName().view(), plain = WithoutSubsetTag(name);
  return plain != name && std::ranges::any_of(FontsNamed(FindAtom(plain)), [&](KJFontDict* font) {
           return font != shadow && font->IsGenuine() &&
                  IsVisibleIn(font->context, standIn.context) && WouldAccept(standIn, *font);
         });
}

KJFontDict& ShadowFontTable::NewStandIn(KJFontContext* context, std::string_view name,
                                        int32_t script, Ref<SearchRequest> request,
                                        const StandInPlan& plan) {
  auto font = std::make_unique<KJFontDict>(context, *plan.base);
  Link(*font, plan);
  font->UndefKey(key::fontname);
  if (!name.empty()) font->SetFontName(InternString(name));
  font->engineMade = true;
  links_[font.get()].answer = {script, state_, std::move(request)};
  font->Unlock();
  return *font.release();
}

// Whether the stand-in was made without the widths of the missing font. Stand-ins for East Asian
// text are never fitted to widths, so they don't count.
bool ShadowFontTable::LacksWidths(const KJFontDict& standIn) {
  const std::optional<Answer>& answer = LinksOf(standIn).answer;
  return !standIn.fauxHandler && answer && !IsCJKScript(answer->script);
}

KJFontDict* ShadowFontTable::FindStandIn(KJFontContext* context, std::string_view name,
                                         int32_t script, Technology technology,
                                         bool areWidthsKnown) {
  const auto named = FontsNamed(FindAtom(name));
  BestFont best(context, {.technology = technology});
  // A copy, since refreshing a font changes the index.
  for (KJFontDict* font : Vector<KJFontDict*>(named.begin(), named.end())) {
    font->RefreshIfDue();
    // A scanned font whose file is gone can be reached by its handle only.
    if (font->IsGenuine() || font->fromScan) continue;
    if (areWidthsKnown && LacksWidths(*font)) continue;
    const std::optional<Answer>& answer = LinksOf(*font).answer;
    if (answer ? answer->script == script : known.CanShow(context, *font, script))
      best.Offer(*font);
  }
  return best.Font();
}

void ShadowFontTable::NoteText(const KJFontDict& font, int32_t script) noexcept {
  if (script >= 0 && script < KJScriptCount)
    Guarded([&] { links_[&font].textScripts |= 1u << script; });
}

ShadowFontTable::Wish ShadowFontTable::WishOf(const KJFontDict& font) const {
  const Links& links = LinksOf(font);
  if (links.answer && links.answer->request)
    return {links.answer->request, std::nullopt, {links.answer->request->param.script}};
  const std::string_view name = font.FontName().view();
  const FaceStyle told = StyleOfPSName(name);
  FaceStyle own = links.ownStyle.value_or(StyleOf(font));
  if (WidthSide(told.width) != 0) own.width = told.width;  // few condensed fonts tell so themselves
  Vector<int32_t> scripts;
  for (int32_t script = 0; script < KJScriptCount; ++script)
    if (links.textScripts >> script & 1)
      scripts.push_back(script == KJScriptRoman ? KJScriptAny : script);
  if (scripts.empty()) scripts.push_back(KJScriptAny);
  return {MakeRef<SearchRequest>(name, kDefaultSearchParam),
          IsSameStyleClass(told, own) ? std::nullopt : std::optional(own), std::move(scripts),
          links.ownScript};
}

bool ShadowFontTable::IsOutdated(const KJFontDict& standIn) const {
  const std::optional<Answer>& answer = LinksOf(standIn).answer;
  return answer && answer->searched != state_;
}

void ShadowFontTable::Renew(KJFontDict& standIn, Ref<SearchRequest> request, StandInPlan plan) {
  const bool keepsWidths = standIn.fauxHandler && !plan.handler;
  const bool isOther = FindShadow(standIn) != plan.base;
  if (isOther) Reattach(standIn, std::move(plan));
  Answer& answer = links_.at(&standIn).answer.value();
  answer.searched = state_;
  if (isOther && !keepsWidths) answer.request = std::move(request);
}

// Makes a fresh copy of the plan's base a stand-in.
void ShadowFontTable::Link(KJFontDict& font, const StandInPlan& plan) {
  font.findOrFauxStatus = plan.handler ? FontStatus::Faux : FontStatus::Substitute;
  font.flags |= plan.syntheticStyles;
  if (font.technology() != Technology::System) {  // system faces need it
    font.fontRecord.logFont.reset();
    font.UndefKey(key::winlogfont);
  }
  if (plan.handler) plan.handler->AttachTo(font);
  links_[&font].shadow = plan.base;
  links_[plan.base].dependents.push_back(&font);
}

void ShadowFontTable::Unlink(const KJFontDict& font) noexcept {
  const auto links = links_.find(&font);
  if (links == links_.end()) return;
  const auto base = links_.find(std::exchange(links->second.shadow, nullptr));
  if (base != links_.end()) std::erase(base->second.dependents, &font);
}

KJFontDict* ShadowFontTable::FindShadow(const KJFontDict& font) { return LinksOf(font).shadow; }

// Rebuilds a font on another base. Its names, policy and parameters stay. A faux font keeps its metrics,
// unless the plan brings new ones, and the widths that the host added.
void ShadowFontTable::Reattach(KJFontDict& font, StandInPlan plan) {
  const auto* handler = dynamic_cast<FittedHandler*>(font.fauxHandler.get());
  if (handler && !plan.handler) {
    plan.handler = Guarded([&] { return handler->Refit(*plan.base); });
    plan.syntheticStyles = font.flags & kSyntheticStyles;
  } else if (handler) {
    Guarded([&] { plan.handler->TakeAddedWidths(*handler); });
  }
  FontFields old = font;
  const auto restore = [&] {
    SetName(font, key::fullname, font.fullName, old.fullName);
    SetName(font, key::familyname, font.familyName, old.familyName);
    SetName(font, key::stylename, font.styleName, old.styleName);
    SetName(font, key::fullnameNative, font.fullNameNative, old.fullNameNative);
    SetName(font, key::familynameNative, font.familyNameNative, old.familyNameNative);
    SetName(font, key::stylenameNative, font.styleNameNative, old.styleNameNative);
    font.searchParam = old.searchParam;
    font.policySteps = std::move(old.policySteps);
  };

  Unlink(font);
  try {
    font.ReinitFontAsCopy(*plan.base);
    Link(font, plan);
  } catch (...) {
    restore();
    font.fauxHandler = old.fauxHandler;
    font.flags = old.flags;
    font.findOrFauxStatus = FontStatus::Substitute;
    SearchLater(font);
    throw;
  }
  restore();
}

void ShadowFontTable::SearchLater(KJFontDict& font) noexcept {
  Unlink(font);
  font.Detach();
  font.Set(kFontUnusable);
  font.Set(kFontRefreshDue);
}

void ShadowFontTable::SearchLaterForDependents(const KJFontDict& base) noexcept {
  const auto links = links_.find(&base);
  if (links == links_.end()) return;
  for (KJFontDict* font : std::exchange(links->second.dependents, {})) SearchLater(*font);
}

// For a stand-in whose shadow font changed, but still exists: the next use copies it anew.
void ShadowFontTable::CopyLater(KJFontDict& standIn) noexcept {
  standIn.Detach();
  standIn.Set(kFontRefreshDue);
}

// Without a shadow the font stays unusable until the next change of the font set.
void ShadowFontTable::RefreshShadow(KJFontDict& font) {
  font.Set(kFontUnusable);
  if (font.context && font.context->type == KJContextDying) return;
  try {
    KJFontDict* const shadow = FindShadow(font);
    const bool isThere = shadow && IsUsableGenuineFont(*shadow);
    StandInPlan plan = isThere ? StandInPlan{shadow, nullptr} : FindShadowFor(*this, font);
    if (plan.base) Reattach(font, std::move(plan));
  } catch (...) {
    SearchLater(font);
    throw;
  }
}

void ShadowFontTable::SetDefaultFont(int32_t script, KJFontDict* font) {
  if (known.defaults.Get(script) == font) return;
  known.defaults.Set(script, font);
  ++state_;
}

void ShadowFontTable::NoticeFilesThatAreBack() {
  const auto canBeOpened = [](Atom path) { return KJFile().Open(path.c_str()); };
  if (std::ranges::none_of(UnopenedFontFiles(), canBeOpened)) return;
  ++state_;
  known.FontsChanged();
  known.defaults.FillDefaultFonts();
  UnopenedFontFiles().clear();
}

// Replaces the host's default fonts by the usual ones.
void ShadowFontTable::PrepareForGoneFonts() {
  DefaultFonts usual(known);
  usual.FillDefaultFonts();
  for (int32_t script = 0; script < KJScriptCount; ++script)
    SetDefaultFont(script, usual.Get(script));
}

// Stand-ins are outdated only when scanned fonts changed. The CMaps of a document change the font
// set too, but not the result of a search.
void ShadowFontTable::FontSetChanged() {
  known.FontsChanged();
  if (!UnopenedFontFiles().empty()) ++state_;
  UnopenedFontFiles().clear();
  size_t fonts = 0;
  for (const KJFontDict& font : AllFonts()) {
    if (!font.fromScan) continue;
    for (int64_t part :
         {int64_t(font.serial), int64_t(font.findOrFauxStatus), font.initialRecord.fileTime,
          int64_t(font.initialRecord.fileLength), int64_t(font.initialRecord.fileNode)})
      fonts = fonts * 31 + part;
  }
  if (std::exchange(scannedFonts_, fonts) != fonts) {
    ++state_;
    known.names.Clear();
  }
  known.defaults.FillDefaultFonts();
  for (KJFontDict& font : AllFonts()) {
    if (font.IsGenuine()) continue;
    const KJFontDict* shadow = FindShadow(font);
    if (font.Has(kFontUnusable) || HasOtherWholeFont(font, shadow) || LacksItsStyle(font, shadow))
      SearchLater(font);
    else if (shadow && font.fontRecord.metricsPath != shadow->fontRecord.metricsPath)
      CopyLater(font);
  }
}

void ShadowFontTable::FontVanished(KJFontDict& font) {
  if (FindShadow(font)) return;
  SearchLaterForDependents(font);
  Guarded([&] {
    Links& links = links_[&font];
    if (!links.ownStyle) {
      links.ownStyle = StyleOf(font);
      links.ownScript = font.script;
    }
    // Text in its own script may also be in a font that no search handed out for it.
    if (font.script != KJScriptRoman || links.textScripts == 0) NoteText(font, font.script);
  });
  SearchLater(font);
}

void ShadowFontTable::FontDestroyed(KJFontDict& font) noexcept {
  known.defaults.Forget(font);
  if (font.IsGenuine()) known.FontsChanged();
  Unlink(font);
  const auto links = links_.find(&font);
  if (links == links_.end()) return;
  const Vector<KJFontDict*> dependents = std::move(links->second.dependents);
  links_.erase(links);
  font.Set(kFontUnusable);
  std::ranges::for_each(dependents, [&](KJFontDict* other) { SearchLater(*other); });
  // Refresh the dependents at once, since they hold the font's file.
  for (KJFontDict* other : dependents) Guarded([&] { other->RefreshIfDue(); });
}

void ShadowFontTable::AdoptNewFont(KJFontDict& font, const FontRecord& record,
                                   const FontNameRecord& names) {
  // The handle may be an old one: that of a stand-in, or of a shadow font whose file changed.
  Unlink(font);
  if (const auto links = links_.find(&font); links != links_.end()) {
    links->second.ownStyle.reset();
    std::ranges::for_each(links->second.dependents, [](KJFontDict* other) { CopyLater(*other); });
  }

  const auto named = FontsNamed(font.FontName());
  for (KJFontDict* other : Vector<KJFontDict*>(named.begin(), named.end())) {
    if (other->context != font.context || other->IsGenuine() || !WouldAccept(*other, font))
      continue;
    Unlink(*other);
    links_[other].ownStyle.reset();
    ReloadFont(*other, record, names);
    other->fromScan = font.fromScan;
  }
}

}  // namespace kerjet
