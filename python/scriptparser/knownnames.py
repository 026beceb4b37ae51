"""The names and places that scripts and this program share."""
import os

PACKAGE = "tovask.env.packageWorkspace"
SCRATCH = {"tovask.env.scratchFolder": "%scratchFolder%", "tovask.env.scratchGDB": "%scratchGDB%"}
PLACES = dict(SCRATCH, **{PACKAGE: "%packageWorkspace%", "os.sep": os.sep, "os.pardir": os.pardir,
                          "os.path.pardir": os.pardir, "os.curdir": os.curdir})
MODULES = "import os, sys, tovask"  # that new values need
LONGEST = 4000  # no path is longer
PATTERN = r"[*?[]"  # for the names of many files
SIGN = r"%(?:\([^()\n]*\))?[-+ #0-9.*]*"  # the beginning of "%s" and "%(name)04d"
