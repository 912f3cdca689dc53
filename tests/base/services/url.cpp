#include "base/services/url.h"
#include "testlib/fuzz.h"
#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <thread>

static std::string Page(u32 urlId, const char * pageName = "") {
    char url[URL_CHARS];
    UrlGetPage(urlId, pageName, sizeof(url), url);
    return url;
}

static std::string AfterHost(const std::string & url) {
    const usize host = url.find("://") + 3;
    return url.substr(std::min(url.find('/', host), url.size()));
}

TEST(Url, Pages) {
    EXPECT_ASSERT(Page(4));  // the language is not set yet
    struct {
        u32 urlId;
        i32 language;
        const char * expected;
    } const CASES[] = {
        {4, 0, "/en"},
        {4, 11, "/en"},
        {4, -5, "/en"},
        {11, 0, "/password-reset"},
        {2, 0, "/hc/en-us/unsupported-hardware"},
        {2, 3, "/hc/de/unsupported-hardware"},
        {21, 7, "/herald/default.php?id=2&lang=chs"},
        {51, 9, "/herald/default.php?id=23&lang=pl"},
        {5, 0, "/wiki/Category:Guides"},
        {20, 0, "/wiki/Main_Page"},
        {18, 4, "/faq?p_faqid=2482"},
        {18, 2, "/faq?p_faqid=5215"},
        {18, 3, "/faq?p_faqid=2536"},
        {18, 5, "/faq?p_faqid=5235"},
        {18, 8, "/account/forget_pw.aspx"},
        {48, 0, ""},
    };
    for (const auto & test : CASES) {
        UrlSetLanguage(test.language);
        EXPECT_EQ(AfterHost(Page(test.urlId)), test.expected) << test.urlId;
    }
    EXPECT_EQ(AfterHost(Page(5, "Guides")), "/wiki/Guides");
    EXPECT_EQ(Page(40, "unused"), Page(40));
    for (u32 urlId = 1; urlId < URL_ID_COUNT; ++urlId) {
        const std::string url = Page(urlId);
        const usize path = url.find('/', url.find("://") + 3);
        EXPECT_TRUE(url.substr(0, path).ends_with(".invalid")) << url;
    }
    EXPECT_ASSERT(Page(URL_ID_NONE));
    EXPECT_ASSERT(Page(URL_ID_COUNT));
}

TEST(Url, Encoding) {
    UrlSetLanguage(0);
    char url[URL_CHARS];
    UrlSearch(u"a b/c_\u00E9", sizeof(url), url);
    EXPECT_EQ(AfterHost(url), "/wiki/?search=a+b%2Fc_%C3%A9");
    const std::u16string chinese(100, u'\u6C49');
    std::string encoded = "/wiki/?search=";
    for (char16_t each : chinese) encoded += each ? "%E6%B1%89" : "";
    char large[UrlSearchChars(100)];
    UrlSearch(chinese.c_str(), sizeof(large), large);
    EXPECT_EQ(AfterHost(large), encoded);
    UrlSearch(chinese.c_str(), sizeof(url), url);
    EXPECT_TRUE(encoded.starts_with(AfterHost(url)) && std::string(url).ends_with("%89"))
        << "cut within a letter";

    const char * text = "a&b c";
    EXPECT_EQ(UrlEncodedSize(text), 16u);
    const char * expected[] = {"", "", "a", "a", "a", "a%26", "a%26b", "a%26b+", "a%26b+c"};
    for (u32 chars = 1; chars < 9; ++chars) {
        char buffer[16];
        std::fill(std::begin(buffer), std::end(buffer), '#');
        EXPECT_STREQ(UrlEncode(buffer, text, chars), expected[chars]) << chars;
        EXPECT_EQ(buffer[chars], '#');
    }
}

