# The time palette .sjogger. The host's frame is FrameCurrent; the one on display lies FrameOffset
# from it, and only the viewer's frameAdvance changes that. The palette follows those two controls.

set fobLeft 4
set fobTravel 260

proc make_time_palette {} {
    make_palette vtr .vtr_base
    foreach {tag x frame tooltip} {
        rewind     7 {[getFrameStart]}    "Go to First Frame"
        bstep     28 {[shown_frame] - 1}  "Go to Previous Frame"
        fstep    121 {[shown_frame] + 1}  "Go to Next Frame"
        fforward 149 {[getFrameFinish]}   "Go to Last Frame"
    } {
        image_button .sjogger $tag $x 20 $tooltip "go_to_frame \[expr {$frame}\]"
    }
    .sjogger create text 56 28 -anchor w -font plainvetica -tags vtr_time
    .sjogger create text 237 28 -anchor w -font plainvetica -text 30 -tags vtr_fps
    bind_help .sjogger vtr_time "Click to type a timecode or a frame number"
    bind_help .sjogger vtr_fps "Click to type the frame rate"
    .sjogger bind vtr_time <ButtonPress-1> {
        edit_value %W {44 18 124 36} [%W itemcget vtr_time -text] enter_timecode
    }
    .sjogger bind vtr_fps <ButtonPress-1> {edit_value %W {231 18 264 36} [frame_rate] enter_frame_rate}

    .sjogger create rectangle 1 35 267 50 -outline "" -tags jog
    .sjogger create rectangle 0 0 0 0 -width 0 -fill $::color(ink) -tags {jog_fob jog}
    bind_help .sjogger jog "Drag to move through the shot"
    .sjogger bind jog <B1-Motion> {drag_fob %x}
    .sjogger bind jog <ButtonRelease-1> {go_to_frame [frame_at %x]}
    make_VTR 0 0 1 0
}

proc make_VTR {start current finish offset} {
    if {$finish <= $start} {
        set finish [expr {$start + 1}]
        set current $start
    }
    hold .eseqstart $start.00
    hold .eseqend $finish
    hold .eseqcurr $current
    show_frame [expr {$current + $offset}]
}

proc first_frame {} {expr {round([.eseqstart get])}}
proc frame_span {} {expr {[.eseqend get] - [first_frame]}}
proc frame_rate {} {.sjogger itemcget vtr_fps -text}
proc shown_frame {} {expr {[getFrameCurrent] + [getFrameOffset]}}

proc frame_at {x} {
    expr {[first_frame] + round(double($x - $::fobLeft) * [frame_span] / $::fobTravel)}
}

proc timecode {frame rate} {
    if {$frame < 0} {return -[timecode [expr {-$frame}] $rate]}
    set seconds [expr {$frame / $rate}]
    format "%02d:%02d:%02d:%02d" [expr {$seconds / 3600}] [expr {$seconds / 60 % 60}] \
        [expr {$seconds % 60}] [expr {$frame % $rate}]
}

# The frame that one to four fields stand for, of which the last counts frames; "" for other texts.
proc frame_of_timecode {text rate} {
    if {[regexp {^\s*-([^-].*)$} $text -> positive]} {
        set frame [frame_of_timecode $positive $rate]
        return [expr {$frame eq "" ? "" : -$frame}]
    }
    set fields [lmap field [split $text ":."] {typed_integer $field}]
    if {[llength $fields] ni {1 2 3 4} || "" in $fields} {return ""}
    lassign [lrange [list 0 0 0 {*}$fields] end-3 end] hours minutes seconds frames
    expr {($hours * 3600 + $minutes * 60 + $seconds) * $rate + $frames}
}

proc show_frame {frame} {
    set fraction [clamp [expr {double($frame - [first_frame]) / [frame_span]}] 0 1]
    set x [expr {$::fobLeft + $fraction * $::fobTravel}]
    .sjogger coords jog_fob $x 36 [expr {$x + 3}] 46
    .sjogger itemconfigure vtr_time -text [timecode $frame [frame_rate]]
}

proc change_frame {frame} {
    set frame [clamp $frame [getFrameStart] [getFrameFinish]]
    if {$frame != [shown_frame]} {frameAdvance $frame}
    show_frame [shown_frame]
}

proc go_to_frame {frame} {
    interrupt "change_frame $frame; render"
}

# While the fob moves, the frames are shown unkeyed.
proc drag_fob {x} {
    if {![is_rendering]} {change_frame [frame_at $x]}
}

proc enter_timecode {text} {
    set frame [frame_of_timecode $text [frame_rate]]
    if {$frame eq ""} {
        helptext "\"$text\" is not a timecode such as 00:00:03:05"
    } else {
        after 0 [list go_to_frame $frame]
    }
}

proc enter_frame_rate {text} {
    set rate [typed_integer $text]
    if {$rate eq "" || $rate < 1 || $rate > 999} {
        helptext "\"$text\" is not a frame rate from 1 to 999"
        return
    }
    .sjogger itemconfigure vtr_fps -text $rate
    show_frame [shown_frame]
}

# The viewer calls these after its keys have changed the frame, or have failed to.
proc step_f {} {show_frame [shown_frame]}
proc step_b {} {show_frame [shown_frame]}

proc rewind_VTR {} {
    setFrameCurrent [.eseqcurr get]
    setFrameStart [first_frame]
    setFrameFinish [.eseqend get]
    show_frame [first_frame]
}
