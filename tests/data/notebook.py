"""A notebook beside a geodatabase: it keeps a connection of its own, and reads the same file as a file, too.

notebook.py FILE takes a step from each line, and says "done".
"""
import hashlib
import sqlite3
import sys
import threading
import time

from osgeo import ogr

file = sys.argv[1]
own = sqlite3.connect(file, timeout=60, isolation_level=None)
for function in "ST_IsEmpty ST_MinX ST_MaxX ST_MinY ST_MaxY".split():
    own.create_function(function, 1, lambda shape: 1)  # that the triggers of spatial indexes name


def adds(rows):
    for _ in range(rows):
        own.execute("INSERT INTO cities (name) VALUES ('from a notebook')")


def looks():
    """Whoever closes a file loses all locks that his process has there."""
    with open(file, "rb") as whole:
        hashlib.md5(whole.read()).hexdigest()
    opened = ogr.Open(file)
    assert opened.GetLayerByName("cities").GetFeatureCount() >= 400


def reads():
    own.execute("BEGIN")
    own.execute("SELECT count(*) FROM cities").fetchall()


def locks():
    own.execute("BEGIN EXCLUSIVE")


def switches():
    """Another program ends the log that it has begun, and does not see who writes the first rows there."""
    other = sqlite3.connect(file, timeout=60, isolation_level=None, check_same_thread=False)
    other.execute("PRAGMA journal_mode = WAL").fetchall()
    own.execute("BEGIN IMMEDIATE")
    adds(1)
    end = threading.Thread(target=lambda: other.execute("PRAGMA journal_mode = DELETE").fetchall())
    end.start()
    time.sleep(0.3)
    own.execute("COMMIT")
    own.close()
    end.join()


for line in sys.stdin:
    step, *number = line.split()
    {"adds": adds, "locks": locks, "looks": looks, "reads": reads, "switches": switches}[step](*map(int, number))
    print("done", flush=True)
