#include "sandbox/builder/joined/joined.h"
#include "qv/const/consttext.h"
#include <algorithm>

std::vector<std::filesystem::path> JoinedSources(const char * name) {
    std::vector<std::filesystem::path> paths;
    for (const auto & topic : std::filesystem::directory_iterator(ContentSourceFolder()))
        if (std::filesystem::exists(topic.path() / name)) paths.push_back(topic.path() / name);
    std::sort(paths.begin(), paths.end());
    return paths;
}

// Players choose among those that have every text of the first.
static void NameWholeLanguages(const JoinedTexts (&languages)[std::size(JOINED_LANGUAGES)]) {
    std::vector<u8> whole;
    for (u8 language = 0; language < std::size(languages); ++language)
        if (std::ranges::all_of(languages[0],
                                [&](const auto & text) { return languages[language].contains(text.first); }))
            whole.push_back(language);
    ContentWrite(CONST_WHOLE_LANGUAGES_FILE, whole);
}

void ContentMake() {
    JoinedTexts languages[std::size(JOINED_LANGUAGES)];
    for (usize i = 0; i < std::size(languages); ++i) languages[i] = JoinedTextsRead(JOINED_LANGUAGES[i]);
    NameWholeLanguages(languages);
    JoinedStringsWrite(languages);
    JoinedFormsWrite();
}
