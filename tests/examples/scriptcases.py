"""Scripts that must print the same alone and behind a host: scriptcases.py CASE, in a folder with africa.gpkg and elevation.tif."""
import atexit
import contextlib
import copy
import datetime
import glob
import multiprocessing
import os
import random
import resource
import shutil
import signal
import sqlite3
import subprocess
import sys
import threading
import time
from multiprocessing.pool import ThreadPool

at_the_end = []
atexit.register(lambda: [step() for step in at_the_end])  # after those of the module, which is imported later
before_forks = threading.Lock()  # that Python takes after what the module does there
os.register_at_fork(before=before_forks.acquire, after_in_parent=before_forks.release, after_in_child=before_forks.release)
as_it_forks = []
os.register_at_fork(before=lambda: [step() for step in as_it_forks])

import tovask

COUNTRIES, CITIES = "africa.gpkg/countries", "africa.gpkg/cities"


def names(rows):
    print(" ".join(sorted(row.name for row in rows)))


def attempt(call, *arguments):
    """What a call says that is refused."""
    try:
        return call(*arguments)
    except (tovask.ExecuteError, TypeError, ValueError) as refusal:
        return "refused: %s" % refusal


def count(data):
    """As another program sees it."""
    path, table = data.rsplit("/", 1)
    return int(subprocess.check_output(["sqlite3", path, 'select count(*) from "%s"' % table]))


def count_all(data):
    return len(list(tovask.SearchCursor(data)))


def area():
    for cursor in tovask.SearchCursor, tovask.UpdateCursor:
        for system in "", "EPSG:3857":
            names(cursor(COUNTRIES, "", system, "name", "", "8 -5 12 5"))


def rows_are_values():
    rows = tovask.UpdateCursor(CITIES, "population > 3000000", "", "", "population D")
    first = rows.Next()
    second = rows.Next()
    print(first.name, second.name)
    first.population = 1
    print(attempt(rows.UpdateRow, first))
    second.population = 2
    rows.UpdateRow(second)
    rows.release()
    print(first.population, [row.name for row in tovask.SearchCursor(CITIES, "population < 3")] == [second.name])


def inserted_rows():
    before = count(CITIES)
    rows = tovask.InsertCursor(CITIES)
    row = rows.NewRow()
    row.name = "Newtown"
    for _ in range(10):
        rows.InsertRow(row)
    rows.release()
    print(count(CITIES) - before)

    with sqlite3.connect("africa.gpkg") as other:
        other.execute("create trigger strict before insert on cities begin select raise(abort, 'No more cities.'); end")
    rows = tovask.InsertCursor(CITIES)
    print(attempt(rows.InsertRow, rows.NewRow()))
    print(attempt(rows.release))
    print(count(CITIES) - before)


def cleared_settings():
    for name in "compression", "pyramid", "rasterStatistics":
        tovask.ClearEnvironment(name)
    tovask.CopyRaster_management("elevation.tif", "copy.tif")
    told = subprocess.check_output(["gdalinfo", "copy.tif"], text=True)
    print([word for word in ("COMPRESSION", "Overviews", "STATISTICS") if word in told])


def selections_in_replaced_data():
    """What was selected is gone, for the result that named it too, and costs no open file."""
    who_opens = os.getppid() if os.environ.get("GP_PIPE_NAME") else os.getpid()
    open_files = []
    tovask.OverwriteOutput = True
    for condition in ["", "population > 1000000"] * 3:
        tovask.CopyFeatures_sample(CITIES, "lots.shp", condition)
        open_files.append(len(os.listdir("/proc/%d/fd" % who_opens)))
        selected = tovask.SelectByLocation_sample("lots.shp", "INTERSECT", COUNTRIES)
    tovask.CopyFeatures_sample(CITIES, "lots.shp")
    print(attempt(lambda: list(tovask.SearchCursor(selected))), len(list(tovask.SearchCursor("lots"))))
    print(open_files[-1] - open_files[1])


def interrupted_loops():
    """Ctrl+C ends a loop over rows wherever it arrives, also where one of them is freed."""
    heard = []

    def interrupt(*arguments):
        heard.append(arguments)
        signal.default_int_handler(*arguments)

    signal.signal(signal.SIGALRM, interrupt)
    for _ in range(60):
        for cursor in tovask.SearchCursor, tovask.UpdateCursor:
            try:
                signal.setitimer(signal.ITIMER_REAL, random.uniform(0.001, 0.005), 1)  # again where nobody heard
                while True:
                    for row in cursor(CITIES):
                        row.population
            except KeyboardInterrupt:
                signal.setitimer(signal.ITIMER_REAL, 0)
    print(len(heard), flush=True)
    os._exit(0)  # what was cut off on its way from the library to Python goes with the process, and is no leak


def interrupted_tools():
    """Who presses Ctrl+C while a tool changes data knows whether it has."""
    tovask.OverwriteOutput = True
    tovask.CopyFeatures_sample(CITIES, "africa.gpkg/many")
    for _ in range(5):
        tovask.CopyFeatures_sample("africa.gpkg/many", "africa.gpkg/more")
        tovask.Append_sample("africa.gpkg/more", "africa.gpkg/many")
    before, ends = count("africa.gpkg/more"), []
    for moment in range(12):
        tovask.CopyFeatures_sample("africa.gpkg/more", "africa.gpkg/trees")
        try:
            threading.Timer(0.02 * moment, os.kill, (os.getpid(), signal.SIGINT)).start()
            tovask.Append_sample("africa.gpkg/many", "africa.gpkg/trees")
            time.sleep(1)
        except KeyboardInterrupt as end:
            if str(end):  # it came while the tool worked
                ends.append(("Append succeeded" in str(end)) == (count("africa.gpkg/trees") > before))
    print(all(ends), len(ends) > 0)


def interrupted_waiting():
    """Ctrl+C that comes to the script alone ends its tool, wherever that runs, and no later one."""
    tovask.OverwriteOutput = True
    try:
        signal_in_a_tool(signal.SIGINT)
    except KeyboardInterrupt as end:
        print("cancelled" in str(end))
    tovask.CopyFeatures_sample(CITIES, "africa.gpkg/many")
    print(count("africa.gpkg/many"))


def interrupted_cursors():
    """Who waits with a cursor for others who write is told of Ctrl+C at once, and of no tool. He can go on later."""
    tovask.CopyFeatures_sample(CITIES, "in_memory/before")
    before = count(CITIES)
    with contextlib.closing(sqlite3.connect("africa.gpkg", isolation_level=None)) as file:
        for cursor, step in (tovask.InsertCursor, lambda rows: rows.InsertRow(rows.NewRow())), (tovask.UpdateCursor, next):
            rows = cursor(CITIES)
            file.execute("begin immediate")
            threading.Timer(0.5, os.kill, (os.getpid(), signal.SIGINT)).start()
            began = time.monotonic()
            try:
                step(rows)
            except KeyboardInterrupt as end:
                print(time.monotonic() - began < 10, "Copy Features" in str(end))
            file.execute("rollback")
            step(rows)
            rows.release()
    print(count(CITIES) - before)


