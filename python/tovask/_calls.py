"""The functions of the framework's library (framework/scripting/scriptcalls.h), and its objects in Python."""
import ctypes
import datetime
import math
import os

_NOTHING, _BOOL, _INTEGER, _NUMBER, _TEXT, _DATE, _OBJECT, _BYTES, _LIST = range(9)
_CALL, _GET, _PUT = 1, 2, 3
_DONE, _IS_METHOD, _UNKNOWN = 0, 1, 2
_FIRST_DAY = datetime.datetime(1899, 12, 30)


class ExecuteError(Exception):
    """A tool or another call that failed. Its text says why."""


class _Value(ctypes.Structure):
    _fields_ = [("kind", ctypes.c_int32), ("integer", ctypes.c_int64), ("number", ctypes.c_double),
                ("text", ctypes.c_void_p), ("object", ctypes.c_void_p)]


def _load():
    here = os.path.dirname(os.path.abspath(__file__))
    library = ctypes.CDLL(os.path.join(here, "..", "..", "libqiroframework.so"))
    library.tovask_start.restype = library.tovask_create.restype = ctypes.c_void_p
    library.tovask_create.argtypes = [ctypes.c_char_p]
    library.tovask_call.argtypes = [ctypes.c_void_p, ctypes.c_char_p, ctypes.c_int32, ctypes.POINTER(_Value),
                                    ctypes.c_int32, ctypes.POINTER(_Value)]
    library.tovask_source.argtypes = library.tovask_release.argtypes = [ctypes.POINTER(_Value)]
    library.tovask_parameters.argtypes = [ctypes.c_char_p, ctypes.POINTER(_Value)]
    library.tovask_release.restype = ctypes.c_int32
    return library


_library = _load()


def _bytes_of(text):
    # Names of files may hold bytes that are no text.
    return text.encode("utf-8", "surrogateescape")


# Dates are days since the first one. The time of day counts forwards, also before it: -1.75 is 18 hours into
# the day before.
def _date_of(number):
    day = math.trunc(number)
    return _FIRST_DAY + datetime.timedelta(days=day) + datetime.timedelta(days=abs(number - day))


def _number_of(date):
    if date.tzinfo:  # data has the time of Greenwich
        date = date.astimezone(datetime.timezone.utc).replace(tzinfo=None)
    span = date - _FIRST_DAY
    time = (span - datetime.timedelta(days=span.days)) / datetime.timedelta(days=1)
    return span.days + time if span.days >= 0 else span.days - time


def _piece(item):
    """One of several texts, as tools read them: in quotes where it holds what separates them."""
    text = "" if item is None else str(item)
    if text and not set(text) & set(";'\"()") and not any(letter.isspace() for letter in text):
        return text
    return "'%s'" % text.replace("'", "''")


def _record(item):
    return " ".join(_piece(cell) for cell in item) if isinstance(item, (list, tuple)) else _piece(item)


def _fill(value, given):
    """Puts a Python value into a _Value; answers what has to live as long as that."""
    if given is None:
        value.kind = _NOTHING
    elif isinstance(given, bool):
        value.kind, value.integer = _BOOL, given
    elif isinstance(given, int) and -2**63 <= given < 2**63:  # larger ones travel as texts
        value.kind, value.integer = _INTEGER, given
    elif isinstance(given, float):
        value.kind, value.number = _NUMBER, given
    elif isinstance(given, datetime.datetime):
        value.kind, value.number = _DATE, _number_of(given)
    elif isinstance(given, Object):
        value.kind, value.object = _OBJECT, given._handle
        return given
    elif isinstance(given, (bytes, bytearray, memoryview)):
        kept = ctypes.create_string_buffer(bytes(given))
        value.kind, value.integer, value.text = _BYTES, len(kept) - 1, ctypes.addressof(kept)
        return kept
    else:
        if isinstance(given, (list, tuple)):  # of values, or of the records of a table
            given = ";".join(_record(item) for item in given)
        kept = ctypes.create_string_buffer(_bytes_of(os.fspath(given) if hasattr(given, "__fspath__") else str(given)))
        value.kind, value.text = _TEXT, ctypes.addressof(kept)
        return kept
    return None


def _take(value):
    """The Python value of an answer, which is given back."""
    kind, result = value.kind, None
    if kind == _BOOL:
        result = bool(value.integer)
    elif kind == _INTEGER:
        result = value.integer
    elif kind == _NUMBER:
        result = value.number
    elif kind == _DATE:
        result = _date_of(value.number)
    elif kind == _TEXT:
        result = ctypes.string_at(value.text).decode("utf-8", "surrogateescape")
    elif kind == _BYTES:
        result = ctypes.string_at(value.text, value.integer)
    elif kind in (_OBJECT, _LIST):
        result = Object(value.object)
        value.object = None  # the object's now
        if kind == _LIST:
            result = List(result)
    _library.tovask_release(value)
    return result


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
    """An object of the geoprocessor: rows, descriptions, results. Rows can be gone through once."""

    __slots__ = ("_handle",)

    def __init__(self, handle):
        object.__setattr__(self, "_handle", handle)

    def __del__(self):
        self.release()

    def release(self):
        """Ends the rows of a cursor. What it has written and could not keep raises ExecuteError."""
        handle, value = self._handle, _Value(kind=_OBJECT)
        object.__setattr__(self, "_handle", None)
        if handle:
            value.object = handle
            if _library.tovask_release(value) != _DONE:
                raise ExecuteError(_take(value))

    def invoke(self, name, kind, arguments=()):
        values = (_Value * max(len(arguments), 1))()
        kept = [_fill(value, given) for value, given in zip(values, arguments)]
        result = _Value()
        if not self._handle:
            raise ExecuteError("The object was released.")
        code = _library.tovask_call(self._handle, _bytes_of(name), kind, values, len(arguments), result)
        del kept
        answer = _take(result)
        if code == _IS_METHOD:
            return self.method(name)
        if code == _UNKNOWN:
            raise AttributeError(answer or name)
        if code != _DONE:
            raise ExecuteError(answer)
        return answer

    def get(self, name):
        return self.invoke(name, _GET)

    def put(self, name, value):
        self.invoke(name, _PUT, (value,))

    def method(self, name):
        def call(*arguments, **named):
            return self.invoke(name, _CALL, _in_order(name, arguments, named) if named else arguments)
        call.__name__ = name
        return call

    def __getattr__(self, name):
        if name.startswith("__"):
            raise AttributeError(name)
        return self.get(name)

    def __setattr__(self, name, value):
        self.put(name, value)

    def __iter__(self):
        step = self.method("Next")
        while (item := step()) not in (None, ""):
            yield item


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
    handle = _library.tovask_start()
    if not handle:
        raise ExecuteError("The geoprocessor cannot be started.")
    return Object(handle)


def create(kind):
    handle = _library.tovask_create(b"qiroGeoprocessing." + _bytes_of(kind))
    if not handle:
        raise ExecuteError("There are no objects of the kind '%s'." % kind)
    return Object(handle)


def source():
    """The text of the script that runs, when the toolbox keeps it."""
    result = _Value()
    code = _library.tovask_source(result)
    text = _take(result)
    if code != _DONE:
        raise ExecuteError(text or "There is no script to run.")
    return text
