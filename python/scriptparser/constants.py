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
from knownnames import LONGEST, PACKAGE, PATTERN, PLACES, SIGN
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


def _dotted(node):
    """"os.path.join"; empty for what is no name."""
    names = []
    while isinstance(node, ast.Attribute):
        names.append(node.attr)
        node = node.value
    return ".".join([node.id] + names[::-1]) if isinstance(node, ast.Name) else ""


def _in_users_home(text):
    return "/" + text if text.split("/")[0] == "~" else text


def _text_of_path(text):
    parts = [part for part in text.split("/") if part not in ("", ".")]
    return "/" * text.startswith("/") + "/".join(parts) or "."


UNKNOWN = ast.Constant(None)
GAP = "{}"  # in a template: what only a run knows
_DATE = r"%[-_^#]?[a-zA-Z]"
_FIELD = r"\$(?:\w+|\{\w+\})"  # of "string.Template"
_LARGEST = 500  # parts of what a function answers
_DEFAULTS = ("os.environ.get", "os.getenv")
_CHANGES = ("append", "clear", "extend", "insert", "pop", "remove", "reverse", "sort")  # of lists
_MEMBERS = {*_TEXT_METHODS, *_PATH_METHODS, "expanduser", "format", "glob", "join", "rglob", "split", "strftime"}  # that say something
USERS_HOME = "/~"  # the home folder of whoever runs a script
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
        if place % 2 == 0:
            pieces.append(UNKNOWN if "%" in text else ast.Constant(text))  # a sign that Python refuses, or "%*d"
        elif text == "%%":
            pieces.append(ast.Constant("%"))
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
    """Gives the arguments of functions names of their own, where the module calls something else like them. Answers all
    nodes then."""
    nodes = list(ast.walk(tree))
    functions = [node for node in nodes if isinstance(node, (ast.FunctionDef, ast.AsyncFunctionDef, ast.Lambda))]
    inner = {part for function in functions for part in ast.walk(function)}
    outer = {node.id for node in nodes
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
    take_apart(tree, nodes)
    return list(ast.walk(tree))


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


def _functions_in(nodes):
    """Those whose answer is one expression, with their arguments: "def up(path): return os.path.dirname(path)"."""
    functions = {node.name for node in nodes if isinstance(node, ast.FunctionDef)}
    for node in nodes:
        if isinstance(node, ast.FunctionDef):
            if answer := _answer_in(node.body, functions):
                yield node.name, (node.args, answer)
        elif isinstance(node, ast.Assign) and isinstance(node.value, ast.Lambda) and isinstance(node.targets[0], ast.Name):
            yield node.targets[0].id, (node.value.args, node.value.body)


# What an expression stands for.
#   text       None when only a run can tell
#   template   the same with "{}" for what only a run knows
#   pieces     the expressions that a text is put together from, and `put`: how; None for everything else
#   path_type  of a path object: what the script calls its class, "Path" for "Path(folder) / name"
#   items      what a list holds: "[HERE, 'data']", "path.split('/')[:-2]", "Path(path).parts"
#   answer     what a call of the script's own function returns, as an expression with what it is given
#   is_made    whether a text comes about here: "path.parents[1]", and not "name"
_Said = collections.namedtuple("Said", "text template pieces put path_type items answer is_made",
                               defaults=(GAP, None, None, None, None, None, False))
_UNKNOWN = _Said(None)


def _said(text, template=GAP, **more):
    if text is None or len(text) >= LONGEST:
        return _Said(None, template, **more)
    return _Said(text, text, **more)


class Constants:
    """What expressions stand for, as far as the script says it: "base + '/roads.shp'" where "base" is one text."""

    def __init__(self, nodes, script, own_places=None):
        """`nodes`: all of the script. `own_places`: names that stand for its path where nobody knows better. Who gives them
        wants to know also what the script's own functions answer, and what its lists hold."""
        self.script = os.path.abspath(script)
        self.own_places = own_places or set()
        self.follows_names = own_places is not None
        self.functions = dict(_functions_in(nodes)) if self.follows_names else {}
        self.depth = 0
        self.values, self.modules = {}, {}
        self.imported, self.opened = {}, {}  # names, and modules, of scripts beside it; when these were written
        self.known = {}  # what has been said, by its expressions
        self.asked = set()  # names that modules are just looking for in each other
        self.changed = set()  # lists that do not stay as they are given
        given, imports, folders = collections.Counter(), [], []
        for node in nodes:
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
            elif isinstance(node, ast.ImportFrom) and node.module in ("importlib", "os", "os.path", "pathlib", "subprocess"):
                self.modules.update({alias.asname or alias.name: node.module + "." + alias.name for alias in node.names})
            elif isinstance(node, ast.ImportFrom):
                for alias in node.names:
                    given[alias.asname or alias.name] += 1
                    imports.append((alias.asname or alias.name, node.level, parts_of(node), alias.name))
            elif isinstance(node, ast.Call) and self.called(node.func) in ADD_FOLDER and node.args:
                folders.append(node.args[-1])
        self.given = {name for name, times in given.items() if times}
        self.values = {name: value for name, value in self.values.items() if given[name] == 1}
        for name, value in self.values.items() if self.follows_names else ():  # "up = os.path.dirname"
            if isinstance(value, (ast.Attribute, ast.Name)) and self.called(value) in PATH_CALLS:
                self.modules[name] = self.called(value)
        self.folders = [self.said(folder).text for folder in folders if self.lies_with_script(folder)]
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

    def _reached(self, node, seen):
        """All in an expression, and in what its names stand for."""
        for part in ast.walk(node):
            yield part
            name = getattr(part, "id", None)
            if name in self.values and name not in seen:
                seen.add(name)
                yield from self._reached(self.values[name], seen)

    def lies_with_script(self, node):
        """Whether the script tells a folder as seen from itself: one beside it, or beside its own folder."""
        text = self.said(node).text
        way = os.path.relpath(text, os.path.dirname(self.script)) if text and os.path.isabs(text) else "../.."
        return not way.startswith("../..") and not any(
            isinstance(part, ast.Constant) and isinstance(part.value, str) and os.path.isabs(part.value)
            for part in self._reached(node, set()))

    def is_own(self, node, depth=0):
        """Whether a script tells a path as seen from itself."""
        return any(self._is_own(part, depth) for part in self._reached(node, set()))

    def _is_own(self, part, depth):
        name, is_attribute = getattr(part, "id", None), isinstance(part, ast.Attribute)
        if name == "__file__" or name in self.own_places or (is_attribute and self.called(part) in _OWN_PLACES + (PACKAGE,)):
            return True
        if isinstance(part, ast.Call) and self.called(part.func) in _OWN_FILES:
            return True
        if isinstance(part, ast.Constant) and str(part.value).startswith(PLACES[PACKAGE]):
            return True
        if depth < _DEEPEST and self.functions and isinstance(part, ast.Call) and self.said(part).answer:
            if self.is_own(self.said(part).answer, depth + 1):
                return True
        place, own = self.imported.get(name, (None, None))
        if is_attribute and isinstance(part.value, ast.Name):
            place, own = self.imported.get(part.value.id, (None, None))[0], part.attr
        return bool(place and own) and _constants_at(place, self.opened[place]).says_own(own)

    def says_own(self, name):
        return name in self.values and self.is_own(self.values[name])

    def named(self, name):
        """The text that a name of the script stands for."""
        if name in self.values:
            return self.said(self.values[name]).text
        if name in self.asked:
            return None
        self.asked.add(name)
        text = self._imported(name)
        self.asked.remove(name)
        return text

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
        return self._imported(_dotted(node.value), node.attr) if isinstance(node, ast.Attribute) else None

    def called(self, node):
        """"os.path.join", whatever the script calls it."""
        first, dot, rest = _dotted(node).partition(".")
        return self.modules.get(first, first) + dot + rest

    # --- what expressions say

    def said(self, node):
        if node not in self.known:
            self.known[node] = _UNKNOWN  # of a name that stands for itself
            say = self._SAYING.get(type(node))
            if say:
                self.known[node] = say(self, node)
        return self.known[node]

    def _put(self, pieces, put, **more):
        """Of a text that is put together."""
        said = [self.said(piece) for piece in pieces]
        texts, templates = [each.text for each in said], [each.template for each in said]
        try:
            text = None if None in texts else put(texts)
            whole = put(templates) if text is None or len(text) >= LONGEST else text
        except (TypeError, ValueError):
            text, whole = None, GAP
        if templates and templates[0].startswith(GAP) and not whole.startswith(GAP):
            whole = GAP  # "os.path.dirname(folder)" of one that nobody knows
        return _said(text, whole, pieces=pieces, put=put, is_made=True, **more)

    def _put_path(self, pieces, put, path_type):
        return self._put(self._spread(pieces), lambda texts: _text_of_path(put(*texts)), path_type=path_type)

    def _spread(self, arguments):
        """Those of "join(HERE, *PARTS)"."""
        return [piece for each in arguments
                for piece in (isinstance(each, ast.Starred) and self.said(each.value).items) or [each]]

    def _constant(self, node):
        return _said(node.value) if isinstance(node.value, str) else _UNKNOWN

    def _joined(self, node):
        return self._put(node.values, "".join)

    def _formatted(self, node):
        return _said(self.said(node.value).text if node.conversion == -1 and not node.format_spec else None)

    def _name(self, node):
        given = self.said(self.values[node.id]) if node.id in self.values else _UNKNOWN
        text = self.script if node.id == "__file__" else self.named(node.id)
        template = self.script if node.id in self.own_places else given.template or GAP
        items = given.items if self.follows_names and node.id not in self.changed else None
        return _said(text, template, path_type=given.path_type, items=items)

    def _list(self, node):
        return _said(None, items=self._spread(node.elts))

    def _attribute(self, node):
        path = self.said(node.value) if node.attr in ("parent", "parents", "parts") else _UNKNOWN
        if path.path_type and node.attr == "parent":
            return self._put_path([node.value], os.path.dirname, path.path_type)
        if path.path_type and node.attr == "parts" and path.text:
            return _said(None, items=[ast.Constant(part or "/") for part in path.text.split("/")])
        text = PLACES.get(_dotted(node)) or self.text_elsewhere(node)
        return _said(text, path_type=path.path_type if node.attr == "parents" else None)

    def _subscript(self, node):
        if isinstance(node.slice, ast.Constant):
            text, items = self._part(node.value, node.slice.value), None
        else:
            whole, place = self.said(node.value), self._slice(node.slice)
            text = whole.text[place] if whole.text is not None and place else None
            items = whole.items[place] if whole.items and place else None
        path_type = self.said(node.value).path_type if getattr(node.value, "attr", None) == "parents" else None
        return _said(text, items=items, path_type=path_type, is_made=text is not None)

    def _operation(self, node):
        if isinstance(node.op, ast.Add):
            halves = self.said(node.left).items, self.said(node.right).items
            return self._put([node.left, node.right], "".join, items=None if None in halves else halves[0] + halves[1])
        if isinstance(node.op, ast.Mod) and self.said(node.left).text:
            return self._put(_filled_by_sign(self.said(node.left).text, node.right), "".join)
        path_type = isinstance(node.op, ast.Div) and (self.said(node.left).path_type or self.said(node.right).path_type)
        return self._put_path([node.left, node.right], os.path.join, path_type) if path_type else _UNKNOWN

    def _choice(self, node):
        """What holds where nobody has chosen: "os.getenv('DATA') or HERE"."""
        template = self.said(node.values[-1]).template if isinstance(node.op, ast.Or) else GAP
        return _said(None, template, is_made=template != GAP)

    def _call(self, node):
        called = self.called(node.func)
        said = self._call_of_member(node) if getattr(node.func, "attr", None) in _MEMBERS else None
        said = said or self._call_of_function(node, called)
        if called in _OWN_FILES:
            return said._replace(text=self.script, template=self.script)
        answer = self._answer_of(node)
        if not answer:
            return said
        self.depth += 1  # functions may call themselves
        given = self.said(answer) if self.depth < _DEEPEST else _UNKNOWN
        self.depth -= 1
        is_made = said.is_made or given.is_made
        return said._replace(text=given.text, template=given.template or GAP, answer=answer, is_made=is_made)

    def _call_of_function(self, node, called):
        if called in PATH_CALLS and not node.keywords:
            return self._put(self._spread(node.args), lambda texts: PATH_CALLS[called](*texts))
        if called in PATH_TYPES:
            return self._put_path(node.args, os.path.join, ast.unparse(node.func))
        if called.endswith(".home") and called[:-len(".home")] in PATH_TYPES:
            return _said(USERS_HOME, path_type=ast.unparse(node.func.value), is_made=True)
        if called == "os.path.expanduser":
            return self._put(node.args, lambda texts: _in_users_home(texts[0]))
        if name_of(node.func) == "Template" and node.args and self.said(node.args[0]).text:
            return _said(None, re.sub(_FIELD, lambda _: GAP, self.said(node.args[0]).text), is_made=True)
        if called in ("str", "os.fspath") and len(node.args) == 1:
            is_path = self.said(node.args[0]).path_type or self.text_elsewhere(node.args[0])
            return self._put(node.args, "".join) if is_path else _UNKNOWN
        if called in _DEFAULTS and len(node.args) == 2:
            template = self.said(node.args[1]).template
            return _said(None, template, is_made=template != GAP)
        return _UNKNOWN

    def _call_of_member(self, node):
        """Of a text, or of a path object; None for everything else."""
        name, whole = node.func.attr, self.said(node.func.value)
        texts = [self.said(argument).text for argument in node.args]
        if name == "format":
            return self._put(_filled_by_call(whole.text, node), "".join) if whole.text else None
        if name == "join" and len(texts) == 1 and whole.text is not None and self.said(node.args[0]).items:
            pieces = [piece for text in self.said(node.args[0]).items for piece in (node.func.value, text)]
            return self._put(pieces[1:], "".join)  # "'/'.join([folder, name])"
        if name in _TEXT_METHODS and not node.keywords and None not in (whole.text, *texts):
            return self._put([node.func.value] + node.args, lambda texts: getattr(texts[0], name)(*texts[1:]))
        if name == "expanduser" and whole.path_type:
            return self._put_path([node.func.value], _in_users_home, whole.path_type)
        if name in _PATH_METHODS and whole.path_type:
            return self._put_path([node.func.value] + node.args, _PATH_METHODS[name], whole.path_type)
        if name == "split" and len(texts) == 1 and whole.text and texts[0]:
            return _said(None, items=[ast.Constant(piece) for piece in whole.text.split(texts[0])])
        template = self._filled(name, whole, texts) if texts and texts[0] else GAP
        return _said(None, template, is_made=True) if template != GAP else None

    @staticmethod
    def _filled(name, whole, texts):
        """Of "'YEAR.csv'.replace('YEAR', year)", "day.strftime('%Y.csv')" and "folder.glob('*.csv')"."""
        if name == "strftime":
            return re.sub(_DATE, lambda _: GAP, texts[0])
        if name in ("glob", "rglob") and whole.path_type:
            return os.path.join(whole.template, "**" if name == "rglob" else "", texts[0])
        return whole.template.replace(texts[0], GAP) if name == "replace" and len(texts) == 2 else GAP

    _SAYING = {ast.Constant: _constant, ast.JoinedStr: _joined, ast.FormattedValue: _formatted, ast.Name: _name,
               ast.List: _list, ast.Tuple: _list, ast.Attribute: _attribute, ast.Subscript: _subscript,
               ast.BinOp: _operation, ast.BoolOp: _choice, ast.Call: _call}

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
            texts = [self.said(each).text for each in (node.func.value, *node.args)]
            if len(texts) == 2 and None not in texts:
                return (texts[0].rfind if node.func.attr[0] == "r" else texts[0].find)(texts[1])
        return None

    def _answer_of(self, node):
        """What a call of a function answers, as an expression with what it is given; None for what is no such call."""
        if not self.follows_names or not isinstance(node.func, ast.Name):
            return None
        begun = self.values.get(node.func.id)
        if isinstance(begun, ast.Call) and name_of(begun.func) == "partial" and begun.args:  # "partial(os.path.join, HERE)"
            return ast.Call(begun.args[0], begun.args[1:] + node.args, node.keywords)
        if node.func.id not in self.functions:
            return None
        takes, answer = self.functions[node.func.id]
        names = [each.arg for each in takes.posonlyargs + takes.args]
        given = dict(zip(names[len(names) - len(takes.defaults):], takes.defaults))
        given.update(zip(names, node.args))
        for keyword in node.keywords:
            given.update({name: keyword.value for name in names if name.split("@")[0] == keyword.arg})
        return _Given(given).visit(copy.deepcopy(answer))

    def _part(self, node, place):
        """Of "sys.path[0]", where the script lies, of "parents[1]", and of a path that is cut in two."""
        if self.called(node) in ("sys.path", "sys.argv") and place == 0:
            return os.path.dirname(self.script) if self.called(node) == "sys.path" else self.script
        if getattr(node, "attr", None) == "parents" and isinstance(place, int) and 0 <= place < 64:
            path = self.said(node.value).text
            return path and functools.reduce(lambda folder, _: os.path.dirname(folder), range(place + 1), path)
        cut = _PATH_HALVES.get(self.called(node.func)) if isinstance(node, ast.Call) else None
        if not cut and isinstance(node, ast.Call) and getattr(node.func, "attr", None) in CUTTING:
            return self._cut(node, place)
        whole = self.said(node.args[0]).text if cut and len(node.args) == 1 else None
        return cut(whole)[place] if whole is not None and place in (0, 1) else None

    def _cut(self, node, place):
        """Of "__file__.split('/tools/')[0]"."""
        text, how = self.said(node.func.value).text, [getattr(argument, "value", None) for argument in node.args]
        try:
            return None if text is None or None in how else getattr(text, node.func.attr)(*how)[place]
        except (TypeError, ValueError, IndexError):
            return None

    # --- where texts lead

    def folder(self, node):
        """Where a path leads, as far as that is known before a run: the folder in "os.path.join(folder, name)"."""
        text = self.said(node).text
        known = self._beginning(node) if text is None else re.split(PATTERN, text)[0]
        return known[:known.rfind("/") + 1]

    def _beginning(self, node):
        said = self.said(node)
        if not said.pieces:
            return said.text or ""
        known = list(itertools.takewhile(lambda text: text is not None, (self.said(piece).text for piece in said.pieces)))
        if not known:
            return self._beginning(said.pieces[0])
        return said.put(known) + ("/" if said.put != "".join else "")

    def is_made(self, node):
        """Whether a text comes about here. Names are not asked: whole modules would be read for those of other scripts."""
        is_name = isinstance(node, ast.Name) or getattr(node, "attr", "parent") != "parent"
        return not is_name and self.said(node).is_made

    def outermost(self, nodes):
        """The texts that are put together, without those that are pieces of others. The outer ones stand first."""
        inner = set()
        for node in nodes:
            if node not in inner and self.is_made(node):
                # What a function is given is a path by itself, and what stands behind a beginning that nobody knows may be one.
                if not self.said(node).answer and not self.said(node).template.startswith(GAP):
                    inner.update(ast.walk(node))
                yield node

    def first(self, node):
        """The piece that a text begins with."""
        seen = set()  # of a name that stands for itself
        while node not in seen:
            seen.add(node)
            pieces = self.said(node).pieces
            node = pieces[0] if pieces else self.values.get(getattr(node, "id", None), node)
        return node

    def has_folder(self, node):
        """Whether a text is put together as a path, and is no name alone."""
        return any(map(self._has_folder, ast.walk(node)))

    def _has_folder(self, part):
        if isinstance(part, ast.Call):
            return self.called(part.func) in PATH_CALLS.keys() - {"os.path.basename"} or bool(self.said(part).path_type)
        return isinstance(part, (ast.Constant, ast.Name)) and bool(re.search(r"[/\\]|^%\w+%", self.said(part).text or ""))


@functools.lru_cache(maxsize=256)
def _constants_at(path, written_at):
    """What a module's names stand for; nothing for one that cannot be read."""
    try:
        return Constants(separate(ast.parse(read(path)[0], path)), path)
    except (SyntaxError, ValueError, OSError):
        return Constants([], path)


def forget():
    """What modules say: for who wants to have it as it is now."""
    _constants_at.cache_clear()
