// Names for the values of the controls that choose one of several modes. Blocks and settings files
// may hold any other number as well.
#pragma once

namespace kvx {

// The control Algorithm. The soft-edge one is the main one with soft edges treated apart.
enum KeyAlgorithm { kMainAlgorithm = 0, kClassicAlgorithm = 1, kSoftEdgeAlgorithm = 2 };

// ColorIndex: the channel of a coloured backing.
enum BackingChannel { kBlueBacking = 0, kGreenBacking = 1, kRedBacking = 2 };

// Mono: a backing without colour.
enum MonoBacking { kColoredBacking = 0, kBlackBacking = 3, kGreyBacking = 4, kWhiteBacking = 5 };

// BGMode: what the subject is composited over.
enum BackgroundMode { kOverSolidColor = 1, kOverImage = 2, kOverRamp = 3, kOverChecker = 4 };

// InputFlagBits: the optional inputs that the host has enabled, and the mattes that have had transparent
// pixels in some frame of the shot. From then on their alpha counts, also where it is opaque everywhere.
enum InputFlag {
  kGarbageInput = 0x01,
  kHoldoutInput = 0x02,
  kCleanPlateInput = 0x04,
  kBackgroundInput = 0x08,
  kGarbageAlpha = 0x10,
  kHoldoutAlpha = 0x20,
};

// WhichSample: the pixel that holds the true colour of a group that shares one.
enum TrueSample { kNoSample = 0, kLeftSample = 1, kRightSample = 2, kAverageSample = 3 };

// Islands: up to this value stray specks stay in the clear region.
constexpr int kKeepIslands = 4;

// OverlayMode: with this value the overlay shows the subject region, else the clear region.
constexpr int kSubjectOverlay = 2;

// Split: how the display shows two buffers at once.
enum SplitMode { kNoSplit = 0, kVerticalWiper = 1, kHorizontalWiper = 2, kSideBySide = 3 };

// SliderBank: the open panel of sliders.
enum Bank {
  kShadowBank = 0,
  kMatteBank = 1,
  kScreenBank = 2,
  kVideoBank = 3,
  kFilmBank = 4,
  kMonoMatteBank = 5,
  kSpillBank = 6,
  kColorBank = 7,
  kCleanupBank = 8,
  kMonoScreenBank = 9,
  kClassicMatteBank = 10,
  kClassicCleanupBank = 11,
  kClassicSpillBank = 12,
  kBanks
};

// MouseTool: what a click or a drag on the display does.
enum Tool {
  kPointer = 0,
  kSampleBacking = 1,
  kMatchColor = 2,
  kAddClear = 3,
  kRemoveClear = 4,
  kSampleOpaque = 5,
  kHoldDetail = 7,
  kRemoveNoise = 8,
  kRemoveSpill = 10,
  kTintShadow = 11,
  kZoomIn = 12,
  kPan = 13,
  kZoomOut = 14,
  kRestoreSpill = 15,
  kSolidBackground = 16,
  kDragWiper = 17,
  kDragGuide = 18,
  kDragSampleDot = 19,
};

}  // namespace kvx
