// kjhost print and kjhost download. Both make their output in memory, so a failure leaves the old file.
#include <algorithm>
#include <charconv>
#include <memory>
#include <numeric>
#include <sstream>
#include <stdexcept>

#include "file_replacement.h"
#include "glyph_runs.h"
#include "line_layout.h"
#include "print_job.h"
#include "text_font.h"
#include "verbs.h"

namespace kjhost {
namespace {

// Sets mistakes on the command line apart from other failures, which end with 1.
constexpr int kUsageStatus = 2;
constexpr double kMargin = 72;
constexpr double kLineSpacing = 1.2, kCapHeight = 0.7;  // in ems
// A line whose baseline would lie below this goes to the next page.
constexpr double kLastBaseline = PrintJob::kPageHeight - kMargin / 2;
// The largest whole number that 16.16 fixed point holds.
constexpr double kFarthestPlace = 32767;
constexpr uint16_t kFirstCode = 32;

[[noreturn]] void WrongUsage(const std::string& message) { throw Failure(message, kUsageStatus); }

template <typename Number>
Number NumberIn(const std::string& text, Number least, Number most, const std::string& what) {
  Number number{};
  const char* last = text.data() + text.size();
  const auto [end, error] = std::from_chars(text.data(), last, number);
  // The range test is written as a negation so that "nan" fails too, since its comparisons are all
  // false. The test of `end` refuses text after the number, such as "12pt".
  if (error != std::errc() || end != last || !(number >= least && number <= most)) {
    std::ostringstream message;
    message << what << " must be a number from " << least << " to " << most << ", not " << text;
    WrongUsage(message.str());
  }
  return number;
}

// Reads everything after a verb's operands. Print and Download share it, and Print itself refuses
// the settings that suit only a download.
struct Options {
  explicit Options(Arguments arguments) {
    for (size_t i = 0; i < arguments.size(); ++i) {
      const std::string& name = arguments[i];
      // Moves `i` on to the value, so the loop doesn't take it for an option. It may run only once
      // for an option that has a value.
      const auto value = [&]() -> const std::string& {
        if (++i == arguments.size()) WrongUsage(name + " needs a value");
        return arguments[i];
      };
      if (name == "-o") {
        path = value();
      } else if (name == "--binary") {
        device.canDoBinary = true;
      } else if (name == "--level") {
        device.languageLevel = NumberIn(value(), 1, 3, name);
      } else if (name == "--tt-download") {
        device.ttFontDownload = NumberIn<int32_t>(value(), 0, KJTTDownloadType42Large, name);
      } else if (name == "--ps-download") {
        device.psFontDownload = NumberIn<int32_t>(value(), 0, KJPSDownloadLargeByGlyph, name);
      } else if (name == "--glyphs") {
        // The added comma keeps an empty last id, which getline would drop: "5," becomes "5,,",
        // and its empty second id is refused. An empty list is refused the same way, rather than
        // passing for no list at all, which would mean the whole font.
        std::istringstream list(value() + ',');
        for (std::string id; std::getline(list, id, ',');)
          glyphs.push_back(NumberIn<uint32_t>(id, 0, UINT32_MAX, "a glyph id"));
      } else {
        WrongUsage("unknown option " + name);
      }
    }
    // An empty name after -o counts as missing, too.
    if (path.empty()) WrongUsage("-o OUT is missing");
  }

