/*
 * Gives an interpreter its commands for the controls. Each entry of AllControls() yields a setter
 * and a getter named after its key, and both work directly on the caller's ControlTable, so a
 * script's changes take effect command by command. Names in kRetired get a command with an empty
 * body, which lets old files run on past them.
 */
#include "control_commands.h"

#include <string>

#include "control_text.h"

namespace kvx {
namespace {

// Settings of older releases. Files that hold them must load.
constexpr const char* kRetired[] = {"setCompositeEdges",
                                    "setVerticalSmooth",
                                    "setLeftRight",
                                    "setChangeVerEXPixel",
                                    "setChangeEXPixel",
                                    "setCUKernelRadius",
                                    "setCUKernelHeight",
                                    "setCUConstraint",
                                    "setFlareKernelRadius",
                                    "setFlareKernelHeight",
                                    "setFlareKD1",
                                    "setFlareKD2",
                                    "setFlareMatteDensity",
                                    "setRed_k1",
                                    "setRed_k2",
                                    "setRed_k3",
                                    "setRed_k4"};

}  // namespace

void DefineControlCommands(TclInterp& tcl, ControlTable& controls) {
  for (const char* name : kRetired) tcl.Define(name, "", [](CommandCall&) {});
  for (const ControlInfo& info : AllControls()) {
    const std::string key = info.key;
    // The closures refer to the entry of AllControls() itself, not to a copy, so that table has to
    // live as long as the interpreter.
    tcl.Define("set" + key, info.count == 1 ? "value" : "value value value",
               [&controls, &info](CommandCall& call) {
                 // Values beyond info.count stay 0: "setCleanup 1" hands over 1, 0, 0.
                 Triple values{};
                 for (size_t i = 0; i < info.count; ++i) values[i] = call.Int(i);
                 controls.Set(info.Id(), values);
               });
    tcl.Define("get" + key, "", [&controls, &info](CommandCall& call) {
      call.result = ValuesText(controls, info.Id());
    });
  }
  // Also converts the values that depend on PixMax, as a short settings file names few of them.
  tcl.Define("setPixMax", "value",
             [&controls](CommandCall& call) { controls.FitPixelValues(call.Int(0)); });
}

}  // namespace kvx
