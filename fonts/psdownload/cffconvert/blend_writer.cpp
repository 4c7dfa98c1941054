// The parts that a multiple-master font adds to a Type 1 font program. The font shows its default
// instance; its Blend dictionary and its procedures let the printer make others.

#include <embedded/blended_findfont_ps.h>
#include <embedded/design_vectors_ps.h>
#include <embedded/interpret_charstring_ps.h>
#include <embedded/make_blended_font_ps.h>

#include "font_writers.h"

namespace kerjet {
namespace {

using enum CffKey;

// No OtherSubr gets more arguments than the stack of a Type 1 charstring holds.
constexpr size_t kType1StackLimit = 24;

// OtherSubrs 19 to 27, which the programs of named_mm_fonts.h call.
constexpr std::string_view kArithmeticOtherSubrs =
    "{currentfont dup /WeightVector get exch /Private get /BuildCharArray get 3 -1 roll cvi 3 -1 "
    "roll putinterval}\r\n"
    "{add}\r\n{exch sub}\r\n{mul}\r\n{exch div}\r\n"
    "{currentfont /Private get /BuildCharArray get 3 1 roll exch cvi exch put}\r\n"
    "{currentfont /Private get /BuildCharArray get exch cvi get }\r\n"
    "{exch dup mark eq {3 1 roll}{exch} ifelse currentfont /Private get /BuildCharArray get 3 1 "
    "roll cvi exch put}\r\n"
    "{4 2 roll exch le {exch} if pop}\r\n";

using Placeholder = std::pair<std::string_view, String>;

void WriteProgram(FontDownload& download, std::string_view source,
                  std::initializer_list<Placeholder> placeholders = {}) {
  String program = CompactProgram(source);
  for (const auto& [mark, text] : placeholders) {
    for (size_t at = 0; (at = program.find(mark, at)) != String::npos; at += text.size())
      program.replace(at, mark.size(), text);
  }
  download.out.CffOutText(program);
}

// The shortest PostScript for `count by roll`.
String RollText(int count, int by) {
  if (count < 2 || by == 0 || by == count) return "";
  if (count == 2) return "exch ";
  return FormatText("%ld %ld roll ", count, by < 0 && count + by <= -by ? count + by : by);
}

// The font's name as part of other names.
String NameStem(std::string_view name) {
  constexpr size_t kLongest = kMaxPSNameLength - sizeof("&icsmem");
  String stem(name.substr(0, kLongest));
  for (char& c : stem) c = IsRegularName({&c, 1}) ? c : '_';
  return stem;
}

void CffWriteBlendProc(FontDownload& download) {
  const Vector<Fixed>& weights = download.font.design.weights;
  download.out.CffOutText("/$Blend {");
  for (size_t i = 1; i < weights.size(); ++i) {
    download.out.CffOutText("%s  mul %s%s", FixedText(weights[i]), i > 1 ? "add " : "",
                            i + 1 < weights.size() ? "exch " : "");
  }
  download.out.CffOutLine("add } bind def");
}

}  // namespace

void WriteBlendFontInfo(FontDownload& download) {
  ProgramStream& out = download.out;
  const CffConvOptions& options = download.options;
  if (!options.blendDesignPositions.empty())
    out.CffOutLine("/BlendDesignPositions %s def", options.blendDesignPositions);
  if (!options.blendDesignMap.empty())
    out.CffOutLine("/BlendDesignMap %s def", options.blendDesignMap);
  if (!download.font.Top().Has(BlendAxisTypes)) return;
  out.CffOutText("/BlendAxisTypes [");
  for (int32_t sid : download.font.Top().Integers(BlendAxisTypes))
    out.CffOutText("%s ", PSName(download.font.StringForSID(sid)));
  out.CffOutLine("] def");
}

void WriteDesignVectors(FontDownload& download) {
  const FontDesign& design = download.font.design;
  EntryWriter entries = download.Entries(download.font.Top());
  entries.FixedArrayEntry("DesignVector", design.user);
  entries.FixedArrayEntry("NormDesignVector", design.normalized);
  entries.FixedArrayEntry("WeightVector", design.weights);
  CffWriteBlendProc(download);
}

void WriteBlendDictAndProcs(FontDownload& download) {
  const SourceFont& font = download.font;
  EntryWriter entries = download.Entries(font.Top(), Masters::Each);
  download.out.CffOutLine("/Blend 3 dict dup begin");
  entries.FontBBoxProcedure();
  download.out.CffOutLine("/FontInfo 3 dict dup begin");
  entries.CffOutNumberEntry("ItalicAngle", ItalicAngle);
  entries.CffOutNumberEntry("UnderlinePosition", UnderlinePosition);
  entries.CffOutNumberEntry("UnderlineThickness", UnderlineThickness);
  download.out.CffOutLine("end def\r\n/Private 14 dict def\r\nend def");

  const size_t ndv = download.programs.NDVSubr();
  WriteProgram(download, embedded::make_blended_font_ps);
  WriteProgram(download, embedded::interpret_charstring_ps);
  WriteProgram(download, embedded::design_vectors_ps,
               {{"<masters>", FormatText("%d", font.Masters())},
                {"<axes>", FormatText("%d", font.design.user.size())},
                {"<ndv>", FormatText("%d", ndv)},
                {"<cdv>", FormatText("%d", ndv + 1)},
                {"<name>", NameStem(font.name)}});
  WriteProgram(download, embedded::blended_findfont_ps);
}

void WriteDesignProgramEntries(FontDownload& download) {
  const size_t ndv = download.programs.NDVSubr();
  download.out.CffOutLine("/NDV %ld def\r\n/CDV %ld def", ndv, ndv + 1);
  download.out.CffOutLine("/lenBuildCharArray %ld def", download.font.design.lenBuildCharArray);
  download.out.CffOutLine("/BuildCharArray lenBuildCharArray array def");
}

void WriteBlendPrivate(FontDownload& download) {
  EntryWriter entries = download.Entries(download.font.Top(), Masters::Each);
  download.out.CffOutLine("3 index /Blend get /Private get begin");
  entries.CffOutArrayEntry("BlueValues", BlueValues);
  entries.CffOutArrayEntry("OtherBlues", OtherBlues);
  entries.CffOutNumberEntry("BlueScale", BlueScale);
  entries.CffOutNumberEntry("BlueShift", BlueShift);
  entries.CffOutArrayEntry("FamilyBlues", FamilyBlues);
  entries.CffOutArrayEntry("FamilyOtherBlues", FamilyOtherBlues);
  entries.CffOutBoolEntry("ForceBold", ForceBold, 0);
  entries.CffWriteStemSnap();
  entries.CffWriteErode();
  download.out.CffOutLine("end");
}

// OtherSubrs 14 to 18 blend 1, 2, 3, 4 and 6 values. Each value in turn is rolled to the top of the
// stack with its differences, and given to $Blend.
void CffWriteBlendOtherSubrs(FontDownload& download) {
  ProgramStream& out = download.out;
  const int masters = static_cast<int>(download.font.Masters());
  out.CffOutLine("{} {} {} {} {} {} {} ");
  for (int values : {1, 2, 3, 4, 6}) {
    if (static_cast<size_t>(values * masters) > kType1StackLimit) {
      out.CffOutLine("{}");
      continue;
    }
    out.CffOutText("{ ");
    for (int left = values; left > 0; --left) {
      out.CffOutText("%s%s$Blend ", RollText(values, -1),
                     RollText(values + left * (masters - 1), 1 - masters));
    }
    out.CffOutLine("} bind");
  }
  if (download.font.namedFont) out.CffOutText(kArithmeticOtherSubrs);
}

}  // namespace kerjet
