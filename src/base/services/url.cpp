/*
 * Turns page ids into web addresses and hands addresses or local files to xdg-open. An id selects
 * a row of a constant table, the row's type selects the format, and UrlGetPage fills the caller's
 * buffer, adding the selected language where the type needs one. That language is the shared state
 * here, so UrlSetLanguage must run before a language-dependent page is requested. Web addresses
 * pass a scheme check in UrlOpenString before they are opened; UrlOpenOwnFile takes a file path
 * and does not use that check.
 */
#include "base/services/url.h"
#include "base/os/system/ansi.h"
#include "base/os/system/path.h"
#include "base/rtl/array.h"
#include "base/rtl/log.h"
#include "base/rtl/product.h"
#include "base/rtl/str.h"
#include "host/system/file.h"
#include "host/system/process.h"

// --- The table of pages

enum UrlType : u8 {
    URL_TYPE_NONE,
    URL_TYPE_SITE,      // the game's web site, in the user's language
    URL_TYPE_ACCOUNT,   // the account site
    URL_TYPE_NEWS,      // a news article on the game's web site
    URL_TYPE_FIXED,     // the same address for all languages
    URL_TYPE_HELP,      // an article of the help centre
    URL_TYPE_WIKI,      // a wiki page; the caller can pass its name
    URL_TYPE_PASSWORD,  // help for a lost password, depending on the language
};

// One row of the table. The meaning of `data` depends on `type`: a news page has its article id
// there, a fixed page a path with its leading slash, and a wiki page a default name.
struct UrlData {
    UrlType type;
    const char * data;                     // name of the article or page, or path
    ProductSite site = PRODUCT_SITE_GAME;  // used for URL_TYPE_FIXED
};

static constexpr UrlData s_urls[] = {
    {URL_TYPE_NONE, ""},
    {URL_TYPE_HELP, "3d-init-failure"},
    {URL_TYPE_HELP, "unsupported-hardware"},
    {URL_TYPE_WIKI, "List_of_fansites"},
    {URL_TYPE_SITE, ""},
    {URL_TYPE_WIKI, "Category:Guides"},
    {URL_TYPE_HELP, "graphics-driver-failure"},
    {URL_TYPE_HELP, "hardware-failure"},
    {URL_TYPE_HELP, "networknews"},
    {URL_TYPE_HELP, "new-player-faq"},
    {URL_TYPE_FIXED, "", PRODUCT_SITE_ACCOUNT},  // 10
    {URL_TYPE_ACCOUNT, "password-reset"},
    {URL_TYPE_FIXED, "/modals/change-pw", PRODUCT_SITE_ACCOUNT},
    {URL_TYPE_HELP, "blocked-region"},
    {URL_TYPE_HELP, "gold-buying"},
    {URL_TYPE_FIXED, "/hc/en-us/articles/360001804087", PRODUCT_SITE_HELP},
    {URL_TYPE_HELP, "open-proxy"},
    {URL_TYPE_FIXED, "/hc", PRODUCT_SITE_HELP},
    {URL_TYPE_PASSWORD, ""},
    {URL_TYPE_WIKI, "Game_updates"},
    {URL_TYPE_WIKI, ""},  // 20
    {URL_TYPE_NEWS, "2"},
    {URL_TYPE_NEWS, "4"},
    {URL_TYPE_NEWS, "5"},
    {URL_TYPE_NEWS, "1"},
    {URL_TYPE_NEWS, "3"},
    {URL_TYPE_FIXED, "/support/account_create-chs.html", PRODUCT_SITE_GAME},
    {URL_TYPE_FIXED, "/support/account_create-jpn.html", PRODUCT_SITE_GAME},
    {URL_TYPE_FIXED, "/support/account_create-kr.html", PRODUCT_SITE_GAME},
    {URL_TYPE_FIXED, "", PRODUCT_SITE_STORE},
    {URL_TYPE_FIXED, "/support/account_create-cht.html", PRODUCT_SITE_GAME},  // 30
    {URL_TYPE_FIXED, "/support/account_edit-chs.html", PRODUCT_SITE_GAME},
    {URL_TYPE_FIXED, "/support/account_edit-jpn.html", PRODUCT_SITE_GAME},
    {URL_TYPE_FIXED, "/cgi-bin/accountManagement.pl", PRODUCT_SITE_PUBLISHER},
    {URL_TYPE_FIXED, "/support/account_edit.html", PRODUCT_SITE_GAME},
    {URL_TYPE_FIXED, "/support/account_edit-cht.html", PRODUCT_SITE_GAME},
    {URL_TYPE_FIXED, "/support/account_edit_password-cht.html", PRODUCT_SITE_GAME},
    {URL_TYPE_FIXED, "/login", PRODUCT_SITE_PUBLISHER_LOGIN},
    {URL_TYPE_FIXED, "", PRODUCT_SITE_SEQUEL},
    {URL_TYPE_HELP, "articles/115015910888-Error-Code-45"},
    {URL_TYPE_NEWS, "11"},  // 40
    {URL_TYPE_NEWS, "12"},
    {URL_TYPE_NEWS, "13"},
    {URL_TYPE_NEWS, "14"},
    {URL_TYPE_NEWS, "15"},
    {URL_TYPE_NEWS, "16"},
    {URL_TYPE_NEWS, "17"},
    {URL_TYPE_NEWS, "18"},
    {URL_TYPE_FIXED, "", PRODUCT_SITE_STORE},
    {URL_TYPE_NEWS, "20"},
    {URL_TYPE_NEWS, "21"},  // 50
    {URL_TYPE_NEWS, "23"},
};
// The position of a row is its page id, so a new page goes at the end, together with a higher
// URL_ID_COUNT. This check sees the number of rows but not their order.
static_assert(ArrayLength(s_urls) == URL_ID_COUNT);

