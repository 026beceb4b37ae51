"""All names that scripts say, and what they may mean on the disk."""
import fnmatch
import os
import re

from laidpaths import GAP, is_like, is_number, with_gaps

_SEPARATORS = re.compile(r"[/\\;,\s'\"()=|<>]+")
_QUOTES = re.compile("[/;'\"]")  # around names with blanks: "my town/roads 2.shp;'old lots' 3"
_MEMBER = re.compile(r"([^\W\d]\w*)\.([\w%s]+)(\..*)?" % GAP)  # "plugins.area": a module, or a function of one


class Words:
    """All that scripts say, and what that may name."""

    def __init__(self):
        self.all, self.modules, self.patterns = set(), set(), set()
        self.lower = {}  # how they are spelled, by them in small letters
        self.paths = set()  # with gaps, as seen from any folder
        self.pieces = 0  # of a name that is put together from words alone: "{}{}"
        self.members = {}  # what is asked of modules, by their names

    def count(self):
        return sum(map(len, (self.all, self.modules, self.patterns, self.paths)))

    def add(self, text, has_gaps=True):
        """`has_gaps`: "{}" in it stands for what only a run knows."""
        known = with_gaps(text) if has_gaps else text
        parts = _QUOTES.split(known) if _QUOTES.search(known) else []
        for word in dict.fromkeys([text] + _SEPARATORS.split(known) + parts):
            if len(word) > 255:
                continue
            name = os.path.splitext(word)[0].replace(GAP, "")
            if member := _MEMBER.fullmatch(word):
                self.members.setdefault(member[1], set()).add(member[2])
            if GAP not in word and not re.search(r"[*?[]", word):
                self.all.add(word)
                self.lower.setdefault(word.lower(), set()).add(word)
            elif re.search(r"\w", word.replace(GAP, "") if "*" in word else name):
                self.patterns.add(word.replace(GAP, "*"))
                self.all.update([word] if "[" in word and GAP not in word else [])  # "lots [old].shp"
            elif not name:
                self.all.add(word.replace(GAP, ""))  # the ending of another word
                self.pieces = max(self.pieces, 0 if word.strip(GAP) else min(len(word), 3))
        self.all.discard("")
        if GAP in known and len(known) < 256 and re.fullmatch(r"[^/\n]*(/[^/\n]+)*", known) and re.search(r"[/.]\w", known):
            self.paths.add(os.path.normpath(known))

    def fill(self, text):
        """Whether a gap may stand for it."""
        return is_number(text) or text.lower() in self.lower

    def name(self, file, neighbours):
        """Whether a file may be meant, or something in a geodatabase."""
        base, ending = os.path.splitext(file)
        if file in self.all or base in self.all:
            return True
        if ending and not ending.startswith(".py") and self.lower.get(file.lower(), set()) - neighbours:
            return True  # tools take any letters, and imports do not
        if ending in self.all and any(word.startswith(base + ".") for word in self.all):
            return True
        return any(fnmatch.fnmatchcase(each, pattern) for pattern in self.patterns for each in (file, base))

    def name_module(self, path):
        """Whether a file or folder is a module that is imported, or that has what a text asks of it."""
        name = os.path.basename(path).split(".")[0]
        return name in self.modules or any(_has_member(path, member) for member in self.members.get(name, ()))


def _has_member(path, member):
    """Of "plugins.area": a module in the folder "plugins", or a function in "plugins.py"."""
    if os.path.isdir(path):
        return any(is_like(name.split(".")[0], member) for name in os.listdir(path) if name.endswith((".py", ".pyc", ".so")))
    if not path.endswith((".py", ".pyw")) or not os.path.isfile(path):
        return False
    with open(path, encoding="utf-8", errors="replace") as file:
        names = re.findall(r"^(?:async )?(?:def|class) (\w+)", file.read(), re.MULTILINE)
    return any(is_like(name, member) for name in names)
