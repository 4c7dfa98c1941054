# Modal dialogs at the centre of the display, and the questions that are answered with Yes or No.
# A dialog's window item has the name of its frame, without the dot, as its tag.

set openDialogs {}  ;# their tags, the foremost last

# A dialog's frame, with the title bar FRAME.title.
proc make_dialog {frame title} {
    frame $frame -relief solid -borderwidth 2
    label $frame.title -text $title -font boldFont -anchor w -padx 10 -pady 4 \
        -background $::color(title) -foreground $::color(light)
}

# Tk's busy window takes the pointer's events from all that lies behind the dialog. A grab would not
# do, because some of a dialog's widgets are not its children.
proc open_dialog {frame focus} {
    set tag [string range $frame 1 end]
    if {$tag in $::openDialogs} return
    close_popups
    lappend ::openDialogs $tag
    set ::dialogFocus($tag) $focus
    tk busy hold . -cursor {}
    show_on .cdisplay $tag $frame {*}[display_centre] center
    raise_dialog
}

proc close_dialog {} {
    .cdisplay delete [lindex $::openDialogs end]
    set ::openDialogs [lrange $::openDialogs 0 end-1]
    if {$::openDialogs ne ""} {
        raise_dialog
    } else {
        tk busy forget .
        focus .cdisplay
    }
}

proc raise_dialog {} {
    raise ._Busy
    raise_with_content .[lindex $::openDialogs end]
    focus_dialog
}

# Gives the focus to the foremost dialog. Answers whether there is one.
proc focus_dialog {} {
    if {$::openDialogs eq ""} {return 0}
    focus $::dialogFocus([lindex $::openDialogs end])
    return 1
}

proc make_question {frame text} {
    make_dialog $frame Corvane
    label $frame.text -text $text -wraplength [enlarged 360] -padx 28 -pady 18
    button $frame.yes -text Yes -width 7 -command [list answer $frame 1]
    button $frame.no -text No -width 7 -command [list answer $frame 0]
    grid $frame.title - -sticky ew
    grid $frame.text -
    grid $frame.yes -row 2 -column 0 -sticky e -padx 6 -pady {0 14}
    grid $frame.no -row 2 -column 1 -sticky w -padx 6 -pady {0 14}
    grid columnconfigure $frame all -uniform halves
    foreach {button other} [list $frame.yes $frame.no $frame.no $frame.yes] {
        bind $button <Return> {%W invoke; break}
        bind $button <Key-y> "$frame.yes invoke; break"
        foreach name {n Escape} {bind $button <Key-$name> "$frame.no invoke; break"}
        foreach name {Tab Left Right} {bind $button <Key-$name> "focus $other; break"}
    }
}

# Shows a question, and runs a script when it is answered with Yes.
proc ask {frame script} {
    set ::onYes($frame) $script
    open_dialog $frame $frame.no
}

proc answer {frame isYes} {
    if {".[lindex $::openDialogs end]" ne $frame} return
    close_dialog
    if {$isYes} {uplevel #0 $::onYes($frame)}
}

proc make_cancel_confirm {} {
    make_question .fconfirm "Cancel and discard changes?"
}

proc make_save_confirm {} {
    make_question .fsaveconfirm ""
}

proc warn_replace {path script} {
    .fsaveconfirm.text configure -text "[file tail $path] already exists. Replace it?"
    ask .fsaveconfirm $script
}

proc show_error {text} {
    tk_messageBox -icon error -type ok -title Error -message $text
}
