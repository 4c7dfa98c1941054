// SETUP.LOG: English lines that end with CR LF. Lines are kept until the log is opened. From then
// on each write goes to the file at once, so a run that is killed leaves its log up to there.
// Writing never throws: after the first failure, lines are dropped.
#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "dialog_templates.h"
#include "file_descriptor.h"

namespace dorwin {

class SetupLog {
 public:
  static std::string PathIn(const std::string& installFolder);
  // Whether the file is a log of this program, which begins with the time and the system. An empty
  // one was written on a full disk.
  static bool IsOwn(const std::string& path);

  // Closes the log and begins a new one.
  void Restart() { *this = SetupLog(); }
  // Replaces an earlier log; another file of its name is set aside. Does nothing while the log is
  // open.
  bool OpenLog(const std::string& installFolder);
  bool WasOpened() const { return opened_; }

  // False when this write failed.
  bool WriteLog(std::string_view text, bool endLine);
  // The program's own text of a number, and more.
  void Begin(int text);
  void Line(int text, std::string_view rest = {});
  void EmptyLine() { WriteLog("", true); }
  // The last lines. A wizard that stays open no longer uses the file.
  void EndWithErrors(int status);
  void EndWithSuccess();

  // Does and tells SetAside (file_record.h), throwing what it throws.
  void SetAsideForeign(const std::string& path);
  // The paths of those files, each with its new one.
  const std::vector<std::pair<std::string, std::string>>& FilesSetAside() const {
    return filesSetAside_;
  }

  // Returns the time as written.
  std::string WriteTimeStamp();
  // OK has no line.
  void WriteAnswer(Answer answer);
  void WriteToolsList(unsigned tools);

 private:
  void Close();

  platform::FileDescriptor file_;
  std::string kept_;
  std::vector<std::pair<std::string, std::string>> filesSetAside_;
  bool opened_ = false;
};

}  // namespace dorwin
