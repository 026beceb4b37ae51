"""Texts that a script puts together, as far as they can be told without running it."""
import ast
import collections
import copy
import functools
import itertools
import os
import re
import string

from givenanew import take_apart
from knownnames import LONGEST, PATTERN, PLACES, SIGN
from neighbours import changed_at, module_files, parts_of
from scriptfiles import read

PATH_CALLS = {"os.path." + name: getattr(os.path, name)
              for name in ("abspath", "basename", "dirname", "join", "normpath", "realpath")}

_PATH_HALVES = {"os.path.split": os.path.split, "os.path.splitext": os.path.splitext}  # "split(path)[0]"
ADD_FOLDER = ("sys.path.append", "sys.path.insert")  # where modules are looked for, too
_TEXT_METHODS = ("lower", "lstrip", "replace", "rstrip", "strip", "upper")

# The same with objects: "Path(folder) / name".
PATH_TYPES = ("pathlib.Path", "pathlib.PurePath")
_PATH_METHODS = {"joinpath": os.path.join, "resolve": os.path.realpath, "absolute": os.path.abspath}


def name_of(node):
    return getattr(node, "id", getattr(node, "attr", None))


def names_in(node):
    return {name_of(part) for part in ast.walk(node)} - {None}


def _text_of_path(text):
    parts = [part for part in text.split("/") if part not in ("", ".")]
    return "/" * text.startswith("/") + "/".join(parts) or "."


UNKNOWN = ast.Constant(None)
GAP = "{}"  # in a template: what only a run knows
_DATE = r"%[-_^#]?[a-zA-Z]"
_LARGEST = 500  # parts of what a function answers
_DEFAULTS = ("os.environ.get", "os.getenv")
_CHANGES = ("append", "clear", "extend", "insert", "pop", "remove", "reverse", "sort")  # of lists
_OWN_PLACES = ("sys.argv", "sys.path", "inspect.currentframe")
_OWN_FILES = ("inspect.getfile", "inspect.getsourcefile", "inspect.getabsfile")
CUTTING = ("split", "rsplit", "partition", "rpartition")
_DEEPEST = 8  # functions that call others


def _filled_by_sign(template, values):
    """The pieces of "'%s/%s.shp' % (folder, name)"."""
    given = list(values.elts) if isinstance(values, ast.Tuple) else [values]
    texts = re.split("(%s[a-zA-Z%%])" % SIGN, template)
    if len(given) != sum(text != "%%" for text in texts[1::2]):
        given = []
    pieces = []
    for place, text in enumerate(texts):
        if place % 2 == 0 or text == "%%":
            pieces.append(ast.Constant(text if place % 2 == 0 else "%"))
        else:
            value = given.pop(0) if given else UNKNOWN
            pieces.append(value if text == "%s" else UNKNOWN)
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
                pieces.append(UNKNOWN if form or conversion else given.get(name, UNKNOWN))
    except ValueError:  # it is no template
        return [UNKNOWN]
    return pieces


def values_of(target, value):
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


def separate(tree):
    """Gives the arguments of functions names of their own, where the module calls something else like them."""
    functions = [node for node in ast.walk(tree) if isinstance(node, (ast.FunctionDef, ast.AsyncFunctionDef, ast.Lambda))]
    inner = {part for function in functions for part in ast.walk(function)}
    outer = {node.id for node in ast.walk(tree)
             if isinstance(node, ast.Name) and isinstance(node.ctx, ast.Store) and node not in inner}
    for function in functions:
        arguments = [node for node in ast.walk(function.args) if isinstance(node, ast.arg) and node.arg in outer]
        names = {node.arg: "%s@%d" % (node.arg, function.lineno) for node in arguments}
        for node in arguments:
            node.arg = names[node.arg]
        body = function.body if isinstance(function.body, list) else [function.body]
        for node in (part for statement in body if names for part in ast.walk(statement)):
            if isinstance(node, ast.Name):
                node.id = names.get(node.id, node.id)
    return take_apart(tree)


