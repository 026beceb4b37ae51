"""Reads scripts without running them, for framework/scripting/scriptparser.cpp, which starts it.

Standard input is a socket: a request comes as a line of JSON, and its answer goes back as one. A finding is a place
in a script that names data, a tool, a toolbox or another script. Columns count characters, from 0.
"""
import ast
import collections
import functools
import io
import itertools
import json
import os
import re
import socket
import string
import sys
import threading
import tokenize

_PACKAGE = "tovask.env.packageWorkspace"
_SCRATCH = {"tovask.env.scratchFolder": "%scratchFolder%", "tovask.env.scratchGDB": "%scratchGDB%"}
_PLACES = dict(_SCRATCH, **{_PACKAGE: "%packageWorkspace%", "os.sep": os.sep})
_MODULES = "import os, sys, tovask"  # that new values need
_LONGEST = 4000  # no path is longer
_PATTERN = r"[*?[]"  # for the names of many files
_LISTING = ("listfeatureclasses", "listtables", "listdatasets", "listrasters", "listworkspaces", "listfiles")


# --- Texts of files -----------------------------------------------------------------------------------------------


def _read(path):
    """The text with plain line ends, and how to write it again."""
    if os.path.exists(path) and not os.path.isfile(path):
        raise ValueError("it is no file")  # reading a pipe would never end
    with open(path, "rb") as file:
        content = file.read()
    encoding, _ = tokenize.detect_encoding(io.BytesIO(content).readline)
    text = content.decode(encoding)
    newline = "\r\n" if "\r\n" in text else "\r" if "\r" in text and "\n" not in text else "\n"
    return text.replace("\r\n", "\n").replace("\r", "\n"), encoding, newline


def _write(path, text, like):
    """In the encoding and with the line ends of another file. The old file stays when this fails.

    A script that is changed in its place is on the disk before; who writes copies sees to all of them at the end.
    """
    _, encoding, newline = _read(like)
    content = text.replace("\n", newline).encode(encoding)
    place = "%s.%d.new" % (path, os.getpid()) if os.path.exists(path) else path
    file = open(place, "xb")
    try:
        with file:
            file.write(content)
            file.flush()
            os.fchmod(file.fileno(), os.stat(like).st_mode & 0o777)
            if path == like:
                os.fsync(file.fileno())
        if place != path:
            os.replace(place, path)
    except BaseException:
        os.unlink(place)
        raise


class _Places:
    """From the syntax tree's places, which count bytes, to characters."""

    def __init__(self, text):
        self.lines = text.split("\n")
        self.columns = {}  # of lines with other letters than ASCII's, by their bytes

    def column(self, line, offset):
        own = self.lines[line - 1]
        if own.isascii():
            return offset
        if line not in self.columns:
            sizes = (len(letter.encode("utf-8")) for letter in own)
            self.columns[line] = {at: column for column, at in enumerate(itertools.accumulate(sizes, initial=0))}
        return self.columns[line][offset]

    def of(self, node):
        start = self.column(node.lineno, node.col_offset)
        end = self.column(node.end_lineno, node.end_col_offset)
        length = end - start if node.lineno == node.end_lineno else 0  # what ends elsewhere is told by its end
        return {"line": node.lineno, "column": start, "endLine": node.end_lineno, "endColumn": end, "length": length}


# --- Modules that lie beside a script -----------------------------------------------------------------------------


def _module_files(script, level, parts, folders=()):
    """The files that an import reads: the module, and the packages around it. None for Python's own.

    `folders`: where modules are looked for that do not lie beside the script.
    """
    root = os.path.dirname(os.path.abspath(script))
    if level:
        for _ in range(level - 1):
            root = os.path.dirname(root)
    else:
        while os.path.exists(os.path.join(root, "__init__.py")):
            root = os.path.dirname(root)
        if parts[0] in sys.builtin_module_names:
            return []
    files, place = [], root
    for part in parts:
        place = os.path.join(place, part)
        files += [file for file in (os.path.join(place, "__init__.py"), place + ".py") if os.path.isfile(file)]
    if not files and not level and folders:
        return _module_files(os.path.join(folders[0], "script"), 0, parts, folders[1:])
    return files


def _parts_of(node):
    return node.module.split(".") if node.module else []


def _written_at(path):
    try:
        return os.stat(path).st_mtime_ns
    except OSError:
        return None


@functools.lru_cache(maxsize=256)
def _constants_at(path, written_at):
    """What a module's names stand for; nothing for one that cannot be read."""
    try:
        return _Constants(ast.parse(_read(path)[0], path), path)
    except (SyntaxError, ValueError, OSError):
        return _Constants(ast.Module([], []), path)


# --- Texts that are put together ----------------------------------------------------------------------------------

_PATH_CALLS = {"os.path." + name: getattr(os.path, name)
               for name in ("abspath", "basename", "dirname", "join", "normpath", "realpath")}

_PATH_HALVES = {"os.path.split": os.path.split, "os.path.splitext": os.path.splitext}  # "split(path)[0]"
_ADD_FOLDER = ("sys.path.append", "sys.path.insert")  # where modules are looked for, too
_TEXT_METHODS = ("lower", "lstrip", "replace", "rstrip", "strip", "upper")

# The same with objects: "Path(folder) / name".
_PATH_TYPES = ("pathlib.Path", "pathlib.PurePath")
_PATH_METHODS = {"joinpath": os.path.join, "resolve": os.path.realpath, "absolute": os.path.abspath}


def _text_of_path(text):
    parts = [part for part in text.split("/") if part not in ("", ".")]
    return "/" * text.startswith("/") + "/".join(parts) or "."


