#!/usr/bin/python3
"""Writes a tiny font of each format into a folder: make_test_fonts.py FOLDER

Every font has an em of 1000 units and the glyphs .notdef, space (250 wide), A and V. A is the box
(100, 0) to (500, 700) and 600 wide; V is the triangle (0, 700), (300, 0), (600, 700) and 650 wide.
Where a format has kerning, A V is -80.
"""

import struct
import sys
from pathlib import Path

from fontTools.cffLib import FDArrayIndex, FDSelect, FontDict
from fontTools.fontBuilder import FontBuilder
from fontTools.misc import eexec
from fontTools.misc.psCharStrings import T1CharString
from fontTools.pens.t2CharStringPen import T2CharStringPen
from fontTools.pens.ttGlyphPen import TTGlyphPen
from fontTools.ttLib import TTCollection, newTable
from fontTools.ttLib.tables._k_e_r_n import KernTable_format_0

GLYPHS = {
    ".notdef": (500, [(50, 0), (450, 0), (450, 500), (50, 500)]),
    "space": (250, []),
    "A": (600, [(100, 0), (500, 0), (500, 700), (100, 700)]),
    "V": (650, [(0, 700), (300, 0), (600, 700)]),
}
CIDS = {".notdef": 0, "space": 1, "A": 34, "V": 55}  # as in Japan1


def draw(pen, points):
    if points:
        pen.moveTo(points[0])
        for point in points[1:]:
            pen.lineTo(point)
        pen.closePath()
    return pen


# ---- sfnt and CFF ----


def sfnt(name, family, style, truetype=False, cid=False, others="", ending=""):
    """A serves for the characters in `others`, too. The names of glyphs have that ending."""
    rename = {g: f"cid{CIDS[g]:05}" if cid and CIDS[g] else g + ending for g in GLYPHS}
    rename[".notdef"] = ".notdef"
    glyphs = {rename[g]: shape for g, shape in GLYPHS.items()}
    builder = FontBuilder(1000, isTTF=truetype)
    builder.setupGlyphOrder(list(glyphs))
    characters = {32: rename["space"], 65: rename["A"], 86: rename["V"]}
    builder.setupCharacterMap(characters | {ord(c): rename["A"] for c in others})
    if truetype:
        builder.setupGlyf({g: draw(TTGlyphPen(None), p).glyph() for g, (_, p) in glyphs.items()})
    else:
        programs = {
            g: draw(T2CharStringPen(w, None), p).getCharString() for g, (w, p) in glyphs.items()
        }
        info = {"FullName": f"{family} {style}", "FamilyName": family}
        builder.setupCFF(name, info, programs, {"StdHW": 60, "StdVW": 80})
    builder.setupHorizontalMetrics(
        {g: (w, min((x for x, _ in p), default=0)) for g, (w, p) in glyphs.items()}
    )
    builder.setupHorizontalHeader(ascent=800, descent=-200)
    builder.setupNameTable({"familyName": family, "styleName": style, "psName": name})
    bold = style == "Bold"
    builder.setupOS2(
        sTypoAscender=800, sTypoDescender=-200, sTypoLineGap=100, sCapHeight=700, achVendID="TEST",
        usWeightClass=600 if bold else 400, fsSelection=0x20 if bold else 0x40,
    )
    builder.updateHead(macStyle=int(bold))
    builder.setupPost(underlinePosition=-100, underlineThickness=50)
    if truetype:
        pairs = KernTable_format_0()
        pairs.coverage, pairs.kernTable = 1, {(rename["A"], rename["V"]): -80}
        kern = builder.font["kern"] = newTable("kern")
        kern.version, kern.kernTables = 0, [pairs]
    if cid:
        key_by_cid(builder.font["CFF "].cff.topDictIndex[0])
        builder.setupVerticalMetrics({g: (1100, 0) for g in glyphs})
        builder.setupVerticalHeader()
        builder.setupVerticalOrigins({}, 900)
    return builder.font


def key_by_cid(top):
    top.ROS = ("Test", "Japan1", 2)
    top.CIDCount = max(CIDS.values()) + 1
    font_dict = FontDict()
    font_dict.setCFF2(False)
    font_dict.Private = top.Private
    del top.Private
    top.FDArray = FDArrayIndex()
    top.FDArray.append(font_dict)
    top.FDSelect = FDSelect(format=3)
    top.FDSelect.gidArray = [0] * len(GLYPHS)


# ---- Type 1 charstrings ----


