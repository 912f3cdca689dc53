// Writes the chat log to a text file.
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

// Lines are decoded asynchronously; the last one to be decoded writes the file.
struct ChatDump {
    struct Line {
        ChatDump * dump;
        u64 time;
        std::u16string text;
    };
    std::deque<Line> lines;  // a deque, so that addresses stay valid
    u32 pendingLines = 1;    // plus one for ChatLogDump itself
};

// Removes all tags. Text after "<quote>" was written by a player and is kept unchanged.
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

static HostFile * CreateUniqueFile(char16_t (&path)[MAX_PATH]) {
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

static bool WriteToFile(const ChatDump & dump, char16_t (&path)[MAX_PATH]) {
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
    HostFile * file = CreateUniqueFile(path);
    const bool isWritten = file && HostFileWrite(file, 0, narrow.data(), bytes);
    if (file) HostFileClose(file);
    if (file && !isWritten) HostPathDelete(path);
    return isWritten;
}

// Replaces the home folder by "~", because players share screenshots, which should not reveal the user name.
void ChatPostFileNotice(TextId text, const char16_t * path) {
    char16_t folder[MAX_PATH];
    std::u16string displayPath = PathGetNative(path).Data();
    if (HostFolderGetKnown(HOST_FOLDER_HOME, folder, MAX_PATH)) {
        const std::u16string home = PathGetNative(folder).Data();
        if (displayPath.starts_with(home + u'/')) displayPath.replace(0, home.size(), u"~");
    }
    CommPostCodedText(CHAT_NOTICE, TextEncode(text, {{TEXT_STR1, displayPath.c_str()},
                                                     {TEXT_NUM1, static_cast<u32>(displayPath.size())}}));
}

static void OnLineDecoded(ChatDump * dump) {
    if (--dump->pendingLines) return;
    const std::unique_ptr<ChatDump> owned(dump);
    char16_t path[MAX_PATH] = {};
    const bool isWritten = WriteToFile(*dump, path);
    if (isWritten) return ChatPostFileNotice(TEXT_DUMP_WRITTEN, path);
    CommPostCodedText(CHAT_NOTICE, TextEncode(TEXT_DUMP_FAILED));
}

void ChatLogDump() {
    auto * dump = new ChatDump;
    ChatLogLine stored;
    for (u32 cursor = 0; ChatLogGetNext(&cursor, &stored);) {
        if (ChatLogIsFiltered(stored.channel)) continue;
        dump->lines.push_back({dump, stored.time, {}});
        ++dump->pendingLines;
        TextDecode(
            stored.text,
            [](void * param, const char16_t * text) {
                auto * line = static_cast<ChatDump::Line *>(param);
                line->text = StripMarkup(text);
                OnLineDecoded(line->dump);
            },
            &dump->lines.back());
    }
    OnLineDecoded(dump);
}
