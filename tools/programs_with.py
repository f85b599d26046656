#!/usr/bin/env python3
"""Prints the programs that have tests of this name, as "ctest -R" understands it: tools/programs_with.py NAME"""
import pathlib
import re
import sys

asked = sys.argv[1]
programs = set()
for path in pathlib.Path("tests").rglob("*_test.cpp"):
    folder = path.parent.relative_to("tests").as_posix()
    for macro, first, second in re.findall(r"^(TEST|INSTANTIATE)\w*\(\s*(\w*),\s*(\w+)", path.read_text(encoding="utf-8"), re.M):
        # A suite with parameters: its tests may stand elsewhere, and are called Prefix/Suite.Test/Parameter.
        name = f"{first}.{second}" if macro == "TEST" else f"{first}/{second}.".lstrip("/")
        if re.search(asked, f"{folder}: {name}") or (macro != "TEST" and name in asked):
            programs.add("test_" + folder.replace("/", "_"))
print(*sorted(programs))
