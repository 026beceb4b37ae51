"""Scripts that work on a table while another program writes it anew: loopcases.py PLACE, in a folder with africa.gpkg.

PLACE is a geodatabase, a GeoPackage of others, a shapefile or a server. Each case that ends otherwise than its table says
is printed; so are the warnings, which are the script's own.
"""
import multiprocessing
import os
import shutil
import sqlite3
import subprocess
import sys
import tempfile
import time

import tovask

ROWS = 400
REFRESH = f"remove 0 {ROWS}", f"add 0 {ROWS}"
DELIVERY = f"remove 0 {ROWS}", f"append 0 {ROWS}"  # its rows have the ids of the old ones


class Place:
    """Where the rows lie that are read, and what the script itself writes."""
    def __init__(self, name):
        self.name = name
        self.home = {"geodatabase": "city.gdb/", "others": "africa.gpkg/", "shapefile": "", "server": "city.pld/"}[name]
        self.ending = ".shp" if name == "shapefile" else ""
        if name == "geodatabase":
            tovask.CreateFileGDB_management(".", "city")
        with sqlite3.connect("africa.gpkg") as file:
            file.execute("alter table cities add num integer")
            file.execute("update cities set num = fid - (select min(fid) from cities)")
        tovask.CopyFeatures_sample("africa.gpkg/cities", "all.shp")
        tovask.CreateFileGDB_management(".", "delivery")
        tovask.CopyFeatures_sample("all.shp", "delivery.gdb/all")

    def make(self, name):
        """All cities, with the numbers 0 to 399."""
        data = self.home + name + self.ending
        tovask.CopyFeatures_sample("all.shp", data)
        return data


class OtherProgram:
    """Does what it is told, and says when it has."""
    def __init__(self):
        alone = {name: value for name, value in os.environ.items() if not name.startswith("GP_")}
        self.process = subprocess.Popen([sys.executable, __file__, "other"], stdin=subprocess.PIPE, stdout=subprocess.PIPE,
                                        text=True, env=alone)

    def does(self, data, *orders):
        for order in orders:
            self.process.stdin.write(f"{order} {data}\n")
            self.process.stdin.flush()
            answer = self.process.stdout.readline().strip()
            assert answer == "done", answer


def obey():
    for line in sys.stdin:
        order, first, end, data = line.split()
        try:
            if order == "remove":
                tovask.DeleteFeatures_sample(data, f"num >= {first} AND num < {end}")
            elif order == "append":
                tovask.Append_sample("delivery.gdb/all", data)
            elif order == "overwrite":
                tovask.OverwriteOutput = True
                tovask.CopyFeatures_sample("all.shp", data, f"num >= {first} AND num < {end}")
            elif order == "redraw":
                with tovask.UpdateCursor(data) as rows:
                    for row in rows:
                        row.Shape = row.Shape
                        rows.UpdateRow(row)
            else:
                with tovask.InsertCursor(data) as rows:
                    for number in range(int(first), int(end)):
                        row = rows.NewRow()
                        row.num = number
                        rows.InsertRow(row)
            print("done", flush=True)
        except tovask.ExecuteError as refusal:
            print(str(refusal).replace("\n", " "), flush=True)


def count(data, condition=""):
    return len(list(tovask.SearchCursor(data, condition)))


class Printed:
    """What the process prints meanwhile, which a host's script does elsewhere."""
    def __enter__(self):
        sys.stdout.flush()
        self.file, self.before = tempfile.TemporaryFile("w+"), os.dup(1)
        os.dup2(self.file.fileno(), 1)
        return self

    def __exit__(self, *_):
        os.dup2(self.before, 1)
        os.close(self.before)
        self.file.seek(0)
        self.text = self.file.read()


# What the loop does itself, before and behind the hundredth row.
def nothing(place):
    pass


def insert(place):
    with tovask.InsertCursor(place.home + "notes" + place.ending) as rows:
        rows.InsertRow(rows.NewRow())


def insert_here(place):
    with tovask.InsertCursor(place.home + "loop") as rows:
        rows.InsertRow(rows.NewRow())


def copy(place):
    tovask.CopyFeatures_sample("all.shp", place.home + "copy" + place.ending, "num < 5")


def copy_elsewhere(place):
    tovask.CopyFeatures_sample("all.shp", "copy.shp", "num < 5")


def copy_others_over_it(place):
    """As plain files."""
    for ending in "shp", "shx", "dbf":
        shutil.copyfile(f"others.{ending}", f"loop.{ending}")


