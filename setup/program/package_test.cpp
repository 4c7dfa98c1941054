// Unusual packages, and unusual folders for them.

#include "test_package.h"

namespace dorwin {
namespace {

using Packages = PackageTest;

TEST_F(Packages, WithLanguageModulesAloneAreRefused) {
  listed.clear();
  Add("NQWIN32.LDE", Module("NqWin32.lDe", 10).Write());
  EXPECT_EQ(Install(), -4);
}

TEST_F(Packages, BringTheKeyFilesThatTheyNameWhereverTheseLie) {
  machine.Write(
      package / "DUVOKEY.INI",
      "[VaRur:one]\nServerFile=keys\\one.key\n[Server HLM files]\nFile1=D:\\x\\first.hlm\n"
      "File3=third.hlm\n");
  for (const char* name : {"keys/one.key", "first.hlm", "third.hlm"})
    machine.Write(package / name, name);
  EXPECT_EQ(Install(), 0) << Log();
  EXPECT_EQ(Names(kInstalled / "Server"), "FIRST.HLM ONE.KEY THIRD.HLM ");
  EXPECT_THAT(Log(), Not(HasSubstr("Key file missing")));
  const std::string server = kProductKey + "\\Server\\03.00\\";
  EXPECT_THAT(Text(server + "HlmFiles", "File2"), HasSubstr("DUVOKEY\\Server\\third.hlm"));
}

TEST_F(Packages, LeaveOutSettingsThatAreNoNumbers) {
  machine.Write(package / "DUVOKEY.INI",
                "[Server]\nPort=6.000\nOther=1 000\nHex=0x10\nPlain= 7 \n");
  EXPECT_EQ(Install(), -10);
  const std::string server = kProductKey + "\\Server\\03.00\\Setting";
  const platform::Registry registry;
  EXPECT_FALSE(registry.Find(server, "Port") || registry.Find(server, "Other"));
  EXPECT_EQ(registry.GetNumber(server, "Hex"), 16u);
  EXPECT_EQ(registry.GetNumber(server, "Plain"), 7u);
  EXPECT_THAT(Log(), HasSubstr("Server\\Port"));
}

// The folders have 50 characters, many of two bytes, and all that a host allows.
TEST_F(Packages, LieInFoldersOfAnyName) {
  std::string name = "a:b*c?\"d\" ";
  while (name.size() < 64) name += "ż";
  listed["NqWin32.dll"] = "1,żółć/" + std::string(40, 'x') + ".dll";
  const fs::path folder = machine.Folder() / name;
  machine.Write(folder / "żółć" / (std::string(40, 'x') + ".dll"), Versioned(10));
  Configure("SourcePath=" + folder.string());
  fs::copy_file(package / "SETUP.INI", folder / "SETUP.INI");
  const fs::path current = fs::current_path();
  fs::create_directories(machine.Root() / "C");
  fs::current_path(machine.Root() / "C");
  EXPECT_EQ(Run({folder / "SETUP.INI"}), 0) << output << Log();
  fs::current_path(current);
  EXPECT_TRUE(machine.Has(kRuntime));
}

TEST_F(Packages, AreNotInstalledByAQuestion) {
  fs::remove_all(machine.Root());
  EXPECT_EQ(Run({"/?"}), 0);
  EXPECT_THAT(output, HasSubstr("The following options can be used"));
  EXPECT_FALSE(fs::exists(machine.Root()));
}

}  // namespace
}  // namespace dorwin
