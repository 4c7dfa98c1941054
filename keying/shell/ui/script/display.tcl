# The display .cdisplay, into which the library's viewer draws: its items, the mouse tools, and the
# events that are passed on to the viewer.

# name, the value of the control MouseTool, cursor
foreach {name number cursor} {
    pointer         0 arrow     sample_backing   1 dropper   match_color     2 dropper
    add_overlay     3 dropper   remove_overlay   4 dropper   fill_matte      5 dropper
    hold_detail     7 dropper   remove_noise     8 dropper   remove_spill   10 dropper
    tint_shadow    11 dropper   zoom            12 zoom      pan            13 pan
    zoom_out       14 zoom_out  restore_spill   15 dropper   pick_background 16 arrow
    drag_wiper     17 tune      drag_guide      18 tune      drag_dot       19 tune
} {
    set toolNumber($name) $number
    set toolName($number) $name
    set toolCursor($name) $cursor
}

# While a modifier key is held, these tools turn into their opposites: tool, cursor.
array set oppositeTool {
    zoom           {zoom_out zoom_out}
    add_overlay    {remove_overlay dropper_minus}
    remove_overlay {add_overlay dropper_plus}
}
set modifierKeys {Control_L Control_R Shift_L Shift_R Alt_L Alt_R Tab x}
set toolBeforeModifier ""

# The tools that were interrupted by the drag of a guide or the wiper.
set mouseTools {}

proc popMouseTool {} {
    set tool [lindex [list 0 {*}$::mouseTools] end]
    set ::mouseTools [lrange $::mouseTools 0 end-1]
    return $tool
}

proc current_tool {} {
    set number [getMouseTool]
    expr {[info exists ::toolName($number)] ? $::toolName($number) : "pointer"}
}

proc choose_tool {name} {
    set ::toolBeforeModifier ""
    setMouseTool $::toolNumber($name)
    sync_cursors
}

proc sync_cursors {} {
    set tool [current_tool]
    set cursor $::toolCursor($tool)
    if {$::toolBeforeModifier ne ""} {set cursor [lindex $::oppositeTool($::toolBeforeModifier) 1]}
    customCursorSet .cdisplay $cursor
    customCursorSet .ccolorbox [expr {
        $tool in {match_color remove_spill tint_shadow pick_background} ? "dropper" : "arrow"}]
}

proc make_display {} {
    image create photo .idisplay
    canvas .cdisplay -background #545454 -closeenough [enlarged 3]
    .cdisplay create rectangle 0 0 0 0 -outline white -dash {4 4} -tags sample_rect
    .cdisplay create image 0 0 -anchor nw -image .idisplay -tags idis
    .cdisplay create rectangle 0 0 0 0 -width 0 -fill $::kvx_dark -tags divider
    foreach side {left top right bottom} {
        .cdisplay create line 0 0 0 0 -fill #66D9E8 -tags crop_$side
    }
    .cdisplay create line 0 0 0 0 -fill white -state hidden -tags wiper
    .cdisplay create image 0 0 -state hidden -tags wipertab
    foreach tag {cur_buf_text comp_buf_text} {
        .cdisplay create rectangle 0 0 0 0 -width 0 -fill $::color(title) -state hidden \
            -tags ${tag}_plate
        .cdisplay create text 0 0 -fill white -font boldFont -state disabled -tags $tag
    }
}

proc size_display {width height} {
    .cdisplay configure -width $width -height $height
    .idisplay configure -width $width -height $height
    initDisplay $width $height
}

proc display_centre {} {
    list [expr {[.cdisplay cget -width] / 2}] [expr {[.cdisplay cget -height] / 2}]
}

# The target that marks where the backing was sampled.
proc sample_dot {} {
    .cdisplay create image 0 0 -anchor nw -image .sample_target -state hidden -tags sampleDot
}

proc position_sample_dot {x y} {
    .cdisplay coords sampleDot [expr {$x - [enlarged 6]}] [expr {$y - [enlarged 6]}]
    .cdisplay raise sampleDot wiper
    update_item .cdisplay sampleDot -state [expr {[getSampleDot] == 1 ? "normal" : "hidden"}]
}

# The names of the images lie on dark plates, which keep them readable over a white matte.
proc fit_label_plates {} {
    if {![window_is_open]} return
    foreach tag {cur_buf_text comp_buf_text} {
        if {[.cdisplay itemcget $tag -text] eq ""} {
            update_item .cdisplay ${tag}_plate -state hidden
            continue
        }
        set box [lmap edge [.cdisplay bbox $tag] margin {-6.0 -3.0 3.0 3.0} {expr {$edge + $margin}}]
        if {$box ne [.cdisplay coords ${tag}_plate]} {.cdisplay coords ${tag}_plate $box}
        update_item .cdisplay ${tag}_plate -state disabled
    }
}

# The viewer calls this with every repaint, before or after it places the labels.
proc position_wiper {x y} {
    after cancel fit_label_plates
    after idle fit_label_plates
    set state normal
    lassign [display_centre] middleX middleY
    if {[getSplit] == $::split(across)} {
        .cdisplay coords wiper $x 0 $x [.cdisplay cget -height]
        .cdisplay coords wipertab $x $middleY
        .cdisplay itemconfigure wipertab -image .wiper_across
    } elseif {[getSplit] == $::split(down)} {
        .cdisplay coords wiper 0 $y [.cdisplay cget -width] $y
        .cdisplay coords wipertab $middleX $y
        .cdisplay itemconfigure wipertab -image .wiper_down
    } else {
        set state hidden
    }
    foreach tag {wiper wipertab} {update_item .cdisplay $tag -state $state}
}

