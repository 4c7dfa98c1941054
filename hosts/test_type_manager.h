// For tests: what the stand-in for the type-manager driver (test_type_manager.cpp) answers. It
// manages one font, and exports this record under the name "testTypeManager".
#pragma once

#include <cstdint>
#include <string>

struct TestTypeManager {
  bool isUp = true;
  int finishCalls = 0;
  uint16_t version = 4;
  size_t pathSize = 260;  // of the fields in its path record

  std::string name;  // under which the font is asked for
  std::string psName, menuName;
  uint32_t style = 0, ntmFlags = 0;
  std::string paths[3];  // outlines, metrics, multiple-master metrics
};
