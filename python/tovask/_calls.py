"""The functions of the framework's library (framework/scripting/scriptcalls.h), and its objects in Python."""
import collections.abc
import ctypes
import datetime
import functools
import math
import operator
import os
import sys

_NOTHING, _BOOL, _INTEGER, _NUMBER, _TEXT, _DATE, _OBJECT, _BYTES, _LIST = range(9)
_CALL, _GET, _PUT = 1, 2, 3
_DONE, _IS_METHOD, _UNKNOWN = 0, 1, 2
_FIRST_DAY = datetime.datetime(1899, 12, 30)
# What scripts have several values in. Other sequences may be texts.
_SEVERAL = (list, tuple, range, collections.abc.Set, collections.abc.MappingView, collections.abc.Iterator)


class ExecuteError(Exception):
    """A tool or another call that failed. Its text says why."""


class _Value(ctypes.Structure):
    _fields_ = [("kind", ctypes.c_int32), ("integer", ctypes.c_int64), ("number", ctypes.c_double),
                ("text", ctypes.c_char_p), ("object", ctypes.c_void_p)]


def _load():
    here = os.path.dirname(os.path.abspath(__file__))
    library = ctypes.CDLL(os.path.join(here, "..", "..", "libqiroframework.so"))
    library.tovask_start.restype = library.tovask_create.restype = ctypes.c_void_p
    library.tovask_create.argtypes = library.tovask_start.argtypes = [ctypes.c_char_p]
    library.tovask_call.argtypes = [ctypes.c_void_p, ctypes.c_char_p, ctypes.c_int32, ctypes.POINTER(_Value),
                                    ctypes.c_int32, ctypes.POINTER(_Value)]
    for function in (library.tovask_source, library.tovask_members, library.tovask_release, library.tovask_drop,
                     library.tovask_end_of_call, library.tovask_end_writer):
        function.argtypes = [ctypes.POINTER(_Value)]
    library.tovask_text.argtypes = [ctypes.c_void_p, ctypes.POINTER(_Value)]
    library.tovask_parameters.argtypes = library.tovask_help.argtypes = [ctypes.c_char_p, ctypes.POINTER(_Value)]
    library.tovask_end.argtypes = [ctypes.c_void_p, ctypes.POINTER(_Value)]
    library.tovask_before_fork.argtypes = [ctypes.c_bool]
    library.tovask_before_fork.restype = ctypes.c_bool
    library.tovask_drop.restype = None
    library.tovask_release.restype = library.tovask_end.restype = ctypes.c_int32
    return library


_library = _load()
before_fork = _library.tovask_before_fork


def _bytes_of(text):
    # Names of files may hold bytes that are no text.
    return text.encode("utf-8", "surrogateescape")


_name_of = functools.lru_cache(maxsize=1024)(_bytes_of)  # of members, which loops use again and again


# Dates are days since the first one. The time of day counts forwards, also before it: -1.75 is 18 hours into
# the day before. Data has milliseconds: what is finer is cut off, so that no time becomes the next day's.
_DAY = 86400000


def _date_of(number):
    day = math.trunc(number)
    time = min(round(abs(number - day) * _DAY), _DAY - 1)
    return _FIRST_DAY + datetime.timedelta(days=day, milliseconds=time)


