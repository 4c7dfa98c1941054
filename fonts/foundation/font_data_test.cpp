/*
 * Checks that a mapped font survives the truncation of its file, and that the host's SIGBUS
 * handler still works during and after a mapping.
 */
#include "font_data.h"

#include <gtest/gtest.h>
#include <signal.h>

#include <filesystem>
#include <string>

#include "test_machine.h"

namespace kerjet {
namespace {

class LargeFontFile : public testing::Test {
 protected:
  // 3 MiB is above the copying limit of FromFile, so the file is mapped.
  LargeFontFile() { machine.Write("large", std::string(3 << 20, 'x')); }

  const platform::TestMachine machine;
  const std::filesystem::path path = machine.Root() / "large";
};

TEST_F(LargeFontFile, ReadsAsZerosWhereItWasCutOff) {
  const Ref<FontData> data = FontData::FromFile(path.c_str());
  ASSERT_TRUE(data);
  resize_file(path, 100);
  EXPECT_EQ(data->Bytes().back(), 0);
  // The read of the last byte replaced just the final page, so this one faults anew.
  EXPECT_EQ(data->Bytes()[1 << 20], 0);
  EXPECT_EQ(data->Bytes().front(), 'x');
}

TEST_F(LargeFontFile, LeavesOtherBusErrorsToTheHost) {
  static volatile sig_atomic_t signals;
  signals = 0;
  const sighandler_t count = [](int) { signals = signals + 1; };
  const sighandler_t before = signal(SIGBUS, count);
  {
    const Ref<FontData> data = FontData::FromFile(path.c_str());
    // A raised signal carries no faulting address, so it is passed to the host's handler.
    raise(SIGBUS);
    EXPECT_EQ(signals, 1);
  }
  EXPECT_EQ(signal(SIGBUS, before), count);
}

}  // namespace
}  // namespace kerjet
