// A render handles the window's events between its passes, so any command may arrive in the middle
// of one. What can't be done then (another render, or anything that replaces images) waits here
// until the render is over.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "renderer.h"
#include "tk_window.h"

namespace kvx {

class RenderQueue {
 public:
  // Renderer and window must outlive the queue.
  RenderQueue(kvxRenderer& renderer, TkWindow& window) : renderer_(renderer), window_(window) {}

  // Brings the buffers up to date: now, or after the running render.
  void Render();

  // Does `work`, which may render: now, or after the running render. Of several that wait under one
  // name only the last is done.
  void Run(const std::string& name, std::function<void()> work);

  // Like Run, for work that changes settings. Each call counts, and is done in its turn: earlier
  // work is done first, and the user's input waits until this work begins. A running render is
  // stopped, since its picture would be out of date.
  void Interrupt(std::function<void()> work);

 private:
  struct Waiting {
    std::string name;
    std::function<void()> work;
    std::shared_ptr<void> hold;  // of the user's input; none for work that later work may replace
  };
  void Add(Waiting waiting);

  kvxRenderer& renderer_;
  TkWindow& window_;
  std::vector<Waiting> waiting_;
};

}  // namespace kvx
