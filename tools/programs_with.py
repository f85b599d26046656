#!/usr/bin/env python3
"""Prints the programs that have tests of this name, as "ctest -R" understands it: tools/programs_with.py NAME"""
import pathlib
import re
import sys

asked = sys.argv[1]
found = {path: re.findall(r"^(TEST\w*|INSTANTIATE\w*)\(\s*(\w*),\s*(\w+)", path.read_text(encoding="utf-8"), re.M)
         for path in pathlib.Path("tests").rglob("*.cpp")}
# Tests with parameters belong to whoever gives them some, and are then called Prefix/Suite.Test/Parameter.
with_parameters = [(suite, test) for rows in found.values() for macro, suite, test in rows if macro == "TEST_P"]
programs = set()
for path, rows in found.items():
    folder = path.parent.relative_to("tests").as_posix()
    names = [f"{suite}.{test}" for macro, suite, test in rows if macro in ("TEST", "TEST_F")]
    for macro, prefix, given in rows:
        if macro.startswith("INSTANTIATE"):
            names += [f"{prefix}/{suite}.{test}/".lstrip("/") for suite, test in with_parameters if suite == given]
    if any(re.search(asked, f"{folder}: {name}") or name in asked for name in names):
        programs.add("test_" + folder.replace("/", "_"))
if not programs:
    print(f'Building all tests: none is called "{asked}", but one of its parameters may be.', file=sys.stderr)
print(*sorted(programs))
