#!/usr/bin/python3
"""Writes Layout.ttf, a font with every kind of lookup, into the folder given.

Glyph n is the nth of GLYPHS; all are 500 units wide, of 1000 an em.
"""
import sys
from pathlib import Path

from fontTools.fontBuilder import FontBuilder
from fontTools.pens.ttGlyphPen import TTGlyphPen

LETTERS = "abcfimn"
GLYPHS = [".notdef", *LETTERS, "f_i", "a.1", "a.2", "f.sc", "i.sc", "f_i.sc"]

FEATURES = """
languagesystem latn dflt;
languagesystem latn TRK;
table GDEF { GlyphClassDef [a b c f i], [f_i], [m n], ; } GDEF;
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

feature kern {
  lookupflag IgnoreMarks;
  pos a b -50;
  pos [b c] [a c] -20;
} kern;
feature cpsp { pos a <10 20 30 0 <device 10 1> <device NULL> <device NULL> <device NULL>>; } cpsp;
feature dist { pos a b' 70 c; } dist;
feature curs {
  pos cursive a <anchor NULL> <anchor 450 30>;
  pos cursive b <anchor 20 0> <anchor NULL>;
} curs;
feature mark {
  pos base a <anchor 250 700> mark @TOP <anchor 250 -100> mark @BOTTOM;
  pos ligature f_i <anchor 100 800> mark @TOP ligComponent <anchor 400 750> mark @TOP;
} mark;
feature mkmk { pos mark m <anchor 100 200> mark @TOP; } mkmk;
"""

font = FontBuilder(1000, isTTF=True)
font.setupGlyphOrder(GLYPHS)
font.setupCharacterMap({ord(letter): letter for letter in LETTERS})
font.setupGlyf({name: TTGlyphPen(None).glyph() for name in GLYPHS})
font.setupHorizontalMetrics({name: (500, 0) for name in GLYPHS})
font.setupHorizontalHeader()
font.setupNameTable({"familyName": "Layout", "styleName": "Regular", "psName": "Layout"})
font.setupOS2()
font.setupPost()
font.addOpenTypeFeatures(FEATURES)
folder = Path(sys.argv[1])
folder.mkdir(parents=True, exist_ok=True)
font.save(folder / "Layout.ttf")
