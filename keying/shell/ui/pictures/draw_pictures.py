"""Draws every picture of the editing window, and writes the Tcl commands that create them.

    draw_pictures.py OUTPUT.tcl

A button N has the four photo images .N_flat, .N_up, .N_down and .N_disa. The script places them;
sizes here and places there go together. The last three wait in the array `waitingFace` until
button.tcl needs them.
"""

import base64
import colorsys
import sys
from pathlib import Path

from painter import COLOR, FACES, Picture, plate

pictures = {}


def button(name, width, height, draw):
    """The faces of a button; `draw` adds what it shows to each blank plate."""
    for face in FACES:
        pictures[f"{name}_{face}"] = draw(plate(width, height, face))


def text_buttons(width, height, size=11, **texts):
    for name, text in texts.items():
        button(name, width, height, lambda p: p.text(text, size=size))


def icon_buttons(width, height, size=16, **icons):
    for name, icon in icons.items():
        button(name, width, height, lambda p: p.icon(icon, size=size))


def menu_buttons(width, height, size=11, **texts):
    """Buttons that open a menu, marked by a triangle."""
    for name, text in texts.items():
        button(name, width, height, lambda p: p.text(text, (width - 7) // 2, size=size)
               .icon("down", width - 10, size=7))


def menu_entries(width, indent=10, height=20, **texts):
    backgrounds = {"flat": COLOR["track"], "up": "#C3D3E6", "down": COLOR["chosen"],
                   "disa": COLOR["track"]}
    for name, text in texts.items():
        for face, fill in backgrounds.items():
            entry = Picture(width, height, fill, ink=FACES[face][3])
            pictures[f"{name}_{face}"] = entry.text(text, indent, align="l")


def draw_toolbar():
    base = pictures["less_base"] = Picture(1024, 85, COLOR["window"])
    for x in (65, 97, 247, 414, 731, 794):
        base.bar(x, 34, x + 1, 80, COLOR["groove"])
    for x in (418, 496, 574, 652):
        base.bar(x - 1, 32, x + 75, 82, COLOR["title"])
    pictures["tools_base"] = Picture(162, 48, COLOR["window"])

    menu_buttons(69, 24, settings="Settings", files="Files")
    text_buttons(50, 24, undo="Undo", redo="Redo", less="Less", more="More")
    menu_buttons(64, 24, softreset="Reset")
    menu_buttons(167, 24, screen="Screen Tools", matte="Matte Tools", spill="Spill Tools",
                 color="Color Tools")
    menu_buttons(77, 24, size=10, foreground="Foreground")
    menu_buttons(77, 24, overlay="Overlay", mattevp="Matte")
    text_buttons(77, 24, comp="Composite")
    menu_buttons(50, 24, proxy="Proxy")
    button("hok", 75, 24, lambda p: p.text("OK", bold=True))
    text_buttons(75, 24, cancel="Cancel")
    button("help", 32, 24, lambda p: p.text("?", size=13, bold=True))

    icon_buttons(26, 22, **{"1up": "single", "2up": "dual"}, horz="wipe_across", vert="wipe_down",
                 pan="pan", zoom="zoom", pntr="pointer", trgt="target", guide="guides",
                 minvertrev="invert_matte", invrev="invert_overlay", jog="clock", insp="colors",
                 inputs="inputs", outputs="outputs", ilace="frame", field1="odd_lines",
                 field2="even_lines")

    for name, icon, sign, caption in (
            ("scrsample", "dropper", None, "Backing"), ("scrfill", "screen", "plus", "Add"),
            ("screrase", "screen", "minus", "Remove"), ("matsample", "subject", "plus", "Fill"),
            ("mathold", "noise", "minus", "Noise"), ("matremove", "hair", "plus", "Detail"),
            ("mathshdw", "shadow", "plus", "Hold"), ("spilremove", "drop", "minus", "Remove"),
            ("spilrestore", "drop", "plus", "Restore"), ("clrclr", "match", None, "Match"),
            ("clrshdw", "shadow", None, "Tint")):
        def tool(face):
            face.icon(icon, 8 if sign else None, 6, size=24).text(caption, y=38, size=10)
            return face.icon(sign, 35, 12, size=12) if sign else face
        button(name, 52, 48, tool)

    def swatch(name, paint):
        button(name, 16, 16, lambda p: paint(p).bar(2, 2, 14, 14, edge=COLOR["edge"]))

    for name, fill in dict(wht="#FFFFFF", gry="#808080", blk="#000000", red="#C86464",
                           grn="#64C864", blu="#6464C8").items():
        swatch(name, lambda p: p.bar(2, 2, 14, 14, fill))
    swatch("chkr", lambda p: p.bar(2, 2, 14, 14, "#EEE").bar(2, 2, 8, 8, "#555")
           .bar(8, 8, 14, 14, "#555"))
    swatch("bg", lambda p: p.bar(2, 2, 14, 9, "#8CC0EE").bar(2, 9, 14, 14, "#4C7A3A")
           .bar(9, 4, 12, 7, "#FFE680"))
    swatch("clr", lambda p: p.bar(2, 2, 8, 8, "#E04040").bar(8, 2, 14, 8, "#F0D030")
           .bar(2, 8, 8, 14, "#4060E0").bar(8, 8, 14, 14, "#40B060"))

    for name, text in dict(mf="Matte", spl="Spill", cu="Clean", cc="Color", vc="Video", fc="Film",
                           sc="Screen", sf="Shadow").items():
        text_buttons(49, 16, size=10, **{f"{name}_off": text, f"{name}_on": text})
        for face, top, bottom in (("flat", "#2F6B3C", "#468A54"), ("up", "#3D8049", "#58A066")):
            lit = Picture(49, 16, ink=COLOR["light"]).gradient(top, bottom).border("#21492A")
            pictures[f"{name}_on_{face}"] = lit.text(text, size=10)


def draw_menus():
    menu_entries(230, setsetws="Keep Display Settings as Default",
                 setrestore="Restore Factory Display Settings", setload="Load Settings…",
                 setsave="Save Settings", setsaveas="Save Settings As…")
    menu_entries(180, resetall="All Controls", resetsess="All to Start of Session",
                 resetmm="Matte Density", resetspl="Spill Suppression", resetshdw="Shadow",
                 resetcu="Clean Up", resetcc="Color Conformance", resetvc="Video Correction",
                 resetrscr="Roto-Screen Correction", resetfc="Film Correction")
    menu_entries(165, autoscr="Screen Tools", automatte="Matte Tools", autospill="Spill Tools",
                 autocolor="Color Tools")
    menu_entries(150, FG="Original", VC="Video Corrected", FC="Film Corrected", PFG="Processed",
                 mmatte="Matte", smatte="Shadow Matte", gmatte="Garbage Matte",
                 overscr="Screen Area", oversub="Subject Area", PrxyAuto="Follow the Zoom",
                 PrxyFull="Full Resolution", PrxyHalf="Half Resolution",
                 PrxyQtr="Quarter Resolution", PrxyEth="Eighth Resolution", helphelp="Help",
                 helpabout="About Corvane")
    menu_entries(198, ptabmd="Matte Density", ptabss="Spill Suppression", ptabsdw="Shadow",
                 ptabcu="Clean Up", ptabcc="Color Conformance", ptabvc="Video Correction",
                 ptabrsc="Roto-Screen Correction", ptabfc="Film Correction")
    menu_entries(160, indent=50, height=30, bufFG="Foreground", bufBG="Background",
                 bufCP="Clean Plate", bufGR="Garbage Matte", bufHO="Holdout Matte",
                 bufPFG="Processed FG", bufSHD="Shadow Matte", bufMAT="Matte", bufCMP="Composite",
                 bufOLY="Overlay", bufSNP="Snapshot")


def draw_lower_panel():
    pictures["more_base"] = Picture(1024, 240, COLOR["window"]).bar(
        756, 20, 1024, 237, COLOR["panel"], COLOR["edge"])
    text_buttons(268, 16, morehist="History")
    text_buttons(54, 17, size=10, morebkmrk="Add Note")
    menu_buttons(200, 16, moremm="Matte Density", moress="Spill Suppression", moresdw="Shadow",
                 morecu="Clean Up", morecc="Color Conformance", morevc="Video Correction",
                 morersc="Roto-Screen Correction", morefc="Film Correction")
    text_buttons(51, 16, size=10, morein="Inputs", moreout="Outputs", moreclr="Color",
                 morejog="Time")


def draw_status_bar():
    base = pictures["status_base"] = Picture(1024, 44, COLOR["window"])
    base.bar(5, 0, 1019, 1, COLOR["groove"]).bar(390, 7, 520, 21, COLOR["track"], COLOR["edge"])
    for text, x in (("Zoom %", 216), ("Proxy", 306), ("X", 694), ("Y", 748), ("R", 826),
                    ("G", 878), ("B", 930), ("A", 982)):
        base.text(text, x, 14, align="r", size=10, bold=len(text) == 1)
    icon_buttons(26, 20, snapshot="camera")
    text_buttons(36, 20, chanrgb="RGB")
    text_buttons(22, 20, chanr="R", chang="G", chanb="B")


def palette(title, height):
    picture = Picture(268, height, COLOR["panel"]).border().bar(5, 5, 263, 17, COLOR["title"])
    return picture.text(title, 10, 11, align="l", size=10, ink=COLOR["light"])


def draw_palettes():
    for name, title, captions in (
            ("inputs", "Inputs",
             ("Foreground", "Background", "Clean Plate", "Garbage Matte", "Holdout Matte")),
            ("outputs", "Output to the Host",
             ("Processed Foreground", "Processed FG with Alpha", "Matte", "Shadow Matte",
              "Composite"))):
        base = pictures[f"{name}_base"] = palette(title, 184)
        for row, caption in enumerate(captions):
            y = 23 + 32 * row
            base.bar(67, y - 1, 107, y + 27, COLOR["title"]).text(caption, 115, y + 13, align="l")
    icon_buttons(26, 20, folder="folder", eye="eye")

    for name, height in (("color_picker_lg", 217), ("color_picker_sm", 73)):
        base = pictures[name] = palette("Color", height)
        for text, x, y in (("R", 96, 31), ("G", 96, 52), ("B", 156, 31), ("A", 156, 52),
                           ("X", 216, 31), ("Y", 216, 52)):
            base.text(text, x, y, align="r", size=10, bold=True)

    base = pictures["vtr_base"] = palette("Time", 52).bar(4, 39, 264, 43, COLOR["groove"])
    base.bar(51, 20, 119, 34, COLOR["field"]).bar(233, 20, 262, 34, COLOR["field"])
    base.text("Frames/s", 229, 27, align="r", size=10)
    icon_buttons(20, 14, size=10, rewind="first", bstep="previous", fstep="next", fforward="last")

    for name, icon in (("close", "close"), ("spin_open", "down"), ("spin_shut", "next")):
        pictures[name] = Picture(12, 12, COLOR["title"]).icon(icon, size=8, ink=COLOR["light"])


def draw_slider_parts():
    def label(text=""):
        return Picture(134, 19, COLOR["row"]).text(text, 4, align="l")

    for name, text in dict(
            SSLDarkGR="Darks, Green > Red", SSLDarkRG="Darks, Red > Green",
            SSLBritGR="Brights, Green > Red", SSLBritRG="Brights, Red > Green",
            SSLDarkBR="Darks, Blue > Red", SSLDarkRB="Darks, Red > Blue",
            SSLBritBR="Brights, Blue > Red", SSLBritRB="Brights, Red > Blue",
            SLOverlayColor="Overlay Color", SLOverlayAlpha="Overlay Opacity",
            SLOverlaySize="Shrink Overlay", SLIslands="Orphans", SLCompression="Compression",
            SLSample="Sample Pixel", SLScan="Scanning", SLLowLuma="Low-Luma Noise",
            SLBias="Pink Correction", SLStrength="Strength", SLBrights="Brights", SLDarks="Darks",
            SLMids="Mid-tones", SLWarm="Warm Colors", SLCool="Cool Colors", SLShrink="Shrink",
            SLBlur="Blur", SLKernel="Edge Kernel", SLAmbiance="Ambiance Strength", SLHue="Hue",
            SLSaturation="Saturation", SLBrightness="Brightness", SLCleanUp="Clean Up",
            SLThreshold="Threshold", SLHigh="High", SLLow="Low", SLDensity="Density",
            SLTrim="Shrink From").items():
        pictures[name] = label(text)

    # The three rows of a colour: the first carries the title.
    for name, text in dict(
            SL3Subject="Subject Area", SL3Screen="Screen Area", SL3Tolerance="Tolerance",
            SL3Correction="Correction", SL3Backing="Backing Color", SL3Ambiance="Ambiance",
            SL3Veiling="BG Veiling", SL3Darks="Darks", SL3Mids="Mid-tones",
            SL3Brights="Brights", SL3Tint="Tint").items():
        pictures[name] = label(text).text("Red", 131, align="r", ink="#9A1515")
    pictures["SLGreen"] = label().text("Green", 131, align="r", ink="#0E5E1A")
    pictures["SLBlue"] = label().text("Blue", 131, align="r", ink="#1B35A8")

    for name, text in dict(
            XMinLess="less", XMaxMore="more", XMinSharp="sharp", XMaxSoft="soft",
            XMinDark="dark", XMaxLight="light", XMinClear="clear", XMaxSolid="solid",
            XMinMinus="−", XMaxPlus="+", XMin1Blu="blue", XMax1Blu="blue", XMin1Grn="green",
            XMax1Grn="green", XMin1Prple="purple", XMax1Red="red", XMin1Ylw="yellow",
            XMax1Ylw="yellow", XMax1Mgnta="magenta").items():
        x, align = (2, "l") if name.startswith("XMin") else (48, "r")
        pictures[name] = Picture(50, 11, COLOR["row"], COLOR["faint"]).text(text, x, 5, align, 9)

    def rocker(face):
        return plate(20, 15, face).icon("previous", 2, size=7).icon("next", 11, size=7)

    pictures["rocko_flat"], pictures["rocko_over"] = rocker("flat"), rocker("up")
    for name, half in (("rocko_left_press", (0, 0, 10, 15)), ("rocko_rt_press", (10, 0, 20, 15))):
        pictures[name] = rocker("up")
        pictures[name].image.paste(rocker("down").image.crop(half), half)

    for name, letter, tint in (("def", "D", "#EE8888"), ("auto", "A", "#CC88EE"),
                               ("user", "U", "#88EE88")):
        for state, face in (("", "flat"), ("_over", "up"), ("_down", "flat")):
            toggle = plate(12, 15, face).bar(1, 1 if state == "_down" else 12, 11, 14, tint)
            pictures[f"slidetog{name}{state}"] = toggle.text(letter, y=6.5, size=9)

    pictures["roll"] = plate(20, 15, "flat").icon("down", size=8)
    text_buttons(58, 17, size=10, trimleft="Left", trimright="Right", trimtop="Top",
                 trimbottom="Bottom")
    pictures["advanced_bar"] = Picture(450, 16, COLOR["title"]).text(
        "Advanced", 20, align="l", size=10, ink=COLOR["light"])
    hues = pictures["SSHue"] = Picture(184, 15)
    for x in range(hues.width):
        shade = colorsys.hsv_to_rgb(x / hues.width, 0.72, 0.8)
        hues.bar(x, 0, x + 1, 15, tuple(round(255 * c) for c in shade))


def draw_display_items():
    target = pictures["sample_target"] = Picture(13, 13)
    target.pen.ellipse((0, 0, 12, 12), outline="black", width=3)
    target.pen.ellipse((1, 1, 11, 11), outline="white")
    target.pen.point((6, 6), "white")
    pictures["wiper_across"] = plate(22, 18, "flat").icon("sideways", size=14)
    pictures["wiper_down"] = plate(18, 22, "flat").icon("upright", size=14)

    about = Picture(420, 190, ink=COLOR["light"]).gradient("#22364D", "#44688F").border("#101820")
    about.icon("screen", 28, 30, size=80, ink="#7FD08C")
    about.text("Corvane", 130, 58, align="l", size=36, bold=True)
    about.text("Blue and green screen keying by Kelvane", 132, 94, align="l", size=12)
    about.text("To begin, choose Backing in the toolbar and click the backing.", y=144, size=12)
    pictures["AboutBox"] = about.text("The ? button has a guide. A click closes this note.", y=165,
                                      ink="#D5E0EC")


def is_waiting_face(name):
    """Whether a picture is a face that a button shows only later, if ever."""
    stem, _, face = name.rpartition("_")
    return face != "flat" and face in FACES and f"{stem}_disa" in pictures


def as_tcl():
    lines = ["array set color {%s}" % " ".join(f"{name} {value}" for name, value in COLOR.items())]
    for name, picture in pictures.items():
        data = base64.b64encode(picture.as_png()).decode()
        lines.append(f"set waitingFace(.{name}) {data}" if is_waiting_face(name) else
                     f"image create photo .{name} -format png -data {data}")
    return "\n".join(lines) + "\n"


draw_toolbar()
draw_menus()
draw_lower_panel()
draw_status_bar()
draw_palettes()
draw_slider_parts()
draw_display_items()
Path(sys.argv[1]).write_text(as_tcl())
