// The server objects: what they add to the exports, which is a context, a policy and floats.
#include "kerjet_server.h"

#include <gmock/gmock.h>

#include <array>
#include <vector>

#include "test_font_engine.h"
#include "test_memory_stream.h"

namespace {

using namespace kerjet;
using testing::FloatNear;
using testing::Pointwise;
using Floats = std::vector<float>;

// Glyph numbers in TestTrueType. Other fonts number their glyphs differently: "A" is 1 in the
// multiple master font and in Layout.
constexpr uint32_t kA = 2, kV = 3;
constexpr KJFloatMatrix kTenPoints = {10, 0, 0, 10};

// Compares element by element to within 0.01, and also fails if the lengths differ.
auto Near(const Floats& values) { return Pointwise(FloatNear(0.01f), values); }

// The position has to be set through KJSetFloatPosition, as the server reads it as floats; the
// zeros in the initializer are just placeholders.
KJGlyphEntry GlyphAt(uint32_t glyph, float x, float y) {
  KJGlyphEntry entry = {0, 0, glyph, nullptr};
  KJSetFloatPosition(entry, {x, y});
  return entry;
}

Floats PositionOf(const KJGlyphEntry& entry) {
  return {KJFloatPosition(entry).x, KJFloatPosition(entry).y};
}

// Each test gets a started engine, three installed fonts and a server on the fixture's context
// with neither a policy nor a handle for temporary fonts. `font` belongs to that context and isn't
// deleted by the tests.
class Server : public FontEngine {
 protected:
  void SetUp() override {
    ASSERT_TRUE(Start());
    for (const char* file : {"truetype.ttf", "masters.pfb", "../layout_font/Layout.ttf"})
      Install(file);
    ASSERT_TRUE(AddFolder(Fonts()));
    server = KJNewServer(context, nullptr, nullptr);
    ASSERT_TRUE(font = server->FindFont("TestTrueType", KJTechnologyAny));
  }
  // Expects the count to fall to zero, so a test that calls AddRef has to release what it added.
  void TearDown() override { EXPECT_EQ(server->Release(), 0u); }

