// Test helpers for files and for the engine's error codes.
#pragma once

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <unistd.h>

#include <filesystem>
#include <string>

#include "krv_exception.h"

namespace krv {

// The name of a file that may come to be, and is gone after the test.
class TestFile {
 public:
  TestFile() : path(Folder() + "krv_" + std::to_string(getpid()) + "_" + Count()) {}
  ~TestFile() { std::filesystem::remove(path); }
  const std::string path;

 private:
  // In memory where that can be had: the tests are not about the disk.
  static std::string Folder() {
    return access("/dev/shm", W_OK) == 0 ? "/dev/shm/" : testing::TempDir();
  }
  static std::string Count() {
    static int count = 0;
    return std::to_string(++count) + ".krv";
  }
};

// No file can grow beyond a size while this object lives, as on a full disk.
class FileSizeLimit {
 public:
  explicit FileSizeLimit(rlim_t size) : handler_(signal(SIGXFSZ, SIG_IGN)) {
    getrlimit(RLIMIT_FSIZE, &before_);
    const rlimit limit = {size, before_.rlim_max};
    setrlimit(RLIMIT_FSIZE, &limit);
  }
  ~FileSizeLimit() {
    setrlimit(RLIMIT_FSIZE, &before_);
    signal(SIGXFSZ, handler_);
  }
  FileSizeLimit(const FileSizeLimit&) = delete;

 private:
  rlimit before_;
  const sighandler_t handler_;
};

// The native error that `action` fails with; 0 when it doesn't.
template <class Action>
int32_t ErrorOf(Action action) {
  try {
    action();
  } catch (const EKRVException& failure) {
    return failure.NativeError;
  }
  return 0;
}

}  // namespace krv
