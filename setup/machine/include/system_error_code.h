// The machine's error numbers, as messages show them.
#pragma once

namespace dorwin {

enum class SystemError {
  None = 0,
  FileNotFound = 2,
  PathNotFound = 3,
  TooManyOpenFiles = 4,
  AccessDenied = 5,
  InvalidHandle = 6,
  OutOfMemory = 8,
  InvalidData = 13,
  InvalidDrive = 15,
  WriteProtected = 19,
  UnknownUnit = 20,
  NotReady = 21,
  BadChecksum = 23,
  SeekFailed = 25,
  UnknownFormat = 26,
  SectorNotFound = 27,
  WriteFault = 29,
  ReadFault = 30,
  GeneralFailure = 31,
  InUse = 32,
  Locked = 33,
  WrongDisk = 34,
  DiskFull = 112,
  InvalidName = 123,
  FolderNotEmpty = 145,
  AlreadyExists = 183,
  ServiceMissing = 1060,
  ServiceBusy = 1061,
  ServiceExists = 1073,
  FileReadOnly = 6009,
};

constexpr bool Failed(SystemError error) { return error != SystemError::None; }

// The number for an errno of the host.
SystemError SystemErrorOf(int hostError);

}  // namespace dorwin
