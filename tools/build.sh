#!/bin/bash
# build.sh TARGET... - brings targets of the release build up to date, on a fresh machine too, for ./run and
# ./content. It leaves their standard input and output alone, and is silent when there is little to do.
set -euo pipefail
cd "$(dirname "$0")/.."
export CCACHE_BASEDIR=${CCACHE_BASEDIR:-$PWD} CCACHE_NOHASHDIR=1
exec >&2

if ! mkdir -p build/release 2>/dev/null || [ ! -w build ] || [ ! -w build/release ]; then
    for folder in build/release build .; do [ -e $folder ] && [ ! -w $folder ] && break; done
    owner=$(stat -c %U $folder)
    echo "The client is built in $PWD/build, where you may not write: it is $owner's."
    [ "$owner" != root ] || echo "To make it yours, type as root: chown -R $(id -un) $PWD/build"
    exit 1
fi
# ccache must write somewhere.
[ -w "${CCACHE_DIR:-}" ] || [ -w "${HOME:-}" ] || export CCACHE_DIR=$PWD/build/ccache
exec 9>build/release.lock
# Two builds in one folder would spoil each other's files.
flock -n 9 || { echo "Another build is under way: this one waits for it."; flock 9; }

log=build/release.log
quietly() { "$@" </dev/null >>$log 2>&1; }
build() { quietly cmake --build --preset release ${JOBS:+-j "$JOBS"} --target "$@"; }
# From when it builds, until its input ends with this script.
tell() {
    exec 8> >(exec 9>&-
        said="Building: some minutes the first time." shown=
        if [ -t 1 ]; then
            until read -rt 3 || [ $? = 1 ]; do
                printf '\r%s %s ' "$said" "$(grep -o '^\[[0-9/]*\]' $log | tail -n 1)"
                shown=1
            done
            [ -z "$shown" ] || echo
        else
            read -rt 3 || [ $? = 1 ] || echo "$said $log tells how far it is."
        fi)
}

: >$log
# Who is switched off while it builds finds what came last empty, though ninja's log calls it made: all is built anew then,
# with ccache's help. What was interrupted goes on.
unsaved=build/release.unsaved
boot=$(cat /proc/sys/kernel/random/boot_id 2>/dev/null || true)
begin_anew() { rm -rf build/release/{.ninja_log,build.ninja,CMakeCache.txt,CMakeFiles}; }
[ ! -e $unsaved ] || [ "$(<$unsaved)" = "$boot" ] || begin_anew
echo "$boot" 2>/dev/null >$unsaved || true # a full disk does not keep him from playing
# What was built in more than one step reaches the disk before the first window: a graphics driver that hangs there may cost
# a reset.
trap 'trap "" INT; ! grep -q "^\[2/" $log || sync -f build/release || true; rm -f $unsaved' EXIT
sh tools/moved.sh release
# What was built before needs no look at the machine: the client shall be there at once.
[ build/release/build.ninja -nt CMakePresets.json ] && tell && build "$@" && exit
exec 8>&- # a password may be asked for
# Where previous versions were switched off there is no such mark. No compiler writes an empty file.
[ -z "$(find build/release -name '*.[ao]' -empty -print -delete)" ] || begin_anew
grep -qw sse4_2 /proc/cpuinfo ||
    { echo "Thalvenar needs an x86-64 processor with SSE 4.2. In a virtual machine, choose the host's own processor type."; exit 1; }
sh tools/setup.sh run
: >$log
tell
quietly cmake --preset release && build "$@" || { echo; tail -n 40 $log; exit 1; }
