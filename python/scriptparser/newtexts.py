"""Scripts with new texts in the places of their findings."""
import ast
import functools
import itertools
import re

from knownnames import MODULES, PACKAGE, SCRATCH


@functools.lru_cache(maxsize=1024)
def _is_expression(value):
    """Whether a new value is meant as it stands, and not as a text."""
    try:
        tree = ast.parse(value, mode="eval").body
    except (SyntaxError, ValueError):
        return False
    if isinstance(tree, ast.Constant):
        return isinstance(tree.value, str)
    return value.startswith(("os.path.join(tovask.env.", "sys.path[0]", "tovask.env."))


def _first_statement(tree):
    """Behind the documentation and what Python wants to have first."""
    for index, node in enumerate(tree.body):
        is_text = index == 0 and isinstance(node, ast.Expr) and isinstance(node.value, ast.Constant)
        if not is_text and not (isinstance(node, ast.ImportFrom) and node.module == "__future__"):
            return min([node.lineno] + [decorator.lineno for decorator in getattr(node, "decorator_list", [])])
    return None


def declares(node):
    """Whether a statement says something of a Python toolbox: a plain literal, which is read and never run."""
    return (isinstance(node, ast.Assign) and len(node.targets) == 1 and isinstance(node.targets[0], ast.Name)
            and node.targets[0].id in ("toolbox", "tools"))


def _as_declared(value):
    """The literal for what scripts say as "os.path.join(tovask.env.packageWorkspace,'roads.shp')"."""
    if not value.startswith("os.path.join(" + PACKAGE):
        return value
    return ascii("/".join(["%packageWorkspace%"] + [part.value for part in ast.parse(value).body[0].value.args[1:]]))


def _for_python(value):
    """The expression for "%scratchFolder%/run.log": Python itself does not know what that means."""
    for place, name in SCRATCH.items():
        if value == name:
            return place
        if value.startswith(name + "/"):
            return "os.path.join(%s,%s)" % (place, ascii(value[len(name) + 1:]))
    return value


def _outermost(changed):
    """Without the pieces of texts that are replaced as a whole."""
    kept, end = [], (0, 0)
    for finding, value in sorted(changed, key=lambda c: (c[0]["line"], c[0]["column"], -c[0]["endLine"], -c[0]["endColumn"])):
        if (finding["line"], finding["column"]) >= end:
            kept.append((finding, value))
            end = (finding["endLine"], finding["endColumn"])
    return kept


def rebuild(text, findings):
    """The text with the new values of the findings in their places."""
    lines, changed = text.split("\n"), []
    starts = list(itertools.accumulate((len(line) + 1 for line in lines), initial=0))
    values = {f["newVariable"]: f["newValue"] for f in findings if f["length"] == -1 and f.get("newValue")}
    for finding in findings:
        value = finding.get("newValue") or values.get(finding.get("variable"))
        if finding["length"] == -1 or finding.get("import") or not value:
            continue
        if finding.get("declared"):
            value = _as_declared(value)
        if not finding.get("declared") and not finding.get("isArgument"):
            value = _for_python(value)
        if finding.get("isName"):  # which the script has not imported
            value = "tovask." + value
        is_code = finding.get("called") or _is_expression(value)
        code = value if is_code else ascii(value)
        changed.append((finding, "%s(%s)" % (finding["pathType"], code) if finding.get("pathType") else code))
    changed = _outermost(changed)
    needed = any(re.match(r"([\w.]+\()?(os|sys|tovask)\.", value) for _, value in changed)
    first = _first_statement(ast.parse(text)) if needed else None
    pieces, done = [], 0  # the new text so far, and how much of the old one is in it
    if first and lines[first - 1] != MODULES:
        done = starts[first - 1]
        pieces += [text[:done], MODULES, "\n"]
    for finding, value in changed:
        pieces += [text[done:starts[finding["line"] - 1] + finding["column"]], value]
        done = starts[finding["endLine"] - 1] + finding["endColumn"]
    result = "".join(pieces) + text[done:]
    ast.parse(result)
    return result
