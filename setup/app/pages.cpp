// The wizard's pages. An installation goes through them in this order, and leaves out those in
// brackets when they have nothing to ask:
//
//   welcome  [languages]  [destination]  [components]  summary  finish

#include <algorithm>
#include <cstdlib>
#include <functional>

#include "install_folders.h"
#include "machine.h"
#include "main_window.h"
#include "paths.h"
#include "processes.h"
#include "questions.h"
#include "removal.h"
#include "restart_list.h"
#include "setup_registry.h"
#include "text_file.h"
#include "texts.h"

namespace dorwin {
namespace {

using Icon = MessageBox::Icon;

bool Confirm(int text) {
  return ShowMessage({GetText(text), Icon::Question, MessageBox::Buttons::YesNo}) == Answer::Yes;
}

constexpr DialogId kOrder[] = {DialogId::Welcome,    DialogId::Languages, DialogId::Destination,
                               DialogId::Components, DialogId::Summary,   DialogId::Finish};

// A page with Back and Next in this order.
class SequencePage : public CDlgPage {
 protected:
  using CDlgPage::CDlgPage;

  // Moving forward past the destination page prepares the installation, even if that page isn't
  // shown.
  template <DialogId kPage>
  void Leave(int button) {
    static_assert(std::ranges::count(kOrder, kPage) == 1, "kOrder lacks the page.");
    const DialogId* const destination = std::ranges::find(kOrder, DialogId::Destination);
    const DialogId* const from = std::ranges::find(kOrder, kPage);
    const DialogId* to = from;
    do to += button == control::kBack ? -1 : 1;
    while (!IsShown(*to));
    if (from <= destination && to > destination) app_.Prepare();
    window_.SwitchToPage(*to);
  }

  bool IsShown(DialogId page) const {
    if (page == DialogId::Languages)
      return std::ranges::count(installation_.languages, true, &LanguageEntry::preselected) > 1;
    if (page == DialogId::Destination) return !app_.installFolderExists;
    return page != DialogId::Components || options_.ShowsComponents();
  }
};

class WelcomePage : public SequencePage {
 public:
  explicit WelcomePage(CWndMain& window) : SequencePage(DialogId::Welcome, window) {
    std::string& version = dialog[control::kVersion].text;
    version = FormatArgs(version, std::array<std::string, 1>{kVersionNumber});
  }

  void OnButton(int button) override {
    CheckAdministrator();
    if (!IsShown(DialogId::Languages))
      for (LanguageEntry& language : installation_.languages)
        language.selected |= language.preselected;
    Leave<DialogId::Welcome>(button);
  }
};

class LanguagesPage : public SequencePage {
 public:
  explicit LanguagesPage(CWndMain& window) : SequencePage(DialogId::Languages, window) {
    dialog.Check(control::kEnglish);
    dialog[control::kEnglish].enabled = false;
    for (LanguageEntry& language : installation_.languages) {
      if (!language.preselected || language.id == kEnglish) continue;
      Control& box = dialog[control::kFirstLanguage + static_cast<int>(boxes_.size())];
      box.text = GetText(language.nameText);
      box.visible = true;
      box.checked = language.selected;
      boxes_.emplace_back(&language, &box);
    }
  }

  void OnButton(int button) override {
    for (const auto& [language, box] : boxes_) language->selected = box->checked;
    const bool lacksSystemLanguage =
        std::ranges::any_of(installation_.languages, [&](auto& language) {
          return language.id == app_.systemLanguage && language.preselected && !language.selected;
        });
    if (!lacksSystemLanguage || Confirm(message::kSystemLanguageNotSelected))
      Leave<DialogId::Languages>(button);
  }

 private:
  std::vector<std::pair<LanguageEntry*, const Control*>> boxes_;
};

class DestinationPage : public SequencePage {
 public:
  explicit DestinationPage(CWndMain& window) : SequencePage(DialogId::Destination, window) {
    dialog[control::kFolder].text = options_.installFolder;
    const platform::SystemVersion system = MachineVersion();
    dialog[control::kBrowse].enabled = !system.isNT || system.majorNumber >= 4;
  }

