// A rearranged font as a CMap resource. In PostScript a later range replaces an earlier one, so the
// ranges of the used CMap come first, and those that move codes to other components last.
#include <cstdint>

#include "cmap_text.h"
#include "engine_status.h"
#include "font_limits.h"
#include "postscript_text.h"
#include "rearranged_font.h"
#include "rearranged_program.h"

namespace kerjet {
namespace {

String SystemInfoOf(KJFontDict& font) {
  if (font.technology() != Technology::CID) return "null\n";
  const auto text = [&](Atom key) { return BalancedPSString(font.GetAtom(key).view(), true); };
  return FormatText(
      "3 dict dup begin /Registry (%s) def /Ordering (%s) def /Supplement %d def end\n",
      text(key::registry), text(key::ordering), font.GetInt(key::supplement).value_or(0));
}

// Lock the CMap while its trees are written: the text's memory may lead to a purge.
const CMapTrees& TreesOf(CMapObj& cmap) {
  const CMapTrees* trees = cmap.Trees();
  if (!trees) throw StatusError(Status::BadFont);
  return *trees;
}

void WriteMappings(const CMapTrees& trees, String& text) {
  WriteRanges(trees.oneByteMap, 1, text);
  WriteRanges(trees.twoByteMap, 2, text);
}

void WriteMappingsOfChain(CMapObj* cmap, String& text, int depth = 0) {
  if (!cmap || depth > kMaxUseCMapDepth) return;
  WriteMappingsOfChain(cmap->UseCMap(), text, depth + 1);
  const Locked<CMapObj> kept(cmap);
  WriteMappings(TreesOf(*cmap), text);
}

RangeTree CodeSpaceOfChain(CMapObj* cmap) {
  RangeTree codeSpace;
  for (int depth = 0; cmap && depth <= kMaxUseCMapDepth; cmap = cmap->UseCMap(), ++depth) {
    const Locked<CMapObj> kept(cmap);
    TreesOf(*cmap).codeSpace.ForEach([&](const RangeNode& range) {
      codeSpace.AddRange(range.FirstCode(), range.LastCode(), range.value);
    });
  }
  return codeSpace;
}

// Whether the used CMap gives the first component's own CIDs.
bool CMapDescribesFirstFont(const RearrangedProgram& program) {
  const CMapObj* cmap = program.UsedCMap();
  KJFontDict& first = *program.FirstFont();
  return cmap && !cmap->IsIdentity() && first.technology() == Technology::CID &&
         CMapServesOrdering(*cmap, first.GetAtom(key::ordering));
}

// Finds out by decoding every code what components `from` to `to` show. A CID-keyed component is
// given CIDs, any other the code itself.
CMapTrees DecodedRanges(RearrangedProgram& program, uint32_t from, uint32_t to) {
  CMapTrees trees;
  if (from > to) return trees;
  const auto add = [&](Code code, RangeTree& tree) {
    const uint32_t glyph = program.GlyphOfCode(code.Bytes(), /*vertical=*/false);
    const uint32_t component = ComponentOfGlyph(glyph);
    if (!glyph || component < from || component > to) return;
    RangeValue target = {code.Value(), static_cast<uint8_t>(code.Length())};
    if (program.Components()[component].font->technology() == Technology::CID)
      target = {GlyphInComponent(glyph)};
    target.fontNumber = component;
    tree.AddRange(code.Value(), code.Value(), target);
  };
  for (unsigned lead = 0; lead <= UINT8_MAX; ++lead) {
    bool isLead = false;
    for (unsigned trail = 0; trail <= UINT8_MAX; ++trail) {
      const Code code = Code::TwoBytes(lead << 8 | trail);
      if (program.FirstCode(code.Bytes()).size() < 2) continue;
      add(code, trees.twoByteMap);
      isLead = true;
    }
    if (!isLead) add(Code::OneByte(lead), trees.oneByteMap);
  }
  return trees;
}

// A file may name a component that it doesn't have, which a printer would take for an error.
RangeTree WithinComponents(const RangeTree& tree, size_t count) {
  RangeTree kept;
  tree.ForEach([&](const RangeNode& range) {
    if (size_t(range.value.fontNumber) < count)
      kept.AddRange(range.FirstCode(), range.LastCode(), range.value);
  });
  return kept;
}

// Writes the components' matrices with y upward, as in PostScript.
void WriteMatrices(const RearrangedProgram& program, String& text) {
  for (size_t i = 0; const RearrangedComponent& component : program.Components()) {
    const size_t index = i++;
    if (!component.HasMatrix() && component.offset == FixedPoint{}) continue;
    const auto [a, b, c, d] = component.matrix;
    text += FormatText("%d beginusematrix [", index);
    for (Fixed value : {a, SaturateFixed(-int64_t{b}), SaturateFixed(-int64_t{c}), d,
                        component.offset.x, component.offset.y}) {
      text += FormatFixed(value, 4);
    }
    text += "] endusematrix\n";
  }
}

}  // namespace

String RearrangementText(KJFontDict& font) {
  const auto program = font.Get<RearrangedProgram>(key::kj_rearrangedprogram);
  if (!program) throw StatusError(Status::BadFont);
  CMapObj* cmap = program->UsedCMap();

  String text = FormatText(
      "%%!PS Resource-CMap\n"
      "/CIDInit /ProcSet findresource begin\n"
      "12 dict begin\n"
      "begincmap\n"
      "/CMapName %s def\n"
      "/CMapType 1 def\n"
      "/WMode %d def\n"
      "/CIDSystemInfo [\n",
      PSName(font.FontName().view()), int{cmap && cmap->IsVertical()});
  for (const RearrangedComponent& component : program->Components())
    text += SystemInfoOf(*component.font);
  text += "] def\n";
  WriteMatrices(*program, text);

  WriteCodespace(CodeSpaceOfChain(cmap), text);

  const bool usesCMap = CMapDescribesFirstFont(*program);
  if (usesCMap) WriteMappingsOfChain(cmap, text);
  const CMapTrees* ranges = program->Ranges();
  const uint32_t lastDecoded = ranges ? 0 : program->Components().size() - 1;
  WriteMappings(DecodedRanges(*program, usesCMap ? 1 : 0, lastDecoded), text);
  if (ranges) {
    const size_t count = program->Components().size();
    WriteRanges(WithinComponents(ranges->oneByteMap, count), 1, text);
    WriteRanges(WithinComponents(ranges->twoByteMap, count), 2, text);
  }

  return text += "endcmap\nCMapName currentdict /CMap defineresource pop\nend\nend\n";
}

}  // namespace kerjet
