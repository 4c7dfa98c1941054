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

# Texts have 11 pixels on a common display of 96 dots an inch, and more where those of other programs are
# larger too, in steps of a quarter and so far as the wizard fits on the screen.
set dpi [fontResolution]
lassign {525.0 370.0} wizardWidth wizardHeight  ;# on a common display, with the window's frame
tk scaling [expr {$dpi / 72.0}]  ;# else Tk would enlarge fonts whose size is in pixels
set scale [expr {min($dpi / 96.0, [winfo screenwidth .] / $wizardWidth, [winfo screenheight .] / $wizardHeight)}]
set scale [expr {max(1, floor($scale * 4) / 4)}]
proc scaled {pixels} {expr {round($pixels * $::scale)}}

ttk::style theme use clam
set background [ttk::style lookup TFrame -background]
option add *background $background widgetDefault
option add *Dialog.msg.font TkDefaultFont
option add *Dialog.msg.wrapLength [scaled 480]
foreach font {TkDefaultFont TkTextFont} {font configure $font -family Helvetica -size -[scaled 11]}
font create ValueFont -family Helvetica -size -[scaled 11] -weight bold
ttk::style configure TButton -padding {1 1}
ttk::style configure TLabelframe -labeloutside false -labelmargins [list [scaled 8] 0 0 0]
set indent [scaled 14]
ttk::style configure Treeview -rowheight [scaled 17] -indent $indent
ttk::style configure Item -indicatorsize [scaled 9]
# Room above the text, for the accents of its capitals.
set accent [scaled 2]
foreach style {TCheckbutton TRadiobutton} {
  ttk::style configure $style -padding [list 0 $accent 0 0] -indicatorsize [scaled 10]
}

# The arrow keys lead to another radio button, and press it.
foreach {key step} {Up -1 Left -1 Down 1 Right 1} {
  bind TRadiobutton <$key> [format {ttk::button::RadioTraverse %%W %d; [focus] invoke} $step]
}
# Some window managers let the user put the main window before the question that it waits for. A click on
# any window then reaches this one.
foreach class {Dorwin32 Dialog} {bind $class <Button> {raise %W}}

# Tk's own texts, as on the buttons of message boxes. It has none in Japanese.
foreach {english japanese} {
  &Yes はい(&Y) &No いいえ(&N) &OK OK(&OK) &Abort 中止(&A) &Retry 再試行(&R) &Ignore 無視(&I)
  Cancel キャンセル "Choose Directory" フォルダーの選択
} {
  namespace eval ::tk [list ::msgcat::mcset ja $english $japanese]
}
proc textOfTk {english} {namespace eval ::tk [list ::msgcat::mc $english]}

proc setLanguage {locale} {
  ::msgcat::mclocale $locale
  ::msgcat::mcload [file join $::tk_library msgs]
}

# Dialog units in pixels.
proc across {units} {scaled [expr {$units * 1.5}]}
proc down {units} {scaled [expr {$units * 1.625}]}

proc widget {level index} {return .window$level.page.control$index}

