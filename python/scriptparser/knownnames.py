"""The names and places that scripts and this program share."""
import json
import os
import re

PACKAGE = "tovask.env.packageWorkspace"
SCRATCH = {"tovask.env.scratchFolder": "%scratchFolder%", "tovask.env.scratchGDB": "%scratchGDB%"}
PLACES = dict(SCRATCH, **{PACKAGE: "%packageWorkspace%", "os.sep": os.sep, "os.pardir": os.pardir,
                          "os.path.pardir": os.pardir, "os.curdir": os.curdir})
MODULES = "import os, sys, tovask"  # that new values need
# What the library has lists of, as it tells when it starts this program (framework/scripting/scriptreader.cpp).
_TOLD = json.loads(os.environ["QIRO_NAMES"])
DATABASES = tuple(_TOLD["databases"])  # ".gdb"
CONNECTIONS = tuple(_TOLD["connections"])
SECRETS, NO_SECRETS = ("(?:%s)" % "|".join(map(re.escape, _TOLD[kind])) for kind in ("secrets", "noSecrets"))
LONGEST = 4000  # no path is longer
PATTERN = r"[*?[]"  # for the names of many files
SIGN = r"%(?:\([^()\n]*\))?[-+ #0-9.*]*"  # the beginning of "%s" and "%(name)04d"
