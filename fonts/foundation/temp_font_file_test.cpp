/*
 * Takes one file through its life: it is created beside a taken name, written and read back as a
 * stream, then destroyed in a forked child, which must leave it on disk, and at last in the
 * parent.
 */
#include "temp_font_file.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include "font_data.h"
#include "test_machine.h"

namespace kerjet {
namespace {

TEST(TempFontFile, TakesTheFirstFreeNameAndIsAStream) {
  const platform::TestMachine machine;
  // With no other such object alive the search starts at 0, finds that taken and goes on to 1.
  machine.Write("KJTmp0", "another's");
  auto file = CreateTempFontFile(InternString(machine.Root().c_str()));
  ASSERT_TRUE(file);
  using std::filesystem::perms;
  EXPECT_EQ(status(machine.Root() / "KJTmp1").permissions(),
            perms::owner_read | perms::owner_write);

  char text[] = "font";
  size_t count = 4;
  file->proc(file.get(), KJStreamWrite, text, &count);
  const Ref<FontData> data = FontData::FromStream(*file);
  EXPECT_EQ(std::string(data->Bytes().begin(), data->Bytes().end()), "font");

  if (const pid_t worker = fork(); worker != 0) {
    EXPECT_EQ(waitpid(worker, nullptr, 0), worker);
  } else {
    file.reset();
    // Ends the child here, without running the rest of the test or the exit handlers a second
    // time.
    _exit(0);
  }
  EXPECT_TRUE(machine.Has("KJTmp1")) << "a worker took the file with it";

  file.reset();
  EXPECT_FALSE(machine.Has("KJTmp1"));
  EXPECT_EQ(machine.Read("KJTmp0"), "another's");
}

}  // namespace
}  // namespace kerjet
