#include "font_measures.h"

#include <algorithm>
#include <cstdlib>

#include "post_table.h"

namespace kerjet {
namespace {

Fixed InEms(const FontProgram& program, double units) {
  return FloatToFixed(units / program.UnitsPerEm());
}

// The definitions of a font that is a PostScript program; null for any other.
const PsEntries* TextEntries(const FontProgram& program) {
  if (program.Type1()) return &program.Type1()->Header().entries;
  return program.CID() ? &program.CID()->Entries() : nullptr;
}

std::array<Fixed, 3> LineInEms(const FontProgram& program, const LineMetrics& line) {
  return {InEms(program, -line.ascender), InEms(program, -line.descender),
          InEms(program, std::abs(line.lineGap))};
}

// A y for horizontal text; for vertical text, an x from the em box's left edge.
std::optional<Fixed> Baseline(const FontProgram& program, bool vertical, uint32_t tag) {
  const auto units = FindBaseline(program.Tables().Table("BASE"_tag), vertical, "hani"_tag, tag);
  return units ? std::optional(InEms(program, vertical ? *units : -*units)) : std::nullopt;
}

}  // namespace

FixedBox GetFontBBox(const FontProgram& program) {
  std::array<double, 4> box{};
  if (const PsEntries* entries = TextEntries(program)) {
    const Vector<double> numbers = (*entries)["FontBBox"].Numbers();
    if (numbers.size() == box.size()) std::ranges::copy(numbers, box.begin());
  } else if (const auto head = HeadTable::Read(program.Tables())) {
    std::ranges::copy(std::array{head->xMin, head->yMin, head->xMax, head->yMax}, box.begin());
  } else if (program.Cff()) {
    box = program.Cff()->Header().fontBBox;
  }
  return {InEms(program, box[0]), InEms(program, -box[3]), InEms(program, box[2]),
          InEms(program, -box[1])};
}

Fixed GetItalicAngle(const FontProgram& program) {
  if (const PsEntries* entries = TextEntries(program))
    return FloatToFixed((*entries)["ItalicAngle"].Number().value_or(0));
  if (const auto post = PostHeader::Read(program.Tables().Table("post"_tag)))
    return post->italicAngle;
  return program.Cff() ? FloatToFixed(program.Cff()->Header().italicAngle) : 0;
}

std::array<Fixed, 2> GetUnderline(const FontProgram& program) {
  double position = -0.1 * program.UnitsPerEm(), thickness = 0.05 * program.UnitsPerEm();
  if (const PsEntries* entries = TextEntries(program)) {
    position = (*entries)["UnderlinePosition"].Number().value_or(position);
    thickness = (*entries)["UnderlineThickness"].Number().value_or(thickness);
  } else if (const auto post = PostHeader::Read(program.Tables().Table("post"_tag))) {
    position = post->underlinePosition;
    thickness = post->underlineThickness;
  } else if (program.Cff()) {
    position = program.Cff()->Header().underlinePosition;
    thickness = program.Cff()->Header().underlineThickness;
  }
  return {InEms(program, -position), InEms(program, thickness)};
}

TypoMetrics GetOS2TypoMetrics(const FontProgram& program) {
  TypoMetrics metrics;
  const auto os2 = Os2Table::Read(program.Tables());
  if (!os2) return metrics;
  if (os2->typographic && os2->typographic->ascender > os2->typographic->descender)
    metrics.line = LineInEms(program, *os2->typographic);
  if (os2->capHeight) metrics.capHeight = InEms(program, os2->capHeight);
  return metrics;
}

std::array<Fixed, 3> GetLineMetrics(const FontProgram& program) {
  if (const auto line = GetOS2TypoMetrics(program).line) return *line;
  if (!program.HorizontalMetrics().Empty())
    return LineInEms(program, program.HorizontalMetrics().Line());
  const FixedBox box = GetFontBBox(program);
  return {box[1], box[3], 0};
}

std::optional<FixedBox> GetEmBox(const FontProgram& program, bool isCJK) {
  if (const auto bottom = Baseline(program, false, "ideo"_tag)) {
    const Fixed top = Baseline(program, false, "idtp"_tag).value_or(FixedAdd(*bottom, -kFixedOne));
    return FixedBox{0, top, Baseline(program, true, "idtp"_tag).value_or(kFixedOne), *bottom};
  }
  const auto line = isCJK ? GetOS2TypoMetrics(program).line : std::nullopt;
  if (!line) return std::nullopt;
  return FixedBox{0, (*line)[0], kFixedOne, (*line)[1]};
}

std::optional<FixedBox> GetCharacterFaceBox(const FontProgram& program, const FixedBox& emBox) {
  const auto bottom = Baseline(program, false, "icfb"_tag);
  if (!bottom) return std::nullopt;
  // Edges that aren't given keep the bottom's distance from the em box.
  const int64_t margin = int64_t{emBox[3]} - *bottom;
  return FixedBox{Baseline(program, true, "icfb"_tag).value_or(SaturateFixed(emBox[0] + margin)),
                  Baseline(program, false, "icft"_tag).value_or(SaturateFixed(emBox[1] + margin)),
                  Baseline(program, true, "icft"_tag).value_or(SaturateFixed(emBox[2] - margin)),
                  *bottom};
}

std::array<Fixed, 2 * KJBaselineCount> GetBaselines(const FontProgram& program, bool isCJK) {
  const FixedBox em = GetEmBox(program, isCJK).value_or(kDefaultEmBox);
  const FixedBox face = GetCharacterFaceBox(program, em).value_or(em);
  const auto middle = [](int64_t a, int64_t b) { return static_cast<Fixed>((a + b) / 2); };

  std::array<Fixed, 2 * KJBaselineCount> baselines;
  const auto set = [&](int which, Fixed y, int64_t x) {
    baselines[2 * which] = y;
    baselines[2 * which + 1] = SaturateFixed(x - middle(em[0], em[2]));
  };
  // A vertical line turns the em box clockwise: its bottom becomes the left edge.
  const auto setFromTable = [&](int which, uint32_t tag, Fixed otherwise) {
    const Fixed y = Baseline(program, false, tag).value_or(otherwise);
    set(which, y, Baseline(program, true, tag).value_or(SaturateFixed(int64_t{em[3]} - y)));
  };
  setFromTable(KJBaselineRoman, "romn"_tag, 0);
  set(KJBaselineFaceBottom, face[3], face[0]);
  set(KJBaselineFaceTop, face[1], face[2]);
  set(KJBaselineEmBottom, em[3], em[0]);
  set(KJBaselineEmMiddle, middle(em[1], em[3]), middle(em[0], em[2]));
  set(KJBaselineEmTop, em[1], em[2]);
  setFromTable(KJBaselineHanging, "hang"_tag, face[1]);
  setFromTable(KJBaselineMath, "math"_tag, middle(em[1], em[3]));
  return baselines;
}

}  // namespace kerjet
