// The identity of the program: its names, its version and the data compiled into it.
#pragma once

#include <string_view>

namespace dorwin {

inline constexpr char kApplicationName[] = "Setup";
inline constexpr char kMessagePrefix[] = "NQ";
inline constexpr char kProductName[] = "DUVO-KEY";
inline constexpr char kCompanyName[] = "DUVO-SYSTEMS";
inline constexpr char kPublisher[] = "DUVO-SYSTEMS AG";
inline constexpr char kWebAddress[] = "https://www.duvo-systems.example";

// The name that the program's language modules carry, and that of its installed copy.
inline constexpr char kInternalName[] = "Dorwin32";
inline constexpr char kProgramFile[] = "DORWIN32.EXE";

inline constexpr int kMajorVersion = 3, kMinorVersion = 10;
inline constexpr char kVersionNumber[] = "3.10";
inline constexpr char kVersionText[] = "Version 3.10 of 2001-Sep-27";

// The tag of the version records in the product's files (version_record.h).
inline constexpr char kVersionTag[] = "duvo";

// The content of DUVOKEY.INF.
std::string_view DriverInfText();

}  // namespace dorwin
