/*
 * Does and undoes what drivers and self-registering libraries need beyond their file: the kernel
 * service, the driver INF, and the calls of a library's own registration functions.
 * CInstallFile::Install and Uninstall enter through OnInstall and OnUninstall, and the helpers
 * above the classes do the work and turn failures into CInstallException. Both INF classes write
 * and remove the same file in the INF folder, through the same two helpers. Work that has to wait
 * for the next start doesn't fail but sets restartNeeded. The order inside a hook matters: old
 * devices and INF files go before a new INF is written.
 */
#include "install_classes.h"

#include <chrono>
#include <cstdio>

#include "desktop.h"
#include "file_copy.h"
#include "file_record.h"
#include "file_version.h"
#include "finder.h"
#include "machine.h"
#include "paths.h"
#include "processes.h"
#include "restart_changes.h"
#include "restart_list.h"
#include "service.h"
#include "settings.h"
#include "system_helpers.h"

namespace dorwin {
namespace {

using State = CBsrService::State;

constexpr char kInfName[] = "DUVOKEY.INF";
constexpr char kDriverName[] = "DUVOKEY";
constexpr char kVxdName[] = "DuvoKey";
// Used for two purposes: to recognise the system's OEM copies of the INF and to delete the class
// keys. An id added here extends both.
constexpr std::string_view kClassGuids[] = {"{E6B07C3D-24F1-4A98-9C15-73D8AF260B4E}",
                                            "{A3C85F12-6E7D-49B0-8F24-D1B6079E3A5C}"};

std::string InfFolder() { return AppendPath(WindowsFolder(), "INF"); }

ServiceDescriptor DriverService(std::string name, std::string file, std::string displayName) {
  return {.name = std::move(name),
          .file = std::move(file),
          .displayName = std::move(displayName),
          .type = ServiceType::KernelDriver,
          .start = StartType::Automatic,
          .keepFile = true,
          .timeout = std::chrono::seconds(6)};
}

// The try block spans the whole function, so a failure in making the service object is converted
// like one in SetState. The error code becomes the second text of the exception, as a decimal
// number.
void WalkKernelDriver(const std::string& file, State target, bool restart,
                      InstallCode failure) try {
  CBsrService(DriverService(kDriverName, file, "DUVO-KEY Kernel Driver")).SetState(target, restart);
} catch (const CBsrException& error) {
  throw CInstallException(failure, file, std::to_string(error.code));
}

void WriteDriverInf(const std::string& driver) {
  const std::string path = DriverInfPath();
  const std::string_view text = DriverInfText();
  MakeFolder(InfFolder());
  // The claim comes first because it compares the file that is there with the old record.
  // CommitOwners then commits the registry as a whole, and with it the claim, before SetAside or
  // the writing touches the file.
  const Holder holder = ClaimPath(path, MarkOfText(text));
  CInstallFile::CommitOwners();
  if (holder == Holder::Other) SetAside(path);
  SetReadOnly(path, false);
  if (Failed(WriteWholeFile(path, text))) {
    // Puts back the foreign INF that may have been set aside above, so that a failed write doesn't
    // leave its owner without it.
    GiveBack(path);
    throw CInstallException(InstallCode::CannotInstall, driver, kInfName);
  }
  // RemoveOldInfFiles may have scheduled this path for deletion at the next start, as it does when
  // a device INF in use is being renewed. Without the cancellation, the restart would delete the
  // INF just written.
  CancelRestartOperations(path);
}

// Windows 95 alone takes the VxD from the INF.
bool NeedsVxdInf() {
  const CBsrOsInfo system = GetOsInfo();
  return !system.Is98OrLater() && !system.IsBefore4();
}

// The system keeps copies of installed INF files as OEMn.inf, with a compiled twin OEMn.pnf.
class OemInfRemover : public CBsrFinder {
  // An INF that can't be read counts as foreign and stays. The network class isn't the key's own,
  // so there the provider must match too. It is compared in the form that the INF contains, a
  // %name% not yet replaced from the INF's strings.
  static bool BelongsToKey(const std::string& path) try {
    constexpr std::string_view kNetworkServiceClass = "{4d36e976-e325-11ce-bfc1-08002be10318}";
    CBsrSettings inf;
    inf.UseProfile(path);
    inf.Select("Version");
    const std::string guid = inf.ReadString("ClassGUID");
    return std::ranges::count(kClassGuids, guid) != 0 ||
           (guid == kNetworkServiceClass && inf.ReadString("Provider") == "%DUVO%");
  } catch (const CBsrException&) {
    return false;
  }

