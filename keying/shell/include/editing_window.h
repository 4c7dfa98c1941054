// The editing window: Tk with the window's script, bound to a renderer and a viewer over the host's
// images and controls. Every edit goes straight into the controls.
#pragma once

#include <string>

#include "controls.h"
#include "custom_cursors.h"
#include "event_handler.h"
#include "interpreter.h"
#include "render_queue.h"
#include "renderer.h"
#include "tk_window.h"
#include "window_operations.h"

namespace kvx {

class EditingWindow {
 public:
  // Builds the window and shows the shot. Controls and images must outlive it. Throws
  // std::runtime_error when there is no usable display.
  EditingWindow(ControlTable& controls, KelImg** images);
  ~EditingWindow();

  // Handles events until the window is gone. True when the user's OK ended it and the result could
  // be rendered into the output. Throws std::runtime_error when the display was lost before.
  bool Run();

  TkWindow& GetWindow() { return window_; }

 private:
  // Runs settings and preferences files, which must not touch the state of the open window.
  class FileInterpreter : public Interpreter {
   public:
    explicit FileInterpreter(ControlTable& controls) : Interpreter(controls), controls_(controls) {}
    Result Evaluate(const std::string& script) override;

   private:
    ControlTable& controls_;
  };

  void DefineCommands();
  void EvaluateScript();
  void Prime();

  // Idle callbacks. They do nothing during a render, whose end asks for them again.
  static void DestroyMainWindowOnOK(void* window);
  static void DestroyMainWindowOnCancel(void* window);
  void DestroyMainWindow();

  ControlTable& controls_;
  TkWindow window_;
  CustomCursors cursors_{window_};
  FileInterpreter files_{controls_};
  kvxRenderer renderer_;
  WindowOperations operations_{renderer_, files_};
  RenderQueue queue_{renderer_, window_};
  kvxEventHandler viewer_{renderer_, operations_, queue_, window_};
  bool accepted_ = false;
};

}  // namespace kvx
