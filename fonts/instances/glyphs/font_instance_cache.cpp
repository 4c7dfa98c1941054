// Creation, look-up and deletion of instances. One hash table holds all instances that are attached
// to a font. Each font also remembers its last used instance, with and without a matrix.

#include "font_instance_cache.h"

#include <algorithm>

#include "engine_observer.h"
#include "font_inst.h"
#include "outline_iter.h"
#include "prepared_glyph.h"

namespace kerjet {
namespace {

constexpr int32_t kPurgeWeight = 200;  // much memory, and cheap to make again

// Leaves out isDefault, the faux handler and the synthetic styles. Keys that differ only in those
// share a hash, and comparing the keys has to tell them apart.
struct KeyHash {
  size_t operator()(const InstanceKey& key) const noexcept {
    size_t hash = reinterpret_cast<uintptr_t>(key.font) + static_cast<size_t>(key.mode);
    const auto mix = [&](Fixed value) { hash = hash * 0x9E3779B97F4A7C15 + uint32_t(value); };
    for (Fixed value : {key.matrix.a, key.matrix.b, key.matrix.c, key.matrix.d}) mix(value);
    if (key.design) std::ranges::for_each(*key.design, mix);
    return hash;
  }
};

constinit EngineLocal<HashMap<InstanceKey, FontInstanceCache*, KeyHash>> instances;

template <typename Predicate>
void PurgeInstances(Predicate isDue) noexcept {
  auto* table = instances.IfMade();
  if (!table) return;
  // Detach erases the instance's entry, so the iterator moves on before that. A locked instance is
  // only detached here; ReleaseFontInst deletes it with its last lock.
  for (auto entry = table->begin(); entry != table->end();) {
    FontInstanceCache* instance = entry++->second;
    if (!isDue(*instance)) continue;
    instance->Detach();
    if (instance->LockCount() == 0) delete instance;
  }
}

class InstanceObserver final : public EngineObserver {
  void FontDying(KJFontDict& font) noexcept override {
    KJFontInst::ForgetFont(font);
    KJOutlineIter::ForgetFont(font);
  }
  void DetachFont(KJFontDict& font) noexcept override { PurgeFontInstancesOfFont(font); }
  // True if no scaled instance was locked, so that all of them could be deleted.
  bool FlushGlyphCaches() noexcept override { return PurgeScaledFontInstances() == 0; }
  void ReleaseIdleMemory() noexcept override { sampleBuffer.Reset(); }
};

constinit InstanceObserver observer;

}  // namespace

FontInstanceCache::FontInstanceCache(const InstanceKey& key)
    : KJCacheBlock(OnPurge::Delete, kPurgeWeight),
      key_(key),
      raster_(key.mode, key.matrix.a),
      fauxHandler_(Ref<FauxHandler>::Share(key.fauxHandler)) {
  KJFontDict& font = *key.font;
  if (font.technology() == Technology::Rearranged) {
    rearranged_ = font.Get<RearrangedComponents>(key::kj_rearrangedprogram);
  } else if (font.technology() != Technology::System) {
    program_ = GetFontProgram(font);
  } else if (openSystemFace) {
    systemFace_ = openSystemFace(font);
  }
  // An instance needs one source of glyphs. A system font gets none while openSystemFace is unset,
  // and is refused.
  if (!program_ && !systemFace_ && !rearranged_) throw StatusError(Status::Refused);
  quirks_ = QuirksOf(font);
  // Comes last, so a constructor that throws leaves no entry behind.
  instances->emplace(key_, this);
}

FontInstanceCache::~FontInstanceCache() { Detach(); }

void FontInstanceCache::Detach() noexcept {
  if (IsDetached()) return;
  // The entry is found by the whole key, so it must go before the key loses its font. The slots
  // are cleared too, or GetFontInst could return this instance once more.
  if (auto* table = instances.IfMade()) table->erase(key_);
  for (auto* slot : {&key_.font->instanceSlot, &key_.font->defaultInstanceSlot})
    if (slot->Get() == this) slot->Set(nullptr);
  key_.font = nullptr;
  eastAsianWidths_.Reset();
}

// A font without axes yields no vector whatever the caller passes, so such calls share an
// instance. Otherwise `design` must have axisCount values; the rest stay zero, which lets equal
// designs compare and hash alike.
std::optional<DesignVector> CopyDesignVector(const KJFontDict& font, const Fixed* design) {
  if (!design || !font.axisCount) return std::nullopt;
  DesignVector copy{};
  std::copy_n(design, font.axisCount, copy.begin());
  return copy;
}

// Tries the font's slot for the last used instance, then the table, and makes an instance only if
// both fail. The slot is compared by the whole key, since mode, design, handler or styles may have
// changed since.
Locked<FontInstanceCache> GetFontInst(KJFontDict& font, const FixedMatrix* matrix,
                                      const Fixed* design, RasterMode mode) {
  FauxHandler* fauxHandler = font.GetFauxHandler<FauxHandler>();
  font.Touch();
  const InstanceKey key = {
      .font = &font,
      .matrix = matrix ? *matrix : ScaleMatrix(UnitScale(font.technology())),
      .isDefault = !matrix,
      .design = CopyDesignVector(font, design),
      .mode = mode,
      .fauxHandler = fauxHandler,
      .syntheticStyles = font.flags & (kFontSyntheticBold | kFontSyntheticItalic),
  };

  CacheSlot<FontInstanceCache>& slot = matrix ? font.instanceSlot : font.defaultInstanceSlot;
  if (FontInstanceCache* last = slot.Get(); last && last->Key() == key) return Locked(last);
  const auto found = instances->find(key);
  auto instance = found != instances->end()
                      ? Locked(found->second)
                      : Locked<FontInstanceCache>::Adopt(new FontInstanceCache(key));
  slot.Set(instance.get());
  return instance;
}

// An attached instance stays in the table without locks, ready to be found again. Only a detached
// one is deleted with its last lock, as nothing else leads to it.
void ReleaseFontInst(FontInstanceCache* instance) noexcept {
  if (!instance) return;
  instance->Unlock();
  if (instance->IsDetached() && instance->LockCount() == 0) delete instance;
}

void PurgeFontInstancesOfFont(const KJFontDict& font) noexcept {
  PurgeInstances([&](const FontInstanceCache& instance) { return instance.Key().font == &font; });
}

void PurgeFauxFontInstances(const FauxHandler& handler) noexcept {
  PurgeInstances(
      [&](const FontInstanceCache& instance) { return instance.Key().fauxHandler == &handler; });
}

// Locked instances are detached like the others, so later look-ups make new ones; the result
// counts those that could not be deleted yet.
size_t PurgeScaledFontInstances() noexcept {
  size_t locked = 0;
  PurgeInstances([&](const FontInstanceCache& instance) {
    if (instance.Key().isDefault) return false;
    locked += instance.LockCount() != 0;
    return true;
  });
  return locked;
}

// Through the observer, dying or detached fonts lose their instances and handles.
void InitFontInstanceCaches() { AddObserver(observer); }

}  // namespace kerjet