  void OnFile(const std::string& path) override {
    if (!BelongsToKey(path)) return;
    DeleteNowOrAtRestart(path);
    // The compiled twin goes with its source: for OEM3.inf that is OEM3.pnf. Whether either
    // deletion has to wait doesn't influence the result of RemoveOldInfFiles.
    DeleteNowOrAtRestart(PathPart(path, kAllButExtension) + ".pnf");
  }
};

// False when the driver's INF is in use, and waits for the restart.
bool RemoveOldInfFiles() {
  for (const char* name :
       {"OTHER\\DUVOKEY.INF", "OTHER\\DUVO-SYSTEMSDUVOKEY.INF", "OTHER\\DUVO-SYSTEMSDUVO-S~1.INF",
        "OTHER\\DUVO-SYSTEMS AGDUVOKEY.INF", "DUVOKEY.PNF"})
    DeleteNowOrAtRestart(AppendPath(InfFolder(), name));
  // A missing or foreign INF counts as gone and isn't deleted. The holder has to be asked before
  // GiveBack, which may put a foreign file under this name.
  const bool isGone = HolderOf(DriverInfPath()) != Holder::Setup ||
                      DeleteNowOrAtRestart(DriverInfPath()) == Deletion::Done;
  GiveBack(DriverInfPath());
  if (GetOsInfo().Is2000OrLater()) {
    OemInfRemover remover;
    remover.Start({InfFolder(), true, {{"OEM*.inf"}}}, {});
    remover.Run();
  }
  return isGone;
}

// On NT the ids lie under Control\Class, elsewhere under Services\Class. The results of the
// deletions are ignored, so a key that doesn't exist is no failure.
void RemoveClassKeys() {
  const std::string classes = AppendPath("HKEY_LOCAL_MACHINE\\SYSTEM\\CurrentControlSet",
                                         GetOsInfo().isNT ? "Control" : "Services", "Class");
  for (std::string_view guid : kClassGuids) DeleteKeyTree(AppendPath(classes, guid));
}

// Returns whether there were any.
bool RemoveKeyDevices(const std::string& driver) {
  // Goes by the start of the description: "duvo-box 2" matches, "My DUVO-BOX" doesn't. The first
  // device that can't be removed ends the walk with an exception, and the devices before it stay
  // removed.
  bool removed = false;
  for (const Device& device : ListDevices()) {
    if (!platform::StartsWithIgnoringCase(device.description, "DUVO-BOX") &&
        !platform::StartsWithIgnoringCase(device.description, kCompanyName))
      continue;
    if (Failed(RemoveDevice(device)))
      throw CInstallException(InstallCode::CannotUninstall, driver, "SetupDiRemoveDevice");
    removed = true;
  }
  return removed;
}

void CallServerFunction(const std::string& library, const char* function, InstallCode failure) {
  using Clock = std::chrono::steady_clock;
  constexpr std::chrono::seconds kLongestWait(45);
  const auto limit = Clock::now() + kLongestWait;
  // After the user has closed the window, the rollback still has to register an old library again:
  // only closing it during the call ends the call.
  const bool wasClosed = CloseRequested();
  // CallLibrary asks the function passed to it whether to go on waiting. If the window was closed
  // before the call, just the 45 seconds end the wait; otherwise closing it ends the wait as well.
  const auto [outcome, result] = CallLibrary(library, function, [&] {
    PumpMessages();
    return (wasClosed || !CloseRequested()) && Clock::now() < limit;
  });
  if (outcome == LibraryCall::Outcome::GivenUp)
    throw CInstallException(failure, library, std::string(function) + " doesn't end");
  if (outcome == LibraryCall::Outcome::NotLoaded)
    throw CInstallException(failure, library, "LoadLibrary");
  if (outcome != LibraryCall::Outcome::Returned)
    throw CInstallException(failure, library, function);
  // The result is an HRESULT: negative values are failures, while 0 and success codes such as 1
  // pass.
  if (result >= 0) return;
  // Room for eight hexadecimal digits and the final null: -2147467259 becomes "80004005".
  char digits[9];
  std::snprintf(digits, sizeof digits, "%x", static_cast<unsigned>(result));
  throw CInstallException(failure, library, digits);
}

}  // namespace

std::string DriverInfPath() { return AppendPath(InfFolder(), kInfName); }

bool CInstallKernelDriver::IsForeignOneInstalled() const { return HasKernelDriverService(); }

bool CInstallKernelDriver::IsInstalled() const { return HasKernelDriverService(); }

void CInstallKernelDriver::OnInstall() {
  // Has to be asked before the walk, which may create the service. If OnInstall throws, Install
  // doesn't note the step and Rollback won't call Uninstall, so a new service has to be cleared
  // away here. One that existed before is left.
  const bool isNew = !HasKernelDriverService();
  try {
    WalkKernelDriver(TargetPath(), State::Running, true, InstallCode::CannotInstall);
  } catch (const CInstallException&) {
    if (isNew) ForgetService(kDriverName);  // the service may have been created, but not started
    throw;
  }
}

void CInstallKernelDriver::OnUninstall() {
  // A driver that can't be stopped would make the walk to NotInstalled fail, so just its service
  // entry is dropped.
  if (mustStayLoaded) return ForgetService(kDriverName);
  WalkKernelDriver(TargetPath(), State::NotInstalled, false, InstallCode::CannotUninstall);
}

// Where the VxD needs no INF there is nothing to miss, so the answer is true. Elsewhere an INF
// that will be deleted at the next start counts as missing.
bool CInstallDriverInf::IsInstalled() const {
  return !NeedsVxdInf() || !FileAfterRestart(DriverInfPath()).empty();
}

void CInstallDriverInf::OnInstall() {
  if (NeedsVxdInf()) WriteDriverInf(TargetPath());
}

void CInstallDriverInf::OnUninstall() {
  if (!GetOsInfo().Is95()) return;
  // A key that is already gone is no failure, so that the removal can be repeated after it stopped
  // halfway.
  const SystemError error = DeleteKeyTree(AppendPath(kServicesKey, "Vxd", kVxdName));
  if (Failed(error) && error != SystemError::FileNotFound)
    throw CInstallException(InstallCode::CannotUninstall, TargetPath(), "RegDeleteKey");
  restartNeeded |= !RemoveOldInfFiles();
  RemoveClassKeys();
}

bool CInstallDeviceInf::IsInstalled() const { return !FileAfterRestart(DriverInfPath()).empty(); }

// The removal may schedule the old INF's deletion, and WriteDriverInf cancels it. The other order
// would delete the new INF. An installation can therefore set restartNeeded too.
void CInstallDeviceInf::OnInstall() {
  OnUninstall();
  WriteDriverInf(TargetPath());
}

void CInstallDeviceInf::OnUninstall() {
  // Devices go first: if one can't be removed, the exception leaves the INF files and class keys
  // as they are.
  if (RemoveKeyDevices(TargetPath()) && GetOsInfo().Is98OrLater()) restartNeeded = true;
  restartNeeded |= !RemoveOldInfFiles();
  RemoveClassKeys();
  // Failing to remove this second service asks for a restart instead of failing the step. The |=
  // evaluates its right side even when restartNeeded is already true, so the removal isn't
  // skipped.
  restartNeeded |= !Succeeds([&] {
    CBsrService(DriverService("DUVOKEY2", TargetPath(), "")).SetState(State::NotInstalled);
  });
}

// A library can't be asked whether it is registered. One that the setup has put there is. A copy of
// the package's library that the user has put there may not be, and registering it again does no
// harm.
bool CInstallSelfRegister::IsInstalled() const {
  // False just for a file that isn't the setup's own and has the source's content. The digests are
  // compared only if the first test fails.
  return HolderOf(TargetPath()) == Holder::Setup || !EqualsSource();
}

void CInstallSelfRegister::OnInstall() {
  CallServerFunction(TargetPath(), "DllRegisterServer", InstallCode::CannotInstall);
}

void CInstallSelfRegister::OnUninstall() {
  CallServerFunction(TargetPath(), "DllUnregisterServer", InstallCode::CannotUninstall);
}

// Goes by the name alone: neither the service's file nor its state is looked at.
bool HasKernelDriverService() { return FindService(kDriverName).has_value(); }

// On NT no VxD is looked up, which counts as current. So does an installed file whose version
// can't be read, since no difference is proven then.
bool IsVxdCurrent() try {
  const auto loaded = GetOsInfo().isNT ? std::nullopt : LoadedVxdVersion(kVxdName);
  return !loaded || *loaded == CBsrFileVersion(AppendPath(SystemFolder(), "DUVOKEY.VXD"),
                                               CBsrFileVersion::TimeStamp::Allowed, "")
                                   .GetVersion();
} catch (const CBsrException&) {
  return true;
}

}  // namespace dorwin
