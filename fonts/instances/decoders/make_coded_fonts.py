#!/usr/bin/python3
"""Writes what the tests of decoders and translators read: make_coded_fonts.py FOLDER INSTALLED_FONT...

NAME.ttf    a TrueType font with one kind of cmap subtable; its glyphs are empty
NAME.otf    a CFF font without an encoding, whose glyphs are named by their Unicode values
NAME.cmap   for an installed font of this PostScript name, a line "value glyph" for each character, as
            fontTools reads it
"""

import sys
from pathlib import Path

from fontTools.fontBuilder import FontBuilder
from fontTools.pens.t2CharStringPen import T2CharStringPen
from fontTools.pens.ttGlyphPen import TTGlyphPen
from fontTools.ttLib import TTFont
from fontTools.ttLib.tables._c_m_a_p import CmapSubtable
from fontTools.ttLib.tables._g_l_y_f import Glyph

JAPANESE, SIMPLIFIED, KOREAN, TRADITIONAL = 17, 18, 19, 20  # bits of the OS/2 code pages
CHARSETS = {"OldHebrew": 177, "OldArabic": 178}  # in the high byte of fsSelection

# Name: platform, encoding, format, code page bit, and the codes of glyphs 1, 2 and so on.
FONTS = {
    "Unicode-JP": (3, 1, 4, JAPANESE, [0x20, 0x41, 0x3042, 0x3001, 0x5C, 0x2170]),
    "ShiftJIS2": (3, 2, 2, JAPANESE, [0x20, 0x41, 0x82A0, 0x8141, 0x5C]),
    "ShiftJIS4": (3, 2, 4, JAPANESE, [0x20, 0x41, 0x82A0, 0x8141, 0x5C]),
    "MacJapanese": (1, 1, 2, JAPANESE, [0x20, 0x41, 0x82A0, 0x8141, 0x5C, 0xEB41]),
    "GBK": (3, 3, 4, SIMPLIFIED, [0x20, 0x41, 0xD6D0, 0x8140]),
    "Big5": (3, 4, 4, TRADITIONAL, [0x20, 0x41, 0xA4A4]),
    "Wansung": (3, 5, 4, KOREAN, [0x20, 0x41, 0xB0A1]),
    "Pi": (3, 0, 4, 31, [0xF020, 0xF041, 0xF061]),
    "SymbolMT": (3, 0, 4, 31, [0xF020, 0xF041, 0xF061]),
    "OldHebrew": (3, 0, 4, 5, [0xF020, 0xF041, 0xF0E0]),
    "MacRoman0": (1, 0, 0, 0, [0x20, 0x41, 0x8A]),
    "MacRoman6": (1, 0, 6, 0, [0x20, 0x41, 0x8A]),
    "UnicodeOnly": (3, 1, 4, 0, [0x20, 0x41, 0xE4, 0x2126]),
    "OldArabic": (3, 0, 4, 6, [0xF120, 0xF141, 0xF1C7, 0xF161]),
    "MacNamed": (1, 0, 6, 0, [0x20, 0x41, 0x8A]),
    "NoAdvances": (3, 1, 4, JAPANESE, [0x20, 0x41, 0x3042, 0xFF71]),
    "Osaka": (3, 1, 4, JAPANESE, [0x20, 0x41, 0x253C]),
    "ArabicOnly": (3, 1, 4, 6, [0x20, 0x41, 0x627, 0x628]),
    "AllOfCJK": (3, 1, 4, KOREAN, [0x20, 0x41, 0xAC00, 0x4E2D]),
    "ThaiOnly": (3, 1, 4, 16, [0x20, 0x41, 0xE01]),
    "LongCodes": (3, 10, 12, 0, [0x20, 0x41, 0xE4, 0x1F600]),
    "VerticalForms": (3, 1, 4, JAPANESE, [0x20, 0x41, 0x3001, 0xFE11]),
    "Unsteady": (3, 1, 4, 0, [0x20, 0x41]),
    "HintedLetters": (3, 1, 4, 0, [0x20, 0x41]),
    "HintedIdeographs": (3, 1, 4, 0, [0x20, 0x41]),
    "WideLetter": (3, 1, 4, 0, [0x20, 0x41]),
    "CircledSun": (3, 1, 4, KOREAN, [0x20, 0x41, 0x3290]),
    "JapaneseAlone": (3, 1, 4, JAPANESE, [ord(letter) for letter in "あア日本語込年月火"]),
    "JapaneseAndLatin": (3, 1, 4, JAPANESE, [ord(letter) for letter in "あア日本語込A0"]),
}

ADVANCES = {"NoAdvances": 0, "HintedIdeographs": 1000, "WideLetter": 1000}

# What programs do to a box: move one corner by 400 pixels, or round its top to the grid.
THROW = ["PUSHW[ ]", "0 25600", "SHPIX[ ]"]
ROUND = ["SVTCA[0]", "PUSHB[ ]", "1 2", "MDAP[1]", "MDAP[1]"]
PROGRAMS = {"Unsteady": THROW, "HintedLetters": ROUND, "HintedIdeographs": ROUND, "WideLetter": ROUND}


