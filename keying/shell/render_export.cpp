// The export that keys a frame.

#include "controls.h"
#include "guarded.h"
#include "host_callbacks.h"
#include "kvx32.h"
#include "log.h"
#include "renderer.h"
#include "upgrade_controls.h"

namespace {

int Render(KelImg** images, kvx::ControlTable& controls) {
  const bool keyable = controls.HasBacking();
  const bool classic = controls.IsClassic() && keyable;
  kvx::kvxRenderer renderer(controls, images, nullptr);
  kvx::LogPrintf("KelRender: loading images");
  // The foreground comes last: it decides what fits.
  for (int slot = KEL_SLOTS - 1; slot >= 0; --slot) {
    if (images[slot]) renderer.LoadInput(images[slot], static_cast<size_t>(slot));
  }
  if (classic) return renderer.RenderClassic();
  if (keyable) {
    controls.SetFrameOffset(0);
    renderer.InvalidateAll();
  }
  return renderer.outputResult();
}

}  // namespace

int KelRender(ImageSlotArray images, ControlBlock block) {
  kvx::ControlTable controls(block);
  kvx::UpgradeControls(controls);
  kvx::loggingEnabled = controls.GetLogging() != 0;

  controls.SetAbort(0);
  controls.SetCancel(0);
  controls.SetSuspendRendering(0);  // a suspended renderer would hand back the frame unkeyed
  controls.SetVirgin(1);
  controls.SetOK(0);
  controls.SetGUI(0);
  const int result = kvx::Guarded(0, [&] { return Render(images, controls); });
  kvx::EndKeptFrame();
  controls.SetVirgin(1);  // the render may have cleared it
  controls.ResumeShadow();
  return result;
}
