#include "sandbox/builder/merged/merged.h"
#include <algorithm>
#include <fstream>

static constexpr u32 FORMS_FILE = 96337;

// The game compares names without case, and would ignore a second form or a second child of the same name.
void MergedFormsWrite() {
    std::map<std::string, std::string> locations;  // source lines by "form" and "form/child"
    std::string mergedForms;
    for (const std::filesystem::path & path : FindTopicFiles("forms.ini")) {
        std::ifstream in(path);
        std::string form;
        u32 lineNumber = 0;
        for (std::string line; std::getline(in, line);) {
            ++lineNumber;
            mergedForms += line + '\n';
            const usize end = line.find_first_of(line.starts_with('[') ? "]" : "= \t");
            if (line.empty() || line[0] == ';') continue;
            if (end == std::string::npos || end == 0)
                ContentFail(path.c_str(), lineNumber, "expected a form or one of its children");
            std::string name =
                line.starts_with('[') ? line.substr(1, end - 1) : form + "/" + line.substr(0, end);
            std::transform(name.begin(), name.end(), name.begin(), [](char c) {
                return c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
            });
            if (line[0] == '[') form = name;
            const std::string location = path.string() + ":" + std::to_string(lineNumber);
            const auto [entry, isNew] = locations.emplace(name, location);
            if (!isNew)
                ContentFail(path.c_str(), lineNumber, "duplicate name %s, first defined in %s", name.c_str(),
                            entry->second.c_str());
        }
        if (in.bad() || !lineNumber) ContentFail(path.c_str(), 0, "cannot be read");
    }
    ContentWrite(FORMS_FILE, mergedForms);
}
