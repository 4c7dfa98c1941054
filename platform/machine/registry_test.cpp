/*
 * Checks the registry through its file: one object changes values and flushes, then a fresh
 * Registry reads what was stored. Each test first makes a TestMachine for the file to live in.
 * Flush returns an error code, so EXPECT_FALSE on it means success. The last test feeds
 * SystemVersion from an object's snapshot alone, without a Flush.
 */
#include "registry.h"

#include <gmock/gmock.h>

#include <thread>

#include "system_version.h"
#include "test_machine.h"

namespace platform {
namespace {

using namespace std::string_literals;
using testing::ElementsAre;
using Type = RegistryValue::Type;
const std::string kKey = "HKEY_LOCAL_MACHINE\\Software\\Maker";

TEST(Registry, ReadsEveryFormOfValueAndWritesItBack) {
  TestMachine machine;
  machine.Write("registry.reg",
                "REGEDIT4\r\n; note\r\n[HKEY_LOCAL_MACHINE\\Software\\Maker]\r\n"
                "@=\"C:\\\\a \\\"b\\\"\"\r\n\"n\"=dword:0000011e\r\n\"b\"=hex:00,\\\r\n  ff\r\n"
                "\"list\"=hex(7):61,00,62,00,00\r\n");
  Registry registry;
  // Case and a trailing backslash don't matter in a key, nor case in a name.
  EXPECT_EQ(registry.GetNumber("hkey_local_machine\\SOFTWARE\\maker\\", "N"), 0x11Eu);
  EXPECT_EQ(registry.GetText(kKey, "n"), std::nullopt);
  // The file names only the key "Maker"; its parents come into being with it.
  EXPECT_TRUE(registry.HasKey("HKEY_LOCAL_MACHINE\\Software"));
  // The line feed can't stand in a quoted text, so this value goes through the form with a list of
  // bytes.
  ASSERT_TRUE(registry.SetText(kKey, "lines", "one\n[two]"));
  ASSERT_FALSE(registry.Flush());
  EXPECT_THAT(Registry().Values(kKey),
              ElementsAre(RegistryValue{"", Type::Text, "C:\\a \"b\""},
                          RegistryValue{"n", Type::Number, "\x1e\1\0\0"s},
                          RegistryValue{"b", Type::Binary, "\0\xff"s},
                          RegistryValue{"list", Type::TextList, "a\0b\0\0"s},
                          RegistryValue{"lines", Type::Text, "one\n[two]"}));
}

TEST(Registry, ReadingCreatesNothing) {
  TestMachine machine;
  Registry registry;
  EXPECT_FALSE(registry.ReadError());
  EXPECT_FALSE(registry.SetText(kKey, "a\nb", ""));
  EXPECT_FALSE(registry.CreateKey("Software\\NoHive"));
  // The refused changes left nothing pending, so Flush returns before it would create the folder.
  EXPECT_FALSE(registry.Flush());
  EXPECT_FALSE(machine.Has(""));
}

TEST(Registry, DeletingAKeyTakesItsTreeAndSparesItsNeighbours) {
  TestMachine machine;
  Registry registry;
  // The neighbours sort closely around the deleted tree: a blank comes before the backslash, "_"
  // and "b" after it. A range that is too wide at either end would take one of them along.
  for (const char* name : {"\\A\\Deep\\Deeper", "\\A B", "\\A_", "\\Ab"})
    registry.CreateKey(kKey + name);
  EXPECT_THAT(registry.Subkeys(kKey), ElementsAre("A", "A B", "A_", "Ab"));
  EXPECT_TRUE(registry.DeleteKey(kKey + "\\a"));
  ASSERT_FALSE(registry.Flush());
  EXPECT_THAT(Registry().Subkeys(kKey), ElementsAre("A B", "A_", "Ab"));
}

TEST(Registry, WritersKeepEachOthersValues) {
  TestMachine machine;
  {
    // The threads are joined at the end of this block, so the checks below see every flush.
    std::vector<std::jthread> writers;
    for (uint32_t writer = 0; writer < 4; ++writer)
      writers.emplace_back([writer] {
        Registry registry;
        for (uint32_t i = 0; i < 5; ++i) {
          registry.SetNumber(kKey, std::to_string(writer * 5 + i), i);
          // The addition is repeated on the file's text at each Flush. If the snapshot's text were
          // stored instead, writers would overwrite each other's "x", and fewer than 4 * 5 = 20
          // would remain.
          registry.EditText(kKey + "\\List", "all", [](std::string list) { return list + 'x'; });
          EXPECT_FALSE(registry.Flush());
        }
      });
  }
  EXPECT_EQ(Registry().GetText(kKey + "\\List", "all"), std::string(20, 'x'));
  EXPECT_EQ(Registry().Values(kKey).size(), 20u);
}

TEST(Registry, ADamagedFileIsNeverOverwritten) {
  TestMachine machine;
  // In turn: no first line, a value ahead of any key, a quote that isn't closed, and a number too
  // large for a byte.
  for (const auto& [text, badLine] :
       {std::pair("[HKEY_USERS]\n", 1u), std::pair("REGEDIT4\n\"a\"=\"no key\"\n", 2u),
        std::pair("REGEDIT4\n[HKEY_USERS]\n\"a\"=\"open\n", 3u),
        std::pair("REGEDIT4\n\n[HKEY_USERS]\n\"a\"=hex:100\n", 4u)}) {
    machine.Write("registry.reg", text);
    Registry registry;
    EXPECT_EQ(registry.ReadError(), std::errc::bad_message) << text;
    EXPECT_EQ(registry.BadLine(), badLine);
    // The snapshot accepts the change, but Flush reads the file again and stops at the same error.
    registry.SetText(kKey, "a", "b");
    EXPECT_EQ(registry.Flush(), std::errc::bad_message);
    EXPECT_EQ(machine.Read("registry.reg"), text);
  }
}

TEST(SystemVersion, FollowsTheRegistry) {
  TestMachine machine;
  Registry registry;
  EXPECT_EQ(SystemVersion::Read(registry), (SystemVersion{5, 0, true}));
  registry.SetText(kWindowsVersionKey, "VersionNumber", "4.10.2222");
  EXPECT_EQ(SystemVersion::Read(registry), (SystemVersion{4, 10, false}));
  // The NT value wins although the other one is still there.
  registry.SetText(kNtVersionKey, "CurrentVersion", "4.0");
  EXPECT_EQ(SystemVersion::Read(registry), (SystemVersion{4, 0, true}));
}

}  // namespace
}  // namespace platform
