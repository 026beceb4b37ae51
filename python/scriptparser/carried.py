"""Scripts that name the data of this machine, for another place: each path becomes a variable there.

The rest of a script stays as it is. Whether that is so, the syntax trees say: they may differ only where a path stood.
"""
import ast
import io
import itertools
import os
import re
import tokenize

import saidpaths
from knownnames import PACKAGE, SIGN
from saidpaths import database_of, said_paths
from scriptfiles import Places
from scripttexts import is_text, package_path, texts_of, value_of

_IMPORTS = "# Qiro start of added imports\nimport sys, os, tovask\n# Qiro end of added imports\n\n"
_START, _END = "# Qiro start of added variables\n", "# Qiro end of added variables\n"
_PACKAGE = "%packageWorkspace%"
_PLACES = {_PACKAGE: PACKAGE, "%scratchFolder%": "tovask.env.scratchFolder", "%scratchGDB%": "tovask.env.scratchGDB"}
_OLD_GEODATABASE, _GEODATABASE = "CreatePersonalGDB", "CreateFileGDB_management"
_TEMPLATES = ((SIGN + "[a-zA-Z]", ".replace('%','%%')"), ("{", ".replace('{','{{').replace('}','}}')"))


def literal(text):
    """In plain letters, which any encoding of a script has."""
    return "'" + ascii('"' + text)[2:]  # with the other quote in it, Python takes this one around it


def _expression(place):
    """What Python makes of "%packageWorkspace%/roads.shp"."""
    folder, _, name = place.partition("/")
    return "os.path.join(%s,%s)" % (_PLACES[folder], literal(name)) if name else _PLACES[folder]


# A packed toolbox lies beside the others, and its script goes on to see itself where it was.
_OWN_PLACE = re.compile(r"^__file__ = sys\.argv\[0\] = os\.path\.join\(tovask\.env\.packageWorkspace,(.*)\)$", re.MULTILINE)


def _own_place_as(place):
    return ("__file__ = sys.argv[0] = %s\n" % _expression(place) +
            "sys.path.insert(0, os.path.dirname(__file__))\n")


def own_place(path, text, home):
    """Where a script lies as it sees itself."""
    said = _OWN_PLACE.search(text)
    return os.path.join(home, ast.literal_eval(said[1])) if said else path


class _Variables:
    """One for each path, and for each kind of template that it stands in."""

    def __init__(self, places, taken):
        self.places, self.taken = places, taken
        self.names, self.paths = {}, {}  # by what they stand for; what they stand for, by their names
        self.numbers = itertools.count(1)

    def name_for(self, path, rest="", place=None):
        """`rest`: what stands around it."""
        escape = next((escape for template, escape in _TEMPLATES if re.search(template, rest)), "")
        value = _expression(place or self.places[path]) + escape
        if (path, value) not in self.names:
            name = next(name for name in map("_package_data_%d".__mod__, self.numbers) if name not in self.taken)
            self.names[path, value], self.paths[name] = name, path
        return self.names[path, value]

    def lines(self):
        return "".join("%s = %s\n" % (name, value) for (_, value), name in self.names.items())


