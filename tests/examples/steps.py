"""Scripts whose steps count, whatever becomes of the script: steps.py CASE PLACE OUTPUT, alone or as a tool.

PLACE is a folder, a geodatabase or a connection; other programs know it as OTHERS."""
import os
import shutil
import signal
import subprocess
import sys
import tempfile

import tovask

CASE, PLACE, OUTPUT = sys.argv[1:] or [tovask.GetParameterAsText(i) for i in range(3)]
COUNTRIES = os.environ["AFRICA"] + "/countries"  # 57, of which 16 are landlocked
LANDLOCKED = "landlocked = 1"
IS_FOLDER = os.path.isdir(PLACE) and not PLACE.endswith(".gdb")


def data(name):
    return PLACE + "/" + name + (".shp" if IS_FOLDER else "")


def copy(source, target, where=""):
    tovask.CopyFeatures_sample(source, data(target), where)


def append(target):
    """As a colleague does it, with another program."""
    subprocess.check_call(["ogr2ogr", "-append", os.environ["OTHERS"], os.environ["AFRICA"], "countries", "-nln", target,
                           "-where", LANDLOCKED])


def fail():
    tovask.CopyFeatures_sample("/nowhere/roads.shp", data("none"))


def archived():
    """Rows move to another table, and a later step fails."""
    copy(COUNTRIES, "rows")
    copy(data("rows"), "archive", LANDLOCKED)
    rows = tovask.UpdateCursor(data("rows"), LANDLOCKED)
    for row in rows:
        rows.DeleteRow(row)
    fail()


def one_of_four():
    """What could not be done is told as an error, and the rest is done."""
    for name, source in ("a", COUNTRIES), ("b", COUNTRIES), ("c", "/nowhere/c.shp"), ("d", COUNTRIES):
        try:
            copy(source, name)
        except tovask.ExecuteError as refused:
            tovask.AddError(str(refused))


def taken_along():
    """The place is copied and gets another name."""
    copy(COUNTRIES, "first")
    copy(COUNTRIES, "second", LANDLOCKED)
    copy(COUNTRIES, "second")
    shutil.copytree(PLACE, os.environ["TAKEN"] + "/copied" + os.path.splitext(PLACE)[1])
    os.rename(PLACE, os.environ["TAKEN"] + "/renamed" + os.path.splitext(PLACE)[1])


def temporary():
    """A folder for what is only needed on the way."""
    folder = tempfile.mkdtemp()
    tovask.CreateFileGDB_management(folder, "between")
    tovask.CopyFeatures_sample(COUNTRIES, folder + "/between.gdb/rows")
    tovask.CopyFeatures_sample(folder + "/between.gdb/rows", folder + "/rows.shp", LANDLOCKED)
    copy(folder + "/rows.shp", "landlocked")
    shutil.rmtree(folder)


def edited_by_others():
    copy(COUNTRIES, "shared")
    append("shared")
    fail()


def beside_a_cursor():
    """Nobody waits for a cursor that was broken off: others see what it had written before the tool ran, and write."""
    copy(COUNTRIES, "open")
    rows = tovask.UpdateCursor(data("open"))
    rows.DeleteRow(rows.Next())
    copy(COUNTRIES, "made")
    append("made")
    seen = subprocess.check_output(["ogrinfo", "-so", os.environ["OTHERS"], "open"]).decode()
    assert "Feature Count: 56" in seen, seen
    row = rows.Next()
    if not IS_FOLDER:  # files know no transactions
        rows.DeleteRow(row)
    os.kill(os.getpid(), signal.SIGKILL)


def row_in_hand():
    """Others may change the row that a cursor has read before the tool: nothing of theirs is lost, nor of the script's."""
    copy(COUNTRIES, "hand")
    for theirs in "UPDATE hand SET region = 'theirs'", "DELETE FROM hand":
        rows = tovask.UpdateCursor(data("hand"), "name <> 'mine'")
        row = rows.Next()
        name, row.name = row.name, "mine"
        copy(COUNTRIES, "other")
        subprocess.check_output(["ogrinfo", os.environ["OTHERS"], "-sql", theirs + " WHERE name = '%s'" % name])
        try:
            rows.UpdateRow(row)
            rows.release()
            assert theirs.startswith("UPDATE")
        except tovask.ExecuteError as refused:
            assert theirs.startswith("DELETE") and "does not exist any more" in str(refused), refused
    assert [row.region for row in tovask.SearchCursor(data("hand"), "name = 'mine'")] == ["theirs"]


def read_while_replaced():
    """A search cursor does not go on with rows that are others by now."""
    copy(COUNTRIES, "read")
    rows = tovask.SearchCursor(data("read"))
    rows.Next()
    copy(COUNTRIES, "read", LANDLOCKED)
    try:
        for row in rows:
            pass
    except tovask.ExecuteError as refused:
        assert "written anew" in str(refused), refused
        copy(COUNTRIES, "told")


def own_output():
    """The tool's own output is written by a step."""
    tovask.CopyFeatures_sample(COUNTRIES, OUTPUT)
    tovask.CopyFeatures_sample(COUNTRIES, OUTPUT, LANDLOCKED)
    fail()


tovask.OverwriteOutput = True
globals()[CASE]()
