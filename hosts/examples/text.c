/* text OUT.ppm: a line in an installed font, served by the font engine to the graphics manager. */
#include <kerjet.h>
#include <stdlib.h>

#include "page.h"

static void* Allocate(size_t size, void* client) { return (void)client, malloc(size); }
static void Free(void* block, void* client) { (void)client, free(block); }

int main(int argc, char** argv) {
  if (argc != 2) return PrintError("usage: text OUT.ppm"), 2;
  enum { kOne = 1 << 16 }; /* in 16.16 fixed point */
  const KJMemProcs memory = {Allocate, Free, NULL};
  const float black[] = {0, 0, 0};
  ZEVGetProcAddress* find = ZEVInitialize(NULL, NULL, PrintError);
  Page page;
  if (!find || !OLMInitialize(find) || !KJInitialize(find, &memory, 0, KJScriptRoman) ||
      !OpenPage(&page, find, 330, 60, black))
    return 1;

  KJFontDict* font = KJFindFont(NULL, "DejaVuSerif", KJTechnologyAny);
  const uint8_t text[] = "\0H\0a\0m\0b\0u\0r\0g\0e\0f\0o\0n\0s";
  KJGlyphEntry glyphs[sizeof text / 2];
  int32_t count = sizeof text / 2;
  if (!font ||
      KJGetGlyphIDs(font, text, sizeof text - 1, KJGetPreDefinedEncoding(KJEncodingUTF16BigEndian),
                    0, glyphs, &count) != KJStatusOk) {
    PrintError("The font DejaVuSerif isn't there or can't be read.");
    return 1;
  }

  const OLMTextRun run = {.font = font,
                          .server = KJGetOLMFontServer(),
                          .data = glyphs,
                          .dataLength = count * (int32_t)sizeof glyphs[0],
                          .matrix = {40 * kOne, 0, 0, 40 * kOne, 0, 0},
                          .flags = OLMRunGlyphEntries | OLMRunRelative};
  page.ports.MoveTo(page.port, 10, 42);
  page.ports.Show(page.port, &run, OLMShowFill, NULL);

  const int isWritten = ClosePage(&page, argv[1]);
  KJTerminate();
  OLMTerminate();
  ZEVTerminate();
  return !isWritten;
}