class UrlOpenTest
    : public testing::Test {  // with a fake browser that records the addresses it is asked to open
protected:
    UrlOpenTest() {
        const std::string script = "#!/bin/sh\nprintf '%s\\n' \"$@\" > '" + m_folder.File("new") + "'\nmv '" +
                                   m_folder.File("new") + "' '" + m_folder.File("opened") + "'\n";
        TestWriteFile(m_folder.File("xdg-open"), script.data(), script.size());
        std::filesystem::permissions(m_folder.File("xdg-open"), std::filesystem::perms::owner_all);
        setenv("PATH", (m_folder.Path() + ":/usr/bin:/bin").c_str(), 1);
    }
    std::string Opened() const {
        while (!std::filesystem::exists(m_folder.File("opened")))
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        const auto opened = TestReadFile(m_folder.File("opened"));
        return {opened.begin(), opened.end()};
    }

    const TestFolder m_folder;
};

TEST_F(UrlOpenTest, OpensOnlyWebAddresses) {
    for (const char * refused : {"file:///etc/passwd", "/usr/bin/true", "--help", "http:/x",
                                 "javascript:alert(1)", "https://a b", "https://a\nb"})
        EXPECT_FALSE(UrlOpenString(refused)) << refused;
    EXPECT_ASSERT(UrlOpenString(""));

    const std::string url = "HTTPS://wiki.example.invalid/?a=$(true)&b='c'&long=" + std::string(3000, 'x');
    ASSERT_TRUE(UrlOpenStringW(std::u16string(url.begin(), url.end()).c_str()));
    EXPECT_EQ(Opened(), url + "\n");

    setenv("PATH", m_folder.File("nowhere").c_str(), 1);
    EXPECT_FALSE(UrlOpenString("https://wiki.example.invalid")) << "a machine without an opener";
}

TEST_F(UrlOpenTest, OpensPageById) {
    UrlSetLanguage(3);
    ASSERT_TRUE(UrlOpen(2));
    EXPECT_EQ(Opened(), Page(2) + "\n");
}

TEST_F(UrlOpenTest, OpensOwnFileByFullPath) {
    std::filesystem::current_path(m_folder.Path());
    TestWriteFile("-the log", "", 0);
    for (const char16_t * refused : {u"missing", u"."}) EXPECT_FALSE(UrlOpenOwnFile(refused));
    ASSERT_TRUE(UrlOpenOwnFile(u"-The Log"));
    EXPECT_EQ(Opened(), std::filesystem::canonical("-the log").string() + "\n");
}

static std::string Decode(const std::string & encoded) {
    std::string text;
    for (usize i = 0; i < encoded.size(); ++i)
        if (encoded[i] == '%') {
            text += static_cast<char>(std::stoi(encoded.substr(i + 1, 2), nullptr, 16));
            i += 2;
        } else {
            text += encoded[i] == '+' ? ' ' : encoded[i];
        }
    return text;
}

// For any search text, the address contains as much of it as fits, and only safe characters.
FUZZ_TARGET(UrlEncode) {
    if (!bytes) return;
    const std::string text(reinterpret_cast<const char *>(data) + 1,
                           strnlen(reinterpret_cast<const char *>(data) + 1, bytes - 1));
    std::string buffer(1 + data[0], '#');
    const std::string encoded = UrlEncode(buffer.data(), text.c_str(), static_cast<u32>(buffer.size()));
    ASSERT_LT(encoded.size(), buffer.size());
    ASSERT_EQ(encoded.find_first_not_of("0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz_+%"),
              std::string::npos);
    const std::string decoded = Decode(encoded);
    ASSERT_TRUE(text.starts_with(decoded));
    if (buffer.size() >= UrlEncodedSize(text.c_str())) ASSERT_EQ(text, decoded);

    std::u16string search(bytes / 2, 0);  // any code units, including single surrogates
    std::memcpy(search.data(), data, search.size() * 2);
    if (!search[0]) return;
    char url[URL_CHARS];
    UrlSearch(search.c_str(), sizeof(url), url);
    ASSERT_EQ(std::strpbrk(std::strchr(url, '=') + 1, " \"#&/?"), nullptr) << url;
}
