"""Places in a script that name data, a tool, a toolbox or another script."""
import ast
import functools
import itertools
import os
import re

from constants import ADD_FOLDER, Constants, UNKNOWN, values_of
from knownnames import LONGEST, PACKAGE, PATTERN, PLACES
from neighbours import changed_at, module_files, parts_of
from newtexts import declares
from scriptfiles import Places, read

_PATH_MODES = {"open": None, "read_text": "r", "read_bytes": "r", "write_text": "w", "write_bytes": "w"}  # of path objects


def _set_workspaces(nodes):
    """What is given to settings of that name."""
    return [node.value for node in nodes if isinstance(node, ast.Assign) for target in node.targets
            if isinstance(target, ast.Attribute) and target.attr.lower() == "workspace"]


class _Reader(ast.NodeVisitor):
    """Goes through a script in its order."""

    def __init__(self, tree, text, name, copy):
        self.places, self.name, self.copy = Places(text), name, copy
        self.findings = []
        self.variables, self.meanings = {}, {}  # by their names, and by what they stand for
        self.numbers = itertools.count(1)
        nodes = list(ast.walk(tree))
        self.constants = Constants(nodes, name)
        self.assigned = {}  # what the script's names stand for: their last texts
        self.marked = {}  # lists of findings, and what they have been marked with
        self.modules, self.members, self.environments = set(), {}, set()
        self.workspace = self.scratch = ""  # in effect; empty where only a run can tell
        self.only_workspace = self._only_workspace(nodes)
        self.setting_functions = self._setting_functions(nodes)
        self.setter = None  # the finding of the workspace
        self.is_piece = False  # of a text that is told as a whole
        self.has_begun = False  # the first piece of one whose beginning is told
        self.names = {node.id for node in nodes if isinstance(node, ast.Name)}
        self.names |= {alias.asname or alias.name for node in nodes
                       if isinstance(node, (ast.Import, ast.ImportFrom)) for alias in node.names}
        self.visit(tree)

    # What stands in an f-string has no place of its own.
    def visit_JoinedStr(self, node):
        self._add_joined(node)

    def visit_BinOp(self, node):
        self._visit_pieces(node, [node.left, node.right])

    def visit_Attribute(self, node):
        if self.constants.is_made(node):
            self._visit_pieces(node, [node.value])
        else:
            self.generic_visit(node)

    def _visit_pieces(self, node, pieces):
        before = self.is_piece, self.has_begun
        self.is_piece = self.is_piece or self._add_joined(node)
        for index, piece in enumerate(pieces):
            self.has_begun = index == 0 and self.constants.said(node).pieces is not None
            self.visit(piece)
        self.is_piece, self.has_begun = before

    def _add_joined(self, node):
        """A text that is put together is one like others, when the script says all of it. Answers whether it does."""
        if self.is_piece or self.constants.said(node).pieces is None:
            return False
        text = self.constants.said(node).text
        if text is None and self.has_begun:
            return False
        if text is None or re.search(PATTERN, text):
            folder = self.constants.folder(node)
            if os.path.isabs(folder) or folder.startswith(PLACES[PACKAGE]):
                self.findings.append(self._finding(node, folder, begins=True))
            return False
        if not (self.constants.script + "/").startswith(text.rstrip("/") + "/"):  # where it lies itself
            path_type = self.constants.said(node).path_type
            self._add_text(node, text, joined=True, **({"pathType": path_type} if path_type else {}))
        return True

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
        return self.constants.said(values[0]).text or "" if len(values) == 1 else ""

    @staticmethod
    def _setting_functions(nodes):
        """The names of the script's functions, when one of them sets a workspace: they may call each other."""
        functions = [node for node in nodes if isinstance(node, (ast.FunctionDef, ast.AsyncFunctionDef))]
        is_set = any(_set_workspaces(ast.walk(function)) for function in functions)
        return {function.name for function in functions} if is_set else set()

    def _visit_function(self, node):
        """It runs when it is called, in whatever workspace is set then."""
        before = self.workspace, self.setter
        self.workspace, self.setter = self.only_workspace, None
        self._visit_body(node)
        if self.setter is None:
            self.workspace, self.setter = before
        else:
            self.workspace, self.setter = self.only_workspace, None

    visit_FunctionDef = visit_AsyncFunctionDef = _visit_function

    def _visit_branches(self, *branches):
        """One of them runs: behind them only what all have set is known."""
        before, ends = (self.workspace, self.setter), []
        for branch in branches:
            self.workspace, self.setter = before
            for node in branch:
                self.visit(node)
            ends.append((self.workspace, self.setter))
        is_same = len({workspace for workspace, _ in ends}) == 1
        self.workspace, self.setter = ends[0] if is_same else (self.only_workspace, None)

    def visit_If(self, node):
        self.visit(node.test)
        self._visit_branches(node.body, node.orelse)

    def visit_For(self, node):
        self.visit(node.target)
        self.visit(node.iter)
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
        if text and len(text) < LONGEST and "\n" not in text and "\0" not in text:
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
        told = set()
        for alias in node.names:
            if alias.name == "tovask":
                self.modules.add(alias.asname or alias.name)
            else:
                self._add_import(alias, 0, alias.name.split("."), told)

    def visit_ImportFrom(self, node):
        parts = parts_of(node)
        if node.module == "tovask" and not node.level:
            for alias in node.names:
                if alias.name == "env":
                    self.environments.add(alias.asname or "env")
                else:
                    self.members[alias.asname or alias.name] = alias.name
            return
        told = set()
        for alias in node.names:
            self._add_import(alias, node.level, parts + ([] if alias.name == "*" else [alias.name]), told)

    def _add_import(self, alias, level, parts, told):
        """Modules that lie beside the script, with the packages around them. `told`: by the same statement."""
        own = os.path.dirname(os.path.abspath(self.name))
        for file in module_files(self.name, level, parts, self.constants.folders):
            if file not in told:
                told.add(file)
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
            if is_name or self._member(node.value) == "env" or self._member(node):
                return node.attr.lower()
        return None

    def _file_of(self, node):
        """The file that a call opens, and the mode that it does so in."""
        called, named = self.constants.called(node.func), {keyword.arg: keyword.value for keyword in node.keywords}
        member = getattr(node.func, "attr", None)
        if member in _PATH_MODES and self.constants.said(node.func.value).path_type:
            mode = self.constants.said(named.get("mode", node.args[0] if node.args else UNKNOWN)).text or "r"
            return node.func.value, _PATH_MODES[member] or mode
        if called in ("open", "io.open", "codecs.open"):
            mode = self.constants.said(named.get("mode", node.args[1] if len(node.args) > 1 else UNKNOWN)).text or "r"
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
        self.visit(node.value)
        if declares(node) and self.name.lower().endswith(".pyt"):
            for finding in self.findings[first:]:
                finding["declared"] = True
        texts = self._texts(node.value)
        for target in node.targets:
            setting = self._setting(target)
            if setting == "workspace" and not texts and self.constants.said(node.value).text:
                self._add_text(node.value, self.constants.said(node.value).text, joined=True)
                texts = self._texts(node.value) or [self.findings[-1]]
            if isinstance(target, ast.Name):
                self._assign(target.id, texts)
            elif isinstance(target, ast.Tuple) and isinstance(node.value, ast.Tuple):
                for name, value in values_of(target, node.value).items():
                    self._assign(name, self._texts(value))
            elif setting in ("workspace", "scratchworkspace") and texts:
                is_workspace = setting == "workspace"
                for text in texts:  # its own place alone: the same text may be data elsewhere
                    text["isWorkspace" if is_workspace else "isScratch"] = True
                    self._drop_variable(text)
                if is_workspace and len(texts) > 1:  # one after the other
                    self.workspace, self.setter = "", None
                elif is_workspace:
                    self.workspace, self.setter = texts[-1]["text"], texts[-1]
                else:
                    self.scratch = texts[-1]["text"]
            else:
                if setting == "workspace":  # somebody gives it to the script
                    self.workspace, self.setter = "", None
                self.visit(target)

    def _assign(self, name, texts):
        self._mark(texts, "oldVariable", name)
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
        if function in ADD_FOLDER and node.args and self.constants.lies_with_script(node.args[-1]):
            return None  # it is there, too
        if function in ("importlib.import_module", "__import__") and node.args and self.constants.said(node.args[0]).text:
            self._add_import(node, 0, self.constants.said(node.args[0]).text.split("."), set())
        pieces = [node.func] + node.args + [keyword.value for keyword in node.keywords]
        self._visit_pieces(node, pieces)
        if getattr(node.func, "id", getattr(node.func, "attr", None)) in self.setting_functions:
            self.workspace, self.setter = self.only_workspace, None
        member = self._member(node.func)
        if member is None:
            file, mode = self._file_of(node)
            if file is not None:
                self._mark(self._given(file), "isWritten", bool(set(mode) & set("wax")))  # the first time counts
            return None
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
            if hasattr(argument, "finding") and member.lower() not in ("createscratchname", "createuniquename"):
                argument.finding["isArgument"] = True  # tools know what "%scratchGDB%" means
        return None

    @staticmethod
    def _is_package_path(node):
        return (isinstance(node.func, ast.Attribute) and node.func.attr == "join" and node.args
                and isinstance(node.args[0], ast.Attribute) and ast.unparse(node.args[0]) == PACKAGE
                and ast.unparse(node.func) == "os.path.join"
                and all(isinstance(argument, ast.Constant) for argument in node.args[1:]))


@functools.lru_cache(maxsize=64)
def _reader(text, name, copy):
    return _Reader(ast.parse(text, name), text, name, copy)


def _findings(text, name, copy):
    known = _reader(text, name, copy)
    if any(changed_at(path) != time for path, time in known.constants.opened.items()):
        _reader.cache_clear()
    return _reader(text, name, copy).findings


def parse(name, source, isText):
    """`source`: the script's text, or a file: its copy, which need not be there yet."""
    text = source if isText else read(source if os.path.exists(source) else name)[0]
    return {"text": None if isText else text, "findings": _findings(text, name, name if isText else source)}
