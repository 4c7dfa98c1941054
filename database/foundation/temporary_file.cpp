#include "temporary_file.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>

#include "standard_streams.h"

namespace krv {

int OpenTemporaryFile(std::string& name, std::string folder) {
  std::error_code isMissing;
  if (folder.empty()) folder = std::filesystem::temp_directory_path(isMissing);
  name = (isMissing ? "/tmp" : folder) + "/KRVXXXXXX";
  platform::OccupyStandardStreams();
  const int handle = mkostemp(name.data(), O_CLOEXEC);
  if (handle >= 0) unlink(name.c_str());
  return handle;
}

}  // namespace krv
