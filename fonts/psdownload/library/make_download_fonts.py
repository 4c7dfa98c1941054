#!/usr/bin/python3
"""Writes small fonts that take the converters' rarer paths: make_download_fonts.py FOLDER

  features.pfa      Type 1: flex, hint replacement, stem3, counters, seac, div, sbw
  masters.pfa       the same writer, four masters on two axes; its default instance is 350 500
  lettered_masters.pfa  the same with a lowercase letter and a Euro sign
  own_design.pfa    the same with NDV and CDV programs of its own
  named.pfa         a multiple-master font with the name BrantleMM
  space.pfa         Type 1: only a space, so that the predefined charset fits
  oblique.pfa       a synthetic font over features.pfa
  cid.ps            CID-keyed Type 1: three font dictionaries, of which the second is unused
  operators.cff     every Type 2 path and hint operator, local and global subroutines
  type1_glyphs.cff  the glyphs of features.pfa as encrypted Type 1 charstrings in CFF
  cid.cff           the glyphs of operators.cff as CIDs 0, 300, 600 ..., in two font dictionaries
"""

import struct
import sys
from itertools import accumulate
from pathlib import Path

from fontTools.cffLib import FDArrayIndex, FDSelect, FontDict, SubrsIndex, cffStandardStrings
from fontTools.fontBuilder import FontBuilder
from fontTools.misc import eexec
from fontTools.misc.psCharStrings import T1CharString, T2CharString, encodeIntT1


def words(text):
    def word(w):
        if w.startswith("#"):
            return bytes.fromhex(w[1:])
        return w if w[0].isalpha() else float(w) if "." in w else int(w)

    return [word(w) for w in text.split()]


def type1_code(text, lead=4):
    def assembled(word):
        if isinstance(word, bytes):
            return word
        return bytes(T1CharString.opcodes[word]) if isinstance(word, str) else encodeIntT1(word)

    return eexec.encrypt(bytes(lead) + b"".join(map(assembled, words(text))), 4330)[0]


SUBRS = [
    "3 0 callothersubr pop pop setcurrentpoint return",
    "0 1 callothersubr return",
    "0 2 callothersubr return",
    "return",
    "1 3 callothersubr pop callsubr return",
    "100 40 hstem 0 50 vstem return",
    "200 hlineto 300 vlineto -200 hlineto closepath return",
]


def flex(moves, end):
    return f"1 callsubr {' '.join(m + ' 2 callsubr' for m in moves)} {end} 0 callsubr"


LEVEL = ["150 hmoveto", "-100 hmoveto", "50 -8 rmoveto", "50 hmoveto", "50 hmoveto",
         "50 8 rmoveto", "50 hmoveto"]
UPRIGHT = ["150 vmoveto", "1 -100 rmoveto", "7 50 rmoveto", "50 vmoveto", "50 vmoveto",
           "-7 50 rmoveto", "-1 50 rmoveto"]
GLYPHS = {
    ".notdef": "0 250 hsbw endchar",
    "A": "30 600 hsbw 0 20 hstem 0 80 vstem 10 hmoveto 6 callsubr 5 4 callsubr 400 vmoveto"
    " 6 callsubr endchar",
    "B": f"20 500 hsbw 0 20 hstem 10 vmoveto {flex(LEVEL, '50 320 10')}"
    f" {flex(UPRIGHT, '50 320 310')} -300 hlineto closepath endchar",
    "C": "10 700 hsbw 0 20 100 20 200 20 hstem3 0 30 100 30 200 30 vstem3 5 5 rmoveto"
    " 10 20 30 40 50 60 rrcurveto 10 20 30 40 hvcurveto 10 20 30 40 vhcurveto 7 9 rlineto"
    " 0 10 20 30 0 40 rrcurveto 10 0 20 30 40 0 rrcurveto 0 10 20 30 5 40 rrcurveto"
    " 10 0 20 30 40 5 rrcurveto -3 10 20 30 0 40 rrcurveto -3 10 -20 30 -40 0 rrcurveto"
    " closepath endchar",
    "D": "10 20 640 0 sbw 100000 1000 div 1 2 div rmoveto "
    + "3 4 rlineto 4 -3 rlineto " * 30 + "201 4 div vlineto closepath endchar",
    "E": "0 1000 hsbw 1 0 20 100 -20 1 0 30 100 -30 10 13 callothersubr"
    " 0 20 hstem 100 20 hstem 0 30 vstem 100 30 vstem 0 hmoveto 6 callsubr endchar",
    "acute": "100 300 hsbw 750 vmoveto 60 hlineto 90 90 rlineto closepath endchar",
    "Aacute": "30 600 hsbw 100 120 40 65 194 seac",
}


