#include "settings.h"

#include "test_errors.h"

namespace dorwin {
namespace {

using Settings = MachineTest;
using enum CBsrSettings::Access;
using testing::ElementsAre;

TEST_F(Settings, TheUsersKeyFallsBackOnTheMachines) {
  const std::string key = "\\Software\\DUVO-SYSTEMS\\DUVO-KEY\\Network\\03.00\\User";
  const std::string user = "HKEY_CURRENT_USER" + key, everyone = "HKEY_LOCAL_MACHINE" + key;
  MachineRegistry().SetNumber(everyone, "a", 1);
  CBsrSettings settings;
  settings.SelectLocation(CBsrSettings::Location::NetworkUser, ReadWrite);
  settings.WriteNumber("b", 2);  // only the machine's key exists
  settings.SelectSubkey("Application");
  settings.WriteNumber("c", 3);  // neither exists
  settings.Flush();
  EXPECT_EQ(platform::Registry().GetNumber(everyone, "b"), 2u);
  EXPECT_EQ(platform::Registry().GetNumber(user + "\\Application", "c"), 3u);

  settings.SelectLocation(CBsrSettings::Location::NetworkUser, Read);
  EXPECT_EQ(settings.ReadNumber("a"), 1u);
  EXPECT_EQ(CodeOf([&] { settings.WriteNumber("a", 2); }), 1140);
}

TEST_F(Settings, AProfileFileTellsWhatIsMissingOrBad) {
  CBsrSettings settings;
  settings.UseProfile("a.ini");
  EXPECT_EQ(CodeOf([&] { settings.ReadString("x"); }), 1001);
  machine.Write("C/WINDOWS/a.ini", "[A]\nfive=5\nlist=1, 2,x\n[A\\B]\n[A\\b\\C]\n[A\\D]\n");
  settings.Reset();
  EXPECT_EQ(CodeOf([&] { settings.ReadString("x"); }), 1144);
  settings.Select("A");
  uint32_t numbers[3];
  EXPECT_EQ(CodeOf([&] { settings.ReadString("x"); }), 1141);
  EXPECT_EQ(CodeOf([&] { settings.ReadNumbers("list", numbers, true); }), 1142);
  EXPECT_EQ(CodeOf([&] { settings.ReadNumber("five", 1); }), 1143);
  EXPECT_THAT(settings.EnumSubkeys(), ElementsAre("B", "D"));

  settings.tolerateMissing = true;
  settings.defaultNumber = 9;
  EXPECT_EQ(settings.ReadNumbers("list", numbers, true), 2u);
  EXPECT_THAT(numbers, ElementsAre(1, 2, 9));
}

}  // namespace
}  // namespace dorwin
