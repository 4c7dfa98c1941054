# Builds the editing window from what the other files define. From then on the script only reacts to
# Tk's events and to the library's commands.
#
#   .cdisplay   the picture (display.tcl), under palettes, dialogs and help
#   .cLess      the toolbar
#   .cmore      the lower panel, if shown: history, a slider bank, a palette
#   .cStatus    the status bar

set kvx_version "1.5.5 build 2003-06-16T11:55-0700"
set kvx_dark $color(window)
set my_plat [kvxPlatform]

wm title . corvane
wm geometry . [winfo screenwidth .]x[winfo screenheight .]+0+0
wm resizable . 0 0
# Otherwise a window manager's title bar and panels would push the status bar off the screen.
wm attributes . -fullscreen 1
. configure -background $kvx_dark
# Tk has Control-a go to the start of the line. Here it selects all, as in most programs.
foreach key {<Control-a> <Control-Lock-A>} {
    event delete <<LineStart>> $key
    event add <<SelectAll>> $key
}
foreach picture [image names] {enlarge_picture $picture}
make_fonts
set_widget_defaults
foreach frame {.ftop .fbottom .fright} {frame $frame -background $kvx_dark}
foreach {holder value} {.exmousepos 200  .exmousemag 0  .esavename ""  .edropper_set screen} {
    hold $holder $value
}

make_thumbnails
make_toolbar
make_display
make_status_bar
pack .cdisplay .cLess .cStatus -in .ftop
size_display [expr {[winfo screenwidth .] - 4}] [expr {[winfo screenheight .] - $reservedHeight(0)}]

make_more
make_more_subwindows
make_file_dialog
make_ptab
make_banks
make_cancel_confirm
make_save_confirm
make_buffer_popup
make_colorbox
make_inputs
make_outputs
make_time_palette
make_about
make_fg_menu
make_auto_menu
make_matte_menu
make_overlay_menu
make_settings_menu
make_Proxy_menu
make_helpbutton
make_resets
make_history
sample_dot
bind_display
bind . <Motion> {pan_to_pointer %X %Y %s}
wm protocol . WM_DELETE_WINDOW close_window
customCursorsCreate

pack .ftop -fill both -expand 1
autoscr_proc
# The library reopens the bank of the last session, so its number must survive the first one shown.
set lastBank [getSliderBank]
ptabmd_proc
setSliderBank $lastBank
preferred_configuration
update
focus .cdisplay
