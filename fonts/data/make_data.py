#!/usr/bin/python3
"""Generates the font engine's data from Debian's packages.

  make_data.py folder DIR    the data folder that the library reads at run time
  make_data.py tables DIR    the tables that are compiled into the library

Sources: unicode-data (character properties), Perl's Encode (code pages), poppler-data (CMaps) and
python3-fonttools (glyph names). The data folder looks like this:

  VeriVar/Unicode/UniData/            UnicodeData.txt, CompositionExclusions.txt, EastAsianWidth.txt
  VeriVar/Unicode/Mappings/Mac/       Macintosh encodings, CORPCHAR.TXT
  VeriVar/Unicode/Mappings/Win/       Windows code pages
  VeriVar/Unicode/Mappings/Quennel/   the two symbol layouts, the "83pv" variant of Japanese
  Fonts/Reqrd/CMaps/                  CMap files, and the characters of each collection's CIDs
  Fonts/QuennelPanose.db              the PANOSE numbers of well-known fonts
"""

import pathlib
import re
import shutil
import struct
import subprocess
import sys
import unicodedata

UNICODE_DATA = pathlib.Path("/usr/share/unicode")
CMAPS = pathlib.Path("/usr/share/poppler/cMap")

# File name and Encode's name. Encode's Ukrainian is empty; Cyrillic has absorbed it.
MAC_FILES = {
    "ARABIC": "MacArabic", "CENTEURO": "MacCentralEurRoman", "CHINSIMP": "MacChineseSimp",
    "CHINTRAD": "MacChineseTrad", "CROATIAN": "MacCroatian", "CYRILLIC": "MacCyrillic",
    "DINGBATS": "MacDingbats", "FARSI": "MacFarsi", "GREEK": "MacGreek", "HEBREW": "MacHebrew",
    "ICELAND": "MacIcelandic", "JAPANESE": "MacJapanese", "KOREAN": "MacKorean",
    "ROMAN": "MacRoman", "ROMANIAN": "MacRomanian", "SYMBOL": "MacSymbol", "THAI": "MacThai",
    "TURKISH": "MacTurkish", "UKRAINE": "MacCyrillic",
}
WINDOWS_PAGES = [*range(1250, 1259), 874, 932, 936, 949, 950]
RIGHT_TO_LEFT = ("MacArabic", "MacFarsi", "MacHebrew")

SINGLE_BYTE_TABLES = {
    **{page: f"cp{page}" for page in range(1250, 1259)},
    -10000: "MacRoman", -9995: "MacIcelandic", -9994: "MacCentralEurRoman", -9993: "MacCroatian",
    -9992: "MacRomanian", -9991: "MacCyrillic", -9990: "MacCyrillic", -9989: "MacGreek",
    -9988: "MacTurkish", -9987: "MacHebrew", -9986: "MacArabic", -9983: "MacFarsi",
    -5: "symbol",
}
MAC_LOGO = 0xF8FF
MICRO_SIGN = "\u00B5"

# The private-use characters that tie the characters of one Macintosh code together.
CORPORATE_CHARACTERS = "".join(
    [f"0x{0xF860 + i:04X}\t# transcoding hint: group next {2 + i} characters\n" for i in range(3)]
    + [f"0x{code:04X}\t# transcoding hint: variant tag\n" for code in range(0xF870, 0xF880)])

# Glyph names that stand for two characters: the usual one, then the other.
DOUBLE_NAMES = {
    "Delta": (0x2206, 0x0394), "Omega": (0x2126, 0x03A9), "angleleft": (0x2329, 0x3008),
    "angleright": (0x232A, 0x3009), "fraction": (0x2044, 0x2215), "hyphen": (0x002D, 0x00AD),
    "macron": (0x00AF, 0x02C9), "mu": (0x00B5, 0x03BC), "periodcentered": (0x00B7, 0x2219),
    "space": (0x0020, 0x00A0), "suchthat": (0x220B, 0x220D), "Tcommaaccent": (0x0162, 0x021A),
    "tcommaaccent": (0x0163, 0x021B),
}

