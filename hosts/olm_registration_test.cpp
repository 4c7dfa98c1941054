// The interfaces that the graphics manager registers with the binder, in their order.

#include <cstring>

#include "test_graphics_manager.h"

namespace {

using Registered = std::vector<std::pair<std::string, int>>;  // interfaces and how many procs
// An entry stands for a run of calls with one interface name, so an interface whose procs came in
// two separate runs would get two entries and the sizes would differ.
Registered registered;
// The lookup that does the real work. It is a global because the lambda and CountAndRegister are
// passed as plain function pointers and can't capture it, and it must be set before OLMInitialize
// runs.
ZEVGetProcAddress* binder;

// Takes the place of ZEVRegisterProcAddress: it counts the call, then passes it on unchanged and
// returns the answer, so that registration still happens.
int32_t CountAndRegister(const char* interfaceName, const char* method, const char* proc,
                         ZEVProc address) {
  if (registered.empty() || registered.back().first != interfaceName)
    registered.emplace_back(interfaceName, 0);
  ++registered.back().second;
  _t_ZEV procs;
  FetchZEV(binder, &procs);
  return procs.ZEVRegisterProcAddress(interfaceName, method, proc, address);
}

TEST_F(GraphicsManager, RegistersAllItsInterfacesInOrder) {
  binder = find;
  ASSERT_TRUE(OLMInitialize([](const char* interfaceName, const char* method, const char* proc) {
    return std::strcmp(proc, "ZEVRegisterProcAddress") == 0
               ? reinterpret_cast<ZEVProc>(CountAndRegister)
               : binder(interfaceName, method, proc);
  }));
  const Registered expected = {
      {"ColorProfile", 17},   {"NewColorProfile", 9}, {"ColorSpace", 25},
      {"NewColorSpace", 12},  {"ColorSpaceList", 3},  {"NewColorSpaceList", 1},
      {"DisplayListPort", 5}, {"NewDataSource", 5},   {"DataSource", 7},
      {"Function", 11},       {"FunctionList", 3},    {"NewFunction", 4},
      {"NewFunctionList", 1}, {"Halftone", 6},        {"HalftoneList", 4},
      {"NewHalftone", 5},     {"NewHalftoneList", 1}, {"MultiPlexPort", 4},
      {"Paint", 28},          {"NewPaint", 17},       {"Port", 76},
      {"RasterDevice", 13},   {"GStatePort", 11},     {"RasterPort", 58},
      {"NewRasterPort", 4},   {"ResourcePort", 11},   {"Image", 18},
      {"NewImage", 2},        {"ImageList", 3},       {"NewImageList", 1},
      {"VirtualImage", 7},    {"NewVirtualImage", 3}, {"EPSClient", 4},
      {"NewEPSClient", 1},    {"NewEPSImage", 4},     {"Utils", 33}};
  // A difference must end the test here, because the loop indexes both lists by the same i.
  ASSERT_EQ(registered.size(), expected.size());
  // The table leaves out what the names share: {"Port", 76} stands for OLMPortInterface with 76
  // procs.
  for (size_t i = 0; i < expected.size(); ++i)
    EXPECT_EQ(registered[i],
              std::pair("OLM" + expected[i].first + "Interface", expected[i].second));
}

}  // namespace
