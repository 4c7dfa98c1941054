// OpenType features through the exports of libKerjet.so, on the font of make_layout_font.py.
#include <array>
#include <cmath>
#include <cstring>
#include <fstream>
#include <iterator>
#include <numbers>
#include <random>
#include <string>
#include <vector>

#include "glyph_runs.h"
#include "test_font_engine.h"

namespace {

// Applies OpenType features to runs of glyphs from small test fonts and compares the glyphs, flags
// and positions that come back with tables of expected ones. A test builds a request from a string
// of tags, has its glyphs laid out side by side in the shared run, and reads the run again after
// the engine has changed it in place. The font, run and capacity stay as the last call left them,
// so the order of calls within a test matters. The enumerators are the glyph numbers of the test
// font, counted from 1: FI is 8 and SmallFI 13, as they appear in the access lines.
enum Glyph : uint32_t { A = 1, B, C, F, I, Top, Bottom, FI, A1, A2, SmallF, SmallI, SmallFI };
using Glyphs = std::vector<uint32_t>;
using Numbers = std::vector<int>;

constexpr const char* kLayoutFont = TEST_FONTS_FOLDER "/../layout_font/Layout.ttf";
// One in 16.16 fixed point, and the advance given to each glyph before a feature is applied. At
// the default size of 1000 a font unit is one whole unit of the run, so expected positions can be
// written in font units.
constexpr int kOne = 65536, kAdvance = 500;

// Tags stand in one string without separators, four characters each: "ligasmcp" counts as 2, an
// empty string as 0. The request points to the caller's string, which has to outlive it.
KJOTRequest Request(int32_t kind, const char* tags) {
  KJOTRequest request{};
  request.kind = kind;
  request.tags = tags;
  request.count = static_cast<int32_t>(std::strlen(tags) / 4);
  return request;
}

// Each test begins with a started engine and the font Layout. A test may set the font to another
// one, and the helpers then work on that.
class Layout : public FontEngine {
 protected:
  void SetUp() override {
    ASSERT_TRUE(Start());
    ASSERT_TRUE(AddFolder(Path(kLayoutFont).parent_path()));
    ASSERT_TRUE(font = Find("Layout"));
  }

  // Applies the features to glyphs at `size` units an em. Each glyph starts where its advance puts
  // it: to the left if `step` is -1.
  KJStatus Apply(const KJOTRequest& request, const Glyphs& glyphs, int size = 1000,
                 int32_t room = 32, int step = 1) {
    run.assign(glyphs.size(), {});
    for (size_t i = 0; i < glyphs.size(); ++i) run[i].glyph = glyphs[i];
    return ApplyToRun(request, size, room, step);
  }
  KJStatus ApplyToRun(const KJOTRequest& request, int size = 1000, int32_t room = 32,
                      int step = 1) {
    auto count = static_cast<int32_t>(run.size());
    // The run is lengthened to the room before the call, because the engine writes its result in
    // place and may need more entries than it was given. It is never cut below the glyphs it
    // holds, even if the room stated to the engine is smaller.
    run.resize(std::max(size_t(room), run.size()));
    for (int32_t i = 0; i < count; ++i) {
      // The product needs 64 bits: for the second glyph at size 1000 it is already 500 * 1000 *
      // 65536, about 3.3e10, before the division brings it back to 500 * 65536.
      run[size_t(i)].x = static_cast<KJFixed>(step * int64_t(i) * kAdvance * size * kOne / 1000);
    }
    // Set anew for each call, as the engine writes to it: after KJStatusTooSmall it holds the
    // number of entries that were needed.
    capacity = room;
    const KJMatrix matrix = {size * kOne, 0, 0, size * kOne};
    const KJStatus status = KJOTFeature(font, &request, run.data(), &count, &capacity, &matrix);
    // Cuts off the spare entries, so that the size of the run is the number of glyphs again.
    run.resize(size_t(count));
    return status;
  }

  Glyphs Ids() const {
    Glyphs ids;
    for (const KJGlyphEntry& entry : run) ids.push_back(entry.glyph);
    return ids;
  }

