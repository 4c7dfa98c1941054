// ICC profiles, read from bytes or built from calibration records. Whatever can't be made throws
// EngineFailure.
#pragma once

#include <lcms2.h>

#include <memory>
#include <span>
#include <stdexcept>
#include <vector>

#include "olm_color_engine.h"
#include "transform_store.h"

namespace color_engine {

class EngineFailure : public std::exception {};

// Returns the value, or throws EngineFailure if it is null or false.
template <typename T>
T Require(T result) {
  if (!result) throw EngineFailure();
  return result;
}

class IccProfile {
 public:
  using Ptr = std::shared_ptr<const IccProfile>;

  static Ptr FromBytes(std::span<const uint8_t> bytes);
  static Ptr XYZ();
  static Ptr Calibrated(const TEQCalGray& cal);
  static Ptr Calibrated(const TEQCalRGB& cal);
  static Ptr Calibrated(const TEQCalLab& cal);  // the range makes no difference
  static Ptr Calibrated(const TEQCalCMYK& cal);

  // Takes ownership of the handle. Without bytes, saves the profile to get them.
  explicit IccProfile(cmsHPROFILE handle, std::vector<uint8_t> bytes = {});

  cmsHPROFILE Handle() const { return handle_.get(); }
  uint32_t Space() const { return cmsGetColorSpace(Handle()); }
  std::span<const uint8_t> Bytes() const { return bytes_; }
  // A number that no other profile ever has, except that all profiles of XYZ() share one.
  uint64_t Serial() const { return serial_; }
  TransformStore& Transforms() const { return transforms_; }

 private:
  std::unique_ptr<void, decltype(&cmsCloseProfile)> handle_;
  std::vector<uint8_t> bytes_;
  uint64_t serial_;
  mutable TransformStore transforms_;
};

// The number of components of Gray, RGB, CMYK, Lab or XYZ; fails for any other space.
size_t ComponentsOf(uint32_t space);

}  // namespace color_engine
