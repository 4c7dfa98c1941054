# The script's side of its dealings with the library: names for the library's numbers, rendering,
# and the history. The array `control` (entries, labels, defaults) comes from pack_script.py.

array set buffer {
    foreground 0  clean_plate 1  background 2  garbage 3  holdout 4  corrected 5  overlay 10
    processed 15  matte 16  despilled 17  composite 23  shadow_matte 24
}
array set bgMode {solid 1  image 2  checkers 4}
array set split {none 0  across 1  down 2  dual 3}
array set algorithm {main 0  classic 1}
array set colorIndex {blue 0  green 1  red 2}

proc is_classic {} {
    expr {[getAlgorithm] == $::algorithm(classic)}
}

proc is_rendering {} {
    expr {[kvx_isLocked] eq "1"}
}

# False once the window is destroyed, which can happen inside any command that renders or waits.
proc window_is_open {} {
    expr {[info commands .cdisplay] ne ""}
}

# Events are handled in the middle of a render. `between_renders SCRIPT` runs a script now, or after that
# render. `interrupt SCRIPT` is for what changes many settings at once: it stops the render, and what the
# user does next waits until the script has begun.

# Shows the effect of changed controls. A render in progress is out of date, and stopped.
proc render {} {
    if {[is_rendering]} {setAbort 1}
    update_picture
}

# Runs the viewer's command for a key.
proc press_key {character} {
    key [scan $character %c] 0
}

# Turns a control on if it is off, and off if it is on.
proc flip {key} {
    set$key [expr {![get$key]}]
}

# Adds a step with the present value of a control to the history, shown as the words of `text`.
# Steps that change several controls, or none, are recorded under `unpublished` and `Nothing`.
proc record {key text} {
    set entries $::control($key,entries)
    set command [expr {[llength $entries] == 3 ? "appendHistoryTriple" : "appendHistory"}]
    $command {*}$entries {*}[regexp -all -inline {\S+} $text]
}

# OK and Cancel. The library closes the window at the end of a render.
proc accept_changes {} {
    choose_tool pointer
    setOK 1
    if {[is_rendering]} kvx_OK else process
}

proc discard_changes {} {
    setAbort 1
    setCancel 1
    if {[is_rendering]} kvx_Cancel else process
}

# The window manager's close button. Like Cancel it asks before work is lost. A second click answers.
proc close_window {} {
    if {[.list size] <= 1 || "fconfirm" in $::openDialogs} {
        discard_changes
    } else {
        ask .fconfirm discard_changes
    }
}

proc bgerror {args} {
    logString "bgerror:  $args"
}