# PANOSE numbers of the regular, bold, italic and bold italic face of families that documents ask
# for, as Debian's metric-compatible fonts carry them (fonts-liberation, fonts-liberation2,
# fonts-arkpandora, fonts-crosextra-carlito, fonts-crosextra-caladea, fonts-texgyre). Digits that a
# font leaves open are those of the nearest family that tells them.
SANS = ("2 11 6 4 2 2 2 2 2 4", "2 11 7 4 2 2 2 2 2 4",
        "2 11 6 4 2 2 2 9 2 4", "2 11 7 4 2 2 2 9 2 4")
# Of about that design, but not metric-compatible.
OTHER_SANS = tuple(face[:-1] + "3" for face in SANS)
NARROW_SANS = ("2 11 6 6 2 2 2 3 2 4", "2 11 7 6 2 2 2 3 2 4",
               "2 11 6 6 2 2 2 10 2 4", "2 11 7 6 2 2 2 10 2 4")
HEAVY_SANS = (*2 * (NARROW_SANS[1],), *2 * (NARROW_SANS[3],))
GEOMETRIC_SANS = ("2 11 5 3 2 2 2 6 2 4", "2 11 7 3 2 2 2 6 2 4",
                  "2 11 5 3 2 2 2 13 2 4", "2 11 7 3 2 2 2 13 2 4")
SCREEN_SANS = ("2 11 6 3 3 8 4 2 2 4", "2 11 8 3 3 6 4 2 2 4",
               "2 11 6 3 3 3 4 11 2 4", "2 11 8 3 3 3 4 11 2 4")
ROUNDED_SANS = ("2 15 5 2 2 2 4 3 2 4", "2 15 7 2 2 2 4 3 2 4",
                "2 15 5 2 2 2 4 9 2 4", "2 15 7 2 2 2 4 9 2 4")
SERIF = ("2 2 6 3 5 4 5 2 3 4", "2 2 8 3 7 5 5 2 3 4",
         "2 2 5 3 5 4 5 9 3 4", "2 2 7 3 6 5 5 9 3 4")
BOOK_SERIF = ("2 2 6 3 2 2 5 2 3 4", "2 2 7 3 2 2 5 2 3 4",
              "2 2 6 3 2 2 5 9 3 4", "2 2 7 3 2 2 5 9 3 4")
SCREEN_SERIF = ("2 4 5 3 5 4 6 3 2 4", "2 4 8 3 5 4 6 3 2 4",
                "2 4 5 3 5 4 6 9 2 4", "2 4 8 3 5 4 6 9 2 4")
LIGHT_SERIF = ("2 4 4 3 5 4 6 3 2 4", "2 4 7 3 5 4 6 3 2 4",
               "2 4 4 3 5 4 6 9 2 4", "2 4 7 3 5 4 6 9 2 4")
MONOSPACED = ("2 7 4 9 2 2 5 2 4 4", "2 7 7 9 2 2 5 2 4 4",
              "2 7 4 9 2 2 5 9 4 4", "2 7 7 9 2 2 5 9 4 4")
SCREEN_MONOSPACED = ("2 11 6 9 3 8 4 2 2 4", "2 11 7 9 3 6 4 2 2 4",
                     "2 11 6 9 3 3 4 11 2 4", "2 11 7 9 3 3 4 11 2 4")
HANDWRITTEN = "3 2 6 2 4 3 4 2 2 2"
DINGBATS = "5 2 1 2 1 8 4 8 7 8"

