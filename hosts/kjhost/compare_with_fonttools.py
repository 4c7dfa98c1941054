#!/usr/bin/python3
"""Compares what kjhost says of TrueType and OpenType fonts with what fontTools reads in them: glyph
ids, advances, positions, and the bounds and areas of outlines, for a sample of their characters.

usage: compare_with_fonttools.py KJHOST FONT_FILE...
"""

import subprocess
import sys
import unicodedata
from pathlib import Path

from fontTools.pens.areaPen import AreaPen
from fontTools.pens.boundsPen import BoundsPen
from fontTools.pens.recordingPen import RecordingPen
from fontTools.ttLib import TTFont

SAMPLE_SIZE = 150
SEGMENTS = {"M": "moveTo", "L": "lineTo", "C": "curveTo", "Z": "closePath"}


def measure(draw, glyph_set=None, scale=1):
    bounds, area = BoundsPen(glyph_set, ignoreSinglePoints=True), AreaPen(glyph_set)
    draw(bounds)
    draw(area)
    return [edge * scale for edge in bounds.bounds or (0,) * 4], area.value * scale**2


def parse_outlines(lines):
    pens = []
    for letter, *numbers in map(str.split, lines):
        if letter == "glyph":
            pens.append(RecordingPen())
        else:
            values = list(map(float, numbers))
            getattr(pens[-1], SEGMENTS[letter])(*zip(values[::2], values[1::2]))
    return pens


def differences(kjhost, path):
    font = TTFont(path, fontNumber=0, lazy=True)
    name, scale = font["name"].getDebugName(6), 1000 / font["head"].unitsPerEm
    cmap, glyph_set = font.getBestCmap(), font.getGlyphSet()
    by_cid = "CFF " in font and hasattr(font["CFF "].cff.topDictIndex[0], "ROS")

    def ask(verb, *arguments):
        command = [kjhost, "--folder", str(path.parent), verb, name, *arguments]
        return subprocess.run(command, stdout=subprocess.PIPE, text=True, check=True).stdout.splitlines()

    # Marks and controls are left out: the engine joins and replaces some of them.
    codes = [c for c in cmap if c <= 0xFFFF and unicodedata.category(chr(c))[0] in "LNPS"]
    codes = codes[:: len(codes) // SAMPLE_SIZE + 1]
    if not codes:
        return
    rows = [line.split("|") for line in ask("glyphs", "".join(map(chr, codes)))]
    outlines = parse_outlines(ask("outline", *(row[0] for row in rows)))
    x = 0
    for code, row, outline in zip(codes, rows, outlines, strict=True):
        glyph = cmap[code]
        glyph_id = int(glyph[3:]) if by_cid and glyph != ".notdef" else font.getGlyphID(glyph)
        advance = font["hmtx"][glyph][0] * scale
        if any(abs(float(a) - b) > 0.006 for a, b in zip(row, (glyph_id, x, 0, advance))):
            yield f"U+{code:04X}: {row}, not {glyph_id} at {x:.2f} by {advance:.2f}"
        x = float(row[1]) + advance if abs(float(row[1]) - x) > 0.006 else x + advance

        box, area = measure(outline.replay)
        wanted_box, wanted_area = measure(glyph_set[glyph].draw, glyph_set, scale)
        if any(abs(a - b) > 1 for a, b in zip(box, wanted_box)) or abs(area - wanted_area) > 500:
            yield f"U+{code:04X}: bounds {box} and area {area}, not {wanted_box} and {wanted_area}"


def main(kjhost, paths):
    status = 0
    for path in paths:
        for difference in differences(kjhost, Path(path)):
            print(f"{path}: {difference}")
            status = 1
    return status


if __name__ == "__main__":
    sys.exit(main(sys.argv[1], sys.argv[2:]))
