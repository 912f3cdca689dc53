/*
 * Escapes or colours coded texts, and extends the edit control so that it gives up the keyboard
 * focus. GmEditProc handles its own cases first, then passes the message to the base procedure,
 * except for the class query and creation.
 */
#include "qv/ui/game/controls/gmtext.h"
#include "engine/controls/ctlnotify.h"
#include "qv/ui/controls/edit/uictledit.h"
#include <algorithm>
#include <string_view>

const CodedChar * GmEscapeMarkup(const char16_t * text) {
    constexpr TextId TEXT_ESCAPE{26200};  // escapes the next %num1% characters
    const std::u16string_view textView = text ? text : u"";
    // Control characters other than the line feed are not counted: "a\tb\n" gives 3. A null or
    // empty text gives 0, and so a null result.
    const auto charCount = std::ranges::count_if(textView, [](char16_t c) { return c >= ' ' || c == '\n'; });
    return charCount ? TextEncode(TEXT_ESCAPE, {{TEXT_NUM1, static_cast<u32>(charCount)}, {TEXT_STR1, text}})
                     : nullptr;
}

const CodedChar * GmColorText(const CodedChar * text, const char16_t * colorTag, bool isColored) {
    if (!isColored) return text;
    return TextAppend(TextConcat(TextEncode(TEXT_PLAIN, {{TEXT_STR1, colorTag}}), text), TEXT_PLAIN,
                      {{TEXT_STR1, u"</c>"}});
}

void GmEditProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgClassQuery::ID: msg.Data<FrameMsgClassQuery>().baseProc = UiCtlEditProc; return;
    case FrameMsgCreate::ID: FrameSubscribe<BtnClicked>(msg.frame); return;
    case FRAME_MSG_EVENT:
        // A click on any button ends typing.
        if (msg.Is<BtnClicked>() && FrameHasFocus(msg.frame)) FrameSetFocus(FRAME_NONE);
        break;
    case FrameMsgNotify::ID: {
        const FrameNotifyMsg & notify = msg.Data<FrameMsgNotify>().notify;
        const u32 pressedKeyFlag = (notify.Is<EditEnter>() ? GM_EDIT_KEEP_FOCUS_ON_ENTER : 0) |
                                   (notify.Is<EditEscape>() ? GM_EDIT_KEEP_FOCUS_ON_ESCAPE : 0) |
                                   (notify.Is<EditTab>() ? GM_EDIT_KEEP_FOCUS_ON_TAB : 0);
        // Keeps only keys whose flag the class lacks: Enter (0x1) with class flags 0x2 leaves 0x1
        // and drops the focus, with class flags 0x1 it leaves 0.
        if (pressedKeyFlag & ~msg.classFlags) FrameSetFocus(FRAME_NONE);
        break;
    }
    }
    FrameCallBaseProc(msg);
}
