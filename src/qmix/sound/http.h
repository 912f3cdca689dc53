// http.h - what a server's answer says. Nothing in it is trusted.
#pragma once
#include "qmix/qmix.h"
#include <string>
#include <string_view>

namespace qmix {

class Metadata;

struct HttpUrl {
    std::string host;
    std::string path;
    std::string credentials;  // in Base64
    u16         port = 80;
};

AudioResult UrlParse(std::string_view text, HttpUrl * url);
AudioResult HttpParseStatus(std::string_view line, u32 * status);
void HttpAddTitles(std::string_view text, Metadata * tags);  // that a broadcast tells between its samples

}  // namespace qmix
