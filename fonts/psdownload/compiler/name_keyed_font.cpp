// Converts a Type 1 font: ordinary, multiple-master, synthetic or Packed.

#include <algorithm>

#include "design_space.h"
#include "dict_writer.h"
#include "font_set.h"
#include "glyph_store.h"
#include "packed_glyph_set.h"
#include "special_mm_fonts.h"

namespace kerjet {
namespace {

constexpr int32_t kDefaultBuildCharArrayLength = 32;
// One more than the last code, so glyphs without a code sort after those that have one.
constexpr uint16_t kNoCode = 256;

// Fills one entry of the font set from a parsed font. Glyphs are selected into glyphs_, converted
// into a GlyphStore in that order, and only then sorted and collected. An object serves for a
// single Compile, as the lists that it builds are never cleared.
class NameKeyedCompiler {
 public:
  // A synthetic font is written with its own encoding; font_.encoding is then that of its base, by
  // which FinishGlyphList sorts.
  explicit NameKeyedCompiler(const FontCompilation& job)
      : font_(job.font),
        request_(job.request),
        entry_(job.entry),
        strings_(job.set.strings),
        tables_(job.set.tables),
        messages_(job.messages),
        encoding_(font_.baseName ? font_.syntheticEncoding : font_.encoding) {
    if (font_.keys.Seen(Keyword::WeightVector)) space_.emplace(font_.keys, messages_);
  }

  // The order of the steps matters: the requested encoding decides which glyphs are selected, the
  // design programs need the decrypted subroutines, and the multiple-master entry goes into the
  // Top DICT ahead of those that EmitTopDict writes.
  void Compile() {
    const size_t masters = space_ ? space_->Masters() : 1;
    GlyphStore store(masters, messages_);
    ApplyRequestedEncoding();
    DecryptSubrs();
    font_.packedData ? TakePackedData() : SelectGlyphs();

    DictWriter dicts(font_.keys, strings_, messages_, masters);
    if (space_) PutMultipleMaster(store);
    dicts.EmitTopDict(entry_.topDict);
    if (font_.baseName) {
      entry_.baseName = *font_.baseName;
      dicts.EmitSyntheticDict(entry_.syntheticDict);
    }
    // Packed data brings its own Private DICT, and its glyph list is already complete. For other
    // fonts the Private DICT is emitted before the glyphs are finished, since ChooseWidths appends
    // to it.
    if (!font_.packedData) {
      dicts.EmitPrivateDict(entry_.privateDict);
      dicts.StdVWFromErode(entry_.privateDict);
      FinishType1Glyphs(store);
      FinishGlyphList(store);
    }
    // Both rows depend on the final glyph order in sids_.
    entry_.charset = tables_.CharsetTableFind(sids_, false);
    if (encoding_) entry_.encoding = tables_.EncodingTableFind(SIDsByCode(encoding_), sids_);
  }

 private:
  struct Glyph {
    Type1Glyph source;
    uint16_t sid;
    size_t number;  // in the store
  };

  // An absent encoding stands for StandardEncoding.
  static EncodingNames NamesOf(const std::optional<EncodingNames>& encoding) {
    if (encoding) return *encoding;
    EncodingNames names;
    for (uint32_t code = 0; code < names.size(); ++code)
      names[code] = CffStandardEncodingName(code);
    return names;
  }

  std::array<uint16_t, 256> SIDsByCode(const std::optional<EncodingNames>& encoding) const {
    std::array<uint16_t, 256> sids;
    std::ranges::transform(NamesOf(encoding), sids.begin(), [&](std::string_view name) {
      // Select has added the name of each chosen glyph to the string table, so a name that isn't
      // there belongs to none of them and its code counts as unused.
      return name.empty() ? 0 : strings_.FindString(name).value_or(0);
    });
    return sids;
  }

  void ApplyRequestedEncoding() {
    if (!request_) return;
    EncodingNames names = NamesOf(encoding_);
    for (size_t code = 0; code < names.size(); ++code) {
      if (!request_->encoding[code].empty()) names[code] = request_->encoding[code];
    }
    // If the request changes nothing, a font without an encoding of its own stays without one.
    if (names != NamesOf(encoding_)) encoding_ = names;
  }

  // A subroutine that is too short stays empty, and so fails the glyphs that call it.
  void DecryptSubrs() {
    // Each subroutine is added, whatever its length, so that its index remains the number by which
    // charstrings call it.
    for (platform::ByteView subr : font_.subrs) {
      DecryptCharstring(subr, font_.keys, plain_);
      subrs_.Add(plain_);
    }
  }