_UNKNOWN = ast.Constant(None)


def _filled_by_sign(template, values):
    """The pieces of "'%s/%s.shp' % (folder, name)"."""
    given = list(values.elts) if isinstance(values, ast.Tuple) else [values]
    texts = re.split(r"(%(?:\(.*?\))?[-+ #0-9.*]*[a-zA-Z%])", template)
    if len(given) != sum(text != "%%" for text in texts[1::2]):
        given = []
    pieces = []
    for place, text in enumerate(texts):
        if place % 2 == 0 or text == "%%":
            pieces.append(ast.Constant(text if place % 2 == 0 else "%"))
        else:
            value = given.pop(0) if given else _UNKNOWN
            pieces.append(value if text == "%s" else _UNKNOWN)
    return pieces


def _filled_by_call(template, call):
    """The pieces of "'{}/{name}.shp'.format(folder, name=name)"."""
    given = dict(enumerate(call.args), **{str(keyword.arg): keyword.value for keyword in call.keywords})
    pieces, place = [], itertools.count()
    try:
        for text, field, form, conversion in string.Formatter().parse(template):
            pieces.append(ast.Constant(text))
            if field is not None:
                name = next(place) if not field else int(field) if field.isdecimal() else field
                pieces.append(_UNKNOWN if form or conversion else given.get(name, _UNKNOWN))
    except ValueError:  # it is no template
        return [_UNKNOWN]
    return pieces


def _values_of(target, value):
    """What names are given: "home = '/data'", or "home, name = os.path.split(path)"."""
    if isinstance(target, ast.Name):
        return {target.id: value}
    if not isinstance(target, ast.Tuple) or not all(isinstance(name, ast.Name) for name in target.elts):
        return {}
    if isinstance(value, ast.Tuple) and len(value.elts) == len(target.elts):
        return {name.id: given for name, given in zip(target.elts, value.elts)}
    if isinstance(value, ast.Call):
        return {name.id: ast.Subscript(value, ast.Constant(place)) for place, name in enumerate(target.elts)}
    return {}


