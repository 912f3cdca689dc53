// Files and internet radio from HTTP servers. A radio stream has no end, and contains titles between the samples.
#include "host/system/text.h"
#include "qmix/codec.h"
#include "qmix/sound/http.h"
#include "qmix/sound/socket.h"
#include <algorithm>
#include <charconv>
#include <cstring>

namespace qmix {

// One open stream over one socket. OnOpen sends requests until a server answers 200, and
// ReadHeaders then leaves the socket at the first body byte. From there OnRead asks ReadBody for
// sound and ReadTitles for the blocks between the samples. Both go through ReadBody, because a
// title block can be split across chunks.
class FileNet : public File {
public:
    explicit FileNet(const HttpProxy & proxy) : m_proxy(proxy) { m_seekable = false; }
    // Closes here because a virtual call made from File's own destructor could no longer reach
    // this class's OnClose.
    ~FileNet() override { Close(); }
    Metadata * GetTags() override { return &m_tags; }

protected:
    AudioResult OnOpen(const void * name, bool wide, u32 * length) override;
    void OnClose() override { m_socket.Close(); }
    void OnCancel() override { m_socket.Cancel(); }
    AudioResult OnRead(void * buffer, u32 bytes, u32 * bytesRead) override;
    AudioResult OnSeek(u32) override { return RESULT_FILE_NO_SEEK; }

private:
    AudioResult SendRequest(HttpUrl * url, bool * redirected);
    AudioResult FollowRedirect(HttpUrl * url);
    AudioResult ReadHeaders();
    AudioResult ReadBody(void * buffer, u32 bytes, u32 * bytesRead);  // removes the chunk headers
    AudioResult ReadTitles();