# The PostScript names of the four faces. The other lists of a row are of Debian's fonts-urw-base35
# and fonts-texgyre, whose own numbers tell nothing; the last fonts, which are like no other, got
# theirs here.
STANDARD_FONTS = [
    (SANS, "Helvetica Helvetica-Bold Helvetica-Oblique Helvetica-BoldOblique",
     "NimbusSans-Regular NimbusSans-Bold NimbusSans-Italic NimbusSans-BoldItalic",
     "TeXGyreHeros-Regular TeXGyreHeros-Bold TeXGyreHeros-Italic TeXGyreHeros-BoldItalic"),
    (NARROW_SANS, "Helvetica-Narrow Helvetica-Narrow-Bold Helvetica-Narrow-Oblique "
     "Helvetica-Narrow-BoldOblique", "NimbusSansNarrow-Regular NimbusSansNarrow-Bold "
     "NimbusSansNarrow-Oblique NimbusSansNarrow-BoldOblique",
     "TeXGyreHerosCondensed-Regular TeXGyreHerosCondensed-Bold TeXGyreHerosCondensed-Italic "
     "TeXGyreHerosCondensed-BoldItalic"),
    (GEOMETRIC_SANS, "AvantGarde-Book AvantGarde-Demi AvantGarde-BookOblique "
     "AvantGarde-DemiOblique",
     "URWGothic-Book URWGothic-Demi URWGothic-BookOblique URWGothic-DemiOblique",
     "TeXGyreAdventor-Regular TeXGyreAdventor-Bold TeXGyreAdventor-Italic "
     "TeXGyreAdventor-BoldItalic"),
    (SERIF, "Times-Roman Times-Bold Times-Italic Times-BoldItalic",
     "NimbusRoman-Regular NimbusRoman-Bold NimbusRoman-Italic NimbusRoman-BoldItalic",
     "TeXGyreTermes-Regular TeXGyreTermes-Bold TeXGyreTermes-Italic TeXGyreTermes-BoldItalic"),
    (BOOK_SERIF, "Palatino-Roman Palatino-Bold Palatino-Italic Palatino-BoldItalic",
     "P052-Roman P052-Bold P052-Italic P052-BoldItalic",
     "TeXGyrePagella-Regular TeXGyrePagella-Bold TeXGyrePagella-Italic TeXGyrePagella-BoldItalic"),
    (SCREEN_SERIF, "NewCenturySchlbk-Roman NewCenturySchlbk-Bold NewCenturySchlbk-Italic "
     "NewCenturySchlbk-BoldItalic", "C059-Roman C059-Bold C059-Italic C059-BdIta",
     "TeXGyreSchola-Regular TeXGyreSchola-Bold TeXGyreSchola-Italic TeXGyreSchola-BoldItalic"),
    (LIGHT_SERIF, "Bookman-Light Bookman-Demi Bookman-LightItalic Bookman-DemiItalic",
     "URWBookman-Light URWBookman-Demi URWBookman-LightItalic URWBookman-DemiItalic",
     "TeXGyreBonum-Regular TeXGyreBonum-Bold TeXGyreBonum-Italic TeXGyreBonum-BoldItalic"),
    (MONOSPACED, "Courier Courier-Bold Courier-Oblique Courier-BoldOblique",
     "NimbusMonoPS-Regular NimbusMonoPS-Bold NimbusMonoPS-Italic NimbusMonoPS-BoldItalic",
     "TeXGyreCursor-Regular TeXGyreCursor-Bold TeXGyreCursor-Italic TeXGyreCursor-BoldItalic"),
    ([HANDWRITTEN], "ZapfChancery-MediumItalic", "Z003-MediumItalic",
     "TeXGyreChorus-MediumItalic"),
    (["5 5 1 2 1 7 6 2 5 7"], "Symbol", "StandardSymbolsPS"),
    ([DINGBATS], "ZapfDingbats", "D050000L"),
]
# Documents name the faces of these "Family", "Family-Bold" or "Family,Bold" and so on; some end in
# "MT".
FAMILIES = [
    (SANS, "Arial MicrosoftSansSerif Myriad MyriadPro Frutiger Univers Optima GillSans"),
    (OTHER_SANS, "Avenir Aptos Roboto Lato Montserrat ProximaNova DIN DINPro DINNext Interstate "
     "Swiss721BT Humanist521BT Humanist777BT SFUIText SFUIDisplay SFPro .SFNSText .SFNSDisplay "
     "Inter Poppins Raleway Ubuntu Eurostile Geneva Akkurat"),
    (NARROW_SANS, "ArialNarrow"), (HEAVY_SANS, "Impact Haettenschweiler"),
    (GEOMETRIC_SANS, "CenturyGothic Futura Gotham"),
    (SCREEN_SANS, "Verdana Tahoma TrebuchetMS Trebuchet Segoe SegoeUI LucidaSansUnicode "
     "LucidaGrande"),
    (ROUNDED_SANS, "Calibri Candara Corbel ComicSansMS"),
    (SERIF, "TimesNewRoman TimesNewRomanPS"),
    (BOOK_SERIF, "PalatinoLinotype BookAntiqua Garamond AGaramond EBGaramond"),
    (SCREEN_SERIF, "Georgia Cambria Constantia CenturySchoolbook"),
    (LIGHT_SERIF, "BookmanOldStyle"), (MONOSPACED, "CourierNew CourierNewPS"),
    (SCREEN_MONOSPACED, "Consolas LucidaConsole LetterGothic Menlo Monaco AndaleMono "
     "LucidaSansTypewriter LucidaSans-Typewriter OCRA OCRB OCRAStd OCRBStd OCRAExtended"),
    (4 * (HANDWRITTEN,), "BrushScript MonotypeCorsiva Zapfino LucidaHandwriting LucidaCalligraphy "
     "Mistral Vivaldi SnellRoundhand"),
    (4 * (DINGBATS,), "Wingdings Wingdings2 Wingdings3 Webdings MonotypeSorts"),
]

