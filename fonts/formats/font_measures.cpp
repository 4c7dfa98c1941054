#include "font_measures.h"

#include <algorithm>
#include <cstdlib>

#include "baseline_table.h"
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

// A font's baselines for ideographs, else those of its first script; none if the table is damaged.
class StatedBaselines {
 public:
  explicit StatedBaselines(const FontProgram& program) : program_(program) {
    const platform::ByteView table = program.Tables().Table("BASE"_tag);
    try {
      baselines_ = GetBaselines(table, "hani"_tag);
      if (baselines_.empty()) baselines_ = GetBaselines(table, std::nullopt);
    } catch (const platform::DamagedData&) {
      // The callers derive what isn't stated.
    }
  }

  // The baseline's y in horizontal text.
  std::optional<Fixed> Y(uint32_t tag) const {
    const auto units = LookupBaseline(baselines_, tag, false);
    return units ? std::optional(InEms(program_, -*units)) : std::nullopt;
  }
  // The baseline's x in vertical text, from the em box's left edge.
  std::optional<Fixed> X(uint32_t tag) const {
    const auto units = LookupBaseline(baselines_, tag, true);
    return units ? std::optional(InEms(program_, *units)) : std::nullopt;
  }

 private:
  const FontProgram& program_;
  Baselines baselines_;
};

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
  const StatedBaselines stated(program);
  if (const auto bottom = stated.Y("ideo"_tag)) {
    const Fixed top = stated.Y("idtp"_tag).value_or(FixedAdd(*bottom, -kFixedOne));
    return FixedBox{0, top, stated.X("idtp"_tag).value_or(kFixedOne), *bottom};
  }
  const auto line = isCJK ? GetOS2TypoMetrics(program).line : std::nullopt;
  if (!line) return std::nullopt;
  return FixedBox{0, (*line)[0], kFixedOne, (*line)[1]};
}

std::optional<FixedBox> GetCharacterFaceBox(const FontProgram& program, const FixedBox& emBox) {
  const StatedBaselines stated(program);
  const auto bottom = stated.Y("icfb"_tag);
  if (!bottom) return std::nullopt;
  // Edges that aren't given keep the bottom's distance from the em box.
  const int64_t margin = int64_t{emBox[3]} - *bottom;
  return FixedBox{stated.X("icfb"_tag).value_or(SaturateFixed(emBox[0] + margin)),
                  stated.Y("icft"_tag).value_or(SaturateFixed(emBox[1] + margin)),
                  stated.X("icft"_tag).value_or(SaturateFixed(emBox[2] - margin)), *bottom};
}

std::array<Fixed, 2 * KJBaselineCount> GetBaselinePositions(const FontProgram& program,
                                                            bool isCJK) {
  const StatedBaselines stated(program);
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
    const Fixed y = stated.Y(tag).value_or(otherwise);
    set(which, y, stated.X(tag).value_or(SaturateFixed(int64_t{em[3]} - y)));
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
