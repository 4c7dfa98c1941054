/*
 * Translates between codes and UTF-16 units in both directions. Add puts single units into two
 * tries and longer values into a list and an automaton, which FromUnicode walks to find the
 * longest match. User-defined Shift-JIS codes are computed rather than stored, and the lookups
 * test for them first.
 */
#include "trans_map.h"

#include "code_pages.h"

namespace kerjet {
namespace {

constexpr char16_t kFirstPrivateUse = 0xE000;

}  // namespace

TransMap TransMap::SJISGaiji(uint16_t lastUserCode) {
  TransMap map;
  map.lastUserCode_ = lastUserCode;
  map.hasTwoByteCodes_ = true;
  // User-defined codes are computed, so no Add comes with a length for them.
  for (unsigned lead = 0xF0; lead <= 0xFC; ++lead) map.SetCodeLength(lead, 2);
  return map;
}

TransMap TransMap::Unicode2() {
  TransMap map = SJISGaiji(0xFCFC);
  map.isUnicode2_ = true;
  map.codeLengths_.fill(2);
  return map;
}

void TransMap::Add(Units units, Code code) {
  hasTwoByteCodes_ |= code.IsTwoBytes();
  // Past this line the mapping is a single unit; `units` must not be empty.
  if (units.size() > 1) return AddSequence(units, code);
  unitOfCode_.SetIfAbsent(code, units[0]);
  codeOfUnit_.SetIfAbsent(Code::TwoBytes(units[0]), code.Value());
}

void TransMap::AddSequence(Units units, Code code) {
  sequences_.push_back({code, Vector<char16_t>(units.begin(), units.end())});
  sequenceOfCode_.Set(code, static_cast<uint32_t>(sequences_.size()));

  uint32_t state = 0;
  // Sequences with the same beginning share its states. For 3001 F87E, unit 3001 leads from state
  // 0 to a new state, and F87E from there carries the code.
  for (char16_t unit : units.first(units.size() - 1)) {
    Transition& step = transitions_[TransitionKey(state, unit)];
    if (step.nextState == 0) step.nextState = ++stateCount_;
    state = step.nextState;
  }
  Transition& last = transitions_[TransitionKey(state, units.back())];
  if (last.code == kNone) last.code = code.Value();
}

size_t TransMap::CodeLength(CodeBytes text) const {
  if (text.empty()) return 0;
  // Without two-byte codes each byte is a code, listed or not. Otherwise a first byte that no
  // mapping has set gives 0.
  const size_t length = hasTwoByteCodes_ ? codeLengths_[text[0]] : 1;
  return length <= text.size() ? length : 0;
}

Units TransMap::ToUnicode(Code code, bool allowSequences, UnitBuffer& buffer) const {
  const auto one = [&](char16_t unit) {
    buffer[0] = unit;
    return Units(buffer.data(), 1);
  };
  const unsigned shiftJIS = code.Value() + (isUnicode2_ ? kUserCodeShift : 0);
  if (shiftJIS <= lastUserCode_ && IsShiftJISUserCode(shiftJIS)) {
    return one(ShiftJISUserCodeToUnicode(shiftJIS));
  }
  if (const uint16_t unit = unitOfCode_.Find(code); unit != kNone) return one(unit);
  if (const uint32_t number = sequenceOfCode_.Find(code); number && allowSequences) {
    return sequences_[number - 1].units;
  }
  // Unicode2 falls back to the code's own value, after the added mappings had their turn.
  return isUnicode2_ && code.IsTwoBytes() ? one(code.Value()) : Units();
}

TransMap::Match TransMap::FromUnicode(CodeBytes text, ByteOrder order, bool allowSequences) const {
  const auto toCode = [&](unsigned value) {
    return isUnicode2_ ? Code::TwoBytes(value) : Code::Shortest(value);
  };
  const char16_t first = UnitAt(text, 0, order);
  if (lastUserCode_ && first >= kFirstPrivateUse &&
      first <= ShiftJISUserCodeToUnicode(lastUserCode_)) {
    return {toCode(UnicodeToShiftJISUserCode(first) - (isUnicode2_ ? kUserCodeShift : 0))};
  }

  Match longest;
  uint32_t state = 0;
  for (size_t end = 2; allowSequences && end <= text.size(); end += 2) {
    const auto step = transitions_.find(TransitionKey(state, UnitAt(text, end - 2, order)));
    if (step == transitions_.end()) break;
    // A match is kept while the walk goes on, so a shorter sequence still counts when a longer one
    // breaks off.
    if (step->second.code != kNone) longest = {toCode(step->second.code), end};
    state = step->second.nextState;
    // State 0 is also the start; going on would join a finished sequence to the next one.
    if (state == 0) break;
  }
  if (longest.code) return longest;

  // `bytes` keeps its default of 2 here and below, so a caller steps over one unit even when there
  // is no code.
  if (const uint16_t code = codeOfUnit_.Find16(first); code != kNone) return {toCode(code)};
  return {isUnicode2_ ? Code::TwoBytes(first) : Code()};
}

}  // namespace kerjet
