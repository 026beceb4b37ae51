"""What only a run of a script knows: texts that its user or a file gives, and where it writes."""
import ast
import collections
import os
import re

from constants import GAP, UNKNOWN, name_of, names_in
from saidpaths import OPEN, said_paths
from scripttexts import arguments_of, member_of

# Names through which something comes from the script's user, and from a file or what lies in a folder.
USERS = {"GetParameterAsText", "GetParameterValues", "GetParameter", "argv", "environ", "getenv", "input", "stdin", "parse_args"}
_READ = {"open", "read", "readline", "readlines", "read_text", "load", "loads", "reader", "DictReader", "SearchCursor",
         "UpdateCursor", "check_output", "urlopen", "execute", "fetchall", "fetchone", "ConfigParser", "RawConfigParser",
         "safe_load", "read_csv"}
_LISTING = {"listdir", "scandir", "walk", "glob", "iglob", "iterdir", "rglob", "copytree", "make_archive"}
FILES = _READ | _LISTING
_SETS_LISTING = {"listfeatureclasses", "listtables", "listdatasets", "listrasters", "listworkspaces", "listfiles"}
_READING = ("searchcursor", "updatecursor", "insertcursor", "describe", "exists", "listfields", "listindexes")
_WRITING = {"write_text", "write_bytes", "mkdir", "makedirs", "touch", "unlink", "remove", "rmtree", "rename",
            "copy", "copy2", "copyfile", "copytree", "move", "extractall", "make_archive", "to_csv", "to_excel", "to_file",
            "savefig", "FileHandler", "symlink_to", "removedirs", "rmdir"}
_MAKING = {"write_text", "write_bytes", "mkdir", "makedirs", "touch", "to_csv", "to_excel", "to_file", "savefig", "FileHandler"}
_PATHS = {"join", "dirname", "basename", "abspath", "normpath", "realpath", "splitext", "split", "Path"}  # they read nothing
_ADDING = {"add", "append", "extend", "insert", "update"}  # to what a name stands for
_MAKING_WORKSPACES = ("createfilegdb", "createpersonalgdb")
_PROGRAMS = ("subprocess.", "os.system", "os.popen", "os.spawn", "os.exec")  # that others have written
_SAFE = ("%scratch", "in_memory")

# A path whose end only a run can tell. `source`: who does, "user", "file", or None for the script.
Gap = collections.namedtuple("Gap", "line path uses source")


def _added(call):
    """Of "names.append(line)", "settings.update(json.load(file))" and "exec(file.read(), settings)"."""
    if isinstance(call.func, ast.Attribute) and call.func.attr in _ADDING and isinstance(call.func.value, ast.Name):
        yield from (({call.func.value.id}, argument) for argument in call.args)
    elif name_of(call.func) == "exec":
        yield from ((names_in(space), call.args[0]) for space in call.args[1:])


def _given(nodes, functions):
    """What names are given: assignments, loops and calls, as pairs of names and expressions."""
    for node in nodes:
        if isinstance(node, (ast.Assign, ast.AugAssign, ast.AnnAssign, ast.NamedExpr)):
            for target in getattr(node, "targets", [getattr(node, "target", None)]):
                yield names_in(target), node.value
        elif isinstance(node, (ast.For, ast.AsyncFor, ast.comprehension)):
            yield names_in(node.target), node.iter
        elif isinstance(node, ast.withitem) and node.optional_vars:
            yield names_in(node.optional_vars), node.context_expr
        elif isinstance(node, ast.Call):
            names = functions.get(name_of(node.func), [])
            yield from (({name}, argument) for name, argument in zip(names, node.args))
            yield from (({name}, keyword.value) for keyword in node.keywords for name in names
                        if name.split("@")[0] == keyword.arg)
            yield from _added(node)
        elif isinstance(node, (ast.FunctionDef, ast.AsyncFunctionDef)):
            yield from (({node.name}, part.value) for part in ast.walk(node) if isinstance(part, ast.Return) and part.value)


def given_names(scripts):
    """What all their names are given, as pairs of sets: new names, and those that they come from."""
    functions = {}
    for node in (node for script in scripts for node in script.nodes):
        if isinstance(node, (ast.FunctionDef, ast.AsyncFunctionDef)):
            names = [argument.arg for argument in node.args.args]
            functions[node.name] = names[1:] if names[:1] == ["self"] else names
    return [(names, names_in(value)) for script in scripts for names, value in _given(script.nodes, functions) if value]


def names_from(given, sources):
    """What scripts call that comes from there, in whatever way."""
    found, before = set(sources), 0
    while len(found) > before:
        before = len(found)
        for names, values in given:
            if values & found:
                found |= names
    return found


def passed_places(nodes):
    """The arguments and names of loops that stand for the script's own path, at least once."""
    if not any(isinstance(node, ast.Name) and node.id == "__file__" for node in nodes):
        return set()
    functions = {node.name: [argument.arg for argument in node.args.args] for node in nodes
                 if isinstance(node, ast.FunctionDef)}
    found = set()
    for names, value in _given(nodes, functions):
        values = getattr(value, "elts", [value])
        if any(getattr(each, "id", None) == "__file__" for each in values) and not (len(values) == 1 and len(names) > 1):
            found |= names
    return found


