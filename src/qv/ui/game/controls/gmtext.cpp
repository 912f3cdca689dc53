#include "qv/ui/game/controls/gmtext.h"
#include "qv/ui/controls/edit/uictledit.h"
#include <algorithm>
#include <string_view>

const CodedChar * GmQuote(const char16_t * text) {
    constexpr TextId TEXT_QUOTE{26200};  // the next so many characters are no marks
    const std::u16string_view all = text ? text : u"";
    const auto chars = std::ranges::count_if(all, [](char16_t c) { return c >= ' ' || c == '\n'; });
    return chars ? TextEncode(TEXT_QUOTE, {{TEXT_NUM1, static_cast<u32>(chars)}, {TEXT_STR1, text}})
                 : nullptr;
}

void GmEditProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgClassQuery::ID: msg.Data<FrameMsgClassQuery>().baseProc = UiCtlEditProc; return;
    case FrameMsgNotify::ID: {
        constexpr struct {
            u32 notifyId, keeps;
        } LEAVES[] = {{CTL_EDIT_NOTIFY_ENTER, GM_EDIT_KEEPS_ENTER},
                      {CTL_EDIT_NOTIFY_ESCAPE, GM_EDIT_KEEPS_ESCAPE},
                      {CTL_EDIT_NOTIFY_TAB, GM_EDIT_KEEPS_TAB}};
        const u32 notifyId = msg.Data<FrameMsgNotify>().notify.notifyId;
        for (const auto & leave : LEAVES)
            if (notifyId == leave.notifyId && !(msg.classFlags & leave.keeps)) FrameSetFocus(FRAME_NONE);
        break;
    }
    }
    FrameCallBaseProc(msg);
}