CHANGED = "was changed while it was read; read it again."
RENEWED = "It has not come to all new ones."
ALL = "geodatabase others shapefile server"
SELECTED = "selected"  # in place of an order
LOOPS = (  # places, cursor, order, in the loop, what the other program does behind the hundredth row: rows that came (some were read ahead), last words
    ("geodatabase server", "SearchCursor", "", insert, REFRESH, 400, ""),
    ("geodatabase server", "SearchCursor", "num A", insert, REFRESH, 400, ""),
    ("geodatabase server", "SearchCursor", "", copy, REFRESH, 400, ""),
    ("others", "SearchCursor", "", copy_elsewhere, REFRESH, 400, ""),
    ("others", "SearchCursor", "num A", nothing, REFRESH, 400, ""),
    ("others", "SearchCursor", "", insert, REFRESH, 400, ""),
    ("others", "SearchCursor", "", insert, ("remove 150 400",), 400, ""),
    ("geodatabase others", "SearchCursor", "", insert_here, REFRESH, 400, ""),
    ("geodatabase others", "SearchCursor", "num A", insert_here, REFRESH, 400, ""),
    ("shapefile", "SearchCursor", "", nothing, REFRESH, None, CHANGED),
    ("shapefile", "SearchCursor", "", nothing, ("add 400 500",), 400, ""),
    ("shapefile", "SearchCursor", "", copy_others_over_it, (), None, CHANGED),
    ("shapefile", "SearchCursor", SELECTED, nothing, REFRESH, None, CHANGED),
    (ALL, "UpdateCursor", "", copy, REFRESH, 100, RENEWED),
    (ALL, "UpdateCursor", "num A", copy, REFRESH, 100, RENEWED),
    (ALL, "UpdateCursor", SELECTED, copy, REFRESH, 100, RENEWED),
    (ALL, "UpdateCursor", "", copy, ("remove 150 400", "add 150 400"), 150, RENEWED),
    ("geodatabase server", "UpdateCursor", "", copy, DELIVERY, 400, RENEWED),
    ("geodatabase server", "UpdateCursor", "num A", copy, DELIVERY, 400, RENEWED),
    ("geodatabase server", "UpdateCursor", SELECTED, copy, DELIVERY, 100, RENEWED),
    (ALL, "UpdateCursor", "", copy, ("remove 150 400",), 150, ""),
    (ALL, "UpdateCursor", "", copy, ("add 400 500",), 400, ""),
)


def loop(place, other, cursor, order, own, others):
    data, met, words = place.make("loop"), 0, ""
    if order == SELECTED:
        tovask.SelectByLocation_sample(data, "INTERSECT", data)
    with Printed() as printed:
        rows = getattr(tovask, cursor)(*(["loop"] if order == SELECTED else [data, "", "", "", order]))
        try:
            for row in rows:
                met += 1
                if cursor == "UpdateCursor":
                    row.population = 1
                    rows.UpdateRow(row)
                if met in (50, 100, 101):
                    own(place)
                if met == 100:
                    other.does(data, *others)
        except tovask.ExecuteError as refusal:
            words = str(refusal)
        rows.release()
    return met, words + printed.text.strip()


def loops(place, other):
    place.make("notes")
    tovask.CopyFeatures_sample("all.shp", "others.shp", "num >= 100")
    tovask.Append_sample("all.shp", "others.shp")
    for places, cursor, order, own, others, met, words in LOOPS:
        if place.name not in places:
            continue
        found = loop(place, other, cursor, order, own, others)
        isHosted = "GP_PIPE_NAME" in os.environ and words == RENEWED
        if found[0] != (met or found[0]) or not found[1].endswith("" if isHosted else words) or bool(found[1]) != (
                bool(words) and not isHosted):
            print(place.name, cursor, order, own.__name__, others, "ended as", *found)


def row_in_hand(place, other):
    """One that is gone is refused."""
    data = place.make("hand")
    rows = tovask.UpdateCursor(data)
    row = next(rows)
    copy(place)
    other.does(data, *REFRESH)
    row.population = 1
    try:
        rows.UpdateRow(row)
        print("a row that is gone was written")
    except tovask.ExecuteError as refusal:
        if "does not exist any more" not in str(refusal):
            print(refusal)


# What becomes of a layer in which rows are selected.
def deleted_here(layer):
    tovask.DeleteFeatures_sample(layer)


def deleted_by_worker(layer):
    with multiprocessing.get_context("fork").Pool(1) as pool:
        pool.map(deleted_here, [layer])


def use_copy(layer, out):
    tovask.CopyFeatures_sample(layer, out)
    return count(out)


def use_cursor(layer, out):
    return len([rows.UpdateRow(row) for rows in [tovask.UpdateCursor(layer)] for row in rows])


def use_deletion(layer, out):
    tovask.DeleteFeatures_sample(layer)
    return 0