class _Undone(ast.NodeTransformer):
    """A script as it was, for a comparison: texts that are added to each other count as one, and so do several ways to
    spell a path, of which the new text does not tell which one it was."""

    def __init__(self, home, paths, texts, packed, alike):
        self.home, self.paths, self.packed = home, paths, packed
        self.texts, self.alike = (sorted(pairs.items(), key=lambda pair: -len(pair[0])) for pairs in (texts, alike))

    def undone(self, tree):
        tree = self.visit(tree)
        for node in ast.walk(tree):
            for path, other in self.alike if value_of(node) and isinstance(node, ast.Constant) else ():
                node.value = value_of(node).replace(path, other)
        return tree

    def visit_Name(self, node):
        return ast.Constant(self.paths[node.id]) if node.id in self.paths else node

    def visit_Attribute(self, node):
        self.generic_visit(node)
        node.attr = _GEODATABASE if node.attr.startswith(_OLD_GEODATABASE) else node.attr
        return ast.Constant(self.home) if node.attr == "packageWorkspace" else node

    def visit_alias(self, node):
        is_old = node.name.startswith(_OLD_GEODATABASE)
        return ast.alias(_GEODATABASE, node.asname or node.name) if is_old else node

    def visit_Constant(self, node):
        value = node.value
        for new, path in self.texts if isinstance(value, str) else ():
            value = value.replace(new, path)
        return ast.Constant(value)

    def visit_Call(self, node):
        path = package_path(node, self.home)
        return ast.Constant(self.packed.get(path, path)) if path else self.generic_visit(node)

    def visit_BinOp(self, node):
        self.generic_visit(node)
        parts = [node.left, node.right]
        is_text = isinstance(node.op, ast.Add) and None not in map(value_of, parts)
        return self._joined(parts) if is_text else node

    def visit_JoinedStr(self, node):
        self.generic_visit(node)
        return self._joined([part.value if self._is_plain(part) else part for part in node.values])

    @staticmethod
    def _is_plain(part):
        return (isinstance(part, ast.FormattedValue) and isinstance(part.value, ast.Constant)
                and isinstance(part.value.value, str) and part.conversion == -1 and not part.format_spec)

    @staticmethod
    def _joined(parts):
        values = []
        for part in itertools.chain(*(part.values if isinstance(part, ast.JoinedStr) else [part] for part in parts)):
            if isinstance(part, ast.Constant) and values and isinstance(values[-1], ast.Constant):
                values[-1] = ast.Constant(values[-1].value + part.value)
            elif not isinstance(part, ast.Constant) or part.value:
                values.append(part)
        is_plain = len(values) == 1 and isinstance(values[0], ast.Constant)
        return values[0] if is_plain else ast.JoinedStr(values) if values else ast.Constant("")


class _Strings:
    """How texts are written: where each begins and ends, its prefix and its quotes."""

    def __init__(self, text, starts):
        self.all, begun = [], []
        for token in tokenize.generate_tokens(io.StringIO(text).readline):
            kind = tokenize.tok_name[token.type]
            start, end = (starts[line - 1] + column for line, column in (token.start, token.end))
            if kind == "FSTRING_START":
                begun.append((start, token.string))
            elif kind == "FSTRING_END":
                start, written = begun.pop()
                self._add(start, end, written)
            elif kind == "STRING" and not begun:
                self._add(start, end, token.string)

    def _add(self, start, end, written):
        self.all.append((start, end) + re.match("([a-zA-Z]*)('''|\"\"\"|'|\")", written).groups())

    def at(self, place):
        return next(((prefix, quote) for start, end, prefix, quote in self.all if start < place < end), None)

    def within(self, start, end):
        return [prefix + quote * 2 for begin, _, prefix, quote in self.all if start <= begin < end]  # empty ones


