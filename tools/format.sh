#!/bin/sh
# Lists source files that are not formatted according to .clang-format, and tables whose columns are not aligned. --mend formats
# them.
set -eu
cd "$(dirname "$0")/.."
files() { find src tests benchmarks tools sandbox -name '*.h' -o -name '*.cpp' 2>/dev/null; }
tables() { find src sandbox -name '*.csv' -exec env LC_ALL=C awk -v mend="$1" -f tools/align.awk {} \;; }
[ "${1:-}" = --mend ] && { files | xargs -P 8 -n 40 clang-format-19 -i; tables 1 >/dev/null; exit 0; }
bad=$(files | xargs -P 8 -n 40 clang-format-19 --dry-run -Werror 2>&1 | sed -n 's/^\([^: ]*\):[0-9]*:[0-9]*: error.*/\1/p' | sort -u
    tables 0)
[ -z "$bad" ] && exit 0
echo "$bad"
echo "These files are not formatted. To format them: tools/format.sh --mend"
exit 1