REFUSED = "was written anew since rows of it were selected. Select them again."
SELECTIONS = (  # what the script does with the selected rows, and the other program; how they are used, and what comes of it
    (None, REFRESH, use_copy, REFUSED),
    (None, REFRESH, use_cursor, REFUSED),
    (None, REFRESH, use_deletion, REFUSED),
    (None, ("add 400 500",), use_copy, "selected"),
    (None, ("remove 0 400",), use_copy, 0),
    (deleted_here, ("add 400 500",), use_copy, 0),
    (deleted_by_worker, ("add 400 500",), use_copy, 0),
)


def selections(place, other):
    for number, (own, others, use, expected) in enumerate(SELECTIONS):
        data, layer, out = place.make(f"chosen{number}"), f"chosen{number}", place.make("old")
        tovask.SelectByLocation_sample(data, "INTERSECT", "africa.gpkg/countries")
        selected = count(layer)
        if own:
            own(layer)
        other.does(data, *others)
        try:
            found = use(layer, out)
        except tovask.ExecuteError as refusal:
            found = REFUSED if REFUSED in str(refusal) else str(refusal)
        if place.name == "shapefile" and found == REFUSED and others == ("remove 0 400",):
            continue  # the script has stood idle, and does not know the packed file again
        if found != (selected if expected == "selected" else expected) or not 0 < selected < ROWS:
            print(place.name, own, others, use.__name__, "ended as", found, "of", selected)
        if expected == REFUSED and count(out) != ROWS:
            print("the old output is gone")


def delivered(place, other):
    """Of the old rows none is meant any more, whoever has written the new ones."""
    def here(data, *orders):
        path = os.path.abspath(data)  # all rows, not the selected ones
        tovask.DeleteFeatures_sample(path)
        tovask.Append_sample("delivery.gdb/all", path)

    isShapefile = place.name == "shapefile"  # its new rows have other ids
    for write, expected in (other.does, REFUSED), (here, 0 if isShapefile else REFUSED):
        if place.name == "others" and write != here:
            continue  # a GeoPackage of others has no place to say so
        data = place.make("delivered")
        tovask.SelectByLocation_sample(data, "INTERSECT", "africa.gpkg/countries")
        write(data, *DELIVERY)
        with tovask.InsertCursor("delivered") as rows:  # who adds rows uses none that are selected
            rows.InsertRow(rows.NewRow())
        tovask.Append_sample("delivery.gdb/all", "delivered")
        try:
            found = use_deletion("delivered", None)
        except tovask.ExecuteError as refusal:
            found = REFUSED if REFUSED in str(refusal) else str(refusal)
        tovask.ClearSelection_management("delivered")
        if found != expected or count(data) != 2 * ROWS + 1:
            print(place.name, write.__name__, "left", count(data), "rows:", found)


def partly_selected(place, other):
    """The rows that are left are used, and the script hears of the others. Shapefiles are packed then, and refused."""
    if place.name == "shapefile":
        return
    data, out = place.make("partly"), place.make("rest")
    tovask.SelectByLocation_sample(data, "INTERSECT", data)
    other.does(data, "remove 150 400", "add 400 410")
    tovask.CopyFeatures_sample("partly", out)
    told = tovask.GetMessages(1)
    if count(out) != 150 or "Others have deleted 250 of the 400 rows that were selected" not in told:
        print(place.name, "copied", count(out), "rows:", told)
    with Printed() as printed:
        found = count("partly")
    if found != 150 or ("GP_PIPE_NAME" not in os.environ and "Others have deleted 250" not in printed.text):
        print(place.name, "found", found, "rows:", printed.text)


def redrawn(place, other):
    """All rows are where they were, also in a file that was packed for its new shapes."""
    data = place.home + "lands" + place.ending
    tovask.CopyFeatures_sample("africa.gpkg/countries", data)
    tovask.SelectByLocation_sample(data, "INTERSECT", data)
    selected = count("lands")
    time.sleep(0.5)  # nobody packs what the script has open
    other.does(data, "redraw 0 0")
    try:
        found = count("lands")
    except tovask.ExecuteError as refusal:
        found = refusal
    if found != selected:
        print(place.name, "finds", found, "of", selected, "rows that were drawn anew")


def copied(number):
    """In a forked worker, with all rows, and with those that its parent has selected."""
    home, ending, layer = work
    tovask.CopyFeatures_sample(layer, f"{home}part{number}{ending}")
    tovask.CopyFeatures_sample("all.shp", f"{home}whole{number}{ending}")
    return count(f"{home}part{number}{ending}"), count(f"{home}whole{number}{ending}"), count(layer)


