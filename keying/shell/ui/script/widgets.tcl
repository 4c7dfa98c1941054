# What all parts of the window are made of: fonts, state holders and canvases.
# The array `color` and the photo images come from pictures/draw_pictures.py.

proc make_fonts {} {
    foreach name {tinyvetica smallvetica plainvetica} {
        font create $name -family helvetica -size [enlarged -10] -weight normal
    }
    constrain_font
    # The family of the pictures' captions.
    font create textFont -family "DejaVu Sans" -size [enlarged -11]
    font create boldFont -family "DejaVu Sans" -size [enlarged -11] -weight bold
    # Tk's own message boxes have it on their buttons.
    font configure TkDefaultFont -family "DejaVu Sans" -size [enlarged -11]
}

# Shrinks the small fonts where the system substitutes a family too wide for their fields.
proc constrain_font {} {
    for {set size -9} {$size < -5 && [font measure smallvetica OOOO] > [enlarged 32]} {incr size} {
        foreach name {tinyvetica smallvetica plainvetica} {
            font configure $name -size [enlarged $size]
        }
    }
}

proc set_widget_defaults {} {
    global color
    foreach {pattern value} [list \
            *background $color(panel)  *foreground $color(ink)  *font textFont \
            *highlightThickness 0  *activeBackground $color(track)  *troughColor $color(groove) \
            *selectBackground $color(chosen)  *selectForeground $color(light) \
            *Entry.background $color(field)  *Listbox.background $color(field) \
            *Button.background $color(row)  *Button.highlightThickness 1 \
            *Button.highlightBackground $color(panel)  *Listbox.exportSelection 0 \
            *Listbox.relief flat  *Listbox.borderWidth 3  *Scrollbar.borderWidth 0 \
            *Scrollbar.elementBorderWidth 1  *Listbox.activeStyle none \
            *Canvas.takeFocus 0  *Scrollbar.takeFocus 0 \
            *Scrollbar.width [enlarged 12]  *Dialog.msg.font textFont  *Dialog.msg.wrapLength [enlarged 420]] {
        option add $pattern $value
    }
}

# State that tests and other programs may want to read through `send` is held in entry widgets that
# are never shown. `hold` stores a value, creating the holder if need be; `HOLDER get` reads it.
proc hold {holder value} {
    if {![winfo exists $holder]} {entry $holder}
    $holder delete 0 end
    $holder insert 0 $value
}

proc clamp {value low high} {
    expr {max($low, min($value, $high))}
}

proc hexcolor {red green blue} {
    format "#%02X%02X%02X" $red $green $blue
}

# The integer that a typed text stands for, always read as decimal; "" if it is none.
proc typed_integer {text} {
    if {![regexp {^\s*([-+]?\d{1,9})\s*$} $text -> digits]} {return ""}
    scan $digits %d
}

# A canvas that has the size of its background picture.
proc picture_canvas {canvas picture {tag base}} {
    set width [picture_width $picture]
    set height [picture_height $picture]
    control_canvas $canvas -width $width -height $height -scrollregion [list 0 0 $width $height] \
        -background $::color(window)
    $canvas create image 0 0 -anchor nw -image $picture -tags $tag
    return $canvas
}

# Where the screen is narrower than the toolbar and its kin, the pointer pans them: it shows their left
# end while it is at the left, and their right end at the right. `x` and `y` count from the screen's corner.
proc pan_to_pointer {x y state} {
    set anyButton 0x1F00
    if {$state & $anyButton} return
    foreach canvas {.cLess .cmore .cStatus} {
        set width [enlarged [$canvas cget -width]]
        set hidden [expr {$width - [winfo width $canvas]}]
        set below [expr {$y - [winfo rooty $canvas]}]
        if {$hidden <= 0 || $below < 0 || $below >= [winfo height $canvas]} continue
        set offset [expr {double($hidden) * ($x - [winfo rootx $canvas]) / [winfo width $canvas]}]
        $canvas xview moveto [expr {$offset / $width}]
    }
}

# Shows a widget on a canvas, in front of everything else, as the only window item with this tag.
proc show_on {canvas tag widget x y {anchor nw}} {
    $canvas delete $tag
    $canvas create window $x $y -anchor $anchor -window $widget -tags $tag
    raise_with_content $widget
}

# The content of a frame is often its sibling, which Tk stacks on its own.
proc raise_with_content {widget} {
    raise $widget
    foreach inner [concat [pack slaves $widget] [grid slaves $widget] [place slaves $widget]] {
        raise_with_content $inner
    }
}

# Tk repaints an item that is configured or raised even if nothing changes, and the library has the
# widgets brought up to date with every render. These two leave alone what is already right.
proc update_item {canvas tag option value} {
    if {[$canvas itemcget $tag $option] ne $value} {$canvas itemconfigure $tag $option $value}
}

# Raises the items `tags` of the toolbar over their alternatives; `place` names the group.
proc raise_alternative {place tags} {
    if {[info exists ::raised($place)] && $::raised($place) eq $tags} return
    set ::raised($place) $tags
    foreach tag $tags {.cLess raise $tag}
}

proc is_shown {canvas tag} {
    expr {[$canvas find withtag $tag] ne ""}
}

# Shows a help text in the status bar while the pointer is over the items with a tag.
proc bind_help {canvas tag text} {
    $canvas bind $tag <Enter> [list helptext $text]
    $canvas bind $tag <Leave> {helptext ""}
}
