"""Python's plistlib as the other side of property lists.

write FOLDER: documents from a fixed seed, as N.xml and N.binary.
check FOLDER: each has a copy beside it, NAME.copy, that holds the same values.
"""

import datetime
import pathlib
import plistlib
import random
import sys

CHARACTERS = "abcXYZ 019&<>\"']\t\néß€\ufffd😀𝄞"
INTEGERS = [0, 1, -1, 255, 256, 65535, 65536, 2**31, 2**32 - 1, 2**32, -(2**31), 2**63 - 1, -(2**63),
            2**63, 2**64 - 1]


def text(rng, length, characters=CHARACTERS):
    return "".join(rng.choices(characters, k=length))


def value(rng, depth):
    length = rng.choice([0, 1, 2, 3, 14, 15])
    makers = [
        lambda: rng.random() < 0.5,
        lambda: rng.choice(INTEGERS),
        lambda: rng.randrange(-(2**63), 2**64),
        lambda: rng.uniform(-1, 1) * 10 ** rng.randrange(-30, 30),
        lambda: datetime.datetime(1960, 1, 1) + datetime.timedelta(seconds=rng.randrange(2**32)),
        lambda: text(rng, length),
        lambda: text(rng, length, "ascii&<>"),
        lambda: rng.randbytes(length),
    ]
    if depth < 3:
        makers += [
            lambda: [value(rng, depth + 1) for _ in range(length)],
            lambda: {text(rng, rng.randrange(20)): value(rng, depth + 1) for _ in range(length)},
        ]
    return rng.choice(makers)()


def documents():
    rng = random.Random(1)
    yield {}
    # Around the places where a count, a reference or an offset gets wider.
    for count in 14, 15, 255, 256, 70000:
        yield {"ascii": text(rng, count, "abc&"), "text": text(rng, count, "aé€"), "data": rng.randbytes(count)}
        yield {"array": list(range(count))}
        yield {f"key {i}": i for i in range(count)}
    for _ in range(300):
        yield {text(rng, 5): value(rng, 0) for _ in range(rng.randrange(1, 10))}


def as_binary_is_read(item):
    if isinstance(item, list):
        return [as_binary_is_read(each) for each in item if not isinstance(each, (float, datetime.datetime))]
    if isinstance(item, dict):
        return {key: as_binary_is_read(each) for key, each in item.items()
                if not isinstance(each, (float, datetime.datetime)) and each not in ("", b"")}
    return item


def typed(item):
    """For Python, True is 1 and 1.0."""
    if isinstance(item, list):
        return [typed(each) for each in item]
    if isinstance(item, dict):
        return {key: typed(each) for key, each in item.items()}
    return type(item), item


command, folder = sys.argv[1], pathlib.Path(sys.argv[2])
for number, document in enumerate(documents()):
    for form, suffix in (plistlib.FMT_XML, "xml"), (plistlib.FMT_BINARY, "binary"):
        name = f"{number}.{suffix}"
        if command == "write":
            (folder / name).write_bytes(plistlib.dumps(document, fmt=form))
            continue
        expected = as_binary_is_read(document) if suffix == "binary" else document
        copy = plistlib.loads((folder / f"{name}.copy").read_bytes())
        if typed(copy) != typed(expected):
            sys.exit(f"{name}: expected {expected!r:.2000}\nbut read {copy!r:.2000}")