# Prints "code round-trips unit..." for each one-byte code, and each two-byte code whose first byte
# is no code itself.
DUMP_ENCODING = r"""
use Encode;
my $encoding = find_encoding($ARGV[0]) or die "no encoding $ARGV[0]";
sub dump_code {
  my ($code) = @_;
  my $rest = $code;
  my $text = $encoding->decode($rest, Encode::FB_QUIET);
  return 0 if length $rest or !length $text or $text =~ /\x{FFFD}/;
  my $back = $encoding->encode(my $copy = $text);
  printf "%s %d %*vX\n", unpack("H*", $code), $back eq $code, " ", $text;
  return 1;
}
for my $lead (0 .. 255) {
  next if dump_code(chr $lead) or $lead < 0x81 or !$ARGV[1];
  dump_code(chr($lead) . chr) for 0x40 .. 0xFE;
}
"""


def mappings(encoding):
    """(code bytes, Unicode values) of an encoding. Where codes share a value, the code that the
    value converts back to comes first: the engine keeps the first."""
    double_byte = encoding.startswith(("cp9", "MacChinese", "MacJapanese", "MacKorean"))
    dump = subprocess.run(["perl", "-e", DUMP_ENCODING, encoding, str(int(double_byte))],
                          check=True, capture_output=True, text=True).stdout
    rows = []
    for line in dump.splitlines():
        code, round_trips, *units = line.split()
        rows.append((round_trips == "0", bytes.fromhex(code), [int(unit, 16) for unit in units]))
    if encoding in RIGHT_TO_LEFT:
        # Encode omits the ASCII punctuation that has a right-to-left twin in the upper half.
        known = {code for _, code, _ in rows}
        rows += [(False, bytes([c]), [c]) for c in range(0x80) if bytes([c]) not in known]
    return [(code, units) for _, code, units in sorted(rows)]


def write(path, text):
    path.parent.mkdir(parents=True, exist_ok=True)
    path.write_text(text)


def mapping_file(rows):
    return "".join(f"0x{code.hex().upper()}\t" + "+".join(f"0x{unit:04X}" for unit in units) + "\n"
                   for code, units in rows)


