#!/usr/bin/env python3
"""Counts which letters follow each other in many languages, for platform/text/letter_statistics.cpp.

usage: tools/letter_statistics.py > platform/text/letter_statistics.cpp
The texts are the translations that are installed on this machine: the more programs, the better.
"""
import collections, gettext, math, pathlib, random, re, unicodedata

LETTERS = {  # those that share an encoding
    "western": ("cp1252", "ca cy da de en es eu fi fr ga gl id is it nb nl pt pt_BR sq sv"),
    "central": ("cp1250", "bs cs hr hu pl ro sk sl sr@latin"), "baltic": ("cp1257", "et lt lv"),
    "turkish": ("cp1254", "tr"), "vietnamese": ("cp1258", "vi"), "cyrillic": ("cp1251", "be bg mk ru sr uk"),
    "greek": ("cp1253", "el"), "hebrew": ("cp1255", "he"), "arabic": ("cp1256", "ar fa"), "thai": ("cp874", "th"),
    "korean": ("cp949", "ko"), "japanese": ("cp932", "ja"), "simplified": ("gbk", "zh_CN"),
    "traditional": ("big5hkscs", "zh_TW")}
WITHOUT_PAIRS = ("korean", "japanese", "simplified", "traditional")
SIGNS = {"’": 0.01, **dict.fromkeys("‘“”„…–—«»", 0.002), **dict.fromkeys("°£€½¼¾×·♪§©®¿¡", 0.001)}  # in any language
NOT_IN_WORDS = "°£€½¼¾×♪§©®"
UNTOLD = {"fr": "sœur cœur œil œuf vœux nœud bœuf mœurs œuvre manœuvre"}  # what programs have no word for, but people
ENOUGH = 300000  # letters of each language
FOLLOWS_RARELY = 6  # bits more than a letter takes by itself; as the reader has it


def texts(language):
    found = set()
    for path in pathlib.Path("/usr/share/locale", "de" if language == "en" else language, "LC_MESSAGES").glob("*.mo"):
        try:
            catalogue = gettext.GNUTranslations(path.open("rb"))._catalog
        except (OSError, ValueError, IndexError):  # a damaged one
            continue
        for key, text in catalogue.items():
            if key and isinstance(text, str) and text != key:
                found.add((key if isinstance(key, str) else key[0]) if language == "en" else text)
    return sorted(found)


def plain(text):
    text = re.sub(r"%[-+0-9.$]*l*[a-zA-Z]|<[^<>]*>|\{[^{}]*\}|&\w+;|_|\\n", " ", text)
    text = text.translate(str.maketrans("țșȚȘ", "ţşŢŞ"))
    return " ".join(text.split()) + " "


def with_tones_apart(text, random):
    def letter(c):
        parts = unicodedata.normalize("NFD", c)
        tone = re.search("[\u0300\u0301\u0303\u0309\u0323]", parts)
        if not tone or (c in "àáèéùúóíÀÁÈÉÙÚÓÍ" and random.random() < 0.5):
            return c
        return unicodedata.normalize("NFC", parts.replace(tone[0], "")) + tone[0]
    return "".join(map(letter, text))


def symbol(c):
    if c.isascii():
        return c.lower() if c.isalpha() else "0" if c.isdigit() else " "
    return c.lower() if len(c.lower()) == 1 else c


def count(name):
    letters, pairs = collections.Counter(), collections.Counter()
    for language in LETTERS[name][1].split():
        order, length = random.Random(language), 0
        found = texts(language)
        order.shuffle(found)
        for text in [UNTOLD.get(language, "")] * 30 + found:
            text = plain(text)
            if language == "vi":
                text = with_tones_apart(text, order)
            symbols = " " + "".join(map(symbol, text))
            letters.update(symbols[1:])
            pairs.update(zip(symbols, symbols[1:]))
            length += len(text)
            if length > ENOUGH:
                break
    usual = letters.copy()
    for sign, part in SIGNS.items():
        for letter, n in usual.items():
            pairs[sign, letter] += n * part
            letters[sign] += n * part
            if letter in " 0" if sign in NOT_IN_WORDS else sign + letter != "’ ":  # that one is in words, or ends them
                pairs[letter, sign] += n * part
    return letters, pairs


def bits(part):
    return min(25, round(-math.log2(part)))


def written(costs):
    groups = collections.defaultdict(list)
    for letter, cost in costs.items():
        groups[cost].append(letter)
    return "".join(chr(ord("A") + cost) + "".join(sorted(groups[cost])) for cost in sorted(groups))


def table(name):
    letters, pairs = count(name)
    total = letters.total()
    known = {c: bits(n / total) for c, n in letters.most_common(600)
             if n >= 8 and c.encode(LETTERS[name][0], "ignore") and not "\x80" <= c < "\xa0"}
    lines = [written(known)]
    for first in sorted(known) if name not in WITHOUT_PAIRS else ():
        row = {}
        for second, alone in known.items():
            n = pairs[first, second]
            if n >= 3 and (name in ("western", "central", "baltic", "turkish", "vietnamese") or not (first + second).isascii()):
                cost = bits(n / letters[first])
                if cost < alone + FOLLOWS_RARELY - 1:
                    row[second] = cost
        if row:
            lines.append(first + written(row))
    return lines


print('// Written by tools/letter_statistics.py.\n#include "platform/text/letter_statistics.h"\n')
print("// clang-format off\nconst LetterStatistics letterStatistics[] = {")
for name in LETTERS:
    lines = "\n".join(f'     "{line}\\n"' for line in table(name))
    print(f'    {{"{name}",\n{lines}}},')
print("};\n// clang-format on")
