// texts.h - interface texts for a test.
//
//     TestTexts texts("1021\tSell\n1022\tYou have %num1% coin[s].");
//     EXPECT_EQ(texts.Read(TextEncode(TextId{1022}, {{TEXT_NUM1, 2}})), "You have 2 coins.");
//
// The texts are stored in an archive in memory, which is the default archive until the object is destroyed.
#pragma once
#include "base/os/system/ansi.h"
#include "base/rtl/prop.h"
#include "base/rtl/str.h"
#include "testlib/memops.h"
#include "tools/compile/textcompile.h"
#include <sstream>

// Compiles test texts into the files that the text system reads from the default archive, and
// decodes coded texts synchronously. Add turns lines or a map into one binary file per block of 64
// ids, RegisterFiles announces the file ids, and Store writes the content. Read then alternates
// disk operations and text updates until OnDecoded delivers the result.
class TestTexts {
public:
    // Together they cover the text ids 0 to 2559; Add leaves out a higher id without an error.
    // FILES must not exceed 100, or the file ids of two languages would overlap.
    static constexpr u32 TEXTS_PER_FILE = 64, FILES = 40;
    static constexpr u32 FIRST_FILE_ID = 1000;  // of language 0; each language has 100 ids

    explicit TestTexts(const std::string & source = "", TextLanguage language = TEXT_ENGLISH)
        : m_archive(FileOpenArchive(u"C:\\Texts.dat", FILE_OPEN_READ | FILE_OPEN_WRITE)) {
        FileSetDefaultArchive(m_archive);
        TextSetDownloadFunc(nullptr, TEXTS_PER_FILE);
        if (!source.empty()) Add(source, language);
    }
    // The text context goes first, while its archive is still open and the default. The last
    // disk.Run performs the operations that closing the archive may have queued.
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
            // One UTF-16 unit per byte is enough: a character of 3 bytes needs one unit, one of 4
            // bytes needs two.
            std::u16string text(line.size(), 0);
            text.resize(StrFromUtf8(text.data(), line.c_str() + tab + 1, static_cast<u32>(text.size())));
            EXPECT_EQ(TextFindError(text, language), "") << line;
            // stoul stops at the tab, and throws if the line does not begin with a number, as an
            // empty line does. A repeated id replaces the earlier text.
            sentences[static_cast<u32>(std::stoul(line))] = {text};
        }
        Add(sentences, language);
    }
    void Add(const TextSentences & sentences, TextLanguage language = TEXT_ENGLISH) {
        RegisterFiles(language);
        for (u32 file = 0; file < FILES; ++file) {
            const auto first = sentences.lower_bound(file * TEXTS_PER_FILE);
            // Id 1021 belongs to file 15, which holds 960 to 1023. The content comes from this
            // call's sentences alone, without those that an earlier call stored in the same file.
            if (first == sentences.end() || first->first >= (file + 1) * TEXTS_PER_FILE) continue;
            Store(language, file, TextCompileFile(sentences, file * TEXTS_PER_FILE, TEXTS_PER_FILE));
        }
    }
    void RegisterFiles(TextLanguage language) {
        u32 ids[FILES];
        for (u32 i = 0; i < FILES; ++i) ids[i] = FIRST_FILE_ID + 100 * language + i;
        TextSetLanguageFiles(language, FILES, ids);
    }
    void Store(TextLanguage language, u32 index, const std::vector<u8> & content) {
        const HFile file = FileOpenId(FIRST_FILE_ID + 100 * language + index, FILE_OPEN_WRITE);
        FileWrite(file, content.data(), static_cast<u32>(content.size()));
        HandleClose(file);
    }

    // Returns the decoded text. Performs the file operations that it needs.
    std::string Read(const CodedChar * text) {
        m_result = "(nothing)";
        m_isDecoded = false;
        TextDecode(text, OnDecoded, this);
        for (u32 round = 0; round < 100 && !m_isDecoded; ++round) {
            disk.Run();
            TextUpdate(32);
        }
        // Withdraws the callback if the text did not arrive within 100 rounds, since it holds a
        // pointer to this object.
        TextDecodeCancel(OnDecoded, this);
        return m_result;
    }

    static std::string ToUtf8(const char16_t * text) {
        std::string narrow(StrUtf8Bytes(text), 0);
        narrow.resize(StrToUtf8(narrow.data(), text, static_cast<u32>(narrow.size())));
        return narrow;
    }

    // Must stay declared before m_archive, whose initializer already opens a file.
    MemOps disk;

private:
    static void OnDecoded(void * param, const char16_t * text) {
        auto * self = static_cast<TestTexts *>(param);
        self->m_result = ToUtf8(text);
        self->m_isDecoded = true;
    }

    HArchive m_archive;
    std::string m_result;
    bool m_isDecoded = false;
};
