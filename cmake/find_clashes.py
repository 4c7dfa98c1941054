#!/usr/bin/env python3
"""Names the files that can't be compiled as one with those before them in their folder.

That is so where both declare something of the same name, as files do for themselves in unnamed
namespaces, and where a file takes in the names of an enumeration.
"""

import collections
import pathlib
import re

# Declarations outside functions and classes begin at the start of a line.
DECLARED = re.compile(
    r"^(?:(?:struct|class|union|enum class|enum|#define) (\w+)(?!;)"
    r"|(?!(?:inline )?namespace|extern|using [^=]*;)[a-zA-Z][^({;=\[\n]*[ *&](\w+) ?[({;=\[])", re.MULTILINE)
CONSTANTS = re.compile(r"^const[^;]*;", re.MULTILINE)
CONSTANT = re.compile(r"\b(k[A-Z]\w*)(?:\[\w*\])? ?[={]")

top = pathlib.Path(__file__).resolve().parent.parent
seen = collections.defaultdict(set)  # by folder; its tests are another program than its code
for path in sorted(top.glob("[!.]*/**/*.cpp")):
    if path.relative_to(top).parts[0].startswith(("build", "out")):
        continue
    text = re.sub("//.*", "", path.read_text())
    names = {one or other for one, other in DECLARED.findall(text)}
    names |= {constant for group in CONSTANTS.findall(text) for constant in CONSTANT.findall(group)}
    before = seen[path.parent, path.stem.endswith("_test")]
    if names & before or re.search("^using enum", text, re.MULTILINE):
        print(path)
    else:
        before |= names
