// The operations behind the commands and mouse tools of the editing window. They work on its
// renderer, and update the window by script.
#pragma once

#include <initializer_list>
#include <string>
#include <utility>
#include <vector>

#include "auto_setup.h"
#include "controls.h"
#include "messenger.h"
#include "renderer.h"
#include "standing_samples.h"

namespace kvx {

class WindowOperations {
 public:
  // `settings` runs the commands of settings files on the renderer's controls and can do nothing
  // else. Both outlive the operations.
  WindowOperations(kvxRenderer& renderer, ScriptHost& settings)
      : renderer_(renderer),
        controls_(renderer.GetControls()),
        window_(renderer.GetMessenger()),
        settings_(settings) {}

  // History: back to how the controls were at a line of the list. What is shown stays as it is.
  int GoToBookmark(size_t bookmark);  // renders, and returns what process does
  void Undo();
  void Redo();

  // Groups of controls back to their factory settings. None of these renders.
  void ResetFilm();
  void ResetVideo();
  void ResetRoto();
  void ResetMatte();
  void ResetFlare();
  void ResetColor();
  void ResetCleanup();
  void ResetShadow();
  // Resets all groups, and the controls that a new shot sets.
  void ResetDefaults();

  // Settings files. False, after telling the user, when the file can't be read or written. A
  // command that fails is told too; those before it have taken effect.
  bool LoadSettings(const std::string& path);
  bool SaveSettingsAs(const std::string& path);

  void OnOK();
  void OnCancel();

  // Switch a stage on, open its panel, or both.
  void enableMatte();
  void EnableClearRegion();
  void EnableCleanup();
  void EnableColorConform();
  void EnableShadow();
  void ShowComposite();

  void ShowError(const std::string& text);

  struct Point {
    int x, y;
  };
  // The points of one click or drag with a mouse tool.
  struct Clicked {
    int tool = 0;
    std::vector<Point> points;
  };

  // Mouse tools: the points clicked with the one that the control MouseTool names are collected, then
  // samplesToIntelligence turns them into controls. Colours may be picked from another image.
  // samplesToIntelligence renders what the tool reads, so it must not be called during a render.
  void AddSamplePoint(int x, int y);
  void ForgetSamplePoints() { clicked_.points.clear(); }
  Clicked TakeSamplePoints() { return std::exchange(clicked_, {}); }
  void samplesToIntelligence(Clicked clicked, const KelImg* picked = nullptr);

  // Sets controls up for a backing of this colour, in the range of the pixels.
  void setBackingColor(int r, int g, int b);

 private:
  class Sampler;

  // Adds to the history what changed since the last render.
  void RecordChangedControls();
  template <typename Move>
  void Replay(Move&& move);
  void ResetControls(std::initializer_list<Control> controls);

  // The number of standing samples is kept in two controls. The history's last change of the first
  // of them tells which samples stand.
  void CountSamples(Control yes, size_t yesCount, Control no, size_t noCount);
  size_t StateOfSamples(Control yes) const {
    return renderer_.GetHistory().LastChange(InfoOf(yes).entries[0]);
  }

  kvxRenderer& renderer_;
  ControlTable& controls_;
  const kvxMessenger& window_;
  ScriptHost& settings_;

  Clicked clicked_;  // and not taken yet

  StandingSamples<ClearPoint> yesPoints_, noPoints_;  // belong to the clear region, or don't
  StandingSamples<FlareSample> flareSamples_;
};

}  // namespace kvx
