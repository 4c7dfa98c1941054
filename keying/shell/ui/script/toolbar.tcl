# The toolbar .cLess. Buttons that share a place are alternatives, of which one is raised.

proc make_toolbar {} {
    picture_canvas .cLess .less_base kvxlessbase
    make_command_row
    make_display_buttons
    make_automation_tools
    make_view_icons
    make_background_buttons
    make_process_toggles
    .cLess create text 816 76 -anchor w -font textFont -tags ptxt
}

proc toolbar_button {args} {
    image_button .cLess {*}$args
}

proc make_command_row {} {
    foreach {tag x menu tooltip} {
        files        5 settingsmenu "Settings Pop-up Menu"
        settings     5 settingsmenu "Settings Pop-up Menu"
        softreset  180 resets       "Reset pop-up menu"
        screen     246 automenu     "Automation Pop-up Menu - Screen: Choose Tool from below"
        matte      246 automenu     "Automation Pop-up Menu - Matte: Choose Tool from below"
        spill      246 automenu     "Automation Pop-up Menu - Spill: Choose Tool from below"
        color      246 automenu     "Automation Pop-up Menu - Color: Choose Tool from below"
        foreground 416 fgmenu       "Foreground View Pop-up Menu"
        overlay    494 overlaymenu  "Overlay View Pop-up Menu"
        mattevp    572 matmenu      "Matte View Pop-up Menu"
        proxy      729 Proxymenu    "Proxy resolution Pop-up Menu --for faster preview rendering--"
        help       987 helpbutton   "Help Pop-up Menu"
    } {
        toolbar_button $tag $x 4 $tooltip [list toggle_menu .f$menu .cLess $tag]
    }
    toolbar_button undo 76 4 "Step Back in History" {interrupt kvx_undo}
    toolbar_button redo 128 4 "Step Forward in History" {interrupt kvx_redo}
    toolbar_button comp 650 4 "Show Composite" {show_view c; redraw}
    toolbar_button less 781 4 "Show Less Controls" {show_lower_panel 0}
    toolbar_button more 781 4 "Show More Controls" {show_lower_panel 1}
    toolbar_button hok 833 4 "Accept changes and return to host application" accept_changes
    toolbar_button cancel 910 4 "Revert to original settings and return to host application" {
        choose_tool pointer
        ask .fconfirm discard_changes
    }
}

# Shows the image that a key of the viewer stands for.
proc show_view {character} {
    choose_tool pointer
    press_key $character
}

proc toggle_split {name} {
    setSplit [expr {[getSplit] == $::split($name) ? $::split(none) : $::split($name)}]
    press_key a
    render  ;# the other half may never have been looked at
}

proc make_display_buttons {} {
    toolbar_button 1up 9 36 "Single panel image display" {press_key Y} \
        -selected {[getSplit] == $::split(none)}
    toolbar_button 2up 9 59 "Dual panel image display" {press_key 2} \
        -selected {[getSplit] == $::split(dual)}
    toolbar_button horz 36 36 "Side by Side Split Screen" {toggle_split across} \
        -selected {[getSplit] == $::split(across)}
    toolbar_button vert 36 59 "Top/Bottom Split Screen" {toggle_split down} \
        -selected {[getSplit] == $::split(down)}
    tool_button pan 68 36 pan "Pan Tool"
    toolbar_button zoom 68 59 "Zoom Tool" {choose_tool zoom} \
        -selected {[current_tool] in {zoom zoom_out}}
    tool_button pntr 218 59 pointer "Select Pointer"

    foreach {tag x y key show tooltip} {
        trgt       100 36 SampleDot     redraw "Show/Hide Backing Color Sample Pixel"
        guide      100 59 Guides        redraw "Show/Hide Guides"
        minvertrev 131 36 InvertMattes  redraw "Invert Matte View (for Display Only)"
        invrev     131 59 InvertOverlay render "Invert Screen Overlay View"
    } {
        toolbar_button $tag $x $y $tooltip "flip $key; $show" -selected "\[get$key\]"
    }
    foreach {tag x y palette tooltip} {
        jog     159 36 vtr        "Show/Hide Time Controls"
        insp    159 59 colorbar   "Show/Hide Color Palette"
        inputs  190 36 kvxinputs  "Show/Hide Inputs Palette"
        outputs 190 59 kvxoutputs "Show/Hide Outputs Palette"
    } {
        toolbar_button $tag $x $y $tooltip [list toggle_palette $palette] \
            -selected "\[is_shown .cdisplay $palette\]"
    }
    # Each names what is shown now, and moves on to the next.
    foreach {tag next tooltip} {
        field1 2 "Display Odd Lines"  field2 0 "Display Even Lines"  ilace 1 "Full Frame display"
    } {
        toolbar_button $tag 218 36 $tooltip "setInterlaced $next; redraw"
    }
}

