#!/usr/bin/env python3
"""Says which files of a folder are compiled as one: a line for each file, with its group behind it.

No group has two files that declare something of the same name, as files do for themselves in unnamed
namespaces. Files that take in the names of an enumeration are only with those that do the same.
"""

import collections
import pathlib
import re

LONGEST = 2000  # lines of a group. With longer ones, builds end with few processors at work.

# Declarations outside functions and classes begin at the start of a line.
DECLARED = re.compile(
    r"^(?:(?:struct|class|union|enum class|enum|#define) (\w+)(?!;)"
    r"|(?!(?:inline )?namespace|extern|using [^=]*;)[a-zA-Z][^({;=\[\n]*[ *&](\w+) ?[({;=\[])", re.MULTILINE)
CONSTANTS = re.compile(r"^const[^;]*;", re.MULTILINE)
CONSTANT = re.compile(r"\b(k[A-Z]\w*)(?:\[\w*\])? ?[={]")
TAKEN = re.compile(r"^using enum ([\w:]+);", re.MULTILINE)


class Group:
    def __init__(self):
        self.lines = 0
        self.names = set()


top = pathlib.Path(__file__).resolve().parent.parent
groups = collections.defaultdict(list)  # by folder; its tests are another program than its code
for path in sorted(top.glob("[!.]*/**/*.cpp")):
    if path.relative_to(top).parts[0].startswith(("build", "out")):
        continue
    text = re.sub("//.*", "", path.read_text())
    lines = text.count("\n")
    names = {one or other for one, other in DECLARED.findall(text)}
    names |= {constant for group in CONSTANTS.findall(text) for constant in CONSTANT.findall(group)}
    taken = frozenset(TAKEN.findall(text))
    candidates = groups[path.parent, path.stem.endswith("_test"), taken]
    group = next((group for group in candidates
                  if group.lines + lines <= LONGEST and not names & group.names), None)
    if not group:
        group = Group()
        candidates.append(group)
    group.lines += lines
    group.names |= names
    print(path, "_".join([*sorted(taken), str(candidates.index(group))]).replace("::", "_"))
