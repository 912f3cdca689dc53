#include "base/rtl/str.h"
#include "qv/const/consttext.h"
#include "sandbox/builder/merged/merged.h"
#include "sandbox/builder/merged/textkey.h"
#include "tools/compile/textcompile.h"

static bool IsEnciphered(u32 textId) { return ConstTextGetStringTable()[textId / 32] >> textId % 32 & 1; }

static std::u16string ToUtf16(const std::string & text) {
    std::u16string wide(text.size() + 1, 0);
    wide.resize(StrFromUtf8(wide.data(), text.c_str(), static_cast<u32>(wide.size())));
    return wide;
}

static void AddTexts(const MergedTexts & texts, TextLanguage language, TextSentences * sentences) {
    for (const auto & [id, text] : texts) {
        TextSentence sentence = {ToUtf16(text.text), id < CONST_TEXTS && IsEnciphered(id) ? TextKey(id) : 0};
        if (const std::string error = TextFindError(sentence.text, language); !error.empty())
            ContentFail(text.file.c_str(), text.line, "%s", error.c_str());
        (*sentences)[id] = std::move(sentence);
    }
}

// Missing texts are taken from English. A file without any translated text becomes a link to the English one.
void MergedStringsWrite(const MergedTexts (&languages)[std::size(MERGED_LANGUAGES)]) {
    TextSentences english;
    AddTexts(languages[TEXT_ENGLISH], TEXT_ENGLISH, &english);
    std::vector<std::vector<u8>> englishFiles;
    for (u32 language = 0; language < TEXT_LANGUAGE_COUNT; ++language) {
        const u32 * fileIds = ConstTextFileIds(language);
        TextSentences sentences = english;
        if (language != TEXT_ENGLISH && language < std::size(languages))
            AddTexts(languages[language], static_cast<TextLanguage>(language), &sentences);
        for (u32 fileIndex = 0; fileIndex < CONST_TEXT_FILES && fileIds[fileIndex]; ++fileIndex) {
            const std::vector<u8> content =
                TextCompileFile(sentences, fileIndex * CONST_TEXTS_PER_FILE, CONST_TEXTS_PER_FILE);
            if (language != TEXT_ENGLISH && content == englishFiles[fileIndex]) {
                ContentLink(fileIds[fileIndex], ConstTextFileId(TEXT_ENGLISH, fileIndex));
                continue;
            }
            ContentWrite(fileIds[fileIndex], content);
            if (language == TEXT_ENGLISH) englishFiles.push_back(content);
        }
    }
}
