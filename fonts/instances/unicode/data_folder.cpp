#include "data_folder.h"

#include <dlfcn.h>
#include <link.h>
#include <sys/stat.h>

#include <climits>
#include <cstdlib>
#include <string_view>

namespace kerjet {
namespace {

// Resolved when the library is loaded: the loader's path may be relative to a current directory
// that the host changes later.
struct ModulePath {
  ModulePath() {
    Dl_info info;
    link_map* module = nullptr;
    if (!dladdr1(this, &info, reinterpret_cast<void**>(&module), RTLD_DL_LINKMAP)) return;
    const bool isProgram = module->l_name[0] == '\0';
    if (!realpath(isProgram ? "/proc/self/exe" : module->l_name, text)) text[0] = '\0';
  }

  char text[PATH_MAX] = {};
};

ModulePath modulePath;

// Distributions put libraries one folder deeper than "lib": lib/x86_64-linux-gnu.
constexpr int kMostLevels = 3;

}  // namespace

String DataFolder() {
  std::string_view above = modulePath.text;
  for (int level = 0; level < kMostLevels && !above.empty(); ++level) {
    above = above.substr(0, above.rfind('/'));
    String folder = String(above) + "/share/kerjet";
    struct stat status;
    if (stat(folder.c_str(), &status) == 0 && S_ISDIR(status.st_mode)) return folder;
  }
  return {};
}

}  // namespace kerjet