class _Mover:
    def __init__(self, text, places, home, own):
        self.text, self.places, self.home = text, places, home
        self.own = _own_place_as(own) if own and not _OWN_PLACE.search(text) else ""
        self.tree = ast.parse(text)
        self.columns = Places(text)
        self.starts = list(itertools.accumulate((len(line) + 1 for line in text.split("\n")), initial=0))
        self.strings = None
        nodes = list(ast.walk(self.tree))
        taken = {node.id for node in nodes if isinstance(node, ast.Name)}
        self.variables = _Variables(places, taken)
        self.changes, self.texts, self.stays = [], {}, []
        self.packed = {}  # what the new names of things in the package were
        self.alike = {}  # the first spelling of a path by the others: "/data//roads.shp"
        self.named = set()  # the package's folder, where a path goes on
        self.is_package = all(place.startswith("%") for place in places.values())
        for each in texts_of(nodes):
            if each.use == "scratch" and self.is_package and said_paths(each.value):
                self._replace(each.node, self.variables.name_for(each.value, place=self._scratch(each.value)))
                continue
            found = [said for said in said_paths(each.value, each.goes_on) if said[1] in places]
            if each.value.startswith(_PACKAGE) and (places.get(home) or _PACKAGE) != _PACKAGE:
                places[_PACKAGE] = places[home]
                found += [(part.start(), _PACKAGE) for part in re.finditer(_PACKAGE, each.value)]
            found = [path for _, path in sorted(found)]
            if found and not self._move(each, found):
                self.stays += [{"line": each.node.lineno, "path": path} for path in found]
        for node in nodes:
            self._change(node)

    def _at(self, line, column):
        return self.starts[line - 1] + self.columns.column(line, column)

    def _span(self, node):
        return self._at(node.lineno, node.col_offset), self._at(node.end_lineno, node.end_col_offset)

    # --- paths in texts

    def _move(self, text, found):
        """Whether all of them have got new places."""
        if text.use in ("pattern", "inner"):
            return False
        is_code = text.use in ("code", "scratch") and self.places[found[0]].startswith("%")
        if is_code:
            code = self.variables.name_for(found[0]) if text.value == found[0] else self._with_variables(text, found)
        else:
            code = self._with_texts(text, found)
        if code is not None:
            self._replace(text.node, code)
        return code is not None

    @staticmethod
    def _scratch(path):
        """The same kind of workspace, on whatever machine."""
        return "%scratchGDB%" if database_of(path) or path.endswith(".gdb") else "%scratchFolder%"

    def _replace(self, node, code):
        start, end = self._span(node)
        lines = self.text.count("\n", start, end) - code.count("\n")
        code = "(%s%s)" % (code, "\n" * lines) if lines else code  # all others keep their numbers
        blanks = [" " * bool(re.fullmatch(r"\w\w", each)) for each in  # "return'/data'" needs none, and a name does
                  (self.text[start - 1:start] + code[0], code[-1] + self.text[end:end + 1])]
        self.changes.append((start, end, blanks[0] + code + blanks[1]))

    def _with_variables(self, text, found):
        rest = text.value.replace("{}", "") if isinstance(text.node, ast.JoinedStr) else text.value
        for path in found:
            rest = rest.replace(path, "")

        def put(path, prefix, quote):
            name = self.variables.name_for(path, rest)
            return "{%s}" % name if "f" in prefix.lower() else "%s + %s + %s%s" % (quote, name, prefix, quote)
        code = self._spliced(text.node, found, put)
        if code is None or " + " not in code:
            return code
        empty = self.strings.within(*self._span(text.node))
        return "(%s)" % code.removeprefix(empty[0] + " + ").removesuffix(" + " + empty[-1])

    def _with_texts(self, text, found):
        if isinstance(text.node, ast.JoinedStr):
            return self._spliced(text.node, found, self._as_written)
        value, at = "", 0
        for path in found:
            place = text.value.index(path, at)
            value += text.value[at:place] + self._text_for(path)
            at = place + len(path)
        return literal(value + text.value[at:])

    def _text_for(self, path):
        place = self.places[path]
        self._note(self.texts, place, path)
        return place

    def _note(self, known, new, path):
        first = known.setdefault(new, path)
        if first != path:
            self.alike[path] = first

    def _as_written(self, path, prefix, quote):
        """In an f-string."""
        value = self._text_for(path)
        written = literal(value)[1:-1].replace('"', '\\"')
        if "f" in prefix.lower():
            written = written.replace("{", "{{").replace("}", "}}")
        return written if written == value or "r" not in prefix.lower() else None

    def _spliced(self, node, found, put):
        """The text as it is written, with something else for its paths; None where it writes them otherwise."""
        self.strings = self.strings or _Strings(self.text, self.starts)
        at, end = self._span(node)
        pieces = []
        for path in found:
            place = self.text.find(path, at, end)
            string = self.strings.at(place)
            new = put(path, *string) if string else None
            if new is None:
                return None
            pieces += [self.text[at:place], new]
            at = place + len(path)
        return "".join(pieces) + self.text[at:end]

    # --- other places

    def _change(self, node):
        path = package_path(node, self.home)
        if path in self.places:
            self.named.add(node.args[0])
            place = self.places[path]
            if place != _PACKAGE + path[len(self.home):]:
                code = _expression(place) if place.startswith("%") else literal(self._text_for(path))
                self._note(self.packed, package_path(ast.parse(code).body[0].value, self.home), path)
                self.changes.append(self._span(node) + (code,))
        elif isinstance(node, ast.Attribute) and node.attr == "packageWorkspace" and node not in self.named:
            if self.places.get(self.home, _PACKAGE) != _PACKAGE:  # the folder of another toolbox
                self.changes.append(self._span(node) + (self.variables.name_for(self.home),))
        elif self.is_package:
            self._rename(node)

    def _rename(self, node):
        """Nobody makes personal geodatabases any more."""
        if isinstance(node, ast.Attribute) and node.attr.startswith(_OLD_GEODATABASE):
            end = self._span(node)[1]
            self.changes.append((end - len(node.attr), end, _GEODATABASE))
        elif isinstance(node, ast.alias) and node.name.startswith(_OLD_GEODATABASE):
            self.changes.append(self._span(node) + ("%s as %s" % (_GEODATABASE, node.asname or node.name),))

    # --- the new text

    def result(self):
        """With the first of the lines that were added, and their number."""
        lines, added = self.own + self.variables.lines(), (0, 0)
        if lines:
            place, line, block = self._block(lines)
            self.changes.append((place, place, block))
            added = line, block.count("\n")
        pieces, at = [], 0
        for start, end, code in sorted(self.changes):
            pieces += [self.text[at:start], code]
            at = end
        return "".join(pieces) + self.text[at:], added

    def _block(self, lines):
        """Behind the documentation, and what Python wants to have first. Who was carried before has one."""
        if "\n" + _START in self.text:
            place = self.text.find(_START) + len(_START)
            return place, self.text.count("\n", 0, place) + 1, lines
        node = next(node for index, node in enumerate(self.tree.body) if not (index == 0 and is_text(node))
                    and not (isinstance(node, ast.ImportFrom) and node.module == "__future__"))
        line = min([node.lineno] + [decorator.lineno for decorator in getattr(node, "decorator_list", [])])
        start, place = self.starts[line - 1], self._at(node.lineno, node.col_offset)
        is_alone = line < node.lineno or not self.text[start:place].strip()
        block = _IMPORTS + _START + lines + _END + "\n"
        return (start, line, block) if is_alone else (place, line, "\n" + block)

    def is_same(self, text):
        """But for the paths."""
        tree, names = ast.parse(text), self.variables.paths
        own = [ast.dump(node) for node in ast.parse(self.own).body]
        if (names or own) and _START not in self.text:
            del tree.body[next(index for index, node in enumerate(tree.body) if isinstance(node, ast.Import)
                               and [alias.name for alias in node.names] == ["sys", "os", "tovask"])]
        tree.body = [node for node in tree.body
                     if not (isinstance(node, ast.Assign) and getattr(node.targets[0], "id", None) in names)
                     and ast.dump(node) not in own]
        before, after = (ast.dump(_Undone(self.home, names, self.texts, packed, self.alike).undone(each))
                         for each, packed in ((self.tree, {}), (tree, self.packed)))
        return before == after