def time_limits():
    """A cursor that was cut off on its way to the script is nobody's, and ends."""
    def strike(*_):
        raise TimeoutError
    signal.signal(signal.SIGALRM, strike)
    for _ in range(200):
        try:
            signal.setitimer(signal.ITIMER_REAL, random.uniform(0.001, 0.005))
            while True:
                tovask.UpdateCursor(CITIES)
        except TimeoutError:
            pass
    print("left open:", tovask._calls.end_writer())


def sorted_rows():
    """Those that the script itself deletes meanwhile do not come, also where a host has read them ahead. But who deletes all
    will write them anew."""
    tovask.CopyFeatures_sample(CITIES, "in_memory/towns")
    rows = tovask.SearchCursor("in_memory/towns", "", "", "name", "name A")
    names = [next(rows).name for _ in range(5)]
    tovask.DeleteFeatures_sample("in_memory/towns", "name > '%s'" % names[-1])
    print(len(names) + len(list(rows)), count_all("in_memory/towns"))
    rows = tovask.SearchCursor("in_memory/towns", "", "", "name", "name D")
    names = [next(rows).name for _ in range(3)]
    tovask.DeleteFeatures_sample("in_memory/towns")
    print(len(names) + len(list(rows)), count_all("in_memory/towns"))


def indexes_of_a_layer():
    tovask.SelectByLocation_sample(CITIES, "INTERSECT", COUNTRIES)
    print([[index.Name for index in tovask.ListIndexes(data)] for data in (CITIES, "cities")])


def killed_host():
    rows = tovask.SearchCursor(CITIES)
    next(rows)
    os.kill(os.getppid(), signal.SIGKILL)
    print(attempt(list, rows))


def settings():
    tovask.env.XYTolerance = "2 Meters"
    tovask.env.workspace = "africa.gpkg"
    print(tovask.env.XYTolerance, tovask.Exists("cities"), tovask.ListFeatureClasses("c*"))
    print(attempt(setattr, tovask.env, "XYTolerance", "wide"))
    tovask.env.geographicTransformations = ["ED50 to WGS 84 (1)", "OSGB36 to WGS 84 (1)"]
    print(tovask.env.XYTolerance, tovask.env.workspace, tovask.env.geographicTransformations)
    print(attempt(setattr, tovask.env, "XYTolerance", b"2 Meters"))


def few_rows_written_anew():
    """Their ids mean others then."""
    def write(left_out):
        subprocess.run(["ogr2ogr", "-overwrite", "-unsetFid", "few.gpkg", "africa.gpkg", "-nln", "towns", "-sql",
                        "select * from cities where fid <= 6 and fid <> %d" % left_out], check=True)
    write(0)
    second = [row.name for row in tovask.SearchCursor("few.gpkg/towns")][1]
    tovask.CopyFeatures_sample("few.gpkg/towns", "in_memory/second", "name = '%s'" % second)
    tovask.SelectByLocation_sample("few.gpkg/towns", "INTERSECT", "in_memory/second")
    write(2)
    print(attempt(tovask.DeleteFeatures_sample, "towns").splitlines()[-1], count("few.gpkg/towns"))


def plain_tables():
    """Of a database that another program made."""
    with sqlite3.connect("other.sqlite") as file:
        file.execute("create table notes (id integer primary key, words text)")
        file.execute("insert into notes (words) values ('a'), ('b')")
    tovask.env.workspace = "other.sqlite"
    print(tovask.ListTables(), [row.words for row in tovask.SearchCursor("notes")])
    print(attempt(tovask.CopyFeatures_sample, "notes", "in_memory/copy"))
    tovask.CopyRows_sample("notes", "in_memory/copy", "words > 'a'")
    print([row.words for row in tovask.SearchCursor("in_memory/copy")])


def copies(place):
    """A workspace with the cities, for a thread or a process of its own."""
    shutil.copy("africa.gpkg", place)
    return place + "/cities"


def raise_population(cities):
    rows = tovask.UpdateCursor(cities, "population > 3000000")
    for row in rows:
        row.population += 1
        rows.UpdateRow(row)


def threads():
    with ThreadPool(4) as pool:
        def work(number):
            tovask.env.XYTolerance = "%d Meters" % number
            tovask.CopyFeatures_sample(COUNTRIES, "copy%d.shp" % number, "landlocked = 1")
            rows = tovask.SearchCursor("copy%d.shp" % number)
            return (tovask.env.XYTolerance, tovask.Exists(CITIES), tovask.Describe(COUNTRIES).ShapeType,
                    len([row.name for row in rows]))
        print(pool.map(work, range(1, 5)))
        print(tovask.env.XYTolerance)
        print(sum(pool.map(lambda row: row.population > 1000000, tovask.SearchCursor(CITIES))))

        shared, seen = tovask.SearchCursor(CITIES), []

        def take(_):
            while (row := shared.Next()) is not None:
                seen.append((row.name, row.population))
        pool.map(take, range(4))
        print(len(seen), sorted(seen) == sorted((row.name, row.population) for row in tovask.SearchCursor(CITIES)))


def threads_in_places():
    places = ["place%d.gpkg" % number for number in range(8)]
    with ThreadPool(8) as pool:
        def work(place):
            copies(place)
            tovask.env.workspace = os.path.abspath(place)
            for _ in range(3):
                raise_population("cities")
        pool.map(work, places)
    people = []
    for place in "africa.gpkg", *places:
        with sqlite3.connect(place) as file:
            people += file.execute("select sum(population) from cities").fetchone()
    print([sum - people[0] for sum in people])


def threads_after_the_end():
    """Python lets them go on while it takes apart what they use."""
    cities, seen, told = tovask.Describe(CITIES), [], []

    def go_on():
        while not told:
            try:
                seen.append(cities.ShapeType)
            except tovask.ExecuteError as refusal:
                told.append(refusal)
    thread = threading.Thread(target=go_on, daemon=True)
    thread.start()
    while not seen:
        time.sleep(0.01)
    at_the_end.append(lambda: (thread.join(10), print(*told)))


def ends_while_a_thread_stands_in_a_loop():
    """What that has written lies in the file, and not beside it."""
    written, cities = threading.Event(), "own.gdb/cities"
    tovask.CreateFileGDB_management(".", "own")
    tovask.CopyFeatures_sample(CITIES, cities)

    def go_on():
        for _ in tovask.SearchCursor(cities):
            with tovask.InsertCursor(cities) as rows:
                for _ in range(30):
                    rows.InsertRow(rows.NewRow())
            written.set()
            time.sleep(60)
    threading.Thread(target=go_on, daemon=True).start()
    written.wait()
    at_the_end.append(lambda: (shutil.copy("own.gdb/geodatabase.gpkg", "copy.gpkg"), print(count("copy.gpkg/cities"))))


