/*
 * Checks that PCFunction gives the same bytes for whole runs and rows as for their points one by
 * one. RandomProgram writes a program from a seed and tracks the depth of the stack, so that
 * operators find enough operands, but leaves some chance of errors in their types and values. The
 * tests write pixels both ways and compare them. A failure names its seed, which is enough to
 * rebuild the program.
 */
#include "pc_function.h"

#include <gtest/gtest.h>

#include <deque>
#include <random>
#include <vector>

namespace olm {
namespace {

// Makes programs that mostly work: it knows how many items lie on the stack.
class RandomProgram {
 public:
  RandomProgram(uint32_t seed, int inputs, int outputs) : random_(seed) {
    program_ = Block(inputs, outputs, 12 + Below(40), 0);
  }
  const OLMCalculatorBlock* Get() const { return program_; }

 private:
  using Items = std::vector<OLMCalculatorItem>;

  // The standard fixes the output of mt19937 but not that of its distributions, so the plain
  // remainder keeps a seed's program the same on other platforms.
  int Below(int n) { return static_cast<int>(random_() % static_cast<unsigned>(n)); }
  template <size_t kCount>
  int32_t OneOf(const int32_t (&codes)[kCount]) {
    return codes[Below(kCount)];
  }
  static OLMCalculatorItem Operator(int32_t code) { return {OLMItemOperator, {.integer = code}}; }
  // One number in 40 is an arbitrary 32-bit integer. The others are integers from -2 to 5 or
  // multiples of 1/64, which float holds exactly.
  OLMCalculatorItem Number() {
    constexpr int kOften = 8;
    if (Below(40) == 0) return {OLMItemInteger, {.integer = static_cast<int32_t>(random_())}};
    if (Below(2)) return {OLMItemInteger, {.integer = Below(kOften) - 2}};
    return {OLMItemReal, {.real = static_cast<float>(Below(400) - 100) / 64}};
  }

  // Writes a procedure that finds depth items on the stack and leaves wanted. length counts the
  // random steps, and depth follows the stack through them.
  const OLMCalculatorBlock* Block(int depth, int wanted, int length, int nesting) {
    static constexpr int32_t kUnary[] = {
        OLMOpAbs,   OLMOpCeiling, OLMOpCos,  OLMOpCvi,      OLMOpCvr, OLMOpFloor, OLMOpNeg,
        OLMOpRound, OLMOpSin,     OLMOpSqrt, OLMOpTruncate, OLMOpLn,  OLMOpLog};
    static constexpr int32_t kBinary[] = {OLMOpAdd, OLMOpSub, OLMOpMul,
                                          OLMOpDiv, OLMOpExp, OLMOpAtan};
    static constexpr int32_t kOfIntegers[] = {OLMOpIdiv, OLMOpMod, OLMOpAnd,
                                              OLMOpXor,  OLMOpOr,  OLMOpBitshift};
    static constexpr int32_t kComparisons[] = {OLMOpEq, OLMOpNe, OLMOpGe,
                                               OLMOpGt, OLMOpLe, OLMOpLt};
    Items items;
    const auto choose = [&](int least) {
      // The two sides leave equally many items.
      const int left = std::max(least, depth - 2 + Below(3));
      items.push_back(Operator(OneOf(kComparisons)));
      depth -= 2;
      // An if without a second side may be skipped, so it must not change the number of items.
      // From depth 5, the comparison leaves 3 and left is 3, 4 or 5; for 4 and 5 the second side
      // is a must.
      const bool hasOtherwise = Below(3) || left != depth;
      for (int side = 0; side <= hasOtherwise; ++side)
        items.push_back(
            {OLMItemProcedure, {.procedure = Block(depth, left, Below(8), nesting + 1)}});
      items.push_back(Operator(hasOtherwise ? OLMOpIfelse : OLMOpIf));
      depth = left;
    };
    while (length-- > 0) {
      if (depth < 2 || (depth < 8 && Below(3) == 0)) {
        items.push_back(Number());
        ++depth;
      } else if (Below(6) == 0 && nesting < 3) {
        choose(1);
      } else if (Below(3) == 0) {
        // With four items, roll gets a count from 1 to 4 and index a place from 0 to 3, so both
        // stay within the stack.
        const int count = 1 + Below(depth);
        items.push_back({OLMItemInteger, {.integer = Below(2) ? count : count - 1}});
        if (items.back().value.integer == count) {
          items.push_back({OLMItemInteger, {.integer = Below(5) - 2}});
          items.push_back(Operator(OLMOpRoll));
        } else {
          items.push_back(Operator(OLMOpIndex));
          ++depth;
        }
      } else if (Below(2)) {
        const int32_t code = OneOf(kUnary);
        // Leaves out the abs one time in nine, so that negative operands can cause errors too.
        if ((code == OLMOpSqrt || code == OLMOpLn || code == OLMOpLog) && Below(9))
          items.push_back(Operator(OLMOpAbs));
        items.push_back(Operator(code));
      } else {
        const bool ofIntegers = Below(4) == 0;
        // Makes integers of the top two items, which end up swapped, and leaves this out one time
        // in nine.
        if (ofIntegers && Below(9))
          for (const int32_t code : {OLMOpCvi, OLMOpExch, OLMOpCvi})
            items.push_back(Operator(code));
        items.push_back(Operator(ofIntegers ? OneOf(kOfIntegers) : OneOf(kBinary)));
        --depth;
      }
    }
    for (; depth > wanted; --depth) items.push_back(Operator(OLMOpPop));
    for (; depth < wanted; ++depth) items.push_back(Number());
    // Takes the cosine of the top item and rolls it to the bottom. After wanted rounds each output
    // lies between -1 and 1 and is back in its place: a b c becomes c a b, b c a and a b c.
    for (int i = 0; i < wanted && nesting == 0; ++i) {  // into the range
      items.push_back(Operator(OLMOpCos));
      items.push_back({OLMItemInteger, {.integer = wanted}});
      items.push_back({OLMItemInteger, {.integer = 1}});
      items.push_back(Operator(OLMOpRoll));
    }
    // Growing a deque at its end keeps references to its elements valid, so pointers to earlier
    // blocks and items still hold.
    const Items& kept = items_.emplace_back(std::move(items));
    blocks_.push_back({static_cast<uint32_t>(kept.size()), kept.data()});
    return &blocks_.back();
  }

