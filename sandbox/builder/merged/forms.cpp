#include "sandbox/builder/merged/merged.h"
#include <algorithm>
#include <fstream>

static constexpr u32 FORMS_FILE = 96337;

// The game compares names without case, and would ignore a second form or a second child of the same name.
void MergedFormsWrite() {
    std::map<std::string, std::string> locations;  // source lines by "form" and "form/child"
    std::string profile;
    for (const std::filesystem::path & path : MergedSources("forms.ini")) {
        std::ifstream in(path);
        std::string form;
        u32 line = 0;
        for (std::string row; std::getline(in, row);) {
            ++line;
            profile += row + '\n';
            const usize end = row.find_first_of(row.starts_with('[') ? "]" : "= \t");
            if (row.empty() || row[0] == ';') continue;
            if (end == std::string::npos || end == 0)
                ContentFail(path.c_str(), line, "expected a form or one of its children");
            std::string name =
                row.starts_with('[') ? row.substr(1, end - 1) : form + "/" + row.substr(0, end);
            std::transform(name.begin(), name.end(), name.begin(),
                           [](char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; });
            if (row[0] == '[') form = name;
            const std::string location = path.string() + ":" + std::to_string(line);
            const auto [entry, isNew] = locations.emplace(name, location);
            if (!isNew)
                ContentFail(path.c_str(), line, "duplicate name %s, first defined in %s", name.c_str(),
                            entry->second.c_str());
        }
        if (in.bad() || !line) ContentFail(path.c_str(), 0, "cannot be read");
    }
    ContentWrite(FORMS_FILE, profile);
}
