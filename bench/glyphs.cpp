// The font engine's glyphs beside FreeType's and cairo's, in one run and by processor time. `ours`
// and `peer` are nanoseconds a glyph; `ratio` is ours by the peer's, so below 1 we are faster.
#include <benchmark/benchmark.h>
#include <cairo/cairo-ft.h>
#include <freetype/ftadvanc.h>

#include <algorithm>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <string>

#include "glyph_runs.h"
#include "raster_page.h"

namespace {

// Sets the font engine against FreeType or cairo on the same font file and the same 62 characters.
// Contest opens the font on both sides and prepares the text; each benchmark hands its Compare two
// pieces of work, which are timed alternately and reported per glyph. The three benchmarks cover
// rendering at a new size, showing text again and again, and looking up glyphs with their
// advances. A font that cannot be opened skips its row.
constexpr KJMemProcs kMemory = {[](size_t size, void*) { return std::malloc(size); },
                                [](void* block, void*) { std::free(block); }, nullptr};

struct Sample {
  const char *label, *name, *file;
  bool isCJK = false;
};
constexpr Sample kSamples[] = {
    {"TrueType", "DejaVuSans", "truetype/dejavu/DejaVuSans.ttf"},
    {"CFF", "NimbusRoman-Regular", "opentype/urw-base35/NimbusRoman-Regular.otf"},
    {"Type 1", "NimbusRoman-Regular", "type1/urw-base35/NimbusRoman-Regular.t1"},
    {"CID", "NotoSansCJKjp-Regular", "opentype/noto/NotoSansCJK-Regular.ttc", true},
};

// The libraries, started once.
ZEVGetProcAddress* Binder() {
  // The static local runs this once, at the first call. ZEVInitialize comes first, since the other
  // two need its result.
  static ZEVGetProcAddress* const find = [] {
    ZEVGetProcAddress* binder = ZEVInitialize(nullptr, nullptr, nullptr);
    if (!OLMInitialize(binder) || !KJInitialize(binder, &kMemory, KJFlagNoInstalledFonts, 0))
      std::abort();
    return binder;
  }();
  return find;
}

// One font for both sides, and a text of 62 different characters.
struct Contest {
  explicit Contest(benchmark::State& state) : sample(kSamples[state.range(0)]) {
    state.SetLabel(sample.label);
    const std::filesystem::path path = std::filesystem::path("/usr/share/fonts") / sample.file;
    // The engine is given the whole folder and picks the font by name, while FreeType opens the
    // file itself, at face index 0.
    const std::string folder = path.parent_path();
    const char* const list[] = {folder.c_str(), nullptr};
    Binder();
    context = KJCreateFontContext();
    KJAddFontsAndConfig(context, 1, 0, list, nullptr);
    font = KJFindFont(context, sample.name, KJTechnologyAny);
    static FT_Library library = nullptr;
    if (!library) FT_Init_FreeType(&library);
    // If the engine lacks the font, FreeType is not asked and face stays null. The benchmarks test
    // face after construction, because SkipWithError does not leave the function by itself.
    if (!font || FT_New_Face(library, path.c_str(), 0, &face)) {
      state.SkipWithError("the font is not installed");
      return;
    }
    for (char16_t i = 0; i < 62; ++i) {
      // The additions skip the gaps in ASCII: i = 9 gives '9', i = 10 gives 48 + 10 + 7 = 65, 'A',
      // and i = 36 gives 48 + 36 + 13 = 97, 'a'. The CJK characters are 97 code points apart, from
      // 0x4E00 to 0x651D.
      const char16_t character =
          sample.isCJK ? 0x4E00 + 97 * i : '0' + i + (i > 9) * 7 + (i > 35) * 6;
      characters += character;
      // High byte first, to match the big-endian encoding that Decode names.
      utf16.insert(utf16.end(), {uint8_t(character >> 8), uint8_t(character)});
    }
    // Decode takes its count from this size, so it has to be set before the call.
    glyphs.resize(characters.size());
    Decode();
  }
  ~Contest() {
    KJDeleteFontContext(context);
    if (face) FT_Done_Face(face);
  }

  void Decode() {
    int32_t count = Count();
    KJGetGlyphIDs(font, utf16.data(), int32_t(utf16.size()),
                  KJGetPreDefinedEncoding(KJEncodingUTF16BigEndian), 0, glyphs.data(), &count);
  }
  int32_t Count() const { return int32_t(glyphs.size()); }

