#include "base/rtl/log.h"
#include "testlib/fuzz.h"
#include "testlib/texts.h"
#include <set>

static constexpr TextId YOU_HAVE{10}, WOLF{11}, CALLED{12}, BOTH{70}, FAR_AWAY{300};

static const char * SENTENCES = "0\t\n"
                                "8\t%str1%\n"
                                "10\tYou have %num1% item[s] in [the] %str1%.\n"
                                "11\t[m]wolf\n"
                                "12\t[an] %str1% called %str2%\n"
                                "13\t100%% sure of %num2%%num1%\n"
                                "70\t%str1% and %str2%, %str1%\n"
                                "300\tFar away: %str1%";

static u32 s_errors;
static void CountErrors(u32 severity, const char16_t *) { s_errors += severity == LOG_ERROR; }

class TextDecodeTest : public testing::Test {
protected:
    TextDecodeTest() : texts(SENTENCES) {
        s_errors = 0;
        LogAddHandler(CountErrors);
    }
    ~TextDecodeTest() override { LogRemoveHandler(CountErrors); }

    TestTexts texts;
};

TEST_F(TextDecodeTest, InsertsParametersIntoSentences) {
    const CodedChar * wolf = TextEncode(WOLF);
    const CodedChar * named = TextEncode(CALLED, {{TEXT_CODED1, wolf}, {TEXT_STR2, u"[the] \\Fang"}});
    EXPECT_EQ(texts.Read(named), "a wolf called [the] \\Fang");
    EXPECT_EQ(texts.Read(TextEncode(
                  FAR_AWAY, {{TEXT_CODED1, TextEncode(BOTH, {{TEXT_CODED1, wolf}, {TEXT_CODED2, named}})}})),
              "Far away: wolf and a wolf called [the] \\Fang, wolf");
    EXPECT_EQ(texts.Read(TextEncode(YOU_HAVE, {{TEXT_NUM1, 1234567}, {TEXT_STR1, u"bag"}, {TEXT_NUM1, 1}})),
              "You have 1,234,567 items in the bag.");
    EXPECT_EQ(texts.Read(TextEncode(TextId{13}, {{TEXT_NUM1, 0}})), "100% sure of 0");
    EXPECT_EQ(texts.Read(TextAppend(wolf, WOLF)), "wolfwolf");
    EXPECT_EQ(texts.Read(TextEncode(TextId{14})), "#14");
    EXPECT_EQ(texts.Read(nullptr), "");
    EXPECT_EQ(texts.Read(TextEncode(TEXT_EMPTY)), "");
    EXPECT_EQ(s_errors, 0u);
}

TEST_F(TextDecodeTest, DamagedTextDecodesAsEmpty) {
    const auto toCoded = [](const char16_t * words) { return reinterpret_cast<const CodedChar *>(words); };
    texts.Store(TEXT_ENGLISH, 2, TextCompileFile({{130, {u"a\tb"}}}, 128, 64));
    const struct {
        const CodedChar * text;
        const char * defect;
    } cases[] = {
        {toCoded(u"\x10A\2"), "unsound words"},
        {TextEncode(TextId{100000}), "a sentence that does not exist"},
        {TextEncode(TextId{130}), "a tab in its file"},
        {toCoded(u"\x108\x107\x0D\1"), "a character that no text may hold"},
    };
    for (const auto & testCase : cases) {
        s_errors = 0;
        EXPECT_EQ(texts.Read(testCase.text), "") << testCase.defect;
        EXPECT_EQ(s_errors, 1u) << testCase.defect;
    }
    // Each level uses the one below twice.
    TextBuffer text;
    TextBufferEncode(&text, WOLF);
    for (u32 i = 0; i < 30; ++i) TextBufferEncode(&text, BOTH, {{TEXT_CODED1, text.Data()}});
    EXPECT_EQ(texts.Read(text.Data()), "");
}

TEST_F(TextDecodeTest, ProtectedSentencesRequireKey) {
    constexpr u64 KEY = 0x0123456789ABCDEF;
    texts.Add(TextSentences{{20, {u"The [m]secret of ab%num1%", KEY}}, {21, {u"둘 다 비밀이다 xyz", KEY}}},
              TEXT_KOREAN);
    TextSetLanguage(TEXT_KOREAN);
    u32 securityBits[2] = {3u << 20, 0};
    TextSetSecurity(64, securityBits);
    TextBuffer words;
    const auto addWord = [&](u32 word) { words.Add(CodedChar{static_cast<char16_t>(word)}); };
    const auto encode = [&](u32 id, u64 key) {
        words.Clear();
        addWord(0x100 + id);
        for (u64 placeValue = 0x7F00ull * 0x7F00 * 0x7F00 * 0x7F00; placeValue; placeValue /= 0x7F00)
            addWord(static_cast<u32>(key / placeValue % 0x7F00 + 0x100) | (placeValue > 1 ? 0x8000u : 0u));
        for (const u32 word : {0x101u, 0x107u, 0u}) addWord(word);
        return words.Data();
    };
    EXPECT_EQ(texts.Read(encode(20, KEY)), "The secret of ab7");
    EXPECT_EQ(texts.Read(encode(21, KEY)), "둘 다 비밀이다 xyz");
    EXPECT_EQ(texts.Read(reinterpret_cast<const CodedChar *>(u"\x114")), "");  // sent without its key
    EXPECT_NE(texts.Read(encode(20, KEY + 1)), "The secret of ab7");
}

