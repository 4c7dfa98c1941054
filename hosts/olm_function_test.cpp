// Functions, their data sources and halftones, and the colour spaces and transfers that use them.

#include <deque>
#include <sstream>

#include "test_graphics_manager.h"

namespace {

using testing::ElementsAre;
using testing::FloatNear;
using testing::IsEmpty;
using testing::Pointwise;
using Bytes = std::vector<uint8_t>;
using Floats = std::vector<float>;

// A calculator program, read from its usual text.
class Program {
 public:
  // The text has no braces around it: the outermost block ends where the words do, an inner one at
  // its "}".
  explicit Program(const std::string& text) {
    std::istringstream words(text);
    top_ = ReadBlock(words);
  }
  const OLMCalculatorBlock* get() const { return top_; }

 private:
  const OLMCalculatorBlock* ReadBlock(std::istream& words) {
    // The reference outlives the reading of inner blocks, because a deque doesn't move its
    // elements when it grows at the end. In a vector of vectors it would dangle after the first
    // "{".
    std::vector<OLMCalculatorItem>& items = items_.emplace_back();
    // A "{" reads its own block up to the matching "}", then this loop goes on behind it. "true {
    // 1 add } if" gives three items here, and the procedure has two of its own.
    for (std::string word; words >> word && word != "}";)
      items.push_back(word == "{"
                          ? OLMCalculatorItem{OLMItemProcedure, {.procedure = ReadBlock(words)}}
                          : ItemOf(word));
    // The address of the items is taken only now that all are in, since adding one may move them.
    return &blocks_.emplace_back(
        OLMCalculatorBlock{static_cast<uint32_t>(items.size()), items.data()});
  }
  // Operators are tried first, then the booleans. Of the rest, a word with a point is a real and
  // any other an integer, so "1.0" and "1" give items of different types.
  static OLMCalculatorItem ItemOf(const std::string& word) {
    // A word's place in this list is its code: abs is 0, add 1, and 2. The order must therefore
    // stay that of the interface's operator codes. The last word takes the code after xor, 40,
    // which serves to test a code that isn't known.
    std::istringstream operators(
        "abs add and atan bitshift ceiling copy cos cvi cvr div dup eq exch exp floor ge gt idiv "
        "if ifelse index le lt ln log mod mul ne neg not or pop roll round sin sqrt sub truncate "
        "xor unknown");
    std::string name;
    for (int32_t code = 0; operators >> name; ++code)
      if (name == word) return {OLMItemOperator, {.integer = code}};
    if (word == "true" || word == "false") return {OLMItemBoolean, {.integer = word == "true"}};
    if (word.find('.') != word.npos) return {OLMItemReal, {.real = std::stof(word)}};
    return {OLMItemInteger, {.integer = std::stoi(word)}};
  }

  // Blocks point to items and items to blocks, so both are kept in deques, where addresses last as
  // long as the Program.
  std::deque<std::vector<OLMCalculatorItem>> items_;
  std::deque<OLMCalculatorBlock> blocks_;
  const OLMCalculatorBlock* top_;
};

// The makers build functions with default domains and pass them through Keep, and Apply evaluates
// one and checks its error code in the same step. Messages of the library gather in `reports`,
// which tests compare to tell a silent refusal from a reported one.
class Functions : public GraphicsManager {
 protected:
  void SetUp() override { Start(); }

