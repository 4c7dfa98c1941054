#include "population.h"

#include <algorithm>
#include <memory>
#include <tuple>

#include "cmap_obj.h"
#include "code_pages.h"
#include "components.h"
#include "engine_observer.h"
#include "font_groups.h"
#include "font_list.h"
#include "font_naming.h"
#include "postscript_names.h"

namespace kerjet {
namespace {

bool IsListedScript(int32_t script) {
  return (script >= KJScriptRoman && script <= KJScriptCyrillic) || script == KJScriptThai ||
         script == KJScriptSimplifiedChinese || script == KJScriptEastEuropeanRoman;
}

bool IsListedFont(const ScannedFont& found) {
  return found.record.technology < Technology::CMap && IsListedScript(found.names.script);
}

std::unique_ptr<KJFontDict> NewFont(KJFontContext* owner, const FontRecord& record,
                                    const FontNameRecord& names) {
  auto font = std::make_unique<KJFontDict>(owner, &record);
  font->Unlock();
  SetFontNames(*font, names);
  return font;
}

// Of several files with a font of one name the first counts. Some makers give the upright and the slanted
// face of a family one name, and text that doesn't ask for a slant is upright.
void PutUprightFacesFirst(std::span<ScannedFont> fonts) {
  Map<std::pair<std::string_view, Technology>, ScannedFont*> first;
  Vector<std::pair<ScannedFont*, ScannedFont*>> exchanged;
  for (ScannedFont& font : fonts) {
    if (!IsListedFont(font)) continue;
    const std::pair key(std::string_view(font.names.fontName), font.record.technology);
    ScannedFont*& other = first.try_emplace(key, &font).first->second;
    if (other->names.angleClass <= 0 || font.names.angleClass > 0) continue;
    exchanged.emplace_back(other, &font);
    other = &font;
  }
  for (const auto& [slanted, upright] : exchanged) std::swap(*slanted, *upright);
}

// The scanned fonts that a context had before a refresh.
class KnownFonts {
 public:
  KnownFonts(KJFontContext& owner, const ScanResult& found) {
    // Of two files with the same font the first counts, whichever was there before.
    HashMap<std::string_view, Vector<Technology>> named;
    for (const ScannedFont& font : found.fonts) {
      if (!IsListedFont(font)) continue;
      const Technology technology = font.record.technology;
      Vector<Technology>& before = named[font.names.fontName];
      if (technology != Technology::System && std::ranges::count(before, technology)) continue;
      before.push_back(technology);
      isKept_[StateOf(font.record)] = false;
    }
    for (KJFontDict& font : AllFonts()) {
      if (!font.fromScan || font.context != &owner) continue;
      const bool isWell = font.findOrFauxStatus == FontStatus::Genuine &&
                          !font.Has(kFontUnusable) && !font.Has(kFontRefreshDue);
      const auto file = isKept_.find(StateOf(font.initialRecord));
      if (isWell && file != isKept_.end()) {
        file->second = true;
        continue;
      }
      lost_[font.FontName()].push_back(&font);
      RemoveFromFontGroups(font);
      if (font.findOrFauxStatus == FontStatus::Genuine) {
        font.Set(kFontUnusable);
        font.findOrFauxStatus = FontStatus::Gone;
      }
    }
  }

  bool IsKept(const FontRecord& record) const {
    const auto file = isKept_.find(StateOf(record));
    return file != isKept_.end() && file->second;
  }

  // A font of that name whose file changed or went, preferably of that technology; or null.
  KJFontDict* TakeLost(const ScannedFont& found) {
    const auto named = lost_.find(FindAtom(found.names.fontName));
    if (named == lost_.end() || named->second.empty()) return nullptr;
    Vector<KJFontDict*>& fonts = named->second;
    auto best = std::ranges::find(fonts, found.record.technology, &KJFontDict::technology);
    if (best == fonts.end()) best = fonts.begin();
    KJFontDict* font = *best;
    fonts.erase(best);
    return font;
  }

 private:
  using FileState = std::tuple<Atom, uint32_t, HandlerId, int64_t, uint64_t, uint64_t>;
  static FileState StateOf(const FontRecord& record) {
    return {record.outlinePath, record.offset,     record.handler,
            record.fileTime,    record.fileLength, record.fileNode};
  }

