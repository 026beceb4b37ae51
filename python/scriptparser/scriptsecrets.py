"""Passwords that stand in scripts and their settings. They go along, since the script needs them: people have to know."""
import ast
import re

from knownnames import NO_SECRETS, SECRETS

_OTHERS = re.compile(NO_SECRETS + "$", re.IGNORECASE)
_IS_NAME = re.compile(SECRETS + "$", re.IGNORECASE)
_WORD = r"(?<![\w-])([\w-]*" + SECRETS + ")"  # from its first letter on: a long one is read once
# "password=x", also where a text has more of them. What a run puts there is none: "%s", "{}", "$PASSWORD", "<password>".
_VALUE = r"\s*[\"']?([^\s\"'%{$<&;,)][^\s\"'&;,)]*)"
_IN_TEXT = re.compile(_WORD + r"[\"']?\s*=" + _VALUE, re.IGNORECASE)
_IN_SETTINGS = re.compile(_WORD + r"[\"']?\s*(?:=|:|>)" + _VALUE, re.IGNORECASE)
# Those that need no name: "postgresql://anna:secret@db.example.org/city", and keys.
_NAMELESS = re.compile(r"://[^\s/:@\"']*:[^\s/@\"'%{$<][^\s/@\"']*@|-----BEGIN [A-Z ]*PRIVATE KEY")


def _is_secret(name, value):
    return not _OTHERS.search(name) and value.lower() not in (name.lower(), "none", "null", "true", "false")


def _name(node):
    return getattr(node, "id", getattr(node, "attr", None))


def _named(node):
    """The values that have names: in assignments, calls and dictionaries."""
    if isinstance(node, ast.keyword):
        yield node.arg, node.value
    elif isinstance(node, ast.Assign):
        for target in node.targets:
            yield from zip(map(_name, getattr(target, "elts", [])), getattr(node.value, "elts", []))
            key = getattr(getattr(target, "slice", None), "value", None)
            yield _name(target) or key, node.value
    elif isinstance(node, (ast.AnnAssign, ast.NamedExpr)):
        yield _name(node.target), node.value
    elif isinstance(node, ast.arguments):
        names = [each.arg.split("@")[0] for each in node.posonlyargs + node.args]
        yield from zip(names[len(names) - len(node.defaults):], node.defaults)
    elif isinstance(node, ast.Dict):
        yield from ((getattr(key, "value", None), value) for key, value in zip(node.keys, node.values))


def secrets_of(nodes):
    """The lines of a script that have some."""
    lines = set()
    for node in nodes:
        for name, value in _named(node):
            text = getattr(value, "value", None)
            if isinstance(name, str) and _IS_NAME.search(name) and isinstance(text, str) and re.match(r"[^\s%{$<]*\w", text):
                if _is_secret(name, text):
                    lines.add(value.lineno)
        if isinstance(node, ast.Constant) and isinstance(node.value, str):
            if _NAMELESS.search(node.value) or any(_is_secret(*found.groups()) for found in _IN_TEXT.finditer(node.value)):
                lines.add(node.lineno)
    return sorted(lines)


def secrets_in(text):
    """The same of a settings file."""
    return [number for number, line in enumerate(text.splitlines(), 1)
            if _NAMELESS.search(line) or any(_is_secret(*found.groups()) for found in _IN_SETTINGS.finditer(line))]