  void TakePackedData() {
    PutBytes(entry_.privateDict, font_.packedData->Bytes());
    for (std::string_view name : kPackedGlyphSet) sids_.push_back(strings_.AddString(name));
    // The count includes .notdef, which the list leaves out: 314 + 1 = 315.
    CffEncodeInt(entry_.topDict, kPackedGlyphSet.size() + 1);
    PutOperator(entry_.topDict, CffKey::Packed);
  }

  // The names of the font's glyphs, in its order. The engine shows the first of several glyphs of
  // one name, and reaches the others by number; these are called "g" and that number, as in all
  // other downloads.
  Vector<std::string_view> NameGlyphs() {
    Vector<std::string_view> names;
    Vector<size_t> repeats;
    unselected_.reserve(font_.glyphs.size());
    for (const auto& [name, charstring] : font_.glyphs) {
      // emplace keeps the first charstring of a name. Later ones are only noted here, because a
      // made name can be checked for clashes only when all the font's names are known.
      if (!unselected_.emplace(name, charstring).second) repeats.push_back(names.size());
      names.push_back(name);
    }
    for (size_t glyph : repeats) {
      // With the glyphs A, B, A the third becomes "g2", or "g2_" if the font already has a "g2".
      String name = FormatText("g%d", glyph);
      while (unselected_.contains(name)) name += '_';
      // madeNames_ owns the text, as the list and the map hold only views.
      names[glyph] = *madeNames_.insert(std::move(name)).first;
      unselected_.emplace(names[glyph], font_.glyphs[glyph].charstring);
    }
    return names;
  }

  void SelectGlyphs() {
    const Vector<std::string_view> glyphNames = NameGlyphs();
    if (font_.glyphs.empty()) messages_.ParseFatal("missing .notdef charstring");
    unselected_.emplace(".notdef", platform::ByteView());  // if the font lacks it
    // Being first, .notdef is glyph 0 in the list and in the store, and the later sort leaves it
    // in place.
    Select(".notdef");

    HashSet<std::string_view> wanted;
    if (request_) {
      const EncodingNames names = NamesOf(encoding_);
      // Only the low byte of a code counts, so 0x141 asks for the same glyph as 0x41.
      for (uint16_t code : request_->codes) wanted.insert(names[code & 0xFF]);
    }
    for (std::string_view name : glyphNames) {
      if (!request_ || wanted.contains(name)) Select(name);
    }
  }

  // Moves a glyph to the list at most once: a name that is already taken, or that the font lacks,
  // is ignored. The glyph's number is its index, so the store must get one charstring for each
  // entry, in list order.
  void Select(std::string_view name) {
    const auto found = unselected_.find(name);
    if (found == unselected_.end()) return;
    glyphs_.push_back({{found->first, found->second}, strings_.AddString(name), glyphs_.size()});
    unselected_.erase(found);
  }

  Bytes DesignProgram(Keyword keyword, GlyphStore& store) {
    const size_t subr = font_.keys.KeywordInteger(keyword);
    // A negative number becomes a huge size_t and so fails here too.
    if (subr >= subrs_.Count()) messages_.ParseFatal("subr index out of range");
    return store.ConvertSubr(subr, subrs_);
  }

  void PutMultipleMaster(GlyphStore& store) {
    const SpecialMMFont* special = FindSpecialMMFont(entry_.fontName);
    // A font's own program is used if the font isn't a special one, or if the flag of the special
    // font allows it.
    const bool ownNDV = font_.keys.Seen(Keyword::NDV) && (!special || special->ownNDV);
    const bool ownCDV = font_.keys.Seen(Keyword::CDV) && (!special || special->ownCDV);
    const Bytes ndv = ownNDV ? DesignProgram(Keyword::NDV, store)
                             : space_->BuildNDVProgram(!special || !special->noClamp);
    const Bytes cdv = ownCDV ? DesignProgram(Keyword::CDV, store) : space_->BuildCDVProgram();

    Bytes& dict = entry_.topDict;
    CffEncodeInt(dict, static_cast<int32_t>(space_->Masters()));
    for (double value : space_->ComputeDesignVector()) DictPutReal(dict, value);
    // The built programs need the default length.
    const int32_t length =
        font_.keys.KeywordInteger(Keyword::lenBuildCharArray, kDefaultBuildCharArrayLength);
    // A font that asks for 10 gets 32 if either program is built, and keeps 10 if both are its
    // own.
    CffEncodeInt(dict, ownNDV && ownCDV ? length : std::max(length, kDefaultBuildCharArrayLength));
    for (const Bytes* program : {&ndv, &cdv})
      CffEncodeInt(dict, strings_.AddString(platform::ByteView(*program).Text()));
    PutOperator(dict, CffKey::MultipleMaster);

    namedFont_ = special ? FindNamedMMFont(special->name) : nullptr;
    if (!namedFont_) return;
    // The order of keptSubrs gives these their local numbers, on which the calls in the
    // replacement charstrings rely.
    for (uint16_t subr : namedFont_->keptSubrs)
      entry_.localSubrs.Add(store.ConvertSubr(subr, subrs_));
  }

