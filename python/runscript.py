"""Runs the script of a tool (framework/scripting/scripttoolrun.cpp starts it).

    runscript.py FILE FUNCTION

"" for a file stands for a script without one, which the host has. A function is called when the script has run; ""
for none.

What the script raises becomes an error message of the tool, with the lines of the script. Ctrl+C is none: it cancels the
tool.
"""
import ctypes
import importlib.machinery
import os
import signal
import sys
import traceback
import types

_OWN = (os.path.abspath(__file__), os.path.join(os.path.dirname(os.path.abspath(__file__)), "tovask", ""))


def end_with_caller():
    """Who is killed cancels nothing. The script leaves what it does then, and so ends its workers."""
    signal_at_callers_end = 1  # PR_SET_PDEATHSIG

    def leave(*_):
        signal.signal(signal.SIGRTMAX, signal.SIG_IGN)  # it may come again, as the caller's threads end one by one
        sys.exit(1)
    signal.signal(signal.SIGRTMAX, leave)  # nobody else sends that one
    ctypes.CDLL(None).prctl(signal_at_callers_end, signal.SIGRTMAX)


def main(path, function):
    end_with_caller()
    import tovask
    from tovask import _calls

    tovask._tell_loss = lambda error: tovask.AddError(str(error))  # fails the tool
    sys.path.pop(0)  # the folder of this program
    sys.argv = [path]
    name = path or "<script>"
    try:
        if path:
            sys.path.insert(0, os.path.dirname(os.path.abspath(path)))
            with open(path, "rb") as file:
                text = file.read()
        else:
            text = _calls.source()
        script = compile(text, name, "exec")
        # A toolbox is no program. Workers that begin anew have it by the other name, and look for functions there.
        module = types.ModuleType("__mp_main__" if function else "__main__")
        module.__file__ = path or None
        module.__spec__ = None if path else importlib.machinery.ModuleSpec("tovask._script", None)
        sys.modules["__main__"] = sys.modules[module.__name__] = module  # functions go to other processes by its name
        exec(script, module.__dict__)
        if function:
            tovask._unread_toolboxes.append(path)
            getattr(module, function)()
    except SystemExit as end:
        if end.code is None or isinstance(end.code, int):
            return end.code or 0
        tovask.AddError(str(end.code))  # as Python prints it
        return 1
    except KeyboardInterrupt:
        return 128 + signal.SIGINT
    except BaseException as error:
        frames = [f for f in traceback.extract_tb(error.__traceback__)
                  if not os.path.abspath(f.filename).startswith(_OWN)]
        lines = traceback.format_list(frames) + traceback.format_exception_only(type(error), error)
        tovask.AddError("".join(lines).rstrip())
        return 1
    return 0


if __name__ == "__main__":
    sys.exit(main(*sys.argv[1:3]))
