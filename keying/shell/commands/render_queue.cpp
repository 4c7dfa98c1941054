#include "render_queue.h"

#include <algorithm>
#include <utility>

namespace kvx {

void RenderQueue::Render() {
  Run("render", [this] { renderer_.process(); });
}

void RenderQueue::Run(const std::string& name, std::function<void()> work) {
  const auto keepsTurn = [](const Waiting& waiting) { return waiting.hold != nullptr; };
  const auto later = std::find_if(waiting_.rbegin(), waiting_.rend(), keepsTurn).base();
  const auto replaced = std::find_if(later, waiting_.end(),
                                     [&](const Waiting& waiting) { return waiting.name == name; });
  if (renderer_.IsBusy() && replaced != waiting_.end()) waiting_.erase(replaced);
  Add({name, std::move(work), nullptr});
}

void RenderQueue::Interrupt(std::function<void()> work) {
  if (renderer_.IsBusy()) renderer_.GetControls().SetAbort(1);
  Add({"", std::move(work), window_.HoldInput()});
}

void RenderQueue::Add(Waiting waiting) {
  // Work that is under way may ask for more, which belongs to it and goes before the work that
  // waits.
  waiting_.insert(renderer_.IsBusy() ? waiting_.end() : waiting_.begin(), std::move(waiting));
  // Without the window, the rest isn't needed.
  while (!waiting_.empty() && !renderer_.IsBusy() && renderer_.GetInterp()) {
    const std::function<void()> next = std::move(waiting_.front().work);
    waiting_.erase(waiting_.begin());
    next();
  }
}

}  // namespace kvx
