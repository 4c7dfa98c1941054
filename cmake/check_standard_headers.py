#!/usr/bin/env python3
"""Finds code that uses the standard library without an #include for it.

The precompiled headers of precompiled.cmake hide that from the compiler. A source passes when it or
one of the tree's headers that it includes names the standard header; GoogleTest brings along all of them.
"""

import collections
import pathlib
import re
import sys

# What the code takes from each header of precompiled.cmake.
NAMES = {
    "algorithm": r"ranges::(?!equal_to|greater|less)\w+|all_of|any_of|clamp|copy|copy_n|equal|fill|fill_n"
                 "|find_if|lower_bound|max|min|minmax|none_of|nth_element|partition_point|reverse|rotate"
                 "|sort|stable_sort|transform|upper_bound",
    "array": "array|to_array",
    "bit": r"bit_\w+|countl_\w+|countr_\w+|endian|has_single_bit|popcount",
    "cmath": "atan2|cbrt|ceil|cos|exp|fabs|floor|fmod|frexp|hypot|isfinite|isnan|ldexp|log|lrint|lround"
             "|nearbyint|pow|round|sin|sqrt|tan|trunc",
    "cstring": r"mem(chr|cmp|cpy|move|set)|str(chr|cmp|cpy|len|ncmp|rchr|str)",
    "filesystem": "filesystem",
    "functional": "(ranges::)?(equal_to|greater|less)|bind_front|c?ref|function|hash|mem_fn|minus|not_fn"
                  "|plus|reference_wrapper",
    "map": "map|multimap",
    "memory": r"(unique|shared|weak)_ptr|make_(unique|shared)|(construct|destroy)_at|uninitialized_\w+",
    "mutex": r"(recursive_)?mutex|(lock|unique|scoped)_(guard|lock)|call_once|once_flag",
    "optional": "make_optional|nullopt|optional",
    "span": r"as_(writable_)?bytes|span",
    "stdexcept": r"(invalid_argument|out_of_range)|(length|logic|overflow|runtime)_error",
    "string": r"(u16|u32|w)?string|stoi|to_string",
    "string_view": r"(u16|u32)?string_view",
    "unordered_map": "unordered_(multi)?map",
    "variant": "get_if|holds_alternative|monostate|variant|visit",
    "vector": "vector",
}
USES = {header: re.compile(rf"\bstd::(?:{names})\b") for header, names in NAMES.items()}
STANDARD = re.compile(r"^#include <([\w./]+)>", re.MULTILINE)
OWN = re.compile(r'^#include "(?:[^"]*/)?([^"/]+)"', re.MULTILINE)


def read_tree(top):
    """The code without its comments, by path."""
    folders = [folder for folder in sorted(top.iterdir())
               if folder.is_dir() and not folder.name.startswith(("build", "out", "."))]
    return {path: re.sub("//.*", "", path.read_text())
            for folder in folders for pattern in ("*.h", "*.cpp") for path in folder.rglob(pattern)}


def main():
    top = pathlib.Path(__file__).resolve().parent.parent
    code = read_tree(top)
    headers = collections.defaultdict(list)
    for path in code:
        headers[path.name].append(path)
    standard = {path: set(STANDARD.findall(text)) for path, text in code.items()}
    own = {path: {header for name in OWN.findall(text) for header in headers[name]}
           for path, text in code.items()}

    failed = False
    for path, text in code.items():
        seen, pending = {path}, [path]
        while pending:
            found = own[pending.pop()] - seen
            seen |= found
            pending += found
        included = set().union(*(standard[file] for file in seen))
        if included & {"gmock/gmock.h", "gtest/gtest.h"}:
            continue
        for header, pattern in USES.items():
            if header not in included and (use := pattern.search(text)):
                print(f"{path.relative_to(top)}: {use[0]} needs #include <{header}>", file=sys.stderr)
                failed = True
    return failed


sys.exit(main())
