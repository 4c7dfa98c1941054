// A self-registering library for the tests. It appends each call to the file "probe" of the
// machine's root. $PROBE_FAULT makes the next registration fail ("error"), crash ("crash"), kill the
// setup ("kill") or hang ("hang"), once.

#include <unistd.h>

#include <csignal>
#include <cstdint>
#include <cstdlib>
#include <fstream>
#include <string>

namespace {

std::string InRoot(const char* name) { return std::string(std::getenv("MACHINE_ROOT")) + name; }

int32_t Note(const char* call) {
  std::ofstream(InRoot("/probe"), std::ios::app) << call;
  return 0;
}

}  // namespace

extern "C" [[gnu::visibility("default")]] int32_t DllRegisterServer() {
  const char* fault = std::getenv("PROBE_FAULT");
  if (!fault || access(InRoot("/failed").c_str(), F_OK) == 0) return Note("+");
  std::ofstream(InRoot("/failed")).flush();
  if (fault == std::string("crash")) std::raise(SIGKILL);
  if (fault == std::string("hang")) {
    std::ofstream(InRoot("/hanging")) << getpid() << std::endl;
    for (;;) pause();
  }
  if (fault == std::string("kill")) {
    kill(getppid(), SIGKILL);
    usleep(500'000);  // still here during the next run
  }
  return static_cast<int32_t>(0x80004005);
}

extern "C" [[gnu::visibility("default")]] int32_t DllUnregisterServer() { return Note("-"); }