# The program's icon, a key on a blue tile, from the distances of each pixel to its shapes. The tile has 32
# units.
proc drawIcon {} {
  set size [scaled 32]
  image create photo programIcon -width $size -height $size
  for {set row 0} {$row < $size} {incr row} {
    for {set column 0} {$column < $size} {incr column} {
      set x [expr {$column * 32.0 / $size}]
      set y [expr {$row * 32.0 / $size}]
      if {hypot(max(abs($x - 15.5) - 11, 0), max(abs($y - 15.5) - 11, 0)) > 5} continue
      set bow [expr {abs(hypot($x - 9, $y - 15.5) - 4.5) < 1.7}]
      set shaft [expr {$x >= 14 && $x < 29 && $y >= 14 && $y < 18}]
      set teeth [expr {($x >= 22 && $x < 24 || $x >= 26 && $x < 29) && $y >= 14 && $y < 22}]
      programIcon put [expr {$bow || $shaft || $teeth ? "#f2c14e" : "#1d4e89"}] -to $column $row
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
  $canvas create oval -26 38 26 90 -outline $gold -width [scaled 13] -tags drawing
  foreach part {{-7 92 7 196} {7 158 26 168} {7 176 20 184} {7 188 30 196} {-13 104 13 111}} {
    $canvas create rectangle {*}$part -fill $gold -outline {} -tags drawing
  }
  $canvas create text 0 230 -text DUVO-KEY -fill white -font "Helvetica -[scaled 19] bold" -tags drawing
  $canvas scale drawing 0 0 $::scale $::scale
  $canvas move drawing [expr {$width / 2}] 0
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
  if {![winfo exists $below]} return
  focus -force [focus -lastfor $below]
  if {$level > 1} {grab $below}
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
        ttk::checkbutton $w -variable ::controls($level,$index,value) \
            -command [list postValue $level $index check $id]
      } else {
        ttk::radiobutton $w -variable ::controls($level,radio) -value $index \
            -command [list post $serial check $id 1]
      }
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
  if {$kind eq "check"} {set ::controls($level,$index,value) $checked}
  if {$kind eq "radio" && $checked} {set ::controls($level,radio) $index}
}

proc setFocus {level index} {
  set w [widget $level $index]
  update idletasks
  focus -force $w
  if {$::controls($level,$index,kind) eq "edit"} {
    $w selection range 0 end
    $w icursor end
  }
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

# The folder browser is a tree of drives and folders, named by their paths. Only an open folder has been listed;
# a nameless entry in each other one lets the tree offer to open it.
proc addFolder {tree parent path name} {
  $tree insert $parent end -id $path -text $name
  $tree insert $path end
  $tree column #0 -width [expr {max([$tree column #0 -width], [lindex [nameReach $tree $path] 1])}]
}

# From where to where the row of a folder has something to show, in pixels.
proc nameReach {tree path} {
  for {set left 0; set above $path} {[set above [$tree parent $above]] ne {}} {incr left $::indent} {}
  list $left [expr {$left + 2 * $::indent + [font measure TkDefaultFont [$tree item $path -text]]}]
}

proc scrollToName {tree path} {
  set width [$tree column #0 -width]
  lassign [nameReach $tree $path] left right
  lassign [$tree xview] from to
  if {$left < $from * $width || $right > $to * $width} {
    $tree xview moveto [expr {double(min($left, max(0, $right - ($to - $from) * $width))) / $width}]
  }
}

proc listFolder {tree folder} {
  if {[$tree tag has listed $folder]} return
  $tree tag add listed [list $folder]
  $tree delete [$tree children $folder]
  foreach name [lsort -dictionary [subfolders $folder]] {
    addFolder $tree $folder [string trimright $folder \\]\\$name $name
  }
}

# Shows the folder, as far as there is one.
proc showFolder {tree path} {
  set folder [lsearch -inline -nocase [$tree children {}] [string range $path 0 1]*]
  foreach name [split [string range $path 3 end] \\] {
    listFolder $tree $folder
    set places [lmap child [$tree children $folder] {$tree item $child -text}]
    set place [lsearch -exact -nocase $places $name]
    if {$place < 0} break
    $tree item $folder -open 1
    set folder [lindex [$tree children $folder] $place]
  }
  listFolder $tree $folder
  $tree item $folder -open 1
  $tree selection set [list $folder]
  $tree focus $folder
  $tree see $folder
  $tree yview scroll -4 units  ;# shows some of those above it too
}

# Returns the path of a folder on one of the drives; nothing when the user cancels.
proc chooseFolder {start drives} {
  scan [topWindow] .window%d level
  incr level
  openWindow $level 0 [textOfTk "Choose Directory"] 220 162
  set window .window$level
  set cancel {set ::chosenFolder {}}
  wm protocol $window WM_DELETE_WINDOW $cancel
  bind $window <Escape> $cancel
  set page $window.page
  set tree $page.tree
  ttk::treeview $tree -show tree -selectmode browse -yscrollcommand [list $page.bar set] \
      -xscrollcommand [list $page.across set]
  $tree column #0 -stretch 0 -width [across 196]
  ttk::scrollbar $page.bar -command [list $tree yview]
  ttk::scrollbar $page.across -command [list $tree xview] -orient horizontal
  ttk::button $page.ok -text [textOfTk OK] -default active -command "set ::chosenFolder \[$tree focus\]"
  ttk::button $page.cancel -text [textOfTk Cancel] -command $cancel
  foreach {w x y width height} {
    tree 7 7 198 118  bar 205 7 8 118  across 7 125 198 8  ok 107 141 50 14  cancel 163 141 50 14
  } {
    place $page.$w -x [across $x] -y [down $y] -width [across $width] -height [down $height]
  }
  bind $tree <<TreeviewOpen>> {listFolder %W [%W focus]}
  bind $tree <<TreeviewSelect>> {scrollToName %W [%W focus]}
  foreach drive $drives {addFolder $tree {} $drive $drive}
  showFolder $tree $start
  focus -force $tree
  vwait ::chosenFolder
  closeWindow $level
  return $::chosenFolder
}
