"""What a Python toolbox says of itself."""
import ast
import json

from newtexts import declares
from scriptfiles import read


def _flaw_of(tree, tools):
    """Why the tools cannot run, or None: each is the function of its name, made here or imported."""
    if tools is None:
        return "it has no list 'tools'."
    known = set()
    for node in ast.walk(tree):
        if isinstance(node, (ast.FunctionDef, ast.ClassDef)):
            known.add(node.name)
        elif isinstance(node, ast.Name) and isinstance(node.ctx, ast.Store):
            known.add(node.id)
        elif isinstance(node, ast.alias):
            known.add(node.asname or node.name)
    for tool in tools if isinstance(tools, list) and "*" not in known else ():
        name = tool.get("name") if isinstance(tool, dict) else None
        if name and name not in known:
            return "the tool '%s' has no function of its name." % name
    return None


def toolbox(path):
    """What a Python toolbox says of itself: the values of "toolbox" and "tools", which are plain literals."""
    tree = ast.parse(read(path)[0], path)
    said = {"toolbox": {}, "tools": None}
    for node in tree.body:
        if declares(node):
            said[node.targets[0].id] = ast.literal_eval(node.value)
    said["flaw"] = _flaw_of(tree, said["tools"]) or ""
    said["tools"] = said["tools"] or []
    try:
        json.dumps(said, allow_nan=False)
    except TypeError:
        raise ValueError("it says more of itself than texts, numbers, lists and dictionaries") from None
    return said
