#include "service_manager.h"

#include "machine.h"

namespace dorwin {
namespace {

std::string KeyOf(std::string_view name) { return (std::string(kServicesKey) + '\\').append(name); }

bool IsPending(RunState state) {
  using enum RunState;
  return state == StartPending || state == StopPending || state == ContinuePending ||
         state == PausePending;
}

SystemError SetRunState(std::string_view name, RunState state) {
  MachineRegistry().SetNumber(KeyOf(name), "State", static_cast<uint32_t>(state));
  return CommitRegistry();
}

}  // namespace

std::optional<ServiceRecord> FindService(std::string_view name) {
  const platform::Registry& registry = MachineRegistry();
  const std::string key = KeyOf(name);
  const auto type = registry.GetNumber(key, "Type");
  if (!type) return std::nullopt;
  ServiceRecord record = {ServiceType{*type}, StartType::OnDemand,
                          registry.GetText(key, "ImagePath").value_or(""),
                          registry.GetText(key, "DisplayName").value_or("")};
  if (const auto start = registry.GetNumber(key, "Start")) record.start = StartType{*start};
  if (const auto state = registry.GetNumber(key, "State")) record.state = RunState{*state};
  return record;
}

SystemError CreateService(std::string_view name, const ServiceRecord& record) {
  constexpr uint32_t kNormalErrorControl = 1;
  if (FindService(name)) return SystemError::ServiceExists;
  platform::Registry& registry = MachineRegistry();
  const std::string key = KeyOf(name);
  if (name.empty() || !registry.CreateKey(key)) return SystemError::InvalidName;
  registry.SetNumber(key, "Type", static_cast<uint32_t>(record.type));
  registry.SetNumber(key, "Start", static_cast<uint32_t>(record.start));
  registry.SetNumber(key, "ErrorControl", kNormalErrorControl);
  registry.SetText(key, "ImagePath", record.imagePath);
  registry.SetText(key, "DisplayName", record.displayName);
  return SetRunState(name, record.state);
}

SystemError DeleteService(std::string_view name) {
  if (!FindService(name)) return SystemError::ServiceMissing;
  MachineRegistry().DeleteKey(KeyOf(name));
  return CommitRegistry();
}

void ForgetService(std::string_view name) { MachineRegistry().DeleteKey(KeyOf(name)); }

SystemError ControlService(std::string_view name, RunState wanted) {
  if (const SystemError error = CommitRegistry(); Failed(error)) return error;
  MachineRegistry().Reload();
  const auto record = FindService(name);
  if (!record) return SystemError::ServiceMissing;
  return IsPending(record->state) ? SystemError::None : SetRunState(name, wanted);
}

std::vector<Device> ListDevices() {
  const platform::Registry& registry = MachineRegistry();
  std::vector<std::string> keys = {"HKEY_LOCAL_MACHINE\\System\\CurrentControlSet\\Enum",
                                   "HKEY_LOCAL_MACHINE\\Enum"};
  std::vector<Device> devices;
  while (!keys.empty()) {
    const std::string key = std::move(keys.back());
    keys.pop_back();
    if (const auto text = registry.GetText(key, "DeviceDesc")) devices.push_back({key, *text});
    for (const std::string& name : registry.Subkeys(key)) keys.push_back(key + '\\' + name);
  }
  return devices;
}

SystemError RemoveDevice(const Device& device) {
  MachineRegistry().DeleteKey(device.key);
  return CommitRegistry();
}

std::optional<Version> LoadedVxdVersion(std::string_view name) {
  const auto* value = MachineRegistry().Find(KeyOf("Vxd\\").append(name), "LoadedVersion");
  if (!value || value->data.size() != 8) return std::nullopt;
  const platform::LittleEndianView words(value->data);
  return Version{words.U16(0), words.U16(2), words.U16(4), words.U16(6)};
}

}  // namespace dorwin