  std::string path;
  // Starts from level 2 without binary data; the options change single fields.
  KJPSDeviceSettings device = {false, KJTTDownloadDefault, KJPSDownloadDefault, 2};
  std::vector<uint32_t> glyphs;
};

void WriteFile(const std::string& path, const std::string& bytes) {
  const auto error =
      platform::ReplaceFile(path, bytes, platform::FileReplacement::Devices::AreWritten);
  if (error) throw Failure("can't write " + path + ": " + error.message());
}

// The options with which the font server sends a font that isn't CJK.
KJPSDownloadOptions DownloadOptions(KJFontDict* font, const KJPSDeviceSettings& device) {
  KJPSDownloadOptions options = {false, KJPSFormatAny, {}, 2, 0};
  const int32_t setting = device.ttFontDownload;
  // These settings ask for a CIDFont; with the others the engine chooses the format.
  if (setting == KJTTDownloadCIDWhole || setting == KJTTDownloadCID ||
      setting == KJTTDownloadCIDLarge) {
    options.format = KJPSFormatCID;
  }
  // The result isn't tested, because a font needn't have a design vector; the array starts as
  // zeros.
  KJGetVal(font, "defaultdesignvector", options.designVector, sizeof options.designVector);
  if (device.languageLevel < 2) options.flags = KJPSOptionLevel1 | KJPSOptionOtherSubrs;
  return options;
}

// The procedure set that a font of this kind relies on, or null if it needs none. For Type 1 that
// depends on the flag which DownloadOptions sets below level 2.
const char* ProcSetNeeded(int32_t kind, const KJPSDownloadOptions& options) {
  switch (kind) {
    case KJPSKindType1:
      return options.flags & KJPSOptionOtherSubrs ? "cffHeader" : nullptr;
    case KJPSKindType42:
      return "t42Header";
    case KJPSKindCID:
      return "makecomposite";
    case KJPSKindType3:
      return "t3Header";
    default:
      return nullptr;
  }
}

// Two lists of equal length: `codes[i]` belongs to `glyphs[i]`. The engine gets them as bare
// pointers with one count.
struct CodedGlyphs {
  std::vector<uint32_t> glyphs;
  std::vector<uint16_t> codes;
};

// The glyphs of all bytes that are characters in the platform's code page, so that "(Text) show"
// works.
CodedGlyphs GlyphsOfBytes(KJFontDict* font) {
  CodedGlyphs found;
  // The counter is wider than a byte because a uint8_t could never exceed 255, and the loop
  // wouldn't end.
  for (uint16_t code = kFirstCode; code <= UINT8_MAX; ++code) {
    const uint8_t text = code;
    KJGlyphEntry entry{};
    int32_t count = 1;
    // Glyph 0 stands for a missing character, so such codes are left out and the list may have
    // gaps.
    if (KJGetGlyphIDs(font, &text, 1, nullptr, 0, &entry, &count) != KJStatusOk || !entry.glyph)
      continue;
    found.glyphs.push_back(entry.glyph);
    found.codes.push_back(code);
  }
  return found;
}

}  // namespace

void Print(const FontHost& host, Arguments arguments) {
  if (arguments.size() < 3) WrongUsage("print takes a font, a size, a text and -o OUT");
  const double size = NumberIn(arguments[1], 0.01, 10000.0, "the size");
  const Options options(arguments.subspan(3));
  if (!options.glyphs.empty()) WrongUsage("--glyphs is an option of download");
  // Refused before the font is looked up or a job begun.
  if (options.device.psFontDownload == KJPSDownloadCompiled ||
      options.device.psFontDownload == KJPSDownloadSubset ||
      options.device.ttFontDownload == KJTTDownloadFile) {
    WrongUsage("--ps-download 4 and 5 and --tt-download 9 make font files, which can't be printed");
  }
  try {
    // Converted only as a test, so that malformed UTF-8 counts as wrong usage, with status 2; the
    // result is dropped.
    Utf16FromUtf8(arguments[2]);
  } catch (const std::runtime_error& error) {
    WrongUsage(error.what());
  }
  KJFontDict* font = FindFontForText(host, arguments[0], arguments[2]);
  host.CheckOutput(options.path);

  PrintJob job(host.Binder(), options.device);
  std::istringstream lines(arguments[2]);
  // Leaves room for capitals above the first baseline: at size 12 the margin of 72 wins over 8.4,
  // at size 200 the baseline moves down to 140.
  const double firstBaseline = std::max(kMargin, kCapHeight * size);
  double baseline = firstBaseline;
  std::string cutLines;
  int number = 0;
  // An empty line adds no glyphs but still moves the baseline down.
  for (std::string line; std::getline(lines, line);) {
    std::erase(line, '\r');  // fonts show it as a box, and tabs, too
    std::ranges::replace(line, '\t', ' ');
    // The second condition keeps pages from staying empty. At size 2000 the first baseline, 1400,
    // already lies below the last one allowed; without the condition the job would turn the page
    // before its first line.
    if (baseline > kLastBaseline && baseline > firstBaseline) {
      job.NextPage();
      baseline = firstBaseline;
    }
    const std::vector<KJGlyphEntry> glyphs = GlyphsOfText(font, line);
    const std::vector<double> advances = Advances(font, glyphs);
    const double width = std::accumulate(advances.begin(), advances.end(), 0.0) / kUnitsPerEm;
    ++number;
    // The width is in ems here: 40 ems at size 12 reach 72 + 480 = 552. A line that doesn't fit is
    // noted and still added, as long as its baseline is within kFarthestPlace.
    if (kMargin + width * size > PrintJob::kPageWidth || baseline > PrintJob::kPageHeight)
      cutLines += (cutLines.empty() ? " " : ", ") + std::to_string(number);
    if (baseline <= kFarthestPlace) job.Add(RunOfGlyphs(font, size, glyphs, kMargin, baseline));
    baseline += kLineSpacing * size;
  }
  // Written before the complaint about cut lines, so the user gets the pages even when the verb
  // fails for that reason.
  WriteFile(options.path, job.Finish());
  if (!cutLines.empty())
    throw Failure("the page is too small for all of line" + cutLines + " at this size");
}

void Download(const FontHost& host, Arguments arguments) {
  if (arguments.empty()) WrongUsage("download takes a font and -o OUT");
  const Options options(arguments.subspan(1));
  const std::string& name = arguments[0];
  KJFontDict* font = host.FindFont(name);
  host.CheckOutput(options.path);
  for (uint32_t glyph : options.glyphs) {
    // Ids run from 0 to one less than the count.
    if (glyph >= static_cast<uint32_t>(GlyphCountOf(font)))
      throw Failure(name + " has no glyph " + std::to_string(glyph));
  }

  // Declared before `stream`, which writes into it, and so destroyed after it.
  StringStream output;
  const KJPSDownloadOptions request = DownloadOptions(font, options.device);
  // Filled in by KJNewPSFontStream; the header, the procedure set and the codes all depend on it.
  int32_t kind = 0;
  const std::unique_ptr<KJPSFontStream, decltype(&KJDeletePSFontStream)> stream(
      KJNewPSFontStream(font, &request, &options.device, &output, &kind), KJDeletePSFontStream);
  if (!stream) throw Failure(name + " can't be downloaded with these settings");

  // A bare font file has to begin with its own first bytes, so it gets no PostScript header.
  if (kind != KJPSKindFile) output.bytes = "%!PS\r\n";
  const char* set = ProcSetNeeded(kind, request);
  // Goes out ahead of the font, whose PostScript uses these procedures.
  if (set && !KJStreamPSProcSet(set, int16_t(options.device.languageLevel), nullptr, &output))
    throw Failure(std::string("can't write the procedure set ") + set);

  // Chosen glyphs get codes in the order given: with --glyphs 5,9 glyph 5 has code 32 and glyph 9
  // has 33.
  CodedGlyphs coded = {options.glyphs, std::vector<uint16_t>(options.glyphs.size())};
  std::iota(coded.codes.begin(), coded.codes.end(), kFirstCode);
  const bool isWhole = options.glyphs.empty();
  // A font file or CIDFont sent whole keeps `coded` empty, since neither takes its codes from
  // here.
  if (isWhole && kind != KJPSKindFile && kind != KJPSKindCID) coded = GlyphsOfBytes(font);
  const auto send = [&](int32_t count, const uint16_t* codes) {
    return KJPSFontStreamDownloadIncr(stream.get(), count, coded.glyphs.data(), nullptr, codes,
                                      nullptr);
  };
  const auto count = static_cast<int32_t>(coded.glyphs.size());
  // For a whole font the coded glyphs go first, if there are any, and then a count of -1 asks for
  // the rest. Chosen glyphs need only the first call. A failure of either leaves the output file
  // untouched.
  if ((count && !send(count, coded.codes.data())) || (isWhole && !send(-1, nullptr)))
    throw Failure("the download of " + name + " failed");
  WriteFile(options.path, output.bytes);
}

}  // namespace kjhost