def type1(name, glyphs, subrs=SUBRS, info="", font="", private=""):
    head = f"""%!FontType1-1.1: {name}
20 dict begin
/FontInfo 9 dict dup begin
/Notice (\\251 nobody \\(at all\\)) readonly def /FullName ({name}) def /ItalicAngle 0 def
{info}
end readonly def
/FontName /{name} def /Encoding StandardEncoding def /PaintType 0 def /FontType 1 def
/FontMatrix [0.001 0 0 0.001 0 0] def /FontBBox {{0 0 1000 1000}} def /UniqueID 4000001 def
{font}
currentdict end
currentfile eexec
"""
    body = f"""dup /Private 16 dict dup begin
/RD {{string currentfile exch readstring pop}} def /ND {{def}} def /NP {{put}} def
/BlueValues [-15 0 700 715] def /StdVW [80] def /StemSnapV [70 80 90] def /password 5839 def
/MinFeature {{16 16}} def {private}
/Subrs {len(subrs)} array
""".encode()
    for number, subr in enumerate(map(type1_code, subrs)):
        body += b"dup %d %d RD %s NP\n" % (number, len(subr), subr)
    body += b"ND 2 index /CharStrings %d dict dup begin\n" % len(glyphs)
    for glyph, text in glyphs.items():
        body += b"/%s %d RD %s ND\n" % (glyph.encode(), len(type1_code(text)), type1_code(text))
    body += b"end end put put dup /FontName get exch definefont pop mark currentfile closefile\n"
    return head.encode() + hidden(body)


def hidden(text):
    digits = eexec.encrypt(b"lead" + text, 55665)[0].hex("\n", -32).encode()
    return digits + b"\n" + (b"0" * 64 + b"\n") * 8 + b"cleartomark\n"


def masters(name, glyphs=None, subrs=SUBRS, private=""):
    wide = "400 100 200 300 4 14 callothersubr pop"
    return type1(
        name,
        {
            ".notdef": GLYPHS[".notdef"],
            "A": "40 600 10 20 30 0 400 400 8 15 callothersubr pop pop hsbw"
            " 0 60 0 0 0 20 0 20 8 15 callothersubr pop pop hstem"
            f" 100 hmoveto {wide} hlineto 700 vlineto -300 hlineto closepath endchar",
            "B": GLYPHS["B"],
            **(glyphs or {}),
        },
        subrs,
        """/BlendDesignPositions [[0 0][1 0][0 1][1 1]] def /BlendAxisTypes [/Weight /Width] def
/BlendDesignMap [[[200 0][500 0.5][600 1]][[300 0][700 1]]] def""",
        """/WeightVector [0.375 0.125 0.375 0.125] def
/$Blend {0.125 mul exch 0.375 mul add exch 0.125 mul add add} def
/Blend 3 dict dup begin /FontBBox {{0 0 0 0}{0 0 0 0}{900 950 1000 1100}{800 800 800 800}} def
/Private 14 dict def end def""",
        """3 index /Blend get /Private get begin /StdVW [[60 140 60 140]] def
/ForceBold [false true false true] def /BlueValues [[-15 -15 -15 -15][0 0 0 0]] def end """
        + private,
    )


def own_design():
    """The normalized coordinates are thousandths, and only the first moves the weights."""
    # fontTools' Type 1 assembler lacks these operators.
    escaped = {"store": 8, "sub": 11, "load": 13, "put": 20, "get": 21}
    programs = [
        "2 0 2 load 0 get 1000 div 0 put 1 get 1000 div 1 put 1 0 0 2 store return",
        "1 1 1 load 1 1 get sub 0 put 0 2 put 0 3 put 0 0 0 4 store endchar",
    ]
    programs = [
        " ".join(f"#0c{escaped[w]:02x}" if w in escaped else w for w in program.split())
        for program in programs
    ]
    keys = f"/NDV {len(SUBRS)} def /CDV {len(SUBRS) + 1} def /lenBuildCharArray 4 def"
    return masters("OwnDesign", subrs=SUBRS + programs, private=keys)


