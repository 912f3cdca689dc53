// The log as a text file, for whoever wants to keep what was said.
#include "base/os/system/appinfo.h"
#include "base/os/system/ostime.h"
#include "base/os/system/path.h"
#include "base/rtl/array.h"
#include "base/rtl/str.h"
#include "host/system/file.h"
#include "host/system/folder.h"
#include "qv/chat/chat.h"
#include <deque>
#include <memory>
#include <string>

constexpr TextId TEXT_DUMP_WRITTEN{27300};  // %str1%: the file, of %num1% characters
constexpr TextId TEXT_DUMP_FAILED{27301};

// Its lines may have to wait for their sentences: the last one writes the file.
struct ChatDump {
    struct Line {
        ChatDump * dump;
        u64 time;
        std::u16string text;
    };
    std::deque<Line> lines;  // they stay where they are
    u32 missing = 1;         // one for who asks for them
};

// Without the tags. Behind "<quote>" stands what somebody wrote, as he wrote it.
static std::u16string StripMarkup(const char16_t * text) {
    constexpr char16_t QUOTE[] = u"<quote>";
    std::u16string plain;
    for (; *text; ++text) {
        const char16_t * end = *text == '<' ? StrChr(text, '>') : nullptr;
        if (!StrCmp(text, QUOTE, ArrayLength(QUOTE) - 1)) return plain + (text + ArrayLength(QUOTE) - 1);
        if (end)
            text = end;
        else
            plain += *text;
    }
    return plain;
}

static HostFile * OpenNew(char16_t (&path)[MAX_PATH]) {
    constexpr u32 NUMBERS = 1000;
    char16_t folder[MAX_PATH], name[16];
    OsGetDataFolder(folder, MAX_PATH);
    for (u32 number = 1; number < NUMBERS; ++number) {
        StrPrintf(name, ArrayLength(name), u"qv%03u.txt", number);
        PathCombine(path, folder, name, MAX_PATH);
        if (HostFile * file = HostFileOpen(path, HOST_FILE_WRITE | HOST_FILE_CREATE |
                                                     HOST_FILE_FAIL_IF_EXISTS | HOST_FILE_PRIVATE))
            return file;
        if (HostError() != HOST_ERROR_FILE_EXISTS) return nullptr;
    }
    return nullptr;
}

static bool Write(const ChatDump & dump, char16_t (&path)[MAX_PATH]) {
    std::u16string text;
    for (const ChatDump::Line & line : dump.lines) {
        char16_t time[32];
        TimeDesc desc;
        TimeToLocalDesc(line.time, &desc);
        StrPrintf(time, ArrayLength(time), u"[%02d:%02d] ", desc.hour, desc.minute);
        text += time + line.text + u'\n';
    }
    std::string narrow(StrUtf8Bytes(text.c_str()), 0);
    const u32 bytes = StrToUtf8(narrow.data(), text.c_str(), static_cast<u32>(narrow.size()));
    HostFile * file = OpenNew(path);
    const bool isWritten = file && HostFileWrite(file, 0, narrow.data(), bytes);
    if (file) HostFileClose(file);
    if (file && !isWritten) HostPathDelete(path);
    return isWritten;
}

// Pictures of the screen are shown around: nobody learns from one the name of his account on this machine.
void ChatPostFileNotice(TextId text, const char16_t * path) {
    char16_t folder[MAX_PATH];
    std::u16string place = PathGetNative(path).Data();
    if (HostFolderGetKnown(HOST_FOLDER_HOME, folder, MAX_PATH)) {
        const std::u16string home = PathGetNative(folder).Data();
        if (place.starts_with(home + u'/')) place.replace(0, home.size(), u"~");
    }
    CommPostCodedText(CHAT_NOTICE, TextEncode(text, {{TEXT_STR1, place.c_str()},
                                                     {TEXT_NUM1, static_cast<u32>(place.size())}}));
}

static void Release(ChatDump * dump) {
    if (--dump->missing) return;
    const std::unique_ptr<ChatDump> owned(dump);
    char16_t path[MAX_PATH] = {};
    const bool isWritten = Write(*dump, path);
    if (isWritten) return ChatPostFileNotice(TEXT_DUMP_WRITTEN, path);
    CommPostCodedText(CHAT_NOTICE, TextEncode(TEXT_DUMP_FAILED));
}

void ChatLogDump() {
    auto * dump = new ChatDump;
    ChatLogLine kept;
    for (u32 cursor = 0; ChatLogGetNext(&cursor, &kept);) {
        if (ChatLogIsFiltered(kept.channel)) continue;
        dump->lines.push_back({dump, kept.time, {}});
        ++dump->missing;
        TextDecode(
            kept.text,
            [](void * param, const char16_t * text) {
                auto * line = static_cast<ChatDump::Line *>(param);
                line->text = StripMarkup(text);
                Release(line->dump);
            },
            &dump->lines.back());
    }
    Release(dump);
}