  void OnButton(int button) override {
    std::string& entered = dialog[control::kFolder].text;
    if (button == control::kBrowse)
      entered = BrowseForFolder(entered, {kSystemDrive}).value_or(entered);
    else if (button == control::kBack || Accept(entered)) {
      if (button == control::kBack) options_.installFolder = entered;  // to be checked at Next
      Leave<DialogId::Destination>(button);
    }
  }

 private:
  bool Accept(std::string_view entered) {
    entered = platform::Trimmed(entered);
    const std::string folder = FullPath(entered);
    const bool hasReservedCharacter =
        folder.find_first_of("<>:\"|?*", 2) != std::string::npos ||
        std::ranges::any_of(folder, [](unsigned char c) { return c < ' '; });
    if (entered.empty() || !IsOnSystemDrive(folder) || hasReservedCharacter) {
      ShowMessage({GetText(message::kInvalidPath), Icon::Error});
      return false;
    }
    options_.installFolder = folder;
    if (!FolderExists(folder) && folder != app_.agreedFolder) {
      if (!Confirm(message::kCreateFolderQuestion)) return false;
      app_.agreedFolder = folder;
    }
    return true;
  }
};

class ComponentsPage : public SequencePage {
 public:
  explicit ComponentsPage(CWndMain& window) : SequencePage(DialogId::Components, window) {
    for (const auto& [bit, box] : kBoxes) {
      dialog[box].enabled = options_.offeredTools & bit;
      dialog[box].checked = options_.chosenTools & bit;
    }
  }

  void OnButton(int button) override {
    options_.chosenTools = 0;
    for (const auto& [bit, box] : kBoxes)
      if (dialog[box].checked) options_.chosenTools |= bit;
    Leave<DialogId::Components>(button);
  }

 private:
  static constexpr std::pair<unsigned, int> kBoxes[] = {
      {tool::kServer, control::kServer},
      {tool::kService, control::kService},
      {tool::kNetwareServer, control::kNetwareServer},
      {tool::kMonitor32, control::kMonitor32},
      {tool::kMonitor16, control::kMonitor16},
      {tool::kAdditional, control::kAdditionalTools}};
};

// A page with a text view that shows the progress of a run.
class WorkingPage : public SequencePage {
 protected:
  WorkingPage(DialogId id, CWndMain& window)
      : SequencePage(id, window), view_(dialog[control::kProgress]) {
    app_.runReport.summary = &view_;
  }
  ~WorkingPage() override {
    CBsrProgressView*& summary = app_.runReport.summary;
    if (summary == &view_) summary = nullptr;  // the next page may have its own
  }

  // Runs the installation or removal. After an aborted run, Next stays disabled. The machine's lock
  // is released before an error is shown, so that other runs needn't wait for the user.
  void Work(MachineLock machine, const std::function<int()>& run) {
    SetBusy(true);
    app_.aborted = false;
    try {
      const MachineLock whileRunning = std::move(machine);
      app_.status = run();
      app_.StoreStatus();
      done_ = app_.finished = true;
    } catch (const CBsrException& error) {
      app_.ReportSetupError(error);
    }
    SetBusy(false);
    dialog[control::kNext].enabled = done_;
    dialog.focus = done_ ? control::kNext : control::kCancel;
  }

  bool done_ = false;

 private:
  void SetBusy(bool busy) {
    dialog.busy = busy;
    for (int id : {control::kBack, control::kNext, control::kCancel})
      if (Control* button = dialog.Find(id)) button->enabled = !busy;
  }

  CBsrProgressView view_;
};

class SummaryPage : public WorkingPage {
 public:
  explicit SummaryPage(CWndMain& window) : WorkingPage(DialogId::Summary, window) {
    installation_.Plan();
  }

