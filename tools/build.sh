#!/bin/bash
# build.sh TARGET... - builds targets of the release preset, for ./run and ./content. Installs missing packages first. Prints to
# standard error only, and nothing if the build is short.
set -euo pipefail
cd "$(dirname "$0")/.."
export CCACHE_BASEDIR=${CCACHE_BASEDIR:-$PWD} CCACHE_NOHASHDIR=1
exec >&2

if ! mkdir -p build/release 2>/dev/null || [ ! -w build ] || [ ! -w build/release ]; then
    for folder in build/release build .; do [ -e $folder ] && [ ! -w $folder ] && break; done
    owner=$(stat -c %U $folder)
    echo "Cannot write to $PWD/build, which belongs to $owner."
    [ "$owner" != root ] || echo "To take ownership, run as root: chown -R $(id -un) $PWD/build"
    exit 1
fi
# ccache needs a writable folder.
[ -w "${CCACHE_DIR:-}" ] || [ -w "${HOME:-}" ] || export CCACHE_DIR=$PWD/build/ccache
exec 9>build/release.lock
# Two builds must not write to the same folder.
flock -n 9 || { echo "Waiting for another build to finish."; flock 9; }

log=build/release.log
quietly() { "$@" </dev/null >>$log 2>&1; }
# -k 0: continues after a compile error, so that the log shows all of them.
build() { quietly cmake --build --preset release ${JOBS:+-j "$JOBS"} --target "$@" -- -k 0; }
# Shows the progress after 3 s, until this script closes file descriptor 8.
show_progress() {
    exec 8> >(exec 9>&-
        text="Building. The first time takes some minutes." shown=
        if [ -t 1 ]; then
            until read -rt 3 || [ $? = 1 ]; do
                printf '\r%s %s ' "$text" "$(grep -o '^\[[0-9/]*\]' $log | tail -n 1)"
                shown=1
            done
            [ -z "$shown" ] || echo
        else
            read -rt 3 || [ $? = 1 ] || echo "$text See $log for progress."
        fi)
}

: >$log
# After a power failure during a build, the last files written may be empty, although ninja's log calls them complete. So the
# machine's boot id is stored during builds. If it has changed, everything is rebuilt, mostly from ccache. A build that was only
# interrupted continues.
unsaved=build/release.unsaved
boot=$(cat /proc/sys/kernel/random/boot_id 2>/dev/null || true)
reset_build() { rm -rf build/release/{.ninja_log,build.ninja,CMakeCache.txt,CMakeFiles}; }
[ ! -e $unsaved ] || [ "$(<$unsaved)" = "$boot" ] || reset_build
echo "$boot" 2>/dev/null >$unsaved || true # on a full disk, the game can still start
# Flushes larger builds to the disk before the client starts, because a hanging graphics driver may force a restart of the machine.
trap 'trap "" INT; ! grep -q "^\[2/" $log || sync -f build/release || true; rm -f $unsaved' EXIT
sh tools/moved.sh release
# If the project has been built before, skips the checks below, so that the client starts quickly.
[ build/release/build.ninja -nt CMakePresets.json ] && show_progress && build "$@" && exit
exec 8>&- # setup.sh may ask for a password
# Builds of older versions stored no boot id, but empty object files also prove a power failure.
[ -z "$(find build/release -name '*.[ao]' -empty -print -delete)" ] || reset_build
grep -qw sse4_2 /proc/cpuinfo ||
    { echo "Thalvenar needs an x86-64 CPU with SSE 4.2. In a virtual machine, select the host's CPU type."; exit 1; }
sh tools/setup.sh run
: >$log
show_progress
quietly cmake --preset release && build "$@" && exit
echo
# Prints what the failed steps wrote, without their long command lines.
awk '/^\[[0-9]+\/[0-9]+\]/ { line = 0 } /^FAILED: / { line = 1 } line && line++ != 2' $log | grep . || tail -n 40 $log
exit 1
