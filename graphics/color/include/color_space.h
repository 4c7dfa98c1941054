// A colour space says what the components of a colour mean. Immutable, shared by everything that
// has a colour.
#pragma once

#include <cstdint>
#include <span>

#include "color_profile.h"
#include "function.h"
#include "object_list.h"
#include "olm_object.h"
#include "pixel_format.h"

namespace olm {

class ColorSpaceList;

class ColorSpace : public OLMObject {
 public:
  // ---- Making; arguments that don't fit throw OLMInternalException ----
  static Ref<ColorSpace> NewBase(ColorFamily family, bool alpha, bool overprintMode = false);
  static Ref<ColorSpace> NewUcrBg(ColorFamily family, Ref<Function> ucr, Ref<Function> bg);
  static Ref<ColorSpace> NewCal(Ref<ColorProfile> profile, bool alpha, bool overprintMode);
  // A colorant whose full tint is a colour of the alternate space, or whose tints a function maps.
  // With neither it is good for plates only: converting its colours throws.
  static Ref<ColorSpace> NewSeparation(const char* name, Ref<ColorSpace> alternate,
                                       std::span<const float> alternateColor, bool isSpot,
                                       bool alpha, float solidity);
  static Ref<ColorSpace> NewSeparation2(const char* name, Ref<ColorSpace> alternate,
                                        Ref<Function> tint, bool isSpot, bool alpha,
                                        float solidity);
  // One colorant of a process space.
  static Ref<ColorSpace> NewSeparation3(Ref<ColorSpace> process, int index, bool alpha);
  static Ref<ColorSpace> NewDeviceN(std::span<const char* const> names, Ref<ColorSpace> alternate,
                                    Ref<Function> tint, Ref<ColorSpaceList> list, bool alpha);
  static Ref<ColorSpace> NewDeviceN2(std::span<const char* const> names, Ref<ColorProfile> profile,
                                     Ref<ColorSpaceList> list, bool alpha);
  // `table` may be null: such a space only describes colours, and converting them throws.
  static Ref<ColorSpace> NewIndexed(Ref<ColorSpace> base, const std::byte* table, int entries,
                                    int entryBytes, uint32_t encoding);

  // Gray without alpha: one for the whole library.
  static const Ref<ColorSpace>& DeviceGray();
  static void ReleaseDeviceGray();

  // ---- Reading ----
  ColorFamily GetFamily() const { return family_; }
  ColorFamily GetBaseFamily() const;  // of an Indexed space that of its colours
  bool HasAlpha() const { return hasAlpha_; }
  int NumComponents() const { return numComponents_; }  // the alpha counts, and comes first
  int NumColorComponents() const { return numComponents_ - hasAlpha_; }
  std::span<const float> GetRange() const { return range_; }  // (least, most) pairs; often empty
  Vector<float> GetFullRange() const;  // 0 and 1 for components without a range
  const Ref<ColorSpace>& GetBase() const { return base_; }  // or alternate; null without one
  const Ref<ColorProfile>& GetProfile() const { return profile_; }
  // The profile that colour management uses: its own, or the colour manager's for its family. With
  // `force` the manager's also replaces one of its own.
  const Ref<ColorProfile>& GetEffectiveProfile(bool force = false) const;
  bool GetOPM() const { return overprintMode_; }

  std::span<const String> ColorantNames() const { return colorantNames_; }
  bool IsSpotColor() const { return isSpot_; }
  int ProcessIndex() const { return processIndex_; }  // -1: none
  // For one ink of a process space, that process space, whose rules its plate blends and overprints
  // by. Otherwise this space.
  Ref<ColorSpace> ProcessSpace() const {
    return processIndex_ >= 0 ? base_ : Ref<ColorSpace>(const_cast<ColorSpace*>(this));
  }
  float Solidity() const { return solidity_; }
  std::span<const float> AlternateColor() const { return alternateColor_; }
  const Ref<Function>& TintTransform() const { return tint_; }

  std::span<const std::byte> IndexedTable() const { return indexedTable_; }  // may be empty
  const std::byte* IndexedEntry(int index) const;  // clamps the index; throws without a table
  int IndexedEntries() const { return indexedEntries_; }
  int IndexedEntryBytes() const { return indexedEntryBytes_; }
  uint32_t IndexedEncoding() const { return indexedEncoding_; }
  // Where component i lies in an entry of the table.
  std::span<const uint8_t> ComponentOrder() const { return componentOrder_; }

  const Ref<Function>& GetUCR() const { return ucr_; }
  const Ref<Function>& GetBG() const { return bg_; }
  const Ref<ColorSpaceList>& GetCsList() const { return list_; }
  std::span<const int16_t> UcrTable() const { return ucrTable_; }  // 256 entries, or none
  std::span<const uint8_t> BgTable() const { return bgTable_; }

  bool Equal(const ColorSpace& other) const;
  bool SameColors(const ColorSpace& other) const;  // equal, apart from the alpha
  // This space, or one that differs from it in the alpha only.
  Ref<ColorSpace> WithAlpha(bool alpha) const;

  // ---- Colours ----
  void ClampToRange(const float* in, float* out) const;  // all components
  // The colour that a colour of a Separation, DeviceN or Indexed space stands for, in `target`: a
  // space further down the line of bases. Without alpha on both sides.
  void ConvertToBase(const float* in, float* out, const ColorSpace& target) const;

  ~ColorSpace() override;

 private:
  static Ref<ColorSpace> MakeSeparation(const char* name, Ref<ColorSpace> alternate,
                                        std::span<const float> alternateColor, Ref<Function> tint,
                                        bool isSpot, bool alpha, float solidity);
  std::span<const float> TintTable() const;

  ColorSpace(ColorFamily family, int colorComponents, bool alpha);

  ColorFamily family_;
  bool hasAlpha_;
  bool overprintMode_ = false;
  bool isSpot_ = false;
  int numComponents_;
  int processIndex_ = -1;
  float solidity_ = 0;
  Vector<float> range_;
  Vector<uint8_t> componentOrder_;
  Ref<ColorProfile> profile_;
  Ref<ColorSpace> base_;
  Vector<float> alternateColor_;
  Ref<Function> tint_, ucr_, bg_;
  Vector<int16_t> ucrTable_;
  Vector<uint8_t> bgTable_;
  mutable Vector<float> tintTable_;  // 256 colours of the alternate space, made when needed
  Ref<ColorSpaceList> list_;
  Vector<String> colorantNames_;
  Vector<std::byte> indexedTable_;
  int indexedEntries_ = 0, indexedEntryBytes_ = 0;
  uint32_t indexedEncoding_ = 0;
};

class ColorSpaceList : public ObjectList<ColorSpace, ObjectClass::ColorSpaceList> {};

// "Red", "Cyan" and so on; null for components without a name.
const char* ProcessColorantName(ColorFamily family, int index);

}  // namespace olm