class _Constants:
    """What expressions stand for, as far as the script says it: "base + '/roads.shp'" where "base" is one text."""

    def __init__(self, tree, script):
        self.script = os.path.abspath(script)
        self.values, self.modules, self.read = {}, {}, set()
        self.imported, self.opened = {}, {}  # names, and modules, of scripts beside it; when these were written
        self.known, self.pieces, self.path_types = {}, {}, {}  # by their expressions
        given, imports, folders = collections.Counter(), [], []
        for node in ast.walk(tree):
            if isinstance(node, ast.Name):
                if isinstance(node.ctx, ast.Load):
                    self.read.add(node.id)
                else:
                    given[node.id] += 1
            elif isinstance(node, ast.arg):
                given[node.arg] += 1
            elif isinstance(node, ast.Assign) and len(node.targets) == 1:
                self.values.update(_values_of(node.targets[0], node.value))
            elif isinstance(node, ast.Import):
                self.modules.update({alias.asname: alias.name for alias in node.names if alias.asname})
                imports += [(alias.asname or alias.name, 0, alias.name.split(".")) for alias in node.names]
            elif isinstance(node, ast.ImportFrom) and node.module in ("importlib", "os", "os.path", "pathlib"):
                self.modules.update({alias.asname or alias.name: node.module + "." + alias.name for alias in node.names})
            elif isinstance(node, ast.ImportFrom):
                for alias in node.names:
                    given[alias.asname or alias.name] += 1
                    imports.append((alias.asname or alias.name, node.level, _parts_of(node), alias.name))
            elif isinstance(node, ast.Call) and self.called(node.func) in _ADD_FOLDER and node.args:
                folders.append(node.args[-1])
        self.given = set(given)
        self.values = {name: value for name, value in self.values.items() if given[name] == 1}
        self.folders = [self.text(folder) for folder in folders if self.lies_with_script(folder)]
        for each in imports:
            self._import(*each)
        self.imported = {name: place for name, place in self.imported.items() if given[name] < 2}

    def _import(self, name, level, parts, member=None):
        """`member`: of the module, or a module in the package; None for "import places"."""
        files = _module_files(self.script, level, parts, self.folders) if parts else []
        inner = _module_files(self.script, level, parts + [member], self.folders) if member else []
        if len(inner) > len(files):
            files, member = inner, None
        if files and files[-1] != self.script:
            self.opened[files[-1]] = _written_at(files[-1])
            self.imported[name] = files[-1], member

    def lies_with_script(self, node):
        """Whether the script tells a folder as seen from itself: one beside it, or beside its own folder."""
        text = self.text(node)
        way = os.path.relpath(text, os.path.dirname(self.script)) if text and os.path.isabs(text) else "../.."
        return not way.startswith("../..") and self._has_no_place(node)

    def _has_no_place(self, node):
        if isinstance(node, ast.Constant):
            return not (isinstance(node.value, str) and os.path.isabs(node.value))
        if isinstance(node, ast.Name) and node.id in self.values:
            return self._has_no_place(self.values[node.id])
        return all(map(self._has_no_place, ast.iter_child_nodes(node)))

    def named(self, name):
        """What a name of the script stands for."""
        return self.text(self.values[name]) if name in self.values else self._imported(name)

    def _imported(self, name, member=None):
        path, own = self.imported.get(name, (None, None))
        if path is None and member is None and name not in self.given:  # "from places import *"
            path, own = self.imported.get("*", (None, None))[0], name
        if path is None or (own is None) == (member is None):
            return None
        return _constants_at(path, self.opened[path]).named(own or member)

    def text_elsewhere(self, node):
        """Of "DATA" or "places.DATA", which a script beside this one says; None for everything else."""
        if isinstance(node, ast.Name) and node.id not in self.values:
            return self._imported(node.id)
        return self._imported(ast.unparse(node.value), node.attr) if isinstance(node, ast.Attribute) else None

    def called(self, node):
        """"os.path.join", whatever the script calls it."""
        names = []
        while isinstance(node, ast.Attribute):
            names.insert(0, node.attr)
            node = node.value
        return ".".join([self.modules.get(node.id, node.id)] + names) if isinstance(node, ast.Name) else ""

    def path_type(self, node):
        """What the script calls the class of a path object: "Path" for "Path(folder) / name"; None for texts."""
        if node not in self.path_types:
            self.path_types[node] = None  # of a name that stands for itself
            self.path_types[node] = self._path_type(node)
        return self.path_types[node]

    def _path_type(self, node):
        if isinstance(node, ast.Name):
            return self.path_type(self.values[node.id]) if node.id in self.values else None
        if isinstance(node, ast.BinOp) and isinstance(node.op, ast.Div):
            return self.path_type(node.left) or self.path_type(node.right)
        if isinstance(node, ast.Attribute) and node.attr == "parent":
            return self.path_type(node.value)
        if isinstance(node, ast.Call) and self.called(node.func) in _PATH_TYPES:
            return ast.unparse(node.func)
        if isinstance(node, ast.Call) and isinstance(node.func, ast.Attribute) and node.func.attr in _PATH_METHODS:
            return self.path_type(node.func.value)
        return None

    def _path_taken_apart(self, node):
        """A path object, or the text of one."""
        if isinstance(node, ast.Call) and self.called(node.func) in ("str", "os.fspath"):
            return (node.args, "".join) if len(node.args) == 1 and self.path_type(node.args[0]) else None
        if isinstance(node, ast.Name) or not self.path_type(node):
            return None
        pieces, put = getattr(node, "args", []), os.path.join
        if isinstance(node, ast.BinOp):
            pieces = [node.left, node.right]
        elif isinstance(node, ast.Attribute):
            pieces, put = [node.value], os.path.dirname
        elif self.called(node.func) not in _PATH_TYPES:
            pieces, put = [node.func.value] + pieces, _PATH_METHODS[node.func.attr]
        return pieces, lambda texts: _text_of_path(put(*texts))

    def _pieces(self, node):
        """What a text is put together from, and how; None for everything else."""
        if node not in self.pieces:
            self.pieces[node] = self._taken_apart(node)
        return self.pieces[node]

    def _taken_apart(self, node):
        if isinstance(node, ast.JoinedStr):
            return node.values, "".join
        if isinstance(node, ast.BinOp) and isinstance(node.op, ast.Add):
            return [node.left, node.right], "".join
        if isinstance(node, ast.BinOp) and isinstance(node.op, ast.Mod):
            template = self.text(node.left)
            return (_filled_by_sign(template, node.right), "".join) if template else None
        if isinstance(node, ast.Call) and isinstance(node.func, ast.Attribute) and node.func.attr == "format":
            template = self.text(node.func.value)
            return (_filled_by_call(template, node), "".join) if template else None
        if isinstance(node, ast.Call) and getattr(node.func, "attr", None) == "join" and len(node.args) == 1:
            texts = getattr(node.args[0], "elts", None)  # "'/'.join([folder, name])"
            if texts and self.text(node.func.value) is not None:
                return [piece for text in texts for piece in (node.func.value, text)][1:], "".join
        if isinstance(node, ast.Call) and not node.keywords and self.called(node.func) in _PATH_CALLS:
            return node.args, lambda texts: _PATH_CALLS[self.called(node.func)](*texts)
        if isinstance(node, ast.Call) and not node.keywords and getattr(node.func, "attr", None) in _TEXT_METHODS:
            pieces = [node.func.value] + node.args
            is_known = None not in map(self.text, pieces)
            return (pieces, lambda texts: getattr(texts[0], node.func.attr)(*texts[1:])) if is_known else None
        return self._path_taken_apart(node)

    def text(self, node):
        """None when only a run can tell."""
        if node not in self.known:
            self.known[node] = None  # of a name that stands for itself
            text = self._text(node)
            self.known[node] = text if text is None or len(text) < _LONGEST else None
        return self.known[node]

    def _text(self, node):
        if isinstance(node, ast.Constant):
            return node.value if isinstance(node.value, str) else None
        if isinstance(node, ast.FormattedValue):
            return self.text(node.value) if node.conversion == -1 and not node.format_spec else None
        if isinstance(node, ast.Name):
            if node.id == "__file__":
                return self.script
            return self.named(node.id)
        if isinstance(node, ast.Attribute) and not self._pieces(node):
            return _PLACES.get(ast.unparse(node)) or self.text_elsewhere(node)
        if isinstance(node, ast.Subscript) and isinstance(node.slice, ast.Constant):
            return self._part(node.value, node.slice.value)
        pieces = self._pieces(node)
        texts = [self.text(piece) for piece in pieces[0]] if pieces else [None]
        try:
            return None if None in texts else pieces[1](texts)
        except (TypeError, ValueError):
            return None

    def _part(self, node, place):
        """Of "sys.path[0]", where the script lies, and of a path that is cut in two."""
        if self.called(node) == "sys.path" and place == 0:
            return os.path.dirname(self.script)
        cut = _PATH_HALVES.get(self.called(node.func)) if isinstance(node, ast.Call) else None
        whole = self.text(node.args[0]) if cut and len(node.args) == 1 else None
        return cut(whole)[place] if whole is not None and place in (0, 1) else None

    def folder(self, node):
        """Where a path leads, as far as that is known before a run: the folder in "os.path.join(folder, name)"."""
        text = self.text(node)
        known = self._beginning(node) if text is None else re.split(_PATTERN, text)[0]
        return known[:known.rfind("/") + 1]

    def _beginning(self, node):
        pieces = self._pieces(node)
        if not pieces or not pieces[0]:
            return self.text(node) or ""
        known = list(itertools.takewhile(lambda text: text is not None, map(self.text, pieces[0])))
        rest = pieces[0][len(known):]
        if not known:
            return self._beginning(rest[0])
        return pieces[1](known) + ("/" if pieces[1] != "".join else "")

    def behind(self, node):
        """What follows that folder, as the script says it: "f'{name}.shp'". None where it cannot be cut off."""
        try:
            rest = self._rest(node, self.folder(node))
            return rest and ast.unparse(rest)
        except ValueError:  # quotes within quotes
            return None

    def _rest(self, node, folder):
        if isinstance(node, ast.JoinedStr):
            known = list(itertools.takewhile(lambda text: text is not None, map(self.text, node.values)))
            return known and ast.JoinedStr([ast.Constant("".join(known)[len(folder):])] + node.values[len(known):])
        if isinstance(node, ast.BinOp) and isinstance(node.op, ast.Add):
            known = self.text(node.left)
            if known == folder:
                return node.right
            left = self._rest(node.left, folder) if known is None else ast.Constant(known[len(folder):])
            return left and ast.BinOp(left, node.op, node.right)
        if isinstance(node, ast.BinOp) and isinstance(node.op, ast.Mod):
            template = self.text(node.left)
            is_cut = template.startswith(folder) and "%" not in folder
            return ast.BinOp(ast.Constant(template[len(folder):]), node.op, node.right) if is_cut else None
        if not isinstance(node, ast.Call):
            return None
        if getattr(node.func, "attr", None) == "format":
            template = self.text(node.func.value) or ""
            format_rest = ast.Attribute(ast.Constant(template[len(folder):]), "format")
            is_cut = template.startswith(folder) and not set("{}") & set(folder)
            return ast.Call(format_rest, node.args, node.keywords) if is_cut else None
        if self.called(node.func) != "os.path.join":
            return None
        known = list(itertools.takewhile(lambda piece: self.text(piece) is not None, node.args))
        rest = node.args[len(known):] if known else [self._rest(node.args[0], folder)] + node.args[1:]
        return rest[0] and (ast.Call(node.func, rest, []) if len(rest) > 1 else rest[0])

    def is_joined(self, node):
        return self._pieces(node) is not None

    def is_open_name(self, node):
        """Whether only a run can tell the text, but that it has no folder: "'lots_%d' % number"."""
        node = self.values.get(node.id, node) if isinstance(node, ast.Name) else node
        if not self.is_joined(node) or self.text(node) is not None:
            return False
        return not any(map(self._has_folder, ast.walk(node)))

    def _has_folder(self, part):
        if isinstance(part, ast.Call):
            return self.called(part.func) in _PATH_CALLS.keys() - {"os.path.basename"} or bool(self.path_type(part))
        return isinstance(part, (ast.Constant, ast.Name)) and bool(re.search(r"[/\\]|^%\w+%", self.text(part) or ""))


