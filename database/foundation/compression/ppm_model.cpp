#include "ppm_model.h"

#include <algorithm>
#include <utility>

#include "range_coder.h"

namespace krv {
namespace {

// Sizes and starting values belong to the stored format: a decoder must guess as the coder did.
// 256 symbols as frequent as allowed, and the escapes, stay below kLargestTotal.
constexpr uint8_t kLargestFrequency = 124;
constexpr uint32_t kOnlyTotal = 1 << 14;  // of a context that knows one symbol
constexpr int kOnlyShift = 7;

constexpr uint16_t kFirstEscapes[16] = {0x3CDD, 0x1F3F, 0x59BF, 0x48F3, 0x5FFB, 0x5545,
                                        0x63D1, 0x5D9D, 0x64A1, 0x5ABC, 0x6632, 0x6051,
                                        0x68F6, 0x549B, 0x6BCA, 0x3AB0};
constexpr uint8_t kEscapeHints[16] = {25, 14, 9, 7, 5, 5, 4, 4, 4, 3, 3, 3, 2, 2, 2, 2};

// Which probability a context of one symbol uses, by the symbols that its suffix knows.
constexpr size_t SuffixClass(size_t count) { return count <= 6 ? count - 1 : count <= 50 ? 6 : 7; }

// Which escape estimate a context uses, by its symbols that are not masked, less one.
constexpr size_t EscapeRow(size_t i) {
  return i < 4 ? i : i < 12 ? i / 2 + 2 : i < 44 ? i / 4 + 5 : (i - 44) / 8 + 16;
}
static_assert(EscapeRow(254) == 42);

uint16_t Step(uint16_t probability) {
  return static_cast<uint16_t>((probability + 32) >> kOnlyShift);
}

}  // namespace

PpmModel::PpmModel(int order, size_t memoryBytes) : memory_(memoryBytes), order_(order) {
  Restart();
}

void PpmModel::Restart() {
  memory_.Reset();
  longest_ = memory_.AllocateContext();
  Context& shortest = ContextAt(longest_);
  shortest.count = 256;
  shortest.several.total = 257;
  shortest.several.states = memory_.Allocate(UnitsOf(256));
  shortest.suffix = 0;
  for (int symbol = 0; symbol < 256; ++symbol) {
    State& state = StatesOf(shortest)[symbol];
    state.symbol = static_cast<uint8_t>(symbol);
    state.frequency = 1;
    state.successor = 0;
  }
  missingOrder_ = order_;
  lastWasLikely_ = false;
  escapeHint_ = 0;
  maskedCount_ = 0;
  mask_ = 1;
  masks_.fill(0);

  for (size_t row = 0; row < onlyProbabilities_.size(); ++row) {
    for (size_t column = 0; column < 16; ++column) {
      onlyProbabilities_[row][column] =
          static_cast<uint16_t>(kOnlyTotal - kFirstEscapes[column] / (row + 2));
    }
  }
  for (size_t row = 0; row < escapes_.size(); ++row) {
    escapes_[row].fill({static_cast<uint16_t>((4 * row + 10) << 3), 3, 3});
  }
}

void PpmModel::ClearMasks() {
  maskedCount_ = 0;
  if (++mask_ == 0) {
    masks_.fill(0);
    mask_ = 1;
  }
}

PpmModel::State* PpmModel::Find(Context& context, uint8_t symbol) {
  State* state = StatesOf(context);
  while (state->symbol != symbol) ++state;
  return state;
}

template <class IntervalCoder>
int PpmModel::Code(IntervalCoder& coder) {
  Ref at = longest_;
  bool found =
      ContextAt(at).count == 1 ? CodeOnly(coder, ContextAt(at)) : CodeFirst(coder, ContextAt(at));
  while (!found) {
    // Skip contexts whose symbols are all masked.
    do {
      ++missingOrder_;
      at = ContextAt(at).suffix;
      if (at == 0) return kEnd;
    } while (ContextAt(at).count == maskedCount_);
    found = CodeMasked(coder, ContextAt(at));
  }

  const int symbol = found_->symbol;
  if (missingOrder_ == 0 && !memory_.IsText(found_->successor)) {
    longest_ = found_->successor;
  } else if (!Learn(at)) {
    Restart();
  }
  if (maskedCount_ != 0) ClearMasks();
  return symbol;
}

template int PpmModel::Code(RangeEncoder& coder);
template int PpmModel::Code(RangeDecoder& coder);

template <class IntervalCoder>
bool PpmModel::CodeOnly(IntervalCoder& coder, Context& context) {
  State& state = context.only;
  uint16_t& probability =
      onlyProbabilities_[state.frequency - 1]
                        [lastWasLikely_ + 2 * SuffixClass(ContextAt(context.suffix).count)];
  coder.Aim(kOnlyTotal);
  lastWasLikely_ = coder.Hits(state.symbol, probability);
  if (lastWasLikely_) {
    coder.Take(0, probability);
    probability += (1 << kOnlyShift) - Step(probability);
    state.frequency += state.frequency < 128;
    found_ = &state;
  } else {
    coder.Take(probability, kOnlyTotal - probability);
    probability -= Step(probability);
    escapeHint_ = kEscapeHints[probability >> 10];
    Mask(state.symbol);
    maskedCount_ = 1;
  }
  return lastWasLikely_;
}

// Codes a symbol in the longest context, where none is masked yet.
template <class IntervalCoder>
bool PpmModel::CodeFirst(IntervalCoder& coder, Context& context) {
  State* const states = StatesOf(context);
  const uint32_t total = context.several.total;
  coder.Aim(total);
  uint32_t start = 0;
  for (State* state = states; state != states + context.count; ++state) {
    const uint32_t size = state->frequency;
    if (!coder.Hits(state->symbol, start + size)) {
      start += size;
      continue;
    }
    coder.Take(start, size);
    lastWasLikely_ = state == states && 2 * size > total;
    state->frequency += 4;
    context.several.total += 4;
    if (state != states && state->frequency > state[-1].frequency) {
      std::swap(state[0], state[-1]);
      --state;
    }
    Count(context, state);
    return true;
  }
  coder.Take(start, total - start);
  lastWasLikely_ = false;
  for (size_t i = 0; i < context.count; ++i) Mask(states[i].symbol);
  maskedCount_ = context.count;
  return false;
}

template <class IntervalCoder>
bool PpmModel::CodeMasked(IntervalCoder& coder, Context& context) {
  State* const states = StatesOf(context);
  const size_t left = context.count - maskedCount_;
  std::array<State*, 256> candidates;
  uint32_t sum = 0;
  State* next = states;
  for (size_t i = 0; i < left; ++i, ++next) {
    while (IsMasked(next->symbol)) ++next;
    candidates[i] = next;
    sum += next->frequency;
  }

  EscapeEstimate* estimate = nullptr;
  uint32_t escape = 1;  // from a context that knows all symbols
  if (context.count != 256) {
    const size_t suffixCount = ContextAt(context.suffix).count;
    estimate = &escapes_[EscapeRow(left - 1)][(left < suffixCount - context.count) +
                                              2 * (context.several.total < 11 * context.count) +
                                              4 * (left < maskedCount_)];
    escape = estimate->sum >> estimate->shift;
    estimate->sum -= static_cast<uint16_t>(escape);
    escape = std::clamp<uint32_t>(escape, 1, kLargestTotal - sum);
  }

  coder.Aim(sum + escape);
  uint32_t start = 0;
  for (size_t i = 0; i < left; ++i) {
    State* const state = candidates[i];
    const uint32_t size = state->frequency;
    if (!coder.Hits(state->symbol, start + size)) {
      start += size;
      continue;
    }
    coder.Take(start, size);
    // The estimate adapts quickly at first, and ever more slowly.
    if (estimate != nullptr && estimate->shift < kOnlyShift && --estimate->count == 0) {
      estimate->sum += estimate->sum;
      estimate->count = static_cast<uint8_t>(3 << estimate->shift++);
    }
    state->frequency += 4;
    context.several.total += 4;
    Count(context, state);
    return true;
  }
  coder.Take(sum, escape);
  if (estimate != nullptr) estimate->sum += static_cast<uint16_t>(sum + escape);
  for (size_t i = 0; i < left; ++i) Mask(candidates[i]->symbol);
  maskedCount_ = context.count;
  return false;
}

// Notes that `state` was coded, after its frequency has grown.
void PpmModel::Count(Context& context, State* state) {
  found_ = state;
  if (state->frequency > kLargestFrequency) Rescale(context, state);
}

// Halves all frequencies, so that new experience outweighs old. The coded symbol comes first;
// symbols that fall to 0 are forgotten.
void PpmModel::Rescale(Context& context, State* state) {
  State* const states = StatesOf(context);
  std::rotate(states, state, state + 1);
  states[0].frequency += 4;
  context.several.total += 4;

  const int roundUp = missingOrder_ != 0;
  uint32_t escape = context.several.total, total = 0;
  for (size_t i = 0; i < context.count; ++i) {
    const State old = states[i];
    escape -= old.frequency;
    State halved = old;
    halved.frequency = static_cast<uint8_t>((old.frequency + roundUp) >> 1);
    total += halved.frequency;
    size_t place = i;
    for (; place > 1 && states[place - 1].frequency < halved.frequency; --place) {
      states[place] = states[place - 1];
    }
    states[place] = halved;
  }

  const size_t oldCount = context.count;
  while (states[context.count - 1].frequency == 0) {
    --context.count;
    ++escape;
  }
  if (context.count == 1) {
    State only = states[0];
    for (; escape > 1; escape >>= 1) only.frequency -= only.frequency >> 1;
    memory_.Free(context.several.states, UnitsOf(oldCount));
    context.only = only;
    found_ = &context.only;
    return;
  }
  context.several.total = static_cast<uint16_t>(total + escape - (escape >> 1));
  if (UnitsOf(context.count) != UnitsOf(oldCount)) {
    context.several.states =
        memory_.Shrink(context.several.states, UnitsOf(oldCount), UnitsOf(context.count));
  }
  found_ = StatesOf(context);
}

// Adds the symbol to all contexts between the longest and the one that knew it, and moves on to the
// context that the symbol leads to. Returns false when the memory is full.
bool PpmModel::Learn(Ref foundIn) {
  const State found = *found_;
  State* inSuffix = nullptr;
  if (const Ref suffix = ContextAt(foundIn).suffix; suffix != 0 && found.frequency < 31) {
    inSuffix = CountInSuffix(ContextAt(suffix), found);
  }
  if (missingOrder_ == 0) {
    longest_ = MakeSuccessors(foundIn, inSuffix, /*withFound=*/false);
    found_->successor = longest_;
    return longest_ != 0;
  }

  State added = found;
  const Ref text = memory_.AppendText(found.symbol);
  if (text == 0) return false;
  added.successor = text;
  Ref next = found.successor;
  if (next == 0) {
    found_->successor = text;
    next = foundIn;
  } else {
    if (memory_.IsText(next)) next = MakeSuccessors(foundIn, inSuffix, /*withFound=*/true);
    if (next == 0) return false;
    if (--missingOrder_ == 0) {
      added.successor = next;
      // Nobody refers to the new byte if the step before this one ended at full order too.
      if (longest_ != foundIn) memory_.DropText();
    }
  }

  const Context& knowing = ContextAt(foundIn);
  if (longest_ != foundIn) {
    const uint32_t others = knowing.several.total - knowing.count - (found.frequency - 1);
    for (Ref at = longest_; at != foundIn; at = ContextAt(at).suffix) {
      if (!AddState(ContextAt(at), added, others, knowing.count)) return false;
    }
  }
  longest_ = next;
  return true;
}

// A symbol that isn't frequent yet counts in the next shorter context too.
PpmModel::State* PpmModel::CountInSuffix(Context& suffix, const State& found) {
  State* state = Find(suffix, found.symbol);
  if (suffix.count == 1) {
    state->frequency += state->frequency < 32;
    return state;
  }
  if (state != StatesOf(suffix) && state->frequency >= state[-1].frequency) {
    std::swap(state[0], state[-1]);
    --state;
  }
  if (state->frequency < 108) {
    state->frequency += 2;
    suffix.several.total += 2;
  }
  return state;
}

// Adds a symbol to a context that has never seen it. Its frequency is inherited from the context
// that knew it, where `others` is what its `otherCount` symbols have beyond their first occurrence.
bool PpmModel::AddState(Context& context, const State& added, uint32_t others,
                        uint32_t otherCount) {
  const uint32_t count = context.count;
  if (count == 1) {
    const Ref states = memory_.Allocate(1);
    if (states == 0) return false;
    State first = context.only;
    first.frequency = first.frequency < 30 ? 2 * first.frequency : 120;
    *memory_.At<State>(states) = first;
    context.several.total = static_cast<uint16_t>(first.frequency + escapeHint_ + (otherCount > 3));
    context.several.states = states;
  } else {
    if (count % 2 == 0) {
      const Ref states = memory_.Grow(context.several.states, count / 2);
      if (states == 0) return false;
      context.several.states = states;
    }
    context.several.total += (2 * count < otherCount) +
                             2 * (4 * count <= otherCount && context.several.total <= 8 * count);
  }

  const uint32_t share = 2 * added.frequency * (context.several.total + 6);
  const uint32_t whole = others + context.several.total;
  State state = added;
  if (share < 6 * whole) {
    state.frequency = static_cast<uint8_t>(1 + (share > whole) + (share >= 4 * whole));
    context.several.total += 3;
  } else {
    state.frequency = static_cast<uint8_t>(4 + (share >= 9 * whole) + (share >= 12 * whole) +
                                           (share >= 15 * whole));
    context.several.total += state.frequency;
  }
  memory_.At<State>(context.several.states)[count] = state;
  context.count = static_cast<uint16_t>(count + 1);
  return true;
}

// Makes the contexts that the found symbol leads to, from the text that followed it last time: one
// for the state found, if asked for, and for each suffix that has none either. Returns the longest.
PpmModel::Ref PpmModel::MakeSuccessors(Ref foundIn, State* inSuffix, bool withFound) {
  const Ref text = found_->successor;
  std::array<State*, kLargestOrder + 1> waiting;
  size_t count = 0;
  if (withFound) waiting[count++] = found_;
  Ref made = foundIn;
  while (const Ref suffix = ContextAt(made).suffix) {
    State* state = std::exchange(inSuffix, nullptr);
    if (state == nullptr) state = Find(ContextAt(suffix), found_->symbol);
    if (state->successor != text) {
      made = state->successor;
      break;
    }
    made = suffix;
    waiting[count++] = state;
  }
  if (count == 0) return made;

  // The new contexts know one symbol, with a frequency inherited from the next shorter context.
  State only;
  only.symbol = *memory_.At<uint8_t>(text);
  only.successor = text + 1;
  Context& suffix = ContextAt(made);
  only.frequency = Find(suffix, only.symbol)->frequency;
  if (suffix.count != 1) {
    const uint32_t share = only.frequency - 1;
    const uint32_t rest = suffix.several.total - suffix.count - share;
    only.frequency = static_cast<uint8_t>(
        1 + (2 * share <= rest ? 5 * share > rest : (2 * share + 3 * rest - 1) / (2 * rest)));
  }
  while (count > 0) {
    const Ref context = memory_.AllocateContext();
    if (context == 0) return 0;
    ContextAt(context) = {.count = 1, .only = only, .suffix = made};
    waiting[--count]->successor = context;
    made = context;
  }
  return made;
}

}  // namespace krv
