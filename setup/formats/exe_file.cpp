//   MZ header   6: number of relocations (2)   24: offset of their table (2)
//              60: offset of the new header (4), unless the table lies there
//   NE header   2: linker version (1)   12: flags (2)   54: target system (1)             64 bytes
//   PE header   4: machine (2)   20: size of the optional header (2)   22: flags (2)     248 bytes

#include "exe_file.h"

#include <utility>

#include "pe_layout.h"

namespace dorwin {
namespace {

using View = platform::LittleEndianView;
using Exe = CBsrExeFile;

constexpr uint16_t kI386Machine = 0x14C;

// The PE, NE or other new header; empty for a plain DOS program.
View NewHeader(View file) {
  const size_t table = file.U16(24), tableEnd = table + 4 * size_t{file.U16(6)};
  if ((table != 64 && tableEnd >= kNewHeaderPointer) || !file.Has(kNewHeaderPointer, 4)) return {};
  const size_t offset = file.U32(kNewHeaderPointer);
  return offset >= kNewHeaderPointer && file.Has(offset, 2) ? file.From(offset) : View();
}

int Role(bool library) { return library ? Exe::kLibrary : Exe::kProgram; }

int PeKind(View header) {
  constexpr uint16_t kPe32Size = 224, kPe32PlusSize = 240, kLibraryFlag = 0x2000;
  const uint16_t size = header.U16(20);
  if (size != kPe32Size && size != kPe32PlusSize) return Exe::kProgram;
  return Exe::kWindows | (size == kPe32Size ? Exe::k32Bit : Exe::k64Bit) |
         Role(header.U16(22) & kLibraryFlag);
}

int NeKind(View header) {
  constexpr uint16_t kOs2Target = 1, kWindowsTarget = 2, kLibraryFlag = 0x8000;
  const int rest = Exe::k16Bit | Role(header.U16(12) & kLibraryFlag);
  if (header.U8(54) == kOs2Target) return Exe::kOs2 | rest;
  const bool forWindows = header.U8(54) == kWindowsTarget || header.U8(2) < 5;
  return forWindows ? Exe::kWindows | rest : Exe::kProgram;
}

}  // namespace

CBsrExeFile CBsrExeFile::Read(View file) {
  if (file.Size() < 28 || !file.Text().starts_with("MZ")) return {};
  const View header = NewHeader(file);
  const std::string_view signature = header.Text().substr(0, 2);
  int kind = kProgram;
  if (signature == "PE") kind = PeKind(header.Slice(0, 248));
  if (signature == "NE") kind = NeKind(header.Slice(0, 64));
  if (signature == "LE") kind = kWindows | k32Bit | kVirtualDevice;
  if (signature == "LX") kind = kOs2 | k32Bit | kProgram;
  const bool isPe = signature == "PE";
  return {static_cast<uint16_t>(kDos | kind), isPe ? header.U16(4) : kI386Machine, isPe};
}

ProcessorFamily CBsrExeFile::Family() const {
  using enum ProcessorFamily;
  constexpr std::pair<uint16_t, ProcessorFamily> kFamilies[] = {
      {kI386Machine, I386}, {0x162, Mips},    {0x166, Mips},   {0x168, Mips},
      {0x169, Mips},        {0x266, Mips},    {0x366, Mips},   {0x466, Mips},
      {0x184, Alpha},       {0x1F0, PowerPc}, {0x1A2, SuperH}, {0x1A4, SuperH},
      {0x1A6, SuperH},      {0x1C0, Arm},     {0x200, Ia64},   {0x284, Alpha64}};
  for (const auto& [number, family] : kFamilies)
    if (number == machine) return family;
  return Unknown;
}

}  // namespace dorwin
