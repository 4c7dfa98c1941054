#include "temporary_file.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>

namespace krv {

int OpenTemporaryFile(std::string& name) {
  std::error_code isMissing;
  const std::filesystem::path folder = std::filesystem::temp_directory_path(isMissing);
  name = (isMissing ? "/tmp" : folder) / "KRVXXXXXX";
  const int handle = mkostemp(name.data(), O_CLOEXEC);
  if (handle >= 0) unlink(name.c_str());
  return handle;
}

}  // namespace krv