  // Lines of "glyph codes tag alternate".
  std::string Access(uint32_t glyph, const char* tags, KJTranslator* translator,
                     KJStatus status = KJStatusOk) {
    std::string lines;
    KJOTAccessRequest request{};
    request.flags = KJOTSubstitution;
    request.tags = tags;
    // Only the number of tags is taken from the helper. An empty string gives 0, which the tests
    // use to ask about all features.
    request.count = Request(0, tags).count;
    request.translator = translator;
    request.userData = &lines;
    // Without captures the lambda can be a plain function pointer, so the string to write to comes
    // in through the user data. If there are no codes, two spaces stand side by side, as in "10
    // vert -1".
    request.callback = [](void* data, uint32_t reached, const uint8_t* codes, size_t length,
                          const char* tag, int32_t alternate) -> KJStatus {
      *static_cast<std::string*>(data) += std::to_string(reached) + ' ' +
                                          std::string(codes, codes + length) + ' ' + tag + ' ' +
                                          std::to_string(alternate) + '\n';
      return KJStatusOk;
    };
    const KJStatus answer = KJOTGlyphAccess(font, glyph, &request);
    // Success passes as well as the status named by the caller, since a damaged font may still
    // give an answer.
    EXPECT_TRUE(answer == KJStatusOk || answer == status) << answer;
    return lines;
  }

