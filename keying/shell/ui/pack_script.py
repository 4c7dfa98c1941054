"""Joins Tcl files into the compressed stream that ui_script.cpp describes and inflates.

    pack_script.py OUTPUT control_list.def FILE...

The text begins with what the script has to know of the library's controls: for each key K the
elements (K,entries), (K,label) and (K,default) of the array `control`, and (K,green) where the
default before a green backing is another.
"""

import re
import struct
import sys
import zlib
from pathlib import Path

ROW = re.compile(r'^(?:ONE|THREE)\(([\d, ]+), (\w+), "(.*)", ([-\d, ]+), \w+, (\w+)\)', re.M)
GREEN = re.compile(r'^GREEN\((\w+), ([-\d]+)\)', re.M)


def controls_as_tcl(rows):
    lines = []
    for entries, key, label, defaults, kind in ROW.findall(rows):
        sign = -1 if kind == "Negated" else 1  # commands give and take minus the stored value
        defaults = " ".join(str(sign * int(value)) for value in defaults.split(","))
        lines.append(f"{key},entries {{{entries.replace(',', '')}}} {key},label {{{label}}}"
                     f" {key},default {{{defaults}}}")
    lines += [f"{key},green {value}" for key, value in GREEN.findall(rows)]
    return "array set control {\n%s\n}" % "\n".join(lines)


output, control_list, *files = map(Path, sys.argv[1:])
text = b"\n".join([controls_as_tcl(control_list.read_text()).encode(),
                   *(file.read_bytes() for file in files)])
output.write_bytes(struct.pack("<I", len(text)) + zlib.compress(text, 9))
