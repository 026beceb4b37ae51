"""What a script needs of the files around it: the modules, data and files whose names its texts say.

A name means a file wherever it may: in the script's folder, in those up to its toolbox, and in the folders that are named
by their paths. So nobody has to follow how a script puts its paths together.
"""
import ast
import collections
import fnmatch
import os
import re

import constants
import saidpaths
from runknown import RunKnown, names_from_outside
from saidpaths import OPEN, SHARED, database_of, is_here, said_paths
from scriptfiles import read
from scripttexts import arguments_of, member_of, package_path, texts_of, tool_names

_CODE = (".py", ".pyc", ".pyw", ".so")
_DATABASES = (".gdb", ".geodatabase", ".gpkg", ".mdb", ".gds")
_TOOLBOXES = (".tbx", ".pyt")
_SETTINGS = (".ini", ".cfg", ".conf", ".json", ".toml", ".xml", ".yaml", ".yml")  # they name files, as scripts do
# What reads a geodatabase without the geoprocessor, and so without naming its datasets.
_READERS = {"fiona", "geopandas", "osgeo", "pyogrio", "sqlite3", "subprocess"}
_SEPARATORS = re.compile(r"[/\\;,\s'\"()=|<>]+")
_UNKNOWN = "\0"


class _Words:
    """All that scripts say, and what that may name."""

    def __init__(self):
        self.all, self.modules, self.patterns = set(), set(), set()

    def count(self):
        return len(self.all) + len(self.modules) + len(self.patterns)

    def add(self, text):
        """"{}" in it stands for what only a run knows."""
        known = re.sub(r"\{.*?\}", _UNKNOWN, text)
        known = OPEN.sub(lambda sign: _UNKNOWN if sign[0][0] == "%" else sign[0], known)
        for word in [text] + _SEPARATORS.split(known):
            if len(word) > 255:
                continue
            name = os.path.splitext(word)[0].replace(_UNKNOWN, "")
            if _UNKNOWN not in word and not re.search(r"[*?[]", word):
                self.all.add(word)
            elif re.search(r"\w", word.replace(_UNKNOWN, "") if "*" in word else name):
                self.patterns.add(word.replace(_UNKNOWN, "*"))
            elif not name:
                self.all.add(word.replace(_UNKNOWN, ""))  # the ending of another word
        self.all.discard("")

    def name(self, file):
        """Whether a file may be meant, or something in a geodatabase."""
        base, ending = os.path.splitext(file)
        if file in self.all or base in self.all:
            return True
        if ending in self.all and any(word.startswith(base + ".") for word in self.all):
            return True
        return any(fnmatch.fnmatchcase(each, pattern) for pattern in self.patterns for each in (file, base))

    def name_module(self, file):
        return file.split(".")[0] in self.modules


_Script = collections.namedtuple("Script", "path tree constants names")


