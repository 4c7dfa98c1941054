// A PostScript page of distinct glyphs with its font, beside cairo's PostScript surface. Both start
// each job anew with the font already found. "bytes" is what the text adds to an empty job.
#include <benchmark/benchmark.h>
#include <cairo/cairo-ft.h>
#include <cairo/cairo-ps.h>

#include <cstdlib>
#include <string>
#include <vector>

#include "glyph_runs.h"
#include "print_job.h"

namespace {

constexpr double kSize = 0.5;  // small enough for all glyphs to stand on the page

struct Sample {
  const char *name, *folder, *file, *font;
  bool chinese;
};
constexpr Sample kSamples[] = {
    {"type1", "type1/urw-base35", "NimbusRoman-Regular.t1", "NimbusRoman-Regular", false},
    {"cff", "opentype/urw-base35", "NimbusRoman-Regular.otf", "NimbusRoman-Regular", false},
    {"truetype", "truetype/dejavu", "DejaVuSans.ttf", "DejaVuSans", false},
    {"cid", "opentype/noto", "NotoSansCJK-Regular.ttc", "NotoSansCJKjp-Regular", true},
    {"truetype_cid", "truetype/wqy", "wqy-microhei.ttc", "WenQuanYiMicroHei", true},
};

std::string FolderOf(const Sample& sample) {
  return "/usr/share/fonts/" + std::string(sample.folder);
}

std::string TextOf(const Sample& sample) {
  if (!sample.chinese) return "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
  std::string text;
  for (int c = 0x4E00; c < 0x4E00 + 600 * 7; c += 7)
    text += {char(0xE0 | c >> 12), char(0x80 | (c >> 6 & 0x3F)), char(0x80 | (c & 0x3F))};
  return text;
}

// `print` gives the length of a job that shows a text.
template <typename Print>
void Measure(benchmark::State& state, const Sample& sample, Print print) {
  const std::string text = TextOf(sample);
  size_t bytes = 0;
  for (auto _ : state) bytes = print(text);
  state.counters["bytes"] = double(bytes - print(""));
}

void Kerjet(benchmark::State& state, ZEVGetProcAddress* binder, const Sample& sample, bool binary) {
  KJFontContext* context = KJCreateFontContext();
  const std::string folder = FolderOf(sample);
  const char* const folders[] = {folder.c_str(), nullptr};
  KJAddFontsAndConfig(context, 1, 0, folders, nullptr);
  if (KJFontDict* font = KJFindFont(context, sample.font, KJTechnologyAny)) {
    Measure(state, sample, [&](const std::string& text) {
      PrintJob job(binder, {binary, KJTTDownloadDefault, KJPSDownloadDefault, 2});
      job.Show(RunOfGlyphs(font, kSize, GlyphsOfText(font, text), 72, 72));
      return job.Finish().size();
    });
  } else {
    state.SkipWithError("the font is not installed");
  }
  KJDeleteFontContext(context);
}

void Cairo(benchmark::State& state, const Sample& sample) {
  const std::string path = FolderOf(sample) + '/' + sample.file;
  FcPattern* pattern = FcPatternBuild(nullptr, FC_FILE, FcTypeString, path.c_str(), FC_INDEX,
                                      FcTypeInteger, 0, nullptr);
  cairo_font_face_t* face = cairo_ft_font_face_create_for_pattern(pattern);
  Measure(state, sample, [&](const std::string& text) {
    std::string job;
    cairo_surface_t* surface = cairo_ps_surface_create_for_stream(
        [](void* out, const unsigned char* data, unsigned length) {
          static_cast<std::string*>(out)->append(reinterpret_cast<const char*>(data), length);
          return CAIRO_STATUS_SUCCESS;
        },
        &job, PrintJob::kPageWidth, PrintJob::kPageHeight);
    cairo_t* page = cairo_create(surface);
    cairo_set_font_face(page, face);
    cairo_set_font_size(page, kSize);
    cairo_move_to(page, 72, 72);
    cairo_show_text(page, text.c_str());
    cairo_destroy(page);
    cairo_surface_destroy(surface);
    return job.size();
  });
  cairo_font_face_destroy(face);
  FcPatternDestroy(pattern);
}

}  // namespace

int main(int argc, char** argv) {
  const KJMemProcs memory = {[](size_t size, void*) { return std::malloc(size); },
                             [](void* block, void*) { std::free(block); }, nullptr};
  ZEVGetProcAddress* binder = ZEVInitialize(nullptr, nullptr, nullptr);
  if (!KJInitialize(binder, &memory, KJFlagNoInstalledFonts, KJScriptRoman)) return 1;
  for (const Sample& sample : kSamples) {
    const std::string name = sample.name;
    benchmark::RegisterBenchmark((name + "/kerjet").c_str(), Kerjet, binder, sample, false);
    benchmark::RegisterBenchmark((name + "/kerjet_binary").c_str(), Kerjet, binder, sample, true);
    benchmark::RegisterBenchmark((name + "/cairo").c_str(), Cairo, sample);
  }
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
  KJTerminate();
  ZEVTerminate();
}