class _Given(ast.NodeTransformer):
    """Puts what a function is given in the places of its arguments: a copy in each, or one would be put into itself."""

    def __init__(self, values):
        self.values = values

    def visit_Name(self, node):
        return copy.deepcopy(self.values[node.id]) if node.id in self.values else node


def _answer_in(body, functions):
    """What a function returns that only names things before, without these names; None for others. Those with several
    steps call no other `functions`: answers within answers would grow without end."""
    given = {}
    for step in body:
        if isinstance(step, ast.Expr) and isinstance(step.value, ast.Constant):
            continue
        is_named = isinstance(step, ast.Assign) and len(step.targets) == 1 and isinstance(step.targets[0], ast.Name)
        if not (is_named or isinstance(step, ast.Return)) or not step.value:
            return None
        whole = _Given(given).visit(copy.deepcopy(step.value))
        if len(list(itertools.islice(ast.walk(whole), _LARGEST))) == _LARGEST:
            return None
        if not is_named:
            return None if given and names_in(whole) & functions else whole
        given[step.targets[0].id] = whole
    return None


def _functions_in(tree):
    """Those whose answer is one expression, with their arguments: "def up(path): return os.path.dirname(path)"."""
    functions = {node.name for node in ast.walk(tree) if isinstance(node, ast.FunctionDef)}
    for node in ast.walk(tree):
        if isinstance(node, ast.FunctionDef):
            if answer := _answer_in(node.body, functions):
                yield node.name, (node.args, answer)
        elif isinstance(node, ast.Assign) and isinstance(node.value, ast.Lambda) and isinstance(node.targets[0], ast.Name):
            yield node.targets[0].id, (node.value.args, node.value.body)


