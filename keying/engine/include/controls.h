// The settings of the library: controls in the host's block of 250 integers.
//
// A control has one entry of the block or three. Passes compute with the stored values. Commands,
// settings files and sliders show command values, which differ for two kinds of controls (below).
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <utility>

#include "control_values.h"
#include "kvx32.h"
#include "to_int.h"

namespace kvx {

using Triple = std::array<int32_t, 3>;

constexpr Triple kUnsetColor{-1, -1, -1};  // no backing or sample yet

// Every control, as the number of its (first) entry.
enum class Control : uint8_t {
#define ONE(entry, key, ...) key = entry,
#define THREE(first, second, third, key, ...) key = first,
#include "control_list.def"
};

enum class ControlKind : uint8_t {
  Plain,    // setting it leaves Dirty alone
  Tracked,  // setting it writes its stage into Dirty: kNoStage when the value stays the same
  Negated,  // tracked; the command value is minus the stored one
  Scaled,   // tracked; the command value is for 8-bit pictures, the stored one for those at hand
};

// A stage is the buffer by whose pass a change of the control is first noticed, or one of these. The
// renderer makes that buffer again, and all that is made after it.
constexpr int kNoStage = 100;
constexpr int kAllStages = 101;

enum class ControlUnit : uint8_t {
  Number,  // means the same for every picture
  Pixel,   // stored as a component of a pixel is, and fitted to the range of the pixels at hand
  Kernel,  // a distance in the picture, fitted to its size and resolution while it is keyed
};

// Whether undo brings an old value back.
enum class ControlHistory : uint8_t {
  Undone,  // it describes the key
  State,   // it describes what is shown, the session or the host
};

struct ControlInfo {
  const char* key;
  const char* label;
  ControlKind kind;
  uint8_t stage;
  uint8_t count;  // of entries: 1 or 3
  std::array<uint8_t, 3> entries;
  Triple defaults;  // stored values for 8-bit pictures
  ControlUnit unit = ControlUnit::Number;
  ControlHistory history = ControlHistory::Undone;

  Control Id() const { return Control{entries[0]}; }
  constexpr ControlInfo With(ControlUnit itsUnit, ControlHistory itsHistory) const {
    ControlInfo info = *this;
    info.unit = itsUnit;
    info.history = itsHistory;
    return info;
  }
};

std::span<const ControlInfo> AllControls();
const ControlInfo& InfoOf(Control control);

// Reads and writes the controls in a block of the caller's, which must outlive the table.
class ControlTable {
 public:
  explicit ControlTable(int32_t* block) : block_(block) {}

  // Writes the factory settings over the whole block.
  void ResetAll();

  int32_t* GetBlock() const { return block_; }

  // By entry, 0 to 249.
  int32_t GetValue(size_t entry) const { return block_[entry]; }
  static const char* GetLabel(size_t entry);
  static int GetStageCode(size_t entry);
  static ControlHistory GetHistory(size_t entry);

  // Any control, by command value. A control of one entry uses the first number only.
  void Set(Control control, const Triple& values);
  Triple Get(Control control) const;

  // Any control, by stored value. Dirty stays as it is.
  void SetRaw(Control control, const Triple& values);
  Triple GetRaw(Control control) const;

  // How much larger the stored value of a scaled control is than its command value.
  int32_t GetScale() const;

  // The largest stored value of a scaled control, up to `values`, that a settings file can hold.
  Triple Storable(Triple values) const;

  // The factory setting, as a stored value, for a backing with this ColorIndex.
  Triple FactorySetting(Control control, int32_t colorIndex) const;

  // Sets PixMax, the largest component of a pixel, and converts the controls that are stored in
  // component units: all of them, or only those that still have their factory setting.
  enum class Fitted { AllValues, FactoryValues };
  void FitPixelValues(int32_t full, Fitted fitted = Fitted::AllValues);

  // Values that a render gives to untouched controls while the backing isn't known. They depend on PixMax and the
  // reference size.
  std::array<std::pair<Control, Triple>, 5> StartingValues() const;

  // Back to the factory setting for the present pixels and backing. Dirty stays as it is.
  void Reset(Control control);

  // After a change of ColorIndex: controls with the factory setting for the backing before get that
  // for the new one. What somebody has set stays.
  void FollowBacking(int32_t colorIndexBefore);

  // While the screen correction is off, the renderer switches the shadow off as well, and sets
  // ShadowResume. Call this before the controls are handed on, as to the host or a file: it
  // switches the shadow on again.
  void ResumeShadow() {
    if (GetShadowResumeRaw()) SetShadowRaw(1);
    SetShadowResumeRaw(0);
  }

  // Whether a backing colour has been chosen. Nothing is keyed without one.
  bool HasBacking() const { return GetBackingColorRaw() != kUnsetColor; }
  // Whether both samples for a colour match are taken. The next render makes it.
  bool HasColorMatch() const { return GetFGSample()[2] != -1 && GetBGSample()[2] != -1; }
  // Only a coloured backing spills its colour. Flare stays as the user has set it, for the next one.
  bool SuppressesSpill() const { return GetFlare() && !GetMono(); }
  bool IsClassic() const { return GetAlgorithm() == kClassicAlgorithm; }
  // The step that follows from Proxy: every pixel is keyed, or every second, fourth or eighth.
  int ProxyStep() const {
    const int proxy = GetProxy();
    return proxy == 2 || proxy == 4 || proxy == 8 ? proxy : 1;
  }

  // The same for each control by its name: SetProxy, GetProxy, GetToleranceRaw, ResetHue ... The
  // setters that take real numbers cut them toward zero.
#define ONE(entry, key, ...)                                                  \
  void Set##key(int32_t value) { Set(Control::key, {value}); }                \
  void Set##key##FromDouble(double value) { Set##key(ToInt(value)); }         \
  int32_t Get##key() const { return Get(Control::key)[0]; }                   \
  void Set##key##Raw(int32_t value) { block_[entry] = value; }                \
  void Set##key##RawFromDouble(double value) { Set##key##Raw(ToInt(value)); } \
  int32_t Get##key##Raw() const { return block_[entry]; }                     \
  void Reset##key() { Reset(Control::key); }
#define THREE(first, second, third, key, ...)                                             \
  void Set##key(int32_t a, int32_t b, int32_t c) { Set(Control::key, {a, b, c}); }        \
  void Set##key##FromDouble(double a, double b, double c) {                               \
    Set##key(ToInt(a), ToInt(b), ToInt(c));                                               \
  }                                                                                       \
  Triple Get##key() const { return Get(Control::key); }                                   \
  void Set##key##Raw(int32_t a, int32_t b, int32_t c) {                                   \
    block_[first] = a, block_[second] = b, block_[third] = c;                             \
  }                                                                                       \
  void Set##key##RawFromDouble(double a, double b, double c) {                            \
    Set##key##Raw(ToInt(a), ToInt(b), ToInt(c));                                          \
  }                                                                                       \
  Triple Get##key##Raw() const { return {block_[first], block_[second], block_[third]}; } \
  void Reset##key() { Reset(Control::key); }
#include "control_list.def"

 private:
  int32_t* block_;
};

}  // namespace kvx
