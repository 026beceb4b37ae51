"""Modules that lie beside a script."""
import os
import sys


def module_files(script, level, parts, folders=()):
    """The files that an import reads: the module, and the packages around it. None for Python's own.

    `folders`: where modules are looked for that do not lie beside the script.
    """
    root = os.path.dirname(os.path.abspath(script))
    if level:
        for _ in range(level - 1):
            root = os.path.dirname(root)
    else:
        while os.path.exists(os.path.join(root, "__init__.py")):
            root = os.path.dirname(root)
        if parts[0] in sys.builtin_module_names:
            return []
    files, place = [], root
    for part in parts:
        place = os.path.join(place, part)
        files += [file for file in (os.path.join(place, "__init__.py"), place + ".py") if os.path.isfile(file)]
    if not files and not level and folders:
        return module_files(os.path.join(folders[0], "script"), 0, parts, folders[1:])
    return files


def is_pythons(path):
    """Whether a module is of Python's own library, which is wherever Python is: a copy of it may lie beside scripts."""
    folder, name = os.path.split(path)
    has_library = all(os.path.isfile(os.path.join(folder, file)) for file in ("os.py", "site.py", "encodings/__init__.py"))
    return has_library and name.split(".")[0] in sys.stdlib_module_names


def parts_of(node):
    return node.module.split(".") if node.module else []


def changed_at(path):
    try:
        return os.stat(path).st_mtime_ns
    except OSError:
        return None
