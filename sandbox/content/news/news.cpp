// What is announced to everybody who comes to the login screen.
#include "qv/const/constaccount.h"
#include "sandbox/builder/content.h"
#include <algorithm>
#include <cctype>
#include <set>
#include <sstream>

static constexpr char SOURCE[] = "news.ini";

[[noreturn]] static void Fail(u32 line, const char * why, const std::string & what = {}) {
    ContentFail((ContentSourceFolder() + "/" + SOURCE).c_str(), line, "%s%s", what.c_str(), why);
}

static void CheckReaders(u32 line, const std::string & words) {
    std::istringstream in(words);
    for (std::string word; in >> word && word[0] != ';';)
        if (!ConstAudienceFlag(std::u16string(word.begin(), word.end()).c_str()))
            Fail(line, " is neither a language nor a territory", word);
}

// The client passes over what it cannot use, and only players would miss it.
static void Check(const std::string & news) {
    std::istringstream in(news);
    std::set<std::string> names;
    std::string section;
    bool inQuotes = false;
    u32 line = 0;
    for (std::string row; std::getline(in, row);) {
        ++line;
        if (!inQuotes) row.erase(0, row.find_first_not_of(" \t\r"));
        if (!inQuotes && (row.empty() || row[0] == ';')) continue;
        if (!inQuotes) {
            const bool isSection = row[0] == '[';
            std::string name = row.substr(isSection, row.find(isSection ? ']' : '=') - isSection);
            name.erase(name.find_last_not_of(" \t\r") + 1);
            std::ranges::transform(name, name.begin(),
                                   [](u8 c) { return static_cast<char>(std::tolower(c)); });
            if (isSection) section = name;
            if (!names.insert(isSection ? name : section + "/" + name).second)
                Fail(line, " is given twice", name);
            if (name == "exact" || name == "partial") {
                CheckReaders(line, row.substr(std::min(row.find('='), row.size() - 1) + 1));
                continue;
            }
        }
        for (usize at = 0; at < row.size(); ++at) {
            inQuotes ^= row[at] == '"';
            if (inQuotes) continue;
            if (row[at] == ';' && row[at - 1] == ' ') break;  // a comment
            if (row[at] == ',' && section != "chatfilter")
                Fail(line, "what follows a comma outside of quotes is lost; a text cannot have quotes in it");
        }
    }
}

void ContentMake() {
    constexpr u32 NEWS_FILE = 10;
    const std::string news = ContentReadSource(SOURCE);
    Check(news);
    ContentWrite(NEWS_FILE, news);
}
