// The operations of a font stream that no export offers.
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "kerjet.h"
#include "ps_font_stream.h"
#include "test_host_memory.h"
#include "test_machine.h"

namespace kerjet {
namespace {

// Collects what a font stream writes. `proc` is a plain function pointer, so its lambda can't
// capture and instead gets back to `text` by casting the stream that it is called with.
struct TextStream : KJStream {
  TextStream() {
    proc = [](KJStream* stream, int32_t, void* buffer, size_t* count) {
      static_cast<TextStream*>(stream)->text.append(static_cast<char*>(buffer), *count);
    };
  }
  std::string text;
};

TEST(FontStream, EstimatesTheFontOnceAndSendsTablesOfNames) {
  const platform::TestMachine machine;
  TestHostMemory host;
  const KJMemProcs procs = host.Procs();
  ASSERT_TRUE(KJInitialize(ZEVInitialize(nullptr, nullptr, nullptr), &procs, KJFlagNoInstalledFonts,
                           KJScriptRoman));
  KJFontContext* context = KJCreateFontContext();
  const char* const folders[] = {"/usr/share/fonts/truetype/dejavu", nullptr};
  KJAddFontsAndConfig(context, 1, 0, folders, nullptr);
  TextStream output;
  const KJPSDownloadOptions options = {false, KJPSFormatAny, {}, 2, 0};
  const KJPSDeviceSettings device = {false, KJTTDownloadDefault, KJPSDownloadDefault, 2};
  KJPSFontStream* stream = KJNewPSFontStream(KJFindFont(context, "DejaVuSans", KJTechnologyAny),
                                             &options, &device, &output, nullptr);
  ASSERT_TRUE(stream);

  const uint32_t twoGlyphs[] = {40, 41};
  // The first estimate for a stream counts the font itself besides the two glyphs, and the second
  // counts the glyphs alone, so equal arguments give different results and the order of these
  // calls matters.
  const uint32_t withFont = stream->EstimateMemory({twoGlyphs});
  const uint32_t glyphsAlone = stream->EstimateMemory({twoGlyphs});
  EXPECT_GT(withFont, 5 * glyphsAlone);

  std::vector<Atom> names(kCodeCount, atom::kNotdef);
  // Code 200 alone gets a name other than .notdef and a glyph, 36; the other codes keep
  // UINT32_MAX.
  std::vector<uint32_t> ids(kCodeCount, UINT32_MAX);
  names[200] = InternString("chosen");
  ids[200] = 36;
  // Names need their ids: an empty second table is refused.
  EXPECT_FALSE(stream->DownloadGlyphNames(names, {}));
  EXPECT_TRUE(stream->DownloadGlyphNames(names, ids));
  EXPECT_NE(output.text.find("/chosen"), std::string::npos);
  // Sending the names must not make the font count again.
  EXPECT_EQ(stream->EstimateMemory({twoGlyphs}), glyphsAlone);

  KJDeletePSFontStream(stream);
  KJTerminate();
  ZEVTerminate();
}

}  // namespace
}  // namespace kerjet
