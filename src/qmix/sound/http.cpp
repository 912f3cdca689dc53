/*
 * Turns URLs into the parts of a request, and the lines of a server's answer into numbers and
 * tags. UrlParse checks and splits a URL before a connection is made. HttpParseStatus then judges
 * the first line of the answer, HttpReadHeader takes each header line after it, and HttpAddTitles
 * handles the text blocks found later between the samples. The functions share no state: results
 * go to the HttpUrl, HttpResponse or Metadata of the caller.
 */
#include "qmix/sound/http.h"
#include "host/system/text.h"
#include "qmix/codec.h"
#include <algorithm>
#include <charconv>
#include <cstring>

namespace qmix {

// Folds only the letters A to Z, so the result does not depend on the locale.
bool HttpStartsWith(std::string_view text, std::string_view start) {
    const auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; };
    return text.size() >= start.size() && std::equal(start.begin(), start.end(), text.begin(),
                                                     [&](char a, char b) { return lower(a) == lower(b); });
}

// The two HTTP spellings must stay first: UrlParse accepts an index below HTTP_SCHEMES and rejects
// the others as unsupported.
static constexpr std::string_view SCHEMES[] = {"http://",    "http:\\\\", "https://",
                                               "https:\\\\", "mms://",    "mms:\\\\"};

static u32 FindSchemeIndex(std::string_view text) {  // std::size(SCHEMES): none
    const auto match =
        std::ranges::find_if(SCHEMES, [&](auto scheme) { return HttpStartsWith(text, scheme); });
    return static_cast<u32>(match - std::begin(SCHEMES));
}

bool HttpIsUrl(std::string_view text) { return FindSchemeIndex(text) < std::size(SCHEMES); }

bool FileIsUrl(const void * name, bool wide) {
    // Only the start of the name matters: the longest scheme has 8 characters, so 15 and a
    // terminator are enough.
    char start[16];
    if (wide)
        TextToUtf8(start, sizeof(start), static_cast<const char16_t *>(name));
    else
        start[std::string_view(static_cast<const char *>(name)).copy(start, sizeof(start) - 1)] = 0;
    return HttpIsUrl(start);
}

