# The rocker slider. A row K has one line, or three for a colour, whose items and holders are named
# after K, or after redK, grnK and bluK:
#
#   x 2      139     190    215            395  399 412 425
#     label  value   rocker |min  track  max|   d   a   u
#
# A line has four values, each with a marker on the track: the current one (.eK), the default
# (.edefK), the automation's (.eautoK) and the user's (.euserK). The toggles d, a and u recall them.
# The array `row` describes the rows.

set trackLeft 215
set trackWidth 180
set rockerMiddle 200
set rockerStep 5
array set markerColor {def #EE8888  auto #CC88EE  user #88EE88  "" black}
array set toggleTag {def d  auto a  user u}

# The backing's channel and the pixels' range for which the holders' values are meant.
set shownIndex 0
set shownPixMax 255

# Defines make_fK, which builds a row and answers its number of lines, scpt_setK, and the
# procedures sync_slider_K, sync_def_K, sync_auto_K and sync_user_K that the library calls.
proc define_sliders {} {
    global row
    foreach {name range label ends tooltip} $::sliderRows {
        set key [expr {[info exists ::rowControl($name)] ? $::rowControl($name) : $name}]
        set isColor [expr {[llength $::control($key,entries)] == 3}]
        array set row [list $name,key $key  $name,range $range  $name,label $label \
            $name,ends $ends  $name,tooltip $tooltip \
            $name,lines [expr {$isColor ? "red$name grn$name blu$name" : $name}] \
            $name,inRoles [expr {$isColor && $key ni $::rgbControls}]]
        lappend row(all) $name
        lappend row(of,$key) $name

        proc make_f$name {canvas y pitch} "make_slider $name \$canvas \$y \$pitch"
        proc scpt_set$name {args} "set$key {*}\[exchange_channels $name \$args\]"
        foreach kind {slider def auto user} {
            proc sync_${kind}_$name {args} "sync_row $kind $name \$args"
        }
    }
}

# The background and the label of one line of any kind of row.
proc make_row_label {canvas line y label} {
    $canvas create rectangle 2 $y 452 [expr {$y + 19}] -width 0 -fill $::color(row) -tags rect$line
    $canvas create image 2 $y -anchor nw -image .$label -tags label$line
}

proc bind_row_help {canvas line tooltip} {
    bind_help $canvas rect$line $tooltip
    bind_help $canvas label$line $tooltip
}

proc make_slider {name canvas y pitch} {
    global row
    set row($name,canvas) $canvas
    set lines $row($name,lines)
    set labels [lrange [list $row($name,label) SLGreen SLBlue] 0 [llength $lines]-1]
    foreach line $lines label $labels {
        make_slider_line $name $line $canvas [expr {$y + 1}] $label
        incr y $pitch
    }
    label_slider $name
    foreach kind {def auto user ""} {store_values $name $kind [factory_setting $row($name,key)]}
    select_toggle $name $lines def
    llength $lines
}

proc make_slider_line {name line canvas y label} {
    global color trackLeft trackWidth
    set top [expr {$y + 2}]
    set bottom [expr {$y + 16}]
    set right [expr {$trackLeft + $trackWidth}]
    set ::row($line,top) $top
    make_row_label $canvas $line $y $label

    $canvas create rectangle 139 $top 182 $bottom -fill $color(field) -outline $color(groove) \
        -tags [list ent$line field$line]
    $canvas create text 180 [expr {$y + 10}] -anchor e -font textFont \
        -tags [list txt$line field$line]
    bind_help $canvas field$line "Click to type a value"
    $canvas bind field$line <ButtonPress-1> [list edit_slider $name $line]

    $canvas create rectangle [expr {$trackLeft - 3}] $y [expr {$right + 3}] [expr {$y + 19}] \
        -outline "" -tags track$line
    $canvas create image $trackLeft $y -anchor nw -tags [list min$line track$line]
    $canvas create image $right $y -anchor ne -tags [list max$line track$line]
    $canvas create rectangle [expr {$trackLeft - 1}] [expr {$y + 11}] $right $bottom \
        -fill $color(field) -outline $color(groove) -tags track$line
    foreach kind {def auto user ""} {
        $canvas create line 0 0 0 0 -width 2 -fill $::markerColor($kind) \
            -tags [list mark$kind$line track$line]
    }
    $canvas bind track$line <ButtonPress-1> "begin_adjusting; drag_track $name $line %x"
    $canvas bind track$line <B1-Motion> "drag_track $name $line %x"
    $canvas bind track$line <ButtonRelease-1> "commit_user_value $name $line"

    $canvas create image 190 $top -anchor nw -image .rocko_flat -tags rock$line
    foreach {event script} [list \
        <Enter> "%W itemconfigure rock$line -image .rocko_over
                 helptext {Click for a step down or up, or drag sideways}" \
        <Leave> "%W itemconfigure rock$line -image .rocko_flat; helptext {}" \
        <ButtonPress-1> "press_rocker $name $line %x" \
        <B1-Motion> "drag_rocker $name $line %x" \
        <ButtonRelease-1> "%W itemconfigure rock$line -image .rocko_flat
                           commit_user_value $name $line"] {
        $canvas bind rock$line $event $script
    }

    foreach {kind x tooltip} {
        def  399 "Go to the default value (red marker)"
        auto 412 "Go to the value that the automation tools found (violet marker)"
        user 425 "Go to the value that you set last (green marker)"
    } {
        set tag $::toggleTag($kind)$line
        $canvas create image $x $top -anchor nw -tags $tag
        $canvas bind $tag <Enter> "[list helptext $tooltip]; show_toggles $name $line $kind"
        $canvas bind $tag <Leave> "helptext {}; show_toggles $name $line"
        $canvas bind $tag <ButtonPress-1> [list recall_value $name $line $kind]
    }
}

# Gives a row the pictures and the tooltip that fit the backing's colour.
proc label_slider {name} {
    global row greenLabel greenEnds
    set isGreen [expr {$::shownIndex == $::colorIndex(green)}]
    set canvas $row($name,canvas)
    lassign [list $row($name,label) " $row($name,tooltip) " {*}$row($name,ends)] label tooltip min max
    if {$isGreen && [info exists greenLabel($name)]} {lassign $greenLabel($name) label tooltip}
    if {$isGreen && [info exists greenEnds($name)]} {lassign $greenEnds($name) min max}
    $canvas itemconfigure label[lindex $row($name,lines) 0] -image .$label
    foreach line $row($name,lines) {
        $canvas itemconfigure min$line -image .XMin$min
        $canvas itemconfigure max$line -image .XMax$max
        bind_row_help $canvas $line $tooltip
    }
}

# What the library resets a control to before the present backing, for pixels of 8 bits.
proc factory_setting {key} {
    set isGreen [expr {$::shownIndex == $::colorIndex(green)}]
    return $::control($key,[expr {$isGreen && [info exists ::control($key,green)] ? "green" : "default"}])
}

# Brings labels and held values in line with the backing's channel and the pixels' range. Factory
# settings follow the backing.
proc relabel {} {
    global row shownIndex shownPixMax
    set pixMax [expr {max([getPixMax], 1)}]
    if {[getColorIndex] == $shownIndex && $pixMax == $shownPixMax} return
    foreach name $row(all) {
        set factory($name) [factory_setting $row($name,key)]
        foreach kind {def auto user ""} {
            set values [exchange_channels $name [held_values $name $kind]]
            if {"PixMax" in $row($name,range)} {
                set values [lmap value $values {expr {$value * $pixMax / $shownPixMax}}]
            }
            lappend moved $name $kind $values
        }
    }
    set shownIndex [getColorIndex]
    set shownPixMax $pixMax
    foreach {name kind values} $moved {
        set now [factory_setting $row($name,key)]
        if {$now ne $factory($name) && $values eq $factory($name)} {set values $now}
        store_values $name $kind [exchange_channels $name $values]
    }
    foreach name [concat [array names ::greenLabel] [array names ::greenEnds]] {label_slider $name}
}

# From the order of a control's values to red, green, blue, and equally back.
proc exchange_channels {name values} {
    if {!$::row($name,inRoles)} {return $values}
    lassign $values first second third
    if {$::shownIndex == $::colorIndex(green)} {return [list $first $third $second]}
    if {$::shownIndex == $::colorIndex(red)} {return [list $third $second $first]}
    return $values
}

proc slider_range {name} {
    string map [list PixMax $::shownPixMax] $::row($name,range)
}

# The number of values that the track's width stands for.
proc slider_span {name} {
    lassign [slider_range $name] low high
    expr {$high - $low + ("PixMax" in $::row($name,range) ? 0.0 : 0.001)}
}

# `kind` is def, auto, user, or "" for the current values; their order is red, green, blue.
proc held_values {name kind} {
    lmap line $::row($name,lines) {.e$kind$line get}
}

proc store_values {name kind values} {
    foreach line $::row($name,lines) value $values {store_value $name $line $kind $value}
}

proc store_value {name line kind value} {
    lassign [slider_range $name] low high
    set value [clamp $value $low $high]
    hold .e$kind$line $value
    set canvas $::row($name,canvas)
    set x [expr {$::trackLeft + ($value - $low) / [slider_span $name] * $::trackWidth}]
    lassign [expr {$kind eq "" ? {7 17} : {9 15}}] from to
    set top $::row($line,top)
    $canvas coords mark$kind$line $x [expr {$top + $from}] $x [expr {$top + $to}]
    if {$kind eq ""} {$canvas itemconfigure txt$line -text $value}
}

# What the library's sync_KIND_K commands do; `values` are in the control's order.
proc sync_row {kind name values} {
    relabel
    set values [exchange_channels $name $values]
    if {$kind eq "slider"} {
        if {$values ne [held_values $name ""]} {store_values $name "" $values}
        return
    }
    foreach twin $::row(of,$::row($name,key)) {
        if {$kind eq "auto"} {
            if {[held_values $twin user] eq [held_values $twin def]} {store_values $twin user $values}
            select_toggle $twin $::row($twin,lines) auto
            keep_backing_as_default $twin $values
        }
        store_values $twin $kind $values
        if {$kind ne "def"} {store_values $twin "" $values}
    }
}

# A backing colour has no factory default: the sampled one stands in, instead of black.
proc keep_backing_as_default {name values} {
    if {$::row($name,key) ne "BackingColor"} return
    foreach kind {def auto} {store_values $name $kind $values}
}

proc init_slider_ticks {} {
    foreach name $::row(all) {
        sync_user_$name {*}[get$::row($name,key)]
        keep_backing_as_default $name [held_values $name user]
        if {[held_values $name user] ne [held_values $name def]} {
            select_toggle $name $::row($name,lines) user
        }
    }
}

proc select_toggle {name lines kind} {
    foreach line $lines {
        set ::row($line,toggle) $kind
        show_toggles $name $line
    }
}

proc show_toggles {name line {hovered ""}} {
    foreach {kind tag} [array get ::toggleTag] {
        set state [expr {$kind eq $::row($line,toggle) ? "_down" : $kind eq $hovered ? "_over" : ""}]
        $::row($name,canvas) itemconfigure $tag$line -image .slidetog$kind$state
    }
}

# What the user does

proc begin_adjusting {} {
    close_popups
    if {[is_rendering]} {setAbort 1}
}

proc set_user_value {name line value} {
    foreach kind {user ""} {store_value $name $line $kind $value}
}

proc press_rocker {name line x} {
    begin_adjusting
    set isLeft [expr {$x < $::rockerMiddle}]
    $::row($name,canvas) itemconfigure rock$line \
        -image [expr {$isLeft ? ".rocko_left_press" : ".rocko_rt_press"}]
    hold .exmousepos $x
    set_user_value $name $line [expr {[.e$line get] + ($isLeft ? -1 : 1) * $::rockerStep}]
}

proc drag_rocker {name line x} {
    set change [expr {[mouse_dir $x] * [mouse_magnitude $x] * $::rockerStep}]
    hold .exmousepos $x
    set_user_value $name $line [expr {[.euser$line get] + $change}]
}

# The direction (-1 or 1) and the distance of the pointer's move since the rocker's last event.
proc mouse_dir {x} {
    expr {$x < [.exmousepos get] ? -1 : 1}
}

proc mouse_magnitude {x} {
    hold .exmousemag [expr {abs($x - [.exmousepos get])}]
    .exmousemag get
}

proc drag_track {name line x} {
    set fraction [expr {double($x - $::trackLeft) / $::trackWidth}]
    set_user_value $name $line \
        [expr {[lindex [slider_range $name] 0] + round($fraction * [slider_span $name])}]
}

proc edit_slider {name line} {
    close_popups
    setAbort 1
    set top $::row($line,top)
    edit_value $::row($name,canvas) [list 136 [expr {$top - 2}] 187 [expr {$top + 17}]] \
        [.e$line get] [list enter_typed_value $name $line]
}

proc enter_typed_value {name line text} {
    set value [typed_integer $text]
    if {$value eq ""} {
        helptext "\"$text\" is not a whole number from [join [slider_range $name] { to }]"
        return
    }
    set_user_value $name $line $value
    apply_value $name $line user
    after 0 render
}

proc commit_user_value {name line} {
    recall_value $name $line user
}

proc recall_value {name line kind} {
    close_popups
    apply_value $name $line $kind
    render
}

# Sets the control to the default, automation or user value of a line.
proc apply_value {name line kind} {
    store_value $name $line "" [.e$kind$line get]
    select_toggle $name $line $kind
    set values [held_values $name ""]
    set key $::row($name,key)
    scpt_set$name {*}$values
    record $key "Set $::control($key,label) $values"
}
