// A library that carries the glue, as the graphics manager and the font engine do, for tests that
// load it twice. It publishes an interface of its own name, and keeps a string atom for as long as
// it lives.

#include <string>

#include "zev_client.h"
#include "zev_holders.h"

namespace {

constinit zev::Lasting<zev::ZEVStringAtomRef> atom;
constinit std::string_view ownName;

class Publication : public zev::LazyTerminate {
 public:
  bool Initialize() override {
    atom.Emplace(ownName.data());
    const zev::ProcRow row = {"Get", "GetProc", reinterpret_cast<ZEVProc>(Get)};
    return zev::RegisterProcs({&row, 1}, ownName.data());
  }
  void Terminate() override { zev::ZEVClientUnregisterInterface(ownName.data()); }

 private:
  static const char* Get() { return atom.get()->Text(); }
};
constinit Publication publication;

constexpr zev::LazyTerminate* kObjects[] = {&atom, &publication};

}  // namespace

extern "C" {

ZEV_EXPORT int32_t ProbeInitialize(ZEVGetProcAddress* find, const char* name) {
  ownName = name;
  return zev::ZEVClientInitialize(find, kObjects);
}
ZEV_EXPORT void ProbeTerminate() { zev::ZEVClientTerminate(); }
}
