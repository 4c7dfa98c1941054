# The widgets behind tk_front.cpp. A window has a level: 0 is the main window, and each modal dialog
# lies one above its parent. A control is named by its level and its index in the dialog. What the
# user does goes back through the command `post SERIAL KIND CONTROL VALUE`.

tk appname dorwin32
wm withdraw .

# Tk has Control-a go to the start of the line. Here it selects all, as in most programs.
foreach key {<Control-a> <Control-Lock-A>} {
  event delete <<LineStart>> $key
  event add <<SelectAll>> $key
}

ttk::style theme use clam
set background [ttk::style lookup TFrame -background]
option add *background $background widgetDefault
option add *Dialog.msg.font TkDefaultFont
option add *Dialog.msg.wrapLength 480
foreach font {TkDefaultFont TkTextFont} {font configure $font -family Helvetica -size -11}
font create ValueFont -family Helvetica -size -11 -weight bold
ttk::style configure TButton -padding {1 1}
ttk::style configure TLabelframe -labeloutside false -labelmargins {8 0 0 0}
# Room above the text, for the accents of its capitals.
set accent 2
foreach style {TCheckbutton TRadiobutton} {ttk::style configure $style -padding [list 0 $accent 0 0]}

# Tk's own texts, as on the buttons of message boxes. It has none in Japanese.
foreach {english japanese} {&Yes はい(&Y) &No いいえ(&N) &OK OK(&OK) &Abort 中止(&A) &Retry 再試行(&R) &Ignore 無視(&I)} {
  namespace eval ::tk [list ::msgcat::mcset ja $english $japanese]
}

# `code` is that of a language module.
proc setLanguage {code} {
  set locales {Us en Dk da Gr el Jp ja Br pt Se sv}
  ::msgcat::mclocale [expr {[dict exists $locales $code] ? [dict get $locales $code] : $code}]
  ::msgcat::mcload [file join $::tk_library msgs]
}

# Dialog units in pixels.
proc across {units} {expr {round($units * 1.5)}}
proc down {units} {expr {round($units * 1.625)}}

proc widget {level index} {return .window$level.page.control$index}

# The program's icon, a key on a blue tile, from the distances of each pixel to its shapes.
proc drawIcon {} {
  image create photo programIcon -width 32 -height 32
  for {set y 0} {$y < 32} {incr y} {
    for {set x 0} {$x < 32} {incr x} {
      if {hypot(max(abs($x - 15.5) - 11, 0), max(abs($y - 15.5) - 11, 0)) > 5} continue
      set bow [expr {abs(hypot($x - 9, $y - 15.5) - 4.5) < 1.7}]
      set shaft [expr {$x >= 14 && $x <= 28 && $y >= 14 && $y <= 17}]
      set teeth [expr {$x in {22 23 26 27 28} && $y >= 14 && $y <= 21}]
      programIcon put [expr {$bow || $shaft || $teeth ? "#f2c14e" : "#1d4e89"}] -to $x $y
    }
  }
}
drawIcon
wm iconphoto . -default programIcon

# The wizard's picture: a key before a gradient, which a display of few colors shows as one color.
proc drawPicture {canvas width height} {
  if {[winfo depth $canvas] >= 9} {
    for {set y 0} {$y < $height} {incr y} {
      set part [expr {double($y) / $height}]
      $canvas create line 0 $y $width $y -fill [format #%02x%02x%02x \
          [expr {int(44 - 32 * $part)}] [expr {int(110 - 74 * $part)}] [expr {int(180 - 104 * $part)}]]
    }
  }
  set gold #f2c14e
  $canvas create oval -26 38 26 90 -outline $gold -width 13
  foreach part {{-7 92 7 196} {7 158 26 168} {7 176 20 184} {7 188 30 196} {-13 104 13 111}} {
    $canvas create rectangle {*}$part -fill $gold -outline {}
  }
  $canvas create text 0 230 -text DUVO-KEY -fill white -font {Helvetica -19 bold}
  foreach item [$canvas find all] {
    if {[$canvas type $item] ne "line"} {$canvas move $item [expr {$width / 2}] 0}
  }
}

# Centres a new window on the one below it, or on the screen, and keeps it inside the screen.
proc CenterWindow {level width height} {
  set screenWidth [winfo screenwidth .]
  set screenHeight [winfo screenheight .]
  set x [expr {$screenWidth / 2}]
  set y [expr {$screenHeight / 2}]
  if {$level > 0} {
    set x [expr {[winfo rootx .window0] + [winfo width .window0] / 2}]
    set y [expr {[winfo rooty .window0] + [winfo height .window0] / 2}]
  }
  set x [expr {max(0, min($x - $width / 2, $screenWidth - $width))}]
  set y [expr {max(0, min($y - $height / 2, $screenHeight - $height))}]
  wm geometry .window$level +$x+$y
}

# Gives the window of a level a new, empty page. The window is created if it isn't open.
proc openWindow {level serial caption width height} {
  set window .window$level
  if {![winfo exists $window]} {
    toplevel $window -class Dorwin32
    wm resizable $window 0 0
    CenterWindow $level [across $width] [down $height]
    if {$level > 0} {
      wm transient $window .window0
      bind $window <Visibility> {if {"%W" eq [winfo toplevel %W]} {catch {grab %W}}}
    }
    bind $window <Return> [list pressDefault $level]
    bind $window <KP_Enter> [list pressDefault $level]
    bind $window <Alt-Key> [list pressMarked $level %K]
  }
  destroy $window.page
  array unset ::controls $level,*
  set ::serials($level) $serial
  pack [ttk::frame $window.page -width [across $width] -height [down $height]]
  wm title $window $caption
  wm protocol $window WM_DELETE_WINDOW [list post $serial close 0 {}]
  bind $window <Escape> [list post $serial escape 0 {}]
}

