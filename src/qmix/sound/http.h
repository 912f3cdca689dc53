// http.h - parses URLs and the responses of HTTP servers, which are untrusted.
#pragma once
#include "qmix/qmix.h"
#include <string>
#include <string_view>

namespace qmix {

class Metadata;

struct HttpResponse {
    u32 length = ~0u;       // ~0: unknown
    u32 titleInterval = 0;  // bytes between titles; 0: no titles
    bool chunked = false;
};

struct HttpUrl {
    std::string host;
    std::string path;
    std::string credentials;  // Base64
    u16 port = 80;
};

bool HttpStartsWith(std::string_view text, std::string_view start);  // ignores case
std::string_view HttpTrim(std::string_view text);
std::string HttpToBase64(std::string_view text);
bool HttpIsUrl(std::string_view text);  // also true for protocols that are not supported

AudioResult UrlParse(std::string_view text, HttpUrl * url);
AudioResult HttpParseStatus(std::string_view line, u32 * status);
void HttpReadHeader(std::string_view line, HttpResponse * response, Metadata * tags);
void HttpAddTitles(std::string_view text, Metadata * tags);  // the metadata of a broadcast

}  // namespace qmix
