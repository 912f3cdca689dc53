#!/bin/sh
# Lists invalid #includes. A layer may include itself and earlier ones; the same holds for the groups of folders in qv.
set -eu
cd "$(dirname "$0")/.."
find src -name '*.h' -o -name '*.cpp' | sort | xargs awk '
    BEGIN {
        split("host base qmix net engine qv", order)
        for (i in order) rank[order[i]] = i + 0
        # The empty third group stands for all other folders of qv.
        split("const lang param pref alert/net download//ui/main", groups, "/")
        for (i in groups) {
            count = split(groups[i], folders, " ")
            for (j = 1; j <= count; ++j) group[folders[j]] = i + 0
        }
    }
    function group_of(folder) { return folder in group ? group[folder] : 3 }
    /^[ \t]*#[ \t]*include[ \t]*"/ {
        split($0, quoted, "\"")
        split(quoted[2], target, "/")
        split(FILENAME, source, "/")
        if (!(target[1] in rank)) {
            printf "%s:%d: include \"%s\" by its full path from src/\n", FILENAME, FNR, quoted[2]
            bad = 1
        } else if (rank[target[1]] > rank[source[2]]) {
            printf "%s:%d: %s may not include the later layer %s (%s)\n", FILENAME, FNR, source[2], target[1], quoted[2]
            bad = 1
        } else if (FILENAME ~ /^src\/engine\/gr\/dx9\// && quoted[2] ~ /^engine\// &&
                   quoted[2] !~ /^engine\/gr\/dx9\// && quoted[2] != "engine/gr/ddi.h") {
            printf "%s:%d: the back end may include only engine/gr/ddi.h of the engine (%s)\n", FILENAME, FNR, quoted[2]
            bad = 1
        }
    }
    /^[ \t]*#[ \t]*include[ \t]*"qv\// && FILENAME ~ /^src\/qv\// {
        split($0, quoted, "\"")
        split(quoted[2], target, "/")
        split(FILENAME, source, "/")
        if (group_of(target[2]) > group_of(source[3])) {
            printf "%s:%d: qv/%s may not include the later group qv/%s\n", FILENAME, FNR, source[3], target[2]
            bad = 1
        }
    }
    /^[ \t]*#[ \t]*include[ \t]*<(unistd|fcntl|pthread|signal|poll|dlfcn|epoxy|SDL|ft2build|jpeglib|sys\/|arpa|netinet|netdb)/ {
        if (FILENAME !~ /^src\/host\//) {
            printf "%s:%d: only src/host may include system headers\n", FILENAME, FNR
            bad = 1
        }
    }
    END { exit bad }'
