// logcapture.h - collects log messages.
#pragma once
#include "base/os/system/lock.h"
#include "base/rtl/log.h"
#include <string>
#include <utility>

class LogCapture {  // one at a time
public:
    LogCapture() { LogAddHandler(Add); }
    ~LogCapture() {
        LogRemoveHandler(Add);
        Take();
    }
    std::string Take() {  // messages since the last call, each followed by '|'
        const CritSectGuard guard(&s_lock);
        return std::exchange(s_text, {});
    }

private:
    static void Add(u32, const char16_t * text) {  // runs on any thread
        const CritSectGuard guard(&s_lock);
        for (; *text; ++text) s_text += static_cast<char>(*text);
        s_text += '|';
    }
    static inline CritSect s_lock;
    static inline std::string s_text;
};