proc bind_display {} {
    # Buttons 4 and 5 are the wheel, which must not sample colours.
    foreach button {1 2 3} {
        bind .cdisplay <ButtonPress-$button> {press_display %b %x %y}
        bind .cdisplay <ButtonRelease-$button> {release_display %b %x %y}
    }
    # A render handles events: before this click's press has reached the canvas, its release would.
    .cdisplay bind idis <Double-Button-1> {after 0 render}
    bind .cdisplay <B1-Motion> {motion %x %y 0}
    bind .cdisplay <Motion> {passive %x %y 0}
    bind .cdisplay <Enter> {helptext ""}
    bind .cdisplay <Configure> display_resized
    bind .ftop <Configure> {between_renders follow_window_size}
    bind .cdisplay <FocusIn> return_focus

    bind .cdisplay <KeyPress> {key_on_display {key %N 0}}
    bind .cdisplay <Escape> {key_on_display [escape_script %N]}
    bind .cdisplay <Control-z> {key_on_display {interrupt kvx_undo}}
    bind .cdisplay <Control-s> {key_on_display {between_renders save_settings_file_as}}
    foreach name $::modifierKeys {
        bind .cdisplay <KeyPress-$name> {press_modifier; break}
        bind .cdisplay <KeyRelease-$name> release_modifier
    }
    bind .cdisplay <FocusOut> release_modifier

    # An item's bindings run before the canvas's, so the viewer finds the tool set.
    foreach side {Left Top Right Bottom} {
        set tag crop_[string tolower $side]
        bind_handle $tag "Drag to crop the picture" drag_guide
        .cdisplay bind $tag <B1-Motion> "if {\[is_dragged Crop$side %x %y\]} {drag_guide $tag %x %y}"
    }
    bind_handle sampleDot "Drag to sample the backing elsewhere" drag_dot
    .cdisplay bind sampleDot <B1-Motion> {
        if {[is_dragged SampleDot %x %y]} {position_sample_dot %x %y}
    }
    foreach tag {wiper wipertab} {bind_handle $tag "Drag to move the split" drag_wiper}
}

# An item that can be dragged with any tool, which `dragTool` replaces meanwhile.
proc bind_handle {tag tooltip dragTool} {
    .cdisplay bind $tag <Enter> "customCursorSet .cdisplay tune; [list helptext $tooltip]"
    .cdisplay bind $tag <Leave> {sync_cursors; helptext ""}
    .cdisplay bind $tag <ButtonPress-1> "begin_drag $dragTool %x %y"
}

proc begin_drag {tool x y} {
    lappend ::mouseTools [getMouseTool]
    setMouseTool $::toolNumber($tool)
    set ::dragStart [list $x $y]
}

# Whether the pointer has left the place of its press. The control Event then names the control that the
# viewer sets at the release.
proc is_dragged {key x y} {
    lassign $::dragStart startX startY
    set entry $::control($key,entries)
    if {[getEvent] != $entry && hypot($x - $startX, $y - $startY) > 2} {setEvent $entry}
    expr {[getEvent] == $entry}
}

proc drag_guide {tag x y} {
    if {$tag in {crop_left crop_right}} {
        .cdisplay coords $tag $x 0 $x [.cdisplay cget -height]
    } else {
        .cdisplay coords $tag 0 $y [.cdisplay cget -width] $y
    }
}

proc press_display {button x y} {
    finish_editing
    focus -force .cdisplay  ;# without a window manager nothing else brings it back to this window
    if {[is_shown .cdisplay buf_pop] || [is_shown .cdisplay aboutbox]} {
        .cdisplay delete buf_pop aboutbox
        return
    }
    mouse $button 0 $x $y 0
    keep_on_display buf_pop
}

proc release_display {button x y} {
    close_popups
    # Whoever clicks a guide or the target without dragging it means the picture below.
    if {[current_tool] in {drag_guide drag_dot} && ![getEvent]} {setMouseTool [popMouseTool]}
    mouse $button 1 $x $y 0
    if {![window_is_open]} return
    setAlt 0
    sync_custom_widgets
}

proc key_on_display {script} {
    if {$::openDialogs ne ""} return
    close_popups
    .cdisplay delete buf_pop
    uplevel #0 $script
    if {[window_is_open]} sync_custom_widgets
}

# Escape closes what has popped up over the window, and only without that asks to cancel.
proc escape_script {keysym} {
    if {[is_shown .cdisplay myabout]} {return close_help}
    set popups {.cLess menu .cmore menu .cdisplay buf_pop .cdisplay aboutbox}
    foreach name $::banks {lappend popups .fra$name choices}
    foreach {canvas tag} $popups {
        if {[is_shown $canvas $tag]} {return {.cdisplay delete aboutbox}}
    }
    return [list key $keysym 0]
}

proc press_modifier {} {
    set tool [current_tool]
    if {$::toolBeforeModifier ne "" || ![info exists ::oppositeTool($tool)]} return
    set ::toolBeforeModifier $tool
    setMouseTool $::toolNumber([lindex $::oppositeTool($tool) 0])
    sync_custom_widgets
}

proc release_modifier {} {
    if {$::toolBeforeModifier eq ""} return
    choose_tool $::toolBeforeModifier
    sync_custom_widgets
}

# Moves an item the least distance that brings all of it into view.
proc keep_on_display {tag} {
    if {![window_is_open] || ![is_shown .cdisplay $tag]} return
    lassign [.cdisplay bbox $tag] left top right bottom
    .cdisplay move $tag [expr {max(-$left, min(0, [.cdisplay cget -width] - $right))}] \
        [expr {max(-$top, min(0, [.cdisplay cget -height] - $bottom))}]
}

proc display_resized {} {
    foreach tag [list aboutbox {*}$::openDialogs] {.cdisplay coords $tag [display_centre]}
    foreach tag [array names ::palette] {keep_on_display $tag}
    restore_about
}
