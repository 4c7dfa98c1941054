# The slider banks: canvases .fraB, of which .fmiddle in the lower panel shows one, and the tabs that
# open them.

# In the order of the control SliderBank: name, tab, the height of the basic rows where advanced ones
# follow, the basic rows, the advanced rows.
set bankTable {
    shad sdw 0   {ShadowHi ShadowLo Modulate ShadowBlur ShadowTint} {}
    mmc  md  126 {BackingColor MatteDensity BlackGloss KernelRadius} {WarmDensity CoolDensity}
    pmc  rsc 152 {Tolerance OuterShrink OuterBlackGloss OuterBlackGloss2 Islands}
                 {OuterMatteDensity OuterMatteDensity2 OverlayRGB OverlayAlpha}
    zc   vc  0   {CompressionType WhichSample ProgressiveInterlaced YCrCbVal} {}
    rc   fc  106 {Transparency Correction FCStrength} {InnerShrink InnerMatteDensity InnerBlackGloss}
    mono md  0   {MonoGloss MonoDensity MonoKernelRadius MonoBackingColor} {}
    fc   ss  69  {Gate1 Gate2 GrayBalance} {WhiteBalance BlackBalance Reflected FlareStrength Veiling}
    cc   cc  180 {Black Gamma Level} {Hue Saturation Brightness}
    cu   cu  0   {CleanUp CUShrink CUBlur CUThreshold} {}
    romo rsc 141 {MonoOuterShrink MonoRotoGloss MonoRotoDensity} {MonoOverlayAlpha MonoOverlayRGB}
    cmc  md  150 {ClassicBackingColor ClassicMatteDensity ClassicBlackGloss ClassicShrink ClassicBlur}
                 {ClassicWarmDensity ClassicCoolDensity}
    ccu  cu  0   {ClassicCleanUp ClassicCUThreshold} {}
    cfc  ss  69  {ClassicGate1 ClassicGate2 ClassicGrayBalance}
                 {ClassicWhiteBalance ClassicBlackBalance ClassicReflected ClassicVeiling}
}

# tab, its face in the lower panel, its name in the tooltip
set tabTable {
    md  moremm  "Matte Density"
    ss  moress  "Spill Suppression"
    sdw moresdw "Shadow"
    cu  morecu  "Clean Up"
    cc  morecc  "Color Conformance"
    vc  morevc  "Video Correction"
    rsc morersc "Roto-Screeen Correction"
    fc  morefc  "Film Correction"
}

set bankHeight 217
set linePitch 21
set advancedBarHeight 18

# Builds the tabs' faces, and their menu .cptab.
proc make_ptab {} {
    foreach {tab face name} $::tabTable {
        set ::tabFace($tab) $face
        image_button .cmore $face 281 3 "Slider Controls Pop-up Menu" \
            [list toggle_menu .fptab .cmore $face]
        lappend entries ptab$tab "Show $name Slider Controls" [list open_tab $tab] \
            "\$::currentTab eq {$tab}"
    }
    set ::currentTab ""
    make_menu ptab $entries
}

# Of the banks with one tab, the library opens the one for the present algorithm and backing.
proc open_tab {tab} {
    open_bank $::tabBank($tab)
}

# Builds every bank B through its procedures make_pB and make_advancedB, and defines flip_down_B,
# which shows it, and expose_B, which raises its tab.
proc make_banks {} {
    define_sliders
    define_choosers
    set number -1
    foreach {name tab basicHeight basic advanced} $::bankTable {
        lappend ::banks $name
        set pitch [row_pitch $basicHeight $basic]
        proc make_p$name {} [list make_bank $name $pitch $basic]
        make_p$name
        if {$advanced ne ""} {
            proc make_advanced$name {y} "[list make_advanced .fra$name $pitch $advanced] \$y"
            make_advanced$name $basicHeight
        }
        set ::tabBank($tab) [incr number]
        proc flip_down_$name {} [list show_bank $name $number $tab]
        proc expose_$name {} [list .cmore raise $::tabFace($tab)]
    }
}

