"""What a Python toolbox says of itself."""
import ast
import json

from newtexts import declares
from scriptfiles import read

_ABOUT = ("label", "alias", "description")


def _functions(tree):
    """What the file has by name, with the function behind it where that is made here."""
    known = {}
    for node in ast.walk(tree):
        if isinstance(node, (ast.FunctionDef, ast.ClassDef)):
            known[node.name] = node
        elif isinstance(node, ast.Name) and isinstance(node.ctx, ast.Store):
            known[node.id] = None
        elif isinstance(node, ast.alias):
            known[node.asname or node.name] = None
    return known


def _is_list_of_dictionaries(value):
    return isinstance(value, list) and all(isinstance(each, dict) for each in value)


def _flaw_of_tool(tool, functions):
    name, parameters = tool.get("name"), tool.get("parameters", [])
    if not _is_list_of_dictionaries(parameters):
        return "'parameters' of the tool '%s' is no list of dictionaries." % name
    names = [str(each.get("name")).lower() for each in parameters]
    for each in names:
        if names.count(each) > 1:
            return "the tool '%s' has two parameters called '%s'." % (name, each)
    if name and name not in functions and "*" not in functions:
        return "the tool '%s' has no function of its name." % name
    function = functions.get(name)
    if isinstance(function, ast.FunctionDef):
        takes = function.args
        if len(takes.posonlyargs + takes.args) > len(takes.defaults) or None in takes.kw_defaults:
            return "the function '%s' takes arguments: tools get their values with GetParameterAsText." % name
    return None


def _flaw_of(tree, about, tools):
    """Why the tools cannot run or be called, or None: each is the function of its name, made here or imported."""
    if tools is None:
        return "it has no list 'tools'."
    if not _is_list_of_dictionaries(tools):
        return "'tools' is no list of dictionaries."
    if not isinstance(about, dict):
        return "'toolbox' is no dictionary."
    for name in about:
        if name not in _ABOUT:
            return "it says '%s' of itself where only %s have a meaning." % (name, ", ".join(_ABOUT))
    functions = _functions(tree)
    return next(filter(None, (_flaw_of_tool(tool, functions) for tool in tools)), None)


def _literal(node):
    try:
        return ast.literal_eval(node.value)
    except ValueError:
        raise SyntaxError("'%s' is no plain literal" % node.targets[0].id, ("", node.lineno, 0, "")) from None


def toolbox(path):
    """What a Python toolbox says of itself: the values of "toolbox" and "tools", which are plain literals."""
    tree = ast.parse(read(path)[0], path)
    said = {"toolbox": {}, "tools": None}
    for node in tree.body:
        if declares(node):
            said[node.targets[0].id] = _literal(node)
    said["flaw"] = _flaw_of(tree, said["toolbox"], said["tools"]) or ""
    said["tools"] = said["tools"] or []
    try:
        json.dumps(said, allow_nan=False)
    except TypeError:
        raise ValueError("it says more of itself than texts, numbers, lists and dictionaries") from None
    return said
