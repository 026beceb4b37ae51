"""Names that a script gives something anew, taken apart, so that each stands for one thing.

Of "path = os.path.dirname(path)" the two are different names then. Steps in loops stay: only a run counts them.
"""
import ast
import collections

_FUNCTIONS = (ast.FunctionDef, ast.AsyncFunctionDef)
_SCOPES = (*_FUNCTIONS, ast.ClassDef)


def _parts(node, scopes=_SCOPES):
    """All in it, without what functions and classes in it have for themselves."""
    yield node
    for child in ast.iter_child_nodes(node):
        if not isinstance(child, scopes):
            yield from _parts(child, scopes)


def _stored(nodes):
    return collections.Counter(node.id for node in nodes if isinstance(node, ast.Name) and not isinstance(node.ctx, ast.Load))


def _is_main(node):
    """"if __name__ == '__main__':"."""
    return isinstance(node, ast.If) and not node.orelse and getattr(getattr(node.test, "left", None), "id", "") == "__name__"


def _steps(body):
    """One after the other, each run once: lists with the places of statements, and what stands around them."""
    for place, node in enumerate(body):
        if isinstance(node, (ast.With, ast.Try)) or _is_main(node):
            for item in getattr(node, "items", []):
                yield None, item
            yield from _steps(node.body)
            for handler in getattr(node, "handlers", []):
                yield None, handler
            yield from _steps(getattr(node, "orelse", []))
            yield from _steps(getattr(node, "finalbody", []))
        else:
            yield (body, place), node


def _target(node):
    """The one name that a statement gives something; None for others."""
    targets = getattr(node, "targets", [getattr(node, "target", None)])
    is_plain = isinstance(node, (ast.Assign, ast.AugAssign)) and len(targets) == 1 and isinstance(targets[0], ast.Name)
    return targets[0] if is_plain else None


def _number_steps(scope, shared):
    steps = list(_steps(scope.body))
    given = collections.Counter(target.id for target in (_target(node) for _, node in steps) if target)
    left = {name: count for name, count in given.items() if count > 1 and name not in shared}
    if not left:
        return
    stored = _stored(_parts(scope))
    left = {name: count for name, count in left.items() if count == stored[name]}
    now = {}
    for place, node in steps:
        target = _target(node)
        for part in _parts(node) if left and not isinstance(node, _SCOPES) else ():
            if isinstance(part, ast.Name) and part is not target:
                part.id = now.get(part.id, part.id)
        if not target or target.id not in left:
            continue
        name = target.id
        if isinstance(node, ast.AugAssign):  # "path += '/data'"
            before = ast.copy_location(ast.Name(now.get(name, name), ast.Load()), target)
            whole = ast.copy_location(ast.BinOp(before, node.op, node.value), node)
            place[0][place[1]] = ast.copy_location(ast.Assign([target], whole), node)
        left[name] -= 1
        target.id = now[name] = "%s@%d:%d" % (name, node.lineno, node.col_offset) if left[name] else name


def take_apart(tree, nodes):
    """`nodes`: all in it. The last thing keeps the name: functions and other scripts mean that one."""
    shared = {name for node in nodes if isinstance(node, (ast.Global, ast.Nonlocal)) for name in node.names}
    arguments = {node.arg for node in nodes if isinstance(node, ast.arg)}
    everywhere = _stored(nodes)
    for function in (node for node in nodes if isinstance(node, _FUNCTIONS)):
        own = _stored(_parts(function))
        taken = {node.arg for node in ast.walk(function.args) if isinstance(node, ast.arg)}
        own = {name for name, count in own.items()
               if name not in shared | taken and (everywhere[name] > count or name in arguments)}
        for node in ast.walk(function) if own else ():
            if isinstance(node, ast.Name) and node.id in own:
                node.id = "%s@%d" % (node.id, function.lineno)
        _number_steps(function, shared | taken)
    _number_steps(tree, shared)
