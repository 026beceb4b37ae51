"""What a script needs is found in time that grows with its length alone, whatever its texts are made of.

    longtexts.py READER

The usual way to miss that is an expression that tries a long word again from each of its letters: 1 MB takes it hours.
"""
import os
import signal
import sys
import tempfile

sys.path.insert(0, sys.argv[1])
import program

LIMIT = 20  # seconds of the processor; most take one
PIECES = ("0f", "7_", "password", "{", "%(", "[", "/a", "a b ", " /srv/a", "../", "-../", "@../more,", "HOME ", "(HOME/x.gdb)")
SCRIPT = """import os
text = %r
open(os.path.join(text, "notes.txt"))
open(f"%s/{text}.txt")
"""
# Each name stands for the one before, twice.
NAMES = "\n".join(["import os", "p0 = '/srv'"] + ["p%d = p%d + p%d[:0]" % (i, i - 1, i - 1) for i in range(1, 99)]
                  + ["open(os.path.join(p98, 'notes.txt'))"])


def too_slow(*_):
    raise TimeoutError


signal.signal(signal.SIGPROF, too_slow)
with tempfile.TemporaryDirectory() as home:
    os.makedirs(home + "/x.gdb")
    open(home + "/20240705T103031_20240705T103056_20240706T103031_east.txt", "w").close()
    pieces = [piece.replace("HOME", home) for piece in PIECES]
    scripts = {"1 MB of '%s'" % piece: SCRIPT % (piece * (1000000 // len(piece)), home) for piece in pieces}
    for name, script in {**scripts, "a chain of names": NAMES}.items():
        signal.setitimer(signal.ITIMER_PROF, LIMIT)
        try:
            found = program.program(home + "/run.py", script, home, False, {})
        except TimeoutError:
            sys.exit(name + " takes too long")
        signal.setitimer(signal.ITIMER_PROF, 0)
        assert not found["unread"], found["unread"]
print(len(PIECES), "texts")
