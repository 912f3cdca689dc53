// http.h - what a server's answer says. Nothing in it is trusted.
#pragma once
#include "qmix/qmix.h"
#include <string>
#include <string_view>

namespace qmix {

class Metadata;

struct HttpResponse {
    u32 length = ~0u;       // unknown
    u32 titleInterval = 0;  // 0: none come
    bool chunked = false;
};

struct HttpUrl {
    std::string host;
    std::string path;
    std::string credentials;  // in Base64
    u16 port = 80;
};

bool HttpStartsWith(std::string_view text, std::string_view start);  // without case
std::string_view HttpTrim(std::string_view text);
std::string HttpToBase64(std::string_view text);
bool HttpIsUrl(std::string_view text);  // also of kinds that are not opened

AudioResult UrlParse(std::string_view text, HttpUrl * url);
AudioResult HttpParseStatus(std::string_view line, u32 * status);
void HttpReadHeader(std::string_view line, HttpResponse * answer, Metadata * tags);
void HttpAddTitles(std::string_view text, Metadata * tags);  // that a broadcast tells between its samples

}  // namespace qmix
