#!/usr/bin/env bash
# Installs a build and uses the copy as somebody else would, outside of the checkout: builds the sample toolbox
# and the program in README.md against it, and runs the program.
#
#   installed.sh BUILD_FOLDER
set -euo pipefail
build=$(realpath "${1:?a build folder, such as build/release}")
cd "$(dirname "$0")/.."

# Always the same place for a build, so that the compiler's cache knows it.
place=${TMPDIR:-/tmp}/qiro-installed-$(id -u)-$(cksum <<<"$build" | cut -d' ' -f1)
rm -rf "$place"
mkdir -p "$place"/{toolbox,program}
trap 'rm -rf "$place"' EXIT

cmake --install "$build" --prefix "$place/qiro" >/dev/null
cp examples/toolbox/* "$place/toolbox"
snippet() { sed -n "/^#include $1/,/^\`\`\`/{/^\`\`\`/d;p}" README.md; }
snippet '<cstdio>' >"$place/program/first.cpp"
snippet '"parameters.h"' >"$place/toolbox/countrows.cpp"
cat >"$place/program/CMakeLists.txt" <<'CMAKE'
cmake_minimum_required(VERSION 3.25)
project(first LANGUAGES CXX)
find_package(qiro REQUIRED)
add_executable(first first.cpp)
target_link_libraries(first PRIVATE qiro::framework)
CMAKE

launcher=$(command -v ccache || true)
for part in toolbox program; do
  cmake -S "$place/$part" -B "$place/$part/build" -G Ninja -DCMAKE_PREFIX_PATH="$place/qiro" \
    -DCMAKE_BUILD_TYPE=Release -DCMAKE_CXX_COMPILER_LAUNCHER="$launcher" >/dev/null
  cmake --build "$place/$part/build" >"$place/$part/log" || { cat "$place/$part/log"; exit 1; }
done
data=$PWD/examples/data/africa.gpkg
cd "$place"
QIRO_TOOLBOXES="$place/toolbox/build" program/build/first "$data" | grep ': '

# A toolbox that cannot be loaded is told to whoever calls its tools.
mkdir broken
echo "no library" >broken/mine.so
! QIRO_TOOLBOXES="$place/broken" program/build/first "$data" >answer
grep 'cannot be loaded' answer