  // The components of accented glyphs join the list while it is walked.
  void FinishType1Glyphs(GlyphStore& store) {
    // Walked by index, because Select can reallocate glyphs_ and so invalidate iterators and
    // references.
    for (size_t i = 0; i < glyphs_.size(); ++i) {
      if (const NamedMMGlyph* replacement =
              namedFont_ ? namedFont_->FindGlyph(glyphs_[i].sid) : nullptr) {
        store.AddConverted(ReplacementCharstring(*replacement, space_->Masters()));
        continue;
      }
      const CharstringKey key = {.kind = CharstringKey::kNamed, .name = glyphs_[i].source.name};
      DecryptCharstring(glyphs_[i].source.charstring, font_.keys, plain_);
      const auto accents = store.ConvertCharstring(platform::ByteView(plain_), subrs_, key);
      // Without a request all glyphs are in the list already, components included.
      if (!accents || !request_) continue;
      for (int32_t code : *accents) {
        // The code has no glyph in StandardEncoding, so the accented glyph names a component that
        // can't be found.
        if (CffStandardEncodingSID(code) == 0) store.Refuse(key);
        Select(CffStandardEncodingName(code));
      }
    }
    // The choice needs the widths of all glyphs, so it follows the loop, and it must precede
    // Collect, which writes them.
    store.ChooseWidths(0, entry_.privateDict);
  }

  // After .notdef come the glyphs that have codes, in their order, then the others by SID. A
  // synthetic font has its glyphs in the order of its base.
  void FinishGlyphList(GlyphStore& store) {
    Vector<uint16_t> codeBySID(std::ranges::max(glyphs_, {}, &Glyph::sid).sid + 1, kNoCode);
    const std::array<uint16_t, 256> sidByCode =
        SIDsByCode(font_.baseName ? font_.encoding : encoding_);
    // Counting down lets the lowest code win: a glyph at codes 32 and 160 is sorted by 32. SIDs
    // beyond the vector belong to no glyph in the list.
    for (uint16_t code = 256; code-- > 0;) {
      if (sidByCode[code] < codeBySID.size()) codeBySID[sidByCode[code]] = code;
    }
    // The code forms the high part of the key. SID 34 at code 65 gives 4259874, while SID 100
    // without a code gives 16777316 and comes later.
    std::ranges::sort(glyphs_.begin() + 1, glyphs_.end(), {},
                      [&](const Glyph& glyph) { return codeBySID[glyph.sid] << 16 | glyph.sid; });
    for (const Glyph& glyph : glyphs_) {
      // After the sort the position no longer matches the store, so the charstring is found by its
      // number.
      store.Collect(glyph.number, entry_.charStrings);
      if (glyph.sid != 0) sids_.push_back(glyph.sid);
    }
  }

  const ParsedFont& font_;
  const FontSubsetRequest* request_;
  FontSetEntry& entry_;
  CFFStringTable& strings_;
  GlyphTables& tables_;
  CompilerMessages& messages_;

  std::optional<EncodingNames> encoding_;  // the one that the font is written with
  std::optional<DesignSpace> space_;
  const NamedMMFont* namedFont_ = nullptr;
  IndexBuilder subrs_;
  HashSet<String> madeNames_;
  HashMap<std::string_view, platform::ByteView> unselected_;  // charstrings by name
  Vector<Glyph> glyphs_;
  Vector<uint16_t> sids_;  // the charset
  Bytes plain_;
};

}  // namespace

void CompileNameKeyedFont(const FontCompilation& job) { NameKeyedCompiler(job).Compile(); }

}  // namespace kerjet
