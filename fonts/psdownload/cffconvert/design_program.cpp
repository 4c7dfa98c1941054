/*
 * Checks the operands of the MultipleMaster key, splits them into a FontDesign and runs its two
 * programs through one Type2Calculator, which must get the design before it is asked for the
 * normalized vector and the weights.
 */
#include "design_program.h"

#include "cff_fault.h"
#include "type2_calculator.h"

namespace kerjet {
namespace {

constexpr size_t kStackLimit = 96;

}  // namespace

// The operands: the number of masters, a value for each axis, lenBuildCharArray, two string ids.
FontDesign ReadFontDesign(std::span<const DictNumber> operands, const CffFontSet& set) {
  if (operands.size() < 5) CffConvFail(CffConvFault::BadOperandCount);
  // Four operands are not axis values, so 7 operands mean 3 axes, with lenBuildCharArray at index
  // 4.
  const size_t axes = operands.size() - 4;
  const size_t masters = operands[0].Integer();
  // A negative count of masters becomes a huge size_t and fails the upper limit.
  if (masters < 2 || masters > kMaxMasters || operands[axes + 1][0] < 0)
    CffConvFail(CffConvFault::OutOfRange);

  FontDesign design;
  Vector<double> user;
  for (const DictNumber& value : operands.subspan(1, axes)) {
    design.user.push_back(value[0]);
    user.push_back(FixedToDouble(value[0]));
  }
  design.lenBuildCharArray = operands[axes + 1].Integer();
  design.ndv = platform::ByteView(set.StringForSID(operands[axes + 2].Integer()));
  design.cdv = platform::ByteView(set.StringForSID(operands[axes + 3].Integer()));

  Type2Calculator calculator(kStackLimit);
  calculator.SetDesign(masters, design.lenBuildCharArray, user, design.ndv, design.cdv);
  for (double value : calculator.NormalizedDesign())
    design.normalized.push_back(FloatToFixed(value));
  for (double weight : calculator.Weights()) design.weights.push_back(FloatToFixed(weight));
  return design;
}

}  // namespace kerjet
