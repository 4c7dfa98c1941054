"""Joins Tcl files into the compressed stream that ui_script.cpp describes and inflates.

    pack_script.py OUTPUT FILE...
"""

import struct
import sys
import zlib
from pathlib import Path

output, *files = map(Path, sys.argv[1:])
text = b"\n".join(file.read_bytes() for file in files)
output.write_bytes(struct.pack("<I", len(text)) + zlib.compress(text, 9))
