#!/usr/bin/python3
"""Writes Layout.ttf, a font with every kind of lookup, into the folder given, Scripts.ttf with
features of several scripts, Ligatures.ttf, two fonts whose vertical forms are in a 'mort' table: MortOnly.ttf,
and MortAndGSUB.ttf with ligatures, and PrivateTrueType.ttf and PrivateCFF.ttf, whose other forms have private-use characters.

Glyph n is the nth of GLYPHS, and then of PRIVATE; all are 500 units wide, of 1000 an em. The joiner looks like an i.
"""
import struct
import sys
from pathlib import Path

from fontTools.fontBuilder import FontBuilder
from fontTools.pens.t2CharStringPen import T2CharStringPen
from fontTools.pens.ttGlyphPen import TTGlyphPen
from fontTools.ttLib.tables.DefaultTable import DefaultTable

LETTERS = "abcfimn"
JOINER = 0x200D
GLYPHS = [".notdef", *LETTERS, "f_i", "a.1", "a.2", "f.sc", "i.sc", "f_i.sc"]

FEATURES = """
languagesystem latn dflt;
languagesystem latn TRK;
languagesystem taml dflt;
table GDEF { GlyphClassDef [a b c f i], [f_i], [m n], ; } GDEF;
table BASE {
  HorizAxis.BaseTagList icfb ideo romn;
  HorizAxis.BaseScriptList hani ideo -70 -120 0;
} BASE;
markClass m <anchor 100 0> @TOP;
markClass n <anchor 100 0> @BOTTOM;

feature smcp { sub f by f.sc; sub i by i.sc; } smcp;
feature liga {
  lookup LIGATURES useExtension { sub f i by f_i; sub f.sc i.sc by f_i.sc; } LIGATURES;
} liga;
feature salt { sub a from [a.1 a.2]; } salt;
feature ccmp { sub c by a b a; } ccmp;
feature locl { script latn; language TRK; sub i by i.sc; } locl;
feature calt { lookupflag IgnoreMarks; sub b a' c by a.2; sub c f' i' by f_i; } calt;
feature ss01 { lookup AB { sub a by b; } AB; lookup BC { sub b by c; } BC; } ss01;
feature vert { sub b by a.1; } vert;
feature rlig { lookupflag IgnoreMarks; sub f i by f_i; } rlig;
feature ss02 { lookupflag MarkAttachmentType [m]; sub f i by f_i; } ss02;
feature ss03 { lookupflag UseMarkFilteringSet [n]; sub f i by f_i; } ss03;
lookup LOWER { sub m by n; } LOWER;
feature ss04 {
  lookupflag UseMarkFilteringSet [m];
  sub a m' lookup LOWER m' lookup LOWER;
} ss04;

feature kern {
  lookupflag IgnoreMarks;
  pos a b -50;
  pos [b c] [a c] -20;
} kern;
feature cpsp { pos a <10 20 30 0 <device 10 1> <device NULL> <device NULL> <device NULL>>; } cpsp;
feature valt { pos a <0 0 30 -200>; } valt;
feature dist { pos a b' 70 c; } dist;
feature curs {
  pos cursive a <anchor NULL> <anchor 450 30>;
  pos cursive b <anchor 20 0> <anchor NULL>;
} curs;
feature hang {
  lookupflag RightToLeft;
  pos cursive a <anchor 0 10> <anchor 450 30>;
  pos cursive b <anchor 20 0> <anchor NULL>;
} hang;
feature mark {
  pos base a <anchor 250 700> mark @TOP <anchor 250 -100> mark @BOTTOM;
  pos ligature f_i <anchor 100 800> mark @TOP ligComponent <anchor 400 750> mark @TOP;
} mark;
feature mkmk { pos mark m <anchor 100 200> mark @TOP; } mkmk;
"""

# The letter a becomes another one for each script, and a language of Latin. Greek has other features.
SCRIPTS = """
feature ss01 {
  script DFLT; sub a by b;
  script latn; sub a by c;
  language TRK exclude_dflt; sub a by f;
} ss01;
feature ss02 { script grek; sub a by i; } ss02;
feature kern { script DFLT; pos a b -50; } kern;
"""

# Two small capitals, an icon and an ornament. Then glyphs whose names readers take for other characters: a private one,
# the sign of an increment and a soft hyphen. The next shows both the letter Omega and the sign that its name tells. The
# next are a superscript, whose name tells only its digit, and forms of letters, which texts have without the form. The
# name of the no-break space tells nothing, that of the last, a ligature, only its private-use character.
PRIVATE = {0xF761: "Asmall", 0xE087: "uniE087", 0xE088: "uniE088", 0xE089: "uniE089", 0x237: "dotlessj",
           0x394: "Delta", 0x2D: "uni00AD", 0xAD: "uni00AD", 0x3A9: "uni2126", 0x2126: "uni2126",
           0xB2: "two.sups", 0xFE91: "uni0628.init", 0x1D00: "a.sc", 0xA0: "ch202",
           0xFB01: "uniF001", 0xF001: "uniF001"}
PRIVATE_FEATURES = """
languagesystem latn dflt;
feature smcp { sub a by Asmall; sub b by uniE087; } smcp;
feature liga { sub a b c by uniE088; } liga;
feature ornm { sub a by uniE089; } ornm;
feature ccmp { sub c by dotlessj; } ccmp;
"""


def mort_table():
    """One chain with one subtable, in which b becomes a.2; the list's end is counted."""
    pairs = struct.pack(">4H", GLYPHS.index("b"), GLYPHS.index("a.2"), 0xFFFF, 0)
    subtable = struct.pack(">HHI6H", 20 + len(pairs), 0x8004, 1, 6, 4, 2, 8, 1, 0) + pairs
    table = DefaultTable("mort")
    table.data = struct.pack(">4IHH", 0x10000, 1, 1, 12 + len(subtable), 0, 1) + subtable
    return table


def write(name, features, mort=None, others={}, is_truetype=True):
    glyphs = [*GLYPHS, *dict.fromkeys(others.values())]
    font = FontBuilder(1000, isTTF=is_truetype)
    font.setupGlyphOrder(glyphs)
    font.setupCharacterMap({ord(letter): letter for letter in LETTERS} | {JOINER: "i"} | others)
    if is_truetype:
        font.setupGlyf({glyph: TTGlyphPen(None).glyph() for glyph in glyphs})
    else:
        font.setupCFF(name, {}, {glyph: T2CharStringPen(500, None).getCharString() for glyph in glyphs}, {})
    font.setupHorizontalMetrics({glyph: (500, 0) for glyph in glyphs})
    font.setupHorizontalHeader()
    font.setupNameTable({"familyName": name, "styleName": "Regular", "psName": name})
    font.setupOS2()
    font.setupPost()
    font.addOpenTypeFeatures(features)
    if mort:
        font.font["mort"] = mort
    font.save(folder / f"{name}.ttf")


folder = Path(sys.argv[1])
folder.mkdir(parents=True, exist_ok=True)
write("MortOnly", "", mort_table())
write("MortAndGSUB", "languagesystem latn dflt; feature liga { sub f i by f_i; } liga;", mort_table())
write("Scripts", SCRIPTS)
# The first lookup leaves nothing for the second.
write("Ligatures", """languagesystem latn dflt;
feature liga {
  lookup SHORT { sub f i by f_i; } SHORT; lookup LONG { sub f i c by a.1; } LONG;
} liga;""")
write("PrivateTrueType", PRIVATE_FEATURES, others=PRIVATE)
write("PrivateCFF", PRIVATE_FEATURES, others=PRIVATE, is_truetype=False)
write("Layout", FEATURES)