  void OnButton(int button) override {
    if (button == control::kBack || done_) return Leave<DialogId::Summary>(button);
    auto machine = app_.TakeMachine();
    if (!machine) return;
    if (!app_.AdoptInstallFolder())
      return Work(std::move(*machine), [this] {
        TryFolders(options_);  // Prepare skips this while another run holds the lock
        return installation_.Run();
      });
    // The install folder has changed, so the user sees the summary again. Other runs needn't wait
    // for that.
    machine.reset();
    app_.TellInstallFolder();
    window_.SwitchToPage(DialogId::Summary);
  }
};

class UninstallPage : public WorkingPage {
 public:
  explicit UninstallPage(CWndMain& window) : WorkingPage(DialogId::Uninstall, window) {}

  void OnButton(int) override {
    if (done_) return window_.Exit();
    CheckAdministrator();
    auto machine = app_.TakeMachine();
    if (!machine) return;
    ReadInstallFolders(options_);
    Work(std::move(*machine),
         [this] { return Removal(options_, app_.runReport).Run(app_.wasInstalled); });
    if (done_) dialog[control::kNext].text = GetText(message::kFinish);
  }
};

class FinishPage : public CDlgPage {
 public:
  explicit FinishPage(CWndMain& window) : CDlgPage(DialogId::Finish, window) {
    dialog.Check(control::kReadme, options_.readme);
  }

  void OnButton(int) override {
    const bool succeeded =
        app_.status == status::kSuccess || app_.status == status::kRestartRequired;
    if (app_.runReport.restartRequired && AskRestart())
      Restart();
    else if (dialog[control::kReadme].checked)
      OpenReadme();
    if (options_.errorMessages && succeeded)
      ShowMessage({GetText(message::kInstalled), Icon::Information});
    window_.Exit();
  }

 private:
  // A restart of the machine only applies its restart list: the host goes on running.
  void Restart() {
    auto machine = app_.TakeMachine();
    if (!machine) return;
    ApplyRestartOperations();
    const bool awaitsRestart = installation_.AwaitsRestart();
    if (!awaitsRestart && app_.status == status::kRestartRequired) app_.status = status::kSuccess;
    app_.StoreStatus();
    machine.reset();
    if (awaitsRestart) ShowMessage({GetText(message::kCannotShutDown), Icon::Warning});
  }

  void OpenReadme() {
    for (uint16_t language : {options_.setupLanguageId, kEnglish}) {
      const std::string file =
          AppendPath(options_.installFolder, kHelpFolder, HelpFileName(LanguageCode(language)));
      if (!FileExists(file)) continue;
      if (OpenDocument(file)) return;
      dialog.Check(control::kReadme, false);
      if (options_.errorMessages) ShowMessage({GetText(message::kCannotOpenHelp), Icon::Error});
      return;
    }
  }
};

}  // namespace

std::unique_ptr<CDlgPage> CreatePage(DialogId id, CWndMain& window) {
  switch (id) {
    case DialogId::Welcome:
      return std::make_unique<WelcomePage>(window);
    case DialogId::Languages:
      return std::make_unique<LanguagesPage>(window);
    case DialogId::Destination:
      return std::make_unique<DestinationPage>(window);
    case DialogId::Components:
      return std::make_unique<ComponentsPage>(window);
    case DialogId::Summary:
      return std::make_unique<SummaryPage>(window);
    case DialogId::Finish:
      return std::make_unique<FinishPage>(window);
    case DialogId::Uninstall:
      return std::make_unique<UninstallPage>(window);
    case DialogId::NextDisk:
    case DialogId::Restart:
    case DialogId::Exit:
    case DialogId::Overwrite:
    case DialogId::LockedFile:
    case DialogId::Waiting:
      break;  // questions.h asks these
  }
  std::abort();
}

}  // namespace dorwin