// --- files that are still loading

struct TextReceiver {
    std::vector<std::string> texts;
    std::function<void()> onText;
    static void OnText(void * param, const char16_t * text) {
        auto * self = static_cast<TextReceiver *>(param);
        self->texts.push_back(TestTexts::ToUtf8(text));
        if (self->onText) self->onText();
    }
    void Request(const CodedChar * text) { TextDecode(text, OnText, this); }
};

static std::vector<u32> s_requestedFiles;

TEST_F(TextDecodeTest, MissingFileIsRequestedOnceAndAwaited) {
    TextSetDownloadFunc([](u32 fileId) { s_requestedFiles.push_back(fileId); }, TestTexts::TEXTS_PER_FILE);
    TextReceiver reader, other;
    texts.RegisterFiles(TEXT_GERMAN);
    TextSetLanguage(TEXT_GERMAN);
    reader.Request(
        TextEncode(TEXT_PLAIN, {{TEXT_CODED1, TextEncode(BOTH, {{TEXT_STR1, u"x"}, {TEXT_STR2, u"y"}})}}));
    other.Request(TextEncode(TEXT_EMPTY));
    const auto update = [&](u32 frames) {
        for (u32 i = 0; i < frames; ++i) {
            TextBufferRecycle();
            TextUpdate(16);
            texts.disk.Run();
        }
    };
    update(1000);
    const u32 firstFileId = TestTexts::FIRST_FILE_ID + 100 * TEXT_GERMAN;
    EXPECT_EQ(s_requestedFiles, (std::vector<u32>{firstFileId + 1, firstFileId}));
    EXPECT_TRUE(reader.texts.empty());

    // The text keeps the language that was set when it was requested.
    TextSetLanguage(TEXT_ENGLISH);
    TextDecodeCancel(TextReceiver::OnText, &other);
    texts.Store(TEXT_GERMAN, 0, TextCompileFile({{8, {u"%str1%!"}}}, 0, 64));
    update(20);
    EXPECT_TRUE(reader.texts.empty());
    texts.Store(TEXT_GERMAN, 1, TextCompileFile({{70, {u"%str1% und %str2%"}}}, 64, 64));
    update(20);
    EXPECT_EQ(reader.texts, std::vector<std::string>{"x und y!"});
    EXPECT_TRUE(other.texts.empty());
    EXPECT_EQ(s_errors, 0u);
}

// User interface layout needs the text immediately.
TEST_F(TextDecodeTest, CachedFilesDecodeImmediately) {
    constexpr u32 UNLOAD_MS = 60001;
    EXPECT_EQ(texts.Read(TextEncode(WOLF)), "wolf");
    for (const bool isInMemory : {true, false}) {  // the test disk alternates
        TextUpdate(UNLOAD_MS);
        TextReceiver reader;
        reader.Request(TextEncode(WOLF));
        EXPECT_EQ(reader.texts.size(), isInMemory);
        texts.disk.Run();
        TextUpdate(16);
        EXPECT_EQ(reader.texts, std::vector<std::string>{"wolf"});
    }
}

TEST_F(TextDecodeTest, CallbackCanRequestAndCancelTexts) {
    TextReceiver a, b, c;
    a.onText = [&] {
        if (a.texts.size() == 1) {
            TextDecodeCancel(TextReceiver::OnText, &b);
            c.Request(TextEncode(WOLF));
            a.Request(TextEncode(FAR_AWAY, {{TEXT_STR1, u"again"}}));
        }
    };
    texts.RegisterFiles(TEXT_GERMAN);
    TextSetLanguage(TEXT_GERMAN);
    a.Request(TextEncode(WOLF));
    b.Request(TextEncode(WOLF));
    texts.Store(TEXT_GERMAN, 0, TextCompileFile({{11, {u"Wolf"}}}, 0, 64));
    texts.Store(TEXT_GERMAN, 4, TextCompileFile({{300, {u"Fern: %str1%"}}}, 256, 64));
    for (u32 i = 0; i < 20; ++i) {
        TextUpdate(16);
        texts.disk.Run();
    }
    EXPECT_EQ(a.texts, (std::vector<std::string>{"Wolf", "Fern: again"}));
    EXPECT_TRUE(b.texts.empty());
    EXPECT_EQ(c.texts, std::vector<std::string>{"Wolf"});
}

TEST_F(TextDecodeTest, TruncatedFileKeepsCompleteSentences) {
    std::vector<u8> file = TextCompileFile({{128, {u"good"}}, {129, {u"cut off"}}}, 128, 64);
    file.resize(15);
    texts.Store(TEXT_ENGLISH, 2, file);
    EXPECT_EQ(texts.Read(TextEncode(TextId{128})), "good");
    EXPECT_EQ(texts.Read(TextEncode(TextId{129})), "");
    EXPECT_EQ(texts.Read(TextEncode(TextId{191})), "");
    EXPECT_EQ(s_errors, 1u);
}

