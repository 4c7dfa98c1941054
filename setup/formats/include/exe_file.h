// The kind and the processor of an executable, read from its headers.
#pragma once

#include <cstdint>

#include "byte_view.h"

namespace dorwin {

enum class ProcessorFamily : uint16_t {
  I386,
  Mips,
  Alpha,
  PowerPc,
  SuperH,
  Arm,
  Ia64,
  Alpha64,
  Unknown = 0xFFFF
};

struct CBsrExeFile {
  // The bits of a kind: its system, its word size, and in the lowest two its role.
  enum : uint16_t {
    kDos = 0x100,
    kOs2 = 0x200,
    kWindows = 0x400,
    k16Bit = 0x20,
    k32Bit = 0x40,
    k64Bit = 0x60,
    kProgram = 1,
    kLibrary = 2,
    kVirtualDevice = 3,
  };

  // Throws platform::DamagedData when the file ends within the header that its signature announces.
  static CBsrExeFile Read(platform::LittleEndianView file);

  ProcessorFamily Family() const;

  uint16_t kind = 0;     // 0 for a file that is no executable
  uint16_t machine = 0;  // the number of the PE header; that of the i386 for older executables
  bool isPe = false;
};

}  // namespace dorwin
