#!/bin/sh
# setup.sh GROUP... - installs missing packages of these groups in packages.txt.
set -eu
cd "$(dirname "$0")"
mkdir -p ../build
exec 9>../build/setup.lock
flock 9 # apt cannot run twice at the same time
if ! command -v dpkg-query >/dev/null; then
    echo "This system does not use Debian packages. If the build fails, install the equivalents of:"
    for group in "$@"; do awk -v group="$group" '$1 == group { printf " %s", $2 }' packages.txt; done
    echo
    exit 0
fi
missing=
for group in "$@"; do
    for package in $(awk -v group="$group" '$1 == group { print $2 }' packages.txt); do
        status=$(dpkg-query -W -f '${db:Status-Status}' "$package" 2>/dev/null || true)
        [ "$status" = installed ] || missing="$missing $package"
    done
done
[ -z "$missing" ] && exit 0
echo "Installing:$missing"
# Asks for root's password if sudo is missing or refuses. Running the whole script as root would create files that the user cannot
# change.
as_root() {
    if [ "$(id -u)" = 0 ]; then
        sh -c "$1"
    elif command -v sudo >/dev/null && sudo true; then
        sudo sh -c "$1"
    else
        echo "Please enter root's password." >&2
        su -c "$1"
    fi
}
log=$(mktemp)
# First completes interrupted installations, since apt would refuse any other. Waits if the system is updating its package lists. A
# package source that is unreachable is no error if others have the packages.
if ! as_root "exec 2>&1; export DEBIAN_FRONTEND=noninteractive
    PATH=\$PATH:/usr/sbin:/sbin dpkg --force-confold --configure -a
    for second in \$(seq 600); do LC_ALL=C apt-get update -q 2>&1 | sed '/get lock/q1' && break; sleep 1; done
    apt-get install -o DPkg::Lock::Timeout=600 -q -y --no-install-recommends$missing" >"$log" 9>&-; then
    tail -n 20 "$log" >&2
    exit 1
fi
rm -f "$log"
