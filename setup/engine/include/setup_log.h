// SETUP.LOG: English lines that end with CR LF. Each write goes to the file at once, so a run that
// is killed leaves its log up to there. Nothing throws: while the log is closed, and after its
// first failure, lines are dropped.
#pragma once

#include <string>
#include <string_view>

#include "dialog_templates.h"
#include "file_descriptor.h"

namespace dorwin {

class SetupLog {
 public:
  // In the subfolder "Setup"; replaces an earlier log.
  bool OpenLog(const std::string& installFolder);
  void CloseLog() { file_ = {}; }

  // False when this write failed.
  bool WriteLog(std::string_view text, bool endLine);
  // The program's own text of a number, and more.
  void Begin(int text);
  void Line(int text, std::string_view rest = {});
  void EmptyLine() { WriteLog("", true); }

  // Returns the time as written.
  std::string WriteTimeStamp();
  // OK has no line.
  void WriteAnswer(Answer answer);
  void WriteToolsList(unsigned tools);

 private:
  platform::FileDescriptor file_;
};

}  // namespace dorwin
