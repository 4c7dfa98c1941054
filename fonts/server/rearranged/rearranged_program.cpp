// A rearranged font's codes are those of its first component, the template. A file moves some of
// them to other components, each of which it may scale and shift:
//
//   /Mixed [/Gothic-90ms-RKSJ-H /Roman /Extra-Identity-H] beginrearrangedfont
//   1 beginusematrix [0.9 0 0 0.9 0 0.1] endusematrix      component 1; y points up
//   1 usefont
//   1 beginbfrange <41> <5a> <41> endbfrange               to codes of the component
//   1 beginbfchar  <27> /quotesingle endbfchar             to glyph names
//   2 usefont
//   1 begincidrange <f040> <f07e> 1 endcidrange            to CIDs
//   endrearrangedfont
//
// A composed font has no such ranges: a code goes to the first component that has a glyph for it.
#include "rearranged_program.h"

#include <algorithm>

#include "cmap_choice.h"
#include "components.h"
#include "ps_scanner.h"
#include "string_decoder.h"

namespace kerjet {
namespace {

using SharedEncoding = std::shared_ptr<const KJEncoding>;

SharedEncoding Predefined(int32_t number) { return KeepEncoding(GetPredefinedEncoding(number)); }

SharedEncoding WithCMap(KJEncoding encoding, Atom cmapName) {
  encoding.stamp = KJEncoding().stamp;
  encoding.cmapName = cmapName;
  encoding.usesCMap = true;
  return KeepEncoding(&encoding);
}

// The encoding that the host gave a component, else that of the CMap in its name, else null.
SharedEncoding StatedEncoding(const KJFontDict& font, size_t component) {
  if (component < font.compositeParts.size() && font.compositeParts[component].encoding)
    return font.compositeParts[component].encoding;
  const Atom cmapName = CMapOfComponentName(font, component);
  return cmapName ? WithCMap(KJEncoding(), cmapName) : nullptr;
}

// Offsets are negated later. The lowest number has no positive counterpart, so it is avoided.
void Place(RearrangedComponent& component, const FixedMatrix2x3& m) {
  component.matrix = {m.a, m.b, m.c, m.d};
  component.offset = {std::max(m.tx, -kFixedMax), std::max(m.ty, -kFixedMax)};
}

void ReadMatrices(std::string_view text, std::span<RearrangedComponent> components) {
  PsScanner scanner(text);
  PsToken previous;
  for (PsToken token; (token = scanner.Next()); previous = token) {
    if (!token.Is("beginusematrix")) continue;
    const size_t index = previous.Integer().value_or(-1);
    const Vector<double> m = scanner.Next().Numbers();
    if (index >= components.size() || m.size() != 6) continue;
    // The engine's matrices work on outlines whose y points down.
    Place(components[index], {FloatToFixed(m[0]), FloatToFixed(-m[1]), FloatToFixed(-m[2]),
                              FloatToFixed(m[3]), FloatToFixed(m[4]), FloatToFixed(m[5])});
  }
}

}  // namespace

Ref<DictVal> RearrangedProgram::Make(KJFontDict& font) {
  if (!HasAllComponents(font) && !ResolveComponents(font)) return nullptr;
  auto program = Ref<RearrangedProgram>::Adopt(new RearrangedProgram);
  Vector<RearrangedComponent>& components = program->components_;
  for (KJFontDict* component : font.componentFonts) components.emplace_back().font = component;
  for (size_t i = 0; const CompositePart& part : font.compositeParts)
    Place(components[i++], part.matrix);
  if (font.compositeParts.empty() && !program->ReadFile(font.fontRecord)) return nullptr;
  return program->ChooseEncodings(font) ? program : nullptr;
}

bool RearrangedProgram::ReadFile(const FontRecord& record) {
  const Ref<FontData> data = OpenFontData(record);
  if (!data) return false;
  const platform::ByteView file(data->Bytes());
  ReadMatrices(file.Text(), components_);
  ranges_ = std::make_unique<CMapTrees>();
  return LoadCMapFile(file, *ranges_);
}

bool RearrangedProgram::ChooseEncodings(KJFontDict& font) {
  SharedEncoding first = StatedEncoding(font, 0);
  if (!first) first = Predefined(KJEncodingPlatform);
  if (first->cmapName || IsUnicodeText(*first)) {
    cmap_ = FindCMapObj(IsUnicodeText(*first) ? atom::kIdentityH : first->cmapName, font.context);
    if (!cmap_) return false;
  } else {
    const int32_t codePage = GetEncodingCodePage(*first, FirstFont());
    cmap_ = FindCMapForCodePage(font, codePage, /*vertical=*/false, /*strict=*/true);
  }
  encoding_ = cmap_ && cmap_->Name() != first->cmapName ? WithCMap(*first, cmap_->Name()) : first;

  const bool codesAreUnicode = cmap_ && cmap_->IsIdentity();
  if (codesAreUnicode) first = Predefined(KJEncodingUTF16BigEndian);
  readers_.push_back({first});
  for (size_t i = 1; i < components_.size(); ++i) {
    SharedEncoding own = StatedEncoding(font, i);
    if (ranges_) {
      readers_.push_back({own ? own : Predefined(KJEncodingFont)});
    } else {
      // A composed font hands its codes on as they are, so Unicode can't be mixed with bytes.
      readers_.push_back({own && !codesAreUnicode && !IsUnicodeText(*own) ? own : first});
    }
  }
  return true;
}

CodeBytes RearrangedProgram::FirstCode(CodeBytes text) const {
  if (text.empty()) return text;
  return text.first(cmap_ ? cmap_->MapCode(text).length : 1);
}

Decoded RearrangedProgram::MapCode(CodeBytes text, bool vertical, KJFontDict&) {
  const CodeBytes code = FirstCode(text);
  return {code.empty() ? 0 : GlyphOfCode(code, vertical), static_cast<uint32_t>(code.size())};
}

uint32_t RearrangedProgram::GlyphOfCode(CodeBytes code, bool vertical) {
  if (ranges_) {
    const RangeTree& tree = code.size() == 2 ? ranges_->twoByteMap : ranges_->oneByteMap;
    const std::optional<RangeValue> target =
        code.size() <= 2 ? tree.Lookup(Code::Head(code).Value()) : std::nullopt;
    if (!target) return GlyphByCode(0, code, vertical);
    const uint32_t glyph = GlyphOfTarget(*target, vertical);
    return glyph ? ComponentGlyphID(target->fontNumber, glyph) : 0;
  }
  for (size_t i = 0; i < components_.size(); ++i) {
    if (const uint32_t glyph = GlyphByCode(i, code, vertical)) return ComponentGlyphID(i, glyph);
  }
  return 0;
}

uint32_t RearrangedProgram::GlyphOfTarget(const RangeValue& target, bool vertical) {
  const size_t component = target.fontNumber;
  if (component >= components_.size()) return 0;
  if (target.glyphName) return GlyphByName(component, target.glyphName);
  if (target.IsCID()) {
    const int32_t count = components_[component].font->GetInt(key::numglyphs).value_or(0);
    return int64_t{target.number} < count ? target.number : 0;
  }
  const uint32_t n = target.number;
  const std::array bytes = {uint8_t(n >> 24), uint8_t(n >> 16), uint8_t(n >> 8), uint8_t(n)};
  return GlyphByCode(component, CodeBytes(bytes).last(target.codeLength), vertical);
}

uint32_t RearrangedProgram::GlyphByName(size_t component, Atom name) {
  auto& glyphs = readers_[component].glyphsByName;
  if (!glyphs) {
    HashMap<Atom, uint32_t> made;
    if (const auto names = components_[component].font->Get<AtomArrayObj>(key::charstringnames)) {
      for (uint32_t id = 0; Atom own : names->items) made.emplace(own, id++);
    }
    glyphs = std::move(made);
  }
  const auto found = glyphs->find(name);
  return found == glyphs->end() ? 0 : found->second;
}

uint32_t RearrangedProgram::GlyphByCode(size_t component, CodeBytes code, bool vertical) {
  Reader& reader = readers_[component];
  if (reader.lacksDecoder[vertical]) return 0;
  try {
    const Locked<StringDecoder> decoder =
        GetStringDecoder(*components_[component].font, reader.encoding.get(), vertical);
    const Decoded decoded = decoder->Decode(code);
    const bool isFound = decoded.used == code.size() && decoded.glyph != decoder->NotdefGlyph();
    return isFound ? decoded.glyph : 0;
  } catch (const StatusError& error) {
    if (error.status != Status::NoDecoder) throw;
    reader.lacksDecoder[vertical] = true;
    return 0;
  }
}

}  // namespace kerjet
