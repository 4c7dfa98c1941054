#include "temp_font_file.h"

#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>

namespace kerjet {
namespace {

constexpr int kLastIndex = 9999;

void TempFileStreamProc(KJStream* stream, int32_t operation, void* buffer, size_t* count) {
  KJFile& file = static_cast<TempFontFile*>(stream)->File();
  switch (operation) {
    case KJStreamRead:
      *count = file.Read({static_cast<uint8_t*>(buffer), *count});
      break;
    case KJStreamWrite:
      if (!file.Write({static_cast<uint8_t*>(buffer), *count})) *count = 0;
      break;
    case KJStreamSeek:
      file.Seek(*count);
      break;
    case KJStreamSize:
      *count = file.GetLength();
      break;
  }
}

}  // namespace

TempFontFile::TempFontFile() : KJStream{TempFileStreamProc} {}

TempFontFile::~TempFontFile() {
  if (!path_.empty()) unlink(path_.c_str());
}

Atom TempFolderAtom(bool useTemp) {
  const char* temp = useTemp ? std::getenv("TEMP") : nullptr;
  const String folder = temp && *temp ? FullPath(temp) : CurrentFolder();
  return folder.empty() ? Atom() : InternString(JoinPath(folder, ""));
}

std::unique_ptr<TempFontFile> CreateTempFontFile(Atom folder) {
  if (!folder) return nullptr;
  std::unique_ptr<TempFontFile> temp(new TempFontFile);
  for (int index = 0; index <= kLastIndex; ++index) {
    char name[24];
    std::snprintf(name, sizeof name, "KJTmp%d", index);
    String path = JoinPath(folder.view(), name);
    if (temp->file_.Open(path.c_str(), KJFile::Mode::CreateNewPrivate)) {
      temp->path_ = std::move(path);
      return temp;
    }
    if (errno != EEXIST) break;
  }
  return nullptr;
}

}  // namespace kerjet
