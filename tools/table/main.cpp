// table FOLDER OUT - compiles a constant table to the initializers of a C++ array.
//
// FOLDER has the table's *.csv files, one per topic:
//
//     ; comment
//     id, type,        nameText, factions
//     7,  MAP_OUTPOST, 25410,    "{1, 4}"
//
// The line becomes element 7: {.type = MAP_OUTPOST, .nameText = TextId{25410}, .factions = {1, 4}}. Cells are C++ expressions,
// except in two kinds of columns: names that end in "Text" mean text ids, names that end in '$' mean string literals. Empty
// cells and missing rows keep the struct's defaults. Columns must be in the order of its members. Compiler errors refer to the
// line of the .csv file.
//
// Without the column `id`, the array has the lines in their order, file by file.
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>
#include <string>
#include <vector>

struct SourceLocation {
    std::string file;
    unsigned line;
};

[[noreturn]] static void Fail(const SourceLocation & location, const std::string & message) {
    std::fprintf(stderr, "%s:%u: %s\n", location.file.c_str(), location.line, message.c_str());
    std::exit(1);
}

// Cells are separated by commas. Quoted cells may contain commas, and "" for a quote.
static std::vector<std::string> SplitCells(const std::string & line, const SourceLocation & location) {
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
    if (isQuoted) Fail(location, "a quote is not closed");
    for (std::string & cell : cells)
        while (!cell.empty() && (cell.back() == ' ' || cell.back() == '\r')) cell.pop_back();
    return cells;
}

static std::string ToStringLiteral(const std::string & text) {
    std::string literal = "u\"";
    for (const char c : text) {
        if (c == '"' || c == '\\') literal += '\\';
        literal += c;
    }
    return literal + '"';
}

static bool IsNumber(const std::string & cell) {
    return !cell.empty() && cell.find_first_not_of("0123456789") == std::string::npos;
}

static bool HasIds(const std::vector<std::string> & columns) { return columns[0] == "id"; }

static std::string MakeInitializer(const std::vector<std::string> & columns,
                                   const std::vector<std::string> & cells) {
    std::string row;
    for (std::size_t i = HasIds(columns); i < columns.size(); ++i) {
        if (cells[i].empty()) continue;
        const bool isText = columns[i].back() == '$';
        row += (row.empty() ? "{." : ", .") + columns[i].substr(0, columns[i].size() - isText) + " = ";
        const bool isTextId = columns[i].ends_with("Text") && IsNumber(cells[i]);
        row += isText ? ToStringLiteral(cells[i]) : isTextId ? "TextId{" + cells[i] + "}" : cells[i];
    }
    return row.empty() ? "{}," : row + "},";
}

struct TableRow {
    SourceLocation location;
    std::string initializer;
};
using Rows = std::map<unsigned long, TableRow>;  // by id

// Adds rows with an id that another one has to `duplicates`.
static void ReadFile(const std::filesystem::path & path, Rows * rows, Rows * duplicates) {
    std::ifstream in(path);
    std::vector<std::string> columns;
    SourceLocation location = {path.string(), 0};
    for (std::string line; std::getline(in, line);) {
        ++location.line;
        if (line.empty() || line[0] == ';') continue;
        const std::vector<std::string> cells = SplitCells(line, location);
        if (columns.empty()) {
            columns = cells;
            continue;
        }
        if (cells.size() != columns.size())
            Fail(location,
                 std::to_string(cells.size()) + " cells for " + std::to_string(columns.size()) + " columns");
        if (!HasIds(columns)) {
            const unsigned long nextId = rows->empty() ? 0 : rows->rbegin()->first + 1;
            rows->emplace(nextId, TableRow{location, MakeInitializer(columns, cells)});
            continue;
        }
        if (cells[0].empty() || cells[0].find_first_not_of("0123456789") != std::string::npos ||
            cells[0].size() > 6)
            Fail(location, "'" + cells[0] + "' is not a valid row number");
        const unsigned long id = std::stoul(cells[0]);
        (rows->contains(id) ? duplicates : rows)
            ->emplace(id, TableRow{location, MakeInitializer(columns, cells)});
    }
    if (in.bad() || !location.line) Fail(location, "cannot be read");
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
    Rows rows, duplicates;
    for (const std::filesystem::path & path : paths) ReadFile(path, &rows, &duplicates);
    for (const auto & [id, row] : duplicates) {
        const SourceLocation & previous = rows[id].location;
        Fail(row.location, "duplicate row " + std::to_string(id) + ", first defined in " + previous.file +
                               ":" + std::to_string(previous.line) + "; " +
                               std::to_string(rows.rbegin()->first + 1) + " is free");
    }

    std::ofstream out(arguments[2]);
    unsigned long nextId = 0;
    for (const auto & [id, row] : rows) {
        for (; nextId < id; ++nextId) out << "{},";
        ++nextId;
        out << "\n#line " << row.location.line << " \"" << row.location.file << "\"\n"
            << row.initializer << "\n";
    }
    return out.flush() ? 0 : 1;
}
