// Files from HTTP servers, and broadcasts, which have no end and tell their titles between the samples.
#include "host/system/text.h"
#include "qmix/codec.h"
#include "qmix/sound/http.h"
#include "qmix/sound/socket.h"
#include <algorithm>
#include <charconv>
#include <cstring>

namespace qmix {

static bool StartsWith(std::string_view text, std::string_view start) {
    const auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; };
    return text.size() >= start.size() && std::equal(start.begin(), start.end(), text.begin(),
                                                     [&](char a, char b) { return lower(a) == lower(b); });
}

static constexpr std::string_view SCHEMES[] = {"http://",    "http:\\\\", "https://",
                                               "https:\\\\", "mms://",    "mms:\\\\"};

static u32 FindScheme(std::string_view text) {  // as many as there are: none of them
    const auto found = std::ranges::find_if(SCHEMES, [&](auto scheme) { return StartsWith(text, scheme); });
    return static_cast<u32>(found - std::begin(SCHEMES));
}

bool FileIsUrl(const void * name, bool wide) {
    char start[16];
    if (wide)
        TextToUtf8(start, sizeof(start), static_cast<const char16_t *>(name));
    else
        start[std::string_view(static_cast<const char *>(name)).copy(start, sizeof(start) - 1)] = 0;
    return FindScheme(start) < std::size(SCHEMES);
}

