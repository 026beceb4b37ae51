"""Whole paths of this machine, wherever they stand in a text."""
import contextlib
import itertools
import os
import re
import sqlite3
import urllib.parse

from knownnames import CONNECTIONS, DATABASES, LONGEST, SIGN

_SYSTEM = ("bin", "boot", "dev", "etc", "lib", "lib64", "proc", "run", "sbin", "sys", "usr")
# What every machine has: what lies in them belongs to this one.
SHARED = ("/", "/home", "/media", "/mnt", "/opt", "/root", "/srv", "/tmp", "/var", "/var/tmp")

_DATABASE = re.compile("(%s)(?=/|$)" % "|".join(map(re.escape, DATABASES + CONNECTIONS)), re.IGNORECASE)

# No path begins within a word, behind a piece that another text has, or in an address of the web.
_BEGINNING = re.compile(r"(?<![\w.~%})\]/\\<-])/(?=[^/\s])|(?<=file://)/(?=[^/\s])")
# Behind these only a run can tell what follows.
OPEN = re.compile(SIGN + r"[a-zA-Z]|[{*?\[]")
_END = re.compile(r"[\n;'\"<>|]|" + OPEN.pattern)
_PERHAPS = re.compile(r"[\s,:=#)\]]")


def database_of(path):
    """The geodatabase, or connection to one, that a path leads into; None for other paths."""
    for end in _DATABASE.finditer(path, 0, LONGEST):
        if os.path.exists(path[:end.end()]):
            return path[:end.end()]
    return None


def _is_there(path):
    database = database_of(path)
    return os.path.exists(path) or bool(database and re.fullmatch(r"(/[\w.$-]+)*/?", path[len(database):]))


anywhere = False  # whether paths count that lead to nothing here: those of a server's clients


def is_here(path):
    """Whether a path leads into a folder that other machines do not have."""
    names = os.path.normpath(path).split("/")[1:]
    places = itertools.accumulate(names, os.path.join, initial="/")
    own = next((place for place in places if place not in SHARED), None)
    return names[0] not in _SYSTEM and own is not None and (anywhere or os.path.exists(own))


def _is_in_name(text, start, sign):
    """Of the apostrophe in "/data/Ann's town/{year}.csv": there is such a folder."""
    end = text.find("/", sign.end(), start + LONGEST)
    return sign[0] in "'\";" and end > 0 and os.path.isdir(text[start:end])


def _ends(text, start):
    """Where the next sign stands that ends a path, and where the last path before it ends."""
    sign = _END.search(text, start)
    while sign and _is_in_name(text, start, sign):
        sign = _END.search(text, sign.end())
    if not sign:
        return len(text), len(text)
    return sign.start(), text.rfind("/", start, sign.start()) if OPEN.fullmatch(sign[0]) else sign.start()


def _longest_there(text, start, end):
    """Of the paths that a blank or the like may end. Where a folder is missing, nothing longer can be."""
    found = None
    for perhaps in itertools.chain(_PERHAPS.finditer(text, start, end), [None]):
        path = text[start:perhaps.start() if perhaps else end].rstrip("/")
        if _is_there(path):
            found = path
        elif len(path) > LONGEST or not _is_there(os.path.dirname(path)):
            break
    return found


def _table_there(text, start):
    """The path of a table whose name is no word, "/data/land.gpkg/lots 2 (new)"; None for others."""
    database = database_of(text[start:start + LONGEST])
    rest = text[start + len(database or ""):]
    if not database or not os.path.isfile(database) or re.fullmatch(r"(/[\w.$-]*)*", rest):
        return None
    try:
        with contextlib.closing(sqlite3.connect("file:%s?mode=ro" % urllib.parse.quote(database), uri=True)) as opened:
            names = [name for name, in opened.execute("SELECT name FROM sqlite_master WHERE type IN ('table', 'view')")]
    except sqlite3.Error:
        return None
    said = [name for name in names if re.match("/%s(?!\\w)" % re.escape(name), rest, re.IGNORECASE)]
    return text[start:start + len(database) + 1 + max(map(len, said))] if said else None


def said_paths(text, goes_on=False):
    """Where paths of this machine stand: their starts, and what the text says there.

    `goes_on`: another text stands before this one, so that "/data" in "folder + '/data'" is none.
    """
    if not goes_on and text.startswith("/") and len(text) < LONGEST and _is_there(text):  # whatever signs are in it
        path = text.rstrip("/")
        return [(0, path)] if path and is_here(path) else []
    found, at, sign, end = [], 1 if goes_on else 0, 0, 0
    while len(text) < 1 << 20 and (beginning := _BEGINNING.search(text, at)):
        start = beginning.start()
        if start >= sign:
            sign, end = _ends(text, start)
        is_file = text[sign:sign + 1] == "?" and os.path.isfile(text[start:sign])  # "file:/data/towns.db?mode=ro"
        whole = sign if is_file else end
        path = _table_there(text, start) or _longest_there(text, start, whole) or text[start:whole].rstrip("/")  # without the separator at its end
        if path and is_here(path):
            found.append((start, path))
        at = start + max(len(path), 1)
    return found