proc tool_button {tag x y tool tooltip} {
    toolbar_button $tag $x $y $tooltip [list choose_tool $tool] \
        -selected "\[current_tool\] eq {$tool}"
}

proc make_automation_tools {} {
    .cLess create image 250 32 -anchor nw -image .tools_base -tags toolsbase
    foreach {tag x tool tooltip} {
        scrsample   250 sample_backing "Sample Backing Color"
        scrfill     305 add_overlay    "Add overlay: drag over backing that the overlay misses"
        screrase    360 remove_overlay "Remove overlay: drag over subject that the overlay covers"
        matsample   250 fill_matte     "Fill matte: drag over subject that should be opaque"
        mathold     305 remove_noise   "Remove noise: drag over backing that should be clear"
        matremove   360 hold_detail    "Restore detail: drag over hair or glass that was lost"
        mathshdw    360 hold_detail    "Hold shadows and detail: drag over what should be kept"
        spilremove  305 remove_spill   "Remove spill: drag over subject tinged by the backing"
        spilrestore 360 restore_spill  "Restore colors: drag over subject that lost its own color"
        clrclr      250 match_color    "Match colors: click the subject, then the background"
        clrshdw     305 tint_shadow    "Tint shadows: click a color for the composited shadows"
    } {
        tool_button $tag $x 32 $tool $tooltip
    }
}

# Raises the tools of the set named in .edropper_set, and that set's face of the menu button.
proc sync_droppers {} {
    set name [.edropper_set get]
    set keepsShadows [expr {[getScreenCorrect] && ![is_classic]}]
    set tools [dict get [list \
        screen [expr {[is_classic] ? "scrsample" : "scrsample scrfill screrase"}] \
        matte  [list matsample mathold [expr {$keepsShadows ? "mathshdw" : "matremove"}]] \
        spill  {spilremove spilrestore} \
        color  {clrclr clrshdw}] $name]
    raise_alternative tools [list $name toolsbase {*}$tools]
}

proc make_view_icons {} {
    foreach {icon x key tooltip} {
        ifgr 418 ForegroundView "Show Foreground"
        ifgi 496 OverlayView    "Show Overlay"
        imai 574 MatteView      "Show Matte"
        icoi 652 CompositeView  "Show Composite"
    } {
        image create photo .$icon -width [enlarged 74] -height [enlarged 48]
        .cLess create image $x 33 -anchor nw -image .$icon -tags $icon
        bind_help .cLess $icon $tooltip
        .cLess bind $icon <ButtonRelease-1> "close_popups; display \[get$key\]"
    }
}