def japanese_83pv():
    """Macintosh Japanese with the symbols of Windows' row 13 in place of its own rows 9 to 15."""
    rows = [row for row in mappings("MacJapanese") if not b"\x85\x40" <= row[0] < b"\x88\x9f"
            or len(row[0]) == 1]
    return rows + [row for row in mappings("cp932") if len(row[0]) == 2 and row[0][0] == 0x87]


def make_folder(root):
    unicode = root / "VeriVar/Unicode"
    for name in ("UnicodeData.txt", "CompositionExclusions.txt", "EastAsianWidth.txt"):
        write(unicode / "UniData" / name, (UNICODE_DATA / name).read_text())
    for name, encoding in MAC_FILES.items():
        write(unicode / f"Mappings/Mac/{name}.TXT", mapping_file(mappings(encoding)))
    write(unicode / "Mappings/Mac/CORPCHAR.TXT", CORPORATE_CHARACTERS)
    for page in WINDOWS_PAGES:
        write(unicode / f"Mappings/Win/CP{page}.TXT", mapping_file(mappings(f"cp{page}")))
    write(unicode / "Mappings/Quennel/Japanese83pv.txt", mapping_file(japanese_83pv()))
    # Encode's table leaves out the ornamental brackets.
    brackets = "".join(f"{0x2768 + i:04X}\t{0x80 + i:X}\n" for i in range(14))
    for name, encoding, extra in (("symbol.txt", "symbol", ""), ("zdingbat.txt", "dingbats", brackets)):
        write(unicode / "Mappings/Quennel" / name, "".join(
            f"{units[0]:04X}\t{code.hex().upper()}\n" for code, units in mappings(encoding)
            if unicodedata.category(chr(units[0])) != "Cc") + extra)

    # The engine reads codes of one and two bytes that map to CIDs.
    cmaps = root / "Fonts/Reqrd/CMaps"
    cmaps.mkdir(parents=True, exist_ok=True)
    for path in CMAPS.rglob("*"):
        if path.is_file() and "-UTF8-" not in path.name and "-UTF32-" not in path.name:
            if b"beginbf" not in path.read_bytes():
                shutil.copyfile(path, cmaps / path.name)
    # These have the character of each CID. A variant form is the usual one with a selector behind it.
    selector = rb"(?i)(?<=[0-9a-f]{4})(db40dd[0-9a-f]{2}|fe0[0-9a-f])>"
    for path in CMAPS.rglob("Adobe-*-UCS2"):
        write(cmaps / path.name, re.sub(selector, b">", path.read_bytes()).decode("latin-1"))
    (root / "Fonts/QuennelPanose.db").write_bytes(panose_database())


def panose_numbers():
    """The digits of each PostScript name."""
    numbers = {}
    for faces, *lists in STANDARD_FONTS:
        for names in lists:
            numbers.update(zip(names.split(), faces, strict=True))
            # By its family's name the engine knows a face that isn't listed.
            numbers.setdefault(names.partition("-")[0].partition(" ")[0], faces[0])
    for faces, families in FAMILIES:
        for family in families.split():
            for digits, style in zip(faces, ("", "Bold", "Italic", "BoldItalic")):
                for separator in "-,":
                    name = family + (separator + style if style else "")
                    numbers.update({name: digits, name + "MT": digits})
    return {name.encode(): bytes(map(int, digits.split())) for name, digits in numbers.items()}