class _Program:
    def __init__(self, name, text, home):
        self.start, self.home = os.path.abspath(name), os.path.abspath(home)
        self.words = _Words()
        self.scripts, self.unread = {}, []  # what they say, by their paths; null for those that Python cannot read
        self.paths, self.workspaces = [], []
        self.files, self.geodatabases, self.toolboxes, self.whole = set(), set(), set(), set()
        self.named_toolboxes, self.opens_toolbox = set(), False  # those that only a run opens
        self._read(self.start, text)
        before = -1
        while before < self.words.count():  # scripts that are found say more
            before, self.searched = self.words.count(), set()
            for folder in list(dict.fromkeys(self._places())):
                self._look_into(folder)

    # --- what scripts say

    def _read(self, path, text=None):
        self.scripts[path] = None
        try:
            tree = constants.separate(ast.parse(read(path)[0] if text is None else text))
        except (SyntaxError, ValueError, OSError) as error:
            reason = str(getattr(error, "msg", None) or getattr(error, "strerror", None) or error)
            self.unread.append({"script": path, "line": getattr(error, "lineno", None) or 0, "reason": reason})
            return
        script = self.scripts[path] = _Script(path, tree, constants.Constants(tree, path), tool_names(tree))
        for said in texts_of(tree):
            places = [place for _, place in said_paths(said.value, said.goes_on)]
            for place in places if said.use != "scratch" else ():
                self._add_path(path, said.node, place)
            self.words.add(self._without_folders(said.value, places))
        for node in script.constants.outermost(tree):
            text = self._meant(script.constants.template(node))
            self.words.add(self._without_folders(text, [place for _, place in said_paths(text)]))
        for node in ast.walk(tree):
            self._read_node(script, node)

    @staticmethod
    def _without_folders(text, places):
        """The folders in whole paths are no words: who names one of them means that one."""
        for place in places:
            text = text.replace(os.path.dirname(database_of(place) or place), "", 1)
        return text

    def _add_path(self, script, node, path):
        self.paths.append({"script": script, "line": node.lineno, "path": path})

    def _read_node(self, script, node):
        if isinstance(node, ast.Import):
            self.words.modules.update(part for alias in node.names for part in alias.name.split("."))
        elif isinstance(node, ast.ImportFrom):
            self.words.modules.update((node.module or "").split(".") + [alias.name for alias in node.names])
        elif isinstance(node, ast.Call):
            if (member_of(node.func, script.names) or "").lower() == "addtoolbox":
                found = [self._toolbox(script, each) for each in arguments_of(node)]
                self.opens_toolbox |= None in found
                self.toolboxes.update(filter(None, found))
            if package_path(node, self.home):
                self._add_path(script.path, node, package_path(node, self.home))
        elif isinstance(node, ast.Assign):
            targets = [getattr(target, "attr", "").lower() for target in node.targets]
            if "workspace" in targets:
                self.workspaces.append(self._meant(script.constants.text(node.value)))

    def _meant(self, text):
        """Packed scripts name what lies beside their toolbox."""
        return text and re.sub("^%packageWorkspace%", lambda _: self.home, text)

    def _toolbox(self, script, node):
        text = self._meant(script.constants.text(node)) or ""
        places = (os.path.dirname(script.path), self.home)
        return next(filter(os.path.isfile, (os.path.normpath(os.path.join(place, text)) for place in places)), None)

    # --- where they may mean it

    def _places(self):
        for path in list(self.scripts):
            folder = os.path.dirname(path)
            yield folder
            while os.path.exists(folder + "/__init__.py") or self._goes_on_above(folder):
                folder = os.path.dirname(folder)
                yield folder
        yield self.home
        for path in [said["path"] for said in self.paths]:
            path = os.path.dirname(database_of(path) or os.path.join(path, ""))
            yield path if os.path.isdir(path) else os.path.dirname(path)

    def _goes_on_above(self, folder):
        """Up to the toolbox's folder, or to one that has both."""
        common = os.path.commonpath([folder, self.home])
        return folder != common and common not in SHARED and common != os.path.expanduser("~")

    def _look_into(self, folder):
        if folder in self.searched or folder in SHARED or not is_here(folder) or not os.path.isdir(folder):
            return
        self.searched.add(folder)
        for entry in sorted(os.scandir(folder), key=lambda entry: entry.name):
            is_code = entry.is_dir() or entry.name.endswith(_CODE)
            is_named = self.words.name(entry.name) or (is_code and self.words.name_module(entry.name))
            if is_named and entry.name.startswith(".") and entry.is_file():
                self.files.add(entry.path)  # who packs hears that it stays
            elif is_named and not entry.name.startswith((".", "__pycache__")):
                self._take(entry.path)

    def _take(self, path):
        name = path.lower()
        if name.endswith(_DATABASES):
            self.geodatabases.add(path)
        elif os.path.isdir(path):
            is_code = any(name.endswith(_CODE) for name in os.listdir(path)) and not self._has_home(path)
            if is_code and path not in self.whole:
                self.whole.add(path)
                for folder, _, names in os.walk(path):
                    self._read_all(os.path.join(folder, name) for name in names)
            self._look_into(path)
        elif name.endswith((".py", ".pyw")):
            self._read_all([path])
        elif name.endswith(_TOOLBOXES):
            self.named_toolboxes.add(path)
        elif os.path.isfile(path) and path not in self.files:
            self.files.add(path)
            if name.endswith(_SETTINGS) and os.path.getsize(path) < 1 << 16:
                with open(path, encoding="utf-8", errors="replace") as file:
                    text = file.read()
                self.words.add(self._without_folders(text, [place for _, place in said_paths(text)]))

    def _read_all(self, paths):
        for path in paths:
            if path.endswith((".py", ".pyw")) and path not in self.scripts:
                self._read(path)

    def _has_home(self, folder):
        """Who names such a folder does not mean all of it."""
        places = (os.path.dirname(self.start), self.home)
        return folder in SHARED or any((place + "/").startswith(folder.rstrip("/") + "/") for place in places)

    # --- what only a run knows

    def answer(self):
        scripts = [script for script in self.scripts.values() if script]
        outside = names_from_outside([script.tree for script in scripts])
        opened, calls = [], []
        toolboxes = self.toolboxes | {said["path"] for said in self.paths if said["path"].lower().endswith(_TOOLBOXES)}
        if self.opens_toolbox:
            toolboxes |= self.named_toolboxes
        for script in scripts:
            known = RunKnown(script, outside)
            calls.append({"script": script.path, "writes": known.writes, "calls": known.calls})
            opened += [{"script": script.path, "line": line, "uses": uses, "folders": self._folders(self._meant(folder))}
                       for line, folder, uses in known.folders]
        if self.words.modules & _READERS:
            databases = self.geodatabases | {database_of(said["path"]) for said in self.paths} - {None}
            opened.append({"script": self.start, "line": 0, "uses": [],
                           "folders": [{"path": path, "hasHome": False} for path in sorted(databases)]})
        return {"scripts": list(self.scripts), "unread": self.unread, "paths": self.paths,
                "files": sorted(self.files), "geodatabases": sorted(self.geodatabases),
                "toolboxes": sorted(filter(os.path.isfile, toolboxes)), "whole": sorted(self.whole),
                "words": sorted(word.lower() for word in self.words.all),
                "patterns": sorted(pattern.lower() for pattern in self.words.patterns),
                "opened": [each for each in opened if each["folders"]], "calls": calls}

    def _folders(self, folder):
        """`folder`: "" for the workspace; None for one that nobody knows. Those that hold the script are marked."""
        named = [said["path"] for said in self.paths]
        folders = [folder] if folder else named if folder is None or None in self.workspaces else self.workspaces
        places = {database_of(place) or place.rstrip("/") for place in folders}
        if folder is None and not places:
            places = {self.home}  # nobody knows which, and its user has to hear of it
        return [{"path": place, "hasHome": self._has_home(place)} for place in sorted(places)
                if os.path.isdir(place) or database_of(place)]


def program(name, text, home, anywhere):
    """`text`: of a script that its toolbox keeps, or None; `home`: the toolbox's folder."""
    saidpaths.anywhere = anywhere
    constants.forget()  # modules may have been added since
    return _Program(name, text, home).answer()
