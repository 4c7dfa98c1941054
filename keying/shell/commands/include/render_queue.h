// A render handles the window's events between its passes, so any command may arrive in the middle
// of one. What can't be done then (another render, or anything that replaces images) waits here
// until the render is over.
#pragma once

#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "renderer.h"

namespace kvx {

class RenderQueue {
 public:
  explicit RenderQueue(kvxRenderer& renderer) : renderer_(renderer) {}

  // Brings the buffers up to date: now, or after the running render.
  void Render();

  // Does `work`, which may render: now, or after the running render. Of several that wait under one
  // name only the last is done.
  void Run(const std::string& name, std::function<void()> work);

 private:
  kvxRenderer& renderer_;
  std::vector<std::pair<std::string, std::function<void()>>> waiting_;
};

}  // namespace kvx