def released_while_read():
    rows = tovask.SearchCursor(CITIES)
    with ThreadPool(3) as pool:
        read = pool.map_async(lambda _: sum(1 for _ in rows), range(3))
        rows.release()
        print(sum(read.get()) <= count(CITIES))


def ended_loops():
    """Others may write a table anew though the script still has its cursors."""
    cursors = tovask.SearchCursor(CITIES), tovask.UpdateCursor(CITIES)
    read = [row.name for rows in cursors for row in rows]
    others = "import tovask; tovask.OverwriteOutput = True; tovask.CopyFeatures_sample('%s', '%s')" % (COUNTRIES, CITIES)
    print(len(read), subprocess.run([sys.executable, "-c", others]).returncode, count(CITIES))


def of_process(number):
    """What a worker makes of its own and its parent's data in memory."""
    tovask.OverwriteOutput = True
    tovask.CopyFeatures_sample(CITIES, "in_memory/mine", "population > %d" % (number * 1000000))
    found = len(list(tovask.SearchCursor("in_memory/mine")))
    return found, tovask.Exists("in_memory/base") and len(list(tovask.SearchCursor("in_memory/base")))


def processes():
    tovask.CopyFeatures_sample(CITIES, "in_memory/base", "population > 2000000")
    for kind in "fork", "spawn":
        with multiprocessing.get_context(kind).Pool(3) as pool:
            print(kind, pool.map(of_process, range(1, 7)))
    print(tovask.Exists("in_memory/mine"))


def fork_with_rows():
    before = count(CITIES)
    rows = tovask.InsertCursor(CITIES)
    for number in range(10):
        rows.InsertRow(rows.NewRow())
        if number == 4 and os.fork() == 0:
            print(attempt(rows.InsertRow, rows.NewRow()), len(list(tovask.SearchCursor(COUNTRIES))), flush=True)
            sys.exit()
    os.wait()
    rows.release()
    print(count(CITIES) - before)


def narrowed(country):
    """What a worker selects in its parent's layer, as it finds it when others have done the same."""
    tovask.OverwriteOutput = True
    tovask.CopyFeatures_sample(COUNTRIES, "in_memory/%s" % country, "name = '%s'" % country)
    tovask.SelectByLocation_sample("cities", "INTERSECT", "in_memory/%s" % country, selection="And")
    time.sleep(0.2)
    tovask.CopyFeatures_sample("cities", "in_memory/chosen")
    return len(list(tovask.SearchCursor("cities"))), len(list(tovask.SearchCursor("in_memory/chosen")))


def selections_of_workers():
    """Each has the parent's layer for itself, as it was when the worker was forked."""
    tovask.CopyFeatures_sample(COUNTRIES, "in_memory/west", "name in ('Nigeria', 'Ghana', 'Senegal')")
    tovask.SelectByLocation_sample(CITIES, "INTERSECT", "in_memory/west")
    with multiprocessing.get_context("fork").Pool(4) as pool:
        print(pool.map(narrowed, ("Nigeria", "Ghana", "Senegal", "Kenya"), 1))
    print(len(list(tovask.SearchCursor("cities"))))


def workers_beside_their_parent():
    """Each has what its parent had when it was forked, whatever that does meanwhile; what it deletes is its own."""
    tovask.OverwriteOutput = True
    tovask.CopyFeatures_sample(COUNTRIES, "in_memory/west", "name in ('Nigeria', 'Ghana', 'Senegal')")
    tovask.CopyFeatures_sample(CITIES, "in_memory/towns")
    for data in "in_memory/towns", CITIES:
        tovask.SelectByLocation_sample(data, "INTERSECT", "in_memory/west")

    def counts(*places):
        return [len(list(tovask.SearchCursor(data))) for data in places]
    go, wait = multiprocessing.Pipe()
    if os.fork() == 0:
        wait.recv()
        tovask.DeleteFeatures_sample("towns", "name = 'Kano'")
        print(counts("towns", "in_memory/towns", "cities"), flush=True)
        os._exit(0)
    tovask.DeleteFeatures_sample("towns", "name <> 'Kano'")
    tovask.ClearSelection_management("cities")
    go.send("now")
    os.wait()
    print(counts("towns", "in_memory/towns"))


@contextlib.contextmanager
def beside_a_tool(seconds):
    """Its thread is within the call for as long as others write to the file."""
    shutil.copy("africa.gpkg", "written.gpkg")
    with contextlib.closing(sqlite3.connect("written.gpkg", check_same_thread=False, isolation_level=None)) as file:
        file.execute("begin immediate")
        with ThreadPool(1) as pool:
            tool = pool.apply_async(tovask.CopyFeatures_sample, (COUNTRIES, "written.gpkg/copy"))
            time.sleep(0.5)
            end = threading.Timer(seconds, file.execute, ("rollback",))
            end.start()
            yield
            try:
                tool.get()
            finally:
                end.cancel()  # who was cancelled has not waited for it


def fork_beside_a_tool():
    """The worker has what is selected when it is forked, and nothing of what its parent does before it begins to work."""
    tovask.CopyFeatures_sample(CITIES, "towns.shp")
    tovask.CopyFeatures_sample(COUNTRIES, "ghana.shp", "name = 'Ghana'")
    tovask.SelectByLocation_sample("towns.shp", "INTERSECT", "ghana.shp")
    go, wait = multiprocessing.Pipe()
    with beside_a_tool(1):
        if os.fork() == 0:
            wait.recv()
            tovask.DeleteFeatures_sample("towns")
            os._exit(0)
    tovask.ClearSelection_management("towns")
    go.send("now")
    os.wait()
    print(count_all(os.path.abspath("towns.shp")))


def fork_behind_a_lock():
    """Whoever has it may wait for his turn."""
    def work():
        with before_forks:
            begun.set()
            for _ in range(50):
                tovask.Exists(CITIES)
    begun = threading.Event()
    threading.Thread(target=work).start()
    begun.wait()
    if os.fork() == 0:
        print(count_all(CITIES), flush=True)
        os._exit(0)
    os.wait()


def fork_beside_a_cursor():
    """Another thread writes its first row when the process is about to be forked, and has to wait for others to write it."""
    def insert():
        forking.wait()
        rows.InsertRow(rows.NewRow())
    if os.fork() == 0:  # before the first cursor that writes
        os._exit(0)
    os.wait()
    forking = threading.Event()
    shutil.copy("africa.gpkg", "written.gpkg")
    rows = tovask.InsertCursor("written.gpkg/cities")
    other = subprocess.Popen(["sqlite3", "written.gpkg"], stdin=subprocess.PIPE, stdout=subprocess.PIPE, text=True)
    print("begin immediate;", ".print begun", ".shell sleep 1.5", "rollback;", ".quit", sep="\n", file=other.stdin, flush=True)
    other.stdout.readline()
    thread = threading.Thread(target=insert)
    thread.start()
    as_it_forks.extend([forking.set, lambda: time.sleep(0.3)])
    if os.fork() == 0:
        os._exit(0)
    as_it_forks.clear()
    os.wait()
    thread.join()
    print(attempt(rows.release), count("written.gpkg/cities"))


