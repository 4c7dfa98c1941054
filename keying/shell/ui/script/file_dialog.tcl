# The window's own file dialog .ffiledialog. The array `fileDialog` holds its mode (open or save),
# its extensions, its folder and the name being typed.

proc make_file_dialog {} {
    set frame .ffiledialog
    make_dialog $frame Open
    label $frame.folder -anchor w -width 1
    foreach {list title width} {.lvolumes Places 12  .ldirs Folders 24  .lfiles Files 34} {
        set column [frame $frame.[string tolower $title]]
        label $column.title -text $title -anchor w
        listbox $list -width $width -height 13 -yscrollcommand [list $column.scroll set]
        scrollbar $column.scroll -command [list $list yview]
        pack $column.title -fill x
        pack $list -in $column -side left
        if {$list ne ".lvolumes"} {pack $column.scroll -side left -fill y}
    }
    label $frame.caption -text Name -anchor e
    entry $frame.name -textvariable fileDialog(name)
    frame $frame.buttons
    button $frame.ok -text OK -width 7 -command accept_file_name
    button $frame.cancel -text Cancel -width 7 -command {close_file_dialog ""}
    pack $frame.cancel $frame.ok -in $frame.buttons -side right -padx {8 0}

    grid $frame.title - - -sticky ew
    grid $frame.folder - - -sticky ew -padx 10 -pady {8 4}
    grid $frame.places $frame.folders $frame.files -padx 10
    grid $frame.caption $frame.name - -sticky ew -padx 10 -pady 10
    grid $frame.buttons - - -sticky e -padx 10 -pady {0 10}

    bind .lvolumes <<ListboxSelect>> {with_selection %W enter_place}
    bind .lfiles <<ListboxSelect>> {with_selection %W {set ::fileDialog(name)}}
    foreach event {<Double-ButtonRelease-1> <Return>} {
        bind .ldirs $event {with_selection %W enter_subfolder}
        bind .lfiles $event accept_file_name
    }
    foreach event {<Return> <KP_Enter>} {bind $frame.name $event accept_file_name}
    foreach button [list $frame.ok $frame.cancel] {bind $button <Return> {%W invoke; break}}
    foreach widget [list .lvolumes .ldirs .lfiles $frame.name $frame.ok $frame.cancel] {
        bind $widget <Escape> {close_file_dialog ""}
    }
    bind $frame <Destroy> {set fileDialog(answer) ""}

    hold .efnamereturn ""
    if {[catch pwd ::fileDialog(folder)]} {set ::fileDialog(folder) /}
    set ::places [concat {*}[lmap volume [file volumes] {list $volume $volume}]]
    if {[info exists ::env(HOME)]} {dict set ::places Home $::env(HOME)}
    dict set ::places "Start Folder" $::fileDialog(folder)
    .lvolumes insert end {*}[dict keys $::places]
}

# Asks for a file, and waits. Answers its full path, or "" after Cancel or when the window has been
# closed. Extensions match in either case; a name to save under gets the first if it has none of them.
proc ask_for_file {mode title extensions {default ""}} {
    global fileDialog
    # Does what else has waited for a render: until that is done it may keep the user's input from the dialog.
    between_renders {}
    if {![window_is_open] || $::openDialogs ne ""} {return ""}
    array set fileDialog [list mode $mode extensions $extensions name [file tail $default]]
    .ffiledialog.title configure -text $title
    set isPath [expr {[file pathtype $default] eq "absolute"}]
    enter_folder [expr {$isPath ? [file dirname $default] : $fileDialog(folder)}]
    .ffiledialog.name selection range 0 end
    .ffiledialog.name icursor end
    open_dialog .ffiledialog .ffiledialog.name
    vwait fileDialog(answer)
    return $fileDialog(answer)
}

proc close_file_dialog {path} {
    if {[lindex $::openDialogs end] ne "ffiledialog"} return
    close_dialog
    hold .efnamereturn $path
    set ::fileDialog(answer) $path
}

proc with_selection {list command} {
    foreach index [$list curselection] {{*}$command [$list get $index]}
}

proc enter_place {name} {
    enter_folder [dict get $::places $name]
}

proc enter_subfolder {name} {
    enter_folder [file normalize $::fileDialog(folder)/$name]
}

proc has_extension {name extensions} {
    expr {[string tolower [file extension $name]] in $extensions}
}

proc enter_folder {folder} {
    set ::fileDialog(folder) $folder
    set shown [expr {[string length $folder] > 80 ? "...[string range $folder end-76 end]" : $folder}]
    foreach {list type} {.ldirs d  .lfiles f} {
        if {[catch {glob -nocomplain -tails -types $type -directory $folder *} names]} {
            set names {}
        }
        if {$type eq "f"} {
            set names [lmap name $names {
                if {![has_extension $name $::fileDialog(extensions)]} continue
                set name
            }]
        }
        $list delete 0 end
        $list insert end {*}[lsort -dictionary $names]
    }
    if {$folder ne "/"} {.ldirs insert 0 ..}
    if {![file readable $folder]} {append shown "  (can't be read)"}
    .ffiledialog.folder configure -text $shown
}

proc accept_file_name {} {
    global fileDialog
    set name $fileDialog(name)
    if {$name eq ""} return
    # Tcl would read any other leading tilde as the name of a user.
    if {[string match ~?* $name] && ![string match ~/* $name]} {set name ./$name}
    set path [file normalize [file join $fileDialog(folder) $name]]
    if {[file isdirectory $path]} {
        set fileDialog(name) ""
        enter_folder $path
        return
    }
    if {$fileDialog(mode) eq "open"} {
        if {[file exists $path]} {close_file_dialog $path} else {show_error "There is no file $path"}
        return
    }
    # The extension comes first, so that the warning is about the file that would be written.
    if {![has_extension $path $fileDialog(extensions)]} {append path [lindex $fileDialog(extensions) 0]}
    if {![file isdirectory [file dirname $path]]} {
        show_error "There is no folder [file dirname $path]"
    } elseif {[file exists $path]} {
        warn_replace $path [list close_file_dialog $path]
    } else {
        close_file_dialog $path
    }
}
