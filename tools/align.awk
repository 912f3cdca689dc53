# Lists tables (.csv) whose columns are not aligned. mend=1 aligns them. Columns are padded up to the first one with a text of more
# than 80 characters.
function width(text) { # in characters of UTF-8
    gsub(/[\200-\277]/, "", text)
    return length(text)
}
function split_cells(text,   count, i, c, isQuoted) { # those in quotes may contain commas
    split("", cells)
    count = 1
    for (i = 1; i <= length(text); ++i) {
        c = substr(text, i, 1)
        if (c == "\"") isQuoted = !isQuoted
        if (c == "," && !isQuoted) ++count
        else cells[count] = cells[count] c
    }
    for (i = 1; i <= count; ++i) gsub(/^ +| +$/, "", cells[i])
    return count
}
{ lines[NR] = $0 }
!/^;|^$/ { for (i = split_cells($0); i; --i) if (width(cells[i]) > widest[i]) widest[i] = width(cells[i]) }
END {
    for (row = 1; row <= NR; ++row) {
        if (lines[row] ~ /^;|^$/) continue
        count = split_cells(lines[row])
        aligned = ""
        isPadded = 1
        for (i = 1; i <= count; ++i) {
            if (widest[i] > 80) isPadded = 0
            aligned = aligned (i > 1 ? ", " : "") cells[i] sprintf("%*s", isPadded * (widest[i] - width(cells[i])), "")
        }
        sub(/ +$/, "", aligned)
        if (aligned != lines[row]) isChanged = 1
        lines[row] = aligned
    }
    if (!isChanged) exit
    print FILENAME
    if (mend) for (row = 1; row <= NR; ++row) print lines[row] >FILENAME
}