def fork_beside_other_databases():
    """Python's own module uses the same library as geodatabases do, and is within it at any moment."""
    def work(name):
        while not ended.is_set():
            with contextlib.closing(sqlite3.connect(name, uri=True)) as file:
                if name == ":memory:":
                    file.execute("select group_concat(hex(randomblob(9))) from (values (1), (2), (3))").fetchall()
    ended, heard = threading.Event(), set()
    threads = [threading.Thread(target=work, args=[name]) for name in (":memory:", *["file:own.db?cache=shared"] * 3)]
    for thread in threads:
        thread.start()
    count_all(CITIES)  # loads once what each child would load
    for _ in range(40):
        if os.fork() == 0:
            signal.alarm(20)
            os._exit(count_all(CITIES) != 400)
        heard.add(os.wait()[1])
    ended.set()
    for thread in threads:
        thread.join()
    print(heard)


def workers_of_tools():
    """However they are started, they find the functions of the toolbox."""
    with open("town.pyt", "w") as file:
        file.write('''
import multiprocessing
import tovask
toolbox = {"alias": "town"}
tools = [{"name": "Count", "parameters": [{"name": "kind"}, {"name": "counts", "direction": "Output", "need": "Derived"}]}]
def larger(people):
    return people, len(list(tovask.SearchCursor("africa.gpkg/cities", "population > %d" % people)))
def Count():
    with multiprocessing.get_context(tovask.GetParameterAsText(0)).Pool(2) as pool:
        tovask.SetParameterAsText(1, str(pool.map(larger, (1000000, 3000000))))
''')
    tovask.AddToolbox("town.pyt")
    for kind in "fork", "spawn", "forkserver":
        print(kind, tovask.Count_town(kind))


def python_of_the_script():
    """What it can import can be imported by the tools that it calls, and by those that they call."""
    subprocess.check_call([sys.executable, "-m", "venv", "--without-pip", "env"])
    places = subprocess.check_output(["env/bin/python", "-c", "import sysconfig; print(sysconfig.get_path('purelib'))"], text=True)
    with open(places.strip() + "/onlythere.py", "w") as file:
        file.write("words = 'found'")
    with open("town.pyt", "w") as file:
        file.write('''
import tovask
toolbox = {"alias": "town"}
tools = [{"name": "Inner", "parameters": [{"name": "words", "direction": "Output", "need": "Derived"}]},
         {"name": "Outer", "parameters": [{"name": "words", "direction": "Output", "need": "Derived"}]}]
def Inner():
    import onlythere
    tovask.SetParameterAsText(0, onlythere.words)
def Outer():
    tovask.SetParameterAsText(0, str(tovask.Inner_town()))
''')
    with open("job.py", "w") as file:
        file.write("import tovask; tovask.AddToolbox('town.pyt'); print(tovask.Inner_town(), tovask.Outer_town())")
    subprocess.check_call(["env/bin/python", "job.py"])


def signal_in_a_tool(which):
    """This process gets it while a tool sleeps."""
    with open("slow.pyt", "w") as file:
        file.write("import os, time\ntoolbox = {'alias': 'slow'}\ntools = [{'name': 'Sleep', 'parameters': []}]\ndef Sleep():\n"
                   "    open(os.path.join(os.path.dirname(__file__), 'begun'), 'w').close()\n    time.sleep(600)\n")

    def send():
        while not os.path.exists("begun"):
            time.sleep(0.1)
        os.kill(os.getpid(), which)
    tovask.AddToolbox("slow.pyt")
    threading.Thread(target=send).start()
    tovask.Sleep_slow()


def killed_in_a_tool():
    signal_in_a_tool(signal.SIGKILL)


def killed_with_a_worker():
    """Which waits for more to do."""
    with multiprocessing.get_context("fork").Pool(1, signal.alarm, (30,)) as pool:
        pool.apply(os.closerange, (0, 3))
        killed_in_a_tool()


def after_gdal():
    """A script may have used GDAL itself before it asks for a raster in a system whose datum has a grid."""
    from osgeo import osr
    osr.SpatialReference().ImportFromEPSG(4326)
    subprocess.check_call(["gdal_create", "-q", "-outsize", "20", "20", "-a_srs", "EPSG:4326", "-a_ullr", "-10", "60", "30", "36",
                           "-burn", "7", "europe.tif"])
    tovask.env.outputCoordinateSystem = "EPSG:31467"
    for copy in "first.tif", "second.tif":
        print(os.path.basename(str(tovask.CopyRaster_management("europe.tif", copy))))


def interrupted_fork():
    """Ctrl+C while it waits for a tool ends the waiting, and is heard behind the fork."""
    def fork():
        try:
            if os.fork() == 0:
                os._exit(0)
            time.sleep(2)
        except KeyboardInterrupt:
            return "interrupted"
    with contextlib.suppress(tovask.ExecuteError), beside_a_tool(9):  # alone, the tool is cancelled as well
        threading.Timer(0.5, os.kill, (os.getpid(), signal.SIGINT)).start()
        began = time.monotonic()
        print(fork(), time.monotonic() - began < 8, flush=True)


def forks_at_the_end():
    """What other modules do when the geoprocessor has gone."""
    def fork():
        if os.fork() == 0:
            print(attempt(count_all, CITIES), flush=True)
            os._exit(0)
        print(os.wait()[1])
    at_the_end.append(fork)


def fork_without_a_host():
    """Where the host serves its process alone: workers go on, and are told when they call."""
    with multiprocessing.get_context("fork").Pool(2) as pool:
        print(pool.map(abs, (1, 2)), attempt(pool.apply, count_all, (CITIES,)), count_all(CITIES))


def selected_by_file():
    """The words by which a tool was given data mean what it has selected there."""
    tovask.CopyFeatures_sample(CITIES, "towns.shp")
    tovask.CopyFeatures_sample(COUNTRIES, "ghana.shp", "name = 'Ghana'")
    tovask.SelectByLocation_sample("towns.shp", "INTERSECT", "ghana.shp")
    print([len(list(tovask.SearchCursor(data))) for data in ("towns.shp", "towns", os.path.abspath("towns.shp"))])
    tovask.DeleteFeatures_sample("towns.shp")
    print(len(list(tovask.SearchCursor(os.path.abspath("towns.shp")))))


def insert_unreleased(end):
    """Leaves its cursor to the end of the process."""
    global left_open
    left_open = tovask.InsertCursor(CITIES)
    for _ in range(10):
        left_open.InsertRow(left_open.NewRow())
    end()


def workers_that_end():
    """By themselves, with their work, or killed, without."""
    before = count(CITIES)
    for end in int, sys.exit, lambda: os.kill(os.getpid(), signal.SIGKILL):
        worker = multiprocessing.get_context("fork").Process(target=insert_unreleased, args=(end,))
        worker.start()
        worker.join()
        with contextlib.closing(sqlite3.connect("africa.gpkg", timeout=50)) as file:
            file.execute("begin immediate")  # a host may hear of the end a little later, and writes until then
        print(worker.exitcode, count(CITIES) - before)


