// The CMaps that the engine knows: each maps codes of one to four bytes to the CIDs of a character
// collection, maybe on top of another CMap ("usecmap").
//
// An object lives until the engine ends, so others keep plain pointers to it. It reads its file on
// first use, and again after a purge.
#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string_view>

#include "atom.h"
#include "cache_block.h"
#include "cmap_file.h"
#include "code.h"
#include "font_record.h"
#include "kerjet.h"
#include "range_tree.h"

namespace kerjet {

struct CMapNames {
  Atom name;
  Atom registry;
  Atom ordering;
  Atom useCMap;  // no atom when it uses none
};

// What the first code of a text stands for.
struct MappedCode {
  std::optional<RangeValue> value;
  uint32_t length = 1;  // of the code, also when it has no value

  bool HasCID() const { return value && value->IsCID(); }
  uint32_t CID() const { return HasCID() ? value->number : 0; }
};

class CMapObj : public KJCacheBlock {
 public:
  ~CMapObj() override;

  Atom Name() const { return names_.name; }
  Atom Registry() const { return names_.registry; }
  Atom Ordering() const { return names_.ordering; }
  KJFontContext* Context() const { return context_; }
  CMapObj* UseCMap();  // the next along the "usecmap" chain, or null
  const std::optional<FontRecord>& FileRecord() const { return fileRecord_; }

  bool IsIdentity() const;       // its codes are CIDs of any collection
  bool HasUnicodeCodes() const;  // UCS-2 or UTF-16, high byte first
  // Whether the one-byte code is ASCII, as wherever there are longer ones too. Codes that a CMap maps
  // anew, on top of one that has the space, are what their CIDs say.
  bool KeepsASCII(uint8_t code);
  bool IsAvailable() const { return available_; }  // false when its "usecmap" chain is broken
  bool IsHidden() const { return hidden_; }        // withdrawn by a refresh of the font set
  bool CameWithDocument() const { return cameWithDocument_; }  // in a context of its own
  // Makes a hidden CMap usable again: a scan has found its name in this file.
  void Reveal(const FontRecord& record);

  // Null when the CMap is hidden or its file can't be read. Lock the object to keep the trees
  // across an allocation. This and all that follow may load, and so throw std::bad_alloc.
  const CMapTrees* Trees() { return trees_ && !hidden_ ? trees_.get() : Load(); }
  bool IsVertical();

  // These ask the "usecmap" chain too. A CMap's code space adds to that of the one that it uses.
  bool HasLongerCodes();  // than a byte
  bool InCodeSpace(uint16_t code);
  std::optional<RangeValue> MapOneByte(uint8_t code);
  std::optional<RangeValue> MapTwoByte(uint16_t code);
  LongCode LongCodeOf(uint32_t cid);  // one of more than two bytes; of length 0 when there is none
  // Cuts the first code from a text by the code space of `codeSpace`, or else by this CMap's.
  MappedCode MapCode(CodeBytes text, CMapObj* codeSpace = nullptr);
  // The CID that shows a code without a value of its own; 0 when its ranges for those don't have it.
  uint32_t NotdefCIDOf(CodeBytes code);

  bool Purge() override;

 private:
  friend CMapObj* NewCMapObj(KJFontContext*, const FontRecord*, const CMapNames&);
  friend void ResolveUseCMaps(KJFontContext*);
  friend void ResetUseCMaps(KJFontContext*);
  friend void HideCMaps(KJFontContext*);
  friend bool ForgetContextInCMaps(const KJFontContext*);

  CMapObj(KJFontContext* context, const FontRecord* record, const CMapNames& names);
  const CMapTrees* Load();
  bool HasWholeChain() const;
  template <typename Ask>
  auto AskChain(Ask ask) -> decltype(ask(std::declval<const CMapTrees&>()));
  size_t LengthOutsideCodeSpace(CodeBytes text);

  KJFontContext* context_;  // null once that has gone, which the CMap may outlive
  std::optional<FontRecord> fileRecord_;
  const bool cameWithDocument_;
  CMapNames names_;
  CMapObj* useCMap_ = nullptr;
  std::unique_ptr<CMapTrees> trees_;
  bool damaged_ = false;  // spares parsing a bad file for every code; a purge forgets it
  bool available_ = true;
  bool hidden_ = false;
};

// Registers a CMap, unlocked. Without a record it maps nothing. Call ResolveUseCMaps afterwards.
CMapObj* NewCMapObj(KJFontContext* context, const FontRecord* record, const CMapNames& names);
// Registers what a scan of the context has found. Each context has a CMap of its own, so that it
// keeps it when others lose theirs. The one that was there first serves all until it is hidden.
void AddScannedCMap(KJFontContext* context, const FontRecord& record, const CMapNames& names);

// The first "-" of a font's name, from `from` on, that may stand before the name of a CMap. These
// have at most 127 characters; fonts' names come from documents and can be of any length.
inline size_t FindCMapDash(std::string_view name, size_t from = 0) {
  constexpr size_t kReach = 128;
  return name.find('-', std::max(from, name.size() - std::min(name.size(), kReach)));
}

// The newest CMap of that name, or null. Documents bring CMaps of their own, whose names others have
// too: a document's fonts, which are in its context, prefer those; all others prefer what was
// installed.
CMapObj* FindCMapObj(Atom name, const KJFontContext* context = nullptr,
                     bool includeUnavailable = false, bool includeHidden = false);
inline CMapObj* FindCMapObj(std::string_view name, const KJFontContext* context = nullptr) {
  return FindCMapObj(FindAtom(name), context);
}

// All CMaps, the oldest first. Valid until one is made or deleted.
std::span<CMapObj* const> AllCMaps();

// Whether a CMap's CIDs are those of a font with this ordering. Registries are not compared: the
// same collections are published under several.
bool CMapServesOrdering(const CMapObj& cmap, Atom ordering);

// These concern the CMaps of `context` and of the system context.
void ResolveUseCMaps(KJFontContext* context);  // a broken or circular chain makes one unavailable
void ResetUseCMaps(KJFontContext* context);    // forgets the links and what came of them
void HideCMaps(KJFontContext* context);

// A CMap outlives its context, unless another context has the same. True when one was hidden.
bool ForgetContextInCMaps(const KJFontContext* dying);
void DeleteAllCMaps();

}  // namespace kerjet
