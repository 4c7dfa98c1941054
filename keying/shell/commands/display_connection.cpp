// When the connection to the X server is lost, Tk goes on for a while: it destroys its widgets, and
// even makes windows for that. Three things in Xlib would stop it, and are put right here.
#include "display_connection.h"

#include <X11/Xlibint.h>
#include <tcl.h>

#include <cctype>
#include <cstdlib>

namespace kvx {
namespace {

constinit Display* tksDisplay = nullptr;  // its connection stands, as far as is known
constinit int lostConnections = 0;
constinit DisplayConnection* innermost = nullptr;
constinit XIOErrorHandler hostsHandler = nullptr;  // while there is any

// Tk registers windows by their ids, also those that it makes in order to destroy them. Xlib would
// give them all the same one when the server is gone. Real ids are below these.
XID NewIdWithoutServer(Display*) {
  static XID last = 0xE000'0000;
  return ++last;
}

// Called after each request: drops it, as no server reads it any more. Otherwise, Xlib would wait
// for room for the next one.
int DropRequests(Display* display) {
  display->bufptr = display->buffer;
  return 0;
}

}  // namespace

PipeSignalBlock::PipeSignalBlock() {
  sigemptyset(&pipe_);
  sigaddset(&pipe_, SIGPIPE);
  pthread_sigmask(SIG_BLOCK, &pipe_, &before_);
}

PipeSignalBlock::~PipeSignalBlock() {
  if (sigismember(&before_, SIGPIPE)) return;
  constexpr timespec kNoWait{};
  while (sigtimedwait(&pipe_, nullptr, &kNoWait) == SIGPIPE) {
  }
  pthread_sigmask(SIG_UNBLOCK, &pipe_, nullptr);
}

DisplayConnection::DisplayConnection(OnLoss* onLoss, void* client)
    : onLoss_(onLoss), client_(client), outer_(innermost) {
  if (!outer_) hostsHandler = XSetIOErrorHandler(OnError);
  if (tksDisplay) XSync(tksDisplay, False);  // it may have been cut since the last window
  innermost = this;
}

DisplayConnection::~DisplayConnection() {
  innermost = outer_;
  if (outer_) return;
  const XIOErrorHandler last = XSetIOErrorHandler(hostsHandler);
  if (last != OnError) XSetIOErrorHandler(last);  // the host has set another one meanwhile
}

// ":0" and ":00" are the same display. Tk sets the variable to the name that it is given.
std::string DisplayConnection::NameForTk() {
  const char* const display = std::getenv("DISPLAY");
  std::string name = display ? display : "";
  const size_t number = name.rfind(':') + 1;
  if (lostConnections == 0 || number == 0) return "";
  while (name[number] == '0' && std::isdigit(name[number + 1])) name.erase(number, 1);
  return name.insert(number, lostConnections, '0');
}

void DisplayConnection::Watch(Display* display) {
  tksDisplay = display;
  XSetIOErrorExitHandler(display, OnExit, nullptr);
}

// Xlib calls OnError first when a connection is lost, for the host's own connections, too.
int DisplayConnection::OnError(Display* display) {
  return display == tksDisplay ? 0 : hostsHandler(display);
}

// Xlib calls OnExit after OnError. When it returns, so do the calls that are under way and all
// later ones, without effect.
void DisplayConnection::OnExit(Display* display, void*) {
  if (display != tksDisplay) return;
  tksDisplay = nullptr;
  ++lostConnections;
  display->resource_alloc = NewIdWithoutServer;
  XSetAfterFunction(display, DropRequests);
  Tcl_DeleteFileHandler(ConnectionNumber(display));  // it would always seem to have events
  for (DisplayConnection* each = innermost; each; each = each->outer_) {
    each->isLost_ = true;
    each->onLoss_(each->client_);
  }
}

}  // namespace kvx
