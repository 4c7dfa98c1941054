#include "dialog_templates.h"

#include <algorithm>
#include <cstdlib>

#include "language_table.h"
#include "texts.h"

namespace dorwin {
namespace {

using enum ControlKind;
using namespace control;

Control Label(Rectangle place, std::string text) { return {Text, kUnnumbered, place, text}; }

Control Back() { return {Button, kBack, {171, 181, 50, 14}, "< &Back"}; }
Control Next() { return {DefaultButton, kNext, {225, 181, 50, 14}, "&Next >"}; }
Control Cancel() { return {Button, kCancel, {286, 181, 50, 14}, "Cancel"}; }

// Every page has the picture at its left and a line above its buttons.
DialogTemplate Page(std::vector<Control> controls) {
  controls.push_back({Picture, kUnnumbered, {6, 6, 95, 162}});
  controls.push_back({Line, kUnnumbered, {7, 173, 329, 1}});
  return {343, 202, "", std::move(controls)};
}

DialogTemplate WelcomePage() {
  return Page({
      {Icon, kUnnumbered, {116, 11, 20, 20}},
      {Text,
       kHeading,
       {146, 10, 176, 29},
       "Welcome to the DUVO-KEY Software Setup program. This program will install DUVO-KEY "
       "Software on your computer."},
      Label({114, 75, 222, 30},
            "Click »Cancel« to quit Setup and then close any programs you have running.\nClick "
            "»Next« to continue with the Setup program."),
      Label({114, 46, 222, 26},
            "It is strongly recommended that you exit all Windows programs (and the control panel) "
            "before running this Setup program."),
      {RightText, kVersion, {202, 162, 134, 8}, "Version %1"},
      Next(),
      Cancel(),
  });
}

DialogTemplate LanguagesPage() {
  constexpr int kOtherLanguages = std::ssize(kLanguages) - 1, kRowHeight = 134 / kOtherLanguages;
  std::vector<Control> controls = {{Text,
                                    kHeading,
                                    {114, 10, 200, 10},
                                    "Please select the languages that DUVO-KEY should support:"},
                                   {CheckBox, control::kEnglish, {127, 27, 163, 8}, "English"}};
  for (int i = 0; i < kOtherLanguages; ++i) {
    controls.push_back({.kind = CheckBox,
                        .id = kFirstLanguage + i,
                        .place = {127, 27 + (i + 1) * kRowHeight, 163, 8},
                        .text = "Language" + std::to_string(i + 1),
                        .visible = false});
  }
  controls.insert(controls.end(), {Back(), Next(), Cancel()});
  return Page(std::move(controls));
}

DialogTemplate DestinationPage() {
  return Page({
      Label({114, 10, 200, 17}, "Setup will install the DUVO-KEY Tools in the following folder."),
      {Group, kUnnumbered, {114, 127, 219, 26}, " Destination Folder "},
      Label({114, 29, 200, 17}, "To install to this folder, click »Next«."),
      Label({114, 47, 200, 17},
            "To install to a different folder, click »Browse« and select another folder."),
      Label({114, 67, 200, 17},
            "You can choose not to install the DUVO-KEY tools by clicking »Cancel« to exit Setup."),
      {Edit, kFolder, {118, 136, 155, 12}},
      {Button, kBrowse, {279, 135, 50, 14}, "&Browse..."},
      Back(),
      Next(),
      Cancel(),
  });
}

DialogTemplate ComponentsPage() {
  return Page({
      Label({114, 6, 200, 10}, "Select the DUVO-KEY components you like to install:"),
      {CheckBox, kServer, {114, 22, 200, 8}, "32 bit VaRur/ZaVAV Network Server"},
      {CheckBox, kService, {126, 34, 183, 8}, "Install as NT service with autostart"},
      {CheckBox, kNetwareServer, {114, 46, 200, 8}, "VaRur Network Server for Novell Netware"},
      {CheckBox, kMonitor32, {114, 58, 200, 8}, "ZaVAV/VaRur Network Monitor (32 bit)"},
      {CheckBox, kMonitor16, {114, 70, 200, 8}, "VaRur Network Monitor (16 bit)"},
      {CheckBox, kAdditionalTools, {114, 82, 200, 8}, "Additional DUVO-KEY Tools"},
      Label({114, 129, 200, 24},
            "Once you have selected the components you wish to install, press the »Next« button to "
            "complete the installation."),
      Back(),
      Next(),
      Cancel(),
  });
}

DialogTemplate SummaryPage() {
  return Page({
      {Text,
       kHeading,
       {114, 10, 200, 16},
       "If you press »Next« the following tasks will be performed:"},
      {TextView, kProgress, {114, 30, 220, 137}},
      Back(),
      Next(),
      Cancel(),
  });
}

DialogTemplate FinishPage() {
  return Page({
      {Text, kHeading, {114, 10, 222, 16}, "DUVO-KEY Software Setup is complete."},
      {Text,
       kReadmeHint,
       {115, 29, 221, 19},
       "Setup can launch the Readme help file with the latest product informations."},
      {CheckBox, kReadme, {116, 59, 173, 13}, "Yes, I want to view the Readme text now."},
      {Text, kFinishHint, {114, 140, 215, 10}, "Click »Finish« to complete Setup."},
      {DefaultButton, kFinish, {225, 181, 50, 14}, "&Finish"},
  });
}

DialogTemplate UninstallPage() {
  return Page({
      {Text,
       kHeading,
       {114, 10, 220, 24},
       "It is strongly recommended that you close all programs that use the DUVO-KEY driver and "
       "the control panel before starting the uninstall process."},
      {Text,
       kUninstallHint,
       {114, 36, 200, 18},
       "Click »Next« to remove the DUVO-KEY software from your computer."},
      {TextView, kProgress, {114, 60, 220, 107}},
      Next(),
      Cancel(),
  });
}

DialogTemplate OverwriteDialog() {
  std::vector<Control> controls = {
      Label({7, 6, 202, 8}, "DUVO-KEY Setup is about to overwrite the profile setting"),
      {ValueView, kSettingName, {12, 17, 197, 10}},
      Label({7, 27, 132, 8}, "that currently contains the value"),
      {ValueView, kCurrentValue, {12, 37, 197, 10}},
      Label({7, 47, 132, 8}, "with the new value"),
      {ValueView, kNewValue, {12, 57, 197, 10}},
      Label({7, 67, 202, 8}, "Do you want to overwrite the current value?"),
      {Button, ButtonOf(Answer::Yes), {7, 82, 46, 14}, "&Yes"},
      {Button, ButtonOf(Answer::YesToAll), {59, 82, 46, 14}, "Yes to &All"},
      {DefaultButton, ButtonOf(Answer::No), {111, 82, 46, 14}, "&No"},
      {Button, ButtonOf(Answer::NoToAll), {163, 82, 46, 14}, "No To A&ll"},
  };
  return {216, 103, "DUVO-KEY Setup", std::move(controls)};
}

DialogTemplate NextDiskDialog() {
  std::vector<Control> controls = {
      {Icon, kUnnumbered, {19, 11, 20, 20}},
      {Text,
       kDiskPrompt,
       {56, 9, 190, 42},
       "Please insert the next disk, Disk %d. If the files on this disk can be found in another "
       "location, for example, in another drive, enter its full path."},
      Label({11, 48, 183, 8}, "Path:"),
      {Edit, kDiskPath, {11, 59, 183, 12}},
      {Button, kBrowse, {199, 59, 50, 13}, "&Browse..."},
      {Line, kUnnumbered, {11, 80, 238, 1}},
      {DefaultButton, ButtonOf(Answer::Ok), {144, 85, 50, 14}, "OK"},
      {Button, ButtonOf(Answer::Cancel), {199, 85, 50, 14}, "Cancel"},
  };
  return {254, 103, "Setup Needs The Next Disk", std::move(controls)};
}

DialogTemplate RestartDialog() {
  std::vector<Control> controls = {
      Label({10, 10, 216, 36},
            "Setup has finished copying files to your computer.  Before you can use the program, "
            "you must restart Windows.\n\n Choose one of the following options and click »OK« to "
            "finish setup."),
      {RadioButton, kRestartNow, {29, 49, 200, 12}, "Yes, I want to restart my computer now."},
      {RadioButton, kRestartLater, {29, 65, 200, 12}, "No, I will restart my computer later."},
      {DefaultButton, ButtonOf(Answer::Ok), {177, 86, 50, 14}, "OK"},
  };
  return {237, 108, "Restart Windows", std::move(controls)};
}

DialogTemplate ExitDialog() {
  std::vector<Control> controls = {
      Label({10, 10, 210, 18},
            "Setup is not complete.  If you quit the Setup program now, the software will not be "
            "installed."),
      Label({10, 35, 210, 18},
            "You may run the Setup program at a later time to complete the installation."),
      Label({10, 58, 210, 25},
            "To continue installing the software, click »Resume«. To quit the Setup program, click "
            "»Exit Setup«."),
      {DefaultButton, ButtonOf(Answer::Ok), {116, 92, 50, 14}, "&Resume"},
      {Button, ButtonOf(Answer::Cancel), {169, 92, 50, 14}, "E&xit Setup"},
  };
  return {230, 114, "Exit Setup", std::move(controls)};
}

DialogTemplate LockedFileDialog() {
  std::vector<Control> controls = {
      {Text,
       kHeading,
       {4, 7, 216, 40},  // a long path takes up to three lines
       "It seems that the file\n    %s\nis still in use by another application."},
      Label({9, 50, 208, 10}, "Choose one of the following options and click »OK« to proceed."),
      {RadioButton, ButtonOf(Answer::Retry), {20, 61, 190, 10}, "&Retry file operation."},
      {RadioButton,
       ButtonOf(Answer::Ignore),
       {20, 78, 190, 10},
       "&Ignore, Setup will replace file at system startup"},
      Label({32, 88, 179, 8}, "(reboot required)."),
      {RadioButton, ButtonOf(Answer::Abort), {20, 101, 190, 10}, "&Abort Setup."},
      {DefaultButton, ButtonOf(Answer::Ok), {169, 111, 50, 14}, "OK"},
  };
  return {225, 130, "File is locked", std::move(controls)};
}

DialogTemplate WaitingDialog() {
  std::vector<Control> controls = {
      {Icon, kUnnumbered, {10, 11, 20, 20}},
      {Text, kHeading, {42, 10, 186, 42}},
      {DefaultButton, ButtonOf(Answer::Cancel), {178, 58, 50, 14}, "Cancel"},
  };
  return {237, 80, "Please Wait", std::move(controls)};
}

DialogTemplate EnglishTemplate(DialogId id) {
  switch (id) {
    case DialogId::NextDisk:
      return NextDiskDialog();
    case DialogId::Restart:
      return RestartDialog();
    case DialogId::Exit:
      return ExitDialog();
    case DialogId::Destination:
      return DestinationPage();
    case DialogId::Components:
      return ComponentsPage();
    case DialogId::Welcome:
      return WelcomePage();
    case DialogId::Summary:
      return SummaryPage();
    case DialogId::Finish:
      return FinishPage();
    case DialogId::Uninstall:
      return UninstallPage();
    case DialogId::Overwrite:
      return OverwriteDialog();
    case DialogId::Languages:
      return LanguagesPage();
    case DialogId::LockedFile:
      return LockedFileDialog();
    case DialogId::Waiting:
      return WaitingDialog();
  }
  std::abort();
}

}  // namespace

DialogTemplate LoadDialogTemplate(DialogId id) {
  DialogTemplate dialog = EnglishTemplate(id);
  auto translation = TranslatedDialog(static_cast<int>(id));
  if (!translation) return dialog;
  if (!translation->caption.empty()) dialog.caption = translation->caption;
  auto& unused = translation->controls;
  std::erase_if(unused, [](auto& entry) { return entry.text.empty(); });
  for (Control& control : dialog.controls) {
    const auto found = std::ranges::find(unused, control.id, &DialogTexts::Control::id);
    if (control.text.empty() || found == unused.end()) continue;
    control.text = found->text;
    unused.erase(found);
  }
  return dialog;
}

}  // namespace dorwin
