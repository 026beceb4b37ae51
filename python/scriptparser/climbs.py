"""Steps up from a script's own place that only a run counts. Nobody can lay over the disk where they lead."""
import ast

from constants import CUTTING, name_of, names_in

_STEPS = {"dirname", "parent", "parents", "pardir", "reduce", "sub", *CUTTING}


class _Climbs:
    """`own`: names that come from "__file__", in whatever way."""

    def __init__(self, script, own):
        self.constants, self.nodes, self.own = script.constants, script.nodes, own
        self.known = {node.value for node in self.nodes if isinstance(node, ast.Subscript)
                      and (self.constants.said(node).text is not None or self.constants.said(node).items)}

    def lines(self):
        for node in self.nodes:
            if isinstance(node, (ast.While, ast.For)):
                begun = names_in(node.target) if isinstance(node, ast.For) else set()  # anew each time
                yield from (step.lineno for each in node.body for step in ast.walk(each)
                            if self._goes_on_up(step) and not names_in(step.targets[0]) & begun)
            elif isinstance(node, ast.FunctionDef):
                yield from (call.lineno for call in ast.walk(node) if isinstance(call, ast.Call)
                            and name_of(call.func) == node.name and any(map(self._steps_up, call.args)))
            elif self._is_counted(node):
                yield node.lineno

    def _is_own(self, node):
        return bool(names_in(node) & self.own)

    def _goes_on_up(self, node):
        """"path = os.path.dirname(path)"."""
        if not isinstance(node, ast.Assign) or not self._is_own(node.value):
            return False
        return bool(set().union(*map(names_in, node.targets)) & names_in(node.value)) and self._steps_up(node.value)

    def _is_counted(self, node):
        """Of "path.parents[count]", "'../' * count", "reduce(…)", "re.sub(…)", "join(*parts)" and "__file__.split('/')[:count]"."""
        if isinstance(node, ast.Attribute) and node.attr == "parents":
            return node not in self.known and self._is_own(node.value)
        if isinstance(node, ast.BinOp) and isinstance(node.op, ast.Mult):
            return self._is_up(node.left) or self._is_up(node.right)
        if not isinstance(node, ast.Call):
            return False
        if name_of(node.func) == "reduce" and node.args:
            return self._is_own(node) and (self._steps_up(node.args[0]) or "dirname" in names_in(node.args[0]))
        grown = [each for each in node.args if isinstance(each, ast.Starred) and name_of(each.value) in self.constants.changed]
        if any(map(self._is_own, grown)):  # "parts.append('data')" and "join(*parts)"
            return True
        if self.constants.called(node.func) in ("re.sub", "re.split"):
            return self._is_own(node)
        return node not in self.known and isinstance(node.func, ast.Attribute) and self._cuts_own_place(node.func)

    def _cuts_own_place(self, function):
        text = self.constants.said(function.value).text if function.attr in CUTTING else None
        return bool(text) and text.count("/") > 1 and (self.constants.script + "/").startswith(text + "/")

    def _steps_up(self, node):
        return any(getattr(part, "attr", None) == "parent" or self._is_up(part)
                   or (isinstance(part, ast.Call) and name_of(part.func) == "dirname") for part in ast.walk(node))

    def _is_up(self, node):
        text = self.constants.said(node).text if isinstance(node, (ast.Constant, ast.Attribute)) else None
        return text is not None and text.strip("/") == ".."


def climbs(script, own):
    """Their lines."""
    names = {name_of(node) for node in script.nodes}
    has_steps = names & _STEPS or any(isinstance(node, ast.Constant) and node.value in ("..", "../") for node in script.nodes)
    return sorted(set(_Climbs(script, own).lines())) if has_steps and names & own else []
