# The rows of the banks that are no sliders: radio selectors, the overlay's colour, the trim checks.

# Defines make_fK for each, as define_sliders does.
proc define_choosers {} {
    foreach {key label tooltip choices} $::radioRows {
        proc make_f$key {canvas y pitch} \
            "[list make_radio $key $label $tooltip $choices] \$canvas \[incr y\]; return 1"
    }
    foreach {name prefix} $::colorRows {
        proc make_f$name {canvas y pitch} \
            "make_color_chooser $name $prefix \$canvas \[incr y\]; return 1"
    }
}

# The name that follows a value in a list of values and names; the value itself if it has none.
proc radio_string {choices value} {
    expr {[dict exists $choices $value] ? [dict get $choices $value] : $value}
}

proc make_radio {key label tooltip choices canvas y} {
    global color
    make_row_label $canvas $key $y $label
    bind_row_help $canvas $key " $tooltip "
    $canvas create rectangle 139 [expr {$y + 2}] 229 [expr {$y + 16}] -fill $color(field) \
        -outline $color(groove) -tags select$key
    $canvas create text 143 [expr {$y + 10}] -anchor w -font textFont \
        -tags [list seltxt$key select$key]
    $canvas create image 230 [expr {$y + 2}] -anchor nw -image .roll -tags [list roll$key select$key]
    $canvas bind select$key <ButtonPress-1> [list toggle_choices $key $canvas [expr {$y + 2}]]

    frame .fpop$key -relief solid -borderwidth 1
    foreach {value name} $choices {
        set choice [label .fpop$key.v$value -text $name -anchor w -padx 8 -pady 3 -width 12 \
            -background $color(row) -activebackground white]
        pack $choice -fill x
        bind $choice <Enter> {%W configure -state active}
        bind $choice <Leave> {%W configure -state normal}
        bind $choice <ButtonRelease-1> [list choose_radio $key $canvas $value $name]
    }
}

proc toggle_choices {key canvas y} {
    set wasOpen [is_shown $canvas pop$key]
    close_popups
    if {$wasOpen} return
    show_on $canvas pop$key .fpop$key 230 $y sw
    $canvas addtag choices withtag pop$key
}

proc choose_radio {key canvas value name} {
    $canvas itemconfigure seltxt$key -text $name
    set$key $value
    record $key "$::control($key,label) $name"
    $canvas delete pop$key
    render
}

set hueLeft 213

proc make_color_chooser {name prefix canvas y} {
    set tooltip "Choose Overlay color"
    make_row_label $canvas $name $y SLOverlayColor
    bind_row_help $canvas $name $tooltip
    incr y 2
    $canvas create rectangle 139 $y 180 [expr {$y + 15}] -width 0 -tags ${prefix}_rect
    lappend ::overlayRects $canvas ${prefix}_rect
    $canvas create image $::hueLeft $y -anchor nw -image .SSHue -tags ${prefix}_swatch
    bind_help $canvas ${prefix}_swatch $tooltip
    $canvas bind ${prefix}_swatch <ButtonPress-1> {choose_overlay_color %x}
}

proc choose_overlay_color {x} {
    set column [clamp [expr {$x - $::hueLeft}] 0 [expr {[picture_width .SSHue] - 1}]]
    set rgb [.SSHue get [enlarged $column] [enlarged 4]]
    setOverlayRGB {*}$rgb
    sync_overlay_color
    render
}

proc sync_overlay_color {} {
    set fill [hexcolor {*}[lmap value [getOverlayRGB] {clamp $value 0 255}]]
    foreach {canvas tag} $::overlayRects {update_item $canvas $tag -fill $fill}
}

# The sides from which the classic algorithm shrinks its matte.
proc make_TrimChecks {canvas y} {
    make_row_label $canvas Trim [incr y] SLTrim
    foreach {side x} {Left 139  Right 204  Top 269  Bottom 334} {
        set word [string tolower $side]
        image_button $canvas trim$word $x [expr {$y + 1}] "Shrink the matte from the $word" \
            [list toggle_trim Trim$side] -selected "\[getTrim$side\]"
    }
}

proc toggle_trim {key} {
    flip $key
    record $key "Set $key [get$key]"
    render
}
