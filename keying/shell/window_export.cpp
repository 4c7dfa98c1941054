// The export that opens the editing window, and settles the host's block when it has closed.

#include <algorithm>
#include <array>
#include <cstdio>
#include <exception>
#include <new>

#include "editing_window.h"
#include "host_callbacks.h"
#include "kvx32.h"
#include "log.h"
#include "upgrade_controls.h"

// Runs the editing window on the host's block and returns 1 if the edit was accepted, otherwise 0.
// The backup is taken after the upgrade, so a refusal brings back the upgraded values. A standard
// exception from the window is reported and counts as a refusal.
int KelOpenUI(ImageSlotArray images, ControlBlock block) {
  kvx::ControlTable controls(block);
  kvx::UpgradeControls(controls);
  kvx::loggingEnabled = controls.GetLogging() != 0;
  std::array<int32_t, KEL_CONTROLS> backup;
  std::copy_n(block, backup.size(), backup.begin());

  bool opened = false, accepted = false;
  try {
    kvx::EditingWindow window(controls, images);
    opened = true;
    accepted = window.Run();
  } catch (const std::bad_alloc&) {
    std::puts("can't allocate kvx");
  } catch (const std::exception& error) {
    std::fprintf(stderr, "kvx32: %s the editing window: %s\n",
                 opened ? "had to close" : "can't open", error.what());
  }

  kvx::EndKeptFrame();

  if (!accepted) {
    // The window is destroyed by now, so nothing it wrote to the block outlasts this copy. The
    // setters below must follow, or the copy would undo them.
    std::ranges::copy(backup, block);
    if (opened && kvx::hostCallbacks.changeFrame) kvx::hostCallbacks.changeFrame(images, 0);
  }
  if (accepted && controls.GetDynaProxy()) controls.SetProxy(1);  // it followed the window's zoom
  controls.ResumeShadow();
  controls.SetControlsValid(accepted);
  controls.SetDetailRect(0);
  controls.SetFrameOffsetRaw(0);
  controls.SetAbort(0);
  controls.SetCancel(0);
  controls.SetOK(0);
  return accepted;
}
