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

// Blocks SIGPIPE for the thread: a write to a lost connection raises it, and the host may not
// ignore it.
class PipeSignalBlock {
 public:
  PipeSignalBlock();
  ~PipeSignalBlock();
  PipeSignalBlock(const PipeSignalBlock&) = delete;
  PipeSignalBlock& operator=(const PipeSignalBlock&) = delete;

 private:
  sigset_t pipe_, before_;
};

// Has to live as long as a window uses the display. Nested windows share the connection.
class DisplayConnection {
 public:
  using OnLoss = void(void* client);

  // `onLoss` is called from within Xlib, whatever that is doing, and so must not use the display.
  DisplayConnection(OnLoss* onLoss, void* client);
  ~DisplayConnection();
  DisplayConnection(const DisplayConnection&) = delete;
  DisplayConnection& operator=(const DisplayConnection&) = delete;

  // The name by which Tk has to open the display. Empty: the one that Tk chooses.
  static std::string NameForTk();
  // From this call on, the process survives the loss of the connection.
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