def pools(place, other):
    """Workers that are forked within a loop leave its rows alone, and find what was selected."""
    global work
    tovask.SelectByLocation_sample(place.make("near"), "INTERSECT", "africa.gpkg/countries")
    work, selected = (place.home, place.ending, "near"), count("near")
    data = place.make("pool")
    rows, made = tovask.UpdateCursor(data), []
    for number, row in enumerate(rows):
        row.population = 7
        rows.UpdateRow(row)
        if number == ROWS // 2:
            with multiprocessing.get_context("fork").Pool(2) as pool:
                made = pool.map(copied, range(4))
    if count(data, "population = 7") != ROWS or made != [(selected, ROWS, selected)] * 4:
        print(place.name, "changed", count(data, "population = 7"), "rows; made", made, "of", selected)
    with tovask.InsertCursor(data) as rows:
        for number in range(ROWS):
            row = rows.NewRow()
            row.num = ROWS + number
            rows.InsertRow(row)
            if number == ROWS // 2:
                with multiprocessing.get_context("fork").Pool(2) as pool:
                    pool.map(copied, range(4, 6))
    if count(data) != 2 * ROWS:
        print(place.name, "has", count(data), "rows")


def asked_within(place, other):
    """What is asked within a loop is answered as the data is by then, and workers that are forked there can write."""
    global work
    data, met = place.make("renewed"), 0
    work = place.home, place.ending, data
    for row in tovask.SearchCursor(place.make("outer")):
        met += 1
        if met == 3:
            other.does(data, "remove 100 400")
            with multiprocessing.get_context("fork").Pool(2) as pool:
                found = [count(data), copied(6), *pool.map(copied, range(7, 9))]
            if found != [100] + [(100, ROWS, 100)] * 3:
                print(place.name, "answers", found)
    if met != ROWS:
        print(place.name, "gave", met, "rows")


def left_loops(place, other):
    """A cursor that a loop has left keeps nobody from writing: one for searching at once, one for changes behind a tool."""
    path = {"geodatabase": "city.gdb/geodatabase.gpkg", "others": "africa.gpkg"}.get(place.name)
    for cursor in ("SearchCursor", "UpdateCursor") if path else ():
        for order in "", "num A":
            rows = getattr(tovask, cursor)(place.make("left"), "", "", "", order)
            next(rows)
            if cursor == "UpdateCursor":
                copy_elsewhere(place)
            file = sqlite3.connect(path, timeout=0)
            try:
                file.execute("update gpkg_contents set description = 'by others'")
                file.commit()
            except sqlite3.OperationalError as refusal:
                print(place.name, cursor, order, refusal)
            file.close()
            rows.release()


# What a script has looked at, and holds on to, before nobody touches it for a while.
def finished_loop(layer):
    rows = tovask.SearchCursor(layer)
    return rows, [row for row in rows]


def left_with(layer):
    with tovask.SearchCursor(layer) as rows:
        return rows, next(rows)


def changed_rows(layer):
    with tovask.UpdateCursor(layer) as rows:
        for row in rows:
            row.population = 1
            rows.UpdateRow(row)
    return rows


def described(layer):
    return tovask.Describe(layer).ShapeType


def listed_fields(layer):
    return tovask.ListFields(layer)


def kept_results(layer):
    """Of a selection that has ended, and of the next one."""
    first = tovask.SelectByLocation_sample(layer, "INTERSECT", layer)
    return first, tovask.ClearSelection_management(layer), tovask.SelectByLocation_sample(first, "INTERSECT", first)


def forked_pool(layer):
    """Its workers live on, and were forked while a cursor stood there."""
    rows = tovask.SearchCursor(layer)
    next(rows)
    pool = multiprocessing.get_context("fork").Pool(2)
    pool.map(abs, range(4))
    rows.release()
    return pool


def idle(place, other):
    """Who stands idle keeps nobody from writing the data anew that he has looked at by name."""
    for look in finished_loop, left_with, changed_rows, described, listed_fields, kept_results, forked_pool:
        data = place.make(look.__name__)
        tovask.SelectByLocation_sample(data, "INTERSECT", data)
        held = look(look.__name__)
        time.sleep(0.5)
        try:
            other.does(data, "overwrite 0 5")
            print(place.name, look.__name__, "finds", count(look.__name__), "rows that it has never selected")
        except AssertionError as refusal:
            print(place.name, look.__name__, "keeps others out:", refusal)
        except tovask.ExecuteError as refusal:
            if REFUSED not in str(refusal):
                print(place.name, look.__name__, refusal)
        if look is forked_pool:
            held.terminate()


if __name__ == "__main__":
    if sys.argv[1] == "other":
        obey()
    else:
        tovask.OverwriteOutput = True
        here, program = Place(sys.argv[1]), OtherProgram()
        for each in loops, row_in_hand, selections, delivered, partly_selected, redrawn, pools, asked_within, left_loops, idle:
            if len(sys.argv) < 3 or each.__name__ in sys.argv:
                each(here, program)
        program.process.kill()