# --- Findings -----------------------------------------------------------------------------------------------------


def _set_workspaces(nodes):
    """What is given to settings of that name."""
    return [node.value for node in nodes if isinstance(node, ast.Assign) for target in node.targets
            if isinstance(target, ast.Attribute) and target.attr.lower() == "workspace"]


class _Reader(ast.NodeVisitor):
    """Goes through a script in its order."""

    def __init__(self, tree, text, name, copy):
        self.places, self.name, self.copy = _Places(text), name, copy
        self.findings = []
        self.variables, self.meanings = {}, {}  # by their names, and by what they stand for
        self.numbers = itertools.count(1)
        self.constants = _Constants(tree, name)
        self.assigned = {}  # what the script's names stand for: their last texts
        self.returned = collections.defaultdict(list)  # paths that functions put together, by the functions' names
        self.function = ""  # that is read now
        self.marked = {}  # lists of findings, and what they have been marked with
        self.modules, self.members, self.environments = set(), {}, set()
        self.workspace = self.scratch = ""  # in effect; empty where only a run can tell
        nodes = list(ast.walk(tree))
        self.only_workspace = self._only_workspace(nodes)
        self.setting_functions = self._setting_functions(nodes)
        self.listed = None  # the finding of the workspace
        self.lists_all = False  # or whichever is in effect there
        self.is_piece = False  # of a text that is told as a whole
        self.has_begun = False  # the first piece of one whose beginning is told
        self.names = {node.id for node in nodes if isinstance(node, ast.Name)}
        self.names |= {alias.asname or alias.name for node in nodes
                       if isinstance(node, (ast.Import, ast.ImportFrom)) for alias in node.names}
        self.visit(tree)
        for finding in self.findings:
            if self.lists_all and finding.get("isWorkspace"):
                finding["isListed"] = True

    # What stands in an f-string has no place of its own.
    def visit_JoinedStr(self, node):
        if not self._add_joined(node):
            for name in ast.walk(node):
                if isinstance(name, ast.Name):
                    self.visit_Name(name)

    def visit_BinOp(self, node):
        self._visit_pieces(node, [node.left, node.right])

    def visit_Attribute(self, node):
        if self.constants.is_joined(node):
            self._visit_pieces(node, [node.value])
        else:
            self.generic_visit(node)

    def _visit_pieces(self, node, pieces):
        before = self.is_piece, self.has_begun
        self.is_piece = self.is_piece or self._add_joined(node)
        for index, piece in enumerate(pieces):
            self.has_begun = index == 0 and self.constants.is_joined(node)
            self.visit(piece)
        self.is_piece, self.has_begun = before

    def _add_joined(self, node):
        """A text that is put together is one like others, when the script says all of it. Answers whether it does."""
        if self.is_piece or not self.constants.is_joined(node):
            return False
        text = self.constants.text(node)
        if text is None and self.has_begun:
            return False
        if text is None or re.search(_PATTERN, text):
            folder = self.constants.folder(node)
            if os.path.isabs(folder) or folder.startswith(_PLACES[_PACKAGE]):
                begins = self._finding(node, folder, begins=True)
                behind = self.constants.behind(node) if text is None else None
                if behind:  # another folder can take its place
                    begins.update(behind=behind, oldVariable=ast.unparse(node))
                    node.finding = begins
                self.findings.append(begins)
            return False
        if not (self.constants.script + "/").startswith(text.rstrip("/") + "/"):  # where it lies itself
            path_type = self.constants.path_type(node)
            self._add_text(node, text, joined=True, **({"pathType": path_type} if path_type else {}))
        return True

    def visit_Name(self, node):
        """Who does more with a text than to hand it on minds what it says."""
        if isinstance(node.ctx, ast.Load) and not self.is_piece:
            self._mark(self.assigned.get(node.id, []), "isSaid", True)

    def _visit_handed_on(self, node):
        if not isinstance(node, ast.Name):
            self.visit(node)

    def visit_match_case(self, node):
        for child in ([node.guard] if node.guard else []) + node.body:
            self.visit(child)

    def _visit_body(self, node):
        body = node.body
        is_text = body and isinstance(body[0], ast.Expr) and isinstance(body[0].value, ast.Constant)
        if is_text and isinstance(body[0].value.value, str):
            body[0].value.value = None  # the documentation
        self.generic_visit(node)

    visit_Module = visit_ClassDef = _visit_body

    # --- which workspace is in effect

    def _only_workspace(self, nodes):
        """The one that the script ever sets; empty when there are several."""
        values = _set_workspaces(nodes)
        return self.constants.text(values[0]) or "" if len(values) == 1 else ""

    @staticmethod
    def _setting_functions(nodes):
        """The names of the script's functions, when one of them sets a workspace: they may call each other."""
        functions = [node for node in nodes if isinstance(node, (ast.FunctionDef, ast.AsyncFunctionDef))]
        is_set = any(_set_workspaces(ast.walk(function)) for function in functions)
        return {function.name for function in functions} if is_set else set()

    def _visit_function(self, node):
        """It runs when it is called, in whatever workspace is set then."""
        before, outer = (self.workspace, self.listed), self.function
        self.workspace, self.listed, self.function = self.only_workspace, None, node.name
        self._visit_body(node)
        self.function = outer
        if self.listed is None:
            self.workspace, self.listed = before
        else:
            self.workspace, self.listed = self.only_workspace, None

    visit_FunctionDef = visit_AsyncFunctionDef = _visit_function

    def visit_Return(self, node):
        self.generic_visit(node)
        self._return(self.function, node.value)

    def _return(self, function, value):
        self.returned[function] += [text for text in self._texts(value) if text.get("begins")]

    def _visit_branches(self, *branches):
        """One of them runs: behind them only what all have set is known."""
        before, ends = (self.workspace, self.listed), []
        for branch in branches:
            self.workspace, self.listed = before
            for node in branch:
                self.visit(node)
            ends.append((self.workspace, self.listed))
        is_same = len({workspace for workspace, _ in ends}) == 1
        self.workspace, self.listed = ends[0] if is_same else (self.only_workspace, None)

    def visit_If(self, node):
        self.visit(node.test)
        self._visit_branches(node.body, node.orelse)

    def visit_For(self, node):
        self.visit(node.target)
        self._visit_handed_on(node.iter)
        if isinstance(node.target, ast.Name):
            self.assigned[node.target.id] = self._texts(node.iter)
        self._visit_branches(node.body, [])
        self._visit_branches(node.orelse, [])

    visit_AsyncFor = visit_For

    def visit_While(self, node):
        self.visit(node.test)
        self._visit_branches(node.body, [])
        self._visit_branches(node.orelse, [])

    def visit_Try(self, node):
        self._visit_branches(node.body + node.orelse, *([handler] for handler in node.handlers))
        for child in node.finalbody:
            self.visit(child)

    visit_TryStar = visit_Try

    def visit_Constant(self, node):
        if isinstance(node.value, str):
            self._add_text(node, node.value)

    def _add_text(self, node, text, **more):
        finding = self._finding(node, text, **more)
        if self.is_piece:
            finding["isPiece"] = True
        if text and len(text) < _LONGEST and "\n" not in text and "\0" not in text:
            # A name without a folder means other data in another workspace.
            meaning = text if os.path.isabs(text) else (text, self.workspace, self.scratch)
            if meaning not in self.meanings:
                name = self.meanings[meaning] = self._unused_name()
                self.variables[name] = dict(self._finding(node, text), length=-1, newVariable=name)
                self.findings.append(self.variables[name])
            finding["variable"] = self.meanings[meaning]
        node.finding = finding
        self.findings.append(finding)

    def _finding(self, node, text, **more):
        return dict(self.places.of(node), text=text, workspace=self.workspace, scratch=self.scratch,
                    script=self.name, **more)

    def _unused_name(self):
        return next(name for name in map("package_data_%d".__mod__, self.numbers) if name not in self.names)

    # --- what the module "tovask" is called, and its members

    def visit_Import(self, node):
        for alias in node.names:
            if alias.name == "tovask":
                self.modules.add(alias.asname or alias.name)
            else:
                self._add_import(alias, 0, alias.name.split("."))

    def visit_ImportFrom(self, node):
        parts = _parts_of(node)
        if node.module == "tovask" and not node.level:
            for alias in node.names:
                if alias.name == "env":
                    self.environments.add(alias.asname or "env")
                else:
                    self.members[alias.asname or alias.name] = alias.name
            return
        for alias in node.names:
            self._add_import(alias, node.level, parts + ([] if alias.name == "*" else [alias.name]))

    def _add_import(self, alias, level, parts):
        """Modules that lie beside the script, with the packages around them."""
        own = os.path.dirname(os.path.abspath(self.name))
        known = {finding["text"] for finding in self.findings if finding.get("import")}
        for file in _module_files(self.name, level, parts, self.constants.folders):
            if file not in known:
                copy = os.path.join(os.path.dirname(os.path.abspath(self.copy)), os.path.relpath(file, own))
                self.findings.append(self._finding(alias, file, newValue=os.path.normpath(copy), **{"import": True}))

    def _member(self, node):
        """The name of a member of the geoprocessor, and its place; None for everything else."""
        if isinstance(node, ast.Name) and node.id in self.members:
            return self.members[node.id]
        if isinstance(node, ast.Attribute) and isinstance(node.value, ast.Name) and node.value.id in self.modules:
            return node.attr
        return None

    def _setting(self, node):
        if isinstance(node, ast.Attribute):
            is_name = isinstance(node.value, ast.Name) and node.value.id in self.environments
            if is_name or self._member(node.value) == "env":
                return node.attr.lower()
        return None

    def _file_of(self, node):
        """The file that a call opens, and the mode that it does so in."""
        called, named = self.constants.called(node.func), {keyword.arg: keyword.value for keyword in node.keywords}
        if isinstance(node.func, ast.Attribute) and self.constants.path_type(node.func.value):
            mode = self.constants.text(named.get("mode", node.args[0] if node.args else _UNKNOWN)) or "r"
            modes = {"open": mode, "read_text": "r", "read_bytes": "r", "write_text": "w", "write_bytes": "w"}
            return (node.func.value, modes[node.func.attr]) if node.func.attr in modes else (None, "")
        if called in ("open", "io.open", "codecs.open"):
            mode = self.constants.text(named.get("mode", node.args[1] if len(node.args) > 1 else _UNKNOWN)) or "r"
            return node.args[0] if node.args else named.get("file"), mode
        if called == "logging.FileHandler":
            return node.args[0] if node.args else named.get("filename"), "a"
        return named.get("filename") if called == "logging.basicConfig" else None, "a"

    # --- what texts are for

    def _texts(self, node):
        """The findings of the texts that an expression stands for."""
        if isinstance(node, (ast.List, ast.Tuple)):
            return list({id(finding): finding for item in node.elts for finding in self._texts(item)}.values())
        if isinstance(node, (ast.ListComp, ast.GeneratorExp)):
            return self._texts(node.elt)
        if isinstance(node, ast.Name) and node.id in self.assigned:
            return self.assigned[node.id]
        function = node.func if isinstance(node, ast.Call) else node  # or a property
        name = getattr(function, "attr", getattr(function, "id", None))
        if name in self.returned and not hasattr(node, "finding"):
            return self.returned[name]
        return [node.finding] if hasattr(node, "finding") else []

    def _given(self, argument):
        """The findings of an argument. What a neighbour says of it is told here: only here it is known what for."""
        text = None if self._texts(argument) else self.constants.text_elsewhere(argument)
        if text:
            self._add_text(argument, text, joined=True)
        return self._texts(argument)

    def _mark(self, findings, mark, value):
        """The first one stays."""
        if self._is_new(findings, mark):
            for finding in findings:
                for place in (finding, self.variables.get(finding.get("variable"), {})):
                    place.setdefault(mark, value)

    def _use(self, findings, use):
        """The calls that they are given to, in their order."""
        if self._is_new(findings, tuple(use.values())):
            for finding in findings:
                for place in (finding, self.variables.get(finding.get("variable"), {})):
                    place.setdefault("uses", []).append(use)

    def _is_new(self, findings, mark):
        """Lists of texts can be long, and used again and again."""
        _, before = self.marked.setdefault(id(findings), (findings, set()))
        is_new = mark not in before
        before.add(mark)
        return is_new

    def visit_Assign(self, node):
        first = len(self.findings)
        self._visit_handed_on(node.value)
        if _declares(node) and self.name.lower().endswith(".pyt"):
            for finding in self.findings[first:]:
                finding["declared"] = True
        texts = self._texts(node.value)
        for target in node.targets:
            setting = self._setting(target)
            if setting:
                texts = [text for text in texts if not text.get("begins")]
            if setting == "workspace" and not texts and self.constants.text(node.value):
                self._add_text(node.value, self.constants.text(node.value), joined=True)
                texts = self._texts(node.value) or [self.findings[-1]]
            if isinstance(target, ast.Name) and isinstance(node.value, ast.Lambda):
                self._return(target.id, node.value.body)
            elif isinstance(target, ast.Name):
                self._assign(target.id, texts)
            elif isinstance(target, ast.Tuple) and isinstance(node.value, ast.Tuple):
                for name, value in _values_of(target, node.value).items():
                    self._assign(name, self._texts(value))
            elif setting in ("workspace", "scratchworkspace") and texts:
                is_workspace = setting == "workspace"
                for text in texts:  # its own place alone: the same text may be data elsewhere
                    text["isWorkspace" if is_workspace else "isScratch"] = True
                    self._drop_variable(text)
                if is_workspace and len(texts) > 1:  # one after the other
                    self.workspace, self.listed = "", None
                elif is_workspace:
                    self.workspace, self.listed = texts[-1]["text"], texts[-1]
                else:
                    self.scratch = texts[-1]["text"]
            else:
                if setting == "workspace":  # somebody gives it to the script
                    self.workspace, self.listed = "", None
                self.visit(target)

    def _assign(self, name, texts):
        self._mark(texts, "oldVariable", name)
        if name not in self.constants.read:
            self._mark(texts, "unread", True)
        self.assigned[name] = texts

    def _drop_variable(self, finding):
        """When nothing else in the script so far means the same."""
        variable = self.variables.get(finding.get("variable"))
        others = [f for f in self.findings if f.get("variable") == finding.get("variable") and f is not variable
                  and not (f.get("isWorkspace") or f.get("isScratch") or f.get("isToolbox"))]
        if variable is not None and not others:
            self.findings.remove(variable)
            del self.variables[finding["variable"]]
            self.meanings = {meaning: name for meaning, name in self.meanings.items() if name in self.variables}

    def visit_Call(self, node):
        if self._is_package_path(node):
            source = " ".join(ast.unparse(node).split())
            place = "/".join(str(part.value) for part in node.args[1:])
            return self._add_text(node, source.replace(", ", ",", 1), inPackage=place)
        function = self.constants.called(node.func)
        if function in _ADD_FOLDER and node.args and self.constants.lies_with_script(node.args[-1]):
            return None  # it is there, too
        if function in ("importlib.import_module", "__import__") and node.args and self.constants.text(node.args[0]):
            self._add_import(node, 0, self.constants.text(node.args[0]).split("."))
        pieces = [node.func] + node.args + [keyword.value for keyword in node.keywords]
        if self._member(node.func) or self._file_of(node)[0] is not None:
            pieces = [piece for piece in pieces if not isinstance(piece, ast.Name)]
        self._visit_pieces(node, pieces)
        if getattr(node.func, "id", getattr(node.func, "attr", None)) in self.setting_functions:
            self.workspace, self.listed = self.only_workspace, None
        member = self._member(node.func)
        if member is None:
            file, mode = self._file_of(node)
            if file is not None:
                self._mark(self._given(file), "isWritten", bool(set(mode) & set("wax")))  # the first time counts
                if set(mode) & set("wax+"):
                    self._mark(self._given(file), "isChanged", True)
            return None
        if member.lower() in _LISTING and self.listed:
            self.listed["isListed"] = True
        elif member.lower() in _LISTING:
            self.lists_all = True
        if member.lower() == "addtoolbox":
            for text in [text for argument in node.args for text in self._texts(argument)]:
                text["isToolbox"] = True
                self._drop_variable(text)
            return None
        end = node.func.end_col_offset - len(node.func.attr.encode()) if isinstance(node.func, ast.Attribute) else None
        called = self._finding(node.func, member, called=member, isName=end is None,
                               arguments=len(node.args) + len(node.keywords))
        if end is not None:
            called["line"] = called["endLine"]
            called["column"] = self.places.column(node.func.end_lineno, end)
        called["length"] = called["endColumn"] - called["column"]
        self.findings.append(called)
        uses = [({"member": member, "argument": index}, argument) for index, argument in enumerate(node.args)]
        uses += [({"member": member, "name": keyword.arg}, keyword.value) for keyword in node.keywords if keyword.arg]
        for use, argument in uses:
            self._use(self._given(argument), use)
            if self.constants.is_open_name(argument):
                self.findings.append(self._finding(argument, "", isOpen=True, oldVariable=ast.unparse(argument),
                                                   uses=[use]))
            if hasattr(argument, "finding") and member.lower() not in ("createscratchname", "createuniquename"):
                argument.finding["isArgument"] = True  # tools know what "%scratchGDB%" means
        return None

    @staticmethod
    def _is_package_path(node):
        return (isinstance(node.func, ast.Attribute) and node.func.attr == "join" and node.args
                and isinstance(node.args[0], ast.Attribute) and ast.unparse(node.args[0]) == _PACKAGE
                and ast.unparse(node.func) == "os.path.join"
                and all(isinstance(argument, ast.Constant) for argument in node.args[1:]))


