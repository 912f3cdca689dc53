// loglines.h - what is logged while it lives.
#pragma once
#include "base/rtl/log.h"
#include <string>
#include <utility>

class LogLines {
public:
    LogLines() { LogAddHandler(Add); }
    ~LogLines() {
        LogRemoveHandler(Add);
        s_text.clear();
    }
    std::string Take() { return std::exchange(s_text, {}); }  // since the last time; '|' ends a line

private:
    static void Add(u32, const char16_t * text) {
        for (; *text; ++text) s_text += static_cast<char>(*text);
        s_text += '|';
    }
    static inline std::string s_text;
};
