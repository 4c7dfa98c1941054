"""The icons of the editing window, as drawings in a square of 16 by 16 units.

A drawing is a list of shapes, separated by semicolons: a name and its coordinates. `line` joins
points, `area` fills a polygon; `box` (outline), `bar` (filled), `ring` and `disc` take two opposite
corners. A shape whose name begins with a minus sign erases.
"""

import functools

from PIL import Image, ImageDraw

_DROPPER = "line 1,15 2,12 8,6; line 1,15 4,14 10,8; line 6.5,4.5 11.5,9.5; area 8,5 12,1 15,4 11,8"
_PERSON = "disc 5.5,3.5 10.5,8.5; area 3,14 4,10.5 8,9 12,10.5 13,14"
_CUT_OUT = "bar 0,2 16,14; " + "; ".join("-" + shape for shape in _PERSON.split("; "))
_DROP = "area 8,0.5 12.4,8 3.6,8; disc 3,5.4 13,15.4"
_LENS = "ring 1,1 12,12; line 10.5,10.5 15,15"

ICONS = {
    "single": "box 0,2 16,14",
    "dual": "box 0,2 7,14; box 9,2 16,14",
    "wipe_across": "box 0,2 16,14; bar 8,2 16,14",
    "wipe_down": "box 0,2 16,14; bar 0,8 16,14",
    "pan": "line 8,2 8,14; line 2,8 14,8; area 8,0 11,3.5 5,3.5; area 8,16 11,12.5 5,12.5;"
           "area 0,8 3.5,5 3.5,11; area 16,8 12.5,5 12.5,11",
    "zoom": _LENS + "; bar 4,6 9,7; bar 6,4 7,9",
    "pointer": "area 4,0.5 13,9.5 9,9.8 11.2,14.6 9.2,15.5 7,10.7 4,13.4",
    "target": "ring 2,2 14,14; disc 6.5,6.5 9.5,9.5; line 8,0 8,4; line 8,12 8,16; line 0,8 4,8;"
              "line 12,8 16,8",
    "guides": "bar 3,0 4,16; bar 12,0 13,16; bar 0,3 16,4; bar 0,12 16,13",
    "invert_matte": "ring 1,1 15,15; disc 1,1 15,15; -area 8,2.3 4.5,3.6 2.3,6.5 2.3,9.5 4.5,12.4 8,13.7",
    "invert_overlay": _CUT_OUT + "; box 0,2 16,14",
    "clock": "ring 1,1 15,15; line 8,4 8,8 11,10",
    "colors": "disc 4.5,1 11.5,8; disc 0.5,8 7.5,15; ring 8.5,8 15.5,15",
    "inputs": "box 6,1 16,15; -bar 5,5 8,11; bar 0,7 9,9; area 8,4 13,8 8,12",
    "outputs": "box 0,1 10,15; -bar 8,5 11,11; bar 4,7 12,9; area 11.5,4 16,8 11.5,12",
    "frame": "bar 1,2 15,4; bar 1,5 15,7; bar 1,8 15,10; bar 1,11 15,13",
    "odd_lines": "bar 1,2 15,4; bar 1,8 15,10; bar 1,6 4,7; bar 1,12 4,13",
    "even_lines": "bar 1,5 15,7; bar 1,11 15,13; bar 1,3 4,4; bar 1,9 4,10",
    "dropper": _DROPPER,
    "screen": _CUT_OUT,
    "subject": "box 0,2 16,14; " + _PERSON,
    "noise": "box 0,2 16,14; disc 3,4 5,6; disc 9,5 11,7; disc 5,9 7,11; disc 11,9.5 13,11.5",
    "hair": "line 3,15 3.5,8 1,2; line 6.5,15 7,7 6,1; line 10,15 10,7 12,1; line 13,15 13,9 15.5,5",
    "shadow": "disc 2,1 11,10; area 4,11.5 12,11.5 16,15 8,15",
    "drop": _DROP,
    "match": "bar 0,3 7,13; box 9,3 16,13; -bar 2,7 7,9; bar 9,7 14,9",
    "plus": "bar 2,6.5 14,9.5; bar 6.5,2 9.5,14",
    "minus": "bar 2,6.5 14,9.5",
    "eye": "line 0.5,8 4,4.5 8,3.3 12,4.5 15.5,8 12,11.5 8,12.7 4,11.5 0.5,8; disc 5,5 11,11",
    "folder": "area 0,2 6,2 7.5,4 15,4 15,14 0,14; -bar 1,6 14,7",
    "camera": "bar 0,4 16,14; bar 5,2 11,4; -disc 4,5 12,13; disc 6,7 10,11",
    "close": "line 3,3 13,13; line 13,3 3,13",
    "first": "bar 2,2 4.5,14; area 14,2 14,14 5,8",
    "previous": "area 12,2 12,14 3,8",
    "next": "area 4,2 4,14 13,8",
    "last": "bar 11.5,2 14,14; area 2,2 2,14 11,8",
    "down": "area 2,4 14,4 8,13",
    "sideways": "area 0,8 6,3 6,13; area 16,8 10,3 10,13",
    "upright": "area 8,0 3,6 13,6; area 8,16 3,10 13,10",
}


@functools.cache
def icon_mask(name, size):
    """The anti-aliased coverage of an icon, `size` pixels wide and high."""
    unit = 16
    mask = Image.new("L", (16 * unit, 16 * unit))
    pen = ImageDraw.Draw(mask)
    stroke = round(unit * (1.3 if size > 10 else 2.4))
    for shape in ICONS[name].split(";"):
        kind, *words = shape.split()
        ink = 0 if kind.startswith("-") else 255
        points = [tuple(float(n) * unit for n in word.split(",")) for word in words]
        draw = {
            "line": lambda: pen.line(points, ink, stroke, joint="curve"),
            "area": lambda: pen.polygon(points, ink),
            "box": lambda: pen.rectangle(points, outline=ink, width=unit),
            "bar": lambda: pen.rectangle(points, ink),
            "ring": lambda: pen.ellipse(points, outline=ink, width=stroke),
            "disc": lambda: pen.ellipse(points, ink),
        }
        draw[kind.lstrip("-")]()
    return mask.resize((size, size), Image.BOX)
