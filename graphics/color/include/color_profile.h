// Colour profiles: what the numbers of a calibrated space look like. A profile holds objects of the
// colour engine. Without an engine it only says what a space is, and conversions use the fixed
// formulas of the device families.
#pragma once

#include <array>
#include <optional>
#include <span>

#include "engine_client.h"
#include "olm_profile.h"
#include "zev_holders.h"

namespace olm {

class ColorProfile : public OLMObject {
 public:
  // ---- Making; what the engine refuses throws OLMInternalException ----
  explicit ColorProfile(const OLMCalGray& cal);
  explicit ColorProfile(const OLMCalRGB& cal);
  explicit ColorProfile(const OLMCalCMYK& cal);
  explicit ColorProfile(const OLMCalLab& cal);
  // With a second profile this is a proofing profile, which has the family of the second.
  ColorProfile(int32_t intent, OLMTEQProfile first, OLMTEQProfile second = {},
               BlackPointMode blackPoint = BlackPointMode::NotGiven);
  // Transforms from XYZ, by intent code; any may be empty. The first may lead to XYZ instead.
  ColorProfile(int32_t intent, const std::array<OLMTEQTransform, 4>& transforms);
  // A profile that `owns` deletes the OPP profile and frees the cell in its destructor. If this
  // constructor throws, both stay the caller's.
  ColorProfile(int32_t intent, OPPProfile** cell, bool owns);
  // Reads an ICC profile from the stream's present position.
  static Ref<ColorProfile> FromData(int32_t intent, const zev::CZEVPositionableStream& stream);
  ~ColorProfile() override;

  // ---- Reading ----
  ColorFamily GetColorSpaceFamily() const { return family_; }
  int GetNumComponents() const { return components_; }
  // How many of the first components count light, not ink: of an OPP profile, those of an additive
  // process space.
  int AdditiveComponents() const { return additiveComponents_; }
  int32_t GetIntent() const { return intent_; }
  BlackPointMode GetBPCMode() const { return blackPoint_; }
  std::span<const float> GetCalData() const { return calData_; }  // the record, if there was one
  const OLMTEQProfile& GetProfileRef() const { return first_; }
  const OLMTEQProfile& GetProfile2Ref() const { return second_; }
  bool IsTransform() const { return isTransform_; }
  bool IsOPP() const { return oppCell_; }
  OPPProfile** GetOPPProfile() const { return oppCell_; }

  // Made of the same calibration, or of the same objects of the engine.
  bool Equal(const ColorProfile& other) const;
  // Equal, and with the same intent and black-point mode.
  bool SameUse(const ColorProfile& other) const {
    return Equal(other) && intent_ == other.intent_ && blackPoint_ == other.blackPoint_;
  }

  // ---- Transforms; the getters throw when there is none ----
  const OLMTEQTransform& GetSrcTEQTrans() const;             // to XYZ
  const OLMTEQTransform& GetTEQTrans(int32_t intent) const;  // from XYZ; empty if it was set so
  void SetSrcTEQTrans(OLMTEQTransform transform) { source_ = std::move(transform); }
  void SetTEQTrans(int32_t intent, OLMTEQTransform transform);
  // The transform from XYZ through the first profile to the second. It is kept as that of the
  // intent.
  const OLMTEQTransform& GetSimulationTransform(int32_t intent);
  // Makes a transform between XYZ and `device`, with this profile's black-point mode. `extra`,
  // unless it is empty, is appended on the device's side.
  OLMTEQTransform MakeXYZTransform(const OLMTEQProfile& device, const OLMTEQTransform& extra,
                                   bool toDevice, int32_t intent) const;

 private:
  template <typename Record>
  ColorProfile(ColorFamily family, const Record& cal);
  void SetFamily(ColorFamily family);

  ColorFamily family_ = ColorFamily::DeviceN;
  int components_ = 0, additiveComponents_ = 0;
  int32_t intent_ = TEQPerceptual;
  BlackPointMode blackPoint_ = BlackPointMode::NotGiven;
  bool isTransform_ = false;
  Vector<float> calData_;
  OLMTEQProfile first_, second_;
  OLMTEQTransform source_;
  std::array<std::optional<OLMTEQTransform>, 4> byIntent_;
  OPPProfile** oppCell_ = nullptr;
  OPPOwner<OPPProfile> ownedOPP_{nullptr, nullptr};
};

}  // namespace olm
