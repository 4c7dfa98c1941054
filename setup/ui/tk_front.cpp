// The front over Tk. windows.tcl builds the widgets; this side tells it what differs from the
// windows as last shown, and queues the events that it posts. Every text reaches Tcl as a word of a
// command, never as part of a script.

#include <embedded/windows_tcl.h>
#include <tk.h>
#undef None  // a macro of X11

#include <cstdlib>
#include <deque>
#include <iostream>
#include <utility>
#include <vector>

#include "front.h"

namespace dorwin {
namespace {

// In the order of their enumerations.
constexpr const char* kKindNames[] = {"text", "right",  "line",    "group", "picture",
                                      "icon", "button", "default", "check", "radio",
                                      "edit", "value",  "view"};
constexpr const char* kEventNames[] = {"press", "check", "text", "escape", "close", nullptr};
constexpr const char* kIconNames[] = {"info", "error", "warning", "question", "info"};
constexpr const char* kButtonSetNames[] = {"ok", "yesno", "abortretryignore"};

Tcl_Obj* Word(std::string_view text) {
  return Tcl_NewStringObj(text.data(), static_cast<int>(text.size()));
}
Tcl_Obj* Word(std::integral auto number) {
  return Tcl_NewWideIntObj(static_cast<Tcl_WideInt>(number));
}

Tcl_Obj* Word(const std::vector<std::string>& texts) {
  Tcl_Obj* list = Tcl_NewListObj(0, nullptr);
  for (const std::string& text : texts) Tcl_ListObjAppendElement(nullptr, list, Word(text));
  return list;
}

// The Tcl command `subfolders PATH`.
int ListSubfolders(ClientData, Tcl_Interp* interp, int count, Tcl_Obj* const words[]) {
  if (count != 2) return TCL_ERROR;
  Tcl_SetObjResult(interp, Word(Subfolders(Tcl_GetString(words[1]))));
  return TCL_OK;
}

// The Tcl command `fontResolution`: the dots per inch that the user has set for the texts of all
// programs, or else those of the display.
int GetFontResolution(ClientData, Tcl_Interp* interp, int, Tcl_Obj* const[]) {
  const char* chosen = XGetDefault(Tk_Display(Tk_MainWindow(interp)), "Xft", "dpi");
  const double resolution = chosen ? std::atof(chosen) : 0;
  if (resolution <= 0) return Tcl_Eval(interp, "winfo fpixels . 1i");
  Tcl_SetObjResult(interp, Tcl_NewDoubleObj(resolution));
  return TCL_OK;
}

class TkFront : public Front {
 public:
  TkFront() {
    Tcl_FindExecutable(nullptr);
    Tcl_SetSystemEncoding(nullptr, "utf-8");
    interp_ = Tcl_CreateInterp();
  }
  TkFront(const TkFront&) = delete;
  TkFront& operator=(const TkFront&) = delete;
  ~TkFront() override { Tcl_DeleteInterp(interp_); }

  bool Start() {
    Tcl_CreateObjCommand(interp_, "post", Post, this, nullptr);
    Tcl_CreateObjCommand(interp_, "subfolders", ListSubfolders, nullptr, nullptr);
    Tcl_CreateObjCommand(interp_, "fontResolution", GetFontResolution, nullptr, nullptr);
    if (Tcl_Init(interp_) == TCL_OK && Tk_Init(interp_) == TCL_OK &&
        Tcl_EvalEx(interp_, embedded::windows_tcl.data(), -1, TCL_EVAL_GLOBAL) == TCL_OK)
      return true;
    std::cerr << Tcl_GetStringResult(interp_) << '\n';
    return false;
  }

  void SetLanguage(const std::string& locale) override { Call("setLanguage", locale); }

  void Show(std::span<Dialog* const> windows) override {
    while (shown_.size() > windows.size()) {
      shown_.pop_back();
      Call("closeWindow", shown_.size());
    }
    for (size_t level = 0; level < windows.size(); ++level) {
      const Dialog& dialog = *windows[level];
      const bool fresh = level == shown_.size() || shown_[level].serial != dialog.serial;
      if (level == shown_.size()) shown_.push_back(dialog);
      if (fresh) Build(level, dialog);
      Update(level, dialog, fresh ? nullptr : &shown_[level]);
      shown_[level] = dialog;
    }
  }

  Event Wait(const Dialog& top, std::optional<std::chrono::milliseconds> limit) override {
    bool expired = false;
    const auto expire = [](ClientData flag) { *static_cast<bool*>(flag) = true; };
    const std::unique_ptr<void, void (*)(void*)> timer(
        limit ? Tcl_CreateTimerHandler(static_cast<int>(limit->count()), expire, &expired)
              : nullptr,
        [](void* token) { Tcl_DeleteTimerHandler(static_cast<Tcl_TimerToken>(token)); });
    for (;;) {
      while (posted_.empty() && !expired && Tk_GetNumMainWindows() > 0)
        Tcl_DoOneEvent(TCL_ALL_EVENTS);
      if (posted_.empty())
        return {Tk_GetNumMainWindows() > 0 ? Event::Kind::Timeout : Event::Kind::EndOfInput};
      const auto [serial, event] = posted_.front();
      posted_.pop_front();
      if (serial != top.serial) continue;
      // The widget has this text already, and setting it again would move its cursor.
      if (event.kind == Event::Kind::Text) shown_.back()[event.control].text = event.text;
      return event;
    }
  }

