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

# tab, its face in the lower panel, its name in the tooltip, the expression that chooses its bank
set tabTable {
    md  moremm  "Matte Density"           {[getMono] ? "mono" : [is_classic] ? "cmc" : "mmc"}
    ss  moress  "Spill Suppression"       {[is_classic] ? "cfc" : "fc"}
    sdw moresdw "Shadow"                  {"shad"}
    cu  morecu  "Clean Up"                {[is_classic] ? "ccu" : "cu"}
    cc  morecc  "Color Conformance"       {"cc"}
    vc  morevc  "Video Correction"        {"zc"}
    rsc morersc "Roto-Screeen Correction" {[getMono] ? "romo" : "pmc"}
    fc  morefc  "Film Correction"         {"rc"}
}

set bankHeight 217
set advancedBarHeight 18

# Builds the tabs' faces, and their menu .cptab.
proc make_ptab {} {
    foreach {tab face name bank} $::tabTable {
        set ::tabFace($tab) $face
        set ::tabBank($tab) $bank
        image_button .cmore $face 281 3 "Slider Controls Pop-up Menu" \
            [list toggle_menu .fptab .cmore $face]
        lappend entries ptab$tab "Show $name Slider Controls" [list open_tab $tab] \
            "\$::currentTab eq {$tab}"
    }
    set ::currentTab ""
    make_menu ptab $entries
}

proc open_tab {tab} {
    flip_down_[expr $::tabBank($tab)]
}

# Builds every bank B, with its procedures flip_down_B and expose_B.
proc make_banks {} {
    define_sliders
    define_choosers
    set number -1
    foreach {name tab basicHeight basic advanced} $::bankTable {
        lappend ::banks $name
        make_bank $name $basicHeight $basic $advanced
        proc flip_down_$name {} [list show_bank $name [incr number] $tab]
        proc expose_$name {} [list .cmore raise $::tabFace($tab)]
    }
}

proc make_bank {name basicHeight basic advanced} {
    set canvas [canvas .fra$name -width 454 -yscrollcommand [list .scroll$name set] \
        -yscrollincrement 1]
    scrollbar .scroll$name -command [list scroll_bank $canvas]
    bind $canvas <Button-4> {scroll_bank %W scroll -1 units}
    bind $canvas <Button-5> {scroll_bank %W scroll 1 units}

    set pitch 21
    if {$basicHeight} {
        set lines [tcl::mathop::+ {*}[lmap row $basic {
            expr {[info exists ::row($row,lines)] ? [llength $::row($row,lines)] : 1}
        }]]
        set pitch [expr {$basicHeight / $lines}]
    }
    set height [make_rows $canvas 0 $pitch [lmap row $basic {string cat make_f $row}]]
    if {!$basicHeight} {
        size_bank $canvas $height
        return
    }
    set makers [lmap row $advanced {string cat make_f $row}]
    if {$name eq "cmc"} {lappend makers make_TrimChecks}
    set collapsed [expr {$basicHeight + $::advancedBarHeight}]
    make_advanced $canvas $basicHeight $collapsed [make_rows $canvas $collapsed $pitch $makers]
}

# Runs the procedures that make rows, from `y` downwards. Answers where the rows end.
proc make_rows {canvas y pitch makers} {
    foreach maker $makers {incr y [expr {$pitch * [$maker $canvas $y $pitch]}]}
    return $y
}

# The bar whose spin button shows and hides the advanced rows.
proc make_advanced {canvas y collapsed expanded} {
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
    if {$unit eq "units"} {set amount [expr {21 * $amount}]}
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
