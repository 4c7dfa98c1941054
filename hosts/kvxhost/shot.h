// The shot: the frame at hand, the other images and the controls, as the library sees them.
#pragma once

#include <array>
#include <future>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "kvx32.h"
#include "png_file.h"

// The library's numbers of the images that it can put out. Those that are missing here are stages
// of the processed foreground.
enum OutputImage {
  kProcessedForeground = 15,
  kMatte = 16,
  kCleanedMatte = 20,
  kShadowedMatte = 22,
  kComposite = 23,
  kShadowMatte = 24,
};

// Values of the control KEL_ALGORITHM.
constexpr int kMainAlgorithm = 0, kClassicAlgorithm = 1;

// Members throw UserError for an image of another size, and what ReadPng throws.
class Shot {
 public:
  // Starts at the first frame. The library's callbacks serve this shot from now on.
  explicit Shot(std::vector<std::string> frames);
  Shot(const Shot&) = delete;
  Shot& operator=(const Shot&) = delete;

  // Makes a frame the current one, and begins to read the next.
  void GoTo(size_t index);

  // Shows the library the frame `offset` frames from the current one, which stays current.
  void Show(int offset);

  const Picture& Frame() const { return pictures_[KEL_FOREGROUND]; }

  size_t CountFrames() const { return frames_.size(); }
  // Any frame, in colour and with the depth of the current one, which stays current.
  Picture ReadFrame(size_t index) const;

  // Puts one of the other images into its slot.
  void Load(int slot, const std::string& path);

  // Draws the background that the controls choose (a colour, a ramp or a checkerboard), and puts
  // it into the slot of the background image. The controls stay as they are.
  void DrawBackground();

  bool Has(int slot) const { return slots_[slot] != nullptr; }

  // Runs the editing window. True after OK; otherwise the controls are as before.
  bool Edit();

  // Keys the frame. The result is transparent when it is the subject alone.
  Picture Render();

  ControlBlock controls;

 private:
  struct DestroyImage {
    void operator()(KelImg* image) const { KelDestroyImage(image); }
  };

  void Put(int slot, Picture picture, const std::string& name);
  void PutFrame(Picture frame, size_t index);
  void CutTransparency();

  std::vector<std::string> frames_;
  size_t current_ = 0;
  std::future<Picture> ahead_;  // the frame after the current one
  std::array<Picture, KEL_OUTPUT + 1> pictures_;
  // The user's own garbage and holdout matte, before the transparent parts of the frame are cut
  // away.
  std::map<int, Picture> mattes_;
  bool isCut_ = false;  // the mattes in the slots cut transparent parts
  std::array<std::unique_ptr<KelImg, DestroyImage>, KEL_OUTPUT + 1> records_;
  ImageSlotArray slots_{};
};

// "1920x1080"
std::string SizeOf(const Picture& picture);
