// TeX's fonts have a code of letters, then the size for which they were drawn: in points, or in
// hundredths of a point. Latin Modern has the same faces under spelt-out names.
#include "coded_names.h"

#include <algorithm>

namespace kerjet {
namespace {

struct TeXFace {
  std::string_view code, family, style;
};
constexpr TeXFace kTeXFaces[] = {
    {"CMR", "LMRoman", "Regular"},       {"CMBX", "LMRoman", "Bold"},
    {"CMB", "LMRoman", "Bold"},          {"CMTI", "LMRoman", "Italic"},
    {"CMSL", "LMRoman", "Italic"},       {"CMBXTI", "LMRoman", "BoldItalic"},
    {"CMBXSL", "LMRoman", "BoldItalic"}, {"CMMI", "LMRoman", "Italic"},
    {"CMMIB", "LMRoman", "BoldItalic"},  {"CMCSC", "LMRoman", "Regular"},
    {"CMSS", "LMSans", "Regular"},       {"CMSSBX", "LMSans", "Bold"},
    {"CMSSI", "LMSans", "Oblique"},      {"CMTT", "LMMono", "Regular"},
    {"CMITT", "LMMono", "Italic"},       {"CMSLTT", "LMMono", "Italic"},
    {"SFRM", "LMRoman", "Regular"},      {"SFBX", "LMRoman", "Bold"},
    {"SFTI", "LMRoman", "Italic"},       {"SFSL", "LMRoman", "Italic"},
    {"SFBI", "LMRoman", "BoldItalic"},   {"SFBL", "LMRoman", "BoldItalic"},
    {"SFCC", "LMRoman", "Regular"},      {"SFSS", "LMSans", "Regular"},
    {"SFSX", "LMSans", "Bold"},          {"SFSI", "LMSans", "Oblique"},
    {"SFTT", "LMMono", "Regular"},       {"SFIT", "LMMono", "Italic"},
    {"SFST", "LMMono", "Italic"}};

// URW's older fonts cut their style words, and call the bold face of this family medium.
constexpr std::string_view kMediumForBold = "NimbusRomNo9L-Medi";

bool IsDigit(char c) { return c >= '0' && c <= '9'; }

}  // namespace

String SpellOutPSName(std::string_view name) {
  const auto code = name.substr(0, std::ranges::find_if(name, IsDigit) - name.begin());
  const std::string_view size = name.substr(code.size());
  if (!size.empty() && std::ranges::all_of(size, IsDigit)) {
    for (const auto& [letters, family, style] : kTeXFaces) {
      if (letters != code) continue;
      const size_t pointDigits = size.size() > 2 ? size.size() - 2 : size.size();
      return String(family).append(size.substr(0, pointDigits)).append("-").append(style);
    }
  }
  String spelt(name);
  if (name.starts_with(kMediumForBold)) spelt.replace(kMediumForBold.find("Medi"), 4, "Bold");
  if (name.ends_with("Obli")) spelt += "que";
  return spelt;
}

}  // namespace kerjet