def coded_font(name, platform, encoding, subtable_format, code_page_bit, codes):
    glyphs = [".notdef"] + [f"glyph{number}" for number in range(1, 10)]
    if name == "MacNamed":
        glyphs[1:6] = ["space", "A", "adieresis", "Lslash", "Tcommaaccent"]
    builder = FontBuilder(1000, isTTF=True)
    builder.setupGlyphOrder(glyphs)
    builder.setupCharacterMap({})
    inked = {"glyph2": hinted_box(PROGRAMS[name])} if name in PROGRAMS else {}
    if name.startswith("Japanese"):
        inked = {glyph: hinted_box([]) for glyph in glyphs}
    builder.setupGlyf({glyph: Glyph() for glyph in glyphs} | inked)
    advances = dict.fromkeys(glyphs, (ADVANCES.get(name, 500), 0))
    if name == "WideLetter":
        advances["glyph2"] = (900, 0)
    builder.setupHorizontalMetrics(advances)
    builder.setupHorizontalHeader()
    builder.setupNameTable({"familyName": name, "styleName": "Regular", "psName": name})
    builder.setupOS2(ulCodePageRange1=1 << code_page_bit, xAvgCharWidth=500)
    builder.font["OS/2"].fsSelection = CHARSETS.get(name, 0) << 8
    if name == "Osaka":
        builder.setupVerticalMetrics({glyph: (1000, 150) for glyph in glyphs})
        builder.setupVerticalHeader()
    builder.setupPost(keepGlyphNames=name == "MacNamed")
    tables = [cmap_subtable(platform, encoding, subtable_format, dict(zip(codes, glyphs[1:])))]
    if name == "AllOfCJK":
        # As Korean fonts have it: the code pages of their neighbours too, a Korean name, an empty
        # Macintosh subtable, and one of a legacy encoding that leaves most out.
        builder.font["OS/2"].ulCodePageRange1 = sum(1 << bit for bit in range(JAPANESE, TRADITIONAL + 1))
        builder.font["name"].setName("한글", 1, 3, 1, 0x412)
        tables.insert(0, cmap_subtable(1, 3, 6, {0x41: ".notdef"}))
        tables.append(cmap_subtable(3, 3, 4, {0x41: "glyph2"}))
    if name == "CircledSun":
        # Its Macintosh subtable has the sign for the plain character too, which the font lacks.
        tables.append(cmap_subtable(1, 3, 2, {0x41: "glyph2", 0xECED: "glyph3"}))
    builder.font["cmap"].tables = tables
    return builder.font


def hinted_box(program):
    pen = TTGlyphPen(None)
    pen.moveTo((100, 0))
    for corner in ((100, 700), (500, 700), (500, 0)):
        pen.lineTo(corner)
    pen.closePath()
    glyph = pen.glyph()
    glyph.program.fromAssembly(program)
    return glyph


def cmap_subtable(platform, encoding, subtable_format, cmap):
    subtable = CmapSubtable.newSubtable(subtable_format)
    subtable.platformID, subtable.platEncID, subtable.language = platform, encoding, 0
    subtable.cmap = cmap
    return subtable


def font_with_names_by_value():
    glyphs = [".notdef", "space", "uni0041", "uni00B2", "uni03A9", "fi"]
    builder = FontBuilder(1000, isTTF=False)
    builder.setupGlyphOrder(glyphs)
    builder.setupCharacterMap({0x20: "space", 0x41: "uni0041", 0xB2: "uni00B2", 0x3A9: "uni03A9", 0xFB01: "fi"})
    pen = T2CharStringPen(500, None)
    builder.setupCFF("UniNamed", {}, {glyph: pen.getCharString() for glyph in glyphs}, {})
    builder.font["CFF "].cff.topDictIndex[0].Encoding = [".notdef"] * 256
    builder.setupHorizontalMetrics({glyph: (500, 0) for glyph in glyphs})
    builder.setupHorizontalHeader()
    builder.setupNameTable({"familyName": "UniNamed", "styleName": "Regular", "psName": "UniNamed"})
    builder.setupOS2(ulCodePageRange1=1)
    builder.setupPost()
    return builder.font


def character_list(font):
    # Numbers for names spare reading the outlines.
    font.setGlyphOrder([str(number) for number in range(font["maxp"].numGlyphs)])
    return "".join(f"{value} {glyph}\n" for value, glyph in font["cmap"].getcmap(3, 1).cmap.items())


if __name__ == "__main__":
    folder = Path(sys.argv[1])
    folder.mkdir(parents=True, exist_ok=True)
    for path in sys.argv[2:]:
        font = TTFont(path, fontNumber=0)
        (folder / f"{font['name'].getDebugName(6)}.cmap").write_text(character_list(font))
    for name, description in FONTS.items():
        coded_font(name, *description).save(folder / f"{name}.ttf")
    font_with_names_by_value().save(folder / "UniNamed.otf")
