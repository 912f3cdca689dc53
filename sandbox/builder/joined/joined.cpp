#include "sandbox/builder/joined/joined.h"
#include <algorithm>

std::vector<std::filesystem::path> JoinedSources(const char * name) {
    std::vector<std::filesystem::path> paths;
    for (const auto & topic : std::filesystem::directory_iterator(ContentSourceFolder()))
        if (std::filesystem::exists(topic.path() / name)) paths.push_back(topic.path() / name);
    std::sort(paths.begin(), paths.end());
    return paths;
}

void ContentMake() {
    JoinedTexts languages[std::size(JOINED_LANGUAGES)];
    for (usize i = 0; i < std::size(languages); ++i) languages[i] = JoinedTextsRead(JOINED_LANGUAGES[i]);
    JoinedStringsWrite(languages);
    JoinedFormsWrite();
}