// Indexed by the language number, so the order must agree with the constants below: entry 8 is
// "jpn" and LANGUAGE_JAPANESE is 8.
static constexpr const char * s_languageAbbrev[] = {"en",  "kr",  "fr",  "de", "it", "es",
                                                    "cht", "chs", "jpn", "pl", "ru"};
enum : u32 {
    LANGUAGE_ENGLISH = 0,
    LANGUAGE_FRENCH = 2,
    LANGUAGE_GERMAN = 3,
    LANGUAGE_ITALIAN = 4,
    LANGUAGE_SPANISH = 5,
    LANGUAGE_JAPANESE = 8,
};

static i32 s_language = LANGUAGE_INVALID;

// Pages of type account, fixed and wiki do not come here, so they work before a language is set.
static u32 GetLanguage() {
    ASSERT(LANGUAGE_INVALID != s_language);
    return static_cast<u32>(s_language);
}

i32 UrlSetLanguage(i32 language) {
    // The stored number later indexes s_languageAbbrev, so a value outside the array is replaced:
    // 11 stores 0 but still returns 11.
    s_language = language >= 0 && language < static_cast<i32>(ArrayLength(s_languageAbbrev)) ? language : 0;
    return language;
}

// --- Addresses

static void FormatPasswordHelpUrl(u32 chars, char * buffer) {
    const auto formatFaqUrl = [&](ProductSite site, u32 faqId) {
        StrPrintfA(buffer, chars, "%s/faq?p_faqid=%u", ProductGetSite(site), faqId);
    };
    switch (GetLanguage()) {
    case LANGUAGE_FRENCH: return formatFaqUrl(PRODUCT_SITE_PUBLISHER_HELP_EUROPE, 5215);
    case LANGUAGE_GERMAN: return formatFaqUrl(PRODUCT_SITE_PUBLISHER_HELP_EUROPE, 2536);
    case LANGUAGE_ITALIAN: return formatFaqUrl(PRODUCT_SITE_PUBLISHER_HELP_EUROPE, 2482);
    case LANGUAGE_SPANISH: return formatFaqUrl(PRODUCT_SITE_PUBLISHER_HELP_EUROPE, 5235);
    case LANGUAGE_JAPANESE:
        StrPrintfA(buffer, chars, "%s/account/forget_pw.aspx", ProductGetSite(PRODUCT_SITE_PUBLISHER_JAPAN));
        return;
    default: return formatFaqUrl(PRODUCT_SITE_PUBLISHER_HELP, 4401);
    }
}