def charstring(program):
    compiled = T1CharString(program=program)
    compiled.compile()
    return eexec.encrypt(b"\0\0\0\0" + compiled.bytecode, 4330)[0]


def plain_glyph(width, points):
    program, at = [0, width, "hsbw"], (0, 0)
    for index, (x, y) in enumerate(points):
        program += [x - at[0], y - at[1], "rlineto" if index else "rmoveto"]
        at = (x, y)
    return charstring(program + ["closepath"] * bool(points) + ["endchar"])


def blend(*masters):
    deltas = [value - masters[0] for value in masters[1:]]
    return [masters[0], *deltas, len(masters), 14, "callothersubr", "pop"]


def type1(name, info, clear="", private="", glyphs=None, encoding="StandardEncoding", contour=()):
    """The clear text, the encrypted part and the trailer. .notdef is the last glyph."""
    programs = {g: plain_glyph(*GLYPHS[g]) for g in ["space", "A", "V", ".notdef"]} | (glyphs or {})
    head = f"""%!FontType1-1.1: {name}
14 dict begin
/FontInfo 9 dict dup begin
{info}
/ItalicAngle 0 def /UnderlinePosition -100 def /UnderlineThickness 50 def
end readonly def
/FontName /{name} def
/Encoding {encoding} def
/PaintType 0 def /FontType 1 def
/FontMatrix [0.001 0 0 0.001 0 0] readonly def
/FontBBox {{0 0 600 700}} readonly def
{clear}
currentdict end
currentfile eexec
"""
    body = f"""dup /Private 8 dict dup begin
/RD {{string currentfile exch readstring pop}} executeonly def
/ND {{noaccess def}} executeonly def /NP {{noaccess put}} executeonly def
/BlueValues [] def /StdHW [60] def /StdVW [80] def
{private}
/Subrs 2 array
""".encode()
    for number, subr in enumerate([charstring(["return"]), charstring([*contour, "return"])]):
        body += b"dup %d %d RD %s NP\n" % (number, len(subr), subr)
    body += b"ND\n"
    body += b"2 index /CharStrings %d dict dup begin\n" % len(programs)
    for glyph, program in programs.items():
        body += b"/%s %d RD %s ND\n" % (glyph.encode(), len(program), program)
    body += b"end end readonly put noaccess put\ndup /FontName get exch definefont pop\n"
    body += b"mark currentfile closefile\n"
    trailer = (b"0" * 64 + b"\n") * 8 + b"cleartomark\n"
    return head.encode(), eexec.encrypt(b"\xd9\xd6\x6f\x63" + body, 55665)[0], trailer


def pfb(parts):
    segments = (b"\x80%c%s%s" % (t, struct.pack("<I", len(p)), p) for t, p in zip((1, 2, 1), parts))
    return b"".join(segments) + b"\x80\x03"


def pfa(parts):
    return parts[0] + parts[1].hex("\n", -32).encode() + b"\n" + parts[2]


def multiple_master(name="TestMM"):
    """A's box is 400 to 700 wide by weight and width; it advances 600 to 1000 by width alone."""
    box = blend(400, 500, 600, 700)
    back = blend(-400, -500, -600, -700)
    program = [0, *blend(600, 600, 1000, 1000), "hsbw", 100, "hmoveto", *box, "hlineto"]
    program += [700, "vlineto", *back, "hlineto", "closepath", "endchar"]
    return type1(
        name,
        """/FullName (Test MM) def /FamilyName (Test MM) def
/BlendDesignPositions [[0 0][1 0][0 1][1 1]] def
/BlendDesignMap [[[200 0][800 1]][[300 0][700 1]]] def
/BlendAxisTypes [/Weight /Width] def""",
        "/DesignVector [200 300] def /WeightVector [1 0 0 0] def",
        "3 index /Blend get /Private get begin /StdVW [[80 160 90 170]] def end",
        {"A": charstring(program)},
    )


