# The processing tree (key N). The renderer names the stages in use, in the order of the flow; each
# is drawn on a grid over the display and joined to those already there.

# For each node: its title, its column and row, its thumbnail if it is an input, what it makes, and
# for each of its inputs the nodes that can feed it, of which the first that is drawn does.
set shot {RedCorrect DeCompress Foreground}
set processed {Shadow CleanUp ColorC Flare}
set mattes {Max Min Shadow CleanUp MPFG}
array set node [list \
    Foreground     [list Foreground 0 1 fg image {}] \
    CleanPlate     [list CleanPlate 2 0 cp image {}] \
    Garbage        [list Garbage    3 4 gr matte {}] \
    Holdout        [list Holdout    4 4 ho matte {}] \
    Background     [list Background 5 1 bg image {}] \
    DeCompress     [list Video      0 2 "" image Foreground] \
    SubjectOverlay [list Mask       0 3 "" matte {{DeCompress Foreground}}] \
    RedCorrect     [list Film       1 2 "" image {{DeCompress Foreground} SubjectOverlay}] \
    ScreenOverlay  [list Overlay    1 1 "" matte [list $shot]] \
    Interp         [list Interp     2 1 "" image ScreenOverlay] \
    Clearf         [list Plate      3 1 "" image {CleanPlate Interp}] \
    MPFG           [list Extract    2 2 "" matte [list {Clearf Interp CleanPlate} $shot]] \
    Flare          [list Spill      3 2 "" image MPFG] \
    ColorC         [list Color      4 2 "" image Flare] \
    CleanUp        [list CleanUp    2 3 "" matte {{ColorC Flare} MPFG}] \
    Shadow         [list Shadow     3 3 "" matte [list [lrange $processed 1 end] {CleanUp MPFG}]] \
    Min            [list Min        4 3 "" matte [list [lrange $mattes 2 end] Garbage]] \
    Max            [list Max        5 3 "" matte [list [lrange $mattes 1 end] Holdout]] \
    Comp           [list Blend      6 2 "" image [list Background $processed $mattes]] \
    Out            [list Out        7 2 "" image Comp]]
unset shot processed mattes

array set portColor {image #E8C468  matte #E6E6E6}
set nodeHalfWidth 38
set nodelist {}

proc clear_tree {} {
    foreach name $::nodelist {.cdisplay delete node$name}
    set ::nodelist {}
}

# Rows are staggered by a third of a step, so that edges seldom pass through nodes.
proc node_centre {name} {
    lassign $::node($name) title column row
    list [expr {[.cdisplay cget -width] / 8.0 * ($column + 0.5 + $row % 2 / 3.0)}] \
        [expr {[.cdisplay cget -height] / 5.0 * ($row + 0.5)}]
}

proc make_node {name} {
    if {$name in $::nodelist || ![info exists ::node($name)]} return
    set sources {}
    foreach candidates [lindex $::node($name) 5] {
        foreach source $candidates {
            if {$source ni $::nodelist} continue
            lappend sources $source
            break
        }
    }
    create_node $name $sources
    lappend ::nodelist $name
}

proc create_node {name sources} {
    global color nodeHalfWidth
    lassign $::node($name) title column row thumbnail
    lassign [node_centre $name] x y
    set options [list -state disabled -tags node$name]
    set left [expr {$x - $nodeHalfWidth}]

    set port [expr {$y - 4 * ([llength $sources] - 1)}]
    foreach source $sources {
        lassign [node_centre $source] fromX fromY
        set from [expr {$fromX + $nodeHalfWidth}]
        .cdisplay raise [.cdisplay create line $from $fromY [expr {$from + 30}] $fromY \
            [expr {$left - 36}] $port $left $port -smooth 1 -width 2 -arrow last \
            -fill $::portColor([lindex $::node($source) 4]) {*}$options] idis
        set port [expr {$port + 8}]
    }
    set halfHeight [expr {$thumbnail eq "" ? 15 : 26}]
    .cdisplay create rectangle $left [expr {$y - $halfHeight}] [expr {$x + $nodeHalfWidth}] \
        [expr {$y + $halfHeight}] -fill $color(row) -outline $color(ink) {*}$options
    if {$thumbnail ne ""} {
        .cdisplay create image $x [expr {$y - 9}] -image .${thumbnail}_thumb {*}$options
        set y [expr {$y + 15}]
    }
    .cdisplay create text $x $y -text $title -font textFont {*}$options
}