  KJFontDict* font = nullptr;
  std::vector<KJGlyphEntry> run;
  int32_t capacity = 0;
};

TEST_F(Layout, Substitutes) {
  const struct {
    const char* tags;
    int32_t value;
    Glyphs input, output;
    std::vector<uint8_t> flags;
  } cases[] = {
      {"liga", -1, {F, I, F, F, I}, {FI, F, FI}, {16, 32, 0, 16, 32}},
      {"liga", 2, {F, I}, {F, I}, {0, 0}},
      {"ligasmcp", 1, {F, I}, {SmallFI}, {17, 33}},  // in the order of the lookups
      {"salt", -1, {A, B}, {A1, B}, {1, 0}},
      {"salt", 2, {A}, {A2}, {8}},
      {"salt", 3, {A}, {A}, {0}},
      {"ccmp", -1, {C, I, C}, {A, B, A, I, A, B, A}, {2, 0, 2}},
      {"calt", -1, {B, Top, A, Top, C, A, C}, {B, Top, A2, Top, C, A, C}, {0, 0, 1, 0, 0, 0, 0}},
      {"calt", -1, {C, F, I, F, I}, {C, FI, F, I}, {0, 16, 32, 0, 0}},
      {"ss01", -1, {A, 999}, {C, 999}, {1, 0}},
      // Marks between the letters, all or those of other kinds, stay behind the ligature.
      {"liga", -1, {F, Top, I}, {F, Top, I}, {0, 0, 0}},
      {"rlig", -1, {F, Top, Bottom, I, Top, A}, {FI, Top, Bottom, Top, A}, {16, 0, 0, 32, 0, 0}},
      {"ss02", -1, {F, Bottom, I, F, Top, I}, {FI, Bottom, F, Top, I}, {16, 0, 32, 0, 0, 0}},
      {"ss03", -1, {F, Bottom, I, F, Top, I}, {F, Bottom, I, FI, Top}, {0, 0, 0, 16, 0, 32}},
      // The first mark becomes one that the lookup ignores, and still counts as what was matched.
      {"ss04", -1, {A, Top, Top, Top}, {A, Bottom, Bottom, Top}, {0, 1, 1, 0}},
  };
  for (const auto& c : cases) {
    KJOTRequest request = Request(KJOTSubstitution, c.tags);
    // One value for each tag; two are enough, as no case names more than two features.
    const int32_t values[] = {c.value, c.value};
    // Filled with a value that no case expects, so that the engine has to write the zeros too.
    std::vector<uint8_t> flags(c.input.size(), 0xFF);
    request.values = values;
    request.resultFlags = flags.data();
    EXPECT_EQ(Apply(request, c.input), KJStatusOk) << c.tags;
    EXPECT_EQ(Ids(), c.output) << c.tags;
    EXPECT_EQ(flags, c.flags) << c.tags;

    // A long run is looked through in another way.
    constexpr size_t kMore = 100;
    constexpr uint32_t kUnknown = 999;
    Glyphs input = c.input, output = c.output;
    input.insert(input.end(), kMore, kUnknown);
    output.insert(output.end(), kMore, kUnknown);
    // The flags have room for the short input only, and a run with 100 more glyphs would write
    // past their end.
    request.resultFlags = nullptr;
    // Room for the longest input, its 100 unknown glyphs and what ccmp adds by turning one glyph
    // into three.
    EXPECT_EQ(Apply(request, input, 1000, 200), KJStatusOk) << c.tags;
    EXPECT_EQ(Ids(), output) << c.tags;
  }
}

TEST_F(Layout, KeepsToRangesLanguageAndCapacity) {
  KJOTRequest request = Request(KJOTSubstitution, "ligaliga");
  // Each feature has its own range, with both ends included and counted in glyphs of the input.
  // The first covers glyphs 1 to 3 and joins 2 and 3; the second covers 4 to 6 and joins 4 and 5,
  // although these have moved up by one by then. Glyph 6 stays alone because 7 lies outside.
  const KJOTRange ranges[] = {{1, 3}, {4, 6}};
  request.ranges = ranges;
  EXPECT_EQ(Apply(request, {F, I, F, I, F, I, F, I}), KJStatusOk);
  EXPECT_EQ(Ids(), (Glyphs{F, I, FI, FI, F, I}));

  request = Request(KJOTSubstitution, "locl");
  // Without a script and language the feature isn't found; the request for Turkish below finds it.
  EXPECT_EQ(Apply(request, {I}), KJStatusAbsent);
  request.script = "latn";
  request.language = "TRK ";
  EXPECT_EQ(Apply(request, {I}), KJStatusOk);
  EXPECT_EQ(Ids(), Glyphs{SmallI});
  request.tags = "smcp";
  request.language = "DEU ";
  EXPECT_EQ(Apply(request, {I}), KJStatusOk);

  EXPECT_EQ(Apply(Request(KJOTSubstitution, "smcpccmp"), {F, C}, 1000, 2), KJStatusTooSmall);
  // F stays one glyph and C becomes three, which makes 4. The run must come back as it was,
  // without the small F, so that the host can call again with more room.
  EXPECT_EQ(capacity, 4);
  EXPECT_EQ(Ids(), (Glyphs{F, C}));
}

TEST_F(Layout, AScriptWithoutARecordHasTheFeaturesForAll) {
  ASSERT_TRUE(font = Find("Scripts"));
  const struct {
    const char *script, *language;
    // Turkish has a result of its own, F, with latn and with no script; German gets the same C as
    // no language. With cyrl the language makes no difference.
    uint32_t becomes;  // 0: the feature isn't there
  } cases[] = {{"latn", nullptr, C},  {"latn", "TRK ", F},  {"latn", "DEU ", C},
               {nullptr, nullptr, C}, {nullptr, "TRK ", F}, {"cyrl", nullptr, B},
               {"cyrl", "TRK ", B},   {"grek", nullptr, 0}};
  for (const auto& c : cases) {
    KJOTRequest request = Request(KJOTSubstitution, "ss01");
    request.script = c.script;
    request.language = c.language;
    // A null pointer can't be made into a string, so it is left out of the message.
    const std::string what = std::string(c.script ? c.script : "") + (c.language ? c.language : "");
    EXPECT_EQ(Apply(request, {A}), c.becomes ? KJStatusOk : KJStatusAbsent) << what;
    // Where the feature is absent, A has to stay as it was.
    EXPECT_EQ(Ids(), Glyphs{c.becomes ? c.becomes : uint32_t{A}}) << what;
  }

  KJOTRequest kerning = Request(KJOTPositioning, "kern");
  kerning.script = "cyrl";
  EXPECT_EQ(Apply(kerning, {A, B}), KJStatusOk);
  kerning.script = "hebr";
  EXPECT_EQ(Apply(kerning, {A, B}), KJStatusAbsent);
}

TEST_F(Layout, AJoinerIsThereForLigaturesAndOtherwiseNotSeen) {
  run = GlyphsOfText(font, "f\u200Db\u200D\u200E");
  EXPECT_EQ(ApplyToRun(Request(KJOTSubstitution, "liga")), KJStatusOk);
  // The joiner's glyph in this font is I, so the first one makes a ligature with f. The second
  // finds no partner and stays in the run, as does U+200E, which is glyph 0.
  EXPECT_EQ(Ids(), (Glyphs{FI, B, I, 0}));
  KJFixedPoint end = {0, 0};
  const KJMatrix matrix = {1000 * kOne, 0, 0, 1000 * kOne};
  KJGetGlyphLocations(font, run.data(), 4, &matrix, nullptr, &end, false);
  // Only FI and B take up room: the joiner left over and the direction mark keep their entries but
  // add no advance.
  EXPECT_EQ(end.x, 2 * kAdvance * kOne);
}

TEST_F(Layout, VerticalTextTakesTheVerticalForms) {
  // UTF-16 with the high byte first, so these four bytes are two characters.
  const uint8_t text[] = {0, 'a', 0, 'b'};
  for (int32_t vertical : {0, 1}) {
    run.assign(2, {});
    int32_t count = 2;
    EXPECT_EQ(
        KJGetGlyphIDs(font, text, sizeof text, KJGetPreDefinedEncoding(KJEncodingUTF16BigEndian),
                      vertical, run.data(), &count),
        KJStatusOk);
    // Only b has a vertical form here; a must come through unchanged in both directions.
    EXPECT_EQ(Ids(), (Glyphs{A, vertical ? A1 : B}));
  }
}

TEST_F(Layout, TheCharacterFaceKeepsItsStatedDistanceFromEveryEdgeOfTheEmBox) {
  const auto box = ValueOf<std::array<KJFixed, 4>>(font, "icfbox").value();
  // These fit an em box from 0 to 1000 across and from -880 to 120 in height, with 50 units left
  // free at each edge: -880 + 50 = -830 and 120 - 50 = 70.
  const int expected[] = {50, -830, 950, 70};
  // The engine gives fractions of an em in fixed point, where 0.05 has no exact form; hence the
  // tolerance.
  for (size_t i = 0; i < box.size(); ++i) EXPECT_NEAR(box[i] * 1000.0 / kOne, expected[i], 0.1);
}

TEST_F(Layout, MortTableGivesTheVerticalFormsThatGSUBLacks) {
  for (const char* name : {"MortOnly", "MortAndGSUB"}) {
    ASSERT_TRUE(font = Find(name));
    // The status is KJStatusAbsent although B has been exchanged for A2, so it doesn't tell by
    // itself whether the run has changed.
    EXPECT_EQ(Apply(Request(KJOTSubstitution, "vert"), {A, B}), KJStatusAbsent) << name;
    EXPECT_EQ(Ids(), (Glyphs{A, A2})) << name;
    EXPECT_EQ(Access(KJOTAllGlyphs, "vert", nullptr), "10  vert -1\n") << name;
  }
  // The font is still the last of the loop, MortAndGSUB, whose ligatures must work beside its
  // other table.
  EXPECT_EQ(Apply(Request(KJOTSubstitution, "liga"), {B, F, I}), KJStatusOk);
  EXPECT_EQ(Ids(), (Glyphs{B, FI}));
}

// Typing "fic" gives the ligature of "fi" and a c.
TEST_F(Layout, OnlyWhatTypingLeadsToGivesAccess) {
  ASSERT_TRUE(font = Find("Ligatures"));
  EXPECT_EQ(Apply(Request(KJOTSubstitution, "liga"), {F, I, C}), KJStatusOk);
  EXPECT_EQ(Ids(), (Glyphs{FI, C}));
  KJTranslator* translator = KJNewTranslator(font, nullptr);
  EXPECT_EQ(Access(FI, "liga", translator), "8 fi liga -1\n");
  // Nothing may be reported for A1, as liga turns f, i and c into FI and C and never arrives at
  // it.
  EXPECT_EQ(Access(A1, "liga", translator), "");
  KJDeleteTranslator(translator);
}

TEST_F(Layout, Positions) {
  const struct {
    const char* tags;
    Glyphs input;
    // Origins in font units, where a glyph would stand at a multiple of 500 without the feature.
    // In the second case kern takes 50 off the advance of A although a mark follows, so Top stands
    // at 450 and B at 950. Negative y is up: Top on A is at -700, Bottom at 100. A placed mark
    // takes no room of its own, so the letter after A, Top and Bottom stands at 500.
    Numbers x, y;
  } cases[] = {
      {"kern", {A, B, C, I}, {0, 450, 930, 1430}, {0, 0, 0, 0}},
      {"kern", {A, Top, B}, {0, 450, 950}, {0, 0, 0}},
      {"cpsp", {A, B}, {10, 530}, {-20, 0}},
      {"dist", {A, B, C, B, C}, {0, 500, 1070, 1570, 2070}, {0, 0, 0, 0, 0}},
      {"curs", {A, B, C}, {0, 430, 930}, {0, -30, 0}},
      {"hang", {A, A, B}, {0, 450, 880}, {50, 30, 0}},
      {"markmkmk", {A, Top, Top, Bottom}, {0, 150, 150, 150}, {0, -700, -900, 100}},
      {"markcpsp", {A, Top}, {10, 160}, {-20, -720}},
      {"mark", {FI, Top}, {0, 300}, {0, -750}},
      {"mark", {A, Top, Bottom, A, C}, {0, 150, 150, 500, 1000}, {0, -700, 100, 0, 0}},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Apply(Request(KJOTPositioning, c.tags), c.input), KJStatusOk) << c.tags;
    for (size_t i = 0; i < run.size(); ++i) {
      EXPECT_EQ(run[i].x, c.x[i] * kOne) << c.tags << ", glyph " << i;
      EXPECT_EQ(run[i].y, c.y[i] * kOne) << c.tags << ", glyph " << i;
    }
  }
  // Right to left, an advance ends where the glyph stands.
  Apply(Request(KJOTPositioning, "kern"), {A, B, C}, 1000, 32, -1);
  // The pairs are tightened by 50 and 20. A moves right by its own 50, B from -500 by 50 + 20, and
  // C from -1000 by the same 70, as it has no pair after it.
  EXPECT_EQ((Numbers{run[0].x / kOne, run[1].x / kOne, run[2].x / kOne}),
            (Numbers{50, -430, -930}));
  // Tamil vowel signs are marks that may stand beside their letter.
  KJOTRequest tamil = Request(KJOTPositioning, "mark");
  tamil.script = "taml";
  Apply(tamil, {A, Top, B});
  // The mark is placed at 150 as elsewhere but keeps its advance, so B stays at 1000 and isn't
  // drawn in to 500.
  EXPECT_EQ((Numbers{run[1].x / kOne, run[2].x / kOne}), (Numbers{150, 1000}));
  // The device table adds a pixel at ten pixels an em.
  Apply(Request(KJOTPositioning, "cpsp"), {A}, 10);
  // Ten units of a thousand are 0.1 at this size, and the device table's pixel makes it 1.1.
  EXPECT_NEAR(run[0].x, 1.1 * kOne, 1);
  // The same when the text is turned, so that rounding makes its size a little less than ten.
  const double angle = std::numbers::pi / 180;
  const KJFixed across = ToFixed(10 * std::cos(angle)), up = ToFixed(10 * std::sin(angle));
  const KJMatrix turned = {across, up, -up, across};
  const KJOTRequest spacing = Request(KJOTPositioning, "cpsp");
  int32_t count = 1;
  // The helper makes upright matrices only, so the engine is called directly. The 32 entries match
  // the capacity left by the call before.
  run.assign(32, {});
  run[0].glyph = A;
  EXPECT_EQ(KJOTFeature(font, &spacing, run.data(), &count, &capacity, &turned), KJStatusOk);
  // Turning doesn't change the length of the shift, which is 1.1 along the line and 0.2 across it,
  // 20 thousandths of ten.
  EXPECT_NEAR(std::hypot(run[0].x, run[0].y), std::hypot(1.1, 0.2) * kOne, 2);
  EXPECT_EQ(Apply(Request(KJOTPositioning, "liga"), {A}), KJStatusAbsent);
}

