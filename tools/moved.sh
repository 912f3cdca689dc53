#!/bin/sh
# moved.sh PRESET - CMake keeps the project's place. Where it was moved or copied, its build is configured anew; what was
# built, and what players have, stays.
set -eu
cd "$(dirname "$0")/.."
folder=build/$1
grep -qsxF "CMAKE_CACHEFILE_DIR:INTERNAL=$(pwd -P)/$folder" "$folder/CMakeCache.txt" ||
    rm -f "$folder/CMakeCache.txt" "$folder/build.ninja"