def panose_database():
    """A hash table of blocks, whose format fonts/server/matching/panose_database.cpp draws."""
    magic, version, bucket_count, header_size = 0x6512, 4, 64, 20
    buckets = [[] for _ in range(bucket_count)]
    for name, digits in sorted(panose_numbers().items()):
        value = 0
        for byte in name:
            value = (value * 131 + byte) & 0xFFFFFFFF
        buckets[value % bucket_count].append((name, digits))

    def block(entries):
        names = b"".join(name + b"\0" for name, _ in entries)
        at = 2 + 12 * len(entries)
        data = struct.pack("<H", len(entries))
        for name, digits in entries:
            data += struct.pack("<H", at) + digits
            at += len(name) + 1
        return data + names

    blocks = [block(entries) for entries in buckets]
    block_size = (max(map(len, blocks)) + 3) // 4 * 4
    first = header_size + 2 * bucket_count
    assert first % 4 == 0
    header = struct.pack("<HHHHHHIHH", magic, version, 0, 1, block_size, 0, header_size,
                         2 * bucket_count, bucket_count)
    places = [(first + i * block_size) // 4 for i in range(bucket_count)]
    return (header + struct.pack(f"<{bucket_count}H", *places)
            + b"".join(data.ljust(block_size, b"\0") for data in blocks))


def single_byte_tables():
    for page, encoding in sorted(SINGLE_BYTE_TABLES.items()):
        values = [code if code < 0x20 or code == 0x7F else 0xE000 + code for code in range(256)]
        for code, units in mappings(encoding):
            if len(units) == 1 and units[0] != MAC_LOGO and not 0x80 <= units[0] < 0xA0:
                values[code[0]] = units[0]
        yield f"{{{page}, {{" + ", ".join(f"0x{value:04X}" for value in values) + "}},\n"


def letters_of_forms():
    """The presentation forms of Arabic and Hebrew letters, each with the letters that a text has."""
    most_letters = 7
    for form in [*range(0xFB1D, 0xFE00), *range(0xFE70, 0xFEFD)]:
        letters = unicodedata.normalize("NFKD", chr(form)).strip()
        if letters != chr(form) and len(letters) <= most_letters and form != 0xFB29:  # a plus sign
            yield f'{{0x{form:04X}, u"' + "".join(f"\\u{ord(c):04X}" for c in letters) + '"},\n'


def glyph_names():
    """Two tables: each name with its values, and each value with the row of its preferred name."""
    from fontTools import agl

    values = {name: (units[0], 0) for name, units in agl.LEGACY_AGL2UV.items() if len(units) == 1}
    values.update(DOUBLE_NAMES, nobreakspace=(0xA0, 0))
    rows = {name: row for row, name in enumerate(sorted(values))}

    def rank(name):
        return (name != "nobreakspace", name not in DOUBLE_NAMES, name not in agl.AGL2UV,
                not name.startswith("afii"), len(name), name)

    preferred = {}
    for name in sorted(values, key=rank):
        for value in filter(None, values[name]):
            preferred.setdefault(value, rows[name])
    return ("".join(f'{{"{name}", {values[name][0]}, {values[name][1]}}},\n' for name in rows),
            "".join(f"{{{value}, {row}}},\n" for value, row in sorted(preferred.items())))


def small_letters():
    """Each small letter of the BMP with its capital, or with 0."""
    letters = [chr(code) for code in range(0x10000) if unicodedata.category(chr(code)) == "Ll"
               and not code >> 8 == 0x21]  # the letterlike signs
    capitals = {chr(code).lower(): chr(code) for code in range(0x10000)}  # as the capital of \u00DF
    for letter in letters:
        capital = letter.upper() if len(letter.upper()) == 1 else capitals.get(letter, "\0")
        if capital == letter or letter == MICRO_SIGN:
            capital = "\0"
        yield f"{{0x{ord(letter):04X}, 0x{ord(capital):04X}}},\n"


def make_tables(root):
    write(root / "single_byte_tables.inc", "".join(single_byte_tables()))
    write(root / "letters_of_forms.inc", "".join(letters_of_forms()))
    write(root / "small_letters.inc", "".join(small_letters()))
    by_name, by_value = glyph_names()
    write(root / "glyph_names.inc", by_name)
    write(root / "preferred_glyph_names.inc", by_value)


if __name__ == "__main__":
    actions = {"folder": make_folder, "tables": make_tables}
    if len(sys.argv) != 3 or sys.argv[1] not in actions:
        sys.exit(__doc__)
    actions[sys.argv[1]](pathlib.Path(sys.argv[2]))