static std::string ToBase64(std::string_view text) {
    static constexpr char DIGITS[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    std::string           result;
    for (usize i = 0; i < text.size(); i += 3) {
        u32 bits = 0;
        for (usize j = i; j < i + 3; ++j) bits = bits << 8 | (j < text.size() ? static_cast<u8>(text[j]) : 0);
        for (usize j = 0; j < 4; ++j)
            result += j <= text.size() - i ? DIGITS[bits >> (18 - 6 * j) & 63] : '=';
    }
    return result;
}

static std::string_view Trim(std::string_view text) {
    while (!text.empty() && static_cast<u8>(text.back()) <= ' ') text.remove_suffix(1);
    while (!text.empty() && static_cast<u8>(text.front()) <= ' ') text.remove_prefix(1);
    return text;
}

AudioResult UrlParse(std::string_view text, HttpUrl * url) {
    constexpr usize MAX_HOST = 255, MAX_URL = 4096;
    constexpr u32   HTTP_SCHEMES = 2;
    text = Trim(text);
    const u32 scheme = FindScheme(text);
    // A line's end in a name would add lines to what is asked.
    const bool clean = std::ranges::none_of(text, [](char c) { return static_cast<u8>(c) < 32 || c == 127; });
    if (scheme == std::size(SCHEMES) || !clean || text.size() > MAX_URL) return RESULT_BAD_ARGUMENT;
    if (scheme >= HTTP_SCHEMES) return RESULT_NO_CALLBACK;  // nothing here keeps a secret on its way
    text.remove_prefix(SCHEMES[scheme].size());
    *url = {};
    const usize      slash = std::min(text.find('/'), text.size());
    std::string_view server = text.substr(0, slash);
    url->path = text.substr(slash);
    if (url->path.empty()) url->path = "/";
    std::ranges::replace(url->path, ' ', '+');
    if (const usize at = server.rfind('@'); at != server.npos) {
        url->credentials = ToBase64(server.substr(0, at));
        server.remove_prefix(at + 1);
    }
    const usize colon = std::min(server.find(':'), server.size());
    url->host = server.substr(0, colon);
    if (url->host.empty() || url->host.size() > MAX_HOST) return RESULT_BAD_ARGUMENT;
    if (colon + 1 < server.size()) {
        const char * const end = server.data() + server.size();
        const auto         parsed = std::from_chars(server.data() + colon + 1, end, url->port);
        if (parsed.ec != std::errc() || parsed.ptr != end || !url->port) return RESULT_BAD_ARGUMENT;
    }
    return RESULT_OK;
}

class FileNet : public File {
public:
    explicit FileNet(const HttpProxy & proxy) : m_proxy(proxy) { m_seekable = false; }
    ~FileNet() override { Close(); }
    Metadata * GetTags() override { return &m_tags; }

protected:
    AudioResult OnOpen(const void * name, bool wide, u32 * length) override;
    void        OnClose() override { m_socket.Close(); }
    void        OnCancel() override { m_socket.Cancel(); }
    AudioResult OnRead(void * buffer, u32 bytes, u32 * bytesRead) override;
    AudioResult OnSeek(u32) override { return RESULT_FILE_NO_SEEK; }

private:
    AudioResult Ask(HttpUrl * url, bool * redirected);
    AudioResult FollowRedirect(HttpUrl * url);
    AudioResult ReadHeaders();
    AudioResult ReadBody(void * buffer, u32 bytes, u32 * bytesRead);  // without its chunks
    AudioResult ReadTitles();

    const HttpProxy m_proxy;
    NetSocket       m_socket;
    Metadata        m_tags;
    bool            m_chunked = false;
    bool            m_firstChunk = true;
    u32             m_chunkLeft = 0;
    u32             m_bodyLeft = FILE_LENGTH_UNKNOWN;
    u32             m_titleInterval = 0;  // 0: none come
    u32             m_untilTitles = 0;
};

static AudioResult FromStatus(u32 status) {
    switch (status) {
    case 401:
    case 403: return RESULT_HTTP_FORBIDDEN;
    case 404: return RESULT_FILE_NOT_FOUND;
    case 407: return RESULT_HTTP_PROXY_REFUSED;
    case 408: return RESULT_HTTP_TIMEOUT;
    default:
        return status >= 500 && status <= 505 ? RESULT_HTTP_SERVER_FAILED : RESULT_HTTP_TOO_MANY_REDIRECTS;
    }
}

AudioResult HttpParseStatus(std::string_view line, u32 * status) {
    const usize            space = std::min(line.find(' '), line.size());
    const std::string_view protocol = line.substr(0, space);
    if (protocol != "HTTP/1.0" && protocol != "HTTP/1.1" && protocol != "ICY") return RESULT_BAD_ARGUMENT;
    const std::string_view number = Trim(line.substr(space));
    return std::from_chars(number.data(), number.data() + number.size(), *status).ec == std::errc()
               ? RESULT_OK
               : RESULT_BAD_ARGUMENT;
}

AudioResult FileNet::FollowRedirect(HttpUrl * url) {
    constexpr std::string_view LOCATION = "Location:";
    std::string                line;
    do {
        const AudioResult result = m_socket.ReadLine(&line);
        if (result || line.empty())
            return result == RESULT_FILE_CANCELLED ? result : RESULT_HTTP_TOO_MANY_REDIRECTS;
    } while (!StartsWith(line, LOCATION));
    const std::string_view target = Trim(std::string_view(line).substr(LOCATION.size()));
    if (target.starts_with('/') && !target.starts_with("//")) {
        url->path = target;
        return RESULT_OK;
    }
    HttpUrl           next;
    const AudioResult result = UrlParse(
        FindScheme(target) < std::size(SCHEMES) ? std::string(target) : "http://" + std::string(target),
        &next);
    // Another server is not told what was meant for this one.
    if (next.credentials.empty() && next.host == url->host && next.port == url->port)
        next.credentials = url->credentials;
    *url = next;
    return result;
}

AudioResult FileNet::Ask(HttpUrl * url, bool * redirected) {
    const bool  direct = m_proxy.host.empty();
    AudioResult result =
        m_socket.Connect(direct ? url->host : m_proxy.host, direct ? url->port : m_proxy.port);
    if (result) return result;
    const std::string server = url->port == 80 ? url->host : url->host + ":" + std::to_string(url->port);
    std::string       text = "GET " + (direct ? url->path : "http://" + server + url->path) + " HTTP/1.1\r\n";
    text += "Host: " + server + "\r\nUser-Agent: QMIX/22.2\r\nIcy-MetaData:1\r\n";
    if (!direct && !m_proxy.credentials.empty())
        text += "Proxy-Authorization: Basic " + ToBase64(m_proxy.credentials) + "\r\n";
    if (!url->credentials.empty()) text += "Authorization: Basic " + url->credentials + "\r\n";
    text += "Connection: close\r\n\r\n";
    result = m_socket.Send(text);
    std::string line;
    u32         status = 0;
    if (!result) result = m_socket.ReadLine(&line);
    if (!result) result = HttpParseStatus(line, &status);
    if (result || status == 200) return result;
    *redirected = (status >= 301 && status <= 303) || status == 305 || status == 307;
    return *redirected ? FollowRedirect(url) : FromStatus(status);
}

AudioResult FileNet::ReadHeaders() {
    static constexpr std::string_view ICY[] = {"icy-br",   "icy-pub",   "icy-notice1", "icy-notice2",
                                               "icy-name", "icy-genre", "icy-url",     "icy-irc",
                                               "icy-icq",  "icy-aim"};
    static constexpr std::string_view ICECAST[] = {"ice-bitrate", "ice-description", "ice-public", "ice-name",
                                                   "ice-genre",   "ice-url",         "ice-irc",    "ice-icq",
                                                   "ice-aim",     "ice-audio-info",  "ice-private"};
    constexpr u32                     MOST = 256;  // a server that never ends them
    for (u32 i = 0; i < MOST; ++i) {
        std::string line;
        if (const AudioResult result = m_socket.ReadLine(&line)) return result;
        if (line.empty()) return RESULT_OK;
        const usize            colon = std::min(line.find(':'), line.size() - 1);
        const std::string_view name = std::string_view(line).substr(0, colon);
        const std::string_view value = Trim(std::string_view(line).substr(colon + 1));
        const auto             is = [&](std::string_view wanted) {
            return name.size() == wanted.size() && StartsWith(name, wanted);
        };
        const auto number = [&](u32 other) {  // what is no length says nothing
            u32        parsed = 0;
            const bool good =
                std::from_chars(value.data(), value.data() + value.size(), parsed).ec == std::errc();
            return good && parsed < 0x7FFFFFFF ? parsed : other;
        };
        const auto add = [&](TagKind kind, std::string_view tag) {
            m_tags.Add(kind, std::string(tag).c_str(), value.data(), static_cast<u32>(value.size()), TAG_TEXT,
                       false);
        };
        if (is("Content-Length")) m_bodyLeft = number(FILE_LENGTH_UNKNOWN);
        if (is("Transfer-Encoding") && StartsWith(value, "chunked")) m_chunked = true;
        if (is("icy-metaint")) m_titleInterval = m_untilTitles = number(0);
        for (const std::string_view tag : ICY)
            if (is(tag)) add(TAG_ICY, tag);
        for (const std::string_view tag : ICECAST)
            if (is(tag)) add(TAG_ICECAST, tag);
    }
    return RESULT_BAD_ARGUMENT;
}

AudioResult FileNet::OnOpen(const void * name, bool wide, u32 * length) {
    constexpr u32 REDIRECTS = 16;
    std::string   text;
    if (wide) {
        const char16_t * const from = static_cast<const char16_t *>(name);
        text.resize(TextLength(from) * 3 + 1);
        text.resize(TextToUtf8(text.data(), static_cast<u32>(text.size()), from));
    } else
        text = static_cast<const char *>(name);
    HttpUrl     url;
    AudioResult result = UrlParse(text, &url);
    bool        redirected = !result;
    for (u32 i = 0; !result && redirected; ++i) {
        redirected = false;
        result = i > REDIRECTS ? RESULT_HTTP_TOO_MANY_REDIRECTS : Ask(&url, &redirected);
    }
    if (!result) result = ReadHeaders();
    if (result) m_socket.Close();
    if (m_chunked) m_bodyLeft = FILE_LENGTH_UNKNOWN;
    *length = m_chunked || m_titleInterval ? FILE_LENGTH_UNKNOWN : m_bodyLeft;
    return result;
}

AudioResult FileNet::ReadBody(void * buffer, u32 bytes, u32 * bytesRead) {
    *bytesRead = 0;
    if (m_chunked && !m_chunkLeft) {
        std::string line;
        AudioResult result =
            m_firstChunk ? RESULT_OK : m_socket.ReadLine(&line);  // the end of the last one's
        if (!result) result = m_socket.ReadLine(&line);
        if (result) return result;
        m_firstChunk = false;
        if (std::from_chars(line.data(), line.data() + line.size(), m_chunkLeft, 16).ec != std::errc()) {
            m_chunkLeft = 0;
            return RESULT_FILE_END;
        }
        if (!m_chunkLeft) m_bodyLeft = 0;
    }
    const u32 left = m_chunked && m_bodyLeft ? m_chunkLeft : m_bodyLeft;
    if (!left) return RESULT_FILE_END;
    const AudioResult result = m_socket.Receive(buffer, std::min(bytes, left), bytesRead);
    if (m_chunked) m_chunkLeft -= *bytesRead;
    if (!m_chunked && m_bodyLeft != FILE_LENGTH_UNKNOWN) m_bodyLeft -= *bytesRead;
    return result;
}

// Between quotes, up to what ends it.
static std::string_view FindTitle(std::string_view text, std::string_view name) {
    const usize start = text.find(name);
    if (start == text.npos) return {};
    text.remove_prefix(start + name.size());
    return text.substr(0, std::min(text.find("';"), text.size()));
}

void HttpAddTitles(std::string_view text, Metadata * tags) {
    const auto add = [&](const char * name, std::string_view value) {
        tags->Add(TAG_ICY, name, value.data(), static_cast<u32>(value.size()), TAG_TEXT, true);
    };
    constexpr std::string_view BETWEEN = " - ";
    const std::string_view     title = FindTitle(text, "StreamTitle='");
    if (!title.empty()) {
        const usize end = title.find(BETWEEN);
        add("ARTIST", title.substr(0, end));
        if (end != title.npos) add("TITLE", title.substr(end + BETWEEN.size()));
    }
    const std::string_view url = FindTitle(text, "StreamUrl='");
    if (!url.empty()) add("StreamUrl", url);
}

AudioResult FileNet::ReadTitles() {
    char text[255 * 16];
    u8   length = 0;
    u32  got = 0;
    if (const AudioResult result = ReadBody(&length, 1, &got)) return result;
    for (u32 at = 0; at < length * 16u; at += got)
        if (const AudioResult result = ReadBody(text + at, length * 16u - at, &got)) return result;
    HttpAddTitles({text, strnlen(text, length * 16u)}, &m_tags);
    m_untilTitles = m_titleInterval;
    return RESULT_OK;
}

AudioResult FileNet::OnRead(void * buffer, u32 bytes, u32 * bytesRead) {
    *bytesRead = 0;
    if (m_titleInterval && !m_untilTitles)
        if (const AudioResult result = ReadTitles()) return result;
    const AudioResult result =
        ReadBody(buffer, m_titleInterval ? std::min(bytes, m_untilTitles) : bytes, bytesRead);
    if (m_titleInterval) m_untilTitles -= *bytesRead;
    return result;
}

File * FileCreateNet(const HttpProxy & proxy) { return new FileNet(proxy); }

}  // namespace qmix