class RunKnown:
    """Of one script, by the names that its user and files give."""

    def __init__(self, script, users, files):
        self.constants, self.names = script.constants, script.names
        self.users, self.outside = users, users | files
        self.uses = collections.defaultdict(list)  # calls, by the expressions and names that they are given
        self.folders = []  # (line, folder, uses): what is put behind it only a run knows; None for one that nobody knows
        self.gaps = []
        self.given = []  # the same of texts that tools get, who may use all that a workspace has
        self.calls = []  # of the geoprocessor's members, with the arguments that may lead beside the data
        self.writes = False
        self.asks_for_children = any(getattr(node, "attr", "").lower() == "children" for node in script.nodes)
        calls = [node for node in script.nodes if isinstance(node, ast.Call)]
        for call in calls:
            self._use(call)
        for call in calls:
            self._call(call)
        self._joined(script.nodes)

    def _use(self, call):
        member, name = member_of(call.func, self.names) or "", name_of(call.func)
        mode = self._mode(call) if name == "open" else "w" if name in _MAKING | _PATHS and not member else ""
        for place, argument in enumerate(call.args):
            self.uses[self._key(argument)].append({"member": member, "argument": place, "mode": mode})
        for keyword in call.keywords:
            self.uses[self._key(keyword.value)].append({"member": member, "name": keyword.arg or "", "mode": mode})

    @staticmethod
    def _key(node):
        return node.id if isinstance(node, ast.Name) else node

    def _mode(self, call):
        named = {keyword.arg: keyword.value for keyword in call.keywords}
        if isinstance(call.func, ast.Attribute) and self.constants.called(call.func) not in ("io.open", "codecs.open"):
            place = 0  # "path.open('w')"
        else:
            place = 1
        if "mode" not in named and len(call.args) <= place:
            return "r"
        return self.constants.said(named.get("mode", call.args[place] if len(call.args) > place else UNKNOWN)).text or "w"

    def _is_outside(self, node):
        return bool(names_in(node) & self.outside)

    def _is_elsewhere(self, node):
        """Whether a path begins with what the user gives, or in the scratch places."""
        text = self.constants.said(node).text
        if text is not None:
            return text.lower().startswith(_SAFE)
        first = self.constants.first(node)
        names = names_in(first)
        return bool(names & self.outside) or bool({name.lower() for name in names} & {"scratchfolder", "scratchgdb"})

    def _call(self, call):
        name, member = name_of(call.func), member_of(call.func, self.names)
        arguments = arguments_of(call)
        if member:
            unsafe = [{"member": member, "argument": place} for place, argument in enumerate(call.args)
                      if not self._is_elsewhere(argument)]
            unsafe += [{"member": member, "name": keyword.arg or ""} for keyword in call.keywords
                       if not self._is_elsewhere(keyword.value)]
            self.calls.append({"member": member, "arguments": len(arguments), "beside": unsafe})
            for argument in arguments if not member.lower().startswith(_READING + _MAKING_WORKSPACES) else ():
                uses = [use for use in self._uses_of(argument) if use["member"] == member]
                self.given.append((call.lineno, self.constants.said(argument).text or "", uses))
            if member.lower() in _SETS_LISTING:
                self.folders.append((call.lineno, "", []))
            if member.lower() == "describe" and self.asks_for_children:
                self.folders.append((call.lineno, self.constants.said(call.args[0]).text if call.args else None, []))
            for argument in arguments:
                if self._is_outside(argument) and self.constants.said(argument).pieces is None:
                    self.folders.append((call.lineno, "", self._uses_of(argument)))
        elif name in _LISTING:
            self._list(call, name)
        elif self.constants.called(call.func).startswith(_PROGRAMS):
            self._hand_over(call)
        is_written = name in _WRITING or (name == "open" and set(self._mode(call)) & set("wax+"))
        if is_written and not all(self._is_elsewhere(argument) for argument in call.args[:1] or [call.func]):
            self.writes = True

    def _list(self, call, name):
        place = call.args[0] if call.args else call.func
        if name == "make_archive":
            place = next((each.value for each in call.keywords if each.arg == "root_dir"), (call.args + [UNKNOWN] * 3)[2])
        pattern = self.constants.said(place).text or ""
        if isinstance(call.func, ast.Attribute) and self.constants.said(call.func.value).path_type:
            place = call.func.value
        if "glob" in name and name != "rglob" and "**" not in pattern and re.search(r"\w", os.path.basename(pattern)):
            return  # the pattern says which files
        text = self.constants.said(place).text
        folder = self.constants.said(place).template if text is None else text
        if OPEN.search(folder.replace(GAP, "")) or not folder.startswith(("/", "%packageWorkspace%")):
            folder = text if text is not None and not OPEN.search(text) else self.constants.folder(place)
        if not self._is_elsewhere(place):
            self.folders.append((call.lineno, folder or None, []))

    def _hand_over(self, call):
        """To another program, which may read all that lies in a folder."""
        for argument in call.args:
            command = self.constants.values.get(name_of(argument), argument)
            for word in getattr(command, "elts", [command]):
                text = self.constants.said(word).text or ""
                places = [place for _, place in said_paths(text)] or [text]
                self.given += [(call.lineno, place, []) for place in places]

    def _uses_of(self, node):
        """The calls that it is given to. What is done with it otherwise nobody says: then there are none."""
        return self.uses.get(self._key(node), [])

    def _joined(self, nodes):
        """Paths whose end only a run can tell."""
        assigned = {node.value: node.targets[0].id for node in nodes
                    if isinstance(node, ast.Assign) and isinstance(node.targets[0], ast.Name)}
        for node in self.constants.outermost(nodes):
            if self.constants.said(node).text is not None or self._is_elsewhere(node):
                continue
            uses = self._uses_of(node) or self.uses.get(assigned.get(node), [])
            path = self.constants.said(node).template
            source = "user" if names_in(node) & self.users else "file" if self._is_outside(node) else None
            if path.startswith(("/", "%packageWorkspace%")):
                self.gaps.append(Gap(node.lineno, path, uses, source))
            elif source and self.constants.has_folder(node):
                self.folders.append((node.lineno, None, uses))
            elif source and uses:  # a name in the workspace
                self.folders.append((node.lineno, "", uses))