TEST_F(TextDecodeTest, UnusedFilesAreUnloadedAfterOneMinute) {
    EXPECT_EQ(texts.Read(TextEncode(WOLF)), "wolf");
    texts.Store(TEXT_ENGLISH, 0, TextCompileFile({{11, {u"fox"}}}, 0, 64));
    TextUpdate(60000);
    EXPECT_EQ(texts.Read(TextEncode(WOLF)), "wolf");  // this resets its idle time
    TextUpdate(60001);
    EXPECT_EQ(texts.Read(TextEncode(WOLF)), "fox");
}

// --- comparison with a reference

struct Model {  // a coded string and its expected text
    TextBuffer coded;
    std::u16string text;
};

static Model MakeModel(TestRandom * random, const std::vector<std::u16string> & sentences, u32 depth) {
    const u32 id = random->Below(static_cast<u32>(sentences.size()));
    std::u16string strings[3];
    Model nested[3], model;
    bool isCoded[3];
    for (u32 i = 0; i < 3; ++i) {
        isCoded[i] = depth && random->OneIn(2);
        if (isCoded[i]) {
            nested[i] = MakeModel(random, sentences, depth - 1);
            strings[i] = nested[i].text;
        } else {
            strings[i] = std::u16string(random->Below(4), static_cast<char16_t>('a' + random->Below(26)));
        }
    }
    const auto makeArg = [&](u32 i) {
        return isCoded[i] ? TextArg(static_cast<TextCoded>(TEXT_CODED1 + i), nested[i].coded.Data())
                          : TextArg(static_cast<TextString>(TEXT_STR1 + i), strings[i].c_str());
    };
    TextBufferEncode(&model.coded, TextId{id}, {makeArg(0), makeArg(1), makeArg(2)});
    for (usize i = 0; i < sentences[id].size(); ++i) {
        if (sentences[id][i] != '%') {
            model.text += sentences[id][i];
            continue;
        }
        model.text += strings[sentences[id][i + 4] - '1'];
        i += 5;
    }
    return model;
}

TEST_F(TextDecodeTest, MatchesReferenceWhileFilesReload) {
    TestRandom random;
    std::vector<std::u16string> sentences;
    TextSentences source;
    for (u32 id = 0; id < 2000; ++id) {
        std::u16string text;
        for (u32 i = random.Below(6); i; --i) {
            if (random.OneIn(2))
                text += u"%str" + std::u16string(1, static_cast<char16_t>('1' + random.Below(3))) + u"%";
            text.append(random.Below(5), static_cast<char16_t>(random.OneIn(4) ? 0xAC00 + random.Below(9000)
                                                                               : 'a' + random.Below(26)));
        }
        sentences.push_back(text);
        source[id] = {text};
    }
    texts.Add(source, TEXT_KOREAN);
    TextSetLanguage(TEXT_KOREAN);
    std::vector<std::unique_ptr<std::pair<TextReceiver, Model>>> requests;
    u32 answerCount = 0;
    for (u32 round = 0; round < 3000; ++round) {
        auto request = std::make_unique<std::pair<TextReceiver, Model>>();
        request->second = MakeModel(&random, sentences, random.Below(4));
        request->first.Request(request->second.coded.Data());
        requests.push_back(std::move(request));
        if (random.OneIn(3)) texts.disk.Run();
        if (random.OneIn(2)) TextUpdate(random.OneIn(50) ? 61000 : 16);
        if (random.OneIn(5)) {
            const u32 index = random.Below(static_cast<u32>(requests.size()));
            TextDecodeCancel(TextReceiver::OnText, &requests[index]->first);
            requests.erase(requests.begin() + index);
        }
        for (usize i = requests.size(); i--;) {
            if (requests[i]->first.texts.empty()) continue;
            ASSERT_EQ(requests[i]->first.texts,
                      std::vector<std::string>{TestTexts::ToUtf8(requests[i]->second.text.c_str())});
            requests.erase(requests.begin() + i);
            ++answerCount;
        }
        TextBufferRecycle();
    }
    EXPECT_GT(answerCount, 1000u);
    for (const auto & request : requests) TextDecodeCancel(TextReceiver::OnText, &request->first);
}

// --- fuzzing

FUZZ_TARGET(TextDecode) {
    static TestTexts texts(SENTENCES);
    std::u16string words(bytes / 2, 0);
    MemCopy(words.data(), data, words.size() * 2);
    texts.Read(reinterpret_cast<const CodedChar *>(words.c_str()));
    TextBufferRecycle();
}

FUZZ_TARGET(TextFile) {
    static TestTexts texts(SENTENCES);
    texts.Store(TEXT_ENGLISH, 3, std::vector<u8>(data, data + bytes));
    for (const u32 id : {192u, 193u, 200u, 255u}) texts.Read(TextEncode(TextId{id}, {{TEXT_STR1, u"x"}}));
    TextUpdate(60001);
    TextBufferRecycle();
}
