// A PostScript page in three font technologies. Its lines are shown by one call, which sends each
// font's glyphs together.
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <stdexcept>
#include <string>

#include "glyph_runs.h"
#include "print_job.h"

namespace {

// Neither lambda captures anything, so both convert to plain function pointers. Blocks from malloc
// must go back to free, so change the two together.
constexpr KJMemProcs kMemory = {[](size_t size, void*) { return std::malloc(size); },
                                [](void* block, void*) { std::free(block); }, nullptr};

struct Specimen {
  const char *folder, *font, *title;
};
constexpr Specimen kSpecimens[] = {
    {"/usr/share/fonts/type1/urw-base35", "NimbusRoman-Regular", "Type 1"},
    {"/usr/share/fonts/opentype/urw-base35", "P052-Italic", "OpenType with CFF outlines"},
    {"/usr/share/fonts/truetype/dejavu", "DejaVuSans", "TrueType"},
};

// Every call makes a new context that is given just the folder of this specimen. A font that isn't
// found ends the run through the catch of main.
KJFontDict* FontOf(const Specimen& specimen) {
  KJFontContext* context = KJCreateFontContext();
  const char* const folders[] = {specimen.folder, nullptr};
  KJAddFontsAndConfig(context, 1, 0, folders, nullptr);
  KJFontDict* font = KJFindFont(context, specimen.font, KJTechnologyAny);
  if (!font) throw std::runtime_error(std::string(specimen.font) + " is not installed");
  return font;
}

std::string SpecimenPage(ZEVGetProcAddress* binder) {
  PrintJob job(binder, {false, KJTTDownloadDefault, KJPSDownloadDefault, 2});
  double y = 40;
  for (const Specimen& specimen : kSpecimens) {
    KJFontDict* font = FontOf(specimen);
    // Advances y before placing the text, and y carries over from line to line and font to font.
    // The first title lands at 40 + 30 + 1.4 * 30 = 112, and each specimen takes 185.6 in all.
    const auto line = [&](double size, const char* text) {
      job.Add(RunOfGlyphs(font, size, GlyphsOfText(font, text), 72, y += 1.4 * size));
    };
    y += 30;
    line(30, specimen.title);
    y += 10;
    for (double size : {8, 11, 15, 20}) line(size, "The quick brown fox jumps over the lazy dog.");
    line(20, "Größe, déjà vu, Łódź, (12 × 34) € ½");
  }
  return job.Finish();
}

}  // namespace

int main(int argc, char** argv) try {
  const std::string path = std::string(argc > 1 ? argv[1] : ".") + "/printed.ps";
  // KJInitialize needs the binder that ZEVInitialize returns, which fixes this order; the two are
  // ended in reverse.
  ZEVGetProcAddress* binder = ZEVInitialize(nullptr, nullptr, nullptr);
  if (!binder || !KJInitialize(binder, &kMemory, KJFlagNoInstalledFonts, KJScriptRoman))
    throw std::runtime_error("the libraries did not start");
  const std::string page = SpecimenPage(binder);
  // The flush pushes buffered bytes out before the stream is tested, so a write that fails late is
  // noticed too. Binary mode keeps the file as long as page.size() says.
  if (!(std::ofstream(path, std::ios::binary) << page << std::flush))
    throw std::runtime_error("can't write " + path);
  std::printf("A PostScript page with its fonts, %zu bytes: %s\n", page.size(), path.c_str());
  KJTerminate();
  ZEVTerminate();
  return 0;
} catch (const std::exception& error) {
  std::fprintf(stderr, "%s\n", error.what());
  return 1;
}
