#!/usr/bin/python3
"""check_postscript.py KJHOST TEST_FONTS

Prints and downloads fonts of every kind. Ghostscript must draw from each job what it draws from the
glyphs' outlines, without loading a font of its own, and fontTools must read the bare files.
"""
import io
import shutil
import subprocess
import sys
import tempfile
from concurrent.futures import ThreadPoolExecutor
from pathlib import Path

from fontTools.cffLib import CFFFontSet
from fontTools.ttLib import TTFont

KJHOST, TEST_FONTS = sys.argv[1], Path(sys.argv[2])
SYSTEM = Path("/usr/share/fonts")
SIZE = 100
LATIN = ["Qé(x", "x€ł\\Q"]  # the second line needs more glyphs
TINY = ["A", "VA"]

POSTSCRIPT = ["", "--binary", "--level 1", "--ps-download 1", "--ps-download 6 --binary"]
NOT_FOR_PRINT = "--ps-download 5"  # compiles a CID-keyed Type 1 font and writes it back
TRUETYPE = ["", "--binary", "--level 1"] + [f"--tt-download {n}" for n in (2, 6, 8)]
WHOLE_TRUETYPE = [f"--tt-download {n}" for n in (1, 3, 5, 7, 11, 12, 13, 14)]
# A font file, lines of text, and settings.
ROWS = [
    (SYSTEM / "type1/urw-base35/C059-Italic.t1", LATIN, POSTSCRIPT),
    (SYSTEM / "opentype/urw-base35/P052-Roman.otf", LATIN, POSTSCRIPT),
    (TEST_FONTS / "cid.otf", TINY, POSTSCRIPT),
    (TEST_FONTS / "cid_type1.ps", TINY, POSTSCRIPT + [NOT_FOR_PRINT]),
    (SYSTEM / "truetype/dejavu/DejaVuSerif.ttf", LATIN, TRUETYPE),
    (TEST_FONTS / "truetype.ttf", TINY, WHOLE_TRUETYPE),
]


class Font:
    """A copy of a font file, and a folder for what is made of it."""

    def __init__(self, file, work):
        self.folder = Path(tempfile.mkdtemp(dir=work))
        (self.folder / "font").mkdir()
        shutil.copy(file, self.folder / "font")
        self.name = self.run("list").stdout.split("|")[0]

    def run(self, *arguments, status=0):
        command = [KJHOST, "--folder", self.folder / "font", *map(str, arguments)]
        result = subprocess.run(command, capture_output=True, text=True)
        assert result.returncode == status, (command, result.returncode, result.stderr)
        return result

    def make(self, verb, *arguments):
        out = self.folder / "out"
        self.run(verb, self.name, *arguments, "-o", out)
        return out.read_bytes()

    def glyphs(self, line):
        """The id and the x of each."""
        rows = [row.split("|") for row in self.run("glyphs", self.name, line).stdout.split()]
        return [(int(row[0]), float(row[1])) for row in rows]


def baseline(index):
    return 720 - 1.2 * SIZE * index


def page_of_outlines(font, lines):
    operators = {"M": "moveto", "L": "lineto", "C": "curveto", "Z": "closepath"}
    page = ""
    for index, glyphs in enumerate(lines):
        outlines = font.run("outline", font.name, *(glyph for glyph, _ in glyphs)).stdout
        for (_, x), outline in zip(glyphs, outlines.split("glyph ")[1:]):
            path = " ".join(f"{s[1:]} {operators[s[0]]}" for s in outline.splitlines()[1:])
            page += (f"gsave 72 {baseline(index)} translate {SIZE / 1000} dup scale "
                     f"{x} 0 translate {path} fill grestore\n")
    return (page + "showpage\n").encode()


def page_of_download(font, lines, options):
    ids = sorted({glyph for glyphs in lines for glyph, _ in glyphs})
    job = font.make("download", "--glyphs", ",".join(map(str, ids)), *options)
    by_id = b"kj_ComposeFont pop" in job
    page = f"\n/{font.name}{'-Identity-H' if by_id else ''} findfont {SIZE} scalefont setfont\n"
    for index, glyphs in enumerate(lines):
        codes = "".join(f"{g:04x}" if by_id else f"{32 + ids.index(g):02x}" for g, _ in glyphs)
        page += f"72 {baseline(index)} moveto <{codes}> show\n"
    return job + (page + "showpage\n").encode()


