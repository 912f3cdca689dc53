// Founds a guild: its name, its tag, and what that costs.
#include "engine/controls/ctltext.h"
#include "qv/char/chcliservice.h"
#include "qv/const/consttext.h"
#include "qv/guild/gldcli.h"
#include "qv/item/itcliinv.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/game/inventory/gmgold.h"
#include "qv/ui/game/merchant/service/vnservices.h"
#include "qv/ui/game/merchant/vntab.h"
#include "qv/ui/shared/uinamecreator.h"

namespace {

constexpr FrameFormBits TOP = FRAME_FORM_LEFT | FRAME_FORM_TOP | FRAME_FORM_RIGHT,
                        LOW = FRAME_FORM_RIGHT | FRAME_FORM_BOTTOM;

class CGuildRegister final : public VnTab {
    enum : u32 {
        CHILD_REGISTER,
        CHILD_EXIT,
        CHILD_NOTICE,
        CHILD_PRICE,
        CHILD_NAME_LABEL,
        CHILD_NAME,
        CHILD_TAG_LABEL,
        CHILD_TAG,
    };

public:
    CGuildRegister() : VnTab(SERVICE_GUILD_REGISTER) {}
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefDlgProc; }

private:
    void OnCreate(FrameParam param) override {
        if (!VERIFY(param.Is<ServiceOffer>())) return;
        m_price = param.As<ServiceOffer>()->price;
        VnTab::OnCreate(param);
        When(CHILD_REGISTER, &CGuildRegister::OnRegister);
        When(CHILD_EXIT, &CGuildRegister::Exit);
        When<NameChecked>(CHILD_NAME, &CGuildRegister::ShowButton);
        When<NameChecked>(CHILD_TAG, &CGuildRegister::ShowButton);
        Listen<GoldChanged>(&CGuildRegister::ShowButton);
        Listen<GuildKnown>(&CGuildRegister::Exit);
        Listen<GuildCleared>(&CGuildRegister::OnNoGuild);
        Build();
    }
    void Build();
    void OnNoGuild() {  // it is said again and again: what he has typed stays
        if (Child(CHILD_NOTICE)) Build();
    }
    void ShowButton() {
        constexpr TextId TEXT_GUILD{27360};
        if (Child(CHILD_REGISTER))
            AllowButton(CHILD_REGISTER,
                        !IsWaiting() && !GuildCliGetPlayerGuildId() &&
                            UiNameCreatorIsValid(Child(CHILD_NAME)) && UiNameCreatorIsValid(Child(CHILD_TAG)),
                        TooDear(TextEncode(TEXT_GUILD), m_price));
    }
    void OnRegister() {
        char16_t name[GUILD_NAME], tag[5];
        UiNameCreatorGetText(Child(CHILD_NAME), name, ArrayLength(name));
        UiNameCreatorGetText(Child(CHILD_TAG), tag, ArrayLength(tag));
        Ask(CharCliGuildRegister(m_price, name, tag));
        ShowButton();
    }
    const CodedChar * GetErrorText(u32 error) override {
        constexpr TextId TEXT_TAKEN{1034};
        char16_t name[GUILD_NAME];
        if (error != VENDOR_NAME_TAKEN) return VnTab::GetErrorText(error);
        UiNameCreatorGetText(Child(CHILD_NAME), name, ArrayLength(name));
        return TextEncode(TEXT_TAKEN, {{TEXT_STR1, name}});
    }
    void OnDone() override { Exit(); }
    void OnAnswer() override { ShowButton(); }

    u32 m_price = 0;
};

// Who has a guild is told so; else the form.
void CGuildRegister::Build() {
    constexpr TextId TEXT_IN_GUILD{1032};
    constexpr GmNameKind NAME = NAME_KIND_GUILD, TAG = NAME_KIND_TAG;
    constexpr u32 GOLDEN = 0xFFFFEAB8;
    static constexpr FrameFormControl FORM[] = {
        {CHILD_NOTICE, 8, 8, 560, 60, TOP},       {CHILD_NAME_LABEL, 8, 8, 560, 22, TOP},
        {CHILD_NAME, 8, 36, 560, 190, TOP},       {CHILD_TAG_LABEL, 8, 240, 560, 22, TOP},
        {CHILD_TAG, 8, 268, 560, 190, TOP},       {CHILD_PRICE, 200, 498, 130, 24, LOW},
        {CHILD_REGISTER, 340, 496, 110, 28, LOW}, {CHILD_EXIT, 460, 496, 110, 28, LOW}};
    const char16_t * guild =
        GuildCliGetPlayerGuildId() ? GuildCliGetName(GuildCliGetPlayerGuildId()) : nullptr;
    FrameDestroyChildren(Id());
    FrameCreate(Id(), CTLBTN_STYLE_PLAIN, CHILD_EXIT, UiCtlBtnProc, TextEncode(TextId{967}));
    if (guild) {
        FrameCreate(Id(), 0, CHILD_NOTICE, CtlTextProc, TextEncode(TEXT_IN_GUILD, {{TEXT_STR1, guild}}));
    } else {
        FrameCreate(Id(), 0, CHILD_NAME_LABEL, UiCtlLabelProc, TextEncode(TextId{1025}));
        FrameCreate(Id(), 0, CHILD_NAME, UiNameCreatorProc, &NAME);
        FrameCreate(Id(), 0, CHILD_TAG_LABEL, UiCtlLabelProc, TextEncode(TextId{1026}));
        FrameCreate(Id(), 0, CHILD_TAG, UiNameCreatorProc, &TAG);
        FrameCreate(Id(), GM_GOLD_AFFORDABLE | GM_GOLD_FIXED, CHILD_PRICE, GmGoldProc);
        GmGoldSetAmount(Child(CHILD_PRICE), m_price);
        FrameCreate(Id(), CTLBTN_STYLE_PLAIN, CHILD_REGISTER, UiCtlBtnProc, TextEncode(TextId{35}));
        for (const u32 label : {CHILD_NAME_LABEL, CHILD_TAG_LABEL}) CtlTextSetColor(Child(label), GOLDEN);
        FrameSetFocus(Child(CHILD_NAME));
    }
    FrameSetFormFromTable(Id(), u"VnGuildRegister", {576, 530}, static_cast<u32>(std::size(FORM)), FORM);
    ShowButton();
}

}  // namespace

void VnGuildRegisterProc(const FrameMsg & msg) { UiCtlInstanceProc<CGuildRegister>(msg); }