def workers_that_load_the_module():
    """Their script has not, and they leave their cursor to the end."""
    subprocess.check_call([sys.executable, "-c", """if True:
        import multiprocessing
        def begin():
            global rows
            import tovask
            rows = tovask.InsertCursor("africa.gpkg/cities")
        def add(_):
            rows.InsertRow(rows.NewRow())
        pool = multiprocessing.get_context("fork").Pool(1, begin)
        pool.map(add, range(5))
        pool.close()
        pool.join()"""])
    print(count(CITIES))


def inserting(data):
    rows = tovask.InsertCursor(data)
    rows.InsertRow(rows.NewRow())
    return rows


def fresh_templates():
    """Before each run an empty geodatabase is copied over the one that the last run has filled."""
    tovask.CreateFileGDB_management(".", "city")
    shutil.copy("city.gdb/geodatabase.gpkg", "template")
    for _ in range(3):
        tovask.CopyFeatures_sample(CITIES, "city.gdb/cities")
        print(count("city.gdb/geodatabase.gpkg/cities"))
        shutil.copy("template", "city.gdb/geodatabase.gpkg")


def templates_filled_by_name():
    """Rows of the last run are selected under the name, and new ones are added all the same, which may look like those."""
    cities, countries = os.path.abspath(CITIES), os.path.abspath(COUNTRIES)
    os.mkdir("template")
    tovask.CreateFileGDB_management(".", "template")
    for template, place in ("template.gdb/lots", "city.gdb"), ("template/lots.shp", "shapes"):
        tovask.env.workspace = ""
        tovask.CopyFeatures_sample(cities, template, "population < 0")
        tovask.env.workspace = place
        for _ in range(2):
            shutil.copytree(os.path.dirname(template), place, dirs_exist_ok=True)
            tovask.Append_sample(cities, "lots")
            inserting("lots").release()
            print(attempt(count_all, "lots"))
            tovask.SelectByLocation_sample("lots", "INTERSECT", countries)
            print(count_all("lots"))


def filled_again():
    """A cell that begins with fresh data leaves its cursor to the next run, which has put other data in the place."""
    def fill(begin):
        begin("africa.gpkg", "work.gpkg")
        return inserting("work.gpkg/cities")
    for begin in shutil.copy, shutil.copy2, lambda *files: (os.remove(files[1]), shutil.copy(*files)):
        rows = None
        for _ in range(2):
            rows = fill(begin)
        rows.release()
        print(count("work.gpkg/cities"), flush=True)


def lose_a_row():
    """Its cursor ends where nobody hears of it, and whoever has the geodatabase open, as a host, can write no file."""
    rows = inserting("city.gdb/cities")
    writers = set()
    for opened in glob.glob("/proc/[0-9]*/fd/*"):
        with contextlib.suppress(OSError):
            if os.path.samefile(opened, "city.gdb/geodatabase.gpkg"):
                writers.add(int(opened.split("/")[2]))
    before = {writer: resource.prlimit(writer, resource.RLIMIT_FSIZE) for writer in writers}
    for writer, (_, most) in before.items():
        resource.prlimit(writer, resource.RLIMIT_FSIZE, (0, most))
    del rows
    for writer, limits in before.items():
        resource.prlimit(writer, resource.RLIMIT_FSIZE, limits)


def lose_nothing():
    """Nobody misses a row whose file has gone, or was replaced, nor what was only looked at, or is kept."""
    for name in "copy.gpkg", "new.gpkg", "gone.gpkg", "over.gpkg":
        shutil.copy("africa.gpkg", name)
    seen, written, replaced, filled = tovask.UpdateCursor(CITIES), *(
        inserting(name + ".gpkg/cities") for name in ("gone", "new", "over"))
    next(seen)
    os.remove("gone.gpkg"), os.replace("copy.gpkg", "new.gpkg"), shutil.copy("africa.gpkg", "over.gpkg")


def lost_rows():
    """The next call says so, once for all cursors, and none of a worker. Where there is none, a tool fails, and workers and
    scripts end with 1."""
    sys.excepthook = lambda kind, error, trace: print("at the end", flush=True)
    lose_nothing()
    print(count_all(CITIES), flush=True)
    tovask.env.workspace = "."
    tovask.CreateFileGDB_management(".", "city")
    for data in CITIES, COUNTRIES:
        tovask.CopyFeatures_sample(data, "city.gdb/" + data.split("/")[1])
    other = inserting("city.gdb/countries")
    lose_a_row()
    with multiprocessing.get_context("fork").Pool(1) as pool:
        print(pool.apply(count_all, (CITIES,)), attempt(count_all, CITIES), flush=True)
    del other
    print(count_all("city.gdb/cities"), flush=True)
    with open("town.pyt", "w") as file:
        file.write("import sys\nsys.path.append(%r)\nfrom scriptcases import lose_a_row as Lose\n"
                   "toolbox = {'alias': 'town'}\ntools = [{'name': 'Lose', 'parameters': []}]\n" % os.path.dirname(__file__))
    tovask.AddToolbox("town.pyt")
    print(attempt(tovask.Lose_town), flush=True)
    worker = multiprocessing.get_context("fork").Process(target=lose_a_row)
    worker.start()
    worker.join()
    print(worker.exitcode, flush=True)
    lose_a_row()


def daemons():
    """Who becomes one closes all that he has inherited, opens files of his own, and still has what he had at the fork."""
    tovask.CopyFeatures_sample(CITIES, "in_memory/towns")
    tovask.CopyFeatures_sample(COUNTRIES, "ghana.shp", "name = 'Ghana'")
    tovask.SelectByLocation_sample("in_memory/towns", "INTERSECT", "ghana.shp")
    go, wait = multiprocessing.Pipe()
    if os.fork() == 0:
        wait.recv()
        os.closerange(3, 250)
        with open("own", "w+b", buffering=0) as own:
            print(count_all("towns"), count_all("in_memory/towns"), os.fstat(own.fileno()).st_size, flush=True)
        os._exit(0)
    tovask.ClearSelection_management("towns")
    tovask.DeleteFeatures_sample("in_memory/towns")
    go.send("now")
    os.wait()


def fork_while_memory_is_written():
    tovask.CopyFeatures_sample(CITIES, "in_memory/base")
    rows = tovask.UpdateCursor("in_memory/base", "name = 'Lagos'")
    row = rows.Next()
    row.name = "Eko"
    rows.UpdateRow(row)
    if os.fork() == 0:
        print(len(list(tovask.SearchCursor("in_memory/base"))), flush=True)
        os._exit(0)
    os.wait()
    rows.release()
    print(len(list(tovask.SearchCursor("in_memory/base", "name = 'Eko'"))))