void UrlGetPage(u32 urlId, const char * pageName, u32 chars, char * buffer) {
    ASSERT(urlId != URL_ID_NONE);
    ASSERT(urlId < ArrayLength(s_urls));
    ASSERT(pageName);
    ASSERT(chars > 0);
    ASSERT(buffer);
    const UrlData & urlData = s_urls[urlId];
    ASSERT(!pageName[0] || (urlData.type != URL_TYPE_FIXED && urlData.type != URL_TYPE_HELP));

    switch (urlData.type) {
    case URL_TYPE_SITE:
        StrPrintfA(buffer, chars, "%s%s%s/%s", ProductGetSite(PRODUCT_SITE_GAME), urlData.data[0] ? "/" : "",
                   urlData.data, s_languageAbbrev[GetLanguage()]);
        break;
    case URL_TYPE_ACCOUNT:
        StrPrintfA(buffer, chars, "%s/%s", ProductGetSite(PRODUCT_SITE_ACCOUNT), urlData.data);
        break;
    case URL_TYPE_NEWS:
        StrPrintfA(buffer, chars, "%s/herald/default.php?id=%s&lang=%s", ProductGetSite(PRODUCT_SITE_GAME),
                   urlData.data, s_languageAbbrev[GetLanguage()]);
        break;
    case URL_TYPE_FIXED: StrPrintfA(buffer, chars, "%s%s", ProductGetSite(urlData.site), urlData.data); break;
    case URL_TYPE_HELP:
        // English needs a longer code here: page 1 gives "/hc/en-us/3d-init-failure", in French
        // "/hc/fr/3d-init-failure".
        StrPrintfA(buffer, chars, "%s/hc/%s/%s", ProductGetSite(PRODUCT_SITE_HELP),
                   GetLanguage() == LANGUAGE_ENGLISH ? "en-us" : s_languageAbbrev[GetLanguage()],
                   urlData.data);
        break;
    case URL_TYPE_WIKI: {
        // The caller's name wins, then the default in the table, then the main page. Without a
        // name, page 3 gives List_of_fansites and page 20 gives Main_Page.
        const char * page = pageName[0] ? pageName : urlData.data[0] ? urlData.data : "Main_Page";
        StrPrintfA(buffer, chars, "%s/wiki/%s", ProductGetSite(PRODUCT_SITE_WIKI), page);
        break;
    }
    case URL_TYPE_PASSWORD: FormatPasswordHelpUrl(chars, buffer); break;
    default: ASSERT_NO_CASE(urlData.type);
    }
}

// Passes an empty name and not null, since UrlGetPage reads the first character.
void UrlGet(u32 urlId, u32 chars, char * buffer) { UrlGetPage(urlId, "", chars, buffer); }

// Builds the address in two parts, so that "?search=" keeps its special characters and just the
// user's text is encoded.
void UrlSearch(const char16_t * searchText, u32 chars, char * buffer) {
    ASSERT(searchText[0]);
    TArray<char> text;
    StrArrayPrintfA(&text, "%S", searchText);
    UrlGetPage(URL_ID_WIKI_SEARCH, "?search=", chars, buffer);
    const u32 length = StrLenA(buffer);
    // Continues at the terminator of the first part; the remaining size includes that place.
    UrlEncode(buffer + length, text.Data(), chars - length);
}

