// For tests of downloads: a print job in memory, and Ghostscript and fontTools to say what is in
// it.
#pragma once

#include <gtest/gtest.h>
#include <stdio.h>
#include <stdlib.h>
#include <unistd.h>

#include <cmath>
#include <fstream>
#include <iterator>
#include <map>
#include <sstream>
#include <string>
#include <vector>

#include "font_download.h"
#include "procedure_sets.h"

namespace kerjet {

// A name without a folder is that of a font written by make_download_fonts.py.
inline std::string ReadFontFile(const std::string& name) {
  std::ifstream file(name.starts_with('/') ? name : DOWNLOAD_FONTS_FOLDER "/" + name,
                     std::ios::binary);
  EXPECT_TRUE(file) << name;
  return (std::ostringstream() << file.rdbuf()).str();
}

struct TestJob final : DownloadStream {
  size_t Write(OutputKind, std::span<const uint8_t> data) override {
    if (text.size() + data.size() > room) return 0;
    text.append(data.begin(), data.end());
    return data.size();
  }
  bool NeedProcSet(ProcSet set) override {
    if (sendsProcSets) text += ProcedureSetText(set);
    return sendsProcSets;
  }

  std::string text;
  size_t room = SIZE_MAX;
  bool sendsProcSets = true;
};

// Runs `command FILE` for a file of these bytes, and returns what it prints. The command must
// succeed.
inline std::string RunOn(const std::string& command, std::string_view bytes) {
  std::string path = testing::TempDir() + "download-XXXXXX";
  close(mkstemp(path.data()));
  std::ofstream(path, std::ios::binary) << bytes;
  FILE* pipe = popen((command + " " + path + " 2>&1").c_str(), "r");
  std::string printed;
  for (int c; (c = getc(pipe)) != EOF;) printed += static_cast<char>(c);
  EXPECT_EQ(pclose(pipe), 0) << printed.substr(printed.size() -
                                               std::min<size_t>(printed.size(), 1500));
  unlink(path.c_str());
  return printed;
}

// Runs the job, which must leave the stacks as they were, and then `questions`. These may call
//   fontname Use                  to set a font, which must be in memory
//   label string Describe         to print a line for ParseGlyphs
//   Glyphs                        to describe every glyph of a current font that has CharStrings
inline std::string RunPostScript(std::string_view job, std::string_view questions) {
  return RunOn("gs -q -dNODISPLAY -dBATCH -dNOPAUSE -dDisableFAPI", std::string(job) + R"(
    count 0 ne countdictstack 3 ne or {unbalanced} if
    /Use {FontDirectory 1 index known not {missing} if findfont 1000 scalefont setfont} def
    /Say {=only ( ) print} def
    /Describe {
      exch Say dup stringwidth pop Say newpath 0 0 moveto false charpath
      {exch Say Say (mo) Say}{exch Say Say (li) Say}{6 array astore {Say} forall (cu) Say}
      {(cl) Say} pathforall () =
    } def
    /Glyphs {
      currentfont dup length dict copy dup /FID undef
      dup /UniqueID undef dup /XUID undef /Font exch def
      Font /CharStrings get {
        pop Font dup length dict copy dup /Encoding [4 index] put /Probe exch definefont setfont
        (\000) Describe
      } forall
    } def
    100 100 scale
  )" + std::string(questions));
}

// The shapes of glyphs by name: the advance, then the points of the contours, each with a number
// for what reaches it.
using GlyphShapes = std::map<std::string, std::vector<double>>;

// Drops what draws nothing: lone moves, and lines to where a contour is or began.
inline GlyphShapes ParseGlyphs(const std::string& lines) {
  constexpr double kMove = -1e6, kLine = -2e6, kCurve = -3e6;
  GlyphShapes shapes;
  std::istringstream text(lines);
  for (std::string line, word; std::getline(text, line);) {
    std::istringstream words(line);
    words >> word;
    std::vector<double>& shape = shapes[word];
    words >> shape.emplace_back();
    std::vector<double> numbers, start;
    const auto endsAt = [&](double kind, const std::vector<double>& point) {
      const size_t n = shape.size();
      return n > 3 && shape[n - 1] == kind &&
             std::hypot(shape[n - 3] - point[0], shape[n - 2] - point[1]) < 0.1;
    };
    while (words >> word) {
      if (!std::isalpha(word[0])) {
        numbers.push_back(std::stod(word));
      } else if (word == "cl" || word == "en") {
        if (endsAt(kLine, start)) shape.resize(shape.size() - 3);
      } else {
        if (word == "mo" && shape.back() == kMove) shape.resize(shape.size() - 3);
        if (word == "mo") start = numbers;
        shape.insert(shape.end(), numbers.begin(), numbers.end());
        shape.push_back(word == "mo" ? kMove : word == "li" ? kLine : kCurve);
        numbers.clear();
      }
    }
    if (shape.back() == kMove) shape.resize(shape.size() - 3);
  }
  return shapes;
}

// Every glyph of a font with CharStrings that the job defines.
inline GlyphShapes PrintedGlyphs(std::string_view job, const std::string& font) {
  return ParseGlyphs(RunPostScript(job, "/" + font + " Use Glyphs"));
}

// The glyphs that a composite font shows for these two-byte codes.
inline GlyphShapes PrintedCIDs(std::string_view job, const std::string& font,
                               std::span<const uint32_t> cids) {
  std::string questions = "/" + font + " Use ";
  for (uint32_t cid : cids)
    questions += FormatText("%d <%s> Describe\n", cid, FormatText("%x", 0x10000 + cid).substr(1));
  return ParseGlyphs(RunPostScript(job, questions));
}

inline GlyphShapes CffGlyphs(std::string_view cff) {
  return ParseGlyphs(RunOn("/usr/bin/python3 " DESCRIBE_CFF, cff));
}

// Each of `actual` is in `expected`, and there are `count` of them.
inline void ExpectSameGlyphs(const GlyphShapes& actual, const GlyphShapes& expected, size_t count) {
  EXPECT_EQ(actual.size(), count);
  for (const auto& [name, shape] : actual) {
    ASSERT_TRUE(expected.contains(name)) << name;
    const auto near = [](double a, double b) { return std::abs(a - b) < 0.06; };
    ASSERT_TRUE(std::ranges::equal(shape, expected.at(name), near))
        << name << "\n"
        << testing::PrintToString(shape) << "\n"
        << testing::PrintToString(expected.at(name));
  }
}

}  // namespace kerjet
