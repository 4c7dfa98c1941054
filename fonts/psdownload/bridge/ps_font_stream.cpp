#include "ps_font_stream.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "character_properties.h"
#include "cmap_choice.h"
#include "engine_status.h"
#include "fdl_support.h"
#include "glyph_names.h"
#include "opentype_layout.h"
#include "presentation_forms.h"
#include "string_decoder.h"
#include "supplementary_characters.h"

namespace kerjet {

uint32_t GlyphCountOf(KJFontDict& font) { return font.GetInt(key::numglyphs).value_or(kCodeCount); }

namespace {

// The character's standard glyph name, or else "uniXXXX", which also serves for a no-break space: readers of documents
// don't know "nobreakspace".
String NameOfCharacter(char16_t character) {
  constexpr char16_t kNoBreakSpace = 0xA0;
  const char* const name = UnicodeToGlyphName(character);
  if (name && character != kNoBreakSpace && GlyphNameToUnicode(name) == character) return name;
  constexpr char kDigits[] = "0123456789ABCDEF";
  String made = "uni";
  for (int shift = 12; shift >= 0; shift -= 4) made += kDigits[character >> shift & 0xF];
  return made;
}

// Whether readers of a printed document can tell the text from the name: "a", "f_i" and "uni0995.alt"
// tell it, "aavowelsignbeng" doesn't.
bool TellsText(std::string_view name) {
  name = name.substr(0, name.find('.'));
  if (name.empty()) return false;
  while (true) {
    const size_t end = std::min(name.find('_'), name.size());
    const std::string_view part = name.substr(0, end);
    const size_t digits = part.starts_with("uni") ? 3 : part.starts_with('u') ? 1 : part.size();
    const bool isNumber = part.size() >= digits + 4 &&
                          part.find_first_not_of("0123456789ABCDEF", digits) == part.npos;
    if (!isNumber && !GlyphNameToUnicode(part)) return false;
    if (end == name.size()) return true;
    name.remove_prefix(end + 1);
  }
}

// The character that each glyph shows, or 0. Without a Unicode subtable the font's decoder tells it, which settles for
// similar characters, too.
Vector<char16_t> CharactersOfGlyphs(KJFontDict& font, const CmapSubtable* unicode,
                                    size_t glyphCount) {
  Vector<char16_t> characters(glyphCount);
  try {
    const auto decoder =
        unicode ? Locked<StringDecoder>()
                : GetStringDecoder(font, GetPredefinedEncoding(KJEncodingUTF16BigEndian));
    for (char16_t character = ' '; character < 0xFFFE; ++character) {
      if (IsHighSurrogate(character) || IsLowSurrogate(character)) continue;
      const uint32_t glyph = unicode ? unicode->GlyphOf(character)
                                     : decoder->Decode(Code::TwoBytes(character).Bytes()).glyph;
      if (glyph == 0 || glyph >= glyphCount) continue;
      char16_t& best = characters[glyph];
      if (!best || GetUnicodePreference(character) > GetUnicodePreference(best)) best = character;
    }
  } catch (const StatusError&) {
  } catch (const platform::DamagedData&) {
  }
  return characters;
}

// Whether texts hardly have the character, but the letters of which it is a form: an initial beh, a small capital or the
// dotless j below an accent.
bool IsFormOfLetters(char16_t character) {
  constexpr char16_t kDotlessJ = 0x237, kFirstSmallCapital = 0x1D00, kLastSmallCapital = 0x1D2B;
  return !LettersOfForm(character).empty() || character == kDotlessJ ||
         (character >= kFirstSmallCapital && character <= kLastSmallCapital);
}

// Whether readers take the name of a glyph for a character that it doesn't show: many fonts call the Greek letter
// "Delta", which tells the sign of an increment. A glyph that shows several, of which `character` is the most natural
// one, may have the name of any, but not that of a soft hyphen if it is the hyphen, nor that of a private-use character.
// A form of a letter may have a name that tells the letter, such as "uni0628.init".
bool TellsAnother(std::string_view name, size_t glyph, char16_t character,
                  const CmapSubtable& unicode) {
  constexpr char16_t kLastOfASCII = '~';
  const size_t suffix = name.find('.');
  const char16_t told = GlyphNameToUnicode(name.substr(0, suffix));
  if (!told || !character || IsPrivateUse(character) || told == character) return false;
  if (suffix != name.npos && IsFormOfLetters(character)) return false;
  return character <= kLastOfASCII || IsPrivateUse(told) || unicode.GlyphOf(told) != glyph;
}

char16_t FirstUnit(std::span<const uint8_t> text) {
  return text.size() < 2 ? u'\0' : UnitAt(text, 0, ByteOrder::HighFirst);
}

// The character that the glyph shows.
CodeRun CharacterOf(KJTranslator& toText, uint32_t glyph) {
  return toText.TranslateGlyph(glyph, KJTranslateEquivalents | kTranslateToLetters);
}

bool IsForPrivateUse(const CodeRun& character) {
  return character && IsPrivateUse(FirstUnit(character.Bytes()));
}

// The text from which a layout feature makes the glyph, such as "ft" for a ligature. Empty when none does. Where the
// glyph has a character for private use, that tells more unless the glyph is another form of one letter, such as a
// small capital: longer texts are the names of icons, and ornaments show no letter.
String TextByFeatures(KJFontDict& font, KJTranslator& toText, uint32_t glyph, bool hasPrivateUse) {
  struct Found {
    String text;
    bool isOrnament = false;
  } found;
  KJOTAccessRequest request{};
  request.flags = KJOTSubstitution;
  request.translator = &toText;
  request.userData = &found;
  request.callback = [](void* data, uint32_t, const uint8_t* codes, size_t length, const char* tag,
                        int32_t) -> KJStatus {
    Found& result = *static_cast<Found*>(data);
    result.text.assign(codes, codes + length);
    result.isOrnament = std::string_view(tag) == "ornm";
    // A small capital can stand for a capital ("c2sc") or a small letter ("smcp"). The search goes on for
    // the small letter, which is the likelier text.
    if (std::string_view(tag) == "c2sc") return KJStatusOk;
    return KJOTStopAccess;
  };
  AccessGlyphs(font, glyph, request);
  const bool isLetter =
      found.text.size() == 2 && !found.isOrnament && !IsPrivateUse(FirstUnit(BytesOf(found.text)));
  return hasPrivateUse && !isLetter ? String() : found.text;
}

// Names glyphs that show no character by the text from which a layout feature makes them: the ligature of f and t
// becomes "f_t.g273" if its id is 273. With `evenNamed`, other forms of letters lose names that stand for private-use
// characters, such as "oneoldstyle".
void NameByFeatures(KJFontDict& font, std::span<String> names, HashSet<String>& taken,
                    bool evenNamed) try {
  const auto isDone = [&](const String& name) {
    return !name.empty() && !(evenNamed && IsPrivateUse(GlyphNameToUnicode(name)));
  };
  if (std::ranges::all_of(names, isDone)) return;
  const auto toText = NewTranslator(font, GetPredefinedEncoding(KJEncodingUTF16BigEndian));
  for (size_t id = 0; id < names.size(); ++id) {
    if (isDone(names[id])) continue;
    const String text = TextByFeatures(font, *toText, id, !names[id].empty());
    String name;
    for (size_t at = 0; at + 1 < text.size(); at += 2)
      name +=
          (at > 0 ? "_" : "") + NameOfCharacter(UnitAt(BytesOf(text), at, ByteOrder::HighFirst));
    name += FormatText(".g%d", id);
    if (!text.empty() && IsRegularName(name) && taken.insert(name).second)
      names[id] = std::move(name);
  }
} catch (const StatusError&) {
} catch (const platform::DamagedData&) {
}

Vector<String> MakeGlyphNames(KJFontDict& font, uint32_t glyphCount, bool isOfJob) {
  if (font.technology() == Technology::CID) return {};
  const Ref<FontProgram> program = GetFontProgram(font);
  Vector<std::string_view> own = program ? program->GlyphNames() : Vector<std::string_view>();
  own.resize(glyphCount);
  const size_t notdef = font.GetInt(key::notdefglyphid).value_or(0);

  Vector<String> names(own.size());
  HashSet<String> taken = {String(atom::kNotdef.view())};
  taken.reserve(own.size());
  const auto keepOwn = [&](auto isKept) {
    for (size_t id = 0; id < own.size(); ++id) {
      if (names[id].empty() && IsRegularName(own[id]) && !IsReservedGlyphName(own[id]) &&
          isKept(id) && taken.insert(String(own[id])).second)
        names[id] = own[id];
    }
  };
  if (notdef < names.size()) names[notdef] = atom::kNotdef.view();
  const auto any = [](size_t) { return true; };
  const std::unique_ptr<CmapSubtable> unicode = CopyUnicodeSubtable(font);
  const bool mustTellText = isOfJob && unicode;
  if (font.technology() == Technology::Type1 && !mustTellText) {
    keepOwn(any);
  } else {
    const Vector<char16_t> characters = CharactersOfGlyphs(font, unicode.get(), names.size());
    keepOwn([&](size_t id) {
      return TellsText(own[id]) &&
             !(mustTellText && TellsAnother(own[id], id, characters[id], *unicode));
    });
    for (size_t id = 0; id < names.size(); ++id) {
      if (!names[id].empty() || !characters[id]) continue;
      String name = NameOfCharacter(characters[id]);
      if (!IsReservedGlyphName(name) && taken.insert(name).second) names[id] = std::move(name);
    }
  }
  if (isOfJob || font.technology() != Technology::Type1)
    NameByFeatures(font, names, taken, isOfJob);
  keepOwn(any);
  for (size_t id = 0; id < own.size(); ++id) {
    if (!names[id].empty()) continue;
    names[id] = FormatText("g%d", id);
    while (taken.contains(names[id])) names[id] += '_';
  }
  return names;
}

}  // namespace

Ref<GlyphNameTable> PrinterGlyphNames(KJFontDict& font, uint32_t glyphCount, bool isOfJob) {
  const Atom key = InternString(isOfJob ? "kj_jobGlyphNames" : "kj_printerGlyphNames");
  Ref<GlyphNameTable> table = font.Get<GlyphNameTable>(key);
  // While memory was short, the font may have told another count.
  if (!table || (!table->names.empty() && table->names.size() != glyphCount)) {
    table = MakeRef<GlyphNameTable>();
    table->names = MakeGlyphNames(font, glyphCount, isOfJob);
    font.DefineVal(key, table, true);
  }
  return table;
}

std::optional<ProcSet> ProcSetByName(std::string_view name) {
  static constexpr std::pair<std::string_view, ProcSet> kSets[] = {
      {"t3Header", ProcSet::Type3Header},
      {"cffHeader", ProcSet::Cff},
      {"t42Header", ProcSet::Type42Header},
      {"wideCMaps", ProcSet::WideCMaps},
      {"mmFauxFont", ProcSet::MMFauxFont},
      {"makecomposite", ProcSet::MakeComposite},
      {"t3cidMix", ProcSet::Mix}};
  for (const auto& [setName, set] : kSets) {
    if (setName == name) return set;
  }
  return std::nullopt;
}

KJPSFontStream::KJPSFontStream(KJFontDict& font, DownloadKind kind, const ControllerRef& controller,
                               const KJPSDownloadOptions& options, ProcSetSender sender,
                               const StreamRole& role)
    : font_(font),
      bridge_(NewFDLSupport({font, kind, controller, options, role})),
      glyphCount_(GlyphCountOf(font)) {
  bridge_->noProcSets = sender == ProcSetSender::Caller;
  if (Kind() != PSFontKind::CID)
    glyphNames_ = PrinterGlyphNames(font, glyphCount_, !role.name.empty());
  if (!bridge_->TakesTexts()) return;
  try {
    toText_ = NewTranslator(font, GetPredefinedEncoding(KJEncodingUTF16BigEndian));
  } catch (const StatusError&) {
    // No text can be shown in this font.
  }
}

KJPSFontStream::~KJPSFontStream() = default;

PSFontKind KJPSFontStream::Kind() const { return bridge_->Kind(); }

// Calls `operation` with the list as the bridge wants it: with names, and a whole font spelt out.
template <typename Operation>
bool KJPSFontStream::WithCompleteList(GlyphList glyphs, Operation operation) const {
  Vector<uint32_t> allIds;
  if (glyphs.wholeFont && !bridge_->TakesWholeFont()) {
    allIds.resize(glyphCount_);
    std::iota(allIds.begin(), allIds.end(), 0);
    glyphs = {.ids = allIds};
  }
  if (std::ranges::any_of(glyphs.ids, [&](uint32_t id) { return id >= glyphCount_; })) return false;

  Vector<const char*> names;
  if (glyphNames_ && !glyphNames_->names.empty()) {
    for (size_t i = 0; i < glyphs.ids.size(); ++i)
      names.push_back(glyphs.Name(i).empty() ? glyphNames_->names[glyphs.ids[i]].c_str()
                                             : glyphs.names[i]);
  }
  glyphs.names = names;
  return operation(glyphs);
}

Vector<CIDText> KJPSFontStream::TextsOf(const GlyphList& glyphs) const {
  Vector<CIDText> texts;
  if (!toText_) return texts;
  const auto add = [&](uint32_t glyph) {
    if (glyph == 0) return;
    const CodeRun run = CharacterOf(*toText_, glyph);
    const bool isPrivate = IsForPrivateUse(run);
    // Ligatures and the like show no character.
    String text = !run || isPrivate ? TextByFeatures(font_, *toText_, glyph, isPrivate) : String();
    // In other fonts than a CIDFont, the glyph's name tells its character.
    if (run && text.empty() && Kind() == PSFontKind::CID)
      text.assign(run.Bytes().begin(), run.Bytes().end());
    if (!text.empty()) texts.push_back({static_cast<uint16_t>(glyph), std::move(text)});
  };
  try {
    for (uint32_t glyph = 0; glyphs.wholeFont && glyph < glyphCount_; ++glyph) add(glyph);
    std::ranges::for_each(glyphs.ids, add);
  } catch (const StatusError&) {
    // The font was deleted. The stream can still send its glyphs, but without texts.
  } catch (const platform::DamagedData&) {
  }
  return texts;
}

bool KJPSFontStream::Download(const GlyphList& glyphs, uint32_t* vm) {
  if (std::exchange(writing_, true)) return false;
  const bool sent = Guarded([&] {
    const Vector<CIDText> texts = TextsOf(glyphs);
    return WithCompleteList(glyphs, [&](GlyphList list) {
      list.texts = texts;
      return bridge_->DownloadGlyphs(list, vm);
    });
  });
  writing_ = false;
  return sent;
}

bool KJPSFontStream::DownloadWithCodes(KJFontDict& font) {
  if (Kind() == PSFontKind::CID || Kind() == PSFontKind::File)
    return Download(GlyphList::WholeFont());
  constexpr uint16_t kNotEncoded = UINT16_MAX;
  Vector<uint32_t> ids(glyphCount_);
  std::iota(ids.begin(), ids.end(), 0);
  Vector<uint16_t> codes(ids.size(), kNotEncoded);
  const bool isType1 = font.technology() == Technology::Type1;
  try {
    const Locked decoder = GetStringDecoder(
        font, GetPredefinedEncoding(isType1 ? KJEncodingFont : KJEncodingPlatform));
    for (uint16_t code = 0; code < kCodeCount; ++code) {
      const uint32_t glyph = decoder->Decode(Code::OneByte(code).Bytes()).glyph;
      if (glyph == decoder->NotdefGlyph() || glyph >= glyphCount_) continue;
      ids.push_back(glyph);
      codes.push_back(code);
    }
  } catch (const StatusError&) {
    // No text can be shown in this font.
  }
  return Download({.ids = ids, .codes = codes});
}

bool KJPSFontStream::DownloadGlyphNames(std::span<const Atom> names,
                                        std::span<const uint32_t> ids) {
  if (names.size() != kCodeCount || ids.size() != kCodeCount) return false;
  Vector<uint32_t> usedIds;
  Vector<const char*> usedNames;
  for (size_t slot = 0; slot < kCodeCount; ++slot) {
    if (names[slot] == atom::kNotdef) continue;
    usedIds.push_back(ids[slot]);
    usedNames.push_back(names[slot].c_str());
  }
  return Download({usedIds, usedNames});
}

uint32_t KJPSFontStream::EstimateMemory(const GlyphList& glyphs) {
  uint32_t vm = 0;
  WithCompleteList(glyphs, [&](const GlyphList& list) { return bridge_->EstimateVM(list, vm); });
  return vm;
}

DownloadStream& KJPSFontStream::Output() { return bridge_->Output(); }

bool KJPSFontStream::ClearGlyphList() { return !writing_ && bridge_->ClearGlyphList(); }

}  // namespace kerjet
