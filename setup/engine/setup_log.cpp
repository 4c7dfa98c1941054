#include "setup_log.h"

#include <unistd.h>

#include "file_copy.h"
#include "file_record.h"
#include "install_exception.h"
#include "paths.h"
#include "restart_list.h"
#include "setup_options.h"
#include "system_helpers.h"
#include "texts.h"

namespace dorwin {

using namespace message;

std::string SetupLog::PathIn(const std::string& installFolder) {
  return AppendPath(installFolder, kSetupFolder, GetProgramText(kLogName));
}

bool SetupLog::IsOwn(const std::string& path) {
  char start[64];
  platform::FileDescriptor file;
  if (Failed(OpenFile(path, FileAccess::Read, Disposition::OpenExisting, file))) return false;
  const ssize_t size = pread(file.Get(), start, sizeof start, 0);
  return size == 0 ||
         (size > 0 && std::string_view(start, static_cast<size_t>(size)).find("\r\nOS: ") !=
                          std::string_view::npos);
}

bool SetupLog::OpenLog(const std::string& installFolder) {
  if (file_) return true;
  const std::string path = PathIn(installFolder), unfinished = path + kUnfinishedCopy;
  const std::string earlier = FileAfterRestart(path);
  bool hasName = earlier.empty() || IsOwn(earlier);
  if (!hasName) {
    try {
      SetAsideForeign(path);
      hasName = true;
    } catch (const CInstallException&) {  // then this run has no log
    }
  }
  opened_ = true;
  if (!hasName) return false;
  // An earlier log may be in use. It can't be written then, but a move can replace it.
  if (Failed(OpenFile(unfinished, FileAccess::ReadWrite, Disposition::CreateAlways, file_)) ||
      Failed(MoveFile(unfinished, path, IfExists::Replace))) {
    file_ = {};
    RemoveFile(unfinished);
    // Where no other file can be made, the new log gets the place of the earlier one.
    if (Failed(OpenFile(path, FileAccess::ReadWrite, Disposition::CreateAlways, file_))) {
      GiveBack(path);
      return false;
    }
  }
  CancelRestartOperations(path);
  return WriteLog(std::exchange(kept_, {}), false);
}

void SetupLog::SetAsideForeign(const std::string& path) {
  const std::string kept = SetAside(path);
  WriteLog(FormatText(GetProgramText(kKeptAs), {path, kept}), true);
  filesSetAside_.emplace_back(path, kept);
}

bool SetupLog::WriteLog(std::string_view text, bool endLine) {
  std::string bytes;
  for (char c : text) {
    if (c == '\n' && !bytes.ends_with('\r')) bytes += '\r';
    bytes += c;
  }
  if (endLine) bytes += "\r\n";
  if (!opened_) kept_ += bytes;
  if (!file_ || file_.WriteAll(bytes)) return true;
  file_ = {};
  return false;
}

void SetupLog::EndWithErrors(int status) {
  WriteLog("Setup has finished with errors (" + std::to_string(status) + ')', true);
  Close();
}

void SetupLog::EndWithSuccess() {
  Line(kLogFinished);
  Close();
}

void SetupLog::Close() {
  if (file_) fdatasync(file_.Get());
  file_ = {};
}

void SetupLog::Begin(int text) { WriteLog(GetProgramText(text), false); }

void SetupLog::Line(int text, std::string_view rest) {
  WriteLog(GetProgramText(text).append(rest), true);
}

std::string SetupLog::WriteTimeStamp() {
  const std::string time = FormatCurrentTime("%a, %d.%m.%Y, %H:%M:%S");
  WriteLog(time, true);
  return time;
}

void SetupLog::WriteAnswer(Answer answer) {
  constexpr std::pair<Answer, int> kLines[] = {
      {Answer::Cancel, kLogCancel}, {Answer::Abort, kLogAbort}, {Answer::Retry, kLogRetry},
      {Answer::Ignore, kLogIgnore}, {Answer::Yes, kLogYes},     {Answer::No, kLogNo}};
  for (const auto& [known, text] : kLines)
    if (known == answer) Line(text);
}

void SetupLog::WriteToolsList(unsigned tools) {
  Line(kLogTools);
  for (int bit = 0; bit < tool::kCount; ++bit)
    Line(kLogFirstTool + bit, GetProgramText(tools >> bit & 1 ? kLogSelected : kLogNotSelected));
}

}  // namespace dorwin
