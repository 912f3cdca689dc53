#include "sandbox/builder/merged/merged.h"
#include "engine/text/text.h"
#include "qv/const/consttext.h"
#include <algorithm>
#include <iostream>
#include <sstream>

std::vector<std::filesystem::path> FindTopicFiles(const char * name) {
    std::vector<std::filesystem::path> paths;
    for (const auto & topic : std::filesystem::directory_iterator(ContentSourceFolder()))
        if (std::filesystem::exists(topic.path() / name)) paths.push_back(topic.path() / name);
    std::sort(paths.begin(), paths.end());
    return paths;
}

// Offers players the languages that lack at most 5 % of the texts, and prints the missing ones.
static void WriteListOfCompleteLanguages(const MergedTexts (&languages)[std::size(MERGED_LANGUAGES)]) {
    constexpr usize MAX_MISSING_PERCENT = 5;
    std::vector<u8> completeLanguages;
    for (u8 language = 0; language < std::size(languages); ++language) {
        std::ostringstream missingTexts;
        usize missingCount = 0;
        for (const auto & [id, text] : languages[TEXT_ENGLISH]) {
            if (languages[language].contains(id)) continue;
            missingTexts << text.file << ':' << text.line << ": text " << id << " is missing in "
                         << MERGED_LANGUAGES[language] << '\n';
            ++missingCount;
        }
        if (missingCount * 100 > languages[TEXT_ENGLISH].size() * MAX_MISSING_PERCENT) continue;
        completeLanguages.push_back(language);
        std::cerr << missingTexts.str();
    }
    ContentWrite(CONST_COMPLETE_LANGUAGES_FILE, completeLanguages);
}

void ContentWriteAll() {
    MergedTexts languages[std::size(MERGED_LANGUAGES)];
    for (usize i = 0; i < std::size(languages); ++i) languages[i] = MergedTextsRead(MERGED_LANGUAGES[i]);
    WriteListOfCompleteLanguages(languages);
    MergedStringsWrite(languages);
    MergedFormsWrite();
}
