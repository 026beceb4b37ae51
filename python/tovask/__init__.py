"""The geoprocessor for Python.

    import tovask

    tovask.env.workspace = "/data/city.gdb"
    tovask.CopyFeatures_sample("roads", "copy")            # a tool, with the alias of its toolbox
    for row in tovask.SearchCursor("copy", "LANES > 2"):
        print(row.NAME)

Members and settings are those of docs/scripts.md, in any letter case. What fails raises ExecuteError.
The script of a tool finds its parameters with GetParameterAsText, and hands on what it made with
SetParameterAsText.
"""
import atexit
import functools
import sys
import types

from . import _calls
from ._calls import ExecuteError, Object

# Of the geoprocessor: values, where its other members are functions.
_VALUES = {name.lower(): name for name in (
    "AddOutputsToMap", "IsScriptTool", "LogHistory", "MaxSeverity", "MessageCount", "OverwriteOutput",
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


class _Module(types.ModuleType):
    """Settings are known here too: tovask.workspace is tovask.env.workspace."""

    def __getattr__(self, name):
        if name.startswith("__"):
            raise AttributeError(name)
        return _geoprocessor._get(name) if _is_value(name) else _geoprocessor._method(name)

    def __setattr__(self, name, value):
        if _is_value(name):
            _put_setting(name, value)
        else:
            super().__setattr__(name, value)


def CreateObject(kind):
    """A new object to fill: "ValueTable", "FieldMappings", "SpatialReference", "Point", "Array"."""
    return _calls.create(kind)


_geoprocessor = _calls.start()
env = _Environment()
atexit.register(_geoprocessor._free)
sys.modules[__name__].__class__ = _Module
