// The connection to the X server. Xlib ends the process when it is cut, as by xkill or the end of
// the session; a host must survive that.
//
// Tk keeps its connection when a window has closed, and takes it for the next. A lost one is never
// used again: it stays in Tk's list, and the next window names the same display in another way.
#pragma once

#include <signal.h>

#include <string>

struct _XDisplay;

namespace kvx {

// Keeps SIGPIPE from the thread, which a write to a lost connection raises. The host may not ignore it.
class PipeSignalBlock {
 public:
  PipeSignalBlock();
  ~PipeSignalBlock();
  PipeSignalBlock(const PipeSignalBlock&) = delete;
  PipeSignalBlock& operator=(const PipeSignalBlock&) = delete;

 private:
  sigset_t pipe_, before_;
};

// Lives around all that a window does on the display. Those of nested windows share it.
class DisplayConnection {
 public:
  using OnLoss = void(void* client);

  // `onLoss` is called from within Xlib, whatever that is doing, and so must not use the display.
  DisplayConnection(OnLoss* onLoss, void* client);
  ~DisplayConnection();
  DisplayConnection(const DisplayConnection&) = delete;
  DisplayConnection& operator=(const DisplayConnection&) = delete;

  // What Tk is to call the display. Empty: what it does itself.
  static std::string NameForTk();
  // From here on its loss is survived.
  void Watch(_XDisplay* display);
  bool IsLost() const { return isLost_; }

 private:
  static int OnError(_XDisplay* display);
  static void OnExit(_XDisplay* display, void*);

  PipeSignalBlock pipeSignalBlock_;
  OnLoss* onLoss_;
  void* client_;
  bool isLost_ = false;
  DisplayConnection* const outer_;
};

}  // namespace kvx
