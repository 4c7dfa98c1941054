/*
 * Encodes calls in Type 1 charstrings and builds the standard subroutines from them. A
 * subroutine's number is its place in the order of the finish calls, so that order must not
 * change.
 */
#include "standard_subrs.h"

namespace kerjet {

void PutCall(Bytes& out, size_t subr) {
  PutType1Int(out, static_cast<int32_t>(subr));
  PutOperator(out, CharOp::CallSubr);
}

void PutOtherSubrCall(Bytes& out, size_t arguments, OtherSubr subr) {
  PutType1Int(out, static_cast<int32_t>(arguments));
  PutType1Int(out, static_cast<int32_t>(subr));
  PutOperator(out, CharOp::CallOtherSubr);
}

IndexBuilder MakeStandardSubrs(size_t masters, bool inlineHints) {
  using enum CharOp;
  IndexBuilder subrs;
  Bytes code;
  const auto finish = [&](std::initializer_list<CharOp> ops) {
    for (CharOp op : ops) PutOperator(code, op);
    PutOperator(code, Return);
    subrs.Add(code);
    code.clear();
  };
  PutOtherSubrCall(code, 3, OtherSubr::FlexEnd);
  finish({Pop, Pop, SetCurrentPoint});
  PutOtherSubrCall(code, 0, OtherSubr::FlexStart);
  finish({});
  PutOtherSubrCall(code, 0, OtherSubr::FlexPoint);
  finish({});
  finish({});
  // Subroutine 4 normally finds the number of a hint subroutine on the stack. With inlineHints it
  // pushes kEmptySubr itself, so its callers give none.
  if (inlineHints) PutType1Int(code, kEmptySubr);
  PutOtherSubrCall(code, 1, OtherSubr::ReplaceHints);
  finish({Pop, CallSubr});
  if (masters > 1) {
    finish({});
    // Takes one value for each master and leaves a single blended one.
    PutOtherSubrCall(code, masters, OtherSubr::Blend1);
    finish({Pop});
  }
  return subrs;
}

}  // namespace kerjet