    const HttpProxy m_proxy;
    NetSocket m_socket;
    Metadata m_tags;
    HttpResponse m_response;
    // The first size line has no line end of a previous chunk before it.
    bool m_firstChunk = true;
    u32 m_chunkBytesLeft = 0;
    // For a chunked body this is not a count: it stays FILE_LENGTH_UNKNOWN until the last chunk
    // sets it to 0.
    u32 m_bodyBytesLeft = 0;
    // Counts only sound bytes, and means something only if titleInterval is not 0.
    u32 m_bytesUntilTitles = 0;
};

static AudioResult GetHttpResult(u32 status) {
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

// Reads on through the headers of the redirect answer and rewrites url for the next request.
// Headers that end without a location give the same result as too many redirects, but a
// cancellation is passed on as such.
AudioResult FileNet::FollowRedirect(HttpUrl * url) {
    constexpr std::string_view LOCATION = "Location:";
    std::string line;
    do {
        const AudioResult result = m_socket.ReadLine(&line);
        if (result || line.empty())
            return result == RESULT_FILE_CANCELLED ? result : RESULT_HTTP_TOO_MANY_REDIRECTS;
    } while (!HttpStartsWith(line, LOCATION));
    const std::string_view target = HttpTrim(std::string_view(line).substr(LOCATION.size()));
    // A bare path stays on the same server, so host, port and credentials are kept.
    if (target.starts_with('/') && !target.starts_with("//")) {
        url->path = target;
        return RESULT_OK;
    }
    HttpUrl nextUrl;
    const AudioResult result =
        UrlParse(HttpIsUrl(target) ? std::string(target) : "http://" + std::string(target), &nextUrl);
    // Credentials are not sent to another server.
    if (nextUrl.credentials.empty() && nextUrl.host == url->host && nextUrl.port == url->port)
        nextUrl.credentials = url->credentials;
    *url = nextUrl;
    return result;
}

// Sends one request and reads only the status line. After a 200 the headers are still unread, for
// ReadHeaders. After a redirect, url holds the new target and the caller must call again.
AudioResult FileNet::SendRequest(HttpUrl * url, bool * redirected) {
    const bool isDirect = m_proxy.host.empty();
    AudioResult result =
        m_socket.Connect(isDirect ? url->host : m_proxy.host, isDirect ? url->port : m_proxy.port);
    if (result) return result;
    // The port is left out if it is the default: host:8000 keeps it, host:80 becomes just the
    // host.
    const std::string hostAndPort = url->port == 80 ? url->host : url->host + ":" + std::to_string(url->port);
    // A proxy needs the whole URL in the request line to know which server is meant; a server gets
    // only the path.
    std::string request = isDirect ? "GET " : "GET http://" + hostAndPort;
    // A space would end the URL.
    for (const char c : url->path) request += c == ' ' ? "%20" : std::string(1, c);
    // Icy-MetaData asks for titles within the stream; the server announces their distance in
    // icy-metaint. As the request is HTTP/1.1, the body may come in chunks.
    request += " HTTP/1.1\r\nHost: " + hostAndPort + "\r\nUser-Agent: QMIX/22.2\r\nIcy-MetaData:1\r\n";
    if (!isDirect && !m_proxy.credentials.empty())
        request += "Proxy-Authorization: Basic " + HttpToBase64(m_proxy.credentials) + "\r\n";
    // UrlParse has already encoded these, unlike the credentials of the proxy above.
    if (!url->credentials.empty()) request += "Authorization: Basic " + url->credentials + "\r\n";
    request += "Connection: close\r\n\r\n";
    result = m_socket.Send(request);
    std::string line;
    u32 status = 0;
    if (!result) result = m_socket.ReadLine(&line);
    if (!result) result = HttpParseStatus(line, &status);
    if (result || status == 200) return result;
    *redirected = (status >= 301 && status <= 303) || status == 305 || status == 307;
    return *redirected ? FollowRedirect(url) : GetHttpResult(status);
}

AudioResult FileNet::ReadHeaders() {
    constexpr u32 MAX_HEADERS = 256;  // against servers that send headers forever
    for (u32 i = 0; i < MAX_HEADERS; ++i) {
        std::string line;
        if (const AudioResult result = m_socket.ReadLine(&line)) return result;
        if (line.empty()) return RESULT_OK;
        HttpReadHeader(line, &m_response, &m_tags);
    }
    return RESULT_BAD_ARGUMENT;
}

AudioResult FileNet::OnOpen(const void * name, bool wide, u32 * length) {
    constexpr u32 MAX_REDIRECTS = 16;
    std::string text;
    if (wide) {
        const char16_t * const from = static_cast<const char16_t *>(name);
        // A UTF-16 unit needs at most three bytes in UTF-8, and a surrogate pair four for its two
        // units. The extra byte is for the terminator.
        text.resize(TextLength(from) * 3 + 1);
        text.resize(TextToUtf8(text.data(), static_cast<u32>(text.size()), from));
    } else
        text = static_cast<const char *>(name);
    HttpUrl url;
    AudioResult result = UrlParse(text, &url);
    // Starts as true so that the loop sends the first request; after that only a redirect keeps it
    // going. With i from 0 to 16, that is the first request and up to 16 redirects.
    bool isRedirected = !result;
    for (u32 i = 0; !result && isRedirected; ++i) {
        isRedirected = false;
        result = i > MAX_REDIRECTS ? RESULT_HTTP_TOO_MANY_REDIRECTS : SendRequest(&url, &isRedirected);
    }
    if (!result) result = ReadHeaders();
    if (result) m_socket.Close();
    // Titles count as part of the body but not of the sound, so with titles the body length is
    // still used here while the caller is told that the length is unknown.
    m_bodyBytesLeft = m_response.chunked ? FILE_LENGTH_UNKNOWN : m_response.length;
    m_bytesUntilTitles = m_response.titleInterval;
    *length = m_response.chunked || m_response.titleInterval ? FILE_LENGTH_UNKNOWN : m_bodyBytesLeft;
    return result;
}

AudioResult FileNet::ReadBody(void * buffer, u32 bytes, u32 * bytesRead) {
    *bytesRead = 0;
    if (m_response.chunked && !m_chunkBytesLeft) {
        std::string line;
        // Skips the line end of the previous chunk.
        AudioResult result = m_firstChunk ? RESULT_OK : m_socket.ReadLine(&line);
        if (!result) result = m_socket.ReadLine(&line);
        if (result) return result;
        m_firstChunk = false;
        // The size is hexadecimal and parsing stops at the first other character: "1A;x" gives 26.
        // A line without a number ends the stream.
        if (std::from_chars(line.data(), line.data() + line.size(), m_chunkBytesLeft, 16).ec != std::errc()) {
            m_chunkBytesLeft = 0;
            return RESULT_FILE_END;
        }
        // A chunk of size 0 is the last one. Clearing the body count makes the check below report
        // the end.
        if (!m_chunkBytesLeft) m_bodyBytesLeft = 0;
    }
    const u32 available = m_response.chunked && m_bodyBytesLeft ? m_chunkBytesLeft : m_bodyBytesLeft;
    if (!available) return RESULT_FILE_END;
    // Never asks for more than the rest of the chunk or body, so the next size line is not taken
    // for sound.
    const AudioResult result = m_socket.Receive(buffer, std::min(bytes, available), bytesRead);
    if (m_response.chunked) m_chunkBytesLeft -= *bytesRead;
    // An unknown length must not be counted down, or an endless stream would stop after that many
    // bytes.
    if (!m_response.chunked && m_bodyBytesLeft != FILE_LENGTH_UNKNOWN) m_bodyBytesLeft -= *bytesRead;
    return result;
}

// A title block is one byte with the count of 16-byte units, then the text, padded with zeros. A
// count of 3 means 48 bytes; 0 means that nothing has changed, and then no text is read or added.
AudioResult FileNet::ReadTitles() {
    constexpr u32 BLOCK_BYTES = 16;
    // Holds the largest block that a one-byte count can describe, 4080 bytes.
    char text[255 * BLOCK_BYTES];
    u8 blockCount = 0;
    u32 bytesRead = 0;
    if (const AudioResult result = ReadBody(&blockCount, 1, &bytesRead)) return result;
    for (u32 offset = 0; offset < blockCount * BLOCK_BYTES; offset += bytesRead)
        if (const AudioResult result = ReadBody(text + offset, blockCount * BLOCK_BYTES - offset, &bytesRead))
            return result;
    HttpAddTitles({text, strnlen(text, blockCount * BLOCK_BYTES)}, &m_tags);
    m_bytesUntilTitles = m_response.titleInterval;
    return RESULT_OK;
}

// May return fewer bytes than requested, as a read stops where titles begin. With 100 bytes left
// until the titles and 4096 requested, it gives at most 100, and the next call reads the titles
// first.
AudioResult FileNet::OnRead(void * buffer, u32 bytes, u32 * bytesRead) {
    *bytesRead = 0;
    if (m_response.titleInterval && !m_bytesUntilTitles)
        if (const AudioResult result = ReadTitles()) return result;
    const AudioResult result =
        ReadBody(buffer, m_response.titleInterval ? std::min(bytes, m_bytesUntilTitles) : bytes, bytesRead);
    if (m_response.titleInterval) m_bytesUntilTitles -= *bytesRead;
    return result;
}

File * FileCreateNet(const HttpProxy & proxy) { return new FileNet(proxy); }

}  // namespace qmix
