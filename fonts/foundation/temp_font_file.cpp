/*
 * Keeps data in a numbered file that is a stream at the same time. CreateTempFontFile looks for a
 * free number and leaves the new file open; all stream operations then go through
 * TempFileStreamProc, which first reopens the file if a read to its end has closed it. The
 * destructor removes the file, but only in the process that made it.
 */
#include "temp_font_file.h"

#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>

namespace kerjet {
namespace {

constexpr int kLastIndex = 9999;

constinit int filesInUse = 0;

}  // namespace

void TempFontFile::TempFileStreamProc(KJStream* stream, int32_t operation, void* buffer,
                                      size_t* count) {
  auto& self = *static_cast<TempFontFile*>(stream);
  KJFile& file = self.file_;
  if (file.Descriptor() < 0) {
    // The position is taken before Open and set again after it, so a reader doesn't notice the
    // gap.
    const uint64_t position = file.GetPosition();
    file.Open(self.path_.c_str());  // if it fails, nothing is read
    file.Seek(position);
  }
  switch (operation) {
    case KJStreamRead:
      *count = file.Read({static_cast<uint8_t*>(buffer), *count});
      if (file.GetPosition() >= file.GetLength()) file.Close();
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

TempFontFile::TempFontFile() : KJStream{TempFileStreamProc}, maker_(getpid()) { ++filesInUse; }

TempFontFile::~TempFontFile() {
  --filesInUse;
  if (!path_.empty() && getpid() == maker_) unlink(path_.c_str());
}

Atom TempFolderAtom(bool useTemp) {
  const char* temp = useTemp ? std::getenv("TEMP") : nullptr;
  const String folder = temp && *temp ? FullPath(temp) : CurrentFolder();
  return folder.empty() ? Atom() : InternString(JoinPath(folder, ""));
}

std::unique_ptr<TempFontFile> CreateTempFontFile(Atom folder) {
  if (!folder) return nullptr;
  // Read before the constructor counts the new object: with three alive, KJTmp3 is tried first.
  const int first = filesInUse;  // lower numbers are most likely in use by this process
  std::unique_ptr<TempFontFile> temp(new TempFontFile);
  for (int tried = 0; tried <= kLastIndex; ++tried) {
    char name[24];
    std::snprintf(name, sizeof name, "KJTmp%d", (first + tried) % (kLastIndex + 1));
    String path = JoinPath(folder.view(), name);
    if (temp->file_.Open(path.c_str(), KJFile::Mode::CreateNewPrivate)) {
      // Set only now, so that after a failure the destructor doesn't delete a file that belongs to
      // someone else.
      temp->path_ = std::move(path);
      return temp;
    }
    // Another number helps only against a name that is taken.
    if (errno != EEXIST) break;
  }
  return nullptr;
}

}  // namespace kerjet