def synthetic(base):
    head = b"""%!FontType1-1.1: Oblique
/FontInfo 2 dict dup begin /FullName (Oblique) def /ItalicAngle -12 def end def
/FontName /Features-Oblique def /FontMatrix [0.001 0 0.0002 0.001 0 0] def
/Encoding 256 array dup 1 /B put dup 2 /A put def currentfile eexec
"""
    return head + hidden(b"/Private 2 dict def FontDirectory /Features known\n" + base)


def cid_type1():
    glyphs = {0: (0, ".notdef"), 1: (0, "A"), 2: (2, "B"), 300: (2, "C"), 301: (0, "E")}
    leads, count = [4, 4, 1], 302
    at = 3 * (count + 1) + 2 * 2 * (len(SUBRS) + 1)
    maps, data, cid_map, dicts = b"", b"", b"", ""
    for number, lead in enumerate(leads):
        entry = ""
        if number != 1:
            entry = f"/SubrMapOffset {3 * (count + 1) + len(maps)} def"
            entry += f" /SDBytes 2 def /SubrCount {len(SUBRS)} def"
            for subr in SUBRS:
                maps += struct.pack(">H", at + len(data))
                data += type1_code(subr, lead)
            maps += struct.pack(">H", at + len(data))
        scale = 0.001 if number < 2 else 0.0005
        dicts += f"""dup {number} 6 dict begin /FontName /Keyed-{number} def /FontType 1 def
/PaintType 0 def /FontMatrix [{scale} 0 0 {scale} 0 0] def /Private 9 dict dup begin
/BlueValues [] def /StdVW [80] def /LanguageGroup 1 def /lenIV {lead} def {entry}
end def currentdict end put
"""
    for cid in range(count + 1):
        number, name = glyphs.get(cid, (0, None))
        cid_map += struct.pack(">BH", number, at + len(data))
        data += type1_code(GLYPHS[name], leads[number]) if name else b""
    data = cid_map + maps + data
    return f"""%!PS Resource-CIDFont
/CIDInit /ProcSet findresource begin 20 dict begin
/CIDFontName /Keyed def /CIDFontVersion 1.5 def /CIDFontType 0 def
/CIDSystemInfo 3 dict dup begin /Registry (Test) def /Ordering (Few) def /Supplement 0 def end def
/FontBBox [0 0 1000 1000] def /CIDMapOffset 0 def /FDBytes 1 def /GDBytes 2 def
/CIDCount {count} def /FDArray 3 array
{dicts}def
(Binary) {len(data)} StartData """.encode() + data + b"\n"


TYPE2_GLYPHS = {
    ".notdef": "endchar",
    "A": "100 0 20 100 20 hstemhm 10 30 hintmask #a0 10 20 rmoveto 50 60 70 hlineto"
    " hintmask #60 10 20 30 vlineto 1 2 3 4 rlineto -107 callsubr endchar",
    "B": "-50 30 hmoveto 1 2 3 4 5 6 7 8 rcurveline 1 2 3 4 5 6 7 8 rlinecurve"
    " 9 10 20 30 40 10 20 30 40 vvcurveto 9 10 20 30 40 10 20 30 40 hhcurveto"
    " 10 20 30 40 10 20 30 40 5 hvcurveto 10 20 30 40 5 vhcurveto -107 callgsubr",
    "C": "10 vmoveto 50 50 -8 50 50 50 50 hflex 50 1 50 7 50 50 50 -6 50 hflex1"
    " 1 50 7 50 0 50 0 50 -7 50 50 flex1 -50 2 -50 3 -50 4 -50 5 -50 6 -50 7 40 flex endchar",
    "D": "0.5 10.25 0.125 rmoveto 100.5 hlineto 33.75 vlineto endchar",
    "E": "0 20 80 20 80 20 hstem " + "10 20 " * 12 + "cntrmask #fffe cntrmask #e000"
    " 0 hmoveto 300 300 -300 hlineto endchar",
    "acute": "-200 100 750 rmoveto 60 hlineto 90 90 rlineto endchar",
    "Aacute": "100 120 40 65 194 endchar",
}


