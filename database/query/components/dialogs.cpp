#include "dialogs.h"

namespace krv {

namespace {

std::unique_ptr<TKRVDialogs>& Current() {
  static auto& dialogs = *new std::unique_ptr<TKRVDialogs>(std::make_unique<TKRVDialogs>());
  return dialogs;
}

}  // namespace

TKRVDialogs& Dialogs() { return *Current(); }
void SetDialogs(std::unique_ptr<TKRVDialogs> dialogs) { Current() = std::move(dialogs); }

TKRVProgressReport::TKRVProgressReport(TComponent& sender, const TKRVNotifyEvent& before,
                                       const TKRVProgressEvent& onProgress,
                                       const TKRVNotifyEvent& after, std::string_view message,
                                       bool silent)
    : sender_(sender), onProgress_(onProgress), after_(after), isWaiting_(!before && !silent) {
  if (before) before(sender_);
  if (isWaiting_) Dialogs().StartWait(message);
}

TKRVProgressReport::~TKRVProgressReport() noexcept(false) {
  if (isWaiting_) Dialogs().StopWait();
  try {
    if (after_) after_(sender_);
  } catch (...) {
    if (std::uncaught_exceptions() == failures_) throw;
  }
}

bool TKRVProgressReport::Show(int percent) {
  bool continueWork = true;
  if (const TKRVProgressEvent onProgress = onProgress_) {  // a copy: it may set another one
    onProgress(sender_, percent, continueWork);
  } else if (isWaiting_) {
    continueWork = Dialogs().ShowProgress(percent);
  }
  return continueWork;
}

}  // namespace krv
