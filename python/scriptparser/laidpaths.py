"""Paths with gaps, laid over the disk: what lies there and fits.

"/data/{}/trees.shp" fits "/data/2024/trees.shp". A gap stands for what only a run of the script knows.
"""
import os
import re

from saidpaths import OPEN, database_of

GAP = "\0"
_NUMBER = re.compile(r"\d+([-_.T]?\d+)*")  # and dates


def with_gaps(text):
    """Of a text with "{}", "%s" and the like."""
    known = re.sub(r"\{.*?\}", GAP, text)
    return OPEN.sub(lambda sign: GAP if sign[0][0] == "%" else sign[0], known)


def without_wildcards(path):
    """Those of "glob": they stand for anything, as gaps do."""
    return re.sub(r"\*+|\?|\[[^/\]]*\]", GAP, path)


def known_folder(path):
    """The one that holds all that a path with gaps fits."""
    return path if GAP not in path else os.path.dirname(path[:path.index(GAP)])


def is_like(name, part, fills=lambda _: True):
    """Whether a name is what a part of a path says. `fills`: whether a text may stand in a gap."""
    return _is_like(name, part.split(GAP), fills)


def _is_like(name, pieces, fills):
    if not name.startswith(pieces[0]):
        return False
    rest = name[len(pieces[0]):]
    if len(pieces) == 1:
        return not rest
    return any(fills(rest[:end]) and _is_like(rest[end:], pieces[1:], fills) for end in range(1, len(rest) + 1))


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
