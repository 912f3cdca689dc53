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
    u32 pendingDecodes = 1;  // plus one for ChatLogDump itself
};

// Removes all tags. Text after "<quote>" was written by a player and is kept unchanged.
static std::u16string StripMarkup(const char16_t * text) {
    constexpr char16_t QUOTE[] = u"<quote>";
    std::u16string plainText;
    for (; *text; ++text) {
        const char16_t * tagEnd = *text == '<' ? StrChr(text, '>') : nullptr;
        // The rest was typed by a player: it has no markup.
        if (!StrCmp(text, QUOTE, ArrayLength(QUOTE) - 1)) return plainText + (text + ArrayLength(QUOTE) - 1);
        if (tagEnd)
            text = tagEnd;
        else
            plainText += *text;
    }
    return plainText;
}

static HostFile * CreateUniqueFile(char16_t (&path)[MAX_PATH]) {
    constexpr u32 NUMBER_LIMIT = 1000;
    char16_t folder[MAX_PATH], name[16];
    OsGetDataFolder(folder, MAX_PATH);
    for (u32 number = 1; number < NUMBER_LIMIT; ++number) {
        StrPrintf(name, ArrayLength(name), u"qv%03u.txt", number);
        PathCombine(path, folder, name, MAX_PATH);
        if (HostFile * file = HostFileOpen(path, HOST_FILE_WRITE | HOST_FILE_CREATE |
                                                     HOST_FILE_FAIL_IF_EXISTS | HOST_FILE_PRIVATE))
            return file;
        if (HostError() != HOST_ERROR_FILE_EXISTS) return nullptr;
    }
    return nullptr;
}

static bool WriteToNewFile(const ChatDump & dump, char16_t (&path)[MAX_PATH]) {
    std::u16string text;
    for (const ChatDump::Line & line : dump.lines) {
        char16_t timestamp[32];
        TimeDesc localTime;
        TimeToLocalDesc(line.time, &localTime);
        StrPrintf(timestamp, ArrayLength(timestamp), u"[%02d:%02d] ", localTime.hour, localTime.minute);
        text += timestamp + line.text + u'\n';
    }
    std::string utf8(StrUtf8Bytes(text.c_str()), 0);
    const u32 utf8Bytes = StrToUtf8(utf8.data(), text.c_str(), static_cast<u32>(utf8.size()));
    HostFile * file = CreateUniqueFile(path);
    const bool isWritten = file && HostFileWrite(file, HOST_FILE_START, utf8.data(), utf8Bytes);
    if (file) HostFileClose(file);
    if (file && !isWritten) HostPathDelete(path);
    return isWritten;
}

void ChatPostFileNotice(TextId text, const char16_t * path) {
    char16_t homeFolder[MAX_PATH];
    std::u16string displayPath = PathGetNative(path).Data();
    // Replaces the home folder by "~", because players share screenshots, which should not reveal the user name.
    if (HostFolderGetKnown(HOST_FOLDER_HOME, homeFolder, MAX_PATH)) {
        const std::u16string nativeHome = PathGetNative(homeFolder).Data();
        if (displayPath.starts_with(nativeHome + u'/')) displayPath.replace(0, nativeHome.size(), u"~");
    }
    CommPostCodedText(CHAT_NOTICE, TextEncode(text, {{TEXT_STR1, displayPath.c_str()},
                                                     {TEXT_NUM1, static_cast<u32>(displayPath.size())}}));
}

static void WriteIfAllDecoded(ChatDump * dump) {
    if (--dump->pendingDecodes) return;
    const std::unique_ptr<ChatDump> dumpOwner(dump);
    char16_t path[MAX_PATH] = {};
    const bool isWritten = WriteToNewFile(*dump, path);
    if (isWritten) return ChatPostFileNotice(TEXT_DUMP_WRITTEN, path);
    CommPostCodedText(CHAT_NOTICE, TextEncode(TEXT_DUMP_FAILED));
}

void ChatLogDump() {
    auto * dump = new ChatDump;
    ChatLogLine logLine;
    for (u32 cursor = 0; ChatLogGetNext(&cursor, &logLine);) {
        if (ChatLogIsFiltered(logLine.channel)) continue;
        dump->lines.push_back({.dump = dump, .time = logLine.time, .text = {}});
        ++dump->pendingDecodes;
        TextDecode(
            logLine.text,
            [](void * param, const char16_t * text) {
                auto * line = static_cast<ChatDump::Line *>(param);
                line->text = StripMarkup(text);
                WriteIfAllDecoded(line->dump);
            },
            &dump->lines.back());
    }
    WriteIfAllDecoded(dump);
}
