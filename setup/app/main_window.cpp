#include "main_window.h"

#include "texts.h"

namespace dorwin {

CDlgPage::CDlgPage(DialogId id, CWndMain& window)
    : dialog(id),
      window_(window),
      app_(window.app),
      options_(app_.options),
      installation_(app_.installation) {
  const std::string title =
      GetText(options_.removeMode ? message::kUninstallTitle : message::kInstallTitle);
  dialog.caption = title.substr(0, title.find('\n'));
}

void CWndMain::Run() {
  auto page = CreatePage(app.options.removeMode ? DialogId::Uninstall : DialogId::Welcome, *this);
  OpenWindow window(page->dialog);
  while (!exiting_ && !CloseRequested()) {
    Dispatch(window.Wait(), *page);
    if (!next_) continue;
    page = CreatePage(*std::exchange(next_, std::nullopt), *this);
    window.Replace(page->dialog);
  }
}

void CWndMain::Dispatch(OpenWindow::Command command, CDlgPage& page) {
  using enum OpenWindow::Command::Kind;
  if (command.kind == EndOfInput || (command.kind == Escape && !page.cancelPressed)) return;
  if (command.kind != Button || command.button == control::kCancel) {
    page.cancelPressed = true;
    exiting_ = app.AskExit();
    return;
  }
  try {
    page.OnButton(command.button);
  } catch (const CBsrException& error) {
    app.ReportSetupError(error);
    Exit();
  }
}

}  // namespace dorwin