def cff(cid):
    shapes = {g: text for g, text in TYPE2_GLYPHS.items() if not cid or g != "Aacute"}
    if cid:
        shapes = {f"cid{300 * i:05}" if i else g: shapes[g] for i, g in enumerate(shapes)}
    builder = FontBuilder(1000, isTTF=False)
    builder.font.recalcBBoxes = False
    builder.setupGlyphOrder(list(shapes))
    builder.setupCFF(
        "Keyed" if cid else "Operators",
        {"FullName": "Odd ) name (", "PostScript": "/FSType 8 def (lost) print /def 1 def"},
        {g: T2CharString(program=words(text)) for g, text in shapes.items()},
        {"defaultWidthX": 400, "nominalWidthX": 500, "BlueValues": [], "LanguageGroup": int(cid)}
        # More values than Type 1 allows, and half a zone.
        | {"OtherBlues": list(range(-900, -300, 50)), "FamilyBlues": [-10, 0, 500]}
        | {"StemSnapV": list(range(20, 150, 10))},
    )
    fonts = builder.font["CFF "].cff
    top = fonts.topDictIndex[0]
    top.Private.Subrs = SubrsIndex()
    top.Private.Subrs.append(T2CharString(program=words("-50 10 rlineto return")))
    fonts.GlobalSubrs.append(T2CharString(program=words("-107 callsubr endchar")))
    if cid:
        top.ROS, top.CIDCount, top.FDArray = ("Test", "Few", 0), 2000, FDArrayIndex()
        for scale in (0.001, 0.0005):
            top.FDArray.append(FontDict())
            top.FDArray[-1].setCFF2(False)
            top.FDArray[-1].Private = top.Private
            top.FDArray[-1].FontMatrix = [scale, 0, 0, scale, 0, 0]
        del top.Private
        top.FDSelect = FDSelect(format=3)
        top.FDSelect.gidArray = [i % 2 for i in range(len(shapes))]
    return builder.font.getTableData("CFF ")


def cff_with_type1_glyphs():
    def index(items):
        ends = accumulate(map(len, items), initial=1)
        return struct.pack(f">HB{len(items) + 1}H", len(items), 2, *ends) + b"".join(items)

    def entry(operator, *operands):
        return b"".join(struct.pack(">Bh", 28, n) for n in operands) + bytes(operator)

    charset = b"\0" + b"".join(struct.pack(">H", cffStandardStrings.index(g)) for g in GLYPHS)[2:]
    glyphs = index([type1_code(text, 2) for text in GLYPHS.values()])
    private = entry([12, 16], 2) + entry([19], 9)  # lenIV, Subrs
    at = 64
    top = entry([12, 6], 1) + entry([15], at) + entry([17], at + len(charset))
    top += entry([18], len(private), at + len(charset + glyphs))
    head = b"\1\0\4\2" + index([b"Features"]) + index([top])
    subrs = index([type1_code(text, 2) for text in SUBRS])
    return head.ljust(at, b"\0") + charset + glyphs + private + subrs


def main(folder):
    folder.mkdir(parents=True, exist_ok=True)
    features = type1("Features", GLYPHS)
    kept = [f"{n - 500} hmoveto 6 callsubr endchar" for n in range(537, 543)]
    files = {
        "features.pfa": features,
        "masters.pfa": masters("Masters"),
        "lettered_masters.pfa": masters("Lettered", {"a": GLYPHS["B"], "Euro": GLYPHS["A"]}),
        "own_design.pfa": own_design(),
        "named.pfa": masters(
            "BrantleMM", {"Q": "callsubr"}, SUBRS + ["return"] * (537 - len(SUBRS)) + kept
        ),
        "space.pfa": type1("Space", {".notdef": GLYPHS[".notdef"], "space": "0 300 hsbw endchar"}),
        "oblique.pfa": synthetic(features),
        "cid.ps": cid_type1(),
        "operators.cff": cff(False),
        "type1_glyphs.cff": cff_with_type1_glyphs(),
        "cid.cff": cff(True),
    }
    for name, data in files.items():
        (folder / name).write_bytes(data)


if __name__ == "__main__":
    main(Path(sys.argv[1]))
