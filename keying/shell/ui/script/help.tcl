# The help panel .about over the right half of the display, and the about picture.

set shortCuts {
    f "display foreground"            t "zoom image in 2X"
    b "display background"            w "zoom image out 2X"
    m "display matte"                 a "fit image display on screen"
    c "display composite"             z "display image at actual size"
    p "display processed foreground"  g "show/hide guides and sample target"
    G "display garbage matte"         R "full re-render"
    H "display holdout matte"         i "suspend render/cancel suspend render"
    d "display clean plate"           F "allow re-sizing of interface"
    s "display overlay image"         2 "dual-panel mode"
    h "display shadow matte"          Y "single-panel mode"
    q "display corrected foreground"  > "next frame"
    l "display snapshot"              < "previous frame"
    I "invert matte polarity"         ctrl+z "undo"
    "space bar" "play/pause video"    arrows "pan up, down, right, left"
    "ctrl+zoom tool" "zoom out"       ctrl+s "save settings as"
}

# Headings and their paragraphs. Words between asterisks name something in the window.
set quickStart {
    "QUICK START" {
        {Work through the sections below in order: each builds on those before it, and many shots
         need only the first. The menu in the middle of the toolbar chooses a set of tools. Click
         or drag over the picture with a tool, and Corvane sets the sliders for you. *More* shows
         the sliders and the history, where a click returns to any earlier step.}
        {To move a slider, drag its marker, click or drag the rocker beside it, or click its number
         and type. *D*, *A* and *U* recall its default, the value that the tools found, and your
         own. *OK* returns the image chosen in the outputs palette to the host.}
    }
    "SAMPLE BACKING COLOR" {
        {Choose *Screen Tools*, then *Backing*, and click the backing close to the subject's
         important detail, such as hair, outside any shadow. A short drag averages out noise. The
         composite appears. A target marks the place: drag it to try another.}
        {Drag the guides in from the edges of the picture to crop away stands and lamps.}
    }
    "ROTO-SCREEN CORRECTION" {
        {This evens out a backing that is creased or unevenly lit. With *Add*, drag over backing
         until the colored overlay covers all of it, shadows included. With *Remove*, drag over
         any of the subject that the overlay covers. It need not reach the subject's edge. Holding
         ctrl turns either tool into the other.}
        {If you have a frame of the backing without the subject, import it as the clean plate in
         the inputs palette: that gives the best result.}
    }
    "ADJUSTING THE MATTE" {
        {Press m and judge the matte: the subject should be solid, the backing clear, and only
         hair, glass and blur gray. Choose *Matte Tools*, then *Fill*, and drag over gray parts of
         the subject that should be solid. In *Matte Density*, *Brights* and *Darks* do the same
         by hand. Use no more than needed, or edges turn hard and dark; *Edge Kernel* softens
         that.}
    }
    "SHADOW AND CLEAN UP CONTROLS" {
        {With *Noise*, drag over haze that is left of the backing. This switches on *Clean*, which
         also eats fine detail: bring that back by dragging over it with *Detail*.}
        {While *Screen* is on, that tool is called *Hold*, and also keeps the shadows over which
         you drag, so that they fall on the new background. The *Shadow* sliders set their
         density, blur and tint.}
    }
    "SPILL CONTROL" {
        {The backing's light on the subject is suppressed from the start. Choose *Spill Tools* and
         drag with *Remove* over parts that are still tinged, or with *Restore* over parts that
         have lost their own color. In *Spill Suppression*, *Ambiance* (under *Advanced*) is the
         color that takes the place of the spill.}
    }
    "COLOR CONFORMANCE" {
        {To make the subject belong to its new background, choose *Color Tools*, then *Match*.
         Click a color of the subject, then the color of the background that it should equal.
         Match a pair of darks, a pair of brights and a pair of mid-tones, and refine the result
         with the *Color Conformance* sliders.}
    }
}

proc make_about {} {
    global color
    frame .about -relief solid -borderwidth 1
    set text [text .about.text -wrap word -padx 18 -pady 12 -font [list "DejaVu Sans" [enlarged -12]] -spacing2 3 \
        -background $color(field) -cursor {} -takefocus 0 -yscrollcommand {.about.scroll set}]
    scrollbar .about.scroll -command [list $text yview]
    button .about.close -text "Close Help" -takefocus 0 -command close_help
    pack .about.close -side bottom -pady 6
    pack .about.scroll -side right -fill y
    pack $text -fill both -expand 1
    bind $text <ButtonRelease-1> {close_popups; focus .cdisplay}

    $text tag configure title -font [list "DejaVu Sans" [enlarged -20] bold] -spacing3 4
    $text tag configure heading -font [list "DejaVu Sans" [enlarged -12] bold] -foreground $color(chosen) -spacing1 14 \
        -spacing3 4
    $text tag configure paragraph -spacing3 6
    $text tag configure keys -font textFont -tabs [lmap stop {108 296 348} {enlarged $stop}] -spacing3 2 -wrap none
    $text tag configure name -font [list "DejaVu Sans" [enlarged -12] bold]
    $text tag configure key -font [list "DejaVu Sans Mono" [enlarged -11] bold]
    write_help $text
    $text configure -state disabled
}

proc write_help {text} {
    $text insert end "Corvane\n" title "Version $::kvx_version\n" {} \
        "Host: [kvxGlueVersion]\n" {} "Display settings are kept in [getPrefsPath]/\n" {} \
        "SHORT-CUT KEYS\n" heading
    foreach {left leftEffect right rightEffect} $::shortCuts {
        $text insert end $left {keys key} \t$leftEffect\t keys $right {keys key} \t$rightEffect\n keys
    }
    $text insert end "\nSome controls become available only after other functions have been used:\
        Shadow needs Screen, and Video, Film and Screen need Matte. Video corrects frames of 8 bits and up to\
        720 x 576 pixels; others stay as they are.\n" paragraph
    foreach {heading paragraphs} $::quickStart {
        $text insert end $heading\n heading
        foreach paragraph $paragraphs {
            foreach {plain name} [split [regsub -all {\s+} $paragraph " "] *] {
                $text insert end $plain paragraph $name {paragraph name}
            }
            $text insert end \n paragraph
        }
    }
}

proc show_help {} {
    choose_tool pointer
    .cdisplay delete aboutbox
    show_on .cdisplay myabout .about 0 0 ne
    restore_about
    press_key 2
}

proc restore_about {} {
    set width [.cdisplay cget -width]
    .cdisplay coords myabout $width 0
    .cdisplay itemconfigure myabout -width [expr {max($width / 2, [enlarged 640])}] \
        -height [.cdisplay cget -height]
}

proc close_help {} {
    .cdisplay delete myabout
    setSplit $::split(none)
    key_on_display {press_key a}
}

proc show_about_picture {} {
    .cdisplay delete aboutbox
    .cdisplay create image [display_centre] -image .AboutBox -tags aboutbox
}
