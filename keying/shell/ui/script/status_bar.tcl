# The status bar .cStatus: snapshot and channel buttons, zoom, proxy, progress and the colour under
# the pointer; below them the help text. The captions are part of its background picture.

set progressLeft 391
set progressWidth 128

proc make_status_bar {} {
    picture_canvas .cStatus .status_base
    image_button .cStatus snapshot 5 4 "Take a snapshot of the display (key l shows it)" {
        press_key S
        update_thumbs
    }
    image_button .cStatus chanrgb 40 4 "Show all channels" {setDisplayChannel 4; redraw} \
        -selected {[getDisplayChannel] > 2}
    foreach {tag x channel name} {chanr 77 0 red  chang 100 1 green  chanb 123 2 blue} {
        image_button .cStatus $tag $x 4 "Show the $name channel" \
            "setDisplayChannel $channel; redraw" -selected "\[getDisplayChannel\] == $channel"
    }
    .cStatus create rectangle $::progressLeft 8 $::progressLeft 20 -width 0 -fill $::color(chosen) \
        -tags progbar
    .cStatus create rectangle 788 7 810 21 -fill black -outline $::color(edge) -tags cbox
    foreach {tag x} {
        mpct 221  mprox 311  progtext 526  mpos_x 698  mpos_y 752
        mcol_r 829  mcol_g 881  mcol_b 933  mcol_a 985
    } {
        .cStatus create text $x 14 -anchor w -font textFont -tags $tag
    }
    .cStatus create text 6 35 -anchor w -font textFont -tags htxt
}

proc helptext {text} {
    .cStatus itemconfigure htxt -text $text
}

proc sync_proxy_text {} {
    set text [expr {[getProxy] > 1 ? "1/[getProxy]" : "Full"}]
    if {[getDynaProxy]} {append text " (auto)"}
    update_item .cStatus mprox -text $text
}

proc update_progress {label percent} {
    if {$percent >= 97} {
        set percent 0
        append label " Done"
    }
    .cStatus coords progbar $::progressLeft 8 \
        [expr {$::progressLeft + $percent / 100.0 * $::progressWidth}] 20
    .cStatus itemconfigure progbar -state [expr {$percent > 0 ? "normal" : "hidden"}]
    .cStatus itemconfigure progtext -text $label
    update
}
