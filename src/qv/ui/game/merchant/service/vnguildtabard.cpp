// The guild's cape: designed on the player's own figure, and bought.
#include "engine/controls/ctltext.h"
#include "qv/char/chcli.h"
#include "qv/char/chcliservice.h"
#include "qv/const/consttext.h"
#include "qv/item/itcliinv.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/game/hero/gmagentdoll.h"
#include "qv/ui/game/inventory/gmgold.h"
#include "qv/ui/game/merchant/service/vnservices.h"
#include "qv/ui/game/merchant/service/vntabardpick.h"
#include "qv/ui/game/merchant/vntab.h"
#include <cstring>

namespace {

class CGuildTabard final : public VnTab {
    enum : u32 {
        CHILD_HELP,
        CHILD_DOLL,
        CHILD_COLORS,
        CHILD_EMBLEM,
        CHILD_PATTERN,
        CHILD_ZOOM,
        CHILD_BUY,
        CHILD_SHUFFLE,
        CHILD_EXIT,
        CHILD_PRICE,
    };

public:
    CGuildTabard() : VnTab(SERVICE_GUILD_TABARD) {}

private:
    void OnCreate(FrameParam param) override {
        if (!VERIFY(param.Is<ServiceOffer>())) return;
        m_price = param.As<ServiceOffer>()->price;
        VnTab::OnCreate(param);
        HandleChild(CHILD_ZOOM, &CGuildTabard::OnZoom);
        HandleChild(CHILD_BUY, &CGuildTabard::OnBuy);
        HandleChild(CHILD_SHUFFLE, &CGuildTabard::Shuffle);
        HandleChild(CHILD_EXIT, &CGuildTabard::Exit);
        for (const u32 picker : {CHILD_COLORS, CHILD_EMBLEM, CHILD_PATTERN})
            HandleChild<VnTabardChanged>(picker, &CGuildTabard::Show);
        Listen<GoldChanged>(&CGuildTabard::ShowButton);
        Listen<GuildRankChanged>(&CGuildTabard::ShowButton);
        Listen<GuildLoaded>(&CGuildTabard::OnGuild);
        Listen<GuildCleared>(&CGuildTabard::OnGuild);
        Build();
    }
    void Build();
    void OnGuild() {  // he has one now, or no longer
        if ((GuildCliGetPlayerGuildId() != 0) != (Child(CHILD_BUY) != FRAME_NONE)) Build();
    }
    void Shuffle() {
        for (const u32 picker : {CHILD_COLORS, CHILD_EMBLEM, CHILD_PATTERN}) VnTabardShuffle(Child(picker));
        Show();
    }
    void Show() {
        for (const u32 picker : {CHILD_COLORS, CHILD_EMBLEM, CHILD_PATTERN})
            VnTabardGet(Child(picker), &m_tabard);
        GmAgentDollSetTabard(Child(CHILD_DOLL), &m_tabard);
        ShowButton();
    }
    void ShowButton() {
        constexpr u32 LEAST_RANK = 5;
        constexpr TextId TEXT_CAPE{1036};
        const GuildTabard * own = GuildCliGetTabard(0);
        const bool isNew = !own || std::memcmp(own, &m_tabard, sizeof m_tabard);
        if (Child(CHILD_BUY))
            SetButtonState(CHILD_BUY, !IsWaiting() && GuildCliGetPlayerGuildId() && isNew,
                           GuildCliGetPlayerRank() < LEAST_RANK
                               ? GetErrorText(VENDOR_RANK_TOO_LOW)
                               : GetTooExpensiveText(TextEncode(TEXT_CAPE), m_price));
    }
    void OnZoom() {
        constexpr u32 NEAR = 6, FAR = 1;
        m_isNear = !m_isNear;
        GmAgentDollSetCamera(Child(CHILD_DOLL), m_isNear ? NEAR : FAR, false);
    }
    void OnBuy() {
        Ask(CharCliGuildSetTabard(m_price, m_tabard));
        ShowButton();
    }
    void OnDone() override { Exit(); }
    void OnAnswer() override { ShowButton(); }

    u32 m_price = 0;
    bool m_isNear = false;
    GuildTabard m_tabard = {};
};

void CGuildTabard::Build() {
    constexpr u32 BTN = CTLBTN_STYLE_PLAIN, FROM_BEHIND = 1;
    constexpr UiChild EXIT = {CHILD_EXIT, u"BtnCancel", UiCtlBtnProc, TextId{967}, BTN};
    static constexpr UiChild EMPTY[] = {{CHILD_HELP, u"TxtHelp", CtlTextProc, TextId{1037}}, EXIT};
    FrameDestroyChildren(Id());
    if (!GuildCliGetPlayerGuildId()) {
        CreateChildren(EMPTY, u"VnGuildTabard-Empty");
        return;
    }
    const GuildTabard * own = GuildCliGetTabard(0);
    const UiChild children[] = {
        {CHILD_HELP, u"TxtHelp", CtlTextProc, TextId{1027}},
        {CHILD_DOLL, u"Doll", GmAgentDollProc},
        {CHILD_ZOOM, u"BtnZoom", VnArrowBtnProc, TEXT_EMPTY, BTN, VN_ARROW_ZOOM},
        {CHILD_COLORS, u"ColorPicker", VnTabardColorProc, TEXT_EMPTY, 0, 0, own},
        {CHILD_PATTERN, u"PatternPicker", VnTabardPatternProc, TEXT_EMPTY, 0, 0, own},
        {CHILD_EMBLEM, u"EmblemPicker", VnTabardEmblemProc, TEXT_EMPTY, 0, 0, own},
        {CHILD_PRICE, u"Gold", GmGoldProc, TEXT_EMPTY, GM_GOLD_AFFORDABLE | GM_GOLD_NO_DRAG},
        {CHILD_BUY, u"BtnAccept", UiCtlBtnProc, TextId{35}, BTN},
        {CHILD_SHUFFLE, u"BtnRandom", UiCtlBtnProc, TextId{34}, BTN},
        EXIT};
    if (!CreateChildren(children, u"VnGuildTabard-Full")) return;
    FrameSetTextStyle(Child(CHILD_HELP), CONST_STYLE_HEADER_2);
    FrameSetDepth(Child(CHILD_DOLL), -1);
    GmAgentDollSetAgent(Child(CHILD_DOLL), CharCliAgentGetControlled());
    GmAgentDollSetCamera(Child(CHILD_DOLL), FROM_BEHIND, false);
    GmGoldSetAmount(Child(CHILD_PRICE), m_price);
    own ? Show() : Shuffle();
}

}  // namespace

void VnGuildTabardProc(const FrameMsg & msg) { UiCtlInstanceProc<CGuildTabard>(msg); }