  std::mt19937 random_;
  std::deque<Items> items_;
  std::deque<OLMCalculatorBlock> blocks_;
  const OLMCalculatorBlock* program_;
};

// Evaluating many points at once gives the same values as evaluating each alone, errors included.
TEST(PCFunction, RowsHaveTheValuesOfTheirPoints) {
  constexpr int kCount = 150, kOutputs = 3;
  const float domain[] = {-2, 3, -2, 3}, range[] = {-1, 1, 0, 1, 0, 5};
  const float map[] = {-1, 0.5f, 0, 1, 0, 0.2f};
  int varied = 0;
  for (uint32_t seed = 0; seed < 1000; ++seed) {
    const RandomProgram program(seed, 2, kOutputs);
    const PCFunction function({2, domain, kOutputs, range}, program.Get());
    const FunctionRow row(0, 0,
                          seed % 3 ? FloatMatrix{5.0f / kCount, 0.01f, 0, 1, -2, 0.3f}
                                   : FloatMatrix{4.0f / kCount, 0, 0, 1, -1, 1});
    std::vector<uint8_t> together(kCount * kOutputs), single(together);
    function.EvaluateRow({together.data(), kOutputs, kCount, map}, row);
    const FunctionRun one{single.data(), kOutputs, kCount, map};
    for (int i = 0; i < kCount; ++i) {
      const float in[] = {row.At(i).x, row.At(i).y};
      float out[kOutputs];
      function.Evaluate(in, out);
      for (int j = 0; j < kOutputs; ++j) one.Put(i, j, out[j]);
    }
    ASSERT_EQ(together, single) << "seed " << seed;
    // Counts programs whose first and last bytes differ, because comparing constant pixels would
    // prove little.
    varied += single.front() != single.back();
  }
  EXPECT_GT(varied, 300);
}

TEST(PCFunction, RunsHaveTheValuesOfTheirPoints) {
  constexpr int kCount = 70;
  const float range[] = {-1, 1};
  for (uint32_t seed = 0; seed < 300; ++seed) {
    const RandomProgram program(seed, 1, 1);
    const PCFunction function({1, nullptr, 1, range}, program.Get());
    std::vector<uint8_t> together(kCount), single(together);
    function.EvaluateRun({together.data(), 1, kCount}, 0.1f, 1.0f / kCount);
    for (int i = 0; i < kCount; ++i) {
      // Must be the same float expression as in PCFunction::EvaluateRun; adding up steps could
      // round differently and change a byte.
      const float in = 0.1f + static_cast<float>(i) * (1.0f / kCount);
      float out;
      function.Evaluate(&in, &out);
      single[static_cast<size_t>(i)] = FunctionRun::ToByte(out);
    }
    ASSERT_EQ(together, single) << "seed " << seed;
  }
}

}  // namespace
}  // namespace olm
