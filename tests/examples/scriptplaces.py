"""Holds what the reader of scripts finds in Python's own library against what Python makes of it.

    scriptplaces.py READER STEP      every STEPth file

What stands at a finding's place has the finding's text; and a script whose texts are all written anew says the same.
"""
import ast
import glob
import importlib
import os
import pathlib
import sys

sys.path.insert(0, sys.argv[1])
from constants import PATH_TYPES, USERS_HOME, Constants
from findings import parse
from newtexts import rebuild
from scriptfiles import read


def textAt(lines, finding):
    first, last = finding["line"] - 1, finding["endLine"] - 1
    if first == last:
        return lines[first][finding["column"]:finding["column"] + finding["length"]]
    end = lines[last][:finding["endColumn"] + finding["length"]]
    return "\n".join([lines[first][finding["column"]:]] + lines[first + 1:last] + [end])


class Imported(dict):
    """What a script has from its neighbours, as Python itself reads them."""

    def __missing__(self, name):
        whole = next((known for known in constants.imported if (known + ".").startswith(name + ".")), None)
        if whole is None:
            raise KeyError(name)  # Python's own
        path, member = constants.imported[whole]
        module = os.path.relpath(path, library).removesuffix(".py").removesuffix("/__init__").replace("/", ".")
        found = importlib.import_module(module)
        return getattr(found, member) if member else found if whole == name else sys.modules[name]


def meaning(text):
    return ast.dump(ast.parse(text)).replace(", kind='u'", "")  # how a text is written


seen = joined = 0
library = os.path.dirname(os.__file__)
files = [path for path in sorted(glob.glob(library + "/**/*.py", recursive=True)) if "-packages" not in path]
for path in files[::int(sys.argv[2])]:
    try:
        text = read(path)[0]
        before = meaning(text)
    except (SyntaxError, ValueError, UnicodeError):  # files that test Python's own messages
        continue
    findings = parse(path, path, False)["findings"]
    constants = Constants(list(ast.walk(ast.parse(text))), path)
    modules = {name: getattr(os.path, module[8:], os.path) for name, module in constants.modules.items()
               if (module + ".").startswith("os.path.")}
    modules.update({name: sys for name, module in constants.modules.items() if module == "sys"})
    modules.update({name: getattr(pathlib, module[8:]) for name, module in constants.modules.items()
                    if module in PATH_TYPES})
    whole = [finding for finding in findings if finding.get("joined")]
    sys.argv[0] = path  # as when it is the script that runs
    for finding in whole:
        names = {name: constants.said(value).text for name, value in constants.values.items()}
        names.update({name: pathlib.Path(names[name]) for name, value in constants.values.items()
                      if names[name] and constants.said(value).path_type})
        place = "(" + textAt(text.split("\n"), finding) + ")"
        known = dict(names, __file__=path, os=os, sys=sys, pathlib=pathlib, str=str, **modules)
        found = eval(place, {}, Imported(known))
        said = finding["text"]
        if said.startswith(USERS_HOME):
            said = os.path.expanduser("~" + said[len(USERS_HOME):])
        assert os.fspath(found) == said, (path, finding)
        assert isinstance(found, pathlib.PurePath) == bool(finding.get("pathType")), (path, finding)
    joined += len(whole)
    findings = [finding for finding in findings if not finding.get("joined") and not finding.get("begins")]
    for finding in findings:
        if finding["length"] == -1:
            finding["newValue"] = ascii(finding["text"])
        elif not finding.get("import") and not finding.get("called"):
            seen += 1
            assert ast.literal_eval("(" + textAt(text.split("\n"), finding) + ")") == finding["text"], (path, finding)
    assert meaning(rebuild(text, findings)) == before, path
print(seen, "texts")
assert seen > 1000 and joined