def _with_new_names(text, names):
    """With other names for tables, where a text says them: "/public.trees", also in a statement, or "my lands" alone."""
    if not names:
        return text
    forms = (r"(?<![\w.])%s(?![\w.])" if "." in name else r"(?<=['\"/;])%s(?=['\";])" for name in names)
    written = (re.sub("(['\"])", r"\\\\?\1", re.escape(name)) for name in names)  # 'it\'s new'
    said = re.compile("|".join(form % name for form, name in zip(forms, written)), re.IGNORECASE)
    starts = list(itertools.accumulate((len(line) + 1 for line in text.split("\n")), initial=0))
    for start, end, _, _ in sorted(_Strings(text, starts).all, reverse=True):
        text = text[:start] + said.sub(lambda name: names[name[0].replace("\\", "").lower()], text[start:end]) + text[end:]
    return text


def moved(text, places, home, own=""):
    """`places`: by the paths that the script says, where their data is now: "%packageWorkspace%/roads.shp", or any text.

    `home`: what "packageWorkspace" is to the script as it stands. `own`: where a script was that does not lie there any
    more. "stays" has the lines and paths that nobody can change. What is no path is a table's name.
    """
    tables = {name: places.pop(name) for name in list(places) if not name.startswith("/")}
    saidpaths.anywhere = not all(place.startswith("%") for place in places.values())
    mover = _Mover(text, places, home, own)
    new, (line, count) = mover.result()
    if not mover.is_same(new):
        said = [{"line": each.node.lineno, "path": path} for each in texts_of(list(ast.walk(ast.parse(text))))
                for _, path in said_paths(each.value, each.goes_on) if path in places]
        return {"text": _with_new_names(text, tables), "stays": said, "addedAt": 0, "added": 0}
    return {"text": _with_new_names(new, tables), "stays": mover.stays, "addedAt": line, "added": count}
