#!/usr/bin/env bash
# What the weather library is for, each step in a process that has heard of nothing yet.
#
#   steps.sh INSTALLED_QIRO BUILD_FOLDER SCRATCH_FOLDER COUNTRIES
set -euo pipefail
station=$2/station
scratch=$3
PYTHONPATH=$(dirname "$(find "$1" -name tovask -type d)")
export PYTHONPATH QIRO_TOOLBOXES=$2 QIRO_CONFIG_HOME=$scratch LC_ALL=C.UTF-8

expect() { # WORDS COMMAND…
  local wanted=$1 answer
  answer=$("${@:2}" 2>&1) || true
  [[ $answer == *"$wanted"* ]] || { echo "${*:2}: '$answer' and not '$wanted'"; exit 1; }
}

"$station" make "$scratch"
"$station" write "$scratch/seven.xml"
expect 7C "$station" read "$scratch/seven.xml"
expect 25C "$station" run "$scratch/House.tbx" Heat_house
expect 14C "$station" run "$(dirname "$0")/house.pyt" Heat_python

# The library's own words.
expect "There is not enough coal." "$station" run - Warm_weather 5C 200
expect "Nothing is as cold as that." "$station" run - Warm_weather -300C 2
expect "Thermometers say it like 21.5C." "$station" run - Warm_weather warm 2
expect "Thermometers say it like 21.5C." "$station" run - Warmest_weather "5C;warm"

# A library that a program names itself is known to the scripts that it starts.
python3 - "$2" "$(dirname "$0")/house.pyt" <<'PYTHON'
import os, sys
del os.environ["QIRO_TOOLBOXES"]
import tovask
tovask.AddToolbox(sys.argv[1] + "/weather.so")
tovask.AddToolbox(sys.argv[2])
assert tovask.Heat_python().ReturnValue == "14C"
PYTHON

# Worker processes read the temperature from a job file.
mkdir "$scratch/jobs"
cat >"$scratch/machine.settings" <<SETTINGS
[Software\\QIRO\\ZRM]
"UseService" = 1
"JobCount" = 3
"JobDir" = "$scratch/jobs"
SETTINGS
cp "$4" "$scratch/countries.gpkg"
PARTITIONS=$scratch/countries.gpkg/countries "$station" run - Measure_weather 4C "$scratch/log" >"$scratch/told" 2>&1
! grep 'before its time' "$scratch/told"
[ "$(sort -u "$scratch/log")" = 4 ]
env -u QIRO_TOOLBOXES PARTITIONS="$scratch/countries.gpkg/countries" \
  "$station" run "$2/weather.so" Measure_weather 4C "$scratch/log" >"$scratch/told" 2>&1
! grep 'before its time' "$scratch/told"