def values():
    with sqlite3.connect("africa.gpkg") as file:
        for name, kind in ("day", "date"), ("moment", "datetime"), ("method", "text"), ("release", "text"), ("get", "text"):
            file.execute('alter table cities add "%s" %s' % (name, kind))
    zone = datetime.timezone(datetime.timedelta(hours=2))
    given = ((datetime.datetime(9999, 12, 31), datetime.datetime.max),
             (datetime.datetime(2020, 1, 2), datetime.datetime(2020, 1, 2, 23, 59, 59, 999999)),
             (datetime.datetime(2020, 1, 2, tzinfo=zone), datetime.datetime(2020, 1, 2, tzinfo=zone)),
             (True, True))
    for day, moment in given:
        rows = tovask.UpdateCursor(CITIES, "name = 'Lagos'")
        row = rows.Next()
        print(attempt(setattr, row, "day", day), attempt(setattr, row, "moment", moment), row.day, row.moment)
        rows.UpdateRow(row)
        rows.release()
        with sqlite3.connect("africa.gpkg") as file:
            print(*file.execute("select day, moment from cities where name = 'Lagos'").fetchone())
    rows = tovask.UpdateCursor(CITIES, "name = 'Lagos'")
    row = rows.Next()
    row.method, row.release, row.get = "a", "b", "c"
    print(attempt(setattr, row, "name", "a\0b"))
    rows.UpdateRow(row)
    rows.release()
    print(*((row.method, row.release, row.get) for row in tovask.SearchCursor(CITIES, "method = 'a'")))


def moved_point():
    zones = "africa.gpkg/utmzones"
    rows, line, point = tovask.InsertCursor(zones), tovask.CreateObject("Array"), tovask.CreateObject("Point")
    for point.X, point.Y in (0, 0), (0, 2), (2, 2):
        line.Add(point)
    row = rows.NewRow()
    row.zone, row.geom = "New", line
    rows.InsertRow(row)
    rows.release()
    print([row.geom.Area for row in tovask.SearchCursor(zones, "zone = 'New'")])


def first_city(_):
    return next(tovask.SearchCursor(CITIES))


def copied_city(number):
    return tovask.CopyFeatures_sample(CITIES, "in_memory/copy%d" % number)


def objects_that_stay():
    """A row or a result cannot leave its process, and says what can."""
    row = first_city(0)
    print(attempt(copy.copy, row))
    with multiprocessing.get_context("fork").Pool(2) as pool:
        for work in first_city, copied_city:
            try:
                print(pool.map(work, range(2)))
            except multiprocessing.pool.MaybeEncodingError as refusal:
                print("TypeError" in str(refusal), "row.NAME or str(result)" in str(refusal))
        print(pool.map(str.upper, tovask.ListEnvironments("XY*")))  # a list of texts goes


def rings():
    """A polygon's part has None in front of each hole, and goes on behind it."""
    shape = next(tovask.SearchCursor(COUNTRIES, "name = 'South Africa'")).Shape
    part = shape.GetPart(0)
    points = list(part)
    print(part.Count == len(points) == len(list(part)), points.count(None), part.GetObject(points.index(None)))
    print(sum(point is not None for part in shape.GetPart() for point in part) == shape.PointCount)


def shapes_with_heights():
    """In a plan a shaft is a point, a wall a line, and a roof one area. Lots that cross are made simple. As they are, and from
    their points."""
    shapes = {"sewer": "MULTILINESTRING Z ((5 5 9, 5 5 2), (5 5 2, 9 9 1))",
              "house": "MULTIPOLYGON Z (((0 0 0, 9 0 0, 9 9 0, 0 0 0)), ((0 0 0, 9 0 0, 9 0 5, 0 0 0)))",
              "roof": "MULTIPOLYGON Z (((0 0 5, 9 0 5, 9 4 8, 0 4 8, 0 0 5)), ((0 4 8, 9 4 8, 9 9 5, 0 9 5, 0 4 8)))",
              "lot": "MULTIPOLYGON Z (((0 0 1, 6 4 1, 6 4 2, 6 0 1, 0 4 1, 0 0 1)))",
              "lots": "MULTIPOLYGON Z (((0 0 0, 4 0 0, 4 4 0, 0 4 0, 0 0 0)), ((2 0 0, 6 0 0, 6 4 0, 2 4 0, 2 0 0)))"}
    for name, shape in shapes.items():
        with open(name + ".csv", "w") as file:
            file.write('name,WKT\n%s,"%s"\n' % (name, shape))
        subprocess.run(["ogr2ogr", name + ".gpkg", name + ".csv", "-nlt", shape.split()[0] + "Z"], check=True)
        data, points = "%s.gpkg/%s" % (name, name), []
        for given in (lambda shape: shape), (lambda shape: shape.GetPart()):
            with tovask.UpdateCursor(data) as rows:
                for row in rows:
                    row.Shape = given(row.Shape)
                    rows.UpdateRow(row)
            points += [row.Shape.PointCount for row in tovask.SearchCursor(data)]
        print(name, points)


def truths():
    """Of shapes and indexes. A text stays one."""
    with sqlite3.connect("africa.gpkg") as file:
        file.execute("alter table countries add IsMultipart text default 'FALSE'")
    for name in "Botswana", "South Africa":
        row = next(tovask.SearchCursor(COUNTRIES, "name = '%s'" % name))
        print(row.Shape.IsMultipart, row.IsMultipart)
    print(sorted((index.IsUnique, index.IsAscending) for index in tovask.ListIndexes(COUNTRIES)))


def extents():
    """Are objects from this version on."""
    tovask.ScriptVersion = 9.25
    extent = tovask.Describe(COUNTRIES).Extent
    print(extent.XMin, extent.YMax)


def large_numbers():
    """Of 64 bits are whole, as they are read and as they are set."""
    with sqlite3.connect("africa.gpkg") as file:
        file.execute("alter table cities add osm integer")
        file.execute("alter table cities add size real")
        file.execute("update cities set osm = 11205175001, size = 2")
    with tovask.UpdateCursor(CITIES) as rows:
        row = next(rows)
        print(f"way/{row.osm}", row.size)
        row.osm = 2**53 + 1
        print(row.osm)
        row.osm = row.osm - 1
        row.size = 7
        print(row.osm, row.size)


def cursors_in_blocks():
    """They end with it, and let others write."""
    with tovask.UpdateCursor(CITIES, "", "", "", "population D") as rows:
        row = next(rows)
        row.name = "First"
        rows.UpdateRow(row)
    with contextlib.closing(sqlite3.connect("africa.gpkg", timeout=0)) as file:
        file.execute("begin immediate")
        print(file.execute("select count(*) from cities where name = 'First'").fetchone())
    try:
        with tovask.InsertCursor(CITIES) as rows:
            rows.InsertRow(rows.NewRow())
            raise KeyError("in between")
    except KeyError:
        print(count(CITIES))
    rows = tovask.SearchCursor(CITIES, "name = 'First'")
    print(next(rows).name, next(rows, None), list(rows))