  // Gives the bounds for each output in turn: two outputs from -5 to 5 are -5, 5, -5, 5.
  static Floats Pairs(size_t count, float least, float most) {
    Floats pairs;
    while (count--) pairs.insert(pairs.end(), {least, most});
    return pairs;
  }
  ZEVContainer* NewCalculator(uint32_t inputs, uint32_t outputs, const std::string& text,
                              float least = 0, float most = 1) {
    // The bounds and the Program are temporaries that end with this statement. The function is
    // applied later, so it has to work from copies of them.
    return Keep(OLMNewFunctionInterface.NewPCFunction(
        inputs, nullptr, outputs, Pairs(outputs, least, most).data(), Program(text).get()));
  }
  // Makes a sampled function with one output, from 0 to `most`.
  ZEVContainer* NewSampled(const std::vector<uint32_t>& size, uint32_t bits, const Bytes& samples,
                           float most) {
    // The samples' full scale is mapped to the output's range. A `most` of 2^bits - 1 thus gives
    // the raw samples back.
    const OLMSampledFunctionParams params = {1, nullptr, nullptr, size.data()};
    return Keep(OLMNewFunctionInterface.NewSampledFunction(
        static_cast<uint32_t>(size.size()), nullptr, 1, Pairs(1, 0, most).data(), &params,
        OLMNewDataSourceInterface.NewSampleFunctionDataSource(NewBuffer(samples), bits)));
  }
  // `in` needs a value for each input. The results are returned even when an error is expected, so
  // that a test can see what a failed function leaves in them.
  Floats Apply(ZEVContainer* function, const Floats& in, int32_t error = 0) {
    Floats out(OLMFunctionInterface.GetDimOut(function));
    EXPECT_EQ(OLMFunctionInterface.ApplyFunction(function, in.data(), out.data()), error);
    return out;
  }
};

TEST_F(Functions, CalculatorOperators) {
  // Results are listed from the bottom of the stack. Integers that overflow become reals, as in
  // 2147483647 + 1. A shift by 40 counts as one by 8 and gives 256, halves round upwards, so -2.5
  // becomes -2, and ceiling ignores the tiny excess of 1.0000001. The floor of 2.5 can be used
  // with `and`, so it is an integer.
  const std::pair<const char*, Floats> cases[] = {
      {"3 4 add 3 4.5 add 3 4 sub 3 0.5 mul 1 4 div", {7, 7.5f, -1, 1.5f, 0.25f}},
      {"7 2 idiv -7 2 idiv -7 2 mod", {3, -3, -1}},
      {"-2147483648 -1 idiv -2147483648 -1 mod 2147483647 1 add", {0x1p31f, 0, 0x1p31f}},
      {"100000 100000 mul -2147483648 neg", {1e10f, 0x1p31f}},
      {"-3 abs 2.5 neg -2147483648 abs", {3, -2.5f, 0x1p31f}},
      {"2.0 1 bitshift 1 40 bitshift -8 -1 bitshift", {4, 256, -4}},
      {"1.0000001 ceiling -0.5 floor -2.5 round 2.5 round -1.7 truncate 1.7 cvi",
       {1, -1, -2, 3, -1, 1}},
      {"2.5 floor 3 and 12 10 or 12 10 xor 0 not", {2, 14, 6, -1}},
      {"1 2 3 3 1 roll 1 2 3 3 -1 roll", {3, 1, 2, 2, 3, 1}},
      {"1 2 2 copy exch 3 index dup pop 0 copy", {1, 2, 2, 1, 1}},
      {"1 0 atan 0 -1 atan -1 0 atan 30 sin 60 cos", {90, 180, 270, 0.5f, 0.5f}},
      {"-8 3 exp 16 sqrt 100 log 1 ln", {-512, 4, 2, 0}},
      {"1 1.0 eq { 5 } if 1 2 ge { 6 } if 1 2 lt 2 2 le and { 1 2 gt { 7 } { 8 } ifelse } if",
       {5, 8}},
      {"true false ne true xor not { 1 } if { 2 } pop", {1}},
  };
  for (const auto& [text, expected] : cases) {
    // The leading pop drops the input, which the texts don't use. The range is wide enough that no
    // result is clipped, the largest being 1e10 itself.
    ZEVContainer* function = NewCalculator(1, static_cast<uint32_t>(expected.size()),
                                           std::string("pop ") + text, -1e10f, 1e10f);
    // The tolerance is absolute. Near 2^31 floats lie more than a hundred apart, so large results
    // have to be exact.
    EXPECT_THAT(Apply(function, {0}), Pointwise(FloatNear(1e-6f), expected)) << text;
  }
}

TEST_F(Functions, CalculatorErrors) {
  // The input 0.5 lies on the stack unless the text pops it. The first program doubles the stack
  // up to 128 values, and "1" fails because it leaves two values for one output. The round of 2.5
  // stays a real, which `and` refuses.
  const std::pair<const char*, int32_t> cases[] = {
      {"dup 2 copy 4 copy 8 copy 16 copy 32 copy 64 copy", OLMCalculatorStackOverflow},
      {"pop", OLMCalculatorStackUnderflow},
      {"2147483647 index", OLMCalculatorStackUnderflow},
      {"5 1 roll", OLMCalculatorStackUnderflow},
      {"1", OLMCalculatorTypeCheck},
      {"-1 copy", OLMCalculatorTypeCheck},
      {"pop 1.5 1 bitshift", OLMCalculatorTypeCheck},
      {"pop 2.5 round 1 and", OLMCalculatorTypeCheck},
      {"pop true 1 and", OLMCalculatorTypeCheck},
      {"{ } dup", OLMCalculatorTypeCheck},
      {"true 1 if", OLMCalculatorTypeCheck},
      {"unknown", OLMCalculatorTypeCheck},
      {"0 div", OLMCalculatorUndefinedResult},
      {"pop 0 0 atan", OLMCalculatorUndefinedResult},
      {"pop -8 0.5 exp", OLMCalculatorUndefinedResult},
      {"neg sqrt", OLMCalculatorRangeCheck},
  };
  for (const auto& [text, error] : cases) {
    SCOPED_TRACE(text);
    // Whatever the error, the output is set to the least value of its range.
    EXPECT_THAT(Apply(NewCalculator(1, 1, text, -5, 5), {0.5f}, error), ElementsAre(-5));
  }
  // Errors of a program are told by the code that ApplyFunction returns, not by a message.
  EXPECT_THAT(reports, IsEmpty());
}

TEST_F(Functions, ResultsThatAreNoNumbersBecomeTheLeast) {
  // The logarithm of -0.5 is no error, unlike its square root above: Apply expects code 0 here.
  EXPECT_THAT(Apply(NewCalculator(1, 1, "neg ln", -5, 5), {0.5f}), ElementsAre(-5));
}

TEST_F(Functions, RefusesProgramsWithoutEnd) {
  const float range[] = {0, 1};
  OLMCalculatorBlock block;
  // This item's procedure is the very block that will hold it, so following it would never end.
  const OLMCalculatorItem itself = {OLMItemProcedure, {.procedure = &block}};
  const OLMCalculatorItem nowhere = {OLMItemProcedure, {.procedure = nullptr}};
  // The third pointer is null: a block that claims one item but has no array.
  for (const OLMCalculatorItem* item : {&itself, &nowhere, decltype(&itself){}}) {
    // `itself` holds the address of `block`, so it sees what is assigned here.
    block = {1, item};
    EXPECT_FALSE(OLMNewFunctionInterface.NewPCFunction(1, nullptr, 1, range, &block));
  }
}

TEST_F(Functions, SamplesOfEverySize) {
  // Samples are packed from the high bits down: 0xB0 starts with 10 and 11, which are 2 and 3, and
  // three bytes hold the two samples of 12 bits, 0xABC and 0xDEF.
  const struct {
    uint32_t bits;
    Bytes samples;
    float first, second;
  } cases[] = {
      {1, {0x40}, 0, 1},
      {2, {0xB0}, 2, 3},
      {4, {0xA5}, 10, 5},
      {8, {7}, 7, 0},  // the second is missing
      {12, {0xAB, 0xCD, 0xEF}, 0xABC, 0xDEF},
      {16, {1, 2, 3, 4}, 0x102, 0x304},
      {24, {0, 1, 2, 0, 3, 4}, 0x102, 0x304},
      {32, {0, 0, 1, 2, 0, 0, 3, 4}, 0x102, 0x304},
  };
  for (const auto& c : cases) {
    // The shift is done in 64 bits because 1 << 32 wouldn't fit in 32.
    ZEVContainer* function =
        NewSampled({2}, c.bits, c.samples, static_cast<float>((uint64_t{1} << c.bits) - 1));
    // Inputs beyond the domain of 0 to 1 are brought to its nearest end, and those between two
    // samples are interpolated.
    EXPECT_FLOAT_EQ(Apply(function, {-1})[0], c.first) << c.bits;
    EXPECT_FLOAT_EQ(Apply(function, {0.5f})[0], (c.first + c.second) / 2) << c.bits;
    EXPECT_FLOAT_EQ(Apply(function, {2})[0], c.second) << c.bits;
  }
  // The first input varies fastest. A step along the inputs adds 4, 40 and 200, so the result is
  // 0.25 * 4 + 0.5 * 40 + 0.75 * 200 = 171.
  ZEVContainer* cube = NewSampled({2, 2, 2}, 8, {0, 4, 40, 44, 200, 204, 240, 244}, 255);
  EXPECT_FLOAT_EQ(Apply(cube, {0.25f, 0.5f, 0.75f})[0], 1 + 20 + 150);
}

TEST_F(Functions, Stitching) {
  ZEVContainer* list = NewFunctionList({NewBlend({0}, {1}, 2), NewBlend({10}, {20})});
  // Inputs below 0.5 go to the first function, spread over 0 to 1. The others go to the second
  // one, which runs backwards from 1 to 0.
  const float bound = 0.5f, encode[] = {0, 1, 1, 0};
  const OLMStitchFunctionParams params = {list, &bound, encode};
  ZEVContainer* stitch =
      Keep(OLMNewFunctionInterface.NewStitchFunction(1, nullptr, 1, nullptr, &params));
  const float wide[] = {0, 2};
  EXPECT_FALSE(OLMNewFunctionInterface.NewStitchFunction(1, wide, 1, nullptr, &params));
  EXPECT_THAT(reports, ElementsAre("StitchFunction: invalid function domain."));
  // Three outputs don't fit functions that have one each.
  EXPECT_FALSE(OLMNewFunctionInterface.NewStitchFunction(1, nullptr, 3, nullptr, &params));

  OLMFunctionListInterface.AddFunction(list, NewBlend({7}, {7}));  // too late to count
  // 0.25 is halfway through the first part, so the blend gets 0.5, and its exponent 2 makes that
  // 0.25.
  EXPECT_THAT(Apply(stitch, {0.25f}), ElementsAre(0.25f));
  // The bound itself belongs to the second part, whose start is encoded as 1 and gives 20.
  EXPECT_THAT(Apply(stitch, {0.5f}), ElementsAre(20));
  // 3 is brought to 1, the end of the second part, which is encoded as 0 and gives 10.
  EXPECT_THAT(Apply(stitch, {3}), ElementsAre(10));
}

TEST_F(Functions, RefusesStitchingWithoutEnd) {
  const float bound = 0;
  for (const bool twice : {false, true}) {
    ZEVContainer* function = NewBlend({0}, {1});
    int levels = 0;
    // Each round wraps the last function in a new one until that is refused. The limit of 1000
    // ends the loop if it never is.
    for (; function && levels < 1000; ++levels) {
      const OLMStitchFunctionParams params = {
          twice ? NewFunctionList({function, function}) : NewFunctionList({function}), &bound,
          nullptr};
      function = OLMNewFunctionInterface.NewStitchFunction(1, nullptr, 1, nullptr, &params);
    }
    // The refused round is counted too, so 256 levels are possible with one function in each. With
    // two, the evaluations could double at each level, and already the twentieth is refused.
    EXPECT_EQ(levels, twice ? 20 : 257);
  }
}

TEST_F(Functions, CompareAndDescribeThemselves) {
  // Each call makes new objects, so those that are found equal below are equal by content. The
  // last two programs differ only in the type of a number, integer or real.
  const auto all = [&] {
    return std::vector{NewBlend({0}, {1}),
                       NewBlend({0}, {1}, 2),
                       NewSampled({2}, 8, {1, 2}, 1),
                       NewSampled({2}, 8, {1, 3}, 1),
                       NewCalculator(1, 1, "true { 1 add } if"),
                       NewCalculator(1, 1, "true { 1.0 add } if")};
  };
  const std::vector<ZEVContainer*> first = all(), second = all();
  for (size_t i = 0; i < first.size(); ++i)
    for (size_t j = 0; j < second.size(); ++j)
      EXPECT_EQ(OLMFunctionInterface.FunctionEqual(first[i], second[j]), i == j) << i << j;

  const OLMCalculatorBlock* program = nullptr;
  OLMFunctionInterface.GetPCFunctionData(first[5], &program);
  // Item 1 is the procedure between `true` and `if`, and its first item is the real 1.0. The
  // Program it was read from is long gone.
  EXPECT_EQ(program->items[1].value.procedure->items[0].value.real, 1);

  const float* encode = nullptr;
  ZEVContainer* samples = nullptr;
  OLMFunctionInterface.GetSampledFunctionData(first[2], nullptr, &encode, nullptr, nullptr,
                                              &samples);
  // No encoding was given, so this is the default, which ends at the index of the last of two
  // samples.
  EXPECT_EQ(encode[1], 1);
  EXPECT_EQ(OLMDataSourceInterface.GetDataSourceType(samples), OLMDataSourceBitArray);
  EXPECT_THAT(reports, IsEmpty());
  // A blend has no samples. `samples` still holds the source from above, so finding it null shows
  // that the call cleared it.
  OLMFunctionInterface.GetSampledFunctionData(first[0], nullptr, nullptr, nullptr, nullptr,
                                              &samples);
  EXPECT_FALSE(samples);
  EXPECT_FALSE(reports.empty());
}

TEST_F(Functions, MeshSourcesDescribeThemselves) {
  const float decode[] = {0, 1, 2, 3, 4, 5};
  const auto newSource = [&](ZEVContainer* stream, uint8_t bits) {
    return OLMNewDataSourceInterface.NewStreamMeshDataSource(stream, bits, decode, 4, decode + 4, 1,
                                                             2);
  };
  ZEVContainer* stream = NewStream(Bytes{1});
  ZEVContainer* source = Keep(newSource(stream, 8));
  EXPECT_TRUE(OLMDataSourceInterface.DataSourceEqual(source, Keep(newSource(stream, 8))));
  EXPECT_FALSE(OLMDataSourceInterface.DataSourceEqual(source, Keep(newSource(stream, 16))));
  // Another stream makes another source, even with the same bytes in it.
  EXPECT_FALSE(
      OLMDataSourceInterface.DataSourceEqual(source, Keep(newSource(NewStream(Bytes{1}), 8))));
  // Comparing with something that is no data source is simply false, without a message.
  EXPECT_FALSE(OLMDataSourceInterface.DataSourceEqual(source, stream));
  EXPECT_THAT(reports, IsEmpty());
  EXPECT_FALSE(newSource(stream, 0));

  ZEVContainer* given = nullptr;
  const float* pairs = nullptr;
  uint32_t components = 0;
  OLMDataSourceInterface.GetStreamMeshDataSourceParameters(source, &given, nullptr, nullptr,
                                                           nullptr, &pairs, &components, nullptr);
  EXPECT_EQ(given, stream);
  // There is one component, so a single pair is read, the one at decode + 4.
  EXPECT_THAT(Floats(pairs, pairs + 2 * components), ElementsAre(4, 5));
  // The getter gave the caller a reference of its own, which has to be released.
  containers.Release(given);
  // `given` still has its old value here. The source isn't of the float kind, so the call must set
  // it to null.
  OLMDataSourceInterface.GetFloatStreamMeshDataSourceParameters(source, &given);
  EXPECT_FALSE(given);
}

TEST_F(Functions, HalftonesKeepTheirParameters) {
  ZEVContainer* spot = NewCalculator(2, 1, "mul");
  ZEVContainer* screen =
      Keep(OLMNewHalftoneInterface.NewHalftoneType1(60, 45, spot, 7, nullptr, ""));
  float angle = 0;
  int32_t accurate = 0;
  ZEVContainer* handle = nullptr;
  const char* name = "?";
  OLMHalftoneInterface.GetParametersType1(screen, nullptr, &angle, &handle, &accurate, nullptr,
                                          &name);
  // Any accuracy other than 0 comes back as 1, here for the 7 that was given.
  EXPECT_EQ(std::tuple(angle, handle, accurate, name), std::tuple(45, spot, 1, nullptr));

  // The two rectangles of 2 by 3 and 2 by 7 have 20 thresholds of two bytes each, which makes 40
  // bytes.
  ZEVContainer* stream = NewStream(Bytes(40));
  ZEVContainer* wide =
      OLMNewHalftoneInterface.NewHalftoneType16(2, 3, 2, 7, stream, nullptr, "Wide");
  ZEVContainer* set = Keep(OLMNewHalftoneInterface.NewHalftoneType5(screen, nullptr, "Set"));
  ZEVContainer* list = nullptr;
  // The set was made without a list, yet it has one to which halftones can be added.
  OLMHalftoneInterface.GetParametersType5(set, &handle, &list, nullptr);
  EXPECT_EQ(handle, screen);
  OLMHalftoneListInterface.AddHalftone(list, wide, "Cyan");
  EXPECT_STREQ(OLMHalftoneListInterface.GetNthColorant(list, 0), "Cyan");
  EXPECT_FALSE(OLMHalftoneListInterface.GetNthHalftone(list, 1));
  uint32_t height2 = 0;
  // The name is compared as a string, since the halftone needn't return the pointer it was given.
  OLMHalftoneInterface.GetParametersType16(OLMHalftoneListInterface.GetNthHalftone(list, 0),
                                           nullptr, nullptr, nullptr, &height2, &handle, nullptr,
                                           &name);
  EXPECT_EQ(std::tuple(height2, handle, std::string(name)), std::tuple(7u, stream, "Wide"));
  OLMPortInterface.SetHalftone(NewPort(NewGrayImage(1, 1)), set);
  EXPECT_THAT(reports, IsEmpty());

  // The screen is of type 1. Asked as type 6 it must clear the handle and the name, both of which
  // are set from before, and report the mistake.
  OLMHalftoneInterface.GetParametersType6(screen, nullptr, nullptr, &handle, nullptr, &name);
  EXPECT_FALSE(handle || name || reports.empty());
}

TEST_F(Functions, ServeAsTintsAndTransfers) {
  ZEVContainer* gray = NewSpace(OLMFamilyGray);
  const char* const inks[] = {"Ochre", "Umber"};
  ZEVContainer* spot = Keep(OLMNewColorSpaceInterface.NewSeparation2ColorSpace(
      inks[0], gray, NewBlend({1}, {0}, 2), 1, 0, 0));
  // The program turns the sum of both inks into lightness: 1 - (0.2 + 0.6) = 0.2, which is 51 of
  // 255.
  ZEVContainer* both = Keep(OLMNewColorSpaceInterface.NewDeviceNColorSpace(
      inks, gray, NewCalculator(2, 1, "add 1 exch sub"), nullptr, 0));
  ZEVContainer* image = NewGrayImage(1, 1);
  ZEVContainer* port = NewPort(image);
  // Fills the whole page, a single pixel, and returns its gray. The port is the same each time, so
  // a transfer set between two calls affects the later one.
  const auto painted = [&](ZEVContainer* space, const Floats& color) {
    OLMPortInterface.SetColorServer(
        port, OLMNewPaintInterface.NewConstantServer(space, color.data()), nullptr, 0);
    EXPECT_FALSE(OLMPortInterface.FillClip(port));
    return At(image, 0, 0);
  };
  // The tint's exponent is 2, so the gray is 1 - 0.4 * 0.4 = 0.84, which is 214.
  EXPECT_EQ(painted(spot, {0.4f}), 214);
  EXPECT_EQ(painted(both, {0.2f, 0.6f}), 51);
  // The transfer inverts the gray, so 0.2 becomes 0.8 and 51 becomes 204.
  OLMPortInterface.SetTransfer(port, NewBlend({1}, {0}), nullptr, nullptr, nullptr);
  EXPECT_EQ(painted(both, {0.2f, 0.6f}), 204);

  // No undercolour removal, and half of the black.
  ZEVContainer* rgb = Keep(OLMNewColorSpaceInterface.NewUcrBgColorSpace(
      OLMFamilyRGB, NewBlend({0}, {0}), NewBlend({0}, {0.5f})));
  Floats cmyk(4);
  OLMColorSpaceInterface.ConvertOneColor(rgb, NewSpace(OLMFamilyCMYK), Floats{0.2f, 0, 0}.data(),
                                         cmyk.data());
  // Red of 0.2 has the complements 0.8, 1 and 1. Their least, 0.8, would be the black, of which
  // half is used, while the other inks stay whole.
  EXPECT_THAT(cmyk, Pointwise(FloatNear(0.01f), Floats{0.8f, 1, 1, 0.4f}));
}

}  // namespace