class Constants:
    """What expressions stand for, as far as the script says it: "base + '/roads.shp'" where "base" is one text."""

    def __init__(self, tree, script, own_places=None):
        """`own_places`: names that stand for the script's path where nobody knows better. Who gives them wants to know
        also what the script's own functions answer, and what its lists hold."""
        self.script = os.path.abspath(script)
        self.own_places = own_places or set()
        self.follows_names = own_places is not None
        self.functions = dict(_functions_in(tree)) if self.follows_names else {}
        self.answers, self.depth = {}, 0
        self.values, self.modules = {}, {}
        self.imported, self.opened = {}, {}  # names, and modules, of scripts beside it; when these were written
        self.known, self.pieces, self.path_types, self.placeless = {}, {}, {}, {}  # by their expressions
        self.templates, self.lists = {}, {}
        self.changed = set()  # lists that do not stay as they are given
        given, imports, folders = collections.Counter(), [], []
        for node in ast.walk(tree):
            if isinstance(node, ast.Name):
                given[node.id] += not isinstance(node.ctx, ast.Load)
            elif isinstance(node, ast.arg):
                given[node.arg] += 1
            elif getattr(node, "attr", None) in _CHANGES or isinstance(getattr(node, "ctx", None), (ast.Store, ast.Del)):
                self.changed.add(getattr(getattr(node, "value", None), "id", None))  # "parts.append(…)" and "parts[0] = …"
            elif isinstance(node, ast.Assign) and len(node.targets) == 1:
                self.values.update(values_of(node.targets[0], node.value))
            elif isinstance(node, ast.Import):
                self.modules.update({alias.asname: alias.name for alias in node.names if alias.asname})
                imports += [(alias.asname or alias.name, 0, alias.name.split(".")) for alias in node.names]
            elif isinstance(node, ast.ImportFrom) and node.module in ("importlib", "os", "os.path", "pathlib"):
                self.modules.update({alias.asname or alias.name: node.module + "." + alias.name for alias in node.names})
            elif isinstance(node, ast.ImportFrom):
                for alias in node.names:
                    given[alias.asname or alias.name] += 1
                    imports.append((alias.asname or alias.name, node.level, parts_of(node), alias.name))
            elif isinstance(node, ast.Call) and self.called(node.func) in ADD_FOLDER and node.args:
                folders.append(node.args[-1])
        self.given = set(given)
        self.values = {name: value for name, value in self.values.items() if given[name] == 1}
        for name, value in self.values.items() if self.follows_names else ():  # "up = os.path.dirname"
            if isinstance(value, (ast.Attribute, ast.Name)) and self.called(value) in PATH_CALLS:
                self.modules[name] = self.called(value)
        self.folders = [self.text(folder) for folder in folders if self.lies_with_script(folder)]
        for each in imports:
            self._import(*each)
        self.imported = {name: place for name, place in self.imported.items() if given[name] < 2}

    def _import(self, name, level, parts, member=None):
        """`member`: of the module, or a module in the package; None for "import places"."""
        files = module_files(self.script, level, parts, self.folders) if parts else []
        inner = module_files(self.script, level, parts + [member], self.folders) if member else []
        if len(inner) > len(files):
            files, member = inner, None
        if files and files[-1] != self.script:
            self.opened[files[-1]] = changed_at(files[-1])
            self.imported[name] = files[-1], member

    def lies_with_script(self, node):
        """Whether the script tells a folder as seen from itself: one beside it, or beside its own folder."""
        text = self.text(node)
        way = os.path.relpath(text, os.path.dirname(self.script)) if text and os.path.isabs(text) else "../.."
        return not way.startswith("../..") and self._has_no_place(node)

    def _has_no_place(self, node):
        if node not in self.placeless:
            self.placeless[node] = True  # of a name that stands for itself
            self.placeless[node] = self._names_no_place(node)
        return self.placeless[node]

    def _names_no_place(self, node):
        if isinstance(node, ast.Constant):
            return not (isinstance(node.value, str) and os.path.isabs(node.value))
        if isinstance(node, ast.Name) and node.id in self.values:
            return self._has_no_place(self.values[node.id])
        return all(map(self._has_no_place, ast.iter_child_nodes(node)))

    def is_own(self, node, seen=()):
        """Whether a script tells a path as seen from itself."""
        for part in ast.walk(node):
            name = getattr(part, "id", None)
            if name == "__file__" or name in self.own_places or (isinstance(part, ast.Attribute) and self.called(part) in _OWN_PLACES):
                return True
            if name in self.values and name not in seen and self.is_own(self.values[name], (*seen, name)):
                return True
            if self.answer_of(part) and len(seen) < _DEEPEST and self.is_own(self.answer_of(part), (*seen, "()")):
                return True
            place, own = self.imported.get(name, (None, None))
            own = own or (part.attr if isinstance(part, ast.Attribute) else None)
            if isinstance(part, ast.Attribute) and isinstance(part.value, ast.Name):
                place = self.imported.get(part.value.id, (None, None))[0]
            if place and own and _constants_at(place, self.opened[place]).says_own(own):
                return True
        return False

    def says_own(self, name):
        return name in self.values and self.is_own(self.values[name], (name,))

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
        if isinstance(node, ast.Attribute) and node.attr in ("parent", "parents"):
            return self.path_type(node.value)
        if isinstance(node, ast.Subscript) and getattr(node.value, "attr", None) == "parents":
            return self.path_type(node.value)
        if isinstance(node, ast.Call) and self.called(node.func) in PATH_TYPES:
            return ast.unparse(node.func)
        if isinstance(node, ast.Call) and isinstance(node.func, ast.Attribute) and node.func.attr in _PATH_METHODS:
            return self.path_type(node.func.value)
        return None

    def _path_taken_apart(self, node):
        """A path object, or the text of one."""
        if isinstance(node, ast.Call) and self.called(node.func) in ("str", "os.fspath"):
            is_path = len(node.args) == 1 and (self.path_type(node.args[0]) or self.text_elsewhere(node.args[0]))
            return (node.args, "".join) if is_path else None
        if isinstance(node, (ast.Name, ast.Subscript)) or getattr(node, "attr", None) == "parents" or not self.path_type(node):
            return None
        pieces, put = getattr(node, "args", []), os.path.join
        if isinstance(node, ast.BinOp):
            pieces = [node.left, node.right]
        elif isinstance(node, ast.Attribute):
            pieces, put = [node.value], os.path.dirname
        elif self.called(node.func) not in PATH_TYPES:
            pieces, put = [node.func.value] + pieces, _PATH_METHODS[node.func.attr]
        return self._spread(pieces), lambda texts: _text_of_path(put(*texts))

    def _pieces(self, node):
        """What a text is put together from, and how; None for everything else."""
        if node not in self.pieces:
            self.pieces[node] = self._taken_apart(node)
        return self.pieces[node]

    def _spread(self, arguments):
        """Those of "join(HERE, *PARTS)"."""
        pieces = [[each] if not isinstance(each, ast.Starred) else self.items(each.value) or [each] for each in arguments]
        return [piece for each in pieces for piece in each]

    def items(self, node):
        """What a list holds: "[HERE, 'data']", "path.split('/')[:-2]", "Path(path).parts". None when only a run can tell."""
        if node not in self.lists:
            self.lists[node] = None  # of a name that stands for itself
            self.lists[node] = self._items(node)
        return self.lists[node]

    def _items(self, node):
        if isinstance(node, ast.Name):
            is_known = self.follows_names and node.id in self.values and node.id not in self.changed
            return self.items(self.values[node.id]) if is_known else None
        if isinstance(node, (ast.List, ast.Tuple)):
            return self._spread(node.elts)
        if isinstance(node, ast.BinOp) and isinstance(node.op, ast.Add):
            halves = self.items(node.left), self.items(node.right)
            return None if None in halves else halves[0] + halves[1]
        if isinstance(node, ast.Subscript):
            items, place = self.items(node.value), self._slice(node.slice)
            return items[place] if items and place else None
        is_split = isinstance(node, ast.Call) and getattr(node.func, "attr", None) == "split" and len(node.args) == 1
        text, by = (self.text(node.func.value), self.text(node.args[0])) if is_split else (None, None)
        if getattr(node, "attr", None) == "parts" and self.path_type(node.value):
            text, by = self.text(node.value), "/"
        return [ast.Constant(piece or "/" * (not is_split)) for piece in text.split(by)] if text and by else None

    def _slice(self, node):
        """Of "[:-2]" and "[:path.index('/tools')]"."""
        if not isinstance(node, ast.Slice) or node.step:
            return None
        ends = [end and self._number(end) for end in (node.lower, node.upper)]
        return None if (node.lower and ends[0] is None) or (node.upper and ends[1] is None) else slice(*ends)

    def _number(self, node):
        if isinstance(node, ast.Constant):
            return node.value if isinstance(node.value, int) else None
        if isinstance(node, ast.UnaryOp) and isinstance(node.op, ast.USub):
            number = self._number(node.operand)
            return None if number is None else -number
        if isinstance(node, ast.Call) and getattr(node.func, "attr", None) in ("find", "index", "rfind", "rindex"):
            texts = [self.text(each) for each in (node.func.value, *node.args)]
            if len(texts) == 2 and None not in texts:
                return (texts[0].rfind if node.func.attr[0] == "r" else texts[0].find)(texts[1])
        return None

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
            texts = self.items(node.args[0])  # "'/'.join([folder, name])"
            if texts and self.text(node.func.value) is not None:
                return [piece for text in texts for piece in (node.func.value, text)][1:], "".join
        if isinstance(node, ast.Call) and not node.keywords and self.called(node.func) in PATH_CALLS:
            return self._spread(node.args), lambda texts: PATH_CALLS[self.called(node.func)](*texts)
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
            self.known[node] = text if text is None or len(text) < LONGEST else None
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
            return PLACES.get(ast.unparse(node)) or self.text_elsewhere(node)
        if isinstance(node, ast.Subscript) and isinstance(node.slice, ast.Constant):
            return self._part(node.value, node.slice.value)
        if isinstance(node, ast.Subscript):
            whole, place = self.text(node.value), self._slice(node.slice)
            return whole[place] if whole is not None and place else None
        if isinstance(node, ast.Call) and self.called(node.func) in _OWN_FILES:
            return self.script
        if self.answer_of(node):
            return self._within(self.text, self.answer_of(node))
        pieces = self._pieces(node)
        texts = [self.text(piece) for piece in pieces[0]] if pieces else [None]
        try:
            return None if None in texts else pieces[1](texts)
        except (TypeError, ValueError):
            return None

    def answer_of(self, node):
        """What a call of a function answers, as an expression with what it is given; None for what is no such call."""
        if not isinstance(node, ast.Call) or not isinstance(node.func, ast.Name):
            return None
        begun = self.values.get(node.func.id) if self.follows_names else None
        if isinstance(begun, ast.Call) and name_of(begun.func) == "partial" and begun.args:  # "partial(os.path.join, HERE)"
            return self.answers.setdefault(node, ast.Call(begun.args[0], begun.args[1:] + node.args, node.keywords))
        if node.func.id not in self.functions:
            return None
        if node not in self.answers:
            takes, answer = self.functions[node.func.id]
            names = [each.arg for each in takes.posonlyargs + takes.args]
            given = dict(zip(names[len(names) - len(takes.defaults):], takes.defaults))
            given.update(zip(names, node.args))
            for keyword in node.keywords:
                given.update({name: keyword.value for name in names if name.split("@")[0] == keyword.arg})
            self.answers[node] = _Given(given).visit(copy.deepcopy(answer))
        return self.answers[node]

    def _within(self, asked, answer):
        """Functions may call themselves."""
        self.depth += 1
        try:
            return asked(answer) if self.depth < _DEEPEST else None
        finally:
            self.depth -= 1

    def _part(self, node, place):
        """Of "sys.path[0]", where the script lies, of "parents[1]", and of a path that is cut in two."""
        if self.called(node) in ("sys.path", "sys.argv") and place == 0:
            return os.path.dirname(self.script) if self.called(node) == "sys.path" else self.script
        if getattr(node, "attr", None) == "parents" and isinstance(place, int) and 0 <= place < 64:
            path = self.text(node.value)
            return path and functools.reduce(lambda folder, _: os.path.dirname(folder), range(place + 1), path)
        cut = _PATH_HALVES.get(self.called(node.func)) if isinstance(node, ast.Call) else None
        if not cut and isinstance(node, ast.Call) and getattr(node.func, "attr", None) in CUTTING:
            return self._cut(node, place)
        whole = self.text(node.args[0]) if cut and len(node.args) == 1 else None
        return cut(whole)[place] if whole is not None and place in (0, 1) else None

    def _cut(self, node, place):
        """Of "__file__.split('/tools/')[0]"."""
        text, how = self.text(node.func.value), [getattr(argument, "value", None) for argument in node.args]
        try:
            return None if text is None or None in how else getattr(text, node.func.attr)(*how)[place]
        except (TypeError, ValueError, IndexError):
            return None

    def folder(self, node):
        """Where a path leads, as far as that is known before a run: the folder in "os.path.join(folder, name)"."""
        text = self.text(node)
        known = self._beginning(node) if text is None else re.split(PATTERN, text)[0]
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

    def is_joined(self, node):
        return self._pieces(node) is not None

    def template(self, node):
        """A text with "{}" for what only a run knows."""
        text = self.text(node)
        if text is not None:
            return text
        if isinstance(node, ast.Name) and node.id in self.own_places:
            return self.script
        if self.answer_of(node):
            return self._within(self.template, self.answer_of(node)) or GAP
        if isinstance(node, ast.Name) and node.id in self.values and node not in self.templates:
            self.templates[node] = GAP  # of a name that stands for itself
            self.templates[node] = self.template(self.values[node.id])
        pieces = self._pieces(node)
        if not pieces:
            return self.templates.get(node) or self._filled(node)
        texts = [self.template(piece) for piece in pieces[0]]
        try:
            whole = pieces[1](texts)
        except (TypeError, ValueError):
            return GAP
        # "os.path.dirname(folder)" of one that nobody knows
        return whole if not texts or not texts[0].startswith(GAP) or whole.startswith(GAP) else GAP

    def _filled(self, node):
        """Of "'YEAR.csv'.replace('YEAR', year)", "day.strftime('%Y.csv')" and "folder.glob('*.csv')"; and what holds where
        nobody has chosen: "os.getenv('DATA', HERE)" and "os.getenv('DATA') or HERE"."""
        if isinstance(node, ast.BoolOp) and isinstance(node.op, ast.Or):
            return self.template(node.values[-1])
        if isinstance(node, ast.Call) and len(node.args) == 2 and self.called(node.func) in _DEFAULTS:
            return self.template(node.args[1])
        if isinstance(node, ast.Call) and isinstance(node.func, ast.Attribute) and node.args:
            name, first = node.func.attr, self.text(node.args[0])
            if name == "strftime" and first:
                return re.sub(_DATE, lambda _: GAP, first)
            if name in ("glob", "rglob") and first and self.path_type(node.func.value):
                return os.path.join(self.template(node.func.value), "**" if name == "rglob" else "", first)
            if name == "replace" and first and len(node.args) == 2:
                return self.template(node.func.value).replace(first, GAP)
        return GAP

    def _is_put_together(self, node, depth=0):
        answer = self.answer_of(node) if depth < _DEEPEST else None
        is_part = isinstance(node, ast.Subscript) and self.text(node) is not None  # "path.parents[1]"
        return is_part or self.is_joined(node) or self._filled(node) != GAP or bool(answer and self._is_put_together(answer, depth + 1))

    def outermost(self, nodes):
        """The texts that are put together, without those that are pieces of others. The outer ones stand first."""
        inner = set()
        for node in nodes:
            if node not in inner and self._is_put_together(node):
                # What a function is given is a path by itself, and what stands behind a beginning that nobody knows may be one.
                if not self.answer_of(node) and not self.template(node).startswith(GAP):
                    inner.update(ast.walk(node))
                yield node

    def first(self, node):
        """The piece that a text begins with."""
        seen = set()  # of a name that stands for itself
        while node not in seen:
            seen.add(node)
            pieces = self._pieces(node)
            node = pieces[0][0] if pieces and pieces[0] else self.values.get(getattr(node, "id", None), node)
        return node

    def has_folder(self, node):
        """Whether a text is put together as a path, and is no name alone."""
        return any(map(self._has_folder, ast.walk(node)))

    def _has_folder(self, part):
        if isinstance(part, ast.Call):
            return self.called(part.func) in PATH_CALLS.keys() - {"os.path.basename"} or bool(self.path_type(part))
        return isinstance(part, (ast.Constant, ast.Name)) and bool(re.search(r"[/\\]|^%\w+%", self.text(part) or ""))


@functools.lru_cache(maxsize=256)
def _constants_at(path, written_at):
    """What a module's names stand for; nothing for one that cannot be read."""
    try:
        return Constants(separate(ast.parse(read(path)[0], path)), path)
    except (SyntaxError, ValueError, OSError):
        return Constants(ast.Module([], []), path)


def forget():
    """What modules say: for who wants to have it as it is now."""
    _constants_at.cache_clear()
