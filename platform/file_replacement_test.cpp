/*
 * Tests replacing files whole, with real files, links and pipes in a folder that each test makes
 * and deletes. Several tests count the folder's entries, so an unfinished file that stays behind
 * shows up as a wrong number. An fchmod of its own lets one test play a mount that refuses changes
 * of rights. ReplaceFile and Finish return a std::error_code, which is false when nothing failed:
 * EXPECT_FALSE around them means success.
 */
#include "file_replacement.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <sstream>

// Replaces the system's fchmod in this program. It can fail as on a share where all files belong to one owner, and
// nobody else may change their rights.
namespace {
bool isOnShare = false;
}
extern "C" int fchmod(int file, mode_t mode) {
  // Goes to the kernel directly: calling fchmod here would only call this function again.
  if (!isOnShare) return static_cast<int>(syscall(SYS_fchmod, file, mode));
  errno = EPERM;
  return -1;
}

namespace platform {
namespace {

namespace fs = std::filesystem;
using enum FileReplacement::Devices;

class FileReplacementTest : public testing::Test {
 protected:
  FileReplacementTest() : folder_(testing::TempDir() + "replacement-XXXXXX") {
    // mkdtemp writes the name it chose over the X's inside folder_ itself, so the paths made later
    // lie in the real folder.
    EXPECT_TRUE(mkdtemp(folder_.data()));
  }
  ~FileReplacementTest() override { fs::remove_all(folder_); }

  std::string At(const char* name) const { return folder_ + '/' + name; }
  std::string Put(const char* name, const char* text) const {
    std::ofstream(At(name)) << text;
    return At(name);
  }
  static std::string Read(const std::string& path) {
    std::ifstream file(path);
    return (std::ostringstream() << file.rdbuf()).str();
  }
  // The empty braces become a default iterator, which is the end. Links and unfinished files count
  // too; subfolders aren't entered.
  auto CountFiles() const { return std::distance(fs::directory_iterator(folder_), {}); }

