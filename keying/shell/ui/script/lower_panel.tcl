# The lower panel .cmore: the history at the left, a slider bank in the middle, a palette at the
# right. Showing it takes height from the display.

# What the display leaves of the window's height, without and with the panel.
array set reservedHeight [list 0 [enlarged 162] 1 [enlarged 390]]

proc make_more {} {
    pack [frame .fspacer] [frame .fmore] -in .fbottom
    pack [control_canvas .cspacer -width 1024 -height 5 -background $::kvx_dark] -in .fspacer
    pack [picture_canvas .cmore .more_base mo_base] -in .fmore
}

proc make_more_subwindows {} {
    frame .fmiddle -width [enlarged 472] -height [enlarged $::bankHeight]
    pack propagate .fmiddle 0
    show_on .cmore middle .fmiddle 278 20
    foreach {tag x palette tooltip} {
        morein  760 kvxinputs  "Show Inputs Palette"
        moreout 812 kvxoutputs "Show Outputs Palette"
        moreclr 864 colorbar   "Show Color Palette"
        morejog 916 vtr        "Show Time Controls"
    } {
        image_button .cmore $tag $x 3 $tooltip [list dock_palette $palette] \
            -selected "\[is_shown .cmore $palette\]"
    }
}

proc lower_panel_is_shown {} {
    expr {[winfo manager .fbottom] ne ""}
}

proc show_lower_panel {shown} {
    global reservedHeight
    set height [expr {[.cdisplay cget -height] + $reservedHeight([lower_panel_is_shown]) -
                      $reservedHeight($shown)}]
    setMore $shown
    if {$shown} {pack .fbottom -in .ftop -after .cLess} else {pack forget .fbottom}
    .cLess raise [expr {$shown ? "less" : "more"}]
    size_display [.cdisplay cget -width] $height
    redraw
}

# A window manager may give the window another size than was asked for: that of one of several
# monitors, say. The display is as wide as the window, or leaves a margin of 4 pixels.
proc follow_window_size {} {
    set width [winfo width .]
    set height [expr {max([winfo height .] - $::reservedHeight([lower_panel_is_shown]), 1)}]
    if {$height == [.cdisplay cget -height] && $width - [.cdisplay cget -width] in {0 4}} return
    size_display $width $height
    press_key a
}

proc preferred_configuration {} {
    morehist_proc
    moreclr_proc
}

# The history: the library writes a line for each step, which begins with the step's number.

proc make_history {} {
    frame .fhist -width [enlarged 268] -height [enlarged 197]
    pack propagate .fhist 0
    listbox .list -width 40 -height 11 -yscrollcommand {.scrollhist set} -takefocus 0
    scrollbar .scrollhist -command {.list yview}
    pack .scrollhist -in .fhist -side right -fill y
    pack .list -in .fhist -fill both -expand 1
    bind .list <ButtonPress-1> {close_popups; set pressedStep [step_at %y]}
    bind .list <ButtonRelease-1> {release_history %y; break}
    bind .list <Enter> {helptext "Click a step to return to it"}
    bind .list <Leave> {helptext ""}
    image_button .cmore morehist 4 3 "The changes of this session" {.list see end}

    entry .ehist -takefocus 0
    bind .ehist <ButtonPress-1> {begin_typing .ehist}
    foreach event {<Return> <KP_Enter>} {bind .ehist $event add_comment}
    bind .ehist <Double-Button-1> {add_comment; break}
    bind .ehist <Escape> finish_editing
    image_button .cmore morebkmrk 4 221 "Add Comment to History" {
        if {[.ehist get] eq ""} {begin_typing .ehist} else add_comment
    }

    show_on .cmore history .fhist 4 20
    show_on .cmore comment .ehist 60 220
    .cmore itemconfigure comment -width 212 -height 19
}

set pressedStep ""

# The number of the step at a height in the list. Lines without one continue the step above.
proc step_at {y} {
    for {set line [.list nearest $y]} {$line >= 0} {incr line -1} {
        if {[regexp {^ (\d+) } [.list get $line] -> step]} {return $step}
    }
    return ""
}

proc release_history {y} {
    tk::CancelRepeat
    focus .cdisplay
    if {$::pressedStep ne "" && $::pressedStep eq [step_at $y]} {
        go_to_step $::pressedStep
    } else {
        .list selection clear 0 end
        .list selection set end
    }
}

proc go_to_step {step} {
    .list selection clear 0 end
    .list selection set [line_of_step $step]
    interrupt "goToBookmark $step; redraw"
}

# The line in the list at which a step begins.
proc line_of_step {step} {
    set line [lsearch [.list get 0 end] " $step *"]
    expr {$line < 0 ? [.list size] : $line}
}

# The library calls these two. A step that is inserted moves those from there on by one number.
proc insert_step {step text} {
    set at [line_of_step $step]
    set later [.list get $at end]
    .list delete $at end
    foreach line [split "$step $text" \n] {.list insert end " $line "}
    foreach line $later {
        if {[regexp {^ (\d+) (.*)$} $line -> number rest]} {set line " [incr number] $rest"}
        .list insert end $line
    }
    .list see $at
    .list selection clear 0 end
    .list selection set $at
}

proc delete_steps {first} {
    .list delete [line_of_step $first] end
}

proc add_comment {} {
    if {[string trim [.ehist get]] ne ""} {appendHistory $::control(Nothing,entries) [.ehist get]}
    .ehist delete 0 end
    finish_editing
    focus .cdisplay
}
