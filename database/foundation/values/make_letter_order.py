#!/usr/bin/env python3
"""Writes letter_order.inc, the order of wide text, from Unicode's default order.

    make_letter_order.py [/usr/share/unicode/allkeys.txt] > letter_order.inc

The order is part of every database file with an index on such text: a new version of Unicode is no
reason to run this again. letter_order.cpp tells what the table says, and what is done about older files.
"""
import re
import sys
import unicodedata

LATIN_END = 0x180  # up to here, and for code page 1252, collation.cpp has the order
PLAIN_LATIN1 = "saaaaaaaceeeeiiiidnooooo.ouuuuyty"  # from U+00DF
PLAIN_EXTENDED = (
    "aaaaaaccccccccddddeeeeeeeeeegggggggghhhhiiiiiiiiiiiijjkkkllllllllll"
    "nnnnnnnnnoooooooorrrrrrssssssssttttttuuuuuuuuuuuuwwyyyzzzzzzs"
)
OWN_LETTERS = "ßæðþœ"
# The first halves of the pictures beyond U+FFFF, which are symbols; other halves follow all letters.
PICTURES = range(0xD83C, 0xD83F)


def lower_of(c):
    """As LowerOf of characters.h."""
    if 0x41 <= c <= 0x5A or 0xC0 <= c <= 0xDE and c != 0xD7:
        return c + 0x20
    if 0x100 <= c <= 0x12F or 0x132 <= c <= 0x137 or 0x14A <= c <= 0x177:
        return c | 1
    if 0x139 <= c <= 0x148 or 0x179 <= c <= 0x17E:
        return c + c % 2
    if c == 0x178:
        return 0xFF
    if 0x391 <= c <= 0x3A9 and c != 0x3A2 or 0x410 <= c <= 0x42F:
        return c + 0x20
    return c + 0x50 if 0x400 <= c <= 0x40F else c


def read_elements(path):
    """The collation elements of single characters, as (primary, secondary, tertiary)."""
    elements = {}
    for line in open(path, encoding="utf-8"):
        match = re.match(r"([0-9A-F]{4}) +; (\S+)", line)
        if match:
            elements[int(match[1], 16)] = [
                tuple(int(weight, 16) for weight in element.split("."))
                for element in re.findall(r"[.*]([0-9A-F.]+)\]", match[2])
            ]
    return elements


def implicit(c):
    """Ideographs and what has no character yet follow all others."""
    is_core = 0x4E00 <= c < 0xA000 and unicodedata.name(chr(c), "") or 0xFA0E <= c <= 0xFA29
    base = 0xFB40 if is_core else 0xFB80 if 0x3400 <= c < 0x4DC0 else 0xFBC0
    return [(base + (c >> 15), 0x20, 2), (c & 0x7FFF | 0x8000, 0, 0)]


def main():
    path = sys.argv[1] if len(sys.argv) > 1 else "/usr/share/unicode/allkeys.txt"
    elements = read_elements(path)
    zero, latin_a, latin_end = (elements[ord(c)][0][0] for c in "0aα")
    basic = [elements[c][0][0] for c in range(ord("a"), ord("z") + 1)]

    def latin_letter(c):
        """The place of a letter that collation.cpp knows: in the alphabet, and whether it is one of
        its own behind that."""
        if ord("a") <= c <= ord("z"):
            plain = chr(c)
        elif 0xDF <= c <= 0xFF and c != 0xF7:
            plain = PLAIN_LATIN1[c - 0xDF]
        elif 0x100 <= c < LATIN_END:
            plain = PLAIN_EXTENDED[c - 0x100]
        elif c == 0x192:
            plain = "f"
        else:
            return None
        return ord(plain) - ord("a"), chr(c) in OWN_LETTERS

    marks, symbols, letters = [], [], []
    for c in range(1, 0x10000):
        if lower_of(c) != c:
            continue  # lies where its small letter does
        byte = chr(c).encode("cp1252", "ignore") or (bytes([c]) if c < 0x100 else b"")
        latin = latin_letter(c)
        if latin:
            letters.append(((2, latin, ()), (0, c), c))
            continue
        if byte and not 0x30 <= c <= 0x39:
            symbols.append(((0, byte[0]), (), c))
            continue
        if c in PICTURES:
            symbols.append(((2, c), (), c))
            continue
        if 0xAC00 <= c <= 0xD7A3:  # in the order of their parts, which is that of their numbers
            parts = unicodedata.normalize("NFD", chr(c))
            element = [elements[ord(part)][0] for part in parts]
        else:
            element = elements.get(c) or implicit(c)
        primaries = [primary for primary, _, _ in element if primary]
        rest = (1, [e[1] for e in element], primaries[1:], [e[2] for e in element], c)
        if not primaries:
            marks.append((rest, c))
        elif primaries[0] < zero:
            symbols.append(((1, primaries[0]), rest, c))
        elif primaries[0] < latin_a:  # digits of all scripts
            letters.append(((1, primaries[0], ()), (0, c) if c < 0x80 else rest, c))
        elif primaries[0] < latin_end:
            base = ord(unicodedata.normalize("NFD", chr(c))[0])
            place = latin_letter(lower_of(base))
            if place:
                letters.append(((2, place, ()), rest, c))
            elif primaries[0] in basic:
                letters.append(((2, (basic.index(primaries[0]), False), ()), rest, c))
            else:
                after = sum(primary < primaries[0] for primary in basic) - 1
                letters.append(((2, (after, True), (primaries[0],)), rest, c))
        else:
            # Hangul and ideographs take more than one number.
            is_long = 0xAC00 <= c <= 0xD7A3 or primaries[0] >= 0xFB40
            key = tuple(primaries) if is_long else (primaries[0],)
            letters.append(((3, key, ()), rest, c))

    # Characters in their order, and whether each begins a new letter.
    order = [(c, False) for _, c in sorted(marks)]
    last = None
    for key, _, c in sorted(symbols) + sorted(letters):
        order.append((c, key != last))
        last = key

    runs = []
    for c, is_letter in order:
        if runs and runs[-1][1] == c - 1 and runs[-1][2] == is_letter:
            runs[-1][1] = c
        else:
            runs.append([c, c, is_letter])
    text = "".join(
        (" " if is_letter else ",") + (f"{first:X}" if first == last else f"{first:X}-{last:X}")
        for first, last, is_letter in runs
    )
    lines = re.findall(r".{1,98}(?=[ ,]|$)", text)
    print('R"(' + "\n".join(lines) + ')"')


if __name__ == "__main__":
    main()
