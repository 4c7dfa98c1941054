// Why CFF data can't be converted.
#pragma once

#include "byte_view.h"

namespace kerjet {

enum class CffConvFault {
  StackOverflow = 2,
  StackUnderflow = 3,
  OutOfRange = 6,
  BadCharstring = 14,
  NestingTooDeep = 15,
  BadNumber = 17,
  TooManyStems = 18,
  BadOperand = 20,
  NoSuchFont = 23,
  BadOperandCount = 24,
  BadFDArray = 25,
  NoCharStrings = 26,
  WrongMasterCount = 27,
  NoSuchGlyph = 33,
  NotForThisFont = 35,
};

// Callers that don't need the reason catch it as DamagedData.
struct CffConvError : platform::DamagedData {
  explicit CffConvError(CffConvFault why) : fault(why) {}
  const char* what() const noexcept override { return "a CFF font can't be converted"; }

  CffConvFault fault;
};

[[noreturn]] inline void CffConvFail(CffConvFault fault) { throw CffConvError(fault); }

}  // namespace kerjet
