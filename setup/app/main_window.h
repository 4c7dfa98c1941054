// The wizard's window, which holds one page at a time. Pages never call each other: a page names
// the next one, and the window switches once the page's handler has returned.
#pragma once

#include <memory>
#include <optional>

#include "desktop.h"
#include "setup_app.h"

namespace dorwin {

class CWndMain;

class CDlgPage {
 public:
  CDlgPage(DialogId id, CWndMain& window);
  virtual ~CDlgPage() = default;

  // Any button but Cancel. A CBsrException is reported and ends the wizard.
  virtual void OnButton(int button) = 0;

  Dialog dialog;
  bool cancelPressed = false;  // only then does Escape cancel too

 protected:
  CWndMain& window_;
  CSetupApp& app_;
  SetupOptions& options_;
  Installation& installation_;
};

// pages.cpp
std::unique_ptr<CDlgPage> CreatePage(DialogId id, CWndMain& window);

class CWndMain {
 public:
  explicit CWndMain(CSetupApp& setup) : app(setup) {}

  // Returns when the wizard has ended.
  void Run();

  void SwitchToPage(DialogId id) { next_ = id; }
  void Exit() { exiting_ = true; }

  CSetupApp& app;

 private:
  void Dispatch(OpenWindow::Command command, CDlgPage& page);

  std::optional<DialogId> next_;
  bool exiting_ = false;
};

}  // namespace dorwin
