"""Whether what the map and the pages beside the code name is there: each file and folder, and each word in backticks.
Prints what is not, a line each, and fails then."""
import pathlib
import re
import subprocess
import sys

LAYERS = ("platform", "src", "framework")
FILE = re.compile(r"[\w./-]*\w\.(?:h|cpp|py|sh|md)\b")
FOLDER = re.compile(r"(?<![\w/.<-])(?:platform|src|framework|include|tests|examples|resources)/[\w/]*\w(?!\w|\.\w)")
WORD = re.compile(r"[A-Za-z_]\w+")

tracked = subprocess.run(["git", "ls-files"], capture_output=True, text=True, check=True).stdout.split()


def endings(path):
    """All by which a text may name it: "os/files.h" for "platform/os/files.h"."""
    parts = path.split("/")
    return ["/".join(parts[i:]) for i in range(len(parts))]


places = {name for path in tracked for above in (path, *map(str, pathlib.PurePath(path).parents)) for name in endings(above)}
words = {word for path in tracked if path.endswith((".h", ".cpp", ".py", ".txt", ".sh", ".cmake"))
         for word in WORD.findall(pathlib.Path(path).read_text(errors="ignore"))}
words.update(word for path in tracked for word in WORD.findall(path.replace("_benchmark", " ")))

missing = []
for page in tracked:
    if page != "docs/architecture.md" and not (page.startswith(LAYERS) and page.endswith("README.md")):
        continue
    text = re.sub(r"```.*?```", "", pathlib.Path(page).read_text(), flags=re.S)
    named = [(name, name.replace("../", "") in places) for name in FILE.findall(text) + FOLDER.findall(text)]
    named += [(word, word in words) for quoted in re.findall(r"`([^`]+)`", text) for word in WORD.findall(quoted)]
    missing += [f"{page}: {name}" for name, is_there in named if not is_there]
print(*missing, sep="\n", end="\n" if missing else "")
sys.exit(bool(missing))
