"""Writes Python's values into rows, and reads them back: also those that other engines do not have."""
import datetime

import tovask

DATA = tovask.env.packageWorkspace + "/africa.gpkg/countries"
EAST = datetime.timezone(datetime.timedelta(hours=2))


class Seven:
    """A number as numpy has them."""
    dtype = type("", (), {"kind": "i"})

    def tolist(self):
        return 7


class NaTType(datetime.datetime):
    """A missing date, as pandas has it."""
    def __str__(self):
        return "NaT"


class NAType:
    """Any other missing value, as pandas has it."""
    def __str__(self):
        return "<NA>"


def kept(field, value):
    rows = tovask.UpdateCursor(DATA)
    row = rows.Next()
    try:
        row.SetValue(field, value)
    except tovask.ExecuteError:
        return "refused"
    rows.UpdateRow(row)
    rows.release()
    return next(iter(tovask.SearchCursor(DATA))).GetValue(field)


for field, value, expected in (
        ("name", 2**70, str(2**70)), ("area_km2", 2**63, 2.0**63), ("number", 2**64, "refused"),
        ("name", None, None), ("name", True, "True"), ("area_km2", True, 1), ("raw", b"\0\xff", b"\0\xff"),
        ("name", b"ab", "refused"), ("number", str(2**53 + 1), 2**53 + 1), ("number", 2.0**53, 2**53 + 1),
        ("number", 2**53, 2**53), ("number", Seven(), 7),
        ("day", datetime.datetime(2024, 5, 1, 1, tzinfo=EAST), datetime.datetime(2024, 4, 30, 23))):
    found = kept(field, value)
    assert found == expected, (field, value, found)
for missing in float("nan"), NaTType(2024, 5, 1), NAType():
    for field in "name", "number", "day":
        found = kept(field, missing)
        assert found is None, (field, missing, found)
tovask.SetParameterAsText(2, True)
