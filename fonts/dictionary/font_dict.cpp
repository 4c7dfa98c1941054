/*
 * Manages a font's fields together with a tree of values under keys. GetDictVal looks in the tree
 * first, then runs the maker registered for the key and stores its result as recomputable; Purge
 * drops such values, while those defined by callers stay. A font is in the font list from
 * construction to destruction, and its name changes through SetFontName so that the index of names
 * follows. Several setters undefine the stored values that repeat the field they change, as the
 * old value would otherwise still be returned.
 */
#include "font_dict.h"

#include <algorithm>
#include <charconv>

#include "byte_view.h"
#include "default_search.h"
#include "engine_observer.h"
#include "font_list.h"
#include "font_list_members.h"
#include "rearranged_makers.h"
#include "value_constructors.h"

namespace kerjet {
namespace {

constexpr int32_t kFontWeight = 1;

constinit EngineLocal<HashMap<Atom, ValueMaker>> valueMakers, rearrangedMakers;

// A rearranged font's own maker wins over the general one for the same key. Keys without an own
// maker fall through to the general table.
ValueMaker FindValueMaker(Atom key, Technology technology) {
  if (technology == Technology::Rearranged) {
    if (const auto own = rearrangedMakers->find(key); own != rearrangedMakers->end())
      return own->second;
  }
  const auto general = valueMakers->find(key);
  return general == valueMakers->end() ? nullptr : general->second;
}

template <typename T>
std::optional<T> ScalarOf(const Ref<DictVal>& value) {
  // The length must match exactly, as nothing is converted: a two-byte value isn't widened to an
  // int32_t but gives nullopt.
  if (!value || value->GetDataLength() != sizeof(T)) return std::nullopt;
  T scalar;
  value->CopyData(&scalar);
  return scalar;
}

}  // namespace

// Without a record kFontReal isn't set here. GetDictVal computes nothing for a font without that
// flag, and DefineRawVal stores bare pointers in it.
KJFontDict::KJFontDict(KJFontContext* owner, const FontRecord* record)
    : KJCacheBlock(OnPurge::Keep, kFontWeight), context(owner) {
  if (record) FillFromRecord(*record);
  EnterFontList(*this);
}

// The font is already in the list when the copying starts. If copying throws, the destructor runs,
// since the delegated constructor has finished, and takes the font out again.
KJFontDict::KJFontDict(KJFontContext* owner, KJFontDict& source) : KJFontDict(owner, nullptr) {
  FillAsCopy(source);
  SetFontName(source.fontName_);
}

KJFontDict::~KJFontDict() {
  NotifyObservers([this](EngineObserver& observer) { observer.FontDying(*this); });
  // Leaving comes before the contents go, so the walk that clears other fonts' pointers to this
  // one no longer visits it.
  LeaveFontList(*this);
  ReleaseFontContents();
  SetFontName(atom::kEmpty);
}

// The record is taken by value, so it outlives the reset of the fields even if the caller passes
// the font's own record.
void KJFontDict::ReinitFontFromRecord(FontRecord record) {
  ReleaseFontContents();
  SetFontName(atom::kEmpty);
  FillFromRecord(record);
}

void KJFontDict::ReinitFontAsCopy(KJFontDict& source) {
  if (&source == this) return;
  source.RefreshIfDue();
  ReleaseFontContents();
  FillAsCopy(source);
  // The font keeps its own name, but the copied entries may include the source's name under this
  // key.
  UndefKey(key::fontname);
}

// Detach comes first, while the fields are intact, and the file is released before the reset
// clears the record that identifies it.
void KJFontDict::ReleaseFontContents() noexcept {
  Detach();
  entries_.RemoveAll();
  if (IsGenuine()) ReleaseFontFile(fontRecord);
  static_cast<FontFields&>(*this) = {};
}

void KJFontDict::FillFromRecord(const FontRecord& record) {
  fontRecord = initialRecord = record;
  flags = kFontReal;
}

void KJFontDict::FillAsCopy(KJFontDict& source) {
  source.RefreshIfDue();
  static_cast<FontFields&>(*this) = FontFields(source);
  // LeaveFontList skips clearing other fonts' pointers when this flag is set. A copy that
  // inherited it could leave such pointers behind when deleted.
  Set(kFontUnreferenced, false);
  // The host may purge while it is asked for memory.
  const Locked own(this), other(&source);
  // The values are shared, not duplicated: both fonts refer to the same objects.
  source.entries_.ForEach(
      [this](const EntryTree::Entry& entry) { entries_.Insert(entry.key).value = entry.value; });
}

void KJFontDict::SetFontName(Atom name) {
  if (!name) name = atom::kEmpty;
  // This is more than a shortcut. MoveInNameIndex inserts under the new name and then erases under
  // the old one, so with equal names the font would vanish from the index.
  if (name == fontName_) return;
  MoveInNameIndex(*this, name);
  fontName_ = name;
}

void KJFontDict::Refresh() {
  // Cleared before the work, so code reached from RefreshShadow no longer sees the refresh as due.
  Set(kFontRefreshDue, false);
  if (shadowFonts) shadowFonts->RefreshShadow(*this);
}

void KJFontDict::Detach() noexcept {
  NotifyObservers([this](EngineObserver& observer) { observer.DetachFont(*this); });
  cachedDecoder = {};
  instanceSlot = defaultInstanceSlot = {};
}

// With compute false this is a mere lookup. Otherwise a missing value is made, if the font is real
// and the key has a maker; damaged font data gives null and stores nothing.
Ref<DictVal> KJFontDict::GetDictVal(Atom key, bool compute) {
  const EntryTree::Entry* entry = entries_.Find(key);
  if (!entry && compute && Has(kFontReal)) {
    const ValueMaker maker = FindValueMaker(key, technology());
    if (!maker) return nullptr;
    try {
      const Locked lock(this);
      // The count of failed opens is compared before and after, because a maker may return a
      // fallback when a font file can't be opened.
      const size_t failures = FailedOpens();
      Ref<DictVal> value = maker(*this);
      if (FailedOpens() != failures) return value;  // perhaps a wrong one, which isn't kept
      if (value) DefineVal(key, std::move(value), true);
    } catch (const platform::DamagedData&) {
      return nullptr;
    }
    // Looked up anew, which also finds a value that the maker stored itself while returning null.
    entry = entries_.Find(key);
  }
  if (!entry) return nullptr;
  Touch();
  return entry->value.value;
}

std::optional<int32_t> KJFontDict::GetInt(Atom key) { return ScalarOf<int32_t>(GetDictVal(key)); }

Atom KJFontDict::GetAtom(Atom key) {
  const Ref<StringAtomObj> name = Get<StringAtomObj>(key);
  return name ? name->value : Atom();
}

bool KJFontDict::GetVal(Atom key, void* buffer, size_t length) {
  const Ref<DictVal> value = GetDictVal(key);
  // A shorter value is accepted and a longer one refused, in which case the buffer stays
  // untouched.
  if (!value || value->GetDataLength() > length) return false;
  value->CopyData(buffer);
  return true;
}

void KJFontDict::DefineVal(Atom key, Ref<DictVal> value, bool recomputable) {
  const Locked lock(this);
  entries_.Insert(key).value = {std::move(value), recomputable};
}

// The value is stored as not recomputable, so Purge keeps it. If none can be constructed, the
// earlier value stays.
bool KJFontDict::DefineRawVal(Atom key, const void* raw) {
  const Locked lock(this);
  Ref<DictVal> value = Has(kFontReal) ? ConstructValue(*this, key, raw) : MakeRef<VoidPtrObj>(raw);
  if (!value) return false;
  DefineVal(key, std::move(value), false);
  return true;
}

void KJFontDict::ForgetVal(Atom key) {
  UndefKey(key);
  ForgetName(*this, key);
}

bool KJFontDict::ShareVal(Atom key, KJFontDict& other) {
  const EntryTree::Entry* entry = other.entries_.Find(key);
  if (entry) DefineVal(key, entry->value.value, entry->value.recomputable);
  return entry;
}

bool KJFontDict::Purge() {
  bool dropped = false;
  entries_.ForEach([&](const EntryTree::Entry& entry) {
    // The key is copied, since removing the entry would destroy the one it refers to.
    if (entry.value.recomputable) dropped |= entries_.Remove(Atom(entry.key));
  });
  return dropped;
}

KJFontDict* KJFontDict::GetFauxBaseFont() {
  if (KJFontDict* shadow = shadowFonts ? shadowFonts->FindShadow(*this) : nullptr) return shadow;
  return ScalarOf<KJFontDict*>(GetDictVal(key::fauxbasefont, false)).value_or(nullptr);
}

const KJFontPolicy* KJFontDict::GetPolicy(bool useDefault) {
  if (policySteps.empty()) return useDefault ? &kDefaultPolicy : nullptr;
  // Set again at each call, because the steps may have been copied or moved since and the old
  // pointer would then lead elsewhere.
  policy_ = policySteps.data();
  return &policy_;
}

// Copies the steps up to the end mark, or kMaxPolicySteps of them, and adds an end mark of its
// own: 9, 10, end is stored as three numbers. A null or empty policy removes the current one.
void KJFontDict::SetPolicy(const KJFontPolicy* policy) {
  Vector<int32_t> steps;
  while (policy && *policy && steps.size() < kMaxPolicySteps &&
         (*policy)[steps.size()] != kjPolicyEnd) {
    steps.push_back((*policy)[steps.size()]);
  }
  if (!steps.empty()) steps.push_back(kjPolicyEnd);
  policySteps = std::move(steps);
  policy_ = policySteps.data();
}

const KJSearchParam* KJFontDict::GetSearchParam(bool useDefault) const {
  if (searchParam) return &*searchParam;
  return useDefault ? &kDefaultSearchParam : nullptr;
}

void KJFontDict::SetSearchParam(const KJSearchParam* param) {
  searchParam = param ? std::optional(*param) : std::nullopt;
}

// Picks the numbers out of a name and skips the characters between them. With two axes,
// "-1.5_SB_7_inf" gives -1.5 and 7, while "1_2_3_" gives nullopt as it has three numbers. A font
// without axes gets nullopt for any text.
std::optional<DesignVector> KJFontDict::ParseDesignVector(std::string_view text) const {
  DesignVector design{};
  size_t count = 0;
  for (const char *at = text.data(), *end = at + text.size(); at < end;) {
    double number;
    const auto [after, error] = std::from_chars(at, end, number, std::chars_format::fixed);
    // The parser also takes "inf" and "nan", which are letters here.
    if (error != std::errc() || !std::isfinite(number)) {
      ++at;
      continue;
    }
    if (count == design.size()) break;
    design[count++] = FloatToFixed(number);
    at = after;
  }
  return count && count == axisCount ? std::optional(design) : std::nullopt;
}

void KJFontDict::AddInstalledInstance(const DesignVector& design, std::string_view name) {
  String spaced(name);
  std::ranges::replace(spaced, '_', ' ');
  const InstalledInstance instance = {design, InternString(spaced)};
  // Inserting at the lower bound keeps the list sorted by design vector. An instance with an equal
  // vector goes before the older one.
  installedInstances.insert(
      std::ranges::lower_bound(installedInstances, design, {}, &InstalledInstance::design),
      instance);
  UndefKey(key::installedmminstances);
  UndefKey(key::installedmminstancenames);
}

void KJFontDict::SetDefaultDesignVector(const DesignVector& design) {
  defaultDesignVector = design;
  UndefKey(key::defaultdesignvector);
}

void KJFontDict::SetComponentNames(Vector<Atom> names) {
  componentNames = std::move(names);
  // The fonts belonged to the old names.
  componentFonts.clear();
}

void KJFontDict::SetComposite(Atom name, Vector<CompositePart> parts) {
  Vector<Atom> names;
  // The names are gathered before the parts are moved into the font.
  for (const CompositePart& part : parts) names.push_back(part.name);
  SetFontName(name);
  SetComponentNames(std::move(names));
  compositeParts = std::move(parts);
}

KJFontDict* NewFauxFont(KJFontContext* owner, KJFontDict& base, Ref<RefCounted> handler) {
  // Held by a unique_ptr until the end, so an exception on the way deletes the font, which also
  // takes it out of the font list.
  auto font = std::make_unique<KJFontDict>(owner, base);
  font->fauxHandler = std::move(handler);
  font->fontRecord.logFont.reset();
  // Stored as not recomputable, so that a purge doesn't cut the link to the base.
  font->DefineVal(key::fauxbasefont, MakeRef<VoidPtrObj>(&base), false);
  font->Unlock();
  return font.release();
}

void SetValueMaker(Atom key, ValueMaker maker) { (*valueMakers)[key] = maker; }
void SetRearrangedValueMaker(Atom key, ValueMaker maker) { (*rearrangedMakers)[key] = maker; }

Ref<DictVal> ValueOfSameFontFile(const KJFontDict& font, Atom key) {
  for (KJFontDict* other : FontsNamed(font.FontName())) {
    if (other == &font || !IsSameFontFile(other->fontRecord, font.fontRecord)) continue;
    // Asks for stored values only, so no other font starts computing one.
    if (Ref<DictVal> value = other->GetDictVal(key, false)) return value;
  }
  return nullptr;
}

}  // namespace kerjet