  KJServer* server = nullptr;
  KJFontDict* font = nullptr;
};

TEST_F(Server, CountsReferencesAndHasNoOtherInterface) {
  // Starts out as a real pointer, so finding null afterwards proves that the call cleared it.
  void* other = this;
  EXPECT_EQ(server->QueryInterface("any", &other), 0x80000004);
  EXPECT_FALSE(other);
  EXPECT_EQ(server->AddRef(), 2u);
  EXPECT_EQ(server->Release(), 1u);
}

// Programs built against the interface call operations by their place in the table. Adding,
// removing or moving a virtual function ahead of these places shifts them, and this test then
// calls the wrong ones.
TEST_F(Server, OperationsKeepTheirPlacesInTheTable) {
  using Slot = void (*)();
  // Relies on the object beginning with the pointer to its table of virtual functions, and on an
  // operation taking the object as its first argument.
  const Slot* table = *reinterpret_cast<const Slot* const*>(server);
  EXPECT_EQ(reinterpret_cast<int32_t (*)(KJServer*)>(table[56])(server), KJVersion());
  const auto copy = reinterpret_cast<KJFontDict* (*)(KJServer*, KJFontDict*)>(table[74]);
  EXPECT_EQ(NameOf(copy(server, font)), "TestTrueType");
}

TEST_F(Server, SearchesByItsOwnCopyOfAPolicy) {
  EXPECT_FALSE(server->GetParamList());
  // Without a policy the server finds a substitute for a missing font; the policy below, which
  // ends after the search by PostScript name, finds none.
  EXPECT_TRUE(server->FindOrFauxFont("Missing", nullptr, nullptr));

  int32_t steps[] = {kjFindPSName, kjPolicyEnd};
  const KJFontPolicy policy = steps;
  const KJFontPolicy* copy = server->SetParamList(&policy);
  EXPECT_EQ(server->GetParamList(), copy);
  // Changing the caller's list must have no effect: had the server kept the pointer, this step
  // would now find some font for "Missing".
  steps[0] = kjFindAnyFont;
  EXPECT_FALSE(server->FindOrFauxFont("Missing", nullptr, nullptr));
  EXPECT_EQ(server->FindOrFauxFont("TestTrueType", nullptr, nullptr), font);

  EXPECT_FALSE(server->SetParamList(nullptr));
  EXPECT_TRUE(server->FindOrFauxFont("Missing", nullptr, nullptr));
}

TEST_F(Server, LaysOutAndDrawsInFloats) {
  KJGlyphEntry glyphs[] = {GlyphAt(kA, 0, 0), GlyphAt(kV, 0, 0)};
  // The x value is chosen to lie between two 16.16 fixed-point numbers: 1.99999 * 65536 is about
  // 131071.3, and the glyph comes back at exactly 131071 / 65536. Floats thus pass through fixed
  // point on their way.
  KJFloatPoint pen = {1.99999f, -3};
  ASSERT_EQ(server->GetGlyphLocations(font, glyphs, 2, &kTenPoints, nullptr, &pen, false),
            KJStatusOk);
  EXPECT_EQ(KJFloatPosition(glyphs[0]).x, 131071 / 65536.0f);
  // "A" starts at 2 and is 6 wide at this size, so "V" lands at 8. The pair's kerning of -0.8,
  // which Get1Kern reports, isn't applied. "V" then moves the pen by 6.5 to 14.5.
  EXPECT_THAT(PositionOf(glyphs[1]), Near({8, -3}));
  EXPECT_NEAR(pen.x, 14.5, 0.01);
  EXPECT_EQ(server->GetGlyphLocations(nullptr, glyphs, 2, nullptr, nullptr, &pen, false),
            KJStatusBadFont);
  // A failed call leaves the pen where it was.
  EXPECT_NEAR(pen.x, 14.5, 0.01);

  void* lock = nullptr;
  float roundY = -1;
  ASSERT_EQ(server->GetGlyphMaps(font, glyphs, 2, &kTenPoints, nullptr, KJMapsBiLevel, nullptr,
                                 nullptr, &roundY, &lock),
            KJStatusOk);
  // The map hangs on the glyph entry and is read while the lock is held. Its 7 rows agree with the
  // height of "A" at ten points.
  EXPECT_EQ(static_cast<const KJGlyphMap*>(glyphs[0].spare)->rows, 7);
  EXPECT_EQ(roundY, 0.5f);
  server->ReleaseGlyphMapLocks(lock);

  KJOutlineIter* outlines = nullptr;
  int32_t count = 1;
  ASSERT_EQ(server->NewCreateOutlineIter(font, &outlines, &kTenPoints, nullptr, glyphs, &count, 0),
            KJStatusOk);
  // Both ways of making an iterator must give the same outline. The two iterators exist before the
  // first turn, and each turn deletes its own.
  for (KJOutlineIter* iterator :
       {outlines, server->CreateOutlineIter(font, &kTenPoints, nullptr, glyphs, 1, 0)}) {
    Floats p(2);
    const auto next = [&] {
      return server->NextOutlineSegment(iterator, &p[0], &p[1], nullptr, nullptr, nullptr, nullptr);
    };
    EXPECT_EQ(next(), KJSegmentGlyphStart);
    EXPECT_EQ(next(), KJSegmentMove);
    // The outline begins 1 to the right of the glyph's place at 2, which matches the left edge of
    // its box in MeasuresInFloats.
    EXPECT_THAT(p, Near({3, -3}));
    server->DeleteOutlineIter(iterator);
  }
  // Reading the outlines must not have altered the caller's positions.
  EXPECT_THAT(PositionOf(glyphs[0]), Near({2, -3}));
}

TEST_F(Server, MeasuresInFloats) {
  Floats box(4);
  ASSERT_TRUE(server->GetVal(font, "fontbbox", box.data(), 4 * sizeof(float)));
  // In parts of the em with y pointing down, so the top is -0.7. At ten points the box of "A"
  // below likewise reaches up to -7.
  EXPECT_THAT(box, Near({0, -0.7f, 0.6f, 0}));

  KJFontInst* instance = server->CreateFontInstance(font, &kTenPoints, nullptr, nullptr, 0);
  float advance = 0;
  server->Get1GlyphMetrics(instance, kA, &advance, nullptr, box.data(), nullptr, nullptr);
  EXPECT_NEAR(advance, 6, 0.01);
  EXPECT_THAT(box, Near({1, -7, 5, 0}));

  const uint32_t glyphs[] = {kA, kV, kA, kV, kA, kV, kA, kV};
  // Eight glyphs make seven pairs, but the answer is 5: AV, VA, AV, VA and AV are filled in, with
  // -0.8 for AV and 0 for VA. The 9s show that the last two places weren't written.
  Floats kerning(7, 9);
  EXPECT_EQ(server->Get1Kern(instance, glyphs, 8, kerning.data(), nullptr), 5);
  EXPECT_THAT(kerning, Near({-0.8f, 0, -0.8f, 0, -0.8f, 9, 9}));
  server->DeleteObject(instance);
}

TEST_F(Server, TakesAndGivesDesignVectorsInFloats) {
  Floats design(2), limits(4), weights(2);
  int32_t count = -1;
  KJFontDict* masters = server->FindFontPS("TestMM_800_500_", KJTechnologyAny, nullptr, nullptr,
                                           design.data(), &count, false);
  ASSERT_TRUE(masters);
  // The values come from the name that was searched for, TestMM_800_500_.
  EXPECT_THAT(design, Near({800, 500}));
  ASSERT_TRUE(server->GetVal(masters, "designaxeslimits", limits.data(), 4 * sizeof(float)));
  // A low and a high end for each axis: 200 to 800, then 300 to 700. The design of 800 and 500 is
  // thus at the top of the first and midway along the second.
  EXPECT_THAT(limits, Near({200, 800, 300, 700}));
  ASSERT_TRUE(server->ConvertDesignVector(masters, design.data(), weights.data()));
  EXPECT_THAT(weights, Near({0, 0.5f}));
  // A font without design axes has nothing to convert, and the call says so.
  EXPECT_FALSE(server->ConvertDesignVector(font, design.data(), weights.data()));

  KJGlyphEntry glyph = GlyphAt(1, 0, 0);  // "A" in this font
  KJFloatPoint pen{};
  server->GetGlyphLocations(masters, &glyph, 1, &kTenPoints, design.data(), &pen, false);
  EXPECT_NEAR(pen.x, 8, 0.01);
}

TEST_F(Server, GlyphsThatAFeatureAddsHaveFloatPositions) {
  constexpr uint32_t kLetterA = 1, kLetterC = 3;
  KJFontDict* layout = Find("Layout");
  // The entries after the first start out zeroed, so a position found in them can only have come
  // from the call.
  std::array<KJGlyphEntry, 3> run = {GlyphAt(kLetterC, 1.5f, 2)};
  KJOTRequest request{};
  request.kind = KJOTSubstitution;
  request.tags = "ccmp";
  request.count = 1;
  int32_t count = 1, capacity = 3;
  ASSERT_EQ(server->OTFeature(layout, &request, run.data(), &count, &capacity, nullptr),
            KJStatusOk);
  // The added glyph takes the position of the glyph it came from, as floats and not as the
  // engine's fixed-point numbers.
  EXPECT_THAT(PositionOf(run[2]), Near({1.5f, 2}));

  run = {GlyphAt(kLetterA, 4, 5)};
  ASSERT_EQ(server->OTNumberOfAlternates(layout, "salt", run.data(), &capacity, &count),
            KJStatusOk);
  EXPECT_THAT(PositionOf(run[1]), Near({4, 5}));
}

TEST_F(Server, MakesFonts) {
  const std::vector<const char*> names(17, "TestTrueType");
  const KJFloatMatrix2x3 wide = {2, 0, 0, 1, 0, 0.5f};
  const std::array<const KJFloatMatrix2x3*, 17> matrices = {nullptr, &wide};
  // Seventeen component fonts are refused, while two of the same are accepted below.
  EXPECT_FALSE(server->ComposeFont("Many", names.data(), matrices.data(), nullptr, 17));
  KJFontDict* composed = server->ComposeFont("Two", names.data(), matrices.data(), nullptr, 2);
  // A null matrix becomes the identity. Each matrix takes six 16.16 numbers, so the 2 and the 0.5
  // of `wide` turn into 0x20000 and 0x8000.
  EXPECT_EQ(
      (ValueOf<std::array<KJFixed, 12>>(composed, "OKZMatrices")),
      (std::array<KJFixed, 12>{0x10000, 0, 0, 0x10000, 0, 0, 0x20000, 0, 0, 0x10000, 0, 0x8000}));

  MemoryStream stream;
  ASSERT_EQ(server->StreamFont(font, nullptr, &stream), KJStatusOk);
  // This server was made without a handle for temporary fonts, so it can't make one from the
  // stream.
  EXPECT_FALSE(server->NewTempFont(&stream, 0));
  const Path before = std::filesystem::current_path();
  // The current folder belongs to the whole process, so it is changed just while the handle is
  // made and put back at once.
  current_path(machine.Folder());
  KJTempFontsHandle* handle = KJNewTempFontsHandle();
  current_path(before);
  KJServer* withHandle = KJNewServer(context, nullptr, handle);
  EXPECT_EQ(NameOf(withHandle->NewTempFont(&stream, 0)), "TestTrueType");
  // The server has to go before the handle it was given.
  withHandle->Release();
  KJDeleteTempFontsHandle(handle);
}

TEST_F(Server, TheUIServerListsTheGroupsOfItsContext) {
  KJUIServer* ui = KJNewUIServer(context);
  EXPECT_EQ(ui->GetNumFontGroups("familyname"), 3);
  KJFontGroup* group = ui->GetNamedFontGroup("familyname", "Test TrueType", KJTechnologyAny);
  // Indexes count from zero, so 2 is the last of the three groups, and both lookups must return
  // the same object.
  EXPECT_EQ(ui->GetIndexedFontGroup("familyname", 2), group);
  EXPECT_EQ(ui->GetNumFontsInGroup(group), 1);
  EXPECT_EQ(ui->GetIndexedFont(group, 0), font);
  const int32_t seed = ui->GetFontSetSeed(1, 0);
  Install("opentype.otf");
  // The seed is expected to rise once the context has been made to look at its folders again and
  // finds the new font.
  NoticeChanges(context, 1);
  EXPECT_GT(ui->GetFontSetSeed(1, 0), seed);
  EXPECT_EQ(ui->Release(), 0u);
}

}  // namespace
