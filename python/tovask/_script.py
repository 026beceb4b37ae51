"""The script of a tool that has no file, for workers that begin anew: they ask for it as the tool did (runscript.py)."""
from . import _calls

exec(compile(_calls.source(), "<script>", "exec"))
