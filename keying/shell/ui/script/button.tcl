# The image button: a canvas item tagged N that shows .N_flat, .N_up (under the pointer), .N_down
# (pressed or selected) or .N_disa. While the pointer is over it, .eN holds the face to return to.

set buttonConditions {}  ;# tag -> the expression that is true while the button is selected
set pressedButton ""

# Creates a button and its procedures N_proc, N_help, en_N, dis_N and set_enable_N.
#   action      a procedure body
#   -selected   an expression of the controls; sync_buttons keeps the button down while it is true
#   -faces      the name of the pictures, where several buttons share them
proc image_button {canvas tag x y tooltip action args} {
    set options [dict merge [list -selected 0 -faces $tag] $args]
    set selected [dict get $options -selected]
    set ::button($tag) [list $canvas [dict get $options -faces]]
    if {$selected ne "0"} {dict set ::buttonConditions $tag $selected}

    $canvas create image $x $y -anchor nw -tags $tag
    hold .e$tag ""
    set_face $tag flat
    proc ${tag}_proc {} "$action\n[list button_result $selected]"
    proc ${tag}_help {} [list helptext $tooltip]
    proc en_$tag {} [list set_face $tag flat]
    proc dis_$tag {} [list set_face $tag disa]
    proc set_enable_$tag {enabled} "if {\$enabled == 1} en_$tag else dis_$tag"
    foreach {event handler} {
        <Enter> enter_button  <Leave> leave_button
        <ButtonPress-1> press_button  <ButtonRelease-1> release_button
    } {
        $canvas bind $tag $event [list $handler $tag]
    }
}

# What N_proc answers: 1 keeps the button down, 0 lets it come up.
proc button_result {selected} {
    if {![window_is_open]} {return 0}
    sync_custom_widgets
    if $selected {return 1} else {return 0}
}

proc shown_face {tag} {
    lindex [split [[lindex $::button($tag) 0] itemcget $tag -image] _] end
}

# The photo image of a face. All but the flat ones are decoded when they are first asked for: they
# are most of the window's pictures, and would slow its start.
proc face_image {faces face} {
    set name .${faces}_$face
    if {[info exists ::waitingFace($name)]} {
        image create photo $name -format png -data $::waitingFace($name)
        unset ::waitingFace($name)
        enlarge_picture $name
    }
    return $name
}

proc show_face {tag face} {
    lassign $::button($tag) canvas faces
    update_item $canvas $tag -image [face_image $faces $face]
}

# Sets the face that a button has at rest.
proc set_face {tag face} {
    set remembered [.e$tag get]
    if {$remembered eq $face} return
    if {$remembered ne ""} {hold .e$tag $face}
    show_face $tag $face
}

proc turn_on {tag} {set_face $tag down}
proc turn_off {tag} {set_face $tag flat}

proc sync_buttons {} {
    dict for {tag selected} $::buttonConditions {
        if {[shown_face $tag] eq "disa"} continue
        if $selected {turn_on $tag} else {turn_off $tag}
    }
}

proc enter_button {tag} {
    # After a click that closed its menu, the canvas reports the pointer on the entry once more.
    if {![winfo viewable [lindex $::button($tag) 0]]} return
    ${tag}_help
    if {[shown_face $tag] eq "disa" || [.e$tag get] ne ""} return
    hold .e$tag [shown_face $tag]
    show_face $tag up
}

proc leave_button {tag} {
    if {[.e$tag get] ne ""} {show_face $tag [.e$tag get]}
    hold .e$tag ""
    set ::pressedButton ""
    helptext ""
    update_item .cLess ptxt -text [getLogicString]
}

proc press_button {tag} {
    if {[shown_face $tag] eq "disa"} return
    set ::pressedButton $tag
    show_face $tag down
}

proc release_button {tag} {
    set clicked [expr {$::pressedButton eq $tag}]
    set ::pressedButton ""
    set ::closedMenu $::currentMenu
    close_popups
    set result [if {$clicked} ${tag}_proc]
    set ::closedMenu ""
    if {![window_is_open] || $result ni {0 1}} return
    set face [expr {$result ? "down" : "flat"}]
    set_face $tag $face
    show_face $tag $face
}
