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

// The first code of a text, with its length and the value that it stands for.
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
  // Whether the one-byte code stands for its ASCII character. In CMaps that have longer codes too
  // it does, unless a CMap of the "usecmap" chain remaps the code without remapping the space: then
  // its CID tells the character.
  bool KeepsASCII(uint8_t code);
  bool IsAvailable() const { return available_; }  // false when its "usecmap" chain is broken
  bool IsHidden() const { return hidden_; }        // withdrawn by a refresh of the font set
  bool CameWithDocument() const { return cameWithDocument_; }  // in a context of its own
  // Makes a hidden CMap usable again: a scan has found its name in this file.
  void Reveal(const FontRecord& record);

  // Null when the CMap is hidden or its file can't be read. Lock the object to keep the trees
  // across an allocation. This function and those below may load the file, and so throw
  // std::bad_alloc.
  const CMapTrees* Trees() { return trees_ && !hidden_ ? trees_.get() : Load(); }
  bool IsVertical();

  // The functions below search the "usecmap" chain, too. A CMap's code space adds to that of the
  // one that it uses.
  bool HasLongerCodes();  // than a byte
  bool InCodeSpace(uint16_t code);
  std::optional<RangeValue> MapOneByte(uint8_t code);
  std::optional<RangeValue> MapTwoByte(uint16_t code);
  LongCode LongCodeOf(uint32_t cid);  // a code of more than two bytes; length 0 when there is none
  // Maps the first code of a text. The code space of `codeSpace`, or else of this CMap, tells its
  // length.
  MappedCode MapCode(CodeBytes text, CMapObj* codeSpace = nullptr);
  // The CID that shows a code without a value of its own; 0 when no notdef range has it.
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

  KJFontContext* context_;  // null when the context was deleted before the CMap
  std::optional<FontRecord> fileRecord_;
  const bool cameWithDocument_;
  CMapNames names_;
  CMapObj* useCMap_ = nullptr;
  std::unique_ptr<CMapTrees> trees_;
  bool damaged_ = false;  // so that a bad file isn't parsed again for every code; a purge resets it
  bool available_ = true;
  bool hidden_ = false;
};

// Registers a CMap, unlocked. Without a record it maps nothing. Call ResolveUseCMaps afterwards.
CMapObj* NewCMapObj(KJFontContext* context, const FontRecord* record, const CMapNames& names);
// Registers what a scan of the context has found. Each context gets its own object for a CMap, so
// that it keeps the CMap when other contexts are deleted. The oldest object serves all contexts
// until it is hidden.
void AddScannedCMap(KJFontContext* context, const FontRecord& record, const CMapNames& names);

// The first "-" of a font's name, from `from` on, that may stand before the name of a CMap. The
// names of CMaps have at most 127 characters; those of fonts come from documents and can have any
// length.
inline size_t FindCMapDash(std::string_view name, size_t from = 0) {
  constexpr size_t kReach = 128;
  return name.find('-', std::max(from, name.size() - std::min(name.size(), kReach)));
}

// The newest CMap of that name, or null. Documents may embed CMaps under names that installed CMaps
// have, too. The fonts of a document, which are in its context, prefer its embedded CMaps; all
// others prefer the installed ones.
CMapObj* FindCMapObj(Atom name, const KJFontContext* context = nullptr,
                     bool includeUnavailable = false, bool includeHidden = false);
inline CMapObj* FindCMapObj(std::string_view name, const KJFontContext* context = nullptr) {
  return FindCMapObj(FindAtom(name), context);
}

// All CMaps, the oldest first. The span is valid until a CMap is made or deleted.
std::span<CMapObj* const> AllCMaps();

// Whether a CMap's CIDs are those of a font with this ordering. Registries are not compared: the
// same collections are published under several.
bool CMapServesOrdering(const CMapObj& cmap, Atom ordering);

// The next three functions apply to the CMaps of `context` and of the system context.
// ResolveUseCMaps makes a CMap unavailable if its "usecmap" chain is broken or cyclic.
void ResolveUseCMaps(KJFontContext* context);
void ResetUseCMaps(KJFontContext* context);  // forgets the links, and makes all available
void HideCMaps(KJFontContext* context);

// Detaches the CMaps of a context that is being deleted. A CMap stays usable, unless another
// context has one of the same name: then it is hidden. True when any was hidden.
bool ForgetContextInCMaps(const KJFontContext* dying);
void DeleteAllCMaps();

}  // namespace kerjet
