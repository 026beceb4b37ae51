"""Modules of libraries that need nothing of the files around them, told without reading them as Python does.

That is a hundred times as fast, and most of a large library is like this. Whoever imports such a module reads it anyway.
"""
import os
import re
import sys

from neighbours import is_pythons
from saidpaths import said_paths
from scriptsecrets import secrets_in

_LOOKS_AROUND = re.compile(r"__file__|__path__|tovask|\.\./|getsourcefile|\bargv\b")
_CLIMBS = re.compile(r"\.\.|pardir|dirname\(.*dirname\(|\bparents?\b|def .*path", re.DOTALL)
_INSTALLED = re.compile(r"/(site|dist)-packages/")
# Who uses these may import what no text names.
LOADERS = {"importlib", "imp", "pkgutil", "runpy", "__import__", "exec", "execfile"}


def loads_all(node):
    """Of "from plugins import *", which brings modules that the package names."""
    first = (node.module or "").split(".")[0]
    return node.names[0].name == "*" and first != "tovask" and first not in sys.stdlib_module_names


def _text_of(path):
    with open(path, encoding="utf-8", errors="replace") as file:
        return file.read()


def is_silent(path):
    """Whether it names no place, finds none from its own, and has no password."""
    if not os.path.isfile(path):
        return False
    text = _text_of(path)
    return not (_LOOKS_AROUND.search(text) or said_paths(text) or secrets_in(text))


def stays_at_home(path):
    """Whether it leads nowhere but into its own folder."""
    if _INSTALLED.search(path) or is_pythons(path):
        return True
    text = _text_of(path)
    return not (said_paths(text) or (_LOOKS_AROUND.search(text) and _CLIMBS.search(text)))