@functools.lru_cache(maxsize=64)
def _reader(text, name, copy):
    return _Reader(ast.parse(text, name), text, name, copy)


def _findings(text, name, copy):
    known = _reader(text, name, copy)
    if any(_written_at(path) != time for path, time in known.constants.opened.items()):
        _reader.cache_clear()
    return _reader(text, name, copy).findings


def parse(name, source, isText):
    """`source`: the script's text, or a file: its copy, which need not be there yet."""
    text = source if isText else _read(source if os.path.exists(source) else name)[0]
    return {"text": None if isText else text, "findings": _findings(text, name, name if isText else source)}


# --- Changed scripts ----------------------------------------------------------------------------------------------


@functools.lru_cache(maxsize=1024)
def _is_expression(value):
    """Whether a new value is meant as it stands, and not as a text."""
    try:
        tree = ast.parse(value, mode="eval").body
    except (SyntaxError, ValueError):
        return False
    if isinstance(tree, ast.Constant):
        return isinstance(tree.value, str)
    return value.startswith(("os.path.join(tovask.env.", "sys.path[0]", "tovask.env."))


def _first_statement(tree):
    """Behind the documentation and what Python wants to have first."""
    for index, node in enumerate(tree.body):
        is_text = index == 0 and isinstance(node, ast.Expr) and isinstance(node.value, ast.Constant)
        if not is_text and not (isinstance(node, ast.ImportFrom) and node.module == "__future__"):
            return min([node.lineno] + [decorator.lineno for decorator in getattr(node, "decorator_list", [])])
    return None