  Map<FileState, bool> isKept_;
  HashMap<Atom, Vector<KJFontDict*>> lost_;
};

void AddFont(KJFontContext& owner, const ScannedFont& found, KnownFonts* known) {
  if (known && known->IsKept(found.record)) return;
  std::unique_ptr<KJFontDict> made = NewFont(&owner, found.record, found.names);
  made->Set(kFontUnreferenced);
  if (!AddToFontGroups(*made)) return;

  KJFontDict* font = known ? known->TakeLost(found) : nullptr;
  if (font) {
    made.reset();
    ReloadFont(*font, found.record, found.names);
    AddToFontGroups(*font);
  } else {
    font = made.release();
    font->Set(kFontUnreferenced, false);
    font->fromScan = true;
  }
  if (shadowFonts) shadowFonts->AdoptNewFont(*font, found.record, found.names);
}

void AddMetricsFile(KJFontContext& owner, const ScannedFont& metrics) {
  const Atom name = FindAtom(metrics.names.fontName);
  KJFontDict* font = FindFontByName(&owner, name, {.technology = Technology::Type1});
  if (metrics.record.technology == Technology::AFM) {
    if (!font) font = FindFontByName(&owner, name);
    if (!font) AddInstanceByName(metrics.names.fontName, &owner);
  } else if (font && int32_t(font->axisCount) != metrics.record.axisCount) {
    font = nullptr;
  }
  if (!font) return;
  // A stand-in that became this font has a handle of its own.
  for (KJFontDict* same : FontsNamed(font->FontName())) {
    if (same->context != font->context || !same->IsGenuine() ||
        same->fontRecord.outlinePath != font->fontRecord.outlinePath)
      continue;
    AttachMetricsFile(same->fontRecord, metrics.record);
    same->UndefKey(key::fullpath);
    same->UndefKey(key::kj_sfntkerntable);
  }
}

// Detaches the metrics files that fonts had before a refresh, since these may have changed or gone.
void ForgetMetricsFiles(const KJFontContext& owner) {
  for (KJFontDict& font : AllFonts()) {
    if (!font.fontRecord.metricsPath) continue;
    font.UndefKey(key::kj_sfntkerntable);
    if (font.context != &owner || !font.fromScan) continue;
    font.fontRecord.metricsPath = font.initialRecord.metricsPath;
    font.fontRecord.hasMetricsFile = font.initialRecord.hasMetricsFile;
    font.UndefKey(key::fullpath);
  }
}

}  // namespace

void PopulateFontContext(KJFontContext& owner, ScanResult found, Population mode) {
  PutUprightFacesFirst(found.fonts);
  std::optional<KnownFonts> known;
  if (mode == Population::Refresh) {
    known.emplace(owner, found);
    ForgetMetricsFiles(owner);
  }
  for (const ScannedFont& file : found.fonts) {
    if (IsListedFont(file)) AddFont(owner, file, known ? &*known : nullptr);
    if (file.record.technology == Technology::CMap) AddCMap(owner, file.record, file.names);
  }
  for (const String& name : found.instanceNames) AddInstanceByName(name, &owner);
  for (const ScannedFont& file : found.fonts) {
    if (IsMetricsFile(file.record.technology)) AddMetricsFile(owner, file);
  }
}

void UpdateFontSet(KJFontContext& context) {
  ResetUseCMaps(&context);
  ResolveUseCMaps(&context);
  ResolveAllComposites(&context);
  UndefKeyInRealFonts(key::availableCMaps);
  NotifyObservers([&](EngineObserver& observer) { observer.FontSetChanged(context); });
  RemoveEmptyFontGroups();
}

void ReloadFont(KJFontDict& font, const FontRecord& record, const FontNameRecord& names) {
  Vector<int32_t> policySteps = std::move(font.policySteps);  // the host's, as the parameters
  const auto searchParam = font.searchParam;
  font.ReinitFontFromRecord(record);
  font.policySteps = std::move(policySteps);
  font.searchParam = searchParam;
  SetFontNames(font, names);
  font.fromScan = true;
}

KJFontDict* AddFontFromRecord(const FontRecord& record, const FontNameRecord& names) {
  std::unique_ptr<KJFontDict> font = NewFont(systemFontContext, record, names);
  if (record.technology == Technology::Rearranged && !ResolveComponents(*font)) return nullptr;
  font->Set(kFontUnlisted);
  if (!AddToFontGroups(*font)) return nullptr;
  if (shadowFonts) shadowFonts->AdoptNewFont(*font, record, names);
  return font.release();
}

void AddCMap(KJFontContext& owner, const FontRecord& record, const FontNameRecord& names) {
  AddScannedCMap(
      &owner, record,
      {InternString(names.fontName), InternString(names.registry), InternString(names.ordering),
       names.useCMap.empty() ? Atom() : InternString(names.useCMap)});
}

}  // namespace kerjet
