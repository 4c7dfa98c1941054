#include "dialogs.h"

namespace krv {

namespace {

std::unique_ptr<TKRVDialogs>& Current() {
  static std::unique_ptr<TKRVDialogs> dialogs = std::make_unique<TKRVDialogs>();
  return dialogs;
}

}  // namespace

TKRVDialogs& Dialogs() { return *Current(); }
void SetDialogs(std::unique_ptr<TKRVDialogs> dialogs) { Current() = std::move(dialogs); }

TKRVProgressReport::TKRVProgressReport(TComponent& sender, const TKRVNotifyEvent& before,
                                       const TKRVProgressEvent& onProgress,
                                       const TKRVNotifyEvent& after, std::string_view message,
                                       bool silent)
    : sender_(sender), onProgress_(onProgress), after_(after), silent_(silent) {
  if (before) {
    before(sender_);
  } else if (!silent_) {
    Dialogs().StartWait(message);
  }
}

TKRVProgressReport::~TKRVProgressReport() {
  if (after_) {
    after_(sender_);
  } else if (!silent_) {
    Dialogs().StopWait();
  }
}

bool TKRVProgressReport::Show(int percent) {
  bool continueWork = true;
  if (onProgress_) {
    onProgress_(sender_, percent, continueWork);
  } else if (!silent_) {
    continueWork = Dialogs().ShowProgress(percent);
  }
  return continueWork;
}

}  // namespace krv
