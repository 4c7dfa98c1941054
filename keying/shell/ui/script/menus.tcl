# The pop-up menus: columns of image buttons, shown as the window item `menu` of the canvas that has
# their button.

set currentMenu ""  ;# the menu that is open
set closedMenu ""   ;# the one that the present click has closed

# Builds the canvas .cNAME in the frame .fNAME from rows of tag, tooltip, action and the condition
# under which the entry is marked.
proc make_menu {name entries} {
    frame .f$name -background $::color(edge)
    pack [control_canvas .c$name] -in .f$name -padx 1 -pady 1
    set y 0
    foreach {tag tooltip action selected} $entries {
        image_button .c$name $tag 0 $y $tooltip $action -selected $selected
        incr y [picture_height .${tag}_flat]
    }
    .c$name configure -width [picture_width .${tag}_flat] -height $y
}

# Opens a menu below its button, or above it where the window is too short. A second click on the
# button only closes it.
proc toggle_menu {menu canvas tag} {
    if {$::closedMenu eq $menu} return
    close_popups
    sync_buttons
    lassign [$canvas bbox $tag] left top right bottom
    set edge [$canvas canvasx [winfo width $canvas]]
    set left [expr {min($left, $edge - [reduced [winfo reqwidth $menu]])}]
    set below [expr {[winfo rooty .] + [winfo height .] - [winfo rooty $canvas] - [enlarged $bottom]}]
    if {[winfo reqheight $menu] <= $below} {
        show_on $canvas menu $menu $left $bottom
    } else {
        show_on $canvas menu $menu $left $top sw
    }
    set ::currentMenu $menu
}

proc close_popups {} {
    set ::currentMenu ""
    .cLess delete menu
    lower_more_menus
    finish_editing
}

proc make_settings_menu {} {
    make_menu settingsmenu {
        setsetws "Set Current Display Settings to be new default" save_preferences 0
        setrestore "Restore Display Settings to Factory Defaults" {
            kvx_reset_prefs
            save_preferences
            less_proc
            press_key a
        } 0
        setload "Load Corvane settings file from hard drive" {between_renders load_settings_file} 0
        setsave "Save Corvane settings file to hard drive" {between_renders save_settings_file} 0
        setsaveas "Save Corvane settings file with a different name or location"
            {between_renders save_settings_file_as} 0
    }
}

proc make_resets {} {
    set entries {
        resetall "Reset All Controls to Factory Defaults" {
            interrupt {reset_controls defaults "Reset all"; autoscr_proc}
        } 0
        resetsess "Reset All Controls to Start of Session" {go_to_step 0} 0
    }
    foreach {tag group name text} {
        resetmm   matte   "Matte Density"          "Reset matte density"
        resetspl  flare   "Spill"                  "Reset spill suppression"
        resetshdw shadow  "Shadow"                 "Reset shadows"
        resetcu   cleanup "CleanUp"                "Reset clean up"
        resetcc   color   "Color"                  "Reset color conformance"
        resetvc   video   "Video Correction"       "Reset video correction"
        resetrscr roto    "Roto Screen Correction" "Reset roto screen correction"
        resetfc   film    "Film Correction"        "Reset film correction"
    } {
        lappend entries $tag "Reset $name Controls to Factory Defaults" \
            [list interrupt [list reset_controls $group $text]] 0
    }
    make_menu resets $entries
}

proc reset_controls {group text} {
    kvx_reset_$group
    record unpublished $text
    render
}

proc make_auto_menu {} {
    foreach {tag tools name} {
        autoscr screen "Screen Overlay"  automatte matte Matte  autospill spill Spill
        autocolor color Color
    } {
        lappend entries $tag "Refine $name Settings with Automation Tools" \
            "hold .edropper_set $tools" "\[.edropper_set get\] eq {$tools}"
    }
    make_menu automenu $entries
}

# A menu that chooses the image behind a view icon of the toolbar, and shows it.
proc make_view_menu {name key rows} {
    foreach {tag image character tooltip} $rows {
        lappend entries $tag $tooltip \
            "set$key $::buffer($image); show_view $character; update_thumbs" 0
    }
    make_menu $name $entries
}

proc make_fg_menu {} {
    make_view_menu fgmenu ForegroundView {
        FG  foreground f "Show Original Foreground"
        VC  corrected  q "Show Video Corrected Foreground"
        FC  corrected  q "Show Film Corrected Foreground"
        PFG processed  p "Show Corvane Processed Foreground"
    }
}

proc make_matte_menu {} {
    make_view_menu matmenu MatteView {
        mmatte matte        m "Show Matte"
        smatte shadow_matte h "Show Shadow Matte"
        gmatte garbage      G "Show Garbage Matte"
    }
}

array set overlayMode {screen 1  subject 2}

proc make_overlay_menu {} {
    make_menu overlaymenu {
        overscr "Show Screen Area Overlay for Roto-Screen Correction" {show_overlay screen}
            {[getOverlayMode] != $::overlayMode(subject)}
        oversub "Show Subject Area Overlay for Film Correction" {show_overlay subject; render}
            {[getOverlayMode] == $::overlayMode(subject)}
    }
}

proc show_overlay {area} {
    setOverlayMode $::overlayMode($area)
    setUpdateThumbs 1
    display $::buffer(overlay)
    redraw
}

proc make_Proxy_menu {} {
    set entries {
        PrxyAuto "View-Dependent Interactive Rendering" {setProxy 1; setDynaProxy 1; render}
            {[getDynaProxy]}
    }
    foreach {tag step name} {PrxyFull 1 Full  PrxyHalf 2 Half  PrxyQtr 4 Quarter  PrxyEth 8 Eighth} {
        lappend entries $tag "$name resolution preview" "setDynaProxy 0; setProxy $step; render" \
            "!\[getDynaProxy\] && \[getProxy\] == $step"
    }
    make_menu Proxymenu $entries
}

proc make_helpbutton {} {
    make_menu helpbutton {
        helphelp "Show the short-cut keys and a quick-start guide" show_help 0
        helpabout "About Corvane" show_about_picture 0
    }
}

# The menu of all images, which the viewer shows as the item buf_pop at a click with the pointer.
proc make_buffer_popup {} {
    set rows {
        FG f fg  BG b bg  CP d cp  GR G gr  HO H ho  PFG p pfg  SHD h shad  MAT m mat  CMP c comp
        OLY s oly  SNP l snp
    }
    foreach {name character thumb} $rows {
        lappend entries buf$name "Show this image (key $character)" \
            ".cdisplay delete buf_pop; press_key $character" 0
    }
    make_menu buffers $entries
    foreach {name character thumb} $rows {
        set y [expr {int([lindex [.cbuffers coords buf$name] 1]) + 2}]
        # Disabled items let the pointer's events through to the entry below.
        .cbuffers create rectangle 5 $y 43 [expr {$y + 26}] -width 0 -fill $::color(panel) \
            -state disabled
        .cbuffers create image 5 $y -anchor nw -image .${thumb}_thumb -state disabled
    }
    bind .fbuffers <Map> {raise_with_content .fbuffers}
}