// Narrower than the usual set for addresses: '-', '.' and '~' are left out, so UrlEncode writes
// '-' as %2D.
static bool IsUnreserved(char c) {
    return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == '_';
}

// Copies letters, digits and underscores, turns a space into '+' and writes other bytes as %XX.
// The plus form suits a query but not a path. The buffer gets a terminator even if nothing fits.
char * UrlEncode(char * buffer, const char * text, u32 chars) {
    ASSERT(chars);
    u32 length = 0;
    while (*text) {
        if (*text == ' ' || IsUnreserved(*text)) {
            if (length + 1 >= chars) break;
            buffer[length++] = *text == ' ' ? '+' : *text;
            ++text;
            continue;
        }
        // Bytes of the form 10xxxxxx continue a UTF-8 character. The terminator does not match, so
        // the count cannot run past the end of the text.
        const auto isContinuation = [](char byte) { return (byte & 0xC0) == 0x80; };
        u32 bytes = 1;  // length of the UTF-8 character
        while (isContinuation(text[bytes])) ++bytes;
        // Tests the whole character before writing it, since a part of one would be invalid UTF-8.
        // A two-byte character takes 6 places, so it fits an empty buffer of 7 chars but not one
        // of 6.
        if (length + 3 * bytes >= chars) break;
        for (; bytes--; ++text) {
            const u32 byte = static_cast<u8>(*text);
            buffer[length++] = '%';
            buffer[length++] = static_cast<char>(StrHexDigit(byte >> 4));
            buffer[length++] = static_cast<char>(StrHexDigit(byte));
        }
    }
    buffer[length] = 0;
    return buffer;
}

// The worst case is three places for each byte, plus the terminator: 10 for a text of 3 bytes.
u32 UrlEncodedSize(const char * text) { return 3 * StrLenA(text) + 1; }

// --- The browser

static bool StartsWith(const char * url, const char * scheme) {
    return !StrCmpIA(url, scheme, StrLenA(scheme));
}

static bool IsWebAddress(const char * url) {
    if (!StartsWith(url, "http://") && !StartsWith(url, "https://")) return false;
    while (static_cast<u8>(*url) > ' ') ++url;
    return !*url;
}

// `target` must not begin with '-', which xdg-open would treat as an option.
static bool OpenWithDesktop(const char * target) {
    const char * const arguments[] = {"xdg-open", target, nullptr};
    if (HostProcessStart(arguments)) return true;
    LogMsg(LOG_ERROR, "Cannot open '%s': xdg-open failed", target);
    return false;
}

bool UrlOpenString(const char * url) {
    ASSERT(url[0]);
    // An accepted address begins with its scheme, so it meets OpenWithDesktop's condition about
    // '-'.
    if (IsWebAddress(url)) return OpenWithDesktop(url);
    LogMsg(LOG_ERROR, "Not a web address: '%s'", url);
    return false;
}

bool UrlOpenStringW(const char16_t * url) {
    TArray<char> narrowUrl;
    StrArrayPrintfA(&narrowUrl, "%S", url);
    return UrlOpenString(narrowUrl.Data());
}

bool UrlOpen(u32 urlId) {
    char url[URL_CHARS];
    UrlGet(urlId, sizeof(url), url);
    return UrlOpenString(url);
}

bool UrlOpenOwnFile(const char16_t * path) {
    constexpr u32 MAX_CHAR_BYTES = 3;  // a UTF-16 unit takes at most 3 bytes in UTF-8
    char16_t fullPath[MAX_PATH];
    char systemPath[MAX_PATH * MAX_CHAR_BYTES];
    // The second and third calls read the full path that the first one writes, so the order
    // matters.
    if (PathFromString(fullPath, path, MAX_PATH) && PathIsFile(fullPath) &&
        HostPathToSystem(systemPath, sizeof(systemPath), fullPath))
        return OpenWithDesktop(systemPath);
    LogMsg(LOG_ERROR, "File not found: '%S'", path);
    return false;
}