# The height of a line, such that the basic rows fill the room above the advanced ones.
proc row_pitch {basicHeight rows} {
    if {!$basicHeight} {return $::linePitch}
    set lines 0
    foreach row $rows {
        incr lines [expr {[info exists ::row($row,lines)] ? [llength $::row($row,lines)] : 1}]
    }
    expr {$basicHeight / $lines}
}

proc make_bank {name pitch rows} {
    set canvas [control_canvas .fra$name -width 454 -yscrollcommand [list .scroll$name set] \
        -yscrollincrement 1]
    scrollbar .scroll$name -command [list scroll_bank $canvas]
    bind $canvas <Button-4> {scroll_bank %W scroll -1 units}
    bind $canvas <Button-5> {scroll_bank %W scroll 1 units}
    size_bank $canvas [make_rows $canvas 0 $pitch $rows]
}

# Makes rows from `y` downwards. Answers where they end.
proc make_rows {canvas y pitch rows} {
    foreach row $rows {incr y [expr {$pitch * [make_f$row $canvas $y $pitch]}]}
    return $y
}

# The advanced rows, below a bar at `y` whose spin button shows and hides them.
proc make_advanced {canvas basicPitch rows y} {
    set pitch [expr {min($basicPitch, $::linePitch)}]  ;# so that the bar and all advanced rows fit into view
    set collapsed [expr {$y + $::advancedBarHeight}]
    set expanded [make_rows $canvas $collapsed $pitch $rows]
    if {$canvas eq ".fracmc"} {
        make_TrimChecks $canvas $expanded
        incr expanded $pitch
    }
    # Scrolled to its end, the bank begins with a whole line.
    if {$expanded > $::bankHeight} {
        set hiddenLines [expr {($expanded - $::bankHeight + $basicPitch - 1) / $basicPitch}]
        set expanded [expr {$hiddenLines * $basicPitch + $::bankHeight}]
    }
    $canvas create image 2 [expr {$y + 1}] -anchor nw -image .advanced_bar -tags advanced
    $canvas create image 6 [expr {$y + 3}] -anchor nw -image .spin_shut -tags {cbspin advanced}
    bind_help $canvas advanced "Show/Hide Advanced Controls"
    $canvas bind advanced <ButtonPress-1> [list spin_bank $canvas $y $collapsed $expanded]
    size_bank $canvas $collapsed
}

proc spin_bank {canvas y collapsed expanded} {
    close_popups
    set opens [expr {[$canvas itemcget cbspin -image] eq ".spin_shut"}]
    $canvas itemconfigure cbspin -image [expr {$opens ? ".spin_open" : ".spin_shut"}]
    size_bank $canvas [expr {$opens ? $expanded : $collapsed}]
    update idletasks
    $canvas yview moveto [expr {$opens && $expanded > $::bankHeight ? double($y) / $expanded : 0}]
}

proc size_bank {canvas height} {
    $canvas configure -height [expr {min($height, $::bankHeight)}] \
        -scrollregion [list 0 0 454 $height]
}

# A scroll bar's unit is a line, while the canvas can stop at any pixel.
proc scroll_bank {canvas verb amount {unit ""}} {
    if {$unit eq "units"} {set amount [expr {$::linePitch * $amount}]}
    $canvas yview $verb $amount {*}$unit
}

proc show_bank {name number tab} {
    setSliderBank $number
    set ::currentTab $tab
    lower_more_menus
    expose_$name
    if {[winfo manager .fra$name] ne ""} return
    foreach shown [pack slaves .fmiddle] {pack forget $shown}
    pack .scroll$name -in .fmiddle -side right -fill y
    pack .fra$name -in .fmiddle -anchor nw
}

# Closes the menu of the tabs and the lists of the radio selectors.
proc lower_more_menus {} {
    .cmore delete menu
    if {$::currentMenu eq ".fptab"} {set ::currentMenu ""}
    foreach name $::banks {.fra$name delete choices}
}
