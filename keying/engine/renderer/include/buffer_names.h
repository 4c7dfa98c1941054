// The 48 images of a renderer: their names and their state.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>

#include "kvx32.h"

namespace kvx {

// The images besides those in KelSlot that the code calls by name. Every stage of the key writes
// images of its own, so that a change of controls only repeats the stages after it.
enum Buffer {
  kForeground = KEL_FOREGROUND,
  kCleanPlate = KEL_CLEAN_PLATE,
  kBackground = KEL_BACKGROUND,
  kGarbageMatte = KEL_GARBAGE_MATTE,
  kHoldoutMatte = KEL_HOLDOUT_MATTE,
  kCorrectedForeground = 5,
  kCorrectedCleanPlate = 6,
  kSubjectRegion = 7,
  kClearRegion = 8,
  kCrudeMatte = 9,
  kOverlay = 10,
  kReference = 11,
  kShadowChannel = 12,
  kCleanPlateReference = 13,
  kDistance = 14,
  kMainForeground = 15,
  kMainMatte = 16,
  kFlareForeground = 17,
  kConformForeground = 18,
  kCleanupForeground = 19,
  kCleanupMatte = 20,
  kShadowForeground = 21,
  kShadowedMatte = 22,
  kComposite = 23,
  kShadowMatte = 24,
  kOutput = KEL_OUTPUT,
  kSnapshot = 26,
  kOpaqueRegion = 44,
  kBackingRegion = 45,
  kBetweenRegion = 46,
  kAuxiliaryDisplay = KEL_AUXILIARY_DISPLAY,
  kBuffers = KEL_SLOTS
};

class BufferNameTable {
 public:
  BufferNameTable();

  // Present: there is an image. Valid: it holds what the controls ask for. Full resolution: it was
  // computed for every pixel. Clean: ready for display; the display asks before it shows an image.
  bool IsPresent(size_t slot) const { return Test(slot, kPresent); }
  bool IsClean(size_t slot) const { return Test(slot, kClean); }
  bool IsValid(size_t slot) const { return Test(slot, kValid); }
  bool IsFullResolution(size_t slot) const { return Test(slot, kFullResolution); }

  void SetPresent(size_t slot) { flags_[slot] |= kPresent; }
  void SetClean(size_t slot) { flags_[slot] |= kClean | kPresent; }
  void SetValid(size_t slot) { flags_[slot] |= kValid | kPresent; }
  void SetFullResolution(size_t slot) { flags_[slot] |= kFullResolution; }
  void ClearFlags(size_t slot) { flags_[slot] = 0; }

  void Invalidate(size_t slot) {
    if (slot < kBuffers) flags_[slot] &= ~(kValid | kFullResolution);
  }

  // "Index_Out_of_Range" for a slot there is not.
  const char* GetName(size_t slot) const;
  void SetName(size_t slot, std::string name) { names_[slot] = std::move(name); }
  // What stands after the last slash.
  const char* GetShortName(size_t slot) const;

 private:
  enum Flag { kPresent = 0x01, kClean = 0x02, kValid = 0x04, kFullResolution = 0x10 };

  bool Test(size_t slot, uint8_t flag) const { return flags_[slot] & flag; }

  std::array<uint8_t, kBuffers> flags_{};
  std::array<std::string, kBuffers> names_;
};

}  // namespace kvx
