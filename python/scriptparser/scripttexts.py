"""The texts of a script, and what each stands for."""
import ast
import collections
import os
import re

from newtexts import declares
from saidpaths import said_paths

# `value`: with "{}" for what only a run puts there. `use`: one of
#   "code"      an expression like others
#   "list"      several things in one text, as tools take them: "roads.shp;rails.shp"
#   "scratch"   the scratch workspace
#   "declared"  in what a Python toolbox says of itself
#   "pattern"   of "match", where a name would mean something else
#   "inner"     within an f-string, where it has no place of its own
Text = collections.namedtuple("Text", "node value goes_on use")


def value_of(node):
    """Of a text; None for other nodes."""
    if isinstance(node, ast.JoinedStr):
        return "".join(part.value if isinstance(part, ast.Constant) else "{}" for part in node.values)
    if isinstance(node, ast.Constant) and isinstance(node.value, bytes):
        return node.value.decode("utf-8", "replace")
    return node.value if isinstance(node, ast.Constant) and isinstance(node.value, str) else None


def _first(node):
    while isinstance(node, ast.BinOp):
        node = node.left
    return node


def _last(node):
    while isinstance(node, ast.BinOp):
        node = node.right
    return node


def _ends_word(node):
    """Whether a path may begin behind a text: "'cat ' + '/data/roads.csv'"."""
    before = value_of(_last(node))
    return bool(before) and before[-1] in " \t\n,;=('\""


def is_text(node):
    """Whether a statement is one for people: documentation, or a part that somebody has left out."""
    return isinstance(node, ast.Expr) and isinstance(node.value, ast.Constant)


def _following(node):
    """The texts that go on with another one."""
    if isinstance(node, ast.BinOp) and isinstance(node.op, ast.Add) and not _ends_word(node.left):
        return [_first(node.right)]
    if isinstance(node, ast.AugAssign) and isinstance(node.op, ast.Add):
        return [_first(node.value)]
    if isinstance(node, ast.Call) and getattr(node.func, "attr", None) == "endswith":
        return node.args
    return []


def tool_names(nodes):
    """What the script calls the geoprocessor's module, and the members that it imports by themselves."""
    modules, members = set(), {}
    for node in nodes:
        if isinstance(node, ast.Import):
            modules |= {alias.asname or alias.name for alias in node.names if alias.name == "tovask"}
        elif isinstance(node, ast.ImportFrom) and node.module == "tovask" and not node.level:
            members.update({alias.asname or alias.name: alias.name for alias in node.names})
    return modules, members


def member_of(function, names):
    """The geoprocessor's member that is called; None for other functions."""
    modules, members = names
    if isinstance(function, ast.Name):
        return members.get(function.id)
    is_member = isinstance(function, ast.Attribute) and isinstance(function.value, ast.Name)
    return function.attr if is_member and function.value.id in modules else None


def package_path(node, home):
    """What "os.path.join(tovask.env.packageWorkspace,'roads.shp')" leads to; None for everything else."""
    if (isinstance(node, ast.Call) and len(node.args) == 2 and isinstance(node.args[1], ast.Constant)
            and isinstance(node.args[0], ast.Attribute) and node.args[0].attr == "packageWorkspace"):
        return os.path.normpath(os.path.join(home, str(node.args[1].value)))
    return None


def arguments_of(call):
    return call.args + [keyword.value for keyword in call.keywords]


def _lists(nodes, names):
    """Texts that go to the geoprocessor as they are."""
    given, assigned = set(), {}
    for node in nodes:
        if isinstance(node, ast.Call) and member_of(node.func, names):
            given |= {argument.id if isinstance(argument, ast.Name) else argument for argument in arguments_of(node)}
        elif isinstance(node, ast.Assign) and isinstance(node.targets[0], ast.Name):
            assigned[node.targets[0].id] = node.value
        elif isinstance(node, ast.Attribute) and isinstance(node.value, ast.Name):
            assigned[node.value.id] = None  # "paths.split(';')"
    return given | {assigned.get(name) for name in given if isinstance(name, str)}


def _is_list(value):
    """Nor a condition or a calculation, which tools take as it is."""
    paths = said_paths(value)
    return bool(paths) and value.rstrip("/") != paths[0][1] and not re.search(r"[=<>!+{]", value)


def texts_of(nodes):
    """All but those for people. `nodes`: all of the script."""
    uses, following, people = {}, set(), set()
    lists = _lists(nodes, tool_names(nodes))
    for node in nodes:
        following.update(_following(node))
        if is_text(node):
            people.add(node.value)
        elif declares(node):
            uses.update(dict.fromkeys(ast.walk(node), "declared"))
        elif isinstance(node, ast.Assign) and getattr(node.targets[0], "attr", "").lower() == "scratchworkspace":
            uses[node.value] = "scratch"
        elif isinstance(node, ast.match_case):
            uses.update(dict.fromkeys(ast.walk(node.pattern), "pattern"))
        elif isinstance(node, ast.JoinedStr):
            parts = [part for value in node.values for part in ast.walk(value)]
            uses.update({part: uses.get(part, "inner") for part in parts})
            people.update(part for part in node.values if isinstance(part, ast.Constant))
    for node in nodes:
        value = value_of(node)
        if not value or node in people:
            continue
        use = "inner" if isinstance(getattr(node, "value", None), bytes) else uses.get(node, "code")
        yield Text(node, value, node in following, "list" if use == "code" and node in lists and _is_list(value) else use)
