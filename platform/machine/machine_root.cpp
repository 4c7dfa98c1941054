/*
 * Works out from the environment where the machine's root lies, and creates that folder and its
 * drive C: on request.
 */
#include "machine_root.h"

#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <filesystem>

namespace platform {
namespace {

namespace fs = std::filesystem;

// An empty variable counts as not set.
const char* Variable(const char* name) {
  const char* value = std::getenv(name);
  return value && *value ? value : nullptr;
}

fs::path DataHome() {
  if (const char* data = Variable("XDG_DATA_HOME")) return data;
  const char* home = Variable("HOME");
  if (!home) {
    const passwd* user = getpwuid(getuid());
    home = user ? user->pw_dir : "/";
  }
  return fs::path(home) / ".local/share";
}

}  // namespace

std::string MachineRoot() {
  const char* given = Variable("MACHINE_ROOT");
  fs::path root = given ? given : DataHome() / "machine-root";
  std::error_code error;
  if (fs::path absolute = fs::absolute(root, error); !error) root = absolute;
  // Slashes at the end must go: the parent_path() of "/a/b/" is "/a/b", so CreateMachineRoot would
  // create the root itself as a parent, without mode 0700.
  std::string path = root;
  while (path.size() > 1 && path.back() == '/') path.pop_back();
  return path;
}

std::error_code CreateMachineRoot() {
  const fs::path root = MachineRoot();
  std::error_code error;
  fs::create_directories(root.parent_path(), error);
  if (error) return error;
  // A root that is there already keeps its mode. If it is a file, creating C in it fails next.
  if (mkdir(root.c_str(), 0700) != 0 && errno != EEXIST) return {errno, std::generic_category()};
  fs::create_directory(root / "C", error);
  return error;
}

}  // namespace platform
