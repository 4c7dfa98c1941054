// Test fixture that loads the fonts written by make_test_fonts.py into the engine.
#pragma once

#include <gtest/gtest.h>

#include <string>

#include "engine_observer.h"
#include "font_list.h"
#include "font_program.h"
#include "font_recognition.h"
#include "test_host_memory.h"

namespace kerjet {

class TestFonts : public testing::Test {
 protected:
  TestFonts() {
    InitEngineMemory(host_.Procs());
    MakeStringAtomPool();
    SetFieldValueMakers();
    SetProgramValueMakers();
  }
  ~TestFonts() override {
    DeleteAllFonts();
    RemoveAllObservers();
    TerminateEngineMemory();
    EXPECT_EQ(host_.liveBlocks, 0);
  }

  // A name without a folder is that of a font written by the script.
  static Atom Path(const std::string& file) {
    return InternString(file.starts_with('/') ? file : TEST_FONTS_FOLDER "/" + file);
  }

  // `member` chooses a font of a collection. `names` receives the names that the scan found.
  KJFontDict& Load(const std::string& file, size_t member = 0, FontNameRecord* names = nullptr) {
    FontRecord record;
    record.handler = HandlerId::Directory;
    record.outlinePath = Path(file);
    const Ref<FontData> data = OpenFontData(record);
    if (!data) throw std::runtime_error("can't read " + file);
    const platform::ByteView bytes(data->Bytes());
    if (member) record.offset = CollectionOffsets(bytes).at(member);
    FontNameRecord found;
    EXPECT_TRUE(ReadFontFileNames(bytes, record, found)) << file;

    auto* font = new KJFontDict(&context_, &record);
    font->SetFontName(InternString(found.fontName));
    font->script = found.script;
    font->axisCount = found.axisCount;
    font->Set(kFontStandardEncoding, found.usesStandardEncoding);
    font->Unlock();
    if (names) *names = found;
    return *font;
  }

  // The ids of A and V.
  static uint32_t GlyphA(const KJFontDict& font) {
    return IsCID(font) ? 34 : IsType1(font) ? 1 : 2;
  }
  static uint32_t GlyphV(const KJFontDict& font) { return IsCID(font) ? 55 : GlyphA(font) + 1; }

  static constexpr const char* kOneOfEachFormat[] = {
      "truetype.ttf", "opentype.otf", "cid.otf",     "bare.cff",    "bare_cid.cff",
      "type1.pfb",    "hex.pfa",      "masters.pfb", "cid_type1.ps"};

  TestHostMemory host_;

 private:
  static bool IsCID(const KJFontDict& font) { return font.technology() == Technology::CID; }
  static bool IsType1(const KJFontDict& font) {
    return font.technology() == Technology::Type1 && !font.fontRecord.isCFF;
  }

  KJFontContext context_{KJContextLocalFolders};
};

}  // namespace kerjet
