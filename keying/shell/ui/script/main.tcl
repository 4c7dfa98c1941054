# Builds the window.
wm title . corvane
image create photo .idisplay -width 1024 -height 768
pack [canvas .cdisplay -width 1024 -height 768 -background #545454 -highlightthickness 0]
.cdisplay create image 0 0 -anchor nw -image .idisplay -tags idis
initDisplay 1024 768