def _declares(node):
    """Whether a statement says something of a Python toolbox: a plain literal, which is read and never run."""
    return (isinstance(node, ast.Assign) and len(node.targets) == 1 and isinstance(node.targets[0], ast.Name)
            and node.targets[0].id in ("toolbox", "tools"))


def _as_declared(value):
    """The literal for what scripts say as "os.path.join(tovask.env.packageWorkspace,'roads.shp')"."""
    if not value.startswith("os.path.join(" + _PACKAGE):
        return value
    return ascii("/".join(["%packageWorkspace%"] + [part.value for part in ast.parse(value).body[0].value.args[1:]]))


def _for_python(value):
    """The expression for "%scratchFolder%/run.log": Python itself does not know what that means."""
    for place, name in _SCRATCH.items():
        if value == name:
            return place
        if value.startswith(name + "/"):
            return "os.path.join(%s,%s)" % (place, ascii(value[len(name) + 1:]))
    return value


def _outermost(changed):
    """Without the pieces of texts that are replaced as a whole."""
    kept, end = [], (0, 0)
    for finding, value in sorted(changed, key=lambda c: (c[0]["line"], c[0]["column"], -c[0]["endLine"], -c[0]["endColumn"])):
        if (finding["line"], finding["column"]) >= end:
            kept.append((finding, value))
            end = (finding["endLine"], finding["endColumn"])
    return kept