  bool Pump() override {
    while (Tcl_DoOneEvent(TCL_ALL_EVENTS | TCL_DONT_WAIT)) {
    }
    bool close = Tk_GetNumMainWindows() == 0;
    for (const auto& [serial, event] : std::exchange(posted_, {}))
      close |= event.kind == Event::Kind::Close && serial == shown_.front().serial;
    return close;
  }

  std::optional<Answer> Ask(const MessageBox& box) override {
    constexpr std::pair<std::string_view, Answer> kAnswers[] = {
        {"ok", Answer::Ok},       {"yes", Answer::Yes},     {"no", Answer::No},
        {"abort", Answer::Abort}, {"retry", Answer::Retry}, {"ignore", Answer::Ignore}};
    const std::string pressed =
        Call("showMessage", box.caption, box.text, kIconNames[static_cast<int>(box.icon)],
             kButtonSetNames[static_cast<int>(box.buttons)]);
    for (const auto& [name, answer] : kAnswers)
      if (name == pressed) return answer;
    return std::nullopt;
  }

  std::string ChooseFolder(const std::string& start,
                           const std::vector<std::string>& drives) override {
    return Call("chooseFolder", start, drives);
  }

 private:
  struct Posted {
    uint64_t serial;
    Event event;
  };

  // The Tcl command `post SERIAL KIND CONTROL VALUE`.
  static int Post(ClientData front, Tcl_Interp* interp, int count, Tcl_Obj* const words[]) {
    Tcl_WideInt serial;
    int kind, control;
    if (count != 5 || Tcl_GetWideIntFromObj(interp, words[1], &serial) != TCL_OK ||
        Tcl_GetIndexFromObj(interp, words[2], kEventNames, "event", 0, &kind) != TCL_OK ||
        Tcl_GetIntFromObj(interp, words[3], &control) != TCL_OK)
      return TCL_ERROR;
    const std::string value = Tcl_GetString(words[4]);
    static_cast<TkFront*>(front)->posted_.push_back(
        {static_cast<uint64_t>(serial), {Event::Kind{kind}, control, value == "1", value}});
    return TCL_OK;
  }

  // The command's result; empty after an error.
  std::string Call(const auto&... words) {
    if (Tk_GetNumMainWindows() == 0) return {};
    Tcl_Obj* const objects[] = {Word(words)...};
    Tcl_Obj* command = Tcl_NewListObj(sizeof...(words), objects);
    if (Tcl_EvalObjEx(interp_, command, TCL_EVAL_GLOBAL | TCL_EVAL_DIRECT) == TCL_OK)
      return Tcl_GetStringResult(interp_);
    std::cerr << Tcl_GetStringResult(interp_) << '\n';
    return {};
  }

  void Build(size_t level, const Dialog& dialog) {
    Call("openWindow", level, dialog.serial, dialog.caption, dialog.width, dialog.height);
    for (size_t i = 0; i < dialog.controls.size(); ++i) {
      const Control& control = dialog.controls[i];
      const auto [x, y, width, height] = control.place;
      Call("addControl", level, i, kKindNames[static_cast<int>(control.kind)], control.id, x, y,
           width, height);
    }
  }

  // `old` is null for a window that was just built.
  void Update(size_t level, const Dialog& dialog, const Dialog* old) {
    for (size_t i = 0; i < dialog.controls.size(); ++i) {
      const Control& now = dialog.controls[i];
      const Control* before = old ? &old->controls[i] : nullptr;
      if (!before || now.text != before->text) Call("setText", level, i, now.text);
      const bool changed = !before || now.enabled != before->enabled ||
                           now.visible != before->visible || now.checked != before->checked;
      if (changed) Call("setState", level, i, now.enabled, now.visible, now.checked);
      if (now.id == dialog.focus && (changed || dialog.focus != old->focus))
        Call("setFocus", level, i);
    }
    if (!old || dialog.busy != old->busy) Call("setBusy", level, dialog.busy);
  }

  Tcl_Interp* interp_;
  std::vector<Dialog> shown_;
  std::deque<Posted> posted_;
};

}  // namespace

std::unique_ptr<Front> StartTkFront() {
  const char* display = std::getenv("DISPLAY");
  if (!display || !*display) return nullptr;
  auto front = std::make_unique<TkFront>();
  if (!front->Start()) return nullptr;
  return front;
}

}  // namespace dorwin
