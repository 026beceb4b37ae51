"""Scripts whose data has moved say and find what they did before.

    carriedscripts.py READER STEP      with every STEPth file of Python's own library, too

Each case runs where it was written, and then elsewhere, with the old folder away.
"""
import ast
import glob
import os
import subprocess
import sys
import tempfile

sys.path.insert(0, sys.argv[1])
import carried
import saidpaths
from scriptfiles import read

SETTINGS = """
import os
class env: packageWorkspace = os.environ['PACKAGE']
def Tell(text): return text.replace('%packageWorkspace%', env.packageWorkspace)
"""
CASES = [  # what they print; HOME is the folder of their data
    "'HOME/lots.txt'", "open('HOME/lots.txt').read()", "open(r'HOME' '/lots.txt').read()",
    "open(f'HOME/{name}.txt').read()", "open('HOME/%s.txt' % name).read()", "open('HOME/{}.txt'.format(name)).read()",
    "open('HOME/' + name + '.txt').read()", "open(HOMES['a'] + '/lots.txt').read()", "'HOME/%d%%' % 5",
    "[open(each).read() for each in 'HOME/lots.txt;HOME/more/a b.txt'.split(';')]", "default()", "f'''{name}\n HOME x'''",
    "'see HOME/lots.txt, and HOME/more'", "'lots.txt' == os.path.basename('HOME/lots.txt')", "(lambda:'HOME')()",
    "'HOME/lots.txt'if name else'HOME'", "name + '/more'", "'/dev/null', '/proc/self', '/etc/hosts', '/tmp', '/usr/bin'",
    "tovask.Tell('HOME/lots.txt;HOME/more')", "'HOME/new.txt'.replace('HOME', '')", "os.path.relpath('HOME/more', 'HOME')",
    "open(b'HOME/lots.txt').read()", "f\"{open('HOME/lots.txt').read()}\"",  # these two are told
]
SCRIPT = '''# coding: utf-8
"""Reads HOME."""
from __future__ import annotations; import os, tovask
name = 'lots'; HOMES = {'a': 'HOME'}
def default(path='HOME/lots.txt'): return open(path).read()
print(CASE)
'''


def told_by(script, package):
    done = subprocess.run([sys.executable, script], capture_output=True, text=True, env=dict(os.environ, PACKAGE=package))
    return done.stdout.replace(package, "HOME") or done.stderr


def check_cases(place):
    home, elsewhere = place + "/home of data", place + "/Ann's {new} 100%s"
    os.makedirs(home + "/more")
    for name in ("lots.txt", "more/a b.txt"):
        with open(os.path.join(home, name), "w") as file:
            file.write(name)
    with open(place + "/tovask.py", "w") as file:
        file.write(SETTINGS)
    before, after = [], []
    for case in CASES:
        text = SCRIPT.replace("CASE", case).replace("HOME/", home + "/").replace("HOME'", home + "'").replace("HOME", home)
        text = text.replace(home + "S", "HOMES")
        with open(place + "/script.py", "w") as file:
            file.write(text)
        before.append(told_by(place + "/script.py", home))
        paths = {path for node in ast.walk(ast.parse(text)) if isinstance(getattr(node, "value", None), (str, bytes))
                 for _, path in saidpaths.said_paths(os.fsdecode(node.value))}
        places = {path: "%packageWorkspace%" + path[len(home):] for path in paths}
        after.append(carried.moved(text, places, home))
    os.rename(home, elsewhere)
    for case, old, new in zip(CASES, before, after):
        with open(place + "/script.py", "w") as file:
            file.write(new["text"])
        is_same = told_by(place + "/script.py", elsewhere) == old
        assert is_same != bool(new["stays"]), (case, old, told_by(place + "/script.py", elsewhere), new)
        assert all(said["line"] == 6 for said in new["stays"]), new


def check_library(step):
    """With all that looks like a path: what comes out says the same, or is told."""
    class Places(dict):
        __contains__ = lambda self, path: bool(path)
        __getitem__ = lambda self, path: self.folder + path
        get = lambda self, path, other: other

    saidpaths.is_here = saidpaths._is_there = lambda path: True
    changed = stays = 0
    for Places.folder in ("%packageWorkspace%/x", "/Ann's {new}"):
        for path in sorted(glob.glob(os.path.dirname(os.__file__) + "/*.py"))[::step]:
            text = read(path)[0]
            new = carried.moved(text, Places(), "/home")
            compile(new["text"], path, "exec")
            changed, stays = changed + (text != new["text"]), stays + (text == new["text"] and bool(new["stays"]))
    assert changed > 10 * stays, (changed, stays)
    print(changed, "scripts")


with tempfile.TemporaryDirectory() as folder:
    check_cases(folder)
check_library(int(sys.argv[2]))
