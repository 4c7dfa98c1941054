// A font: a dictionary from key atoms to values, with the record of where it comes from and the
// fields that searches need at once.
//
// A missing value is computed by the key's value maker and marked recomputable: a purge drops such
// values and keeps the font. Every font is on the font list (font_list.h).
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "cache_block.h"
#include "dict_val.h"
#include "encoding.h"
#include "font_context.h"
#include "font_keys.h"
#include "font_record.h"
#include "linked_list.h"
#include "red_black_tree.h"

namespace kerjet {

class FontInstanceCache;
class StringDecoder;

enum FontFlag : uint32_t {
  kFontReal = 0x01,          // made from a font record
  kFontUnreferenced = 0x02,  // no other font points to it, which spares its deletion a search
  kFontUnusable = 0x04,      // its file is gone, or its components are
  kFontRefreshDue = 0x08,    // must be rebuilt as a stand-in before its next use
  kFontUnlisted = 0x10,      // came from the type manager, not from a scan
  kFontStandardEncoding = 0x20,
  kFontSyntheticBold = 0x40,
  kFontSyntheticItalic = 0x80,
  kFontGlyphClassesKnown = 0x400,
  kFontHasGlyphClasses = 0x800,
};

enum class FontStatus : int32_t {
  Genuine = kjFontGenuine,
  Faux = kjFontFaux,
  Substitute = kjFontSubstitute,
  Gone = kjFontGone,
};

using DesignVector = std::array<Fixed, kMaxDesignAxes>;  // 0 beyond the font's axes

struct InstalledInstance {
  DesignVector design;
  Atom name;
};

// One part of a font made by KJComposeFont.
struct CompositePart {
  Atom name;
  FixedMatrix2x3 matrix = kIdentityMatrix2x3;
  std::shared_ptr<const KJEncoding> encoding;  // may be null
};

// The fields of a font that its copies take over.
struct FontFields {
  static constexpr uint16_t kNoClass = 0xFFFF;
  static constexpr Fixed kVerticalOriginUnknown = kFixedMin;
  static constexpr Fixed kNoVerticalOrigin = kFixedMax;

  uint32_t flags = 0;
  FontRecord fontRecord;
  FontRecord initialRecord;  // as first given

  Atom fullName = atom::kEmpty, familyName = atom::kEmpty, styleName = atom::kEmpty;
  Atom fullNameNative, familyNameNative, styleNameNative;
  Vector<Atom> otherFamilyNames, otherFullNames;  // in further languages; not of installed fonts
  int32_t script = KJScriptRoman;
  uint16_t weight = kNoClass, width = kNoClass, italic = kNoClass;

  size_t axisCount = 0;  // at most kMaxDesignAxes
  std::array<Atom, kMaxDesignAxes> axisAtoms = {atom::kEmpty, atom::kEmpty, atom::kEmpty,
                                                atom::kEmpty};
  Vector<InstalledInstance> installedInstances;  // ascending
  std::optional<DesignVector> defaultDesignVector;

  Vector<Atom> componentNames;           // of a rearranged font
  Vector<KJFontDict*> componentFonts;    // as last resolved; null for one that was deleted since
  Vector<CompositePart> compositeParts;  // of a composed font
  Ref<DictVal> rlblBlock;                // the value defined under "OKZRLBL"

  Fixed cachedVerticalOrigin = kVerticalOriginUnknown;

  FontStatus findOrFauxStatus = FontStatus::Genuine;
  bool engineMade = false;
  Ref<RefCounted> fauxHandler;  // a FauxHandler; null for ordinary fonts
  std::optional<KJSearchParam> searchParam;
  Vector<int32_t> policySteps;  // ended by kjPolicyEnd, or empty
};

class KJFontDict final : public KJCacheBlock, public FontFields {
 public:
  // A new font has one lock. Without a record it is not real: a plain dictionary of pointers.
  KJFontDict(KJFontContext* owner, const FontRecord* record);
  // A copy that shares every value of `source`.
  KJFontDict(KJFontContext* owner, KJFontDict& source);
  ~KJFontDict() override;

  // These fill the font anew in place, so that the hosts' handles stay valid. Its context and its
  // place in the font list are kept.
  void ReinitFontFromRecord(FontRecord record);
  void ReinitFontAsCopy(KJFontDict& source);  // keeps the PostScript name too

  // ---- State ----

  Atom FontName() const { return fontName_; }  // the PostScript name
  void SetFontName(Atom name);

  Technology technology() const { return fontRecord.technology; }
  bool Has(FontFlag flag) const { return flags & flag; }
  void Set(FontFlag flag, bool on = true) { flags = on ? flags | flag : flags & ~flag; }
  bool IsGenuine() const {
    return findOrFauxStatus != FontStatus::Faux && findOrFauxStatus != FontStatus::Substitute;
  }
  bool IsBold() const { return weight >= 600 && weight != kNoClass; }
  bool IsItalic() const { return italic != 0 && italic != kNoClass; }

