// Prediction by partial matching: what followed the last few bytes before tells how likely each
// byte is now.
//
// A context stands for the bytes that came last, up to the model's order. It knows which symbols
// have followed and how often. A symbol that is new to a context is coded as an escape from it, and
// then in the context that is one byte shorter: its suffix. The shortest one, of no bytes, knows
// all symbols. Coder and decoder keep the same model, so both know every interval.
#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>

#include "ppm_memory.h"

namespace krv {

class PpmModel {
 public:
  static constexpr int kSmallestOrder = 2, kLargestOrder = 16;
  static constexpr int kEnd = 256;  // the symbol behind the data

  PpmModel(int order, size_t memoryBytes);

  // Codes the next symbol and learns it. An interval coder offers
  //   void Aim(uint32_t total);                     the sum of all intervals of this step
  //   bool Hits(int symbol, uint32_t end);          is it this one, whose interval ends there?
  //   void Take(uint32_t start, uint32_t size);     the interval that it is
  // with totals of up to kLargestTotal.
  template <class IntervalCoder>
  int Code(IntervalCoder& coder);

  static constexpr uint32_t kLargestTotal = 1 << 15;

 private:
  using Ref = PpmMemory::Ref;

  // An offset at an even address.
  class PackedRef {
   public:
    PackedRef& operator=(Ref ref) {
      halves_ = std::bit_cast<std::array<uint16_t, 2>>(ref);
      return *this;
    }
    operator Ref() const { return std::bit_cast<Ref>(halves_); }

   private:
    std::array<uint16_t, 2> halves_;
  };

  // A symbol of a context, and its successor: the context that is longer by this symbol or, until
  // that exists, the text behind the symbol, from which the context can be made.
  struct State {
    uint8_t symbol, frequency;
    PackedRef successor;
  };

  // The frequencies of a context's states and of its escape sum up to `total`.
  struct Context {
    uint16_t count;
    union {
      State only;  // when count is 1
      struct {
        uint16_t total;
        PackedRef states;
      } several;
    };
    Ref suffix;
  };
  static_assert(sizeof(State) == 6 && sizeof(Context) == PpmMemory::kUnit);

  // The frequency of escapes, learnt over all contexts that look alike: the sum shifted down.
  struct EscapeEstimate {
    uint16_t sum;
    uint8_t shift, count;
  };

  static constexpr size_t UnitsOf(size_t states) { return (states + 1) / 2; }
  Context& ContextAt(Ref ref) { return *memory_.At<Context>(ref); }
  State* StatesOf(Context& context) {
    return context.count == 1 ? &context.only : memory_.At<State>(context.several.states);
  }
  State* Find(Context& context, uint8_t symbol);

  void Restart();
  template <class IntervalCoder>
  bool CodeOnly(IntervalCoder& coder, Context& context);
  template <class IntervalCoder>
  bool CodeFirst(IntervalCoder& coder, Context& context);
  template <class IntervalCoder>
  bool CodeMasked(IntervalCoder& coder, Context& context);

  void Mask(uint8_t symbol) { masks_[symbol] = mask_; }
  bool IsMasked(uint8_t symbol) const { return masks_[symbol] == mask_; }
  void ClearMasks();

  void Count(Context& context, State* state);
  void Rescale(Context& context, State* state);
  bool Learn(Ref foundIn);
  State* CountInSuffix(Context& suffix, const State& found);
  bool AddState(Context& context, const State& added, uint32_t others, uint32_t otherCount);
  Ref MakeSuccessors(Ref foundIn, State* inSuffix, bool withFound);

  PpmMemory memory_;
  const int order_;

  Ref longest_;       // the context that is tried first
  int missingOrder_;  // how far its order is below the model's
  State* found_;
  uint16_t maskedCount_;
  bool lastWasLikely_;
  uint8_t escapeHint_;  // first escape frequency of a context that gets its second symbol

  uint8_t mask_;
  std::array<uint8_t, 256> masks_;
  std::array<std::array<uint16_t, 16>, 128> onlyProbabilities_;
  std::array<std::array<EscapeEstimate, 8>, 43> escapes_;
};

}  // namespace krv
