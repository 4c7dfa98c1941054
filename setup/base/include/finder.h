// Walks a folder tree and hands the files that match to the operations of a derived class.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "exceptions.h"

namespace dorwin {

struct CBsrSearchSpec {
  struct Pattern {
    std::string text;
    bool skipsFound = false;      // passes over the names that an earlier pattern found
    bool alwaysReported = false;  // is a name, reported in every folder without a search
  };

  std::string folder;
  bool subfolders = false;
  std::vector<Pattern> patterns = {};
};

class CBsrFinder {
 public:
  struct Options {
    bool allByDefault = false;     // a search without patterns finds every file
    bool reportUnmatched = false;  // a pattern that finds nothing is reported as a name
    bool reportEmptyFolders = false;
    bool stopAtError = false;  // a folder that can't be listed ends the walk with an error
    bool hiddenFiles = false;  // those whose name begins with a dot
    bool systemFiles = false;  // those that aren't regular files
  };

  virtual ~CBsrFinder() = default;

  void Start(CBsrSearchSpec spec, Options options);
  // Depth first, at most 33 levels down. Throws the error of Stop at the end.
  void Run();

 protected:
  // Called for each folder in this order, before its subfolders are visited.
  virtual void OnFolder(const std::vector<std::string>& /*names*/) {}
  virtual void OnFile(const std::string& /*path*/) {}
  virtual void OnFolderDone(const std::string& /*folder*/) {}

  // With a message number, Run ends with that file error for the current path.
  void Stop(int messageNumber = 0, SystemError error = SystemError::None);

 private:
  void Visit(const std::string& folder, int depth);
  std::vector<std::string> FindFiles(const std::string& folder);
  std::vector<std::string> List(const std::string& folder, const std::string& pattern,
                                bool folders);

  CBsrSearchSpec spec_;
  Options options_;
  std::string currentPath_;
  bool stopped_ = false;
  std::optional<CBsrFileException> pendingError_;
};

}  // namespace dorwin
