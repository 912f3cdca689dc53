#include "qv/ui/game/chat/chatfilters.h"
#include "qv/chat/chat.h"
#include "qv/mission/mscli.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include <algorithm>

namespace {

constexpr struct {
    ChatChannel channel;
    TextId text;
    TextId observerText;
} FILTERS[] = {
    {CHAT_ALL, TextId{718}, TextId{718}},          {CHAT_GUILD, TextId{717}, TextId{717}},
    {CHAT_TEAM, TextId{720}, TextId{719}},         {CHAT_TRADE, TextId{721}, TextId{721}},
    {CHAT_ALLIANCE, TextId{27504}, TextId{27504}}, {CHAT_LOCAL, TextId{716}, TextId{716}},
};

class CChatFilters final : public UiCtlInstance {
    void OnCreate(FrameParam) override {
        for (u32 i = 0; i < ArrayLength(FILTERS); ++i) {
            const CodedChar * text =
                TextEncode(MissionCliIsObserver() ? FILTERS[i].observerText : FILTERS[i].text);
            const FrameId btn =
                FrameCreate(Id(), CTLBTN_STYLE_TOGGLE | FRAME_STYLE_RELAYOUT_PARENT, i, UiCtlBtnProc, text);
            CtlBtnSetChecked(btn, !ChatLogIsFiltered(FILTERS[i].channel));
        }
        Listen<PrefMsgFlag>(&CChatFilters::Refresh);
    }
    void Refresh() {
        for (u32 i = 0; i < ArrayLength(FILTERS); ++i)
            CtlBtnSetChecked(Child(i), !ChatLogIsFiltered(FILTERS[i].channel));
    }
    void OnSize(const FrameMsgSize & msg) override {  // the free space is shared equally
        f32 widths[ArrayLength(FILTERS)], freeWidth = msg.size.x, x = 0;
        for (u32 i = 0; i < ArrayLength(FILTERS); ++i) {
            widths[i] = FrameCalcSize(Child(i)).x;
            freeWidth -= widths[i];
        }
        for (u32 i = 0; i < ArrayLength(FILTERS); ++i) {
            const f32 width = std::max(widths[i] + freeWidth / static_cast<f32>(ArrayLength(FILTERS)), 1.0f);
            FrameSetRect(Child(i), {x, 0}, {width, msg.size.y});
            x += width;
        }
    }
    void OnNotify(const FrameNotifyMsg & notify) override {
        if (const auto * checked = notify.As<BtnChecked>())
            PrefSetFlag(ChatLogFilterPref(FILTERS[notify.childCode].channel), !checked->isChecked);
    }
};

}  // namespace

void GmChatFiltersProc(const FrameMsg & msg) { UiCtlInstanceProc<CChatFilters>(msg); }
