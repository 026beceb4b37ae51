"""Reads scripts without running them, for framework/scripting/scriptparser.cpp, which starts it.

Standard input is a socket: a request comes as a line of JSON, and its answer goes back as one. A finding is a place
in a script that names data, a tool, a toolbox or another script. Columns count characters, from 0.
"""
import json
import signal
import socket
import sys
import threading

from carried import moved
from findings import parse
from newtexts import rebuild
from openedtoolboxes import with_whole_paths
from program import places, program
from scriptfiles import read, write
from toolboxfile import toolbox


def _moved(request):
    text, places, home = request["text"], request["places"], request["home"]
    own, script = places.pop("__file__", ""), places.pop("__script__", "")
    return moved(with_whole_paths(text, script, places, home) if script else text, places, home, own)


_REQUESTS = {
    "parse": lambda r: parse(r["name"], r["source"], r["isText"]),
    "read": lambda r: read(r["path"])[0],
    "write": lambda r: write(r["path"], r["text"], r["like"]),
    "rebuild": lambda r: rebuild(r["text"], r["findings"]),
    "program": lambda r: program(r["name"], r.get("text"), r["home"], r["anywhere"], r.get("stays", {})),
    "places": lambda r: places(r["path"]),
    "moved": _moved,
    "toolbox": lambda r: toolbox(r["path"]),
}


def _answer(line):
    request = json.loads(line)
    try:
        return {"answer": _REQUESTS[request["do"]](request)}
    except SyntaxError as error:
        return {"error": error.msg, "line": error.lineno or 0}
    except (ValueError, RecursionError, MemoryError) as error:  # what is no text, or nested too deep
        return {"error": str(error) or type(error).__name__, "line": 0}
    except OSError as error:
        return {"error": error.strerror or str(error), "line": 0}


def _talk():
    talk = socket.socket(fileno=0).makefile("rwb")
    for line in talk:
        talk.write(json.dumps(_answer(line)).encode("ascii") + b"\n")
        talk.flush()


def main():
    """With room for expressions that are nested as deep as Python itself can run them."""
    signal.signal(signal.SIGINT, signal.SIG_IGN)  # Ctrl+C is its caller's, who ends the talk when he ends
    sys.setrecursionlimit(100000)
    threading.stack_size(256 << 20)
    worker = threading.Thread(target=_talk)
    worker.start()
    worker.join()


if __name__ == "__main__":
    main()
