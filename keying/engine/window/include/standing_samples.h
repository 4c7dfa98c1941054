// The samples of a mouse tool that later set-ups still take into account. They follow the undo
// history: undoing a step takes its samples back, and undoing a reset brings back those before it.
#pragma once

#include <cstddef>
#include <utility>
#include <vector>

namespace kvx {

template <typename Sample>
class StandingSamples {
 public:
  // `state` is UndoHistory::LastChange of the control that counts the samples.
  std::vector<Sample> At(size_t state) const {
    std::vector<const Step*> steps;
    for (auto step = steps_.rbegin(); step != steps_.rend(); ++step) {
      if (step->to != state) continue;
      steps.push_back(&*step);
      state = step->from;
    }
    std::vector<Sample> samples;
    for (auto step = steps.rbegin(); step != steps.rend(); ++step)
      samples.insert(samples.end(), (*step)->added.begin(), (*step)->added.end());
    return samples;
  }

  // Adds the samples of a step between two states. A state that no step leads to, such as that
  // after a reset, has none.
  void AddStep(size_t from, size_t to, std::vector<Sample> added) {
    steps_.push_back({from, to, std::move(added)});
  }

 private:
  struct Step {
    size_t from, to;
    std::vector<Sample> added;
  };

  std::vector<Step> steps_;
};

}  // namespace kvx