def distances_and_areas():
    print(attempt(tovask.SelectByLocation_sample, CITIES, "WITHIN_A_DISTANCE", COUNTRIES, "300 Meters"))
    print(attempt(tovask.SearchCursor, CITIES, "", "", "", "", [8, -5, 12, 5]))
    print(attempt(setattr, tovask.env, "extent", [8, -5, 12, 5]))


def what_cursors_are_given():
    """What says which rows are meant is understood, or refused: left out it would give all rows, to be deleted too."""
    country = next(tovask.SearchCursor(COUNTRIES))
    for place, given in (0, b"5"), (0, country), (1, b"5"), (1, country), (2, b"5"), (3, b"5"), (4, b"5"), (4, country), (4, country.Shape):
        arguments = [""] * 5
        arguments[place] = given
        print(attempt(tovask.UpdateCursor, CITIES, *arguments))
    print([len(list(tovask.SearchCursor(CITIES, *[nothing] * 5))) for nothing in (None, "", "#")])
    with sqlite3.connect("africa.gpkg") as file:
        file.execute('alter table cities rename column population to "How many"')
    large = tovask.SearchCursor(CITIES, '"How many" > 4000000', None, ["name", "How many"], ["How many D"])
    print([(row.name, row.GetValue("How many")) for row in large])


def rows_that_change_meanwhile():
    """A reader meets the rows as they are when he comes to them, however many came at once."""
    tovask.CopyFeatures_sample(CITIES, "in_memory/copy")
    for data in "in_memory/copy", CITIES:
        seen = []
        for row in tovask.SearchCursor(data):
            seen.append(row.name)
            if len(seen) in (100, 110):
                for other in (rows := tovask.UpdateCursor(data, "", "", "", "name")):
                    if other.name in seen:
                        continue
                    if other.name < "L":
                        rows.DeleteRow(other)
                    else:
                        other.name = "Z" + other.name
                        rows.UpdateRow(other)
                rows.release()
        print(len(seen), [sum(name.startswith(letters) for name in seen) for letters in ("Z", "ZZ", "B")])
    tovask.OverwriteOutput = True
    seen = []

    def read():
        for row in tovask.SearchCursor("in_memory/copy"):
            seen.append(row.name)
            if len(seen) == 20:
                tovask.DeleteFeatures_sample("in_memory/copy")
    print(attempt(read), len(seen))


def folders_that_end_alike():
    """A geodatabase holds no workspaces; what another program made is told as such."""
    tovask.CreateFileGDB_management(".", "own")
    os.makedirs("other.gdb")
    with open("other.gdb/table", "w"):
        tovask.env.workspace = "own.gdb"
    print(tovask.ListWorkspaces())
    print(attempt(tovask.CopyFeatures_sample, os.path.abspath("other.gdb/lots"), "copy"))
    print(attempt(tovask.CopyFeatures_sample, os.path.abspath(CITIES), os.path.abspath("other.gdb/copy")))


def missing_and_empty():
    tovask.CopyFeatures_sample(CITIES, "in_memory/copy")
    for name, where in (None, "name < 'B'"), ("", "name >= 'B'"):
        with tovask.UpdateCursor("in_memory/copy", where) as rows:
            for row in rows:
                row.name = name
                rows.UpdateRow(row)
    tovask.CountFeatures_sample("in_memory/copy", "name", "in_memory/counts")
    print([(row.VALUE, row.FEATURES) for row in tovask.SearchCursor("in_memory/counts")])


def names_with_dots():
    """Only a join puts something in front of a field's name."""
    with sqlite3.connect("africa.gpkg") as file:
        for name, value in ("Haus.Nr", 7), ("Nr", 5), ("Str.", 3):
            file.execute('alter table cities add "%s" text default %d' % (name, value))
    shutil.copy("africa.gpkg", "same.gpkg")
    tovask.Append_sample(CITIES, "same.gpkg/cities")
    tovask.Clip_sample(CITIES, COUNTRIES, "in_memory/clip")
    for data in "same.gpkg/cities", "in_memory/clip":
        last = list(tovask.SearchCursor(data))[-1]
        print([(field.Name, last.GetValue(field.Name)) for field in tovask.ListFields(data)][-3:])


def warnings():
    return [line for line in tovask.GetMessages(1).split("\n") if line]


def long_texts():
    """dBASE tables hold 254 bytes: every tool cuts what is longer, and says so. Who writes a row himself is refused."""
    with sqlite3.connect("africa.gpkg") as file:
        file.execute("alter table cities add note text")
        file.execute("update cities set note = iif(name < 'B', replace(hex(zeroblob(150)), '0', 'x'), 'short')")
    for tool, *others in (("CopyFeatures",), ("CopyRows",), ("Clip", COUNTRIES), ("Intersect", COUNTRIES),
                          ("Tabulate", COUNTRIES), ("CountFeatures", "note")):
        output = tool + (".shp" if tool in ("CopyFeatures", "Clip", "Intersect") else ".dbf")
        getattr(tovask, tool + "_sample")(CITIES, *others, output)
        field = "VALUE" if tool == "CountFeatures" else "note"
        lengths = {len(row.GetValue(field)) for row in tovask.SearchCursor(output)}
        print(tool, sorted(lengths), [line.split(":")[1] for line in warnings() if "'%s'" % field in line])
    rows = tovask.UpdateCursor("CopyRows.dbf")
    print(attempt(setattr, next(rows), "note", "x" * 255))


def texts_like_numbers():
    """Who copies them says once why they stay texts; conditions do not take their letters for days."""
    with open("works.csv", "w") as file:
        file.write("pos;price;day\n1.1;3,50;17.01.2026\n1.10;980,00;18.01.2026\n")
    tovask.CopyRows_sample("works.csv", "works.dbf")
    print([line for line in tovask.GetMessages(0).split("\n") if "is text" in line])
    print([row.price for row in tovask.SearchCursor("works.csv", "day = '18.01.2026'")])
    print(attempt(lambda: list(tovask.SearchCursor("works.csv", "day >= '2026-01-15'"))))


def any_file():
    """A tool that asks for a file gets it, whatever is in it."""
    with open("files.pyt", "w") as file:
        file.write("""import os, tovask
toolbox = {"alias": "files"}
tools = [{"name": "Size", "parameters": [{"name": "file", "type": "DEFile"},
                                         {"name": "size", "direction": "Output", "need": "Derived"}]}]
def Size():
    tovask.SetParameterAsText(1, str(os.path.getsize(tovask.GetParameterAsText(0))))
""")
    tovask.AddToolbox("files.pyt")
    for name, text in ("western.txt", b"caf\xe9"), ("empty.csv", b""), ("letter.txt", b"Dear Anna,\n\nall is well.\n"):
        with open(name, "wb") as file:
            file.write(text)
        print(attempt(tovask.Size_files, name))


