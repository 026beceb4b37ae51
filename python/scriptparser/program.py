"""What a script needs of the files around it: the modules, data and files that its texts and paths name.

Each path that it puts together is laid over the disk, and what lies there and fits comes along. A name alone means a file
wherever it may: in the script's folder, in those up to its toolbox, and in the folders that paths lead to.
"""
import ast
import collections
import os
import re

import constants
import saidpaths
from carried import own_place
from climbs import climbs
from knownnames import CONNECTIONS, DATABASES, PATTERN
from laidpaths import GAP, as_called, known_folder, laid, with_gaps, without_wildcards
from neighbours import is_pythons
from openedtoolboxes import opens_toolbox, toolbox_at
from runknown import FILES, USERS, RunKnown, given_names, names_from, passed_places
from saidpaths import SHARED, database_of, is_here, said_paths
from scriptfiles import read
from scriptsecrets import secrets_in, secrets_of
from silentcode import LOADERS, is_silent, loads_all, stays_at_home
from scripttexts import arguments_of, member_of, package_path, texts_of, tool_names
from words import Words

_CODE = (".py", ".pyc", ".pyw", ".so")
_TOOLBOXES = (".tbx", ".pyt")
_SETTINGS = (".ini", ".cfg", ".conf", ".json", ".key", ".pem", ".toml", ".xml", ".yaml", ".yml")  # they name files or have keys
# What reads a geodatabase without the geoprocessor, and so without naming its datasets.
_READERS = {"fiona", "geopandas", "osgeo", "pyogrio", "sqlite3", "subprocess"}
_STEPS_UP = re.compile(r"(?<![\w/.])\.\./[^\s'\"<>|;,*?{}]*")
_TO_NAME = re.compile(r".*\w")  # without the full stop behind it
_CONNECTION = re.compile(r".*?(%s)(?=/|$)" % "|".join(map(re.escape, CONNECTIONS)), re.IGNORECASE)
_DATABASE_FILE = "geodatabase.gpkg"  # in the folder of a geodatabase
_PACKAGE = "%packageWorkspace%"  # the toolbox's folder
_ADDRESS = re.compile(r"file:(?://)?((?:/|%s).*?)(?:\?.*)?" % _PACKAGE)  # of a file: "file:/data/towns.db?mode=ro"

_Script = collections.namedtuple("Script", "path nodes constants names")
# A path that a script puts together, with gaps. `is_own`: it is told as seen from the script. `is_pattern`: it means all
# that fits.
_Made = collections.namedtuple("Made", "script path is_own is_pattern")