def rebuild(text, findings):
    """The text with the new values of the findings in their places."""
    lines, changed = text.split("\n"), []
    starts = list(itertools.accumulate((len(line) + 1 for line in lines), initial=0))
    values = {f["newVariable"]: f["newValue"] for f in findings if f["length"] == -1 and f.get("newValue")}
    for finding in findings:
        value = finding.get("newValue") or values.get(finding.get("variable"))
        if finding["length"] == -1 or finding.get("import") or not value:
            continue
        if finding.get("declared"):
            value = _as_declared(value)
        if not finding.get("declared") and not finding.get("isArgument"):
            value = _for_python(value)
        if finding.get("isName"):  # which the script has not imported
            value = "tovask." + value
        is_code = finding.get("called") or _is_expression(value)
        code = value if is_code else ascii(value)
        if finding.get("begins"):
            code = code[:-1] if code.startswith("os.path.join(") else "os.path.join(" + code
            code += ",%s)" % finding["behind"]
        changed.append((finding, "%s(%s)" % (finding["pathType"], code) if finding.get("pathType") else code))
    changed = _outermost(changed)
    needed = any(re.match(r"([\w.]+\()?(os|sys|tovask)\.", value) for _, value in changed)
    first = _first_statement(ast.parse(text)) if needed else None
    pieces, done = [], 0  # the new text so far, and how much of the old one is in it
    if first and lines[first - 1] != _MODULES:
        done = starts[first - 1]
        pieces += [text[:done], _MODULES, "\n"]
    for finding, value in changed:
        pieces += [text[done:starts[finding["line"] - 1] + finding["column"]], value]
        done = starts[finding["endLine"] - 1] + finding["endColumn"]
    result = "".join(pieces) + text[done:]
    ast.parse(result)
    return result


