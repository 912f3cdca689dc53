// table FOLDER OUT - turns the rows of a constant table into the initializers of an array.
//
// FOLDER holds the table's *.csv files, one a topic:
//
//     ; what the traveller meets first
//     id, type,        nameText, factions
//     7,  MAP_OUTPOST, 25410,    "{1, 4}"
//
// The line becomes element 7: {.type = MAP_OUTPOST, .nameText = TextId{25410}, .factions = {1, 4}}. What stands in a
// cell is C++, but for two kinds of columns: those called ...Text hold the numbers of texts, and those whose name ends
// in '$' the text itself. An empty cell, and a row that no file has, keep the record's defaults. Columns come in the order of its fields. What the compiler finds wrong later, it finds in the
// line of the CSV file.
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>
#include <string>
#include <vector>

struct Place {
    std::string file;
    unsigned line;
};

[[noreturn]] static void Fail(const Place & place, const std::string & what) {
    std::fprintf(stderr, "%s:%u: %s\n", place.file.c_str(), place.line, what.c_str());
    std::exit(1);
}

// Cells are separated by commas; quotes keep commas, and a doubled quote is one.
static std::vector<std::string> Cells(const std::string & line, const Place & place) {
    std::vector<std::string> cells(1);
    bool isQuoted = false, wasQuoted = false;
    for (std::size_t i = 0; i < line.size(); ++i) {
        const char c = line[i];
        if (c == '"' && isQuoted && line[i + 1] == '"')
            cells.back() += line[++i];
        else if (c == '"')
            isQuoted = !isQuoted, wasQuoted = true;
        else if (c == ',' && !isQuoted)
            cells.emplace_back(), wasQuoted = false;
        else if (c != ' ' || isQuoted || (!cells.back().empty() && !wasQuoted))
            cells.back() += c;
    }
    if (isQuoted) Fail(place, "a quote is not closed");
    for (std::string & cell : cells)
        while (!cell.empty() && (cell.back() == ' ' || cell.back() == '\r')) cell.pop_back();
    return cells;
}

static std::string Quoted(const std::string & text) {
    std::string quoted = "u\"";
    for (const char c : text) {
        if (c == '"' || c == '\\') quoted += '\\';
        quoted += c;
    }
    return quoted + '"';
}

static bool IsNumber(const std::string & cell) {
    return !cell.empty() && cell.find_first_not_of("0123456789") == std::string::npos;
}

static std::string Row(const std::vector<std::string> & columns, const std::vector<std::string> & cells) {
    std::string row;
    for (std::size_t i = 1; i < columns.size(); ++i) {
        if (cells[i].empty()) continue;
        const bool isText = columns[i].back() == '$';
        row += (row.empty() ? "{." : ", .") + columns[i].substr(0, columns[i].size() - isText) + " = ";
        const bool isTextId = columns[i].ends_with("Text") && IsNumber(cells[i]);
        row += isText ? Quoted(cells[i]) : isTextId ? "TextId{" + cells[i] + "}" : cells[i];
    }
    return row.empty() ? "{}," : row + "},";
}

struct RowOf {
    Place place;
    std::string text;
};
using Rows = std::map<unsigned long, RowOf>;  // by id

static void ReadFile(const std::filesystem::path & path, Rows * rows) {
    std::ifstream in(path);
    std::vector<std::string> columns;
    Place place = {path.string(), 0};
    for (std::string line; std::getline(in, line);) {
        ++place.line;
        if (line.empty() || line[0] == ';') continue;
        const std::vector<std::string> cells = Cells(line, place);
        if (columns.empty()) {
            columns = cells;
            continue;
        }
        if (cells.size() != columns.size())
            Fail(place,
                 std::to_string(cells.size()) + " cells for " + std::to_string(columns.size()) + " columns");
        if (cells[0].empty() || cells[0].find_first_not_of("0123456789") != std::string::npos ||
            cells[0].size() > 6)
            Fail(place, "'" + cells[0] + "' is no number of a row");
        const auto [first, isNew] = rows->emplace(std::stoul(cells[0]), RowOf{place, Row(columns, cells)});
        if (!isNew)
            Fail(place, "row " + cells[0] + " is given twice, first in " + first->second.place.file + ":" +
                            std::to_string(first->second.place.line));
    }
    if (in.bad() || !place.line) Fail(place, "cannot be read");
}

int main(int count, char ** arguments) {
    if (count != 3) {
        std::fputs("usage: table FOLDER OUT\n", stderr);
        return 2;
    }
    std::vector<std::filesystem::path> paths;
    for (const auto & entry : std::filesystem::directory_iterator(arguments[1]))
        if (entry.path().extension() == ".csv") paths.push_back(entry.path());
    std::sort(paths.begin(), paths.end());
    Rows rows;
    for (const std::filesystem::path & path : paths) ReadFile(path, &rows);

    std::ofstream out(arguments[2]);
    unsigned long next = 0;
    for (const auto & [id, row] : rows) {
        for (; next < id; ++next) out << "{},";
        ++next;
        out << "\n#line " << row.place.line << " \"" << row.place.file << "\"\n" << row.text << "\n";
    }
    return out.flush() ? 0 : 1;
}
