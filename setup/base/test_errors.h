// For the tests of the base library.
#pragma once

#include <gmock/gmock.h>

#include "exceptions.h"
#include "machine.h"
#include "test_machine.h"

namespace dorwin {

// The message number that a step fails with; 0 when it doesn't.
int CodeOf(auto step) {
  try {
    step();
    return 0;
  } catch (const CBsrException& error) {
    return error.code;
  }
}

class MachineTest : public testing::Test {
 protected:
  MachineTest() { StartMachine(); }
  platform::TestMachine machine;
};

}  // namespace dorwin
