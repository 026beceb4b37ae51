#!/usr/bin/env bash
# Runs the tour with the programs of a build folder; its results lie in build/tour/ afterwards.
set -euo pipefail
cd "$(dirname "$0")/.."
rm -rf build/tour
mkdir -p build/tour/{settings,jobs}
# This machine lets four processes share the tools that work partition by partition.
export QIRO_CONFIG_HOME=$PWD/build/tour/settings
cat >build/tour/settings/machine.settings <<SETTINGS
[Software\\QIRO\\ZRM]
UseService = 1
JobCount = 4
JobDir = "$PWD/build/tour/jobs"
SETTINGS
"${1:?a build folder, such as build/release}/bin/tour" examples/data build/tour
echo
echo "The results: build/tour/tour.gdb. Any program that reads GeoPackages opens the file in it:"
sqlite3 -header -column build/tour/tour.gdb/*.gpkg "SELECT value, features FROM landlocked_count"
echo
echo "Countries that lie in most zones, and how much of them is in the largest part:"
sqlite3 -header -column build/tour/tour.gdb/*.gpkg "SELECT name, count(*) AS zones, zone AS largest,
  round(max(AREA) / 1e6) AS km2, round(max(PERCENTAGE)) AS percent
  FROM zone_areas GROUP BY name ORDER BY zones DESC, km2 DESC LIMIT 5"
echo
echo "The largest cities in or near inland countries:"
sqlite3 -header -column build/tour/tour.gdb/*.gpkg "SELECT name, country, population FROM inland_cities
  ORDER BY population DESC LIMIT 5"
echo "The shapefile egypt.shp beside it has$(od -An -tu4 -j4 -N4 build/tour/egypt.dbf) places."
echo
echo "How the processes shared the tool Zones (process, partition, when, seconds):"
grep -hP '\t' build/tour/jobs/*_result.txt | sort -t $'\t' -k 3 | tail -12
echo
echo "A tool as a service: its clients name a layer and get a file."
"$1/bin/service" CopyFeatures examples/data build/tour/service 0 >build/tour/service.txt &
trap "kill $!" EXIT
until [ -s build/tour/service.txt ]; do sleep 0.1; done
answer=$(curl -sS -d in_features=africa.gpkg/countries -d "where=landlocked=1" "$(cat build/tour/service.txt)/files")
echo "$answer"
curl -sS "$(cat build/tour/service.txt)/progress" && echo
curl -sS -o build/tour/inland.kmz "$(cut -d '"' -f 4 <<<"$answer")"
ogrinfo -q build/tour/inland.kmz 2>/dev/null
