# The processing tree (key N). The renderer names the stages in use, in the order of the flow; each
# is drawn on a grid over the display and joined to those already there.

# For each node: its title, its column and row, its thumbnail if it is an input, and its ports. A
# port has a type and the nodes that can feed it, of which the first that is drawn does.
set nodeTable {
    Foreground     {Foreground 0 1 fg {}}
    CleanPlate     {CleanPlate 3 0 cp {}}
    Garbage        {Garbage    5 4 gr {}}
    Holdout        {Holdout    6 4 ho {}}
    Background     {Background 5 1 bg {}}
    DeCompress     {Video      0 2 "" {image Foreground}}
    SubjectOverlay {Mask       0 3 "" {image {DeCompress Foreground}}}
    RedCorrect     {Film       1 2 "" {image {DeCompress Foreground}  matte SubjectOverlay}}
    ScreenOverlay  {Overlay    1 1 "" {image {RedCorrect DeCompress Foreground}}}
    Interp         {Interp     2 1 "" {matte ScreenOverlay}}
    Clearf         {Plate      3 1 "" {image CleanPlate  image Interp}}
    MPFG           {Extract    2 2 "" {image {RedCorrect DeCompress Foreground}
                                       image {Clearf Interp CleanPlate}}}
    Flare          {Spill      3 2 "" {image MPFG}}
    ColorC         {Color      4 2 "" {image Flare}}
    CleanUp        {CleanUp    3 3 "" {image {ColorC Flare}  matte MPFG}}
    Shadow         {Shadow     4 3 "" {image {CleanUp ColorC Flare}  matte {CleanUp MPFG}}}
    Min            {Min        5 3 "" {matte {Shadow CleanUp MPFG}  matte Garbage}}
    Max            {Max        6 3 "" {matte {Min Shadow CleanUp MPFG}  matte Holdout}}
    Comp           {Blend      6 2 "" {image Background  image {Shadow CleanUp ColorC Flare}
                                       matte {Max Min Shadow CleanUp MPFG}}}
    Out            {Out        7 2 "" {image Comp}}
}

array set portColor {image #E8C468  matte #E6E6E6}
set nodelist {}

proc clear_tree {} {
    foreach name $::nodelist {.cdisplay delete node$name}
    set ::nodelist {}
}

# The centre of a node and half its width and height. Every other row is staggered by a third of a
# step, so that edges seldom pass behind nodes.
proc node_box {name} {
    lassign [dict get $::nodeTable $name] title column row thumbnail
    list [expr {[.cdisplay cget -width] / 8.0 * ($column + 0.5 + $row % 2 / 3.0)}] \
        [expr {[.cdisplay cget -height] / 5.0 * ($row + 0.5)}] \
        [enlarged 40] [enlarged [expr {$thumbnail eq "" ? 15 : 26}]]
}

proc make_node {name} {
    if {$name in $::nodelist || ![dict exists $::nodeTable $name]} return
    foreach {type candidates} [lindex [dict get $::nodeTable $name] end] {
        foreach source $candidates {
            if {$source ni $::nodelist} continue
            create_edge $source $name $type
            break
        }
    }
    create_node $name
    lappend ::nodelist $name
}

proc create_node {name} {
    lassign [dict get $::nodeTable $name] title column row thumbnail
    lassign [node_box $name] x y halfWidth halfHeight
    set options [list -state disabled -tags node$name]
    .cdisplay create rectangle [expr {$x - $halfWidth}] [expr {$y - $halfHeight}] \
        [expr {$x + $halfWidth}] [expr {$y + $halfHeight}] -fill $::color(row) {*}$options
    if {$thumbnail ne ""} {
        .cdisplay create image $x [expr {$y - [enlarged 9]}] -image .${thumbnail}_thumb {*}$options
        set y [expr {$y + [enlarged 15]}]
    }
    .cdisplay create text $x $y -text $title -font textFont {*}$options
}

# An arrow behind the nodes, from the centre of one to the border of the other. Where image and
# matte may come from the same node, the matte runs a little lower.
proc create_edge {source target type} {
    lassign [node_box $source] fromX fromY
    lassign [node_box $target] toX toY halfWidth halfHeight
    set inside [expr {1 / max(abs($toX - $fromX) / $halfWidth, abs($toY - $fromY) / $halfHeight)}]
    set edge [.cdisplay create line $fromX $fromY [expr {$toX - ($toX - $fromX) * $inside}] \
        [expr {$toY - ($toY - $fromY) * $inside}] -width 2 -arrow last -fill $::portColor($type) \
        -state disabled -tags node$target]
    if {$type eq "matte" && $target in {Shadow Comp}} {.cdisplay move $edge 0 8}
    .cdisplay raise $edge idis
}