def cid_keyed_type1():
    count = max(CIDS.values()) + 1
    programs = {CIDS[g]: plain_glyph(*shape) for g, shape in GLYPHS.items()}
    subr = charstring(["return"])
    subr_map = 3 * (count + 1)
    data = struct.pack(">HH", subr_map + 4, subr_map + 4 + len(subr)) + subr
    cid_map = b""
    for cid in range(count + 1):
        cid_map += struct.pack(">BH", 0, subr_map + len(data))
        data += programs.get(cid, b"")
    # FreeType knows the format by its published first line.
    text = f"""%!PS-Adobe-3.0 Resource-CIDFont
/CIDInit /ProcSet findresource begin
20 dict begin
/CIDFontName /TestCIDType1 def /CIDFontVersion 1 def /CIDFontType 0 def
/CIDSystemInfo 3 dict dup begin
/Registry (Test) def /Ordering (Japan1) def /Supplement 2 def
end def
/FontBBox [0 0 600 700] def
/FontInfo 2 dict dup begin /FullName (Test CID Type1) def /FamilyName (Test CID) def end def
/CIDMapOffset 0 def /FDBytes 1 def /GDBytes 2 def /CIDCount {count} def
/FDArray 1 array
dup 0
%ADOBeginFontDict
5 dict begin
/FontName /TestCIDType1-Roman def /FontType 1 def /PaintType 0 def
/FontMatrix [0.001 0 0 0.001 0 0] def
/Private 6 dict dup begin
/BlueValues [] def /StdVW [80] def /SubrMapOffset {subr_map} def /SDBytes 2 def /SubrCount 1 def
end def
currentdict end
%ADOEndFontDict
put
def
(Binary) {len(cid_map + data)} StartData """
    return text.encode() + cid_map + data + b"\n%%EndData\n"


def pfm(name, face):
    header = bytearray(147)
    face, name = face.encode() + b"\0", name.encode() + b"\0"
    kerning = struct.pack("<HBBh", 1, ord("A"), ord("V"), -80)
    struct.pack_into("<HI", header, 0, 0x100, len(header + face + name + kerning))
    struct.pack_into("<I", header, 105, len(header))
    struct.pack_into("<H", header, 117, 30)
    struct.pack_into("<I", header, 131, len(header + face + name))
    struct.pack_into("<I", header, 139, len(header + face))
    return header + face + name + kerning


def main(folder):
    folder.mkdir(parents=True, exist_ok=True)
    sfnt("TestTrueType", "Test TrueType", "Regular", truetype=True).save(folder / "truetype.ttf")
    sfnt("TestOpenType", "Test OpenType", "Bold").save(folder / "opentype.otf")
    sfnt("TestCID", "Test CID", "Regular", cid=True).save(folder / "cid.otf")
    arabic = "".join(map(chr, range(0x621, 0x6D6)))
    sfnt(
        "TestTypewriter", "Test Typewriter", "Regular", truetype=True, others="iM" + arabic,
        ending="private",
    ).save(folder / "typewriter.ttf")
    collection = TTCollection()
    collection.fonts = [
        sfnt("TestMember-One", "Test Member", "One", truetype=True),
        sfnt("TestMember-Two", "Test Member", "Two"),
    ]
    collection.save(folder / "collection.ttc")

    # A second box, 100 high, begins where the last line of A ends.
    box = [0, 600, "hsbw", 100, "hmoveto", 400, "hlineto", 700, "vlineto", "closepath"]
    drawn_on = [-100, "hlineto", 100, "vlineto", 100, "hlineto", "closepath"]
    own_encoding = "256 array 0 1 255 {1 index exch /.notdef put} for dup 8#101 /V put readonly"
    files = {
        "bare.cff": sfnt("TestBare", "Test Bare", "Italic").getTableData("CFF "),
        "bare_cid.cff": sfnt("TestBareCID", "Test Bare CID", "Light", cid=True).getTableData("CFF "),
        "type1.pfb": pfb(type1("TestType1-BoldIt", "")),
        "drawn_on.pfb": pfb(
            type1(
                "TestDrawnOn",
                "/FullName (Test Drawn On) def /FamilyName (TestDrawnOn) def /Weight (Demi) def",
                glyphs={
                    "A": charstring([*box, *drawn_on, "endchar"]),
                    "V": charstring([*box, 1, "callsubr", "endchar"]),
                },
                contour=drawn_on,
            )
        ),
        "type1.pfm": pfm("TestType1-BoldIt", "Test Face"),
        "hex.pfa": pfa(
            type1("TestHex", r"/FamilyName (Test \(Hex\)) def", encoding=own_encoding)
        ),
        "hex.afm": b"StartFontMetrics 2.0\nFontName TestHex\nKPX A V -80\nEndFontMetrics\n",
        "masters.pfb": pfb(multiple_master()),
        "sans_masters.pfb": pfb(multiple_master("QuennelSansMM")),
        "cid_type1.ps": cid_keyed_type1(),
    }
    for name, data in files.items():
        (folder / name).write_bytes(data)


if __name__ == "__main__":
    main(Path(sys.argv[1]))
