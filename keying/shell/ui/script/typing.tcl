# Typing into the window: the value editor, and who has the keyboard. Keys are commands while the
# display has it, and the library gives it to the display after every render.

set typingIn ""  ;# the entry that keeps the keyboard until finish_editing
set editing {}   ;# the value editor's canvas, first text and command, while it is open

proc begin_typing {entry} {
    finish_editing
    set ::typingIn $entry
    focus $entry
}

# Hands the focus that the display has received back to an open dialog or entry.
proc return_focus {} {
    if {![focus_dialog] && $::typingIn ne ""} {focus $::typingIn}
}

# Opens the entry .evalue over the rectangle `box` of a canvas. Return, Tab or a click elsewhere
# calls `command` with the text, if that was changed; Escape drops it. The command must not render
# at once: a render handles events, and the click's release would overtake its press.
proc edit_value {canvas box text command} {
    finish_editing
    lassign $box left top right bottom
    hold .evalue $text
    .evalue configure -justify right -relief solid -borderwidth 1
    .evalue selection range 0 end
    show_on $canvas editor .evalue $left $top
    $canvas itemconfigure editor -width [expr {$right - $left}] -height [expr {$bottom - $top}]
    foreach event {<Return> <KP_Enter> <Tab>} {bind .evalue $event {finish_editing; break}}
    bind .evalue <Escape> {hold .evalue [lindex $editing 1]; finish_editing}
    begin_typing .evalue
    set ::editing [list $canvas $text $command]
}

# Gives the keyboard back to the display, and applies the value editor's text.
proc finish_editing {} {
    if {$::typingIn eq ""} return
    set ::typingIn ""
    focus .cdisplay
    if {$::editing eq ""} return
    lassign $::editing canvas before command
    set ::editing {}
    $canvas delete editor
    if {[.evalue get] ne $before} {{*}$command [.evalue get]}
}
