#!/usr/bin/python3
"""Prints the glyphs of CFF data as fontTools reads them: describe_cff.py FILE

A line a glyph, as test_printer.h has Ghostscript print them: the name or CID, then the advance and
the outline in thousandths of an em.
"""

import sys
from io import BytesIO

from fontTools.cffLib import CFFFontSet
from fontTools.pens.recordingPen import DecomposingRecordingPen

fonts = CFFFontSet()
fonts.decompile(BytesIO(open(sys.argv[1], "rb").read()), None)
top = fonts[0]
keyed = hasattr(top, "ROS")
for name in top.charset[: top.numGlyphs]:
    glyph, number = top.CharStrings.getItemAndSelector(name)
    scale = 1000 * getattr(top.FDArray[number] if keyed else top, "FontMatrix", [0.001])[0]
    pen = DecomposingRecordingPen(top.CharStrings)
    glyph.draw(pen)
    line = [int(name[3:]) if keyed and name != ".notdef" else 0 if keyed else name]
    line.append(glyph.width * scale)
    for operator, points in pen.value:
        line += [value * scale for point in points for value in point] + [operator[:2]]
    print(*line)
