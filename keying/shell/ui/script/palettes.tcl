# The palettes: inputs, outputs, the colour box and (time_controls.tcl) time. Each is in one place at
# a time: floating over the display, docked in the lower panel, or hidden.

# The tag of its window item -> frame, canvas, the height at which it first floats.
array set palette {
    vtr        {.fjogger   .sjogger   32}
    kvxinputs  {.finputs   .cInputs   85}
    kvxoutputs {.foutputs  .cOutputs  268}
    colorbar   {.fcolorbar .ccolorbox 452}
}
set dockedPalette ""  ;# the one that belongs into the lower panel, even while it floats

# The viewer draws the thumbnails.
proc make_thumbnails {} {
    foreach name {fg bg cp gr ho pfg pfga mat shad comp oly snp} {
        image create photo .${name}_thumb -width [enlarged 38] -height [enlarged 26]
    }
}

# A frame and a canvas with a title bar to drag and a close button.
proc make_palette {tag picture} {
    lassign $::palette($tag) frame canvas
    frame $frame
    pack [picture_canvas $canvas $picture] -in $frame
    $canvas create rectangle 5 5 249 17 -outline "" -tags titlebar
    $canvas create image 250 5 -anchor nw -image .close -tags close
    $canvas bind titlebar <ButtonPress-1> "raise_with_content $frame; lassign {%X %Y} ox oy"
    $canvas bind titlebar <B1-Motion> [list drag_palette $tag %X %Y]
    $canvas bind close <ButtonRelease-1> "toggle_palette $tag; sync_buttons"
}

proc drag_palette {tag x y} {
    .cdisplay move $tag [expr {$x - $::ox}] [expr {$y - $::oy}]
    keep_on_display $tag
    lassign [list $x $y] ::ox ::oy
}

proc toggle_palette {tag} {
    if {![is_shown .cdisplay $tag]} {
        float_palette $tag
    } elseif {$tag eq $::dockedPalette} {
        dock_palette $tag
    } else {
        .cdisplay delete $tag
    }
}

# Where the display is too short for the column of palettes, the rest go to its right edge.
proc float_palette {tag} {
    lassign $::palette($tag) frame canvas y
    set fits [expr {[enlarged [expr {$y + [$canvas cget -height]}]] <= [.cdisplay cget -height]}]
    .cmore delete $tag
    $canvas itemconfigure close -state normal
    if {$fits} {
        show_on .cdisplay $tag $frame 0 [enlarged $y]
    } else {
        show_on .cdisplay $tag $frame [.cdisplay cget -width] \
            [enlarged [expr {$tag eq "colorbar" ? 32 : 250}]] ne
        keep_on_display $tag
    }
}

proc dock_palette {tag} {
    lassign $::palette($tag) frame canvas
    .cmore delete {*}[array names ::palette]
    .cdisplay delete $tag
    $canvas itemconfigure close -state hidden
    show_on .cmore $tag $frame 756 20
    set ::dockedPalette $tag
}

proc place_thumbnail {canvas name y image} {
    $canvas create image 68 [expr {$y - 3}] -anchor nw -image .${name}_thumb -tags ${name}_thumb
    bind_help $canvas ${name}_thumb "Show this image"
    $canvas bind ${name}_thumb <ButtonRelease-1> [list display $::buffer($image)]
}

# Inputs

# name -> control, its values for on and off, its name in the history
array set inputSwitch {
    bg {BGMode 2 4 BG}  cp {CleanPlate 1 0 CP}
    gr {Garbage 1 0 "Garbage Matte"}  ho {Holdout 1 0 "Holdout Matte"}
}

proc make_inputs {} {
    make_palette kvxinputs .inputs_base
    foreach {name y image title command} {
        fg  26 foreground  "Foreground"    kvx_GetForeground
        bg  58 background  "Background"    kvx_GetBackground
        cp  90 clean_plate "Clean Plate"   kvx_GetCleanPlate
        gr 122 garbage     "Garbage Matte" kvx_GetGarbage
        ho 154 holdout     "Holdout Matte" kvx_GetHoldout
    } {
        if {$name eq "fg"} {
            image_button .cInputs fg_in 7 $y "The Foreground is always used" {} -faces eye -selected 1
        } else {
            image_button .cInputs ${name}_in 7 $y "Enable/Disable $title" \
                "switch_input $name \[expr {!\[input_is_on $name\]}\]" \
                -faces eye -selected "\[input_is_on $name\]"
        }
        image_button .cInputs ${name}_in_folder 36 $y "Import $title" \
            [list between_renders [list import_input $name "Import $title" $command]] -faces folder
        dis_${name}_in_folder
        proc enable_import_$name {} en_${name}_in_folder
        place_thumbnail .cInputs $name $y $image
    }
}