TEST_F(Layout, PositioningLooksPastWhatNobodySees) {
  run = GlyphsOfText(font, "a\u00ADb");
  EXPECT_EQ(ApplyToRun(Request(KJOTPositioning, "kern")), KJStatusOk);
  // The soft hyphen keeps its own place, so b starts at 1000; the pair of a and b takes 50 off in
  // spite of it.
  EXPECT_EQ(run[2].x, 950 * kOne);
  run = GlyphsOfText(font, "a\u034Fm");
  ApplyToRun(Request(KJOTPositioning, "mark"));
  // The same place that Top gets when it follows A directly.
  EXPECT_EQ((Numbers{run[2].x / kOne, run[2].y / kOne}), (Numbers{150, -700}));
}

TEST_F(Layout, MarksStandOnTheirLetterOfALigature) {
  const struct {
    Glyphs input;
    Numbers x;
  } cases[] = {
      {{F, Top, I, Top}, {0, 0, 300}},
      {{F, I, Top}, {0, 300}},
      {{F, Top, I}, {0, 0}},
      {{C, Top}, {0, 500, 1000, 150}},  // of several glyphs for one, on the first
  };
  // The host may substitute all of its lines before it places the first.
  std::vector<std::vector<KJGlyphEntry>> lines;
  for (const auto& c : cases) {
    EXPECT_EQ(Apply(Request(KJOTSubstitution, "rligccmp"), c.input), KJStatusOk);
    lines.push_back(run);
  }
  for (size_t line = 0; line < lines.size(); ++line) {
    run = lines[line];
    // The entries go in as substitution left them; building a new run from glyph numbers would
    // lose which part a mark belongs to.
    EXPECT_EQ(ApplyToRun(Request(KJOTPositioning, "markmkmk")), KJStatusOk);
    const Numbers& x = cases[line].x;
    for (size_t i = 0; i < x.size(); ++i) EXPECT_EQ(run[i].x, x[i] * kOne) << line << ", " << i;
  }
}

