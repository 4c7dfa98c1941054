#include "render_queue.h"

namespace kvx {

void RenderQueue::Render() {
  Run("render", [this] { renderer_.process(); });
}

void RenderQueue::Run(const std::string& name, std::function<void()> work) {
  std::erase_if(waiting_, [&](const auto& waiting) { return waiting.first == name; });
  waiting_.emplace_back(name, std::move(work));
  // Without the window nobody wants the rest.
  while (!waiting_.empty() && !renderer_.IsBusy() && renderer_.GetInterp()) {
    const std::function<void()> next = std::move(waiting_.front().second);
    waiting_.erase(waiting_.begin());
    next();
  }
}

}  // namespace kvx
