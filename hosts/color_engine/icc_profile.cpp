/*
 * Makes ICC profiles with Little CMS from raw bytes, calibration values or a press description.
 * Each way ends in the one constructor, which takes over the handle, writes out the profile's
 * bytes if none came with it, and numbers the profile. The numbers come from one atomic counter,
 * so that threads never draw the same one.
 */
#include "icc_profile.h"

#include <atomic>

#include "press_model.h"

namespace color_engine {
namespace {

// Counting up comes before use, so the first number drawn is 1 and 0 stays free for XYZ profiles,
// which all share it.
constexpr uint64_t kSerialOfXYZ = 0;
constinit std::atomic<uint64_t> latestSerial = kSerialOfXYZ;

using ToneCurve = std::unique_ptr<cmsToneCurve, decltype(&cmsFreeToneCurve)>;

ToneCurve GammaCurve(double gamma) {
  Require(gamma > 0);
  return {Require(cmsBuildGamma(nullptr, gamma)), cmsFreeToneCurve};
}

// Brightness is dropped, as Y is always 1: 0.9642, 1, 0.8249 add up to 2.7891 and give x = 0.3457,
// y = 0.3585.
cmsCIExyY Chromaticity(const double* xyz) {
  const double sum = xyz[0] + xyz[1] + xyz[2];
  Require(sum > 0);
  return {xyz[0] / sum, xyz[1] / sum, 1};
}

}  // namespace

IccProfile::IccProfile(cmsHPROFILE handle, std::vector<uint8_t> bytes)
    : handle_(Require(handle), cmsCloseProfile), bytes_(std::move(bytes)), serial_(++latestSerial) {
  if (!bytes_.empty()) return;
  cmsUInt32Number size = 0;
  // Without a buffer the call only reports the size needed; the second call fills it.
  Require(cmsSaveProfileToMem(handle, nullptr, &size));
  bytes_.resize(size);
  Require(cmsSaveProfileToMem(handle, bytes_.data(), &size));
}

IccProfile::Ptr IccProfile::FromBytes(std::span<const uint8_t> bytes) {
  std::vector<uint8_t> copy(bytes.begin(), bytes.end());
  cmsHPROFILE handle =
      cmsOpenProfileFromMem(copy.data(), static_cast<cmsUInt32Number>(copy.size()));
  return std::make_shared<IccProfile>(handle, std::move(copy));
}

IccProfile::Ptr IccProfile::XYZ() {
  auto profile = std::make_shared<IccProfile>(cmsCreateXYZProfile());
  profile->serial_ = kSerialOfXYZ;
  return profile;
}

IccProfile::Ptr IccProfile::Calibrated(const TEQCalGray& cal) {
  Require(cal.white[1] > 0);  // a gray profile's white is always that of the connection space
  return std::make_shared<IccProfile>(
      cmsCreateGrayProfile(cmsD50_xyY(), GammaCurve(cal.gamma).get()));
}

IccProfile::Ptr IccProfile::Calibrated(const TEQCalRGB& cal) {
  const cmsCIExyY white = Chromaticity(cal.white);
  const cmsCIExyYTRIPLE primaries{Chromaticity(cal.matrix), Chromaticity(cal.matrix + 3),
                                  Chromaticity(cal.matrix + 6)};
  const ToneCurve red = GammaCurve(cal.gamma[0]), green = GammaCurve(cal.gamma[1]),
                  blue = GammaCurve(cal.gamma[2]);
  // These pointers are borrowed: the curves above must outlive the call below.
  cmsToneCurve* const curves[] = {red.get(), green.get(), blue.get()};
  return std::make_shared<IccProfile>(cmsCreateRGBProfile(&white, &primaries, curves));
}

IccProfile::Ptr IccProfile::Calibrated(const TEQCalLab& cal) {
  const cmsCIExyY white = Chromaticity(cal.white);
  return std::make_shared<IccProfile>(cmsCreateLab2Profile(&white));
}

// Keeps the latest profile: documents name one press again and again, and its inks take
// milliseconds to find.
IccProfile::Ptr IccProfile::Calibrated(const TEQCalCMYK& cal) {
  thread_local TEQCalCMYK latest;
  thread_local Ptr profile;
  if (!profile || !IsSamePress(cal, latest)) {
    // Made before `latest` changes: if this throws, the old description and the old profile still
    // match. Each thread has its own pair, so no lock is needed.
    profile = std::make_shared<IccProfile>(NewPressProfile(cal));
    latest = cal;
  }
  return profile;
}

size_t ComponentsOf(uint32_t space) {
  if (space == TEQSpaceGray) return 1;
  if (space == TEQSpaceCMYK) return 4;
  Require(space == TEQSpaceRGB || space == TEQSpaceLab || space == TEQSpaceXYZ);
  return 3;
}

}  // namespace color_engine