def _number_of(date):
    span = date - _FIRST_DAY
    time = (span.seconds * 1000 + span.microseconds // 1000) / _DAY
    return span.days + time if span.days >= 0 else span.days - time


def _text_of(item):
    """What an object stands for, such as the data that a tool has made."""
    result = _Value()
    if _library.tovask_text(item._handle, result) != _DONE:
        raise ExecuteError("An object in a list stands for no value of a tool: give the tool a text for it.")
    return _take(result)


def _piece(item):
    """One of several texts, as tools read them: in quotes where it holds what separates them."""
    if isinstance(item, (list, tuple)):  # a cell of a table that takes several
        item = _joined(item)
    text = "" if item is None else _text_of(item) if isinstance(item, Object) else str(item)
    if text and not set(text) & set(";'\"()") and not any(letter.isspace() for letter in text):
        return text
    return "'%s'" % text.replace("'", "''")


def _record(item):
    return " ".join(_piece(cell) for cell in item) if isinstance(item, (list, tuple)) else _piece(item)


def _joined(items):
    """The text of a list of values, or of the records of a table."""
    return ";".join(_record(item) for item in items)


def _fill(value, given):
    """Puts a Python value into a _Value, which keeps its text as long as that lives."""
    if isinstance(given, str):
        if "\0" in given:
            raise ValueError("A text cannot hold the character 0.")
        value.kind, value.text = _TEXT, _bytes_of(given)
    elif given is None:
        value.kind = _NOTHING
    elif isinstance(given, Object):
        value.kind, value.object = _OBJECT, given._handle
    elif isinstance(given, bool):
        value.kind, value.integer = _BOOL, given
    elif isinstance(given, int) and -2**63 <= given < 2**63:  # larger ones travel as texts
        value.kind, value.integer = _INTEGER, given
    elif isinstance(given, float):
        value.kind, value.number = _NUMBER, given
    elif type(given).__name__ in ("NaTType", "NAType", "datetime64") and str(given) in ("NaT", "<NA>"):
        value.kind = _NOTHING  # what pandas and numpy have for a missing value
    elif isinstance(given, datetime.datetime) and given.tzinfo:  # fields of days have use for the zone
        _fill(value, given.isoformat(timespec="milliseconds"))
    elif isinstance(given, datetime.datetime):
        value.kind, value.number = _DATE, _number_of(given)
    elif isinstance(given, (bytes, bytearray, memoryview)):
        given = bytes(given)
        value.kind, value.integer, value.text = _BYTES, len(given), given
    elif getattr(getattr(given, "dtype", None), "kind", None) in ("b", "i", "u", "f", "U", "O"):  # of numpy
        _fill(value, given.tolist())
    elif isinstance(given, _SEVERAL):
        _fill(value, _joined(given))
    else:
        _fill(value, os.fsdecode(given) if hasattr(given, "__fspath__") else str(given))


def _take(value):
    """The Python value of an answer, which is given back."""
    kind = value.kind
    if kind == _NOTHING:
        return None
    if kind == _NUMBER:
        return value.number
    if kind == _INTEGER:
        return value.integer
    if kind == _BOOL:
        return bool(value.integer)
    if kind == _DATE:
        return _date_of(value.number)
    if kind in (_OBJECT, _LIST):
        result = Object(value)
        return List(result) if kind == _LIST else result
    if kind == _TEXT:
        result = value.text.decode("utf-8", "surrogateescape")
    else:
        place = ctypes.c_void_p.from_buffer(value, _Value.text.offset)  # there may be zeros among bytes
        result = ctypes.string_at(place, value.integer)
    _library.tovask_release(value)
    return result


def _interrupt():
    """Ctrl+C, with how the call has ended to which it came: what a tool has done is there."""
    end = _Value()
    _library.tovask_end_of_call(end)
    words = _take(end)
    return KeyboardInterrupt(words) if words else KeyboardInterrupt()


def _in_order(tool, arguments, named):
    """The arguments of a tool by their places: Near_sample("towns", "rivers", "near", search_radius=50)."""
    result = _Value()
    code = _library.tovask_parameters(_bytes_of(tool), result)
    answer = _take(result)
    if code != _DONE:
        raise TypeError("'%s' is no tool, and takes no names of arguments." % tool)
    places = {name.lower(): place for place, name in enumerate(answer.split())}
    placed = list(arguments) + [None] * (len(places) - len(arguments))
    for name, value in named.items():
        place = places.get(name.lower(), -1)
        if place < len(arguments):
            raise TypeError("%s() takes %s: '%s' is none of them, or given twice."
                            % (tool, ", ".join(answer.split()), name))
        placed[place] = value
    return placed


class Object:
    """An object of the geoprocessor: rows, descriptions, results.

    Rows can be gone through once, and end with a "with" block; arrays again and again. All names that do not begin
    with "_" are the object's own: the fields of a row may have any."""

    __slots__ = ("_handle", "_drop", "_methods", "__weakref__")

    def __init__(self, value):
        object.__setattr__(self, "_drop", functools.partial(_library.tovask_drop, value))
        object.__setattr__(self, "_handle", value.object)
        object.__setattr__(self, "_methods", ())  # the names that are known for some

    # Ctrl+C arrives between the steps of Python functions, and Python forgets what is thrown in one that frees an
    # object. So there is none: the library is called at once.
    __del__ = property(operator.attrgetter("_drop"))

    def _free(self):
        drop = self._drop
        object.__setattr__(self, "_handle", None)
        object.__setattr__(self, "_drop", int)  # does nothing
        drop()

    def _end(self):
        """Ends the rows of a cursor. What it has written and could not keep raises ExecuteError."""
        result = _Value()
        if self._handle and _library.tovask_end(self._handle, result) != _DONE:
            raise ExecuteError(_take(result))

    def _invoke(self, name, kind, arguments=()):
        count = len(arguments)
        values = (_Value * count)() if count else None
        for place, given in enumerate(arguments):
            _fill(values[place], given)
        result, member = _Value(), _name_of(name)
        if not self._handle:
            raise ExecuteError("The object was released.")
        try:
            code = _library.tovask_call(self._handle, member, kind, values, count, result)
            answer = _take(result)
        except BaseException as raised:
            # Handlers of signals raise what they like, at any step. Nobody has the answer then, which may be a cursor.
            _library.tovask_drop(result)
            if isinstance(raised, KeyboardInterrupt):
                raise _interrupt() from None
            raise
        if code == _DONE:
            return answer
        if code == _IS_METHOD:
            object.__setattr__(self, "_methods", self._methods + (name,))
            return self._method(name)
        if code == _UNKNOWN:
            raise AttributeError(answer or name)
        raise ExecuteError(answer)

    def _get(self, name):
        return self._method(name) if name in self._methods else self._invoke(name, _GET)

    def _put(self, name, value):
        self._invoke(name, _PUT, (value,))

    def _method(self, name):
        def call(*arguments, **named):
            return self._invoke(name, _CALL, _in_order(name, arguments, named) if named else arguments)
        call.__name__ = name
        return call

    def __getattr__(self, name):
        if name.startswith("__"):
            raise AttributeError(name)
        try:
            return self._get(name)
        except AttributeError:
            if name != "release":
                raise
            return self._end

    def __setattr__(self, name, value):
        self._put(name, value)

    def __str__(self):
        """Of a result its output, which is empty where the tool makes nothing; other objects have no text."""
        try:
            output = self._get("ReturnValue")
        except (AttributeError, ExecuteError):
            return repr(self)
        return "" if output is None else str(output)

    def __iter__(self):
        try:
            count = self._get("Count")
        except AttributeError:  # of rows
            return self
        return map(self._method("GetObject"), range(count))  # None stands between the rings of an area

    def __next__(self):
        item = self._invoke("Next", _CALL)
        if item is None:
            self._end()  # others may have the table, also while the script keeps the cursor
            raise StopIteration
        return item

    def __enter__(self):
        return self

    def __exit__(self, *error):
        self._end()

    def __reduce_ex__(self, protocol):
        raise TypeError("Rows, results and other objects of the geoprocessor stay where they are, and cannot be copied or "
                        "sent to another process. Return plain values instead, such as row.NAME or str(result).")


class List(list):
    """A list of names or objects. Those who know other engines may go through it with Next and Reset."""

    def __init__(self, items):
        super().__init__(items)
        self._next = 0

    def __getattr__(self, name):
        members = {"next": self._step, "reset": self._begin}
        if name.lower() not in members:
            raise AttributeError(name)
        return members[name.lower()]

    def _begin(self):
        self._next = 0

    def _step(self):
        self._next += 1
        return self[self._next - 1] if self._next <= len(self) else None


def start():
    # Programs that have a Python in them name themselves here.
    runs = sys.executable or ""
    handle = _library.tovask_start(_bytes_of(runs) if "py" in os.path.basename(runs).lower() else None)
    if not handle:
        raise ExecuteError("The geoprocessor cannot be started.")
    return Object(_Value(kind=_OBJECT, object=handle))


def create(kind):
    handle = _library.tovask_create(b"qiroGeoprocessing." + _bytes_of(kind))
    if not handle:
        raise ExecuteError("There are no objects of the kind '%s'." % kind)
    return Object(_Value(kind=_OBJECT, object=handle))


def end_writer():
    """The script ends: ends one of the cursors that it writes with, and is false when there is none."""
    result = _Value()
    code = _library.tovask_end_writer(result)
    words = _take(result)
    if code not in (_DONE, _UNKNOWN):
        raise ExecuteError(words)
    return code == _DONE


def help_of(name):
    """What the geoprocessor says of a member or tool, for Python's help()."""
    result = _Value()
    _library.tovask_help(_bytes_of(name), result)
    return _take(result)


def members():
    """The names of all that the geoprocessor has, without tools and settings."""
    result = _Value()
    _library.tovask_members(result)
    return _take(result).split()


def source():
    """The text of the script that runs, when the toolbox keeps it."""
    result = _Value()
    code = _library.tovask_source(result)
    text = _take(result)
    if code != _DONE:
        raise ExecuteError(text or "There is no script to run.")
    return text
