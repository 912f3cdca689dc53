/*
 * Joins the texts and forms of all topics into shared files. ContentMake reads each language once,
 * and the same array then serves the list of complete languages and the string files.
 */
#include "sandbox/builder/joined/joined.h"
#include "qv/const/consttext.h"
#include <algorithm>
#include <iostream>
#include <sstream>

std::vector<std::filesystem::path> JoinedSources(const char * name) {
    std::vector<std::filesystem::path> paths;
    for (const auto & topic : std::filesystem::directory_iterator(ContentSourceFolder()))
        if (std::filesystem::exists(topic.path() / name)) paths.push_back(topic.path() / name);
    // A directory is listed in no fixed order, so sorting keeps the output the same on each
    // machine.
    std::sort(paths.begin(), paths.end());
    return paths;
}

// Players choose among those that are whole, but for a few new texts. These the build names.
static void WriteCompleteLanguages(const JoinedTexts (&languages)[std::size(JOINED_LANGUAGES)]) {
    constexpr usize MOST_MISSING = 5;  // of a hundred
    std::vector<u8> whole;
    for (u8 language = 0; language < std::size(languages); ++language) {
        std::ostringstream missing;
        usize count = 0;
        for (const auto & [id, text] : languages[0]) {
            if (languages[language].contains(id)) continue;
            missing << text.file << ':' << text.line << ": text " << id << " is missing in "
                    << JOINED_LANGUAGES[language] << '\n';
            ++count;
        }
        // Of 200 English texts, 10 may be missing (1000 > 1000 is false), but 11 drop the language
        // and its messages. English lacks none of its own, so it is always listed.
        if (count * 100 > languages[0].size() * MOST_MISSING) continue;
        whole.push_back(language);
        std::cerr << missing.str();
    }
    ContentWrite(CONST_COMPLETE_LANGUAGES_FILE, whole);
}

void ContentMake() {
    JoinedTexts languages[std::size(JOINED_LANGUAGES)];
    for (usize i = 0; i < std::size(languages); ++i) languages[i] = JoinedTextsRead(JOINED_LANGUAGES[i]);
    WriteCompleteLanguages(languages);
    JoinedStringsWrite(languages);
    JoinedFormsWrite();
}
