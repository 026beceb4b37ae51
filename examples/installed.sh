#!/usr/bin/env bash
# Installs a build and uses the copy as somebody else would, outside of the checkout: builds the sample toolbox
# and the program in README.md against it, and runs the program. Or includes each installed header by itself, or builds
# and uses a library with types of its own (tests/outside).
#
#   installed.sh BUILD_FOLDER [headers|library]
set -euo pipefail
build=$(realpath "${1:?a build folder, such as build/release}")
cd "$(dirname "$0")/.."

# Always the same place for a build, so that the compiler's cache knows it.
place=${TMPDIR:-/tmp}/qiro-installed-$(id -u)-$(cksum <<<"$build" | cut -d' ' -f1)${2:+-$2}
rm -rf "$place"
mkdir -p "$place"/{toolbox,program,headers}
trap 'rm -rf "$place"' EXIT

cmake --install "$build" --prefix "$place/qiro" >/dev/null
launcher=$(command -v ccache || true)
build_part() {
  cmake -S "$place/$1" -B "$place/$1/build" -G Ninja -DCMAKE_PREFIX_PATH="$place/qiro" \
    -DCMAKE_BUILD_TYPE=Release -DCMAKE_CXX_COMPILER_LAUNCHER="$launcher" >/dev/null
  cmake --build "$place/$1/build" >"$place/$1/log" || { cat "$place/$1/log"; exit 1; }
}

if [ "${2-}" = headers ]; then
  (cd "$place/qiro/include/qiro" && find . -name '*.h' -printf '%P\n') | while read -r header; do
    echo "#include \"$header\"" >"$place/headers/${header//\//_}.cpp"
  done
  cat >"$place/headers/CMakeLists.txt" <<'CMAKE'
cmake_minimum_required(VERSION 3.25)
project(headers LANGUAGES CXX)
find_package(qiro REQUIRED)
file(GLOB sources *.cpp)
add_library(headers OBJECT ${sources})
target_link_libraries(headers PRIVATE qiro::framework)
CMAKE
  build_part headers
  exit
fi

if [ "${2-}" = library ]; then
  mkdir "$place"/{library,scratch}
  cp tests/outside/* "$place/library"
  build_part library
  "$place/library/steps.sh" "$place/qiro" "$place/library/build" "$place/scratch" examples/data/africa.gpkg
  exit
fi

cp examples/toolbox/* "$place/toolbox"
snippet() { sed -n "/^#include $1/,/^\`\`\`/{/^\`\`\`/d;p}" README.md; }
snippet '<cstdio>' >"$place/program/first.cpp"
snippet '"platform.gp.toolbox.h"' >"$place/program/model.cpp"
snippet '"qiro.toolbase.parameters.h"' >"$place/toolbox/countrows.cpp"
cat >"$place/program/CMakeLists.txt" <<'CMAKE'
cmake_minimum_required(VERSION 3.25)
project(first LANGUAGES CXX)
find_package(qiro REQUIRED)
foreach(program first model)
  add_executable(${program} ${program}.cpp)
  target_link_libraries(${program} PRIVATE qiro::framework)
endforeach()
CMAKE

build_part toolbox
build_part program
if command -v clang++ >/dev/null; then
  clang++ -std=c++20 -fsyntax-only -I "$place/qiro/include/qiro" "$place/program/first.cpp"
fi
data=$PWD/examples/data/africa.gpkg
town=$PWD/tests/data/town.zip
cd "$place"
program/build/first "$data" | grep '^Chad: '
module=$(dirname "$(find "$place/qiro" -name tovask -type d)")
program/build/model
PYTHONPATH=$module python3 -c 'import tovask; tovask.AddToolbox("Town.tbx"); tovask.Prepare_town()'
[ -d town.gdb ]

# A package with tools, models, scripts and data that was made on another machine.
mkdir "Gepäck für alle" home made
unzip -q "$town" -d "Gepäck für alle"
(cd "Gepäck für alle" && HOME=$place/home LC_ALL=C QIRO_TOOLBOXES=$place/toolbox/build \
  PYTHONPATH=$module \
  python3 runeverytool.py "$PWD/package/v105/Town.tbx" "$place/made") >answers
diff answers "Gepäck für alle/answers.txt"

# A toolbox that cannot be loaded is told to whoever calls its tools.
mkdir broken
echo "no library" >broken/mine.so
! QIRO_TOOLBOXES="$place/broken" PYTHONPATH=$module python3 -c 'import tovask; tovask.Mine_mine()' 2>answer
grep 'cannot be loaded' answer
! QIRO_TOOLBOXES=nowhere PYTHONPATH=$module python3 -c 'import tovask; tovask.Mine_mine()' 2>answer
grep "names '$place/nowhere', which does not exist" answer

# So is one that has the class id of another.
mkdir twin
cp "$(find toolbox/build -name '*.so')" twin/second.so
! QIRO_TOOLBOXES="$place/toolbox/build:$place/twin" PYTHONPATH=$module python3 -c 'import tovask; tovask.Mine_mine()' \
  2>answer
grep 'twin/second.so. have one class id' answer