class _Program:
    def __init__(self, name, text, home, stays, is_alone=False):
        self.start, self.home = os.path.abspath(name), os.path.abspath(home)
        self.stays = stays
        self.own = set()  # paths that are told as seen from the scripts: what lies there is carried, whatever else names it
        self.with_code = set()  # folders that stay, though modules are found by them alone
        self.words, self.settings = Words(), Words()  # `settings`: what their files say
        self.scripts, self.unread = {}, []  # what they say, by their paths; null for those that Python cannot read
        self.paths, self.made, self.workspaces, self.secrets = [], [], [], []
        self.lost = []  # connections that are not there: no script makes them
        self.in_homes = []  # what lies in the home folder of whoever runs it
        self.files, self.geodatabases, self.toolboxes, self.whole = set(), set(), set(), set()
        self.folders = set()  # that are there also when nothing in them comes along
        self.named_toolboxes, self.opens_toolbox = set(), False  # those that only a run opens
        self.loaders = set()  # scripts that may import what no text names
        self.silent, self.read_whole = set(), set()  # modules that nobody has to read; folders where all are read
        self._read(self.start, text)
        if is_alone:
            return
        before = -1
        while before < self.words.count():  # scripts that are found say more
            before, self.searched = self.words.count(), set()
            for folder in list(dict.fromkeys(self._places())):
                self._look_into(folder)
            for path, is_pattern in list(dict.fromkeys((made.path, made.is_pattern) for made in self.made)):
                self._lay(path, is_pattern)

    # --- what scripts say

    def _read(self, path, text=None):
        self.scripts[path] = None
        try:
            text = read(path)[0] if text is None else text
            nodes = constants.separate(ast.parse(text))
        except (SyntaxError, ValueError, OSError) as error:
            reason = str(getattr(error, "msg", None) or getattr(error, "strerror", None) or error)
            self.unread.append({"script": path, "line": getattr(error, "lineno", None) or 0, "reason": reason})
            return
        known = constants.Constants(nodes, own_place(path, text, self.home), passed_places(nodes))
        joined = [(node, known.said(node).template) for node in known.outermost(nodes)]
        joined += [(said.node, place) for said in texts_of(nodes) if said.value.startswith(_PACKAGE)
                   for place in said.value.split(";")]
        self.own.update(os.path.normpath(self._meant(place)) for node, place in joined
                        if self.stays and (place.startswith(_PACKAGE) or known.is_own(node)))
        joined = [(node, self._meant(place)) for node, place in joined]
        behind = {part for node, place in joined if self._stays(place) for part in ast.walk(node)}
        script = self.scripts[path] = _Script(path, nodes, known, tool_names(nodes))
        self.secrets += [{"file": path, "line": line} for line in secrets_of(nodes)]
        for said in texts_of(nodes):
            places = [place for _, place in said_paths(said.value, said.goes_on)]
            for place in dict.fromkeys(places) if said.use != "scratch" else ():
                self._add_path(path, said.node, place)
            if said.node not in behind:  # names of what lies in a folder that stays mean nothing here
                self.words.add(self._without_folders(said.value, places))
            self._add_steps_up(path, said.value)
        if any(getattr(node, "attr", "").lower() == "fid" for node in nodes):
            self.words.add("FID")  # "row.FID" asks for the ids as a condition does
        for node, text in joined:
            if text.startswith(constants.USERS_HOME):
                self._add_of_home(path, node, text)
                continue
            if self._stays(text):
                continue
            self.words.add(self._without_folders(text, [place for _, place in said_paths(text)]))
            if os.path.isabs(text) and "\n" not in text:
                place = as_called(with_gaps(os.path.normpath(text)))
                is_pattern = bool(re.search(PATTERN, place))
                self.made.append(_Made(known.script, without_wildcards(place), known.is_own(node), is_pattern))
                connection = _CONNECTION.match(place)
                if connection and GAP not in place and not os.path.exists(connection[0]):
                    self.lost.append({"script": path, "line": node.lineno, "path": connection[0]})
        for node in nodes:
            self._read_node(script, node)

    def _without_folders(self, text, places):
        """The folders in whole paths are no words: who names one of them means that one."""
        folders = [place if self._stays(place) else os.path.dirname(database_of(place) or place) for place in places]
        for folder, times in collections.Counter(folders).items():
            text = text.replace(folder, "", times)
        return text

    def _stays(self, path):
        """Whether a path leads to what is not carried: the longest beginning that scripts say decides."""
        place = os.path.normpath(path) if self.stays and path else ""
        if place in self.own:
            return False
        while place not in self.stays and os.path.dirname(place) != place:
            place = os.path.dirname(place)
        return self.stays.get(place, False)

    def _add_steps_up(self, file, text):
        """Of "cat ../data/notes.txt": who says so is often in the folder of his script."""
        for steps in filter(None, map(_TO_NAME.match, dict.fromkeys(_STEPS_UP.findall(text)))):
            path = os.path.normpath(os.path.join(os.path.dirname(file), steps[0]))
            if os.path.exists(database_of(path) or path) and not _is_everybodys(path):
                self.made.append(_Made(file, path, True, False))

    def _add_of_home(self, script, node, text):
        path = os.path.expanduser(known_folder(with_gaps(text))[1:])
        if os.path.exists(path) and not _is_everybodys(os.path.normpath(path)):
            self.in_homes.append({"script": script, "line": node.lineno, "path": path})

    def _add_path(self, script, node, path, is_own=False):
        self.paths.append({"script": script, "line": node.lineno, "path": path, "isOwn": is_own})

    def _read_node(self, script, node):
        if constants.name_of(node) in LOADERS:
            self.loaders.add(script.path)
        if isinstance(node, ast.Import):
            parts = {part for alias in node.names for part in alias.name.split(".")}
            self.words.modules.update(parts)
            if parts & LOADERS:
                self.loaders.add(script.path)
        elif isinstance(node, ast.ImportFrom):
            self.words.modules.update((node.module or "").split(".") + [alias.name for alias in node.names])
            if node.module in LOADERS or loads_all(node):
                self.loaders.add(script.path)
        elif isinstance(node, ast.Call):
            if opens_toolbox(node, script.names):
                found = [self._toolbox(script, each) for each in arguments_of(node)]
                self.opens_toolbox |= None in found
                self.toolboxes.update(filter(None, found))
            if package_path(node, self.home):
                self._add_path(script.path, node, package_path(node, self.home), is_own=True)
        elif isinstance(node, ast.Assign):
            targets = [getattr(target, "attr", "").lower() for target in node.targets]
            if "workspace" in targets:
                said = script.constants.said(node.value)
                place = self._meant(said.template)
                self.workspaces.append(place if os.path.isabs(place) else self._meant(said.text))

    def _meant(self, text):
        """Packed scripts name what lies beside their toolbox, and some that read databases give an address."""
        address = _ADDRESS.fullmatch(text or "")
        return text and re.sub("^" + _PACKAGE, lambda _: self.home, address[1] if address else text)

    def _toolbox(self, script, node):
        text = self._meant(script.constants.said(node).text) or ""
        return toolbox_at(text, script.path, self.home)

    # --- where they may mean it

    def _places(self):
        for folder in [os.path.dirname(script.constants.script) for script in self.scripts.values() if script]:
            yield folder
            while os.path.exists(folder + "/__init__.py") or self._goes_on_above(folder):
                folder = os.path.dirname(folder)
                yield folder
        yield self.home
        for path in [said["path"] for said in self.paths]:
            if self._stays(path):
                self._look_for_code(path)
                continue
            path = as_called(path)
            path = os.path.dirname(database_of(path) or os.path.join(path, ""))
            yield path if os.path.isdir(path) else os.path.dirname(path)
        for path in [made.path for made in self.made if made.is_own]:
            yield self._folder_of(path)

    def _look_for_code(self, folder):
        """Modules come along, also from a folder whose data stays: they name data themselves."""
        if os.path.isdir(folder) and not database_of(folder):
            found = [entry.path for entry in os.scandir(folder) if entry.name.endswith(_CODE) or entry.is_dir()]
            if any(self.words.name_module(path) and not self._is_known(path) for path in found):
                self.with_code.add(folder)

    def _is_known(self, module):
        """Whether a script finds it from its own place."""
        folders = [os.path.dirname(script) for script in self.scripts] + [self.home]
        return any(os.path.exists(os.path.join(folder, os.path.basename(module))) for folder in folders)

    @staticmethod
    def _folder_of(path):
        folder = database_of(path) or known_folder(path)
        return folder if os.path.isdir(folder) and not database_of(folder) else os.path.dirname(folder)

    def _goes_on_above(self, folder):
        """Up to the toolbox's folder, or to one that has both."""
        common = os.path.commonpath([folder, self.home])
        return folder != common and not _is_everybodys(common)

    def _look_into(self, folder):
        if folder in self.searched or _is_everybodys(folder) or not is_here(folder) or not os.path.isdir(folder):
            return
        if os.path.islink(folder) and self._lies_in(os.path.realpath(os.path.dirname(folder)), os.path.realpath(folder)):
            return  # it leads back
        self.searched.add(folder)
        entries = sorted(os.scandir(folder), key=lambda entry: entry.name)
        names = {entry.name for entry in entries}
        for entry in entries:
            is_code = entry.is_dir() or entry.name.endswith(_CODE)
            # Library modules are loaded by their names, and not for every pattern or word in a large library.
            is_said = entry.name in self.words.all if entry.path in self.silent else self.words.name(entry.name, names)
            is_named = is_said or (is_code and self.words.name_module(entry.path))
            if is_named and is_code and is_pythons(entry.path):
                continue
            if is_named and entry.name.startswith(".") and entry.is_file():
                self.files.add(entry.path)  # who packs hears that it stays
            elif is_named and not entry.name.startswith((".", "__pycache__")):
                self._take(entry.path)
        for path in list(self.words.paths):
            self._lay(os.path.join(folder, path))

    def _lay(self, path, is_pattern=False):
        """Over the disk. What a gap stands for is a number, a date or a word; that of a pattern is anything."""
        folder = self._folder_of(path)
        if is_here(folder) and os.path.isdir(folder) and not (GAP in path and _is_everybodys(folder)):
            if not re.search(r"(^|/)\.[^./]", os.path.relpath(folder, self.home)):  # hidden ones stay here
                self.folders.add(folder)
            for found in laid(path, (lambda _: True) if is_pattern else self.words.fill):
                if not self._has_home(found):
                    self._take(found)

    def _take(self, path):
        name = path.lower()
        if name.endswith(DATABASES):
            self.geodatabases.add(path)
        elif os.path.isdir(path):
            is_code = any(name.endswith(_CODE) for name in os.listdir(path)) and not self._has_home(path)
            if is_code:
                self._take_library(path)
            self.folders.add(path)
            self._look_into(path)
        elif name.endswith((".py", ".pyw")):
            self._read_all([path])
        elif name.endswith(_TOOLBOXES):
            self.named_toolboxes.add(path)
        elif os.path.isfile(path) and path not in self.files:
            self.files.add(path)
            self._read_settings(path)

    def _take_library(self, path):
        """All of it comes along. What no script reaches is read only where it may need something itself."""
        libraries = self.whole | {path}  # what they load is their own
        is_searched = any(not any(self._lies_in(loader, library) for library in libraries) for loader in self.loaders)
        if path in self.whole and (path in self.read_whole or not is_searched):
            return
        self.whole.add(path)
        if is_searched:
            self.read_whole.add(path)
        for folder, _, names in os.walk(path):
            for file in [os.path.join(folder, name) for name in names]:
                if is_searched or (file not in self.silent and not (file.endswith(".py") and is_silent(file))):
                    self._read_all([file])
                    self._read_settings(file)
                else:
                    self.silent.add(file)

    def _read_settings(self, path):
        if path.lower().endswith(_SETTINGS) and os.path.isfile(path) and os.path.getsize(path) < 1 << 16:
            with open(path, encoding="utf-8", errors="replace") as file:
                text = file.read()
            self.secrets += [{"file": path, "line": line} for line in secrets_in(text)]
            for words in (self.words, self.settings):
                words.add(self._without_folders(text, [place for _, place in said_paths(text)]), has_gaps=False)
            self._add_steps_up(path, text)

    def _read_all(self, paths):
        for path in paths:
            if path.endswith((".py", ".pyw")) and path not in self.scripts:
                self._read(path)

    def _has_home(self, folder):
        """Who names such a folder does not mean all of it."""
        places = (os.path.dirname(self.start), self.home)
        return folder in SHARED or any((place + "/").startswith(folder.rstrip("/") + "/") for place in places)

    # --- the folder that the package stands for

    def _root(self):
        """The one that holds the toolbox, and all that scripts tell from their own place."""
        root = self.home
        for script, path, is_own, _ in self.made:
            folder, own = self._folder_of(path), os.path.dirname(script)
            # Scripts that lie elsewhere have their neighbours around them in the package, too.
            is_far = self.home not in map(os.path.commonpath, ([own, self.home], [folder, self.home]))
            if is_own and not self._lies_in(folder, own) and not (is_far and not self._lies_in(self.home, folder)):
                common = os.path.commonpath([root, folder, own])
                root = root if common in ("/", "/home") else common
        for path in [said["path"] for said in self.paths]:
            if self._lies_in(root, path) and not _is_everybodys(path) and not self._stays(path):
                root = path
        return root

    @staticmethod
    def _lies_in(path, folder):
        return (path + "/").startswith(folder.rstrip("/") + "/")

    # --- what only a run knows

    def answer(self):
        scripts = [script for script in self.scripts.values() if script]
        given = given_names(scripts)
        users, files, own = names_from(given, USERS), names_from(given, FILES), names_from(given, {"__file__"})
        root, opened, calls = self._root(), [], []
        toolboxes = self.toolboxes | {said["path"] for said in self.paths if said["path"].lower().endswith(_TOOLBOXES)}
        if self.opens_toolbox:
            toolboxes |= self.named_toolboxes
        for script in scripts:
            known = RunKnown(script, users, files)
            calls.append({"script": script.path, "writes": known.writes, "calls": known.calls})
            found = [(line, uses, self._folders(self._meant(folder))) for line, folder, uses in known.folders]
            found += [(line, uses, self._given(self._meant(text))) for line, text, uses in known.given
                      if self._is_workspace(self._meant(text))]
            found += [(gap.line, gap.uses, self._fitting(self._meant(gap.path), gap.source)) for gap in known.gaps]
            found += [(line, [], [{"path": os.path.dirname(root), "hasHome": True}]) for line in climbs(script, own)]
            opened += [{"script": script.path, "line": line, "uses": uses, "folders": folders}
                       for line, uses, folders in found if folders]
        if databases := self._read_by_others():
            opened.append({"script": self.start, "line": 0, "uses": [],
                           "folders": [{"path": path, "hasHome": False} for path in sorted(databases)]})
        return {"root": root, "scripts": list(self.scripts), "unread": self.unread, "paths": self.paths,
                "files": sorted(self.files), "geodatabases": sorted(self.geodatabases), "folders": sorted(self.folders),
                "toolboxes": sorted(filter(os.path.isfile, toolboxes)),
                "unsure": sorted(self.named_toolboxes) if self.opens_toolbox else [], "whole": sorted(self.whole),
                "words": sorted(word.lower() for word in self.words.all),
                "patterns": sorted(pattern.lower() for pattern in self.words.patterns), "pieces": self.words.pieces,
                "opened": opened, "calls": calls, "secrets": self.secrets, "lost": self.lost,
                "inHomes": self.in_homes,
                "withCode": sorted(self.with_code), "silent": sorted(self.silent - set(self.scripts))}

    @staticmethod
    def _is_workspace(text):
        """Whether a tool may use all that is there; of a server that would be too much. A name alone is that of a table."""
        is_place = is_here(text) if os.path.isabs(text) else text.lower().endswith(DATABASES)
        return is_place and database_of(text) in (None, text) and not text.lower().endswith(CONNECTIONS)

    def _given(self, workspace):
        """Into a folder many tools only write, and years of results may lie there: its user hears of it instead."""
        return [dict(place, hasHome=place["hasHome"] or not database_of(place["path"]))
                for place in self._folders(workspace)]

    def _read_by_others(self):
        """Geodatabases that nobody asks for by the names of their datasets."""
        carried = [said["path"] for said in self.paths if not self._stays(said["path"])]
        databases = self.geodatabases | set(map(database_of, carried)) - {None}
        reads_all = self.words.modules & _READERS or _DATABASE_FILE in self.words.all
        return databases if reads_all else set()

    def _folders(self, folder):
        """`folder`: "" for the workspace; None for one that nobody knows. Those that hold the script are marked."""
        named = [said["path"] for said in self.paths]
        folders = [folder] if folder else named if folder is None or None in self.workspaces else self.workspaces
        places = {found for place in folders if not self._stays(place) for found in self._laid_folders(place)}
        if folder is None and not places and not any(map(self._stays, folders)):
            places = {self.home}  # nobody knows which, and its user has to hear of it
        return [{"path": place, "hasHome": self._has_home(place)} for place in sorted(places)
                if os.path.isdir(place) or database_of(place)]

    def _laid_folders(self, folder):
        path = with_gaps(os.path.normpath(folder))
        if GAP in path:
            return laid(path, self.words.fill) or laid(path)
        if not os.path.isabs(path):  # in the current folder, which may be any of these
            places = [os.path.normpath(os.path.join(place, up, path)) for up in ("", "..") for place in self._places()]
            path = next(filter(os.path.isdir, places), path)
        path = as_called(path)
        return [database_of(path) or path]

    def _fitting(self, path, source):
        """All that fits a path with gaps, where words do not say which. `source`: of a Gap."""
        path = with_gaps(os.path.normpath(path))
        folder = os.path.dirname(path)
        if self._stays(path):
            return []
        if database_of(path):
            return [{"path": database_of(path), "hasHome": False}] if source else []
        said = self.settings.lower  # numbers alone are no sign of what a file says
        words = {"user": lambda _: False, "file": lambda text: text.lower() in said}.get(source, self.words.fill)
        if _is_everybodys(known_folder(path)):
            return [{"path": known_folder(path), "hasHome": True}] if source else []
        if not is_here(known_folder(path)) or laid(path, words):
            return []
        is_alone = os.path.basename(path) == GAP
        folders = laid(folder, self.words.fill) if GAP in folder and source != "user" else []  # words may say these
        if folders or not is_alone:
            found = [each for place in folders or [folder] for each in laid(os.path.join(place, os.path.basename(path)))]
            return [{"path": each, "hasHome": False} for each in found if not self._has_home(each)]
        folder = known_folder(path)
        if self._has_home(folder):
            return [{"path": folder, "hasHome": True}] if source else []
        return self._all_in(folder)

    def _all_in(self, folder):
        """But for folders that nobody names: what lies in them was perhaps never meant. Their user hears of it."""
        found = laid(os.path.join(folder, GAP))
        inner = [path for path in found if os.path.isdir(path) and not database_of(path)]
        if not inner:
            return [{"path": folder, "hasHome": False}] if found else []
        stays = [path for path in inner if not self._names_something_in(path)]
        told = [{"path": stays[0] if len(stays) == 1 else folder, "hasHome": True}] if stays else []
        return [{"path": path, "hasHome": False} for path in found if path not in inner] + told

    def _names_something_in(self, folder):
        self._look_into(folder)
        return any(path.startswith(folder + "/") for path in self.files | self.geodatabases | self.whole | set(self.scripts))


def _is_everybodys(folder):
    return folder in SHARED or folder == os.path.expanduser("~")


def program(name, text, home, anywhere, stays):
    """`text`: of a script that its toolbox keeps, or None; `home`: the toolbox's folder.

    `stays`: by the whole paths that it says, whether the data there is not carried with it.
    """
    saidpaths.anywhere = anywhere
    constants.forget()  # modules may have been added since
    return _Program(name, text, home, stays).answer()


def places(path):
    """Where a script leads by itself, without its modules: `said`, by whole paths, and `found` from its own place."""
    saidpaths.anywhere = False
    if stays_at_home(path):
        return {"said": [], "found": []}
    constants.forget()
    script = _Program(path, None, os.path.dirname(path), {}, is_alone=True)
    found = {known_folder(made.path) for made in script.made if made.is_own}
    return {"said": [said for said in script.paths if not said["isOwn"]], "found": sorted(found)}
