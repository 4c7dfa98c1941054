/*
 * Checks on real files who may open, lock, create or reserve a path at the same time. The fixture
 * names the file after the process, so that parallel runs don't meet, and removes it after each
 * test; Opens turns a refused opening into false. Rivals are mostly further SharedFile objects in
 * this process. Where another process matters the test makes a child, which ends by _exit or a
 * signal, so that the fixture's clean-up runs only in the parent.
 */
#include "shared_file.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <barrier>
#include <csignal>
#include <filesystem>
#include <system_error>
#include <thread>

#include "file_users.h"

namespace platform {
namespace {

using Access = SharedFile::Access;
using Others = SharedFile::Others;

class SharedFileTest : public testing::Test {
 protected:
  ~SharedFileTest() override { std::filesystem::remove(path); }

  // A system_error with any other code also gives false, but it fails the test, so a missing file
  // can't pass for a refusal.
  bool Opens(SharedFile& file, Access access, Others others) {
    try {
      file.Open(path, access, others);
      return true;
    } catch (const std::system_error& failure) {
      EXPECT_EQ(failure.code(), std::errc::text_file_busy);
      return false;
    }
  }

  const std::string path = testing::TempDir() + "shared_file_" + std::to_string(getpid()) + ".test";
};

// As in a program that was started by `program >&-`.
TEST_F(SharedFileTest, TakesNoNumberOfAStandardStream) {
  const pid_t program = fork();
  if (program == 0) {
    close(STDIN_FILENO);
    close(STDOUT_FILENO);
    SharedFile file;
    file.Create(path);
    // With 0 and 1 closed, a plain open would get the lowest free number, and text meant for the
    // output would land in the file. Both writes must fail and the size stay 0 for the child to
    // exit with 0.
    const bool isPrinted =
        write(STDOUT_FILENO, "text", 4) >= 0 || write(STDIN_FILENO, "text", 4) >= 0;
    _exit(isPrinted || file.GetSize() != 0);
  }
  int status = -1;
  waitpid(program, &status, 0);
  EXPECT_EQ(status, 0);
}

TEST_F(SharedFileTest, OpensOnlyWhereTheOthersAllow) {
  SharedFile().Create(path);
  // What each one does must be among what the other allows. In case 4 the first allows only
  // reading, so a second that would write is refused; in case 5 the second is refused because it
  // doesn't allow the writing of the first, which is already in.
  const struct {
    Access firstDoes;
    Others firstAllows;
    Access secondDoes;
    Others secondAllows;
    bool together;
  } cases[] = {
      {Access::ReadWrite, Others::ReadWrite, Access::ReadWrite, Others::ReadWrite, true},
      {Access::ReadWrite, Others::Nothing, Access::Read, Others::ReadWrite, false},
      {Access::Read, Others::ReadWrite, Access::ReadWrite, Others::Nothing, false},
      {Access::Read, Others::Read, Access::Read, Others::Read, true},
      {Access::Read, Others::Read, Access::ReadWrite, Others::ReadWrite, false},
      {Access::ReadWrite, Others::ReadWrite, Access::Read, Others::Read, false},
      {Access::Read, Others::ReadWrite, Access::ReadWrite, Others::Write, false},
  };
  for (size_t i = 0; i < std::size(cases); ++i) {
    const auto& c = cases[i];
    SharedFile first, second;
    EXPECT_TRUE(Opens(first, c.firstDoes, c.firstAllows));
    EXPECT_EQ(Opens(second, c.secondDoes, c.secondAllows), c.together) << "case " << i;
    first.Close();
    // A second that was refused must get in now, which shows that only the first stood in its way.
    EXPECT_TRUE(second.IsOpen() || Opens(second, c.secondDoes, c.secondAllows)) << "case " << i;
  }
}

TEST_F(SharedFileTest, LetsOneOfTwoInWhoComeTogether) {
  SharedFile().Create(path);
  EXPECT_FALSE(SharedFile::IsInUse(path));
  for (int round = 0; round < 100; ++round) {
    // The first barrier lets both try at nearly the same moment. The other keeps the winner's file
    // open until the loser has tried, or both could succeed in turn.
    std::barrier start(2), end(2);
    std::atomic<int> opened = 0;
    const auto open = [&] {
      SharedFile file;
      start.arrive_and_wait();
      opened += Opens(file, Access::ReadWrite, Others::Nothing);
      end.arrive_and_wait();
    };
    std::jthread other(open);
    open();
    other.join();
    ASSERT_EQ(opened, 1) << "round " << round;
  }
  SharedFile file;
  file.Open(path, Access::Read, Others::ReadWrite);
  EXPECT_TRUE(SharedFile::IsInUse(path));
}

TEST_F(SharedFileTest, ReplacesAProtectedFileButNoneInUse) {
  const std::array content{std::byte{1}, std::byte{2}};
  SharedFile file, other;
  file.Create(path);
  file.Write(content, 0);
  file.Close();
  chmod(path.c_str(), 0444);
  file.Create(path);
  EXPECT_EQ(file.GetSize(), 0);
  file.Write(content, 0);
  file.Close();

  // This reader allows everything, yet Create must throw, and must do so before it empties the
  // file.
  ASSERT_TRUE(Opens(other, Access::Read, Others::ReadWrite));
  EXPECT_THROW(file.Create(path), std::system_error);
  EXPECT_EQ(other.GetSize(), 2);
}

TEST_F(SharedFileTest, LocksBytesAgainstEveryoneItselfIncluded) {
  SharedFile first, second, reader;
  SharedFile().Create(path);
  ASSERT_TRUE(Opens(first, Access::ReadWrite, Others::ReadWrite));
  ASSERT_TRUE(Opens(second, Access::ReadWrite, Others::ReadWrite));
  ASSERT_TRUE(Opens(reader, Access::Read, Others::ReadWrite));

  EXPECT_TRUE(first.TryLock(10, 5));
  // The lock covers bytes 10 to 14. The two attempts touch its last byte and, with 5 to 10, its
  // first; 15 to 19 and 5 to 9 lie right beside it.
  for (SharedFile* file : {&first, &second, &reader}) {
    EXPECT_FALSE(file->TryLock(14, 1));
    EXPECT_FALSE(file->TryLock(5, 6));
    EXPECT_EQ(file->IsLockedElsewhere(0, 100), file != &first);
    EXPECT_FALSE(file->IsLockedElsewhere(15, 5));
    EXPECT_FALSE(file->IsLockedElsewhere(5, 5));
  }
  EXPECT_FALSE(second.Unlock(10, 5));
  EXPECT_FALSE(first.Unlock(10, 1));
  EXPECT_TRUE(first.Unlock(10, 5));
  EXPECT_TRUE(reader.TryLock(12, 1));
  EXPECT_FALSE(second.TryLock(12, 1));
  // The reader's lock on byte 12 keeps out TryLock but not TryLockShared.
  EXPECT_TRUE(second.TryLockShared(12, 1));
  EXPECT_TRUE(first.TryLockShared(12, 1));
  EXPECT_FALSE(first.TryLockShared(12, 1)) << "it has that already";
  // Closing must drop the reader's lock, or the last TryLock below would fail although both others
  // have unlocked.
  reader.Close();
  EXPECT_TRUE(first.Unlock(12, 1));
  EXPECT_FALSE(first.TryLock(12, 1));
  EXPECT_TRUE(second.Unlock(12, 1));
  EXPECT_TRUE(first.TryLock(12, 1));
}

TEST_F(SharedFileTest, NamesThoseWhoHaveItOpen) {
  SharedFile file;
  file.Create(path);
  EXPECT_EQ(DescribeUsers(path), "in use by this program");
  file.Close();
  const pid_t other = fork();
  if (other == 0) {
    SharedFile own;
    own.Open(path, SharedFile::Access::Read, SharedFile::Others::Read);
    pause();
    _exit(0);
  }
  while (!SharedFile::IsInUse(path)) usleep(1000);
  EXPECT_EQ(DescribeUsers(path),
            "in use by platform_tests (process " + std::to_string(other) + ")");
  kill(other, SIGKILL);
  waitpid(other, nullptr, 0);
  // The child has ended, so there is nobody to name and the general text is expected.
  EXPECT_EQ(DescribeUsers(path), "in use by another program");
}

TEST_F(SharedFileTest, IsReservedByOneUntilHeHasDoneWithIt) {
  SharedFile first, second, made;
  ASSERT_TRUE(first.Reserve(path));
  EXPECT_FALSE(second.Reserve(path));
  made.Create(path);
  made.Close();
  EXPECT_FALSE(second.Reserve(path)) << "between two steps";
  // The reservation outlasts the creating and closing of the file by another object, but doesn't
  // count as use.
  EXPECT_FALSE(SharedFile::IsInUse(path));
  first.Close();
  EXPECT_TRUE(second.Reserve(path));
}

TEST_F(SharedFileTest, ReadsWhatThereIs) {
  SharedFile file;
  file.Create(path);
  file.SetSize(10);
  file.Write(std::array{std::byte{7}}, 9);
  std::array<std::byte, 4> buffer;
  EXPECT_EQ(file.Read(buffer, 8), 2u);
  EXPECT_EQ(buffer[1], std::byte{7});
  EXPECT_EQ(file.Read(buffer, 10), 0u);
  file.SetSize(3);
  EXPECT_EQ(file.GetSize(), 3);
}

// A process that has begun to fork off, or to start a program, has copies of all handles.
TEST_F(SharedFileTest, IsFreeOnceClosedThoughAnotherProcessHasTheHandle) {
  SharedFile file;
  file.Create(path);
  ASSERT_TRUE(file.TryLock(0, 10));
  // The bare system call skips the handlers that fork() runs, so the child keeps its copy of the
  // handle. A lock tied to the open file description would live on through that copy unless Close
  // gives it up.
  const auto child = static_cast<pid_t>(syscall(SYS_clone, SIGCHLD, nullptr, nullptr, nullptr, 0));
  if (child == 0) {  // it didn't run what fork() does besides
    pause();
    _exit(0);
  }
  file.Close();
  EXPECT_TRUE(Opens(file, Access::ReadWrite, Others::Nothing));
  EXPECT_TRUE(file.TryLock(0, 10));
  // Not earlier, because the child's end closes its copy and would leave nothing to test.
  kill(child, SIGKILL);
  waitpid(child, nullptr, 0);
}

}  // namespace
}  // namespace platform
