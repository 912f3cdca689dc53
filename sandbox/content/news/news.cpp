// The news shown on the login screen.
#include "qv/const/constaccount.h"
#include "sandbox/builder/content.h"
#include <algorithm>
#include <cctype>
#include <set>
#include <sstream>

static constexpr char SOURCE[] = "news.ini";

[[noreturn]] static void Fail(u32 line, const char * problem, const std::string & subject = {}) {
    ContentFail((ContentSourceFolder() + "/" + SOURCE).c_str(), line, "%s%s", subject.c_str(), problem);
}

static void CheckAudience(u32 line, const std::string & words) {
    std::istringstream in(words);
    for (std::string word; in >> word && word[0] != ';';)
        if (!ConstAudienceParseFlag(std::u16string(word.begin(), word.end()).c_str()))
            Fail(line, " is neither a language nor a territory", word);
}

// Reports errors that the client would silently skip.
static void CheckNews(const std::string & news) {
    std::istringstream in(news);
    std::set<std::string> names;
    std::string section;
    bool inQuotes = false;
    u32 line = 0;
    for (std::string text; std::getline(in, text);) {
        ++line;
        if (!inQuotes) text.erase(0, text.find_first_not_of(" \t\r"));
        if (!inQuotes && (text.empty() || text[0] == ';')) continue;
        if (!inQuotes) {
            const bool isSection = text[0] == '[';
            std::string name = text.substr(isSection, text.find(isSection ? ']' : '=') - isSection);
            name.erase(name.find_last_not_of(" \t\r") + 1);
            std::ranges::transform(name, name.begin(),
                                   [](u8 c) { return static_cast<char>(std::tolower(c)); });
            if (isSection) section = name;
            if (!names.insert(isSection ? name : section + "/" + name).second)
                Fail(line, " is defined twice", name);
            if (name == "exact" || name == "partial") {
                CheckAudience(line, text.substr(std::min(text.find('='), text.size() - 1) + 1));
                continue;
            }
        }
        for (usize i = 0; i < text.size(); ++i) {
            inQuotes ^= text[i] == '"';
            if (inQuotes) continue;
            if (text[i] == ';' && text[i - 1] == ' ') break;  // a comment
            if (text[i] == ',' && section != "chatfilter")
                Fail(line, "text after a comma outside of quotes is ignored; a text cannot contain quotes");
        }
    }
}

void ContentWriteAll() {
    constexpr u32 NEWS_FILE = 10;
    const std::string news = ContentReadSource(SOURCE);
    CheckNews(news);
    ContentWrite(NEWS_FILE, news);
}
