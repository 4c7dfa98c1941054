// The modal dialogs that ask something in the middle of a run. Closing one answers it with Cancel.
#pragma once

#include <functional>
#include <string>

#include "dialog_templates.h"

namespace dorwin {

// Yes, No, YesToAll, NoToAll or Cancel.
Answer AskOverwrite(const std::string& setting, const std::string& currentValue,
                    const std::string& newValue);

// True, with the path that the user entered, unless cancelled.
bool AskNextDisk(int disk, std::string& path);

// True for "restart now".
bool AskRestart();

// True when the user wants to leave the setup.
bool AskExitSetup();

// Tells that another run of the setup is at work, until `isOver`, which is asked several times a
// second, returns true. False when the user gives up first.
bool WaitForOtherSetup(const std::function<bool()>& isOver);

// Retry, Ignore (replace at the next start), Abort or Cancel.
Answer AskLockedFile(const std::string& path);

}  // namespace dorwin
