// Decoding and translating text, at three lengths: a character must cost the same in all of them.
// FreeType's look-up of glyph indices and iconv stand beside them.

#include <benchmark/benchmark.h>
#include <ft2build.h>
#include <iconv.h>
#include FT_FREETYPE_H

#include <cstdlib>
#include <string>
#include <string_view>
#include <vector>

#include "kerjet.h"

namespace {

// Measures the cost per character of finding glyphs and translating text, with FreeType and iconv
// doing similar work for comparison. Sample text is repeated to the wanted length and encoded by
// iconv before the timing. Each benchmark then passes a callable to a common Measure, which checks
// it once and times it. The library must be initialized before the benchmarks run and terminated
// after them, so main is written out here.
constexpr const char* kLatinFont = "DejaVuSans";
constexpr const char* kLatinFile = "/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf";
constexpr const char* kJapaneseFont = "NotoSansCJKjp-Regular";
// The dash, curly quotes and euro sign exist in code page 1252 but not in Latin-1.
constexpr std::u16string_view kLatin = u"Grüße aus Köln – “déjà vu” for 20 €. ";
// In code page 932 the Japanese characters take two bytes and the Latin ones a single byte, so a
// decoder must cope with changing lengths.
constexpr std::u16string_view kJapanese = u"吾輩は猫である。名前はまだ無い。Soseki 1905";

struct Text {
  const char* font;
  std::u16string_view sample;
  // Must name the same encoding as `encoding` below: iconv writes the bytes by this name, and the
  // library reads them by that number.
  const char* iconvName;
  int32_t encoding;
};
constexpr Text kLatinUTF16 = {kLatinFont, kLatin, "UTF-16LE", KJEncodingUTF16LittleEndian};
constexpr Text kLatin1252 = {kLatinFont, kLatin, "CP1252", KJEncodingWindows};
constexpr Text kJapaneseUTF16 = {kJapaneseFont, kJapanese, "UTF-16LE", KJEncodingUTF16LittleEndian};
constexpr Text kShiftJIS = {kJapaneseFont, kJapanese, "CP932", KJEncodingWindows};

std::u16string Characters(std::u16string_view sample, size_t count) {
  std::u16string text;
  while (text.size() < count) text += sample;
  // Cuts by UTF-16 units. The samples hold no surrogate pairs, so no character is split.
  return text.substr(0, count);
}

size_t Convert(iconv_t converter, void* source, size_t length, std::vector<uint8_t>& output) {
  char* from = static_cast<char*>(source);
  char* to = reinterpret_cast<char*>(output.data());
  size_t room = output.size();
  iconv(converter, &from, &length, &to, &room);
  // iconv lowers `room` by what it writes: an output of 200 bytes with 100 left gives 100.
  return output.size() - room;
}

std::vector<uint8_t> Encoded(const Text& text, size_t count) {
  // Two bytes for each character are enough in all the encodings used here. The vector then
  // shrinks to what was written: 100 characters take 200 bytes as UTF-16 but 100 in code page
  // 1252.
  std::vector<uint8_t> bytes(2 * count);
  const iconv_t converter = iconv_open(text.iconvName, "UTF-16LE");
  bytes.resize(Convert(converter, Characters(text.sample, count).data(), 2 * count, bytes));
  iconv_close(converter);
  return bytes;
}

// Times `work`, which answers whether it succeeded, and reports the time of one character.
template <typename Work>
void Measure(benchmark::State& state, Work work) {
  // This first call isn't timed. It shows whether the work succeeds at all and takes any cost of
  // first use out of the result.
  if (!work()) return state.SkipWithError("failed; is the font installed?");
  for (auto _ : state) benchmark::DoNotOptimize(work());
  // The rate is characters per second over all iterations, and inverting it gives seconds per
  // character. A call that takes 1 microsecond for 100 characters shows 10 ns.
  state.counters["character"] = benchmark::Counter(
      state.range(), benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}

void GlyphIDs(benchmark::State& state, Text text) {
  KJFontDict* font = KJFindFont(nullptr, text.font, KJTechnologyAny);
  const std::vector<uint8_t> bytes = Encoded(text, state.range());
  std::vector<KJGlyphEntry> entries(state.range());
  Measure(state, [&] {
    // Set anew for each call, because the library gets its address and may change it.
    int32_t count = entries.size();
    return KJGetGlyphIDs(font, bytes.data(), bytes.size(), KJGetPreDefinedEncoding(text.encoding),
                         0, entries.data(), &count) == KJStatusOk;
  });
}

void FreeTypeIndices(benchmark::State& state) {
  FT_Library library;
  FT_Face face;
  // FreeType returns nonzero on failure, so the face is opened only if the library started.
  if (FT_Init_FreeType(&library) || FT_New_Face(library, kLatinFile, 0, &face)) std::abort();
  const std::u16string text = Characters(kLatin, state.range());
  Measure(state, [&] {
    for (char16_t character : text) benchmark::DoNotOptimize(FT_Get_Char_Index(face, character));
    return true;
  });
  // Also frees the face that was opened from this library.
  FT_Done_FreeType(library);
}

void Translate(benchmark::State& state, Text text, int32_t target) {
  KJTranslator* translator = KJNewTranslator(KJFindFont(nullptr, text.font, KJTechnologyAny),
                                             KJGetPreDefinedEncoding(target));
  const std::vector<uint8_t> bytes = Encoded(text, state.range());
  std::vector<uint8_t> output(2 * state.range());
  Measure(state, [&] {
    // Both are passed by address, so each call starts again from the full sizes.
    int32_t length = bytes.size(), size = output.size();
    return KJTranslateEncoding(translator, bytes.data(), &length,
                               KJGetPreDefinedEncoding(text.encoding), output.data(), &size,
                               nullptr, 0) == KJStatusOk;
  });
  KJDeleteTranslator(translator);
}

void TranslateByCMaps(benchmark::State& state) {
  // This CMap reads the same Shift-JIS bytes that the iconv benchmark gets.
  KJUniTranslator* translator = KJNewCMapUnicodeTranslator(nullptr, "90ms-RKSJ-H");
  const std::vector<uint8_t> bytes = Encoded(kShiftJIS, state.range());
  std::vector<uint8_t> output(2 * state.range());
  Measure(state, [&] {
    int32_t length = bytes.size(), size = output.size();
    return KJTranslateUnicode(translator, bytes.data(), &length, output.data(), &size, nullptr,
                              0) == KJStatusOk;
  });
}

void Iconv(benchmark::State& state) {
  std::vector<uint8_t> bytes = Encoded(kShiftJIS, state.range());
  std::vector<uint8_t> output(2 * state.range());
  const iconv_t converter = iconv_open("UTF-16BE", "CP932");
  Measure(state, [&] { return Convert(converter, bytes.data(), bytes.size(), output) > 0; });
  iconv_close(converter);
}

void Lengths(benchmark::internal::Benchmark* run) {
  // Each length is a hundred times the one before, so a cost that grows faster than the text shows
  // in the time per character.
  run->Arg(100)->Arg(10'000)->Arg(1'000'000)->MinTime(0.1);
}

BENCHMARK_CAPTURE(GlyphIDs, latin UTF16, kLatinUTF16)->Apply(Lengths);
BENCHMARK_CAPTURE(GlyphIDs, latin 1252, kLatin1252)->Apply(Lengths);
BENCHMARK_CAPTURE(GlyphIDs, japanese UTF16, kJapaneseUTF16)->Apply(Lengths);
BENCHMARK_CAPTURE(GlyphIDs, shiftJIS, kShiftJIS)->Apply(Lengths);
BENCHMARK(FreeTypeIndices)->Apply(Lengths);
BENCHMARK_CAPTURE(Translate, 1252 to UCS2, kLatin1252, KJEncodingUCS2BigEndian)->Apply(Lengths);
BENCHMARK_CAPTURE(Translate, UTF16 to 1252, kLatinUTF16, KJEncodingWindows)->Apply(Lengths);
BENCHMARK_CAPTURE(Translate, shiftJIS to UTF16, kShiftJIS, KJEncodingUTF16BigEndian)
    ->Apply(Lengths);
BENCHMARK(TranslateByCMaps)->Apply(Lengths);
BENCHMARK(Iconv)->Apply(Lengths);

}  // namespace

int main(int argc, char** argv) {
  const KJMemProcs memory = {[](size_t size, void*) { return std::malloc(size); },
                             [](void* block, void*) { std::free(block); }, nullptr};
  // The benchmarks were registered before main but call the library only when they run, so
  // initializing here is early enough.
  if (!KJInitialize(ZEVInitialize(nullptr, nullptr, nullptr), &memory, KJFlagSharedFolder,
                    KJScriptRoman))
    return 1;
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
  KJTerminate();
}
