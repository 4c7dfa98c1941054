// A file for the copy of a host's font stream: "KJTmp" and a free number. It is a stream itself,
// and is deleted with the object, but not by a process that was forked since.
//
// A document may embed more fonts than a process may have open files, so the file is closed
// whenever it has been read to its end, and opened again for reading on demand.
#pragma once

#include <sys/types.h>

#include <memory>

#include "atom.h"
#include "engine_file.h"
#include "kerjet.h"

namespace kerjet {

class TempFontFile : public KJStream, public Allocated {
 public:
  ~TempFontFile();

  KJFile& File() { return file_; }  // open for writing, until it is first read

 private:
  friend std::unique_ptr<TempFontFile> CreateTempFontFile(Atom folder);
  TempFontFile();
  static FontStreamProc TempFileStreamProc;

  KJFile file_;
  String path_;
  const pid_t maker_;
};

// $TEMP if asked for and set, else the current folder; with a slash at its end.
Atom TempFolderAtom(bool useTemp);

std::unique_ptr<TempFontFile> CreateTempFontFile(Atom folder);  // null when none can be made

}  // namespace kerjet