# --- Toolboxes ----------------------------------------------------------------------------------------------------


def toolbox(path):
    """What a Python toolbox says of itself: the values of "toolbox" and "tools", which are plain literals."""
    said = {"toolbox": {}, "tools": []}
    for node in ast.parse(_read(path)[0], path).body:
        if _declares(node):
            said[node.targets[0].id] = ast.literal_eval(node.value)
    try:
        json.dumps(said, allow_nan=False)
    except TypeError:
        raise ValueError("it says more of itself than texts, numbers, lists and dictionaries") from None
    return said


# --- Requests -----------------------------------------------------------------------------------------------------

_REQUESTS = {
    "parse": lambda r: parse(r["name"], r["source"], r["isText"]),
    "read": lambda r: _read(r["path"])[0],
    "write": lambda r: _write(r["path"], r["text"], r["like"]),
    "rebuild": lambda r: rebuild(r["text"], r["findings"]),
    "toolbox": lambda r: toolbox(r["path"]),
}


def _answer(line):
    request = json.loads(line)
    try:
        return {"answer": _REQUESTS[request["do"]](request)}
    except SyntaxError as error:
        return {"error": error.msg, "line": error.lineno or 0}
    except (ValueError, RecursionError, MemoryError) as error:  # what is no text, or nested too deep
        return {"error": str(error) or type(error).__name__, "line": 0}
    except OSError as error:
        return {"error": error.strerror or str(error), "line": 0}


def _talk():
    talk = socket.socket(fileno=0).makefile("rwb")
    for line in talk:
        talk.write(json.dumps(_answer(line)).encode("ascii") + b"\n")
        talk.flush()


def main():
    """With room for expressions that are nested as deep as Python itself can run them."""
    sys.setrecursionlimit(100000)
    threading.stack_size(256 << 20)
    worker = threading.Thread(target=_talk)
    worker.start()
    worker.join()


if __name__ == "__main__":
    main()
