// loglines.h - what is logged while it lives.
#pragma once
#include "base/os/system/lock.h"
#include "base/rtl/log.h"
#include <string>
#include <utility>

class LogCapture {
public:
    LogCapture() { LogAddHandler(Add); }
    ~LogCapture() {
        LogRemoveHandler(Add);
        Take();
    }
    std::string Take() {  // since the last time; '|' ends a line
        const CritSectGuard guard(&s_lock);
        return std::exchange(s_text, {});
    }

private:
    static void Add(u32, const char16_t * text) {  // any thread
        const CritSectGuard guard(&s_lock);
        for (; *text; ++text) s_text += static_cast<char>(*text);
        s_text += '|';
    }
    static inline CritSect s_lock;
    static inline std::string s_text;
};