  // Runs both by turns, `repeats` times each, and reports the best turns.
  template <typename Ours, typename Peer>
  void Compare(benchmark::State& state, int repeats, Ours ours, Peer peer) {
    const auto timed = [&](auto work) {
      timespec start, end;
      // This clock counts the calling thread's processor time only: waiting is left out, and so is
      // work done on other threads.
      clock_gettime(CLOCK_THREAD_CPUTIME_ID, &start);
      for (int i = 0; i < repeats; ++i) work();
      clock_gettime(CLOCK_THREAD_CPUTIME_ID, &end);
      // Nanoseconds per glyph: 620000 ns for 100 repeats of 62 glyphs come to 100.
      return ((end.tv_sec - start.tv_sec) * 1e9 + (end.tv_nsec - start.tv_nsec)) / repeats /
             Count();
    };
    double ourBest = 1e18, peerBest = 1e18;
    for (auto _ : state) {
      ourBest = std::min(ourBest, timed(ours));
      peerBest = std::min(peerBest, timed(peer));
    }
    state.counters = {{"ours", ourBest}, {"peer", peerBest}, {"ratio", ourBest / peerBest}};
  }

  const Sample& sample;
  KJFontContext* context = nullptr;
  KJFontDict* font = nullptr;
  FT_Face face = nullptr;
  std::u16string characters;
  std::vector<uint8_t> utf16;
  std::vector<KJGlyphEntry> glyphs;
};

void FirstGreyMap(benchmark::State& state) {
  Contest c(state);
  if (!c.face) return;
  const auto size = int(state.range(1));
  FT_Set_Pixel_Sizes(c.face, 0, size);
  KJMatrix matrix = {ToFixed(size), 0, 0, ToFixed(size)};
  // One repeat per turn, since each call of our work needs a matrix not used before. The lambda
  // holds the matrix by reference, so d goes on growing from turn to turn.
  c.Compare(
      state, 1,
      [&] {
        ++matrix.d;  // the same size in a new instance
        void* lock;
        if (KJGetGlyphMaps(c.font, c.glyphs.data(), c.Count(), &matrix, nullptr, KJMapsGrey,
                           nullptr, nullptr, nullptr, &lock) != KJStatusOk) {
          std::abort();
        }
        KJReleaseGlyphMapLocks(lock);
      },
      [&] {
        // FreeType keeps no rendered glyphs, so each call loads and renders anew into the face's
        // one slot.
        for (char16_t character : c.characters)
          FT_Load_Char(c.face, character, FT_LOAD_RENDER | FT_LOAD_NO_AUTOHINT | FT_LOAD_NO_BITMAP);
      });
}
BENCHMARK(FirstGreyMap)->ArgsProduct({{0, 1, 2, 3}, {12, 24, 48, 96}})->Iterations(20);

void CachedText(benchmark::State& state) {
  constexpr int kWidth = 800, kHeight = 40, kSize = 12;
  Contest c(state);
  if (!c.face) return;
  RasterPage page(Binder(), kWidth, kHeight);
  page->MoveTo(page.Port(), 0, 0);
  const OLMTextRun run = RunOfGlyphs(c.font, kSize, c.glyphs, 10, 20);

  cairo_surface_t* surface = cairo_image_surface_create(CAIRO_FORMAT_RGB24, kWidth, kHeight);
  cairo_t* cairo = cairo_create(surface);
  // cairo keeps the face in caches of its own.
  FT_Reference_Face(c.face);
  cairo_font_face_t* face = cairo_ft_font_face_create_for_ft_face(c.face, FT_LOAD_NO_AUTOHINT);
  cairo_set_font_face(cairo, face);
  cairo_set_font_size(cairo, kSize);
  const KJMatrix scale = {ToFixed(kSize), 0, 0, ToFixed(kSize)};
  // The engine computes the x positions for cairo too, from the same start (10, 20) as the run, so
  // both sides space the text alike.
  KJFixedPoint pen = {ToFixed(10), ToFixed(20)};
  KJGetGlyphLocations(c.font, c.glyphs.data(), c.Count(), &scale, nullptr, &pen, false);
  std::vector<cairo_glyph_t> placed;
  // Glyph indices are looked up here, ahead of the timing, to leave cairo only the showing.
  for (int i = 0; i < c.Count(); ++i)
    placed.push_back({FT_Get_Char_Index(c.face, c.characters[i]), FromFixed(c.glyphs[i].x), 20});

  c.Compare(
      state, 100, [&] { page.Show(run); },
      [&] { cairo_show_glyphs(cairo, placed.data(), c.Count()); });
  cairo_destroy(cairo);
  cairo_font_face_destroy(face);
  cairo_surface_destroy(surface);
}
BENCHMARK(CachedText)->DenseRange(0, 3)->Iterations(30);

void IdsAndAdvances(benchmark::State& state) {
  Contest c(state);
  if (!c.face) return;
  c.Compare(
      state, 50,
      [&] {
        c.Decode();
        // The pen is passed by address, so each repeat starts with a fresh one.
        KJFixedPoint pen = {};
        KJGetGlyphLocations(c.font, c.glyphs.data(), c.Count(), nullptr, nullptr, &pen, false);
      },
      [&] {
        FT_Fixed advance;
        for (char16_t character : c.characters)
          FT_Get_Advance(c.face, FT_Get_Char_Index(c.face, character), FT_LOAD_NO_SCALE, &advance);
      });
}
BENCHMARK(IdsAndAdvances)->DenseRange(0, 3)->Iterations(30);

}  // namespace

BENCHMARK_MAIN();
