// Services, drivers and devices. Nothing of them runs: they are records in the registry.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "system_error_code.h"
#include "version_record.h"

namespace dorwin {

inline constexpr char kServicesKey[] = "HKEY_LOCAL_MACHINE\\System\\CurrentControlSet\\Services";

enum class ServiceType : uint32_t { KernelDriver = 1, OwnProcess = 0x10, Interactive = 0x110 };
enum class StartType : uint32_t { Boot, System, Automatic, OnDemand };
enum class RunState : uint32_t {
  Stopped = 1,
  StartPending,
  StopPending,
  Running,
  ContinuePending,
  PausePending,
  Paused,
};

// The key of the service's name below kServicesKey, with the values `Type`, `Start`,
// `ErrorControl`, `ImagePath`, `DisplayName` and `State`.
struct ServiceRecord {
  ServiceType type = ServiceType::OwnProcess;
  StartType start = StartType::OnDemand;
  std::string imagePath;
  std::string displayName;
  RunState state = RunState::Stopped;
};

std::optional<ServiceRecord> FindService(std::string_view name);
SystemError CreateService(std::string_view name, const ServiceRecord& record);
SystemError DeleteService(std::string_view name);
// Deletes the record of a service that can't be stopped: the service ends with the machine's next
// start, which doesn't start it again. Stored by the next commit.
void ForgetService(std::string_view name);
// Takes effect at once, unless the state is pending: only the process that wrote such a state ends
// it.
SystemError ControlService(std::string_view name, RunState wanted);

// A device is a key with the value `DeviceDesc`, at any depth below one of the two `Enum` keys.
struct Device {
  std::string key;
  std::string description;
};

std::vector<Device> ListDevices();
SystemError RemoveDevice(const Device& device);

// The version of a VxD that is loaded: the four words of the binary value `LoadedVersion` in its
// key below "Vxd".
std::optional<Version> LoadedVxdVersion(std::string_view name);

}  // namespace dorwin
