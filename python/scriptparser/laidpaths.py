"""Paths with gaps, laid over the disk: what lies there and fits.

"/data/{}/trees.shp" fits "/data/2024/trees.shp". A gap stands for what only a run of the script knows.
"""
import functools
import os
import re

from saidpaths import OPEN, database_of

GAP = "\0"
_NUMBER = re.compile(r"\d+([-_.T]\d+)*")  # and dates


def with_gaps(text):
    """Of a text with "{}", "%s" and the like."""
    known = re.sub(r"\{[^}\n]*(\}?)", lambda braces: GAP if braces[1] else braces[0], text)
    return OPEN.sub(lambda sign: GAP if sign[0][0] == "%" else sign[0], known)


def without_wildcards(path):
    """Those of "glob": they stand for anything, as gaps do."""
    return re.sub(r"\*+|\?|\[[^/\]]{0,255}\]", GAP, path)


def as_called(path):
    """With the letters that it has on the disk: tools find it in any."""
    if os.path.exists(path) or os.path.dirname(path) == path:
        return path
    folder, name = as_called(os.path.dirname(path)), os.path.basename(path)
    names = sorted(os.listdir(folder)) if os.path.isdir(folder) and os.access(folder, os.R_OK) else []
    return os.path.join(folder, next((each for each in names if each.lower() == name.lower()), name))


def known_folder(path):
    """The one that holds all that a path with gaps fits."""
    return path if GAP not in path else os.path.dirname(path[:path.index(GAP)])


def is_like(name, part, fills=lambda _: True):
    """Whether a name is what a part of a path says. `fills`: whether a text may stand in a gap."""
    pieces = part.split(GAP)

    @functools.lru_cache(maxsize=None)  # many gaps have many ways to the same place
    def fits(start, place):
        if not name.startswith(pieces[place], start):
            return False
        start += len(pieces[place])
        if place == len(pieces) - 1:
            return start == len(name)
        return any(fills(name[start:end]) and fits(end, place + 1) for end in range(start + 1, len(name) + 1))

    return fits(0, 0)


def is_number(text):
    return bool(_NUMBER.fullmatch(text))


def laid(path, fills=lambda _: True):
    """What lies there and fits. A geodatabase ends a path: what is in it has no places on the disk."""
    folder = known_folder(path)
    rest = path[len(folder):].strip("/")
    return _laid(folder, rest.split("/") if rest else [], fills)


def _laid(place, parts, fills):
    if database_of(place):  # which has no files: "*/trees.shp" means none of it
        return [] if parts and re.fullmatch(r"[^.]+\.\w{2,4}", parts[-1]) else [database_of(place)]
    if not parts:
        return [place] if os.path.exists(place) else []
    if GAP not in parts[0]:
        return _laid(os.path.join(place, parts[0]), parts[1:], fills)
    try:
        names = sorted(os.listdir(place))
    except OSError:
        return []
    fitting = [name for name in names if name[0] != "." and name != "__pycache__" and is_like(name, parts[0], fills)]
    return [found for name in fitting for found in _laid(os.path.join(place, name), parts[1:], fills)]
