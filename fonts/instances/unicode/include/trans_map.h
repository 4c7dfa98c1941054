// A two-way map between the codes of one code page and Unicode. A code stands for one UTF-16 unit
// or for a sequence of them.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "byte_trie.h"
#include "code.h"
#include "engine_memory.h"

namespace kerjet {

using Units = std::span<const char16_t>;

class TransMap {
 public:
  static constexpr size_t kMaxSequence = 128;  // units
  using UnitBuffer = std::array<char16_t, kMaxSequence>;

  TransMap() = default;
  // A Shift-JIS map whose user-defined codes, up to `lastUserCode`, are the private-use area.
  static TransMap SJISGaiji(uint16_t lastUserCode);
  // The map of Unicode2, whose codes are Unicode except for those added and for the user-defined
  // Shift-JIS codes, which lie 0x1000 lower.
  static TransMap Unicode2();

  // Adds both directions. The first mapping of a code, a unit or a sequence stays.
  void Add(Units units, Code code);
  void SetCodeLength(uint8_t firstByte, size_t length) { codeLengths_[firstByte] = length; }

  // The length of the code that `text` begins with; 0 when it is none or incomplete.
  size_t CodeLength(CodeBytes text) const;

  // Empty when the code has no mapping. The result may point into `buffer`.
  Units ToUnicode(Code code, bool allowSequences, UnitBuffer& buffer) const;

  struct Match {
    Code code;         // empty when there is none
    size_t bytes = 2;  // of the text
  };
  // The code of the longest sequence, or else of the unit, that `text` begins with. The text has at
  // least two bytes.
  Match FromUnicode(CodeBytes text, ByteOrder order, bool allowSequences) const;

  struct Sequence {
    Code code;
    Vector<char16_t> units;
  };
  // The codes that stand for more than one unit.
  std::span<const Sequence> Sequences() const { return sequences_; }

 private:
  static constexpr uint16_t kNone = 0xFFFF;

  // A step of the automaton that recognises sequences. It starts in state 0.
  struct Transition {
    uint32_t nextState = 0;  // 0 when no longer sequence goes on from here
    uint16_t code = kNone;
  };
  static uint64_t TransitionKey(uint32_t state, char16_t unit) {
    return uint64_t{state} << 16 | unit;
  }

  void AddSequence(Units units, Code code);

  ByteTrie<uint16_t> unitOfCode_{kNone};
  ByteTrie<uint16_t> codeOfUnit_{kNone};
  ByteTrie<uint32_t> sequenceOfCode_;  // index into sequences_, counted from 1
  Vector<Sequence> sequences_;
  HashMap<uint64_t, Transition> transitions_;
  uint32_t stateCount_ = 0;
  std::array<uint8_t, 256> codeLengths_ = {};  // by first byte
  bool hasTwoByteCodes_ = false;
  bool isUnicode2_ = false;
  uint16_t lastUserCode_ = 0;  // 0 when there are no user-defined codes
};

// Adds to the Unicode2 map, and to its map of deprecated sequences, the Macintosh CJK characters
// that Unicode writes as sequences. The procedure needs CMaps, so start-up installs it.
using Unicode2Filler = void (*)(TransMap& primary, TransMap& deprecated);
void SetUnicode2Filler(Unicode2Filler filler);

}  // namespace kerjet