def outline_of_an_extent():
    """An extent of another map means the area that it is there: ogr2ogr says which cities lie in it."""
    with open("frame.csv", "w") as file:
        file.write("x,y\n-1500000,-3000000\n1500000,2000000\n")
    for command in ("ogr2ogr frame.gpkg frame.csv -a_srs ESRI:102024 -oo X_POSSIBLE_NAMES=x -oo Y_POSSIBLE_NAMES=y",
                    "ogr2ogr there.gpkg africa.gpkg cities -t_srs ESRI:102024"):
        subprocess.check_call(command.split())
    told = subprocess.check_output("ogrinfo -so -spat -1500000 -3000000 1500000 2000000 there.gpkg cities".split(), text=True)
    print(told.split("Feature Count: ")[1].split()[0])
    tovask.env.extent = "frame.gpkg/frame"
    tovask.CopyFeatures_sample(CITIES, "in_memory/part")
    print(len(list(tovask.SearchCursor("in_memory/part"))))
    tovask.DeleteFeatures_sample(CITIES)
    print(400 - count(CITIES))


def proposed_rasters():
    """In a folder a new raster is a file, and has an ending."""
    tovask.CreateFileGDB_management(".", "city")
    os.mkdir("files")
    for place, scratch in ("city.gdb", "files"), ("files", "city.gdb"):
        tovask.env.workspace, tovask.env.scratchWorkspace = os.path.abspath(place), os.path.abspath(scratch)
        print(tovask.CopyRaster_management(os.path.abspath("elevation.tif"), "#"))


def shared_cells():
    """Zones may overlap, and one zone may have several features, or no name. The table gets its ending."""
    with open("zones.csv", "w") as file:
        file.write("zone,WKT\n")
        for zone, west, east in ("a", 10, 19), ("b", 13, 22), ("a", 13, 16), ("", 25, 27):
            file.write('%s,"POLYGON((%d 0,%d 0,%d 10,%d 10,%d 0))"\n' % (zone, west, east, east, west, west))
    subprocess.check_call("gdal_create -q -outsize 30 10 -a_ullr 0 10 30 0 -a_srs EPSG:32636 -burn 1 cells.tif".split())
    subprocess.check_call("ogr2ogr zones.gpkg zones.csv -oo GEOM_POSSIBLE_NAMES=WKT -oo EMPTY_STRING_AS_NULL=YES "
                          "-a_srs EPSG:32636".split())
    print(tovask.ZoneTable_raster("zones.gpkg/zones", "zone", "cells.tif", "out"))
    print([(row.ZONE, row.COUNT) for row in tovask.SearchCursor("out.dbf")], warnings())


def parts_without_measure():
    """Of polygons that lines cross no share is known. What is no number is no truth either."""
    with open("lines.csv", "w") as file:
        file.write('id,WKT\n1,"LINESTRING(20 -30,25 10)"\n')
    subprocess.check_call("ogr2ogr lines.gpkg lines.csv -oo GEOM_POSSIBLE_NAMES=WKT -a_srs EPSG:4326".split())
    tovask.Tabulate_sample(COUNTRIES, "lines.gpkg/lines", "in_memory/parts")
    print({row.PERCENTAGE for row in tovask.SearchCursor("in_memory/parts")})
    with sqlite3.connect("africa.gpkg") as file:
        file.execute("alter table cities add harbour boolean")
    row = next(tovask.UpdateCursor(CITIES))
    row.harbour = float("nan")
    print(row.harbour)


def arrays_without_points():
    """They make no shape, and the row keeps its own."""
    tovask.CopyFeatures_sample(COUNTRIES, "areas.shp")
    row = next(tovask.UpdateCursor("areas.shp"))
    area = row.Shape.Area
    for parts in [], [None], [[]], [[], []], [[None]]:
        array = tovask.CreateObject("Array")
        for part in parts:
            inner = part if part is None else tovask.CreateObject("Array")
            for nothing in part or []:
                inner.Add(nothing)
            array.Add(inner)
        print(attempt(setattr, row, "Shape", array), row.Shape.Area == area)
    print(attempt(setattr, tovask.CreateObject("Point"), "X", None))


def kinds_of_files():
    open("notes.txt", "w").close()
    open("notes.lyr", "w").close()
    print([tovask.Exists(name, kind) for name in ("notes.txt", "notes.lyr") for kind in ("File", "Layer")])
    print(list(tovask.GetInstallations()))


def many_selections():
    """Each makes a layer; the first result means its own to the end."""
    tovask.CopyFeatures_sample(CITIES, "towns.shp", "population > 5000000")
    tovask.CopyFeatures_sample(COUNTRIES, "lands.shp", "name in ('Egypt', 'Dem. Rep. Congo', 'Ghana')")
    first = tovask.SelectByLocation_sample("lands.shp", "CONTAINS", "towns.shp")
    before = count_all(first)
    for _ in range(120):
        tovask.ClearSelection_management("lands")
        tovask.SelectByLocation_sample("lands.shp", "INTERSECT", "lands.shp")
    print(before, count_all(first))


def add_counting_tools():
    with open("town.pyt", "w") as file:
        file.write("""import tovask
toolbox = {"alias": "town"}
tools = [{"name": "Count", "parameters": [{"name": "one", "type": "GPFeatureLayer"},
                                          {"name": "told", "direction": "Output", "need": "Derived"}]},
         {"name": "CountAll", "parameters": [{"name": "all", "type": "GPMultiValue(GPFeatureLayer)"},
                                             {"name": "told", "direction": "Output", "need": "Derived"}]}]
def rows(name):
    return "%s %d" % (name, len(list(tovask.SearchCursor(name))))
def Count():
    tovask.SetParameterAsText(1, rows(tovask.GetParameterAsText(0)))
def CountAll():
    tovask.SetParameterAsText(1, " ".join(rows(name) for name in tovask.GetParameterValues(0)))
""")
    tovask.AddToolbox("town.pyt")


def results_of_a_layer():
    """Each means its rows for all tools, though others are selected in their layer since."""
    add_counting_tools()
    results = []
    tovask.CopyFeatures_sample(CITIES, "towns.shp")
    for name in "Egypt", "Kenya", "Ghana":
        tovask.CopyFeatures_sample(COUNTRIES, name + ".shp", "name = '%s'" % name)
        results.append(tovask.SelectByLocation_sample("towns" if results else "towns.shp", "INTERSECT", name + ".shp"))
    tovask.ClearSelection_management("towns")
    for result in results:
        around = tovask.SelectByLocation_sample(COUNTRIES, "CONTAINS", result)
        print([row.name for row in tovask.SearchCursor(around)], count_all(result), str(tovask.Count_town(result)).split()[1])
    print(str(tovask.CountAll_town(results)).split()[1::2])


def selections_in_lists():
    """Their names are free again for the next lists."""
    add_counting_tools()
    for _ in range(5):
        print(tovask.CountAll_town([tovask.SelectByLocation_sample(CITIES, "INTERSECT", COUNTRIES)]))
        tovask.ClearSelection_management("cities")


if __name__ == "__main__":
    globals()[sys.argv[1]]()
