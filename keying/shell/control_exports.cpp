// The exports that read and write single controls in a block of the host.

#include <algorithm>

#include "controls.h"
#include "kvx32.h"

namespace {

using kvx::ControlTable;

// An optional input: the control that switches it on, its values for that, and its bits in
// InputFlagBits.
struct OptionalInput {
  kvx::Control control;
  int32_t off, on;
  int32_t flag;
  int32_t alphaFlag = 0;
};

const OptionalInput* FindInput(int slot) {
  static constexpr OptionalInput kInputs[] = {
      {kvx::Control::CleanPlate, 0, 1, kvx::kCleanPlateInput},
      {kvx::Control::BGMode, kvx::kOverSolidColor, kvx::kOverImage, kvx::kBackgroundInput},
      {kvx::Control::Garbage, 0, 1, kvx::kGarbageInput, kvx::kGarbageAlpha},
      {kvx::Control::Holdout, 0, 1, kvx::kHoldoutInput, kvx::kHoldoutAlpha},
  };
  return slot >= KEL_CLEAN_PLATE && slot <= KEL_HOLDOUT_MATTE ? &kInputs[slot - 1] : nullptr;
}

// A copy of a block that can be compared with another: its colours and thresholds are in the range that is given, and
// what a render has noted about its frame is reset.
struct Settings {
  Settings(const int32_t* settings, int32_t full) {
    std::copy_n(settings, KEL_CONTROLS, block);
    ControlTable controls(block);
    if (!controls.HasBacking()) {
      for (const auto& [control, value] : controls.StartingValues())
        if (controls.GetRaw(control) == value) controls.Reset(control);
    }
    controls.FitPixelValues(full);
    controls.SetReferenceWidthRaw(0);
    controls.SetReferenceHeightRaw(0);
  }
  ControlBlock block;
};

}  // namespace

void KelInitControls(ControlBlock block) { ControlTable(block).ResetAll(); }

int KelGetEndianTest(ControlBlock block) { return ControlTable(block).GetEndianTest(); }

void KelEnableInput(ControlBlock block, int slot) {
  const OptionalInput* input = FindInput(slot);
  if (!input) return;
  ControlTable controls(block);
  controls.Set(input->control, {input->on});
  controls.SetInputFlagBits(controls.GetInputFlagBits() | input->flag);
}

void KelDisableInput(ControlBlock block, int slot) {
  const OptionalInput* input = FindInput(slot);
  if (!input) return;
  ControlTable controls(block);
  controls.Set(input->control, {input->off});
  controls.SetInputFlagBits(controls.GetInputFlagBits() & ~(input->flag | input->alphaFlag));
}

int KelInputIsEnabled(ControlBlock block, int slot) {
  const OptionalInput* input = FindInput(slot);
  return input ? ControlTable(block).Get(input->control)[0] : 0;
}

void KelSetFrameInfo(ControlBlock block, int start, int current, int finish) {
  ControlTable controls(block);
  controls.SetFrameStart(start);
  controls.SetFrameCurrent(current);
  controls.SetFrameFinish(finish);
}

int KelNoBacking(ControlBlock block) { return !ControlTable(block).HasBacking(); }

int KelControlsChanged(ControlBlock a, ControlBlock b) {
  // The controls that each render writes. It computes the pixels of a crop from their share of the
  // frame.
  static constexpr kvx::Control kWritten[] = {
      kvx::Control::Virgin,     kvx::Control::Abort,      kvx::Control::OK,
      kvx::Control::Cancel,     kvx::Control::GUI,        kvx::Control::SuspendRendering,
      kvx::Control::CropLeft,   kvx::Control::CropTop,    kvx::Control::CropRight,
      kvx::Control::CropBottom, kvx::Control::DetailRect, kvx::Control::Dirty,
      kvx::Control::PixelOrder};
  // A render converts colours and thresholds to the range of its frame. Both blocks are compared in the smaller
  // range: what was rounded to 8 bits doesn't become the old 16 bits again.
  const int32_t full = std::min(ControlTable(a).GetPixMax(), ControlTable(b).GetPixMax());
  const Settings first(a, full), second(b, full);
  for (size_t entry = 0; entry < KEL_CONTROLS; ++entry) {
    int32_t difference = first.block[entry] ^ second.block[entry];
    if (kvx::Control(entry) == kvx::Control::InputFlagBits)
      difference &= ~(kvx::kGarbageAlpha | kvx::kHoldoutAlpha);
    if (difference && !std::ranges::count(kWritten, kvx::Control(entry))) return 1;
  }
  return 0;
}

void KelSetPixMax(ControlBlock block, int value) {
  ControlTable(block).FitPixelValues(value, ControlTable::Fitted::FactoryValues);
}

void KelSetFlipDisplay(ControlBlock block, int value) {
  ControlTable(block).SetInvertDisplay(value);
}

void KelSetOutputBufferIndex(int index, ControlBlock block) {
  ControlTable(block).SetOutBuff(index);
}

int KelGetOutputBufferIndex(ControlBlock block) { return ControlTable(block).GetOutBuff(); }
