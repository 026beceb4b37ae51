"""The geoprocessor for Python.

    import tovask

    tovask.env.workspace = "/data/city.gdb"
    tovask.CopyFeatures_sample("roads", "copy")            # a tool, with the alias of its toolbox
    for row in tovask.SearchCursor("copy", "LANES > 2"):
        print(row.NAME)

Members and settings are those of docs/reference.md, in any letter case. What fails raises ExecuteError.
The script of a tool finds its parameters with GetParameterAsText, and hands on what it made with
SetParameterAsText.
"""
import _thread
import atexit
import functools
import os
import sys
import types

from . import _calls
from ._calls import ExecuteError, Object

# Of the geoprocessor: values, where its other members are functions.
_VALUES = {name.lower(): name for name in (
    "AddCommandLineToolToResult", "AddOutputsToMap", "IsScriptTool", "LogHistory", "MaxSeverity", "MessageCount", "OverwriteOutput",
    "ParameterCount", "ScriptVersion", "TemporaryMapLayers", "Toolbox")}


def _put_setting(name, value):
    if isinstance(value, (bytes, bytearray, memoryview)):
        raise TypeError("The setting '%s' takes no bytes." % name)
    if isinstance(value, (list, tuple)):  # names, as they are
        value = ";".join(str(item) for item in value)
    _geoprocessor._put(name, value)


class _Environment:
    """The settings: tovask.env.workspace, tovask.env.overwriteOutput."""

    def __getattr__(self, name):
        if name.startswith("__"):
            raise AttributeError(name)
        return self._named(name, _geoprocessor._get, name)

    def __setattr__(self, name, value):
        self._named(name, _put_setting, name, value)

    @staticmethod
    def _named(name, call, *arguments):
        try:
            return call(*arguments)
        except AttributeError:
            raise AttributeError("There is no setting '%s'. ListEnvironments() has the names of all." % name) from None


@functools.lru_cache(maxsize=None)
def _settings():
    return {name.lower() for name in _geoprocessor._method("ListEnvironments")()}


def _is_value(name):
    return name.lower() in _VALUES or name.lower() in _settings()


_unread_toolboxes = []  # whose tool this script is: read when it calls another one of them


@functools.lru_cache(maxsize=None)
def _method(name):
    method = _geoprocessor._method(name)
    method.__doc__ = _calls.help_of(name)
    if method.__doc__ is None and _unread_toolboxes:
        _geoprocessor._method("AddToolbox")(_unread_toolboxes.pop())
        method.__doc__ = _calls.help_of(name)
    return method


def _tell_loss(error):
    """At the end of the script. Those of tools have another way (runscript.py)."""
    sys.excepthook(type(error), error, error.__traceback__)


def _end_writers(worker=None):
    """A script that ends keeps what it wrote, also through cursors that nobody has released."""
    while True:
        try:
            if not _calls.end_writer():
                return
        except ExecuteError as error:
            _tell_loss(error)
            if worker:  # ends with this code when all else is done
                worker.Finalize(None, sys.exit, (1,), exitpriority=-1000)


def _end_as_worker(util):
    """Workers that are forked end without the steps of other scripts: multiprocessing has its own."""
    util.Finalize(None, _end_writers, (util,), exitpriority=0)


def _know_workers():
    util = sys.modules.get("multiprocessing.util")
    if util and not _prepared:
        _prepared.append(util)
        util.register_after_fork(env, lambda _: _end_as_worker(util))
        if util.process.current_process()._parent_pid:
            _end_as_worker(util)  # one that has loaded this by itself


def _prepare_workers():
    _know_workers()
    begins_program = sys._getframe(1).f_globals.get("__name__") == "subprocess"
    try:
        while not _calls.before_fork(begins_program):
            pass  # Ctrl+C is heard here
    except KeyboardInterrupt:
        _interrupted.append(True)


def _go_on_as_parent():
    """Python drops what is raised while it forks: Ctrl+C comes again right after that, from another thread."""
    if _interrupted:
        _interrupted.clear()
        _thread.start_new_thread(_thread.interrupt_main, ())


_prepared = []
_interrupted = []


class _Module(types.ModuleType):
    """Settings are known here too: tovask.workspace is tovask.env.workspace."""

    def __getattr__(self, name):
        if name.startswith("__"):
            raise AttributeError(name)
        return _geoprocessor._get(name) if _is_value(name) else _method(name)

    def __dir__(self):
        own = [name for name in self.__dict__ if name.startswith("__") or name in ("CreateObject", "ExecuteError", "env")]
        return own + _calls.members()

    def __setattr__(self, name, value):
        if _is_value(name):
            _put_setting(name, value)
        elif name.startswith("_") or name in self.__dict__ or isinstance(value, types.ModuleType):
            super().__setattr__(name, value)
        else:
            env._named(name, _put_setting, name, value)  # says that there is none


def CreateObject(kind):
    """A new object to fill: "ValueTable", "FieldMappings", "SpatialReference", "Point", "Array"."""
    return _calls.create(kind)


_geoprocessor = _calls.start()
env = _Environment()
atexit.register(_geoprocessor._free)
atexit.register(_end_writers)  # the last one is the first to run
_know_workers()
os.register_at_fork(before=_prepare_workers, after_in_parent=_go_on_as_parent, after_in_child=_interrupted.clear)
sys.modules[__name__].__class__ = _Module