  std::string folder_;
};

TEST_F(FileReplacementTest, TheOldFileStaysUntilTheNewOneIsComplete) {
  const std::string path = Put("a", "old");
  chmod(path.c_str(), 0640);
  {
    // Goes out of scope without Finish, so the check after the block sees what the destructor
    // leaves.
    FileReplacement given_up(path, AreRefused);
    given_up.Write("half");
    const std::string unfinished = [&] {
      for (const auto& entry : fs::directory_iterator(folder_))
        if (entry.path() != path) return entry.path().filename().string();
      return std::string();
    }();
    EXPECT_TRUE(IsUnfinishedReplacement(unfinished, "a")) << unfinished;
  }
  EXPECT_EQ(Read(path), "old");
  EXPECT_FALSE(ReplaceFile(path, "new", AreRefused));
  EXPECT_EQ(Read(path), "new");
  EXPECT_EQ(fs::status(path).permissions(), fs::perms(0640));
  EXPECT_EQ(CountFiles(), 1);
  // 255 bytes is the most that a name may have on common Linux file systems, so the unfinished
  // file can't be this name with something appended.
  const std::string longest = At(std::string(255, 'n').c_str());
  EXPECT_FALSE(ReplaceFile(longest, "long", AreRefused));
  EXPECT_EQ(Read(longest), "long");

  for (const char* name : {"a", "a.new", "a.backup", "a.1-.new", "a.-1.new", "b.1-2.new", ".new"})
    EXPECT_FALSE(IsUnfinishedReplacement(name, "a")) << name;
}

TEST_F(FileReplacementTest, WhereTheMountDecidesOnRightsFilesAreReplacedToo) {
  const std::string path = Put("a", "old");
  isOnShare = true;
  const std::error_code error = ReplaceFile(path, "new", AreRefused);
  // Reset before the checks, as the flag holds for the whole program, later tests included.
  isOnShare = false;
  EXPECT_FALSE(error) << error.message();
  EXPECT_EQ(Read(path), "new");
}

TEST_F(FileReplacementTest, OnlyWhatKilledProcessesLeftIsRemoved) {
  const std::string path = Put("a", "old");
  int ready[2];
  ASSERT_EQ(pipe(ready), 0);
  const pid_t child = fork();
  if (child == 0) {
    FileReplacement killed(path, AreRefused);
    // The byte, the string's terminating zero, tells the parent that the child has constructed its
    // replacement. Without it, the parent might count too early.
    if (write(ready[1], "", 1) != 1) _exit(1);
    pause();
  }
  char byte;
  ASSERT_EQ(read(ready[0], &byte, 1), 1);
  FileReplacement mine(path, AreRefused);
  Put("a.backup", "");
  RemoveAbandonedReplacements(path);
  // These are a, a.backup and the unfinished files of the child and of mine: both writers are
  // alive, so nothing goes.
  EXPECT_EQ(CountFiles(), 4);
  // SIGKILL runs no destructor, so the child's file stays behind. waitpid returns once the process
  // has ended, and only then is its file abandoned.
  kill(child, SIGKILL);
  waitpid(child, nullptr, 0);
  RemoveAbandonedReplacements(path);
  EXPECT_EQ(CountFiles(), 3);
  EXPECT_FALSE(mine.Finish());
  close(ready[0]);
  close(ready[1]);
}

TEST_F(FileReplacementTest, LinksGoOnPointingToTheirFile) {
  const std::string path = Put("a", "old"), link = At("link"), dangling = At("dangling");
  fs::create_symlink("a", link);
  // There is no b yet: writing through this link has to make it.
  fs::create_symlink("b", dangling);
  EXPECT_FALSE(ReplaceFile(link, "new", AreRefused));
  EXPECT_FALSE(ReplaceFile(dangling, "made", AreRefused));
  EXPECT_TRUE(fs::is_symlink(link) && fs::is_symlink(dangling));
  EXPECT_EQ(Read(path) + Read(At("b")), "newmade");
}

TEST_F(FileReplacementTest, WhatIsNoFileIsNeverReplaced) {
  // A pipe stands for all devices: a test must not risk the machine's own.
  const std::string pipe = At("pipe"), text = "into the pipe";
  ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
  EXPECT_EQ(ReplaceFile(pipe, text, AreRefused), std::errc::permission_denied);
  EXPECT_EQ(ReplaceFile(folder_, text, AreWritten), std::errc::is_a_directory);

  // On Linux, O_RDWR opens a pipe without waiting for another end. The write below then finds a
  // reader, and the short text stays in the pipe's buffer until this same thread reads it.
  const FileDescriptor reader(open(pipe.c_str(), O_RDWR));
  EXPECT_FALSE(ReplaceFile(pipe, text, AreWritten));
  std::string read(text.size(), '\0');
  EXPECT_EQ(::read(reader.Get(), read.data(), read.size()), static_cast<ssize_t>(text.size()));
  EXPECT_EQ(read, text);
  EXPECT_TRUE(fs::is_fifo(pipe));
  EXPECT_EQ(CountFiles(), 1);
}

TEST_F(FileReplacementTest, TheStandardOutputIsContinued) {
  const std::string path = Put("a", "first ");
  // Text still in the buffer could otherwise land in the file once the standard output leads
  // there.
  std::fflush(stdout);
  const FileDescriptor terminal(dup(STDOUT_FILENO)), file(open(path.c_str(), O_WRONLY | O_APPEND));
  dup2(file.Get(), STDOUT_FILENO);
  const std::error_code error = ReplaceFile("/dev/stdout", "second ", AreWritten);
  // Restored before the checks, so that their messages reach the real output.
  dup2(terminal.Get(), STDOUT_FILENO);
  EXPECT_FALSE(error) << error.message();
  // Uses the descriptor from before: had the file been replaced, this would go into the old one
  // and be missing below.
  EXPECT_TRUE(file.WriteAll("third"));
  EXPECT_EQ(Read(path), "first second third");
}

TEST_F(FileReplacementTest, AWriteProtectedFileAndAFullDiskChangeNothing) {
  const std::string path = Put("a", "old");
  chmod(path.c_str(), 0444);
  EXPECT_EQ(ReplaceFile(path, "new", AreRefused), std::errc::permission_denied);
  chmod(path.c_str(), 0644);
  FileReplacement failing(path, AreRefused);
  const FileDescriptor full(open("/dev/full", O_WRONLY));
  // Puts /dev/full behind the replacement's own descriptor number, so that writing fails for want
  // of space. Write returns nothing; Finish has to report it.
  ASSERT_GE(dup2(full.Get(), failing.Descriptor()), 0);
  failing.Write("new");
  EXPECT_EQ(failing.Finish(), std::errc::no_space_on_device);
  EXPECT_EQ(Read(path), "old");
}

}  // namespace
}  // namespace platform
