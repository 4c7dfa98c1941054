#include "processes.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <sys/wait.h>

#include <chrono>
#include <csignal>
#include <cstdio>
#include <filesystem>
#include <thread>
#include <vector>

#include "drive_path.h"
#include "file_system.h"
#include "machine.h"

namespace dorwin {
namespace {

namespace fs = std::filesystem;
using Outcome = LibraryCall::Outcome;

// The child's half of CallLibrary. Before each step it reports the outcome that counts if the child
// dies in that step.
[[noreturn]] void CallInChild(const std::string& library, const char* function, int pipe,
                              pid_t parent) {
  setpgid(0, 0);
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  if (getppid() != parent) _exit(1);  // the parent has ended already
  const auto report = [&pipe](LibraryCall call) {
    if (write(pipe, &call, sizeof call) < 0) _exit(1);
  };
  dup2(STDERR_FILENO, STDOUT_FILENO);  // standard output belongs to the text front
  // Processes that the library leaves running must not inherit the descriptors that lock the
  // setup's log and temporary folder.
  constexpr int kFirstFree = STDERR_FILENO + 1;
  pipe = dup2(pipe, kFirstFree);
  close_range(kFirstFree + 1, ~0U, 0);
  if (void* handle = dlopen(library.c_str(), RTLD_NOW | RTLD_LOCAL)) {
    const auto entry = reinterpret_cast<int32_t (*)()>(dlsym(handle, function));
    report({entry ? Outcome::Crashed : Outcome::NoFunction});
    if (entry) report({Outcome::Returned, entry()});
  }
  std::fflush(nullptr);
  _exit(0);
}

// xdg-open fails quickly when it knows no viewer, but may run for as long as a viewer does.
bool FailsAtOnce(pid_t child) {
  using namespace std::chrono_literals;
  const auto limit = std::chrono::steady_clock::now() + 2s;
  int state = 0;
  while (waitpid(child, &state, WNOHANG) == 0 && std::chrono::steady_clock::now() < limit)
    std::this_thread::sleep_for(10ms);
  return state != 0;
}

// Whether an argument can only be a path, also of a file that isn't there. Switches begin with "/" or "-", and
// none is the name of a folder.
bool IsPath(const std::string& argument) {
  std::error_code error;
  const size_t slash = argument.find('/', 1);
  if (slash == std::string::npos) return fs::is_regular_file(argument, error);
  return argument.find_first_of("/-") != 0 || fs::is_directory(argument.substr(0, slash), error);
}

// The drive path of a path of the host, or of one that has its drive already.
std::string ArgumentPath(const std::string& argument) {
  std::error_code error;
  if (argument.find(':') == 1 && !fs::exists(argument, error)) return argument;
  const fs::path file = fs::absolute(argument, error);
  return platform::FullDrivePath(".\\" + file.filename().string(),
                                 platform::DrivePathOf(file.parent_path()));
}

}  // namespace

std::string ProgramPath() {
  // Another run may replace the program's file later, and the host then gives it another name.
  static const std::string path = platform::DrivePathOf("/proc/self/exe");
  return path;
}

std::string GetCommandTail(std::span<const std::string> arguments) {
  std::string line;
  for (const std::string& argument : arguments) {
    if (!line.empty()) line += ' ';
    if (IsPath(argument)) {
      line += '"';
      for (char c : ArgumentPath(argument)) line.append(c == '"' ? 2 : 1, c);
      line += '"';
    } else if (argument.find(' ') != std::string::npos && argument.find_first_of("/-\"") != 0) {
      line += '"' + argument + '"';
    } else {
      line += argument;
    }
  }
  return line;
}

void ReplaceProcess(std::string_view program, std::span<const std::string> arguments) {
  std::vector<std::string> words = {HostPath(program)};
  words.insert(words.end(), arguments.begin(), arguments.end());
  std::vector<char*> pointers;
  for (std::string& word : words) pointers.push_back(word.data());
  pointers.push_back(nullptr);
  std::fflush(nullptr);
  execv(pointers[0], pointers.data());
}

bool OpenDocument(std::string_view path) {
  std::string viewer = "xdg-open", document = HostPath(path);
  char* const words[] = {viewer.data(), document.data(), nullptr};
  // Standard input and output belong to the text front.
  posix_spawn_file_actions_t streams;
  posix_spawn_file_actions_init(&streams);
  posix_spawn_file_actions_addopen(&streams, STDIN_FILENO, "/dev/null", O_RDONLY, 0);
  posix_spawn_file_actions_addopen(&streams, STDOUT_FILENO, "/dev/null", O_WRONLY, 0);
  pid_t child;
  const bool started = posix_spawnp(&child, words[0], &streams, nullptr, words, environ) == 0;
  posix_spawn_file_actions_destroy(&streams);
  return started && !FailsAtOnce(child);
}

LibraryCall CallLibrary(std::string_view path, const char* function,
                        const std::function<bool()>& goesOn) {
  constexpr int kInterval = 100;  // milliseconds
  const std::string library = HostPath(path);
  int ends[2];
  // The pipe must not block: a process that the library leaves behind may hold it open for ever.
  if (library.empty() || pipe2(ends, O_CLOEXEC | O_NONBLOCK) != 0) return {};
  const platform::FileDescriptor reading(ends[0]), writing(ends[1]);
  const bool committed = !Failed(CommitRegistry());
  std::fflush(nullptr);
  const pid_t parent = getpid(), child = fork();
  if (child < 0) return {};
  if (child == 0) CallInChild(library, function, writing.Get(), parent);

  const platform::FileDescriptor process(static_cast<int>(syscall(SYS_pidfd_open, child, 0)));
  pollfd ended = {process.Get(), POLLIN, 0};
  bool isGivenUp = false;
  for (pid_t found = 0; found == 0 || (found < 0 && errno == EINTR);) {
    found = waitpid(child, nullptr, isGivenUp ? 0 : WNOHANG);
    if (found != 0) continue;
    poll(&ended, 1, kInterval);
    if (ended.revents != 0 || goesOn()) continue;
    isGivenUp = true;
    kill(-child, SIGKILL);
    kill(child, SIGKILL);  // it may not have its group yet
  }
  LibraryCall call;
  for (LibraryCall next; read(reading.Get(), &next, sizeof next) == sizeof next;) call = next;
  if (isGivenUp) call = {LibraryCall::Outcome::GivenUp};
  if (committed) MachineRegistry().Reload();  // the library registers itself there
  return call;
}

}  // namespace dorwin