def render(folder, jobs):
    """Each job's page as a number with a bit for each pixel."""
    driver = ""
    for index, job in enumerate(jobs):
        (folder / f"{index}.ps").write_bytes(job)
        driver += (f"/saved save def ({index}.ps) run "
                   "count 0 ne countdictstack 3 ne or {unbalanced} if saved restore\n")
    result = subprocess.run(
        ["gs", "-dBATCH", "-dNOPAUSE", "-dNOSAFER", "-sDEVICE=pbmraw", "-r144", "-g1224x1584",
         "-sOutputFile=%d.pbm", "-c", "0 0 .setfilladjust2 " + driver],
        cwd=folder, capture_output=True, text=True, errors="replace")
    said = result.stdout + result.stderr
    assert result.returncode == 0 and "font" not in said.lower(), said
    return [int.from_bytes((folder / f"{n + 1}.pbm").read_bytes()[-1224 // 8 * 1584:], "big")
            for n in range(len(jobs))]


def thickened(page):
    page |= page << 1 | page >> 1
    return page | page << 1224 | page >> 1224


def check_pages(font, text, settings):
    lines = [font.glyphs(line) for line in text]
    jobs = {}
    for setting in settings:
        if setting != NOT_FOR_PRINT:
            jobs["print " + setting] = font.make("print", SIZE, "\n".join(text), *setting.split())
        jobs["download " + setting] = page_of_download(font, lines, setting.split())
    expected, *pages = render(font.folder, [page_of_outlines(font, lines), *jobs.values()])
    assert expected.bit_count() > 1000
    for (label, job), page in zip(jobs.items(), pages):
        astray = page & ~thickened(thickened(expected)) | expected & ~thickened(thickened(page))
        assert astray.bit_count() < expected.bit_count() / 200, (font.name, label)
        assert "--binary" in label or job.isascii(), (font.name, label)


def check_bare_cff(font, text, setting):
    ids = [str(glyph) for glyph, _ in font.glyphs(text)]
    fonts = CFFFontSet()
    data = font.make("download", "--ps-download", setting, "--glyphs", ",".join(ids))
    fonts.decompile(io.BytesIO(data), None)
    assert len(fonts[0].CharStrings) == len(ids) + 1, fonts[0].charset
    whole = CFFFontSet()
    whole.decompile(io.BytesIO(font.make("download", "--ps-download", setting)), None)
    assert set(whole[0].charset) > set(fonts[0].charset), whole[0].charset


def check_bare_truetype(font):
    glyph = font.glyphs("Q")[0][0]
    file = TTFont(io.BytesIO(font.make("download", "--tt-download", 9, "--glyphs", glyph)))
    assert file["glyf"][file.getGlyphName(glyph)].numberOfContours == 2


def check_control_characters(font):
    texts = "A\tB\r\nC", "A B\nC"
    assert font.make("print", 12, texts[0]) == font.make("print", 12, texts[1])


def check_missing_font(font):
    out = font.folder / "replaced"
    said = font.run("print", "NoSuchFont", 12, "A", "-o", out).stderr
    assert said.startswith("kjhost: NoSuchFont not found, using ") and out.exists(), said


def check_failures(font):
    out = font.folder / "refused"
    for status, *arguments in [
        (1, "download", font.name, "--glyphs", "1,70000"),
        (1, "print", font.name, 12, "A", "--ps-download", 3),
        (2, "print", font.name, 12, "A", "--ps-download", 4),
        (2, "print", font.name, 12, "A", "--tt-download", 9),
        (2, "print", font.name, "big", "A"),
        (2, "print", font.name, 12, b"\xff".decode(errors="surrogateescape")),
        (2, "download", font.name, "--glyphs", "1,,2"),
    ]:
        assert font.run(*arguments, "-o", out, status=status).stderr.startswith("kjhost: ")
        assert not out.exists()


with tempfile.TemporaryDirectory() as work:
    fonts = [Font(file, work) for file, _, _ in ROWS]
    with ThreadPoolExecutor() as pool:
        _, texts, settings = zip(*ROWS)
        list(pool.map(check_pages, fonts, texts, settings))  # raises what one of them has raised
    check_bare_cff(fonts[0], "Qx", 4)
    check_bare_cff(fonts[1], "Qx", 5)
    check_bare_cff(fonts[2], "V", 5)
    check_bare_cff(fonts[3], "V", 4)
    check_bare_truetype(fonts[4])
    check_control_characters(fonts[0])
    check_missing_font(fonts[0])
    check_failures(fonts[0])