proc make_background_buttons {} {
    foreach {tag x y name rgb} {
        wht 736 32 white {255 255 255}   gry 753 32 gray  {128 128 128}   blk 770 32 black {0 0 0}
        red 736 49 red   {200 100 100}   grn 753 49 green {100 200 100}   blu 770 49 blue  {100 100 200}
    } {
        toolbar_button $tag $x $y "Composite over $name" \
            "setSolidBGColor $rgb; choose_background solid" \
            -selected "\[getBGMode\] == $::bgMode(solid) && \[getSolidBGColor\] eq {$rgb}"
    }
    toolbar_button chkr 736 66 "Composite over checkers" {choose_background checkers} \
        -selected {[getBGMode] == $::bgMode(checkers)}
    toolbar_button bg 753 66 "Composite over the background image" {choose_background image} \
        -selected {[getBGMode] == $::bgMode(image)}
    toolbar_button clr 770 66 "Composite over custom color" {
        reveal_color_picker
        draw_picker 0.458 0.373 0.294
        choose_tool pick_background
        choose_background solid
    } -selected {[current_tool] eq "pick_background"}
}

proc choose_background {mode} {
    setBGMode $::bgMode($mode)
    setUpdateThumbs 1
    render
}

# The processes that can be switched off: tag, place, control, the tab of its sliders, and name.
# "fc" is the film correction here, but the spill (flare) suppression among the banks.
set processToggles {
    spl 854 33 Flare                 ss  "Spill Suppression"
    cu  905 33 Cleanup               cu  "Clean Up"
    cc  955 33 ColorConform          cc  "Color Conformance"
    vc  803 51 CompressionCorrection vc  "Video Correction"
    fc  854 51 RedCorrect            fc  "Film Correction"
    sc  905 51 ScreenCorrect         rsc "Roto-Screen Correction"
    sf  955 51 Shadow                sdw "Shadows"
}

proc make_process_toggles {} {
    set name "Matte Correction and Kernel-Based Processes"
    toolbar_button mf_off 803 33 "Enable $name" {choose_algorithm main "Enable Matte Correction"}
    toolbar_button mf_on 803 33 "Disable $name" {choose_algorithm classic "Disable Matte Correction"}
    foreach {tag x y key tab name} $::processToggles {
        toolbar_button ${tag}_off $x $y "Enable $name" \
            [list switch_process $key 1 $tab "Enable $name"]
        toolbar_button ${tag}_on $x $y "Disable $name" \
            [list switch_process $key 0 md "Disable $name"]
        set missing "switch on Matte first"
        if {$key eq "Shadow"} {set missing "switch on Matte and Screen first"}
        if {$key eq "Flare"} {set missing "sample a colored backing first"}
        foreach side {on off} {
            .cLess create image $x $y -anchor nw -image [face_image ${tag}_$side disa] \
                -tags ${tag}_${side}_dis
            bind_help .cLess ${tag}_${side}_dis "$name: $missing"
        }
    }
}

# A switch is a step of the history: otherwise undoing any later step would switch it back.
proc choose_algorithm {name text} {
    setAlgorithm $::algorithm($name)
    record Algorithm $text
    relabel
    setAbort 1
    setUpdateThumbs 1
    render
}

proc switch_process {key value tab text} {
    set$key $value
    record $key $text
    open_tab $tab
    setAbort 1
    setUpdateThumbs 1
    render
}

proc sync_process_toggles {} {
    raise_alternative mf [expr {[is_classic] ? "mf_off" : "mf_on"}]
    foreach {tag x y key tab name} $::processToggles {
        set face ${tag}_[expr {[get$key] ? "on" : "off"}]
        if {([is_classic] && $tag in {vc fc sc sf}) ||
            ($tag eq "sf" && (![getScreenCorrect] || [getShadowResume])) ||
            ($tag eq "spl" && [getMono])} {
            append face _dis
        }
        raise_alternative $tag $face
    }
}

# Shows the controls on every widget that is no slider.
proc sync_custom_widgets {} {
    sync_buttons
    sync_process_toggles
    sync_droppers
    sync_proxy_text
    sync_overlay_color
    sync_cursors
    raise_alternative fields [lindex {ilace field1 field2} [clamp [getInterlaced] 0 2]]
    update_item .cLess ptxt -text [getLogicString]
}