TEST_F(Layout, OnlyTheAdvanceAlongTheTextCounts) {
  const KJOTRequest request = Request(KJOTPositioning, "valt");
  EXPECT_EQ(Apply(request, {A, B}), KJStatusOk);
  EXPECT_EQ((Numbers{run[1].x / kOne, run[1].y / kOne}), (Numbers{530, 0}));

  std::vector<KJGlyphEntry> column(2);
  column[0].glyph = A;
  column[1].glyph = B;
  // The request and matrix are the same as for the line above. Only the place of the second glyph,
  // below the first, shows that this is a column.
  column[1].y = 1000 * kOne;
  int32_t count = 2;
  const KJMatrix matrix = {1000 * kOne, 0, 0, 1000 * kOne};
  EXPECT_EQ(KJOTFeature(font, &request, column.data(), &count, nullptr, &matrix), KJStatusOk);
  // Now the change in height counts, 1000 - 200, and the 30 that widened the line doesn't.
  EXPECT_EQ((Numbers{column[1].x / kOne, column[1].y / kOne}), (Numbers{0, 800}));
}

TEST_F(Layout, ALetterCarriesAnyNumberOfMarks) {
  Glyphs text(100'000, Top);
  text.front() = A;
  // A mark of another kind halfway, so that the marks aren't all alike.
  text[text.size() / 2] = Bottom;
  EXPECT_EQ(Apply(Request(KJOTPositioning, "markkern"), text, 1, int32_t(text.size())), KJStatusOk);
  // The last mark stands on the one letter just as the first does, however many lie between.
  EXPECT_EQ(run.back().x, run[1].x);
  text.front() = F;
  text.back() = I;
  EXPECT_EQ(Apply(Request(KJOTSubstitution, "rlig"), text, 1, int32_t(text.size())), KJStatusOk);
  EXPECT_EQ(run.size(), text.size() - 1);
}

TEST_F(Layout, ListsFeaturesAndAlternates) {
  EXPECT_EQ(KJOTAvailableFeatures(font, KJOTPositioning, "kern", nullptr, nullptr), KJStatusOk);
  EXPECT_EQ(KJOTAvailableFeatures(font, KJOTSubstitution, "kern", nullptr, nullptr),
            KJStatusAbsent);
  // Tags already in the buffer stay in front and count towards its nine places. The engine adds
  // the others behind them and doesn't repeat mark.
  char tags[4 * 9 + 1] = "zeromark";
  int32_t count = 9;
  EXPECT_EQ(KJOTAvailableFeatures(font, KJOTPositioning, nullptr, tags, &count), KJStatusOk);
  EXPECT_STREQ(tags, "zeromarkcpspcursdisthangkernmkmkvalt");
  // The nine tags left from the call above fill the buffer, so there is no room for more; the list
  // comes back empty and not cut short.
  EXPECT_EQ(KJOTAvailableFeatures(font, KJOTSubstitution, nullptr, tags, &count), KJStatusTooSmall);
  EXPECT_EQ(count, 0);
  EXPECT_STREQ(tags, "");

  run.assign(2, {});
  run[0].glyph = A;
  // Room for one of two alternates. The first call fails but writes the number needed here and
  // leaves the glyph in place, so the same call succeeds when repeated.
  capacity = 1;
  EXPECT_EQ(KJOTNumberOfAlternates(font, "salt", run.data(), &capacity, &count), KJStatusTooSmall);
  EXPECT_EQ(KJOTNumberOfAlternates(font, "salt", run.data(), &capacity, &count), KJStatusOk);
  EXPECT_EQ(count, 2);
  EXPECT_EQ(Ids(), (Glyphs{A1, A2}));
  EXPECT_EQ(KJOTNumberOfAlternates(font, nullptr, run.data(), &capacity, &count), KJStatusAbsent);
}

TEST_F(Layout, TellsHowAGlyphIsReached) {
  KJTranslator* translator = KJNewTranslator(font, nullptr);
  ASSERT_TRUE(translator);
  EXPECT_EQ(Access(FI, "liga", translator), "8 fi liga -1\n");
  EXPECT_EQ(Access(A2, "", translator), "10 a salt 2\n");
  EXPECT_EQ(Access(A1, "vertsalt", translator), "9 b vert -1\n9 a salt -1\n");
  EXPECT_EQ(Access(C, "ss01", translator), "3 a ss01 -1\n3 b ss01 -1\n");
  // The small ligature needs small capitals first, so liga alone doesn't lead to it. Asked for
  // both, the engine names liga, the last step.
  EXPECT_EQ(Access(SmallFI, "liga", translator), "");
  // The same translator is used before and after this and has to go on answering.
  PurgeAll();
  EXPECT_EQ(Access(SmallFI, "ligasmcp", translator), "13 fi liga -1\n");
  // Without a translator there are no codes, and the line names the glyph that the feature starts
  // from, 2 for B. When all glyphs are asked for, it names those that come out, 8 and 13.
  EXPECT_EQ(Access(A1, "vert", nullptr), "2  vert -1\n");
  EXPECT_EQ(Access(KJOTAllGlyphs, "liga", nullptr), "8  liga -1\n13  liga -1\n");
  KJDeleteTranslator(translator);
}

TEST_F(Layout, DamagedTablesLeaveTheRunAlone) {
  std::ifstream in(kLayoutFont, std::ios::binary);
  const std::string good(std::istreambuf_iterator<char>(in), {});
  // Reads four bytes with the highest first, as numbers are stored in the font file.
  const auto numberAt = [&](size_t at) {
    size_t number = 0;
    for (char byte : good.substr(at, 4)) number = number << 8 | static_cast<uint8_t>(byte);
    return number;
  };
  const Glyphs text = {B, A, C, F, I, A, Top, Top, B, C, FI, Top, A, B};
  // A fixed seed, so that a round that fails can be repeated.
  std::mt19937 random(1);
  int refused = 0;
  for (int round = 0; round < 300; ++round) {
    std::string bad = good;
    for (const char* tag : {"GSUB", "GPOS", "GDEF"}) {
      // The first place where the tag occurs is taken as its entry in the table directory, where
      // the table's offset follows at byte 8 and its length at byte 12. One random byte inside
      // each of the three tables is then overwritten.
      const size_t entry = good.find(tag);
      bad[numberAt(entry + 8) + random() % numberAt(entry + 12)] = static_cast<char>(random());
    }
    const Path folder = Fonts() / std::to_string(round);
    create_directories(folder);
    std::ofstream(folder / "bad.ttf", std::ios::binary) << bad;
    // A new context for each round, as all the damaged fonts have the same name and an earlier one
    // could be found instead.
    context = KJCreateFontContext();
    ASSERT_TRUE(AddFolder(folder));
    ASSERT_TRUE(font = Find("Layout"));
    for (const KJOTRequest& request : {Request(KJOTSubstitution, "smcpligasaltccmpcaltss01"),
                                       Request(KJOTPositioning, "kerncpspdistcursmarkmkmk")}) {
      // Damage may go unnoticed or do no harm; then it is enough that the call returns. When the
      // font is refused, the run must be as it was, with the last of its 14 glyphs still at 13
      // advances.
      if (Apply(request, text) != KJStatusBadFont) continue;
      ++refused;
      EXPECT_EQ(Ids(), text);
      EXPECT_EQ(run.back().x, 13 * kAdvance * kOne);
    }
    Access(KJOTAllGlyphs, "", nullptr, KJStatusBadFont);
  }
  // Of up to 600 requests some have to be refused, or the checks above would have tested nothing.
  EXPECT_GT(refused, 20);
}

}  // namespace
