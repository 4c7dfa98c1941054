#include "finder.h"

#include <set>

#include "paths.h"

namespace dorwin {

void CBsrFinder::Start(CBsrSearchSpec spec, Options options) {
  spec_ = std::move(spec);
  options_ = options;
  stopped_ = false;
  pendingError_.reset();
  if (spec_.patterns.empty() && options.allByDefault) spec_.patterns.push_back({"*.*"});
}

void CBsrFinder::Run() {
  Visit(FullPath(spec_.folder), 0);
  if (pendingError_) throw *pendingError_;
}

void CBsrFinder::Stop(int messageNumber, SystemError error) {
  stopped_ = true;
  if (messageNumber != 0) pendingError_.emplace(currentPath_, messageNumber, error);
}

void CBsrFinder::Visit(const std::string& folder, int depth) {
  constexpr int kDeepest = 33;
  currentPath_ = folder;
  std::vector<std::string> subfolders;
  if (spec_.subfolders && depth < kDeepest) subfolders = List(folder, "*.*", true);

  const std::vector<std::string> names = FindFiles(folder);
  if (!names.empty() || options_.reportEmptyFolders) OnFolder(names);
  for (const std::string& name : names)
    if (!stopped_) OnFile(currentPath_ = AppendPath(folder, name));
  OnFolderDone(currentPath_ = folder);

  for (const std::string& name : subfolders)
    if (!stopped_) Visit(AppendPath(folder, name), depth + 1);
}

std::vector<std::string> CBsrFinder::FindFiles(const std::string& folder) {
  std::vector<std::string> names;
  std::set<std::string> found;
  for (CBsrSearchSpec::Pattern& pattern : spec_.patterns) {
    if (!pattern.alwaysReported) {
      const std::vector<std::string> matches = List(folder, pattern.text, false);
      for (const std::string& name : matches)
        if (found.insert(name).second || !pattern.skipsFound) names.push_back(name);
      pattern.alwaysReported = matches.empty() && options_.reportUnmatched && !pattern.skipsFound;
    }
    if (pattern.alwaysReported) names.push_back(pattern.text);
  }
  return names;
}

std::vector<std::string> CBsrFinder::List(const std::string& folder, const std::string& pattern,
                                          bool folders) {
  std::vector<FolderEntry> entries;
  const SystemError error = ListFolder(folder, pattern, entries);
  if (Failed(error) && options_.stopAtError) Stop(message::kAccessDenied, error);
  std::vector<std::string> names;
  for (const auto& [name, kind] : entries) {
    const bool wanted = (options_.hiddenFiles || !name.starts_with('.')) &&
                        (options_.systemFiles || kind == FileKind::Regular);
    if (kind == FileKind::Folder ? folders : !folders && wanted) names.push_back(name);
  }
  return names;
}

}  // namespace dorwin
