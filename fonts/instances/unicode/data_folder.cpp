#include "data_folder.h"

#include <dlfcn.h>
#include <link.h>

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

std::string_view Parent(std::string_view path) { return path.substr(0, path.rfind('/')); }

}  // namespace

String DataFolder() {
  if (modulePath.text[0] == '\0') return {};
  return String(Parent(Parent(modulePath.text))) + "/share/kerjet";
}

}  // namespace kerjet