proc input_is_on {name} {
    lassign $::inputSwitch($name) key on
    expr {[get$key] == $on}
}

proc switch_input {name isOn} {
    lassign $::inputSwitch($name) key on off title
    set$key [expr {$isOn ? $on : $off}]
    record $key "[expr {$isOn ? "Enable" : "Disable"}] $title"
    setUpdateThumbs 1
    render
}

# Outputs

proc make_outputs {} {
    make_palette kvxoutputs .outputs_base
    # `opaque` is the value of NoOutputMatte, where that matters.
    foreach {name y output opaque shown text what} {
        pfg   26 processed    1  despilled    "output PFG"          "processed foreground"
        pfga  58 processed    0  despilled    "output PFGA"         "processed foreground with alpha"
        mat   90 matte        "" matte        "output matte"        "matte"
        shad 122 shadow_matte "" shadow_matte "output shadow matte" "shadow matte"
        comp 154 composite    "" composite    "output Composite"    "composite"
    } {
        image_button .cOutputs ${name}_out 22 $y "Return the $what to the host application" \
            [list choose_output $output $opaque $text] \
            -faces eye -selected "\[[list is_output $output $opaque]\]"
        place_thumbnail .cOutputs $name $y $shown
    }
}

proc is_output {image opaque} {
    expr {[getOutBuff] == $::buffer($image) && ($opaque eq "" || $opaque == !![getNoOutputMatte])}
}

proc choose_output {image opaque text} {
    setOutBuff $::buffer($image)
    if {$opaque ne ""} {setNoOutputMatte $opaque}
    record OutBuff $text
    if {$image eq "shadow_matte" && ![getShadow]} {
        helptext "There is no shadow matte until Screen and Shadow are switched on"
    }
}

# The colour box: the readout, and below it the picker that the viewer draws into its background.

set pickerTop 68

proc make_colorbox {} {
    make_palette colorbar .color_picker_lg
    .ccolorbox create rectangle 6 23 40 60 -fill black -outline $::color(edge) -tags cbox
    .ccolorbox create rectangle 40 23 74 60 -fill black -outline $::color(edge) -tags cbox2
    bind_help .ccolorbox cbox "The color under the pointer"
    bind_help .ccolorbox cbox2 "The color that was sampled last"
    foreach {tag x y} {
        mcol_r 100 31  mcol_g 100 52  mcol_b 160 31  mcol_a 160 52  mpos_x 220 31  mpos_y 220 52
    } {
        .ccolorbox create text $x $y -anchor w -font textFont -tags $tag
    }
    .ccolorbox create text 230 12 -anchor e -font smallvetica -fill white -state disabled -tags zpc
    .ccolorbox create image 236 5 -anchor nw -image .spin_open -tags cbspin
    bind_help .ccolorbox cbspin "Show/Hide Color Picker"
    .ccolorbox bind cbspin <ButtonRelease-1> {show_color_picker [expr {![color_picker_is_shown]}]}

    foreach {event script} {
        <ButtonPress-1> {mouse 1 1 %x %y 1}   <Double-Button-1> render
        <B1-Motion> {motion %x %y 1}          <Motion> {passive %x %y 1}
    } {
        bind .ccolorbox $event \
            [at_pictures "if {%y >= \$pickerTop && \[color_picker_is_shown\]} {$script}"]
    }
}

proc color_picker_is_shown {} {
    expr {[.ccolorbox itemcget base -image] eq ".color_picker_lg"}
}

proc show_color_picker {shown} {
    set picture [expr {$shown ? ".color_picker_lg" : ".color_picker_sm"}]
    .ccolorbox itemconfigure base -image $picture
    .ccolorbox itemconfigure cbspin -image [expr {$shown ? ".spin_open" : ".spin_shut"}]
    .ccolorbox configure -height [picture_height $picture]
}

proc reveal_color_picker {} {
    show_color_picker 1
    if {![is_shown .cdisplay colorbar]} {float_palette colorbar}
}