  void RefreshIfDue() {
    if (Has(kFontRefreshDue)) Refresh();
  }
  bool IsUsable() {  // refreshes first
    RefreshIfDue();
    return Has(kFontReal) && !Has(kFontUnusable);
  }

  // Tells the observers to drop the font's instances and decoders.
  void Detach() noexcept;

  // ---- Values ----

  // Null when there is none, also when its maker met damaged data.
  Ref<DictVal> GetDictVal(Atom key, bool compute = true);
  // Null also when the value is of another class.
  template <typename T>
  Ref<T> Get(Atom key) {
    return Ref<T>::Share(dynamic_cast<T*>(GetDictVal(key).get()));
  }
  std::optional<int32_t> GetInt(Atom key);  // also for 16.16 values
  Atom GetAtom(Atom key);
  // False, and nothing is copied, when there is no value or the buffer is too small.
  bool GetVal(Atom key, void* buffer, size_t length);
  bool IsKeyDefined(Atom key) const { return entries_.Find(key); }

  void DefineVal(Atom key, Ref<DictVal> value, bool recomputable);
  // Defines a value from data in the form that KJDefKeyVal takes; a purge leaves it. A name key also
  // sets the font's field.
  bool DefineRawVal(Atom key, const void* raw);
  bool ShareVal(Atom key, KJFontDict& other);  // false when `other` has no value now
  bool UndefKey(Atom key) { return entries_.Remove(key); }
  // Like UndefKey, but clears the font's field of a name key too, from which the value would be
  // computed again.
  void ForgetVal(Atom key);

  bool Purge() override;

  // ---- Stand-ins ----

  template <typename Handler>
  Handler* GetFauxHandler() {  // refreshes first
    RefreshIfDue();
    return static_cast<Handler*>(fauxHandler.get());
  }
  // The font that this one stands on: its shadow font, else its "fauxbasefont"; or null.
  KJFontDict* GetFauxBaseFont();

  // These answer null when the font has none of its own, unless `useDefault`. The results stay
  // valid until the font's next change.
  const KJFontPolicy* GetPolicy(bool useDefault);
  const KJSearchParam* GetSearchParam(bool useDefault) const;
  void SetPolicy(const KJFontPolicy* policy);
  void SetSearchParam(const KJSearchParam* param);

  // ---- Multiple masters and components ----

  // The numbers in an instance's name, such as "400_600_": nothing unless there is one an axis.
  std::optional<DesignVector> ParseDesignVector(std::string_view text) const;
  void AddInstalledInstance(const DesignVector& design, std::string_view name);
  void SetDefaultDesignVector(const DesignVector& design);

  void SetComponentNames(Vector<Atom> names);
  void SetComposite(Atom name, Vector<CompositePart> parts);

  KJFontContext* const context;
  bool fromScan = false;  // a scan made it, so a refresh that doesn't find it again takes it away

  // One-entry caches of the rooms above.
  CacheSlot<StringDecoder> cachedDecoder;
  CacheSlot<FontInstanceCache> instanceSlot, defaultInstanceSlot;

  ListLinks<KJFontDict> listLinks;  // the font list's
  uint64_t serial = 0;              // greater for a younger font

 private:
  struct Entry {
    Ref<DictVal> value;
    bool recomputable = false;
  };
  using EntryTree = RedBlackTree<Atom, Entry>;

  void Refresh();
  void ReleaseFontContents() noexcept;
  void FillFromRecord(const FontRecord& record);
  void FillAsCopy(KJFontDict& source);

  Atom fontName_ = atom::kEmpty;
  EntryTree entries_;
  KJFontPolicy policy_ = nullptr;  // what GetPolicy's answer points to
};

// An unlocked copy of `base` with a faux handler, and `base` as its "fauxbasefont".
KJFontDict* NewFauxFont(KJFontContext* owner, KJFontDict& base, Ref<RefCounted> handler);

// Whether the exports that read and define keys accept the font: a usable one, or one that is not
// real.
inline bool IsFontUsable(KJFontDict* font) {
  return font && (font->IsUsable() || !font->Has(kFontReal));
}

// Computes a key's value for a real font, which is locked meanwhile. It answers the value or null,
// and may define further keys itself.
using ValueMaker = Ref<DictVal> (*)(KJFontDict& font);
void SetValueMaker(Atom key, ValueMaker maker);  // replaces an earlier one; lasts as the engine

// For makers: the value that another font of the same file and name holds now, or null.
Ref<DictVal> ValueOfSameFontFile(const KJFontDict& font, Atom key);

// Sets the makers of the keys that only repeat a field of the font.
void SetFieldValueMakers();

}  // namespace kerjet
