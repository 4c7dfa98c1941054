# Settings files, the preferences, and the import of images. .esavename holds the current settings
# file.

set settingsExtensions .kvx
set imageExtensions {.png .bmp .tiff .tif .tga .jpg .jpeg .gif .sgi .rgb .psd .pict .pct}

proc load_settings_file {} {
    set path [ask_for_file open "Open Settings File" $::settingsExtensions]
    if {$path eq ""} return
    hold .esavename $path
    between_renders [list open_settings $path]
}

# A settings file also says whether the lower panel is shown.
proc open_settings {path} {
    kvx_open $path
    if {![window_is_open]} return
    if {!![getMore] != [lower_panel_is_shown]} {show_lower_panel [expr {!![getMore]}]}
}

proc save_settings_file {} {
    set path [.esavename get]
    if {$path eq ""} {
        set path [ask_for_file save "Save Settings File" $::settingsExtensions Untitled.kvx]
    }
    write_settings $path
}

proc save_settings_file_as {} {
    set default [expr {[.esavename get] eq "" ? "untitled.kvx" : [.esavename get]}]
    write_settings [ask_for_file save "Save Settings File As" $::settingsExtensions $default]
}

proc write_settings {path} {
    if {$path eq ""} return
    if {![has_extension $path $::settingsExtensions]} {append path $::settingsExtensions}
    hold .esavename $path
    kvx_save_as $path
}

proc save_preferences {} {
    kvx_save_prefs [getPrefsPath]/interface.prefs
}

# Asks for an image, and hands it to the library's command that has the host load it.
proc import_input {name title command} {
    set path [ask_for_file open $title $::imageExtensions]
    if {$path ne ""} {between_renders [list load_input $name $command $path]}
}

proc load_input {name command path} {
    if {[$command $path] != 1} return
    if {$name eq "fg"} render else {switch_input $name 1}
}