std::string HttpToBase64(std::string_view text) {
    static constexpr char DIGITS[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    std::string result;
    for (usize i = 0; i < text.size(); i += 3) {
        u32 bits = 0;
        // Missing bytes of the last group count as zero. Without the cast, a negative char would
        // set all the higher bits.
        for (usize j = i; j < i + 3; ++j) bits = bits << 8 | (j < text.size() ? static_cast<u8>(text[j]) : 0);
        // A group of n bytes gives n + 1 digits and is filled up with '='. "M" is 0x4D0000, which
        // gives the digits 19 and 16 and so "TQ==".
        for (usize j = 0; j < 4; ++j)
            result += j <= text.size() - i ? DIGITS[bits >> (18 - 6 * j) & 63] : '=';
    }
    return result;
}

// Also removes control characters such as the line end. The casts keep bytes from 128 up, as in
// UTF-8 text, from being negative and thus trimmed.
std::string_view HttpTrim(std::string_view text) {
    while (!text.empty() && static_cast<u8>(text.back()) <= ' ') text.remove_suffix(1);
    while (!text.empty() && static_cast<u8>(text.front()) <= ' ') text.remove_prefix(1);
    return text;
}

AudioResult UrlParse(std::string_view text, HttpUrl * url) {
    constexpr usize MAX_HOST = 255, MAX_URL = 8192 - 16;
    constexpr u32 HTTP_SCHEMES = 2;
    text = HttpTrim(text);
    const u32 scheme = FindSchemeIndex(text);
    // Line breaks in a URL would inject headers into the request.
    const bool isValid =
        std::ranges::none_of(text, [](char c) { return static_cast<u8>(c) < 32 || c == 127; });
    if (scheme == std::size(SCHEMES) || !isValid || text.size() > MAX_URL) return RESULT_BAD_ARGUMENT;
    if (scheme >= HTTP_SCHEMES) return RESULT_NO_CALLBACK;  // encrypted connections are not supported
    text.remove_prefix(SCHEMES[scheme].size());
    *url = {};
    const usize slash = std::min(text.find('/'), text.size());
    std::string_view server = text.substr(0, slash);
    url->path = text.substr(slash);
    if (url->path.empty()) url->path = "/";
    // Takes the last '@', so that a password may contain one.
    if (const usize atSign = server.rfind('@'); atSign != server.npos) {
        url->credentials = HttpToBase64(server.substr(0, atSign));
        server.remove_prefix(atSign + 1);
    }
    const usize colon = std::min(server.find(':'), server.size());
    url->host = server.substr(0, colon);
    if (url->host.empty() || url->host.size() > MAX_HOST) return RESULT_BAD_ARGUMENT;
    // A colon without digits after it keeps port 80. Otherwise the whole rest must be a number
    // from 1 to 65535: "80x", "0" and "70000" are rejected.
    if (colon + 1 < server.size()) {
        const char * const end = server.data() + server.size();
        const auto parsed = std::from_chars(server.data() + colon + 1, end, url->port);
        if (parsed.ec != std::errc() || parsed.ptr != end || !url->port) return RESULT_BAD_ARGUMENT;
    }
    return RESULT_OK;
}

AudioResult HttpParseStatus(std::string_view line, u32 * status) {
    const usize space = std::min(line.find(' '), line.size());
    const std::string_view protocol = line.substr(0, space);
    // ICY is the answer of SHOUTcast servers, as in "ICY 200 OK".
    if (protocol != "HTTP/1.0" && protocol != "HTTP/1.1" && protocol != "ICY") return RESULT_BAD_ARGUMENT;
    // Without a space this is empty, and the number fails to parse.
    const std::string_view number = HttpTrim(line.substr(space));
    return std::from_chars(number.data(), number.data() + number.size(), *status).ec == std::errc()
               ? RESULT_OK
               : RESULT_BAD_ARGUMENT;
}

// Takes one line of the answer. A line without a colon or with an unknown name changes nothing.
void HttpReadHeader(std::string_view line, HttpResponse * response, Metadata * tags) {
    static constexpr std::string_view ICY_HEADERS[] = {"icy-br",   "icy-pub",   "icy-notice1", "icy-notice2",
                                                       "icy-name", "icy-genre", "icy-url",     "icy-irc",
                                                       "icy-icq",  "icy-aim"};
    static constexpr std::string_view ICECAST_HEADERS[] = {
        "ice-bitrate", "ice-description", "ice-public", "ice-name",       "ice-genre",  "ice-url",
        "ice-irc",     "ice-icq",         "ice-aim",    "ice-audio-info", "ice-private"};
    const usize colon = line.find(':');
    if (colon == line.npos) return;
    const std::string_view name = line.substr(0, colon), value = HttpTrim(line.substr(colon + 1));
    const auto isHeader = [&](std::string_view header) {
        // Equal length and equal start together make a whole match that ignores case.
        return name.size() == header.size() && HttpStartsWith(name, header);
    };
    // Text, an overflow or a value from 0x7FFFFFFF up gives the fallback. "16000" gives 16000,
    // while a Content-Length of 4294967296 counts as unknown.
    const auto parseNumber = [&](u32 fallback) {
        u32 parsed = 0;
        const bool isNumber =
            std::from_chars(value.data(), value.data() + value.size(), parsed).ec == std::errc();
        return isNumber && parsed < 0x7FFFFFFF ? parsed : fallback;
    };
    const auto addTag = [&](TagKind kind, std::string_view tag) {
        // The name is copied to get a terminator, and the copy lives until the call ends. The
        // value has no terminator of its own, so its size is passed.
        tags->Add(kind, std::string(tag).c_str(), value.data(), static_cast<u32>(value.size()), TAG_TEXT);
    };
    if (isHeader("Content-Length")) response->length = parseNumber(FILE_LENGTH_UNKNOWN);
    if (isHeader("Transfer-Encoding") && HttpStartsWith(value, "chunked")) response->chunked = true;
    if (isHeader("icy-metaint")) response->titleInterval = parseNumber(0);
    for (const std::string_view tag : ICY_HEADERS)
        if (isHeader(tag)) addTag(TAG_ICY, tag);
    for (const std::string_view tag : ICECAST_HEADERS)
        if (isHeader(tag)) addTag(TAG_ICECAST, tag);
}

// The text between the quotes after a name; null data: the name is missing.
static std::string_view FindQuotedValue(std::string_view text, std::string_view name) {
    const usize start = text.find(name);
    if (start == text.npos) return {};
    text.remove_prefix(start + name.size());
    // Ends at a quote with a semicolon, not at the first quote, so "Don't Stop" stays whole. If
    // that end is missing, the rest of the text is used.
    return text.substr(0, std::min(text.find("';"), text.size()));
}

// "StreamTitle='A - B - C';" gives the artist "A" and the title "B - C", as the first separator
// counts. Without a separator the whole text becomes the artist and no title is added.
void HttpAddTitles(std::string_view text, Metadata * tags) {
    const auto addTag = [&](const char * name, std::string_view value) {
        tags->Add(TAG_ICY, name, value.data(), static_cast<u32>(value.size()), TAG_TEXT, TAG_UNIQUE);
    };
    constexpr std::string_view SEPARATOR = " - ";
    const std::string_view title = FindQuotedValue(text, "StreamTitle='");
    if (title.data()) {  // also if it is empty: replaces the previous artist
        const usize end = title.find(SEPARATOR);
        addTag("ARTIST", title.substr(0, end));
        if (end != title.npos) addTag("TITLE", title.substr(end + SEPARATOR.size()));
    }
    const std::string_view url = FindQuotedValue(text, "StreamUrl='");
    if (url.data()) addTag("StreamUrl", url);
}

}  // namespace qmix
