// texts.h - the sentences that a test needs, in string files of its own.
//
//     TestTexts texts("1021\tSell\n1022\tYou have %num1% coin[s].");
//     EXPECT_EQ(texts.Read(TextEncode(TextId{1022}, {{TEXT_NUM1, 2}})), "You have 2 coins.");
//
// They lie in an archive on a disk in memory, which is the default one until the object goes.
#pragma once
#include "base/os/system/ansi.h"
#include "base/rtl/prop.h"
#include "base/rtl/str.h"
#include "testlib/memops.h"
#include "tools/compile/textcompile.h"
#include <sstream>

class TestTexts {
public:
    static constexpr u32 PER_FILE = 64, FILES = 40;
    static constexpr u32 FIRST_FILE = 1000;  // and 100 more for each language

    explicit TestTexts(const std::string & source = "", TextLanguage language = TEXT_ENGLISH)
        : m_archive(FileOpenArchive(u"C:\\Texts.dat", FILE_OPEN_READ | FILE_OPEN_WRITE)) {
        FileSetDefaultArchive(m_archive);
        TextSetDownloadFunc(nullptr, PER_FILE);
        if (!source.empty()) Add(source, language);
    }
    ~TestTexts() {
        PropDestroyDefault();  // the text system's context
        FileSetDefaultArchive(nullptr);
        HandleClose(m_archive);
        disk.Run();
    }
    TestTexts(const TestTexts &) = delete;

    void Add(const std::string & source, TextLanguage language = TEXT_ENGLISH) {
        TextSentences sentences;
        std::istringstream lines(source);
        for (std::string line; std::getline(lines, line);) {
            const usize tab = line.find('\t');
            std::u16string text(line.size(), 0);
            text.resize(StrFromUtf8(text.data(), line.c_str() + tab + 1, static_cast<u32>(text.size())));
            EXPECT_EQ(TextFindError(text, language), "") << line;
            sentences[static_cast<u32>(std::stoul(line))] = {text};
        }
        Add(sentences, language);
    }
    void Add(const TextSentences & sentences, TextLanguage language = TEXT_ENGLISH) {
        RegisterFiles(language);
        for (u32 file = 0; file < FILES; ++file) {
            const auto first = sentences.lower_bound(file * PER_FILE);
            if (first == sentences.end() || first->first >= (file + 1) * PER_FILE) continue;
            Store(language, file, TextCompileFile(sentences, file * PER_FILE, PER_FILE));
        }
    }
    void RegisterFiles(TextLanguage language) {
        u32 ids[FILES];
        for (u32 i = 0; i < FILES; ++i) ids[i] = FIRST_FILE + 100 * language + i;
        TextSetLanguageFiles(language, FILES, ids);
    }
    void Store(TextLanguage language, u32 index, const std::vector<u8> & content) {
        const HFile file = FileOpenId(FIRST_FILE + 100 * language + index, FILE_OPEN_WRITE);
        FileWrite(file, content.data(), static_cast<u32>(content.size()));
        HandleClose(file);
    }

    // As a player would read it; waits for the files that it needs.
    std::string Read(const CodedChar * text) {
        std::string result = "(nothing)";
        bool isThere = false;
        m_result = &result;
        m_isThere = &isThere;
        TextDecode(text, Take, this);
        for (u32 round = 0; round < 100 && !isThere; ++round) {
            disk.Run();
            TextUpdate(32);
        }
        TextDecodeCancel(Take, this);
        return result;
    }

    static std::string Narrow(const char16_t * text) {
        std::string narrow(StrUtf8Bytes(text), 0);
        narrow.resize(StrToUtf8(narrow.data(), text, static_cast<u32>(narrow.size())));
        return narrow;
    }

    MemOps disk;

private:
    static void Take(void * param, const char16_t * text) {
        auto * self = static_cast<TestTexts *>(param);
        *self->m_result = Narrow(text);
        *self->m_isThere = true;
    }

    HArchive m_archive;
    std::string * m_result = nullptr;
    bool * m_isThere = nullptr;
};
