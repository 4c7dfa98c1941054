// A file for the copy of a host's font stream: "KJTmp" and the lowest free number. It is a stream
// itself, and is deleted with the object.
#pragma once

#include <memory>

#include "atom.h"
#include "engine_file.h"
#include "kerjet.h"

namespace kerjet {

class TempFontFile : public KJStream, public Allocated {
 public:
  ~TempFontFile();

  KJFile& File() { return file_; }
  const String& Path() const { return path_; }

 private:
  friend std::unique_ptr<TempFontFile> CreateTempFontFile(Atom folder);
  TempFontFile();

  KJFile file_;
  String path_;
};

// $TEMP if asked for and set, else the current folder; with a slash at its end.
Atom TempFolderAtom(bool useTemp);

std::unique_ptr<TempFontFile> CreateTempFontFile(Atom folder);  // null when none can be made

}  // namespace kerjet
