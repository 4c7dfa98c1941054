/*
 * Checks the registry through the procs that a host sees: exact look-up by three names, refusal of
 * names that are taken, and the count that rises with each unregistering.
 */
#include "test_binder.h"

namespace binder {
namespace {

using Texts = std::vector<std::string>;

void A() {}
void B() {}

using RegistryTest = BinderTest;

TEST_F(RegistryTest, FindsExactlyWhatIsRegistered) {
  EXPECT_TRUE(base.ZEVRegisterProcAddress("I", "Get", "GetProc", A));
  EXPECT_TRUE(base.ZEVRegisterProcAddress("I", "Get", "GetProcV2", B));
  EXPECT_EQ(find("I", "Get", "GetProc"), A);
  EXPECT_EQ(find("I", "Get", "GetProcV2"), B);
  // Each row misses a registered triple in one way: another proc name, other case, a trailing
  // space, swapped names, another interface.
  for (auto [name, method, proc] : {std::tuple{"I", "Get", "GetProcV3"},
                                    {"i", "Get", "GetProc"},
                                    {"I", "Get ", "GetProc"},
                                    {"I", "GetProc", "Get"},
                                    {"J", "Get", "GetProc"}})
    EXPECT_EQ(find(name, method, proc), nullptr);

  EXPECT_FALSE(base.ZEVRegisterProcAddress("I", "Get", "GetProc", B));
  EXPECT_EQ(Reports(), Texts{"Unknown Hovan Error"});
  EXPECT_EQ(find("I", "Get", "GetProc"), A);
}

TEST_F(RegistryTest, UnregisteringCountsAlways) {
  EXPECT_EQ(base.ZEVGetUnregisterCount(), 1);
  // An unknown interface raises the count too, from 1 to 2. Registering leaves it alone, so the
  // next unregistering makes it 3.
  base.ZEVUnregisterInterface("Unknown");
  EXPECT_EQ(base.ZEVGetUnregisterCount(), 2);
  EXPECT_TRUE(base.ZEVRegisterProcAddress("I", "Get", "GetProc", A));
  EXPECT_TRUE(base.ZEVRegisterProcAddress("I", "Set", "SetProc", A));
  base.ZEVUnregisterInterface("I");
  EXPECT_EQ(base.ZEVGetUnregisterCount(), 3);
  EXPECT_EQ(find("I", "Get", "GetProc"), nullptr);
  EXPECT_EQ(find("I", "Set", "SetProc"), nullptr);
  // The names are free again, and the look-up must give the new address.
  EXPECT_TRUE(base.ZEVRegisterProcAddress("I", "Get", "GetProc", B));
  EXPECT_EQ(find("I", "Get", "GetProc"), B);
}

}  // namespace
}  // namespace binder
