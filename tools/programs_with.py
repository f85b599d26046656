#!/usr/bin/env python3
"""Leads ./test -R NAME to its tests: prints the programs to build, and below them what to ask CTest for.

NAME is part of a test's name, as CTest understands it, or a class or function whose tests are called otherwise.
"""
import pathlib
import re
import sys


def texts(folder, names):
    return {path.as_posix(): path.read_text(encoding="utf-8") for path in pathlib.Path(folder).rglob(names)}


def folder_of(path):
    return path.removeprefix("tests/").rpartition("/")[0]


asked = sys.argv[1]
tests = texts("tests", "*_test.cpp")
found = {path: re.findall(r"^(TEST\w*|INSTANTIATE\w*)\(\s*(\w*),\s*(\w+)", text, re.M) for path, text in tests.items()}
# Tests with parameters belong to whoever gives them some, and are then called Prefix/Suite.Test/Parameter.
with_parameters = [(suite, test) for rows in found.values() for macro, suite, test in rows if macro == "TEST_P"]
folders = set()
for path, rows in found.items():
    names = [f"{suite}.{test}" for macro, suite, test in rows if macro in ("TEST", "TEST_F")]
    for macro, prefix, given in rows:
        if macro.startswith("INSTANTIATE"):
            names += [f"{prefix}/{suite}.{test}/".lstrip("/") for suite, test in with_parameters if suite == given]
    if any(re.search(asked, f"{folder_of(path)}: {name}") or name in asked for name in names):
        folders.add(folder_of(path))
programs = ["vesmira", "tovarin", "test_app_network_web"] if re.search(asked, "installed") else []  # for installed.sh

if not folders and not programs:
    folders = {folder_of(path) for path, text in tests.items() if re.search(rf"\b{asked}\b", text)}
    if not folders:  # then those of its room
        declared = re.compile(rf"^\w[^;(]*\b{asked}( final)?( :| {{|\()", re.M)
        rooms = tuple("/".join(["tests", *path.split("/")[:2], ""]) for floor in ("app", "engine", "platform")
                      for path, text in texts(floor, "*.h").items() if declared.search(text))
        folders = {folder_of(path) for path in tests if path.startswith(rooms)}
    if not folders:
        sys.exit(f'Nothing tests "{asked}". A test with parameters is found by its whole name.')
    print(f'No test is called "{asked}". These may tell whether it works:', *sorted(folders), file=sys.stderr)
    asked = f"^({'|'.join(sorted(folders))}): "
print(*programs, *sorted("test_" + folder.replace("/", "_") for folder in folders))
print(asked)
