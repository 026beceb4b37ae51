"""Whole paths of this machine, wherever they stand in a text."""
import os
import re

_SYSTEM = ("bin", "boot", "dev", "etc", "lib", "lib64", "proc", "run", "sbin", "sys", "usr")
# What every machine has: what lies in them belongs to this one.
SHARED = ("/", "/home", "/media", "/mnt", "/opt", "/root", "/srv", "/tmp", "/var", "/var/tmp")

_DATABASE = re.compile(r"\.(gdb|geodatabase|gpkg|mdb|pld|gds|vqc)(?=/|$)", re.IGNORECASE)

# No path begins within a word, behind a piece that another text has, or in an address of the web.
_BEGINNING = re.compile(r"(?<![\w.~%})\]/\\<-])/(?=[^/\s])|(?<=file://)/(?=[^/\s])")
_END = re.compile(r"[\n;'\"<>|]")
# Behind these only a run can tell what follows.
OPEN = re.compile(r"%(?:\(.*?\))?[-+ #0-9.*]*[a-zA-Z]|[{*?\[]")
_PERHAPS = re.compile(r"[\s,:=#)\]]")


def database_of(path):
    """The geodatabase, or connection to one, that a path leads into; None for other paths."""
    for end in _DATABASE.finditer(path):
        if os.path.exists(path[:end.end()]):
            return path[:end.end()]
    return None


def _is_there(path):
    database = database_of(path)
    return os.path.exists(path) or bool(database and re.fullmatch(r"(/[\w.$-]+)*/?", path[len(database):]))


anywhere = False  # whether paths count that lead to nothing here: those of a server's clients


def is_here(path):
    """Whether a path leads into a folder that other machines do not have."""
    place = os.path.normpath(path)
    if place.split("/")[1] in _SYSTEM:
        return False
    while place not in SHARED:
        if anywhere or os.path.exists(place):
            return True
        place = os.path.dirname(place)
    return False


def _path_at(text, start):
    """As much of the text as is one path, without the separator at its end."""
    whole = _END.split(text[start:], maxsplit=1)[0]
    unknown = OPEN.search(whole)
    if unknown and unknown[0] == "?" and os.path.isfile(whole[:unknown.start()]):
        whole = whole[:unknown.start()]  # "file:/data/towns.db?mode=ro"
    elif unknown:
        whole = whole[:whole.rfind("/", 0, unknown.start())]
    ends = [len(whole)] + [perhaps.start() for perhaps in _PERHAPS.finditer(whole)][::-1]
    paths = [whole[:each].rstrip("/") for each in ends]
    return next(filter(_is_there, paths), paths[0])


def said_paths(text, goes_on=False):
    """Where paths of this machine stand: their starts, and what the text says there.

    `goes_on`: another text stands before this one, so that "/data" in "folder + '/data'" is none.
    """
    found, at = [], 1 if goes_on else 0
    while len(text) < 1 << 20 and (start := _BEGINNING.search(text, at)):
        path = _path_at(text, start.start())
        if path and is_here(path):
            found.append((start.start(), path))
        at = start.start() + max(len(path), 1)
    return found
