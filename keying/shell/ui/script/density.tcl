# On dense screens the controls are enlarged by a whole number, `density`, which the library chooses. The
# script counts in the pixels of the pictures all the same: the canvases made here take and tell places
# and sizes in them. Only the display's canvas, other widgets and `winfo` have the pixels of the screen.

proc enlarged {pixels} {
    expr {$pixels * $::density}
}

proc reduced {pixels} {
    expr {$pixels / $::density}
}

# A picture that was just created from its data.
proc enlarge_picture {name} {
    if {$::density == 1} return
    set original [image create photo]
    $original copy $name
    $name copy $original -zoom $::density -compositingrule set
    image delete $original
}

# The size of a picture in its own pixels.
proc picture_width {name} {reduced [image width $name]}
proc picture_height {name} {reduced [image height $name]}

# A canvas for controls. Where they are enlarged, another command stands in for the widget's own.
proc control_canvas {path args} {
    canvas $path
    if {$::density > 1} {
        rename ::$path ::enlarged$path
        interp alias {} ::$path {} enlarged_canvas ::enlarged$path
    }
    $path configure {*}$args
    return $path
}

proc enlarged_canvas {canvas verb args} {
    switch $verb {
        create - coords - move - itemconfigure {
            set places 1
            while {[string is double -strict [lindex $args $places]]} {incr places}
            set args [concat [list [lindex $args 0]] \
                [lmap place [lrange $args 1 $places-1] {enlarged $place}] \
                [enlarged_options [lrange $args $places end]]]
        }
        configure {set args [enlarged_options $args]}
        bind {set args [lreplace $args 2 2 {*}[lmap script [lrange $args 2 2] {at_pictures $script}]]}
    }
    set result [$canvas $verb {*}$args]
    if {$verb in {coords bbox canvasx canvasy} || ($verb eq "cget" && $args in {-width -height})} {
        return [lmap place $result {reduced $place}]
    }
    return $result
}

proc enlarged_options {options} {
    dict map {option value} $options {
        if {$option ni {-width -height -scrollregion -yscrollincrement}} {set value} else {
            lmap size $value {enlarged $size}
        }
    }
}

# The script of a binding, with the pointer's place in the pixels of the pictures.
proc at_pictures {script} {
    string map {%x {[reduced %x]} %y {[reduced %y]}} $script
}
