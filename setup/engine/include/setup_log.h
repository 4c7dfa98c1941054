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
  // file counts as one: it was written on a full disk.
  static bool IsOwn(const std::string& path);

  // Closes the log and begins a new one.
  void Restart() { *this = SetupLog(); }
  // Replaces an earlier log; another file of its name is set aside. Does nothing while the log is
  // open.
  bool OpenLog(const std::string& installFolder);

  // False when this write failed.
  bool WriteLog(std::string_view text, bool endLine);
  // Write the English text of this number. Begin leaves the line open; Line adds `rest` and ends
  // it.
  void Begin(int text);
  void Line(int text, std::string_view rest = {});
  void EmptyLine() { WriteLog("", true); }
  // Write the last lines and close the file, since a wizard may stay open for long.
  void EndWithErrors(int status);
  void EndWithSuccess();

  // Calls SetAside (file_record.h) and logs the new path. Throws what SetAside throws.
  void SetAsideForeign(const std::string& path);
  // The files that were set aside: the old path and the new path of each.
  const std::vector<std::pair<std::string, std::string>>& FilesSetAside() const {
    return filesSetAside_;
  }

  // Returns the time as written.
  std::string WriteTimeStamp();
  // Logs the user's answer to a question. OK isn't logged.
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