proc closeWindow {level} {
  destroy .window$level
  set below .window[expr {$level - 1}]
  if {[winfo exists $below]} {focus -force [focus -lastfor $below]}
}

proc addControl {level index kind id x y width height} {
  set w [widget $level $index]
  set serial $::serials($level)
  lassign [list [across $x] [down $y] [across $width] [down $height]] x y width height
  set place [list -x $x -y $y -width $width -height $height]
  switch $kind {
    text - right {
      ttk::label $w -wraplength $width -padding [list 0 $::accent 0 0] -borderwidth 0 \
          -anchor [expr {$kind eq "right" ? "ne" : "nw"}]
      set place [list -x $x -y [expr {$y - $::accent}] -width $width]
    }
    line {ttk::separator $w}
    group {ttk::labelframe $w}
    picture {
      canvas $w -background #1d4e89 -highlightthickness 0
      drawPicture $w $width $height
    }
    icon {
      ttk::label $w -image programIcon
      set place [list -x $x -y $y]
    }
    button - default {
      ttk::button $w -command [list post $serial press $id {}]
      if {$kind eq "default"} {$w configure -default active}
    }
    check - radio {
      if {$kind eq "check"} {
        ttk::checkbutton $w -variable ::controls($level,$index,value)
      } else {
        ttk::radiobutton $w -variable ::controls($level,$index,value) -value 1
      }
      $w configure -command [list postValue $level $index check $id]
      set place [list -x $x -y [expr {$y + ($height - $::accent) / 2}] -anchor w]
    }
    edit {
      ttk::entry $w -textvariable ::controls($level,$index,value)
      trace add variable ::controls($level,$index,value) write [list postValue $level $index text $id]
    }
    value {
      entry $w -textvariable ::controls($level,$index,value) -font ValueFont -state readonly \
          -readonlybackground $::background -relief flat -highlightthickness 0 -takefocus 0
    }
    view {
      ttk::frame $w -relief sunken -borderwidth 1
      text $w.text -font TkDefaultFont -wrap word -state disabled -background white -relief flat \
          -highlightthickness 0 -padx 3 -yscrollcommand [list $w.bar set]
      ttk::scrollbar $w.bar -command [list $w.text yview]
      pack $w.bar -side right -fill y
      pack $w.text -fill both -expand 1
    }
  }
  set ::controls($level,$index,kind) $kind
  set ::controls($level,$index,place) $place
}

proc postValue {level index kind id args} {
  post $::serials($level) $kind $id $::controls($level,$index,value)
}

proc setText {level index text} {
  set w [widget $level $index]
  set text [string map {\r {}} $text]
  switch $::controls($level,$index,kind) {
    text - right - group {$w configure -text $text}
    button - default - check - radio {
      set mark [string first & $text]
      $w configure -text [string replace $text $mark $mark] -underline $mark
    }
    edit - value {set ::controls($level,$index,value) $text}
    view {
      set growing [expr {[$w.text count -chars 1.0 end] > 1}]
      $w.text configure -state normal
      $w.text replace 1.0 end $text
      $w.text configure -state disabled
      if {$growing} {$w.text see end}
    }
  }
}

proc setState {level index enabled visible checked} {
  set w [widget $level $index]
  set kind $::controls($level,$index,kind)
  if {$visible} {place $w {*}$::controls($level,$index,place)} else {place forget $w}
  if {$kind in {button default check radio edit}} {$w state [expr {$enabled ? "!disabled" : "disabled"}]}
  if {$kind in {check radio}} {set ::controls($level,$index,value) $checked}
}

proc setFocus {level index} {
  set w [widget $level $index]
  update idletasks
  focus -force $w
}

proc setBusy {level busy} {.window$level configure -cursor [expr {$busy ? "watch" : ""}]}

# Return presses the button that has the focus, else the default button.
proc pressDefault {level} {
  if {[focus] ne "" && [winfo class [focus]] eq "TButton"} {return [[focus] invoke]}
  foreach w [winfo children .window$level.page] {
    if {[winfo class $w] eq "TButton" && [$w cget -default] eq "active"} {return [$w invoke]}
  }
}

# Alt and a letter press the control that has this letter underlined, or lead to the next of several.
proc pressMarked {level key} {
  set marked {}
  foreach w [winfo children .window$level.page] {
    if {[winfo class $w] in {TButton TCheckbutton TRadiobutton} && [winfo ismapped $w] &&
        [$w instate !disabled] &&
        [string equal -nocase $key [string index [$w cget -text] [$w cget -underline]]]} {
      lappend marked $w
    }
  }
  if {[llength $marked] == 1} {return [$marked invoke]}
  if {$marked ne {}} {focus [lindex [concat $marked $marked] [lsearch $marked [focus]]+1]}
}

proc topWindow {} {lindex [list . {*}[lsort [lsearch -all -inline [winfo children .] .window*]]] end}

proc showMessage {caption text icon buttons} {
  tk_messageBox -parent [topWindow] -title $caption -message $text -icon $icon -type $buttons
}

proc chooseFolder {title start} {
  tk_chooseDirectory -parent [topWindow] -title $title -initialdir $start
}
