// Founds a guild with a name and a tag, for gold.
#include "engine/controls/ctltext.h"
#include "qv/char/chcliservice.h"
#include "qv/const/consttext.h"
#include "qv/guild/gldcli.h"
#include "qv/item/itcliinv.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/inventory/gmgold.h"
#include "qv/ui/game/merchant/service/vnservices.h"
#include "qv/ui/game/merchant/vntab.h"
#include "qv/ui/shared/uinamecreator.h"

namespace {

constexpr FrameFormBits TOP_FULL_WIDTH = FRAME_FORM_LEFT | FRAME_FORM_TOP | FRAME_FORM_RIGHT,
                        BOTTOM_RIGHT = FRAME_FORM_RIGHT | FRAME_FORM_BOTTOM;

// Fields for name and tag, with their rules. In a scrolling view, because they can be higher than the window.
class CNameFields final : public GmDockPanel {
    enum : u32 {
        CHILD_NAME,
        CHILD_TAG,
        CHILD_NAME_LABEL,
        CHILD_TAG_LABEL,
    };

public:
    // The view creates this page with FRAME_STYLE_NONE, as NAMES says, so the class adds the style
    // itself.
    static void OnClass(FrameMsgClassQuery & query) { *query.styles |= FRAME_STYLE_SIZED; }

    bool AreNamesValid() const {
        return UiNameCreatorIsValid(Child(CHILD_NAME)) && UiNameCreatorIsValid(Child(CHILD_TAG));
    }
    void GetName(char16_t * text, u32 chars) const { UiNameCreatorGetText(Child(CHILD_NAME), text, chars); }
    void GetTag(char16_t * text, u32 chars) const { UiNameCreatorGetText(Child(CHILD_TAG), text, chars); }
    void FocusName() { FrameSetFocus(Child(CHILD_NAME)); }

private:
    void OnCreate(FrameParam) override {
        constexpr TextId TEXT_NAME{1025}, TEXT_TAG{1026};
        AddField(CHILD_NAME_LABEL, TEXT_NAME, CHILD_NAME, NAME_KIND_GUILD);
        AddField(CHILD_TAG_LABEL, TEXT_TAG, CHILD_TAG, NAME_KIND_TAG);
    }
    // Creates a label and its field. The address of kind is valid only until this method returns,
    // so the field has to read it while it is being created.
    void AddField(u32 label, TextId labelText, u32 field, GmNameKind kind) {
        FrameCreate(Id(), FRAME_STYLE_SIZED, label, CtlTextProc, TextEncode(labelText));
        FrameSetTextStyle(Child(label), CONST_STYLE_HEADER_1);
        CtlTextSetColor(Child(label), UI_CREAM);
        FrameCreate(Id(), FRAME_STYLE_SIZED, field, UiNameCreatorProc, &kind);
        HandleChild<NameChecked>(field, &CNameFields::OnChecked);
    }
    // Sends the check of either field on as this panel's own notification, so the tab needs just
    // one handler, and asks AreNamesValid about both.
    void OnChecked() { Notify(NameChecked{}); }
    void OnLayout(GmDockLayout & layout) override {
        // The gaps follow the font: with a height of 16 there are 8 between a label and its field,
        // and 32 between name and tag.
        const f32 lineHeight = FrameGetFontHeight(Id());
        layout.Add(Child(CHILD_NAME_LABEL), GM_DOCK_TOP_ROW);
        layout.AddSpace(lineHeight / 2, FRAME_MARGIN_TOP);
        layout.Add(Child(CHILD_NAME), GM_DOCK_TOP_ROW);
        layout.AddSpace(2 * lineHeight, FRAME_MARGIN_TOP);
        layout.Add(Child(CHILD_TAG_LABEL), GM_DOCK_TOP_ROW);
        layout.AddSpace(lineHeight / 2, FRAME_MARGIN_TOP);
        layout.Add(Child(CHILD_TAG), GM_DOCK_TOP_ROW);
    }
};

// The tab shows either the form or a notice, and CreatePage switches between them by rebuilding
// all children. The existing children are the only record of which one is shown: CHILD_NOTICE
// stands for the notice, CHILD_REGISTER for the form.
class CGuildRegister final : public VnTab {
    enum : u32 {
        CHILD_REGISTER,
        CHILD_EXIT,
        CHILD_NAMES,
        CHILD_NOTICE,
        CHILD_PRICE,
    };

public:
    CGuildRegister() : VnTab(SERVICE_GUILD_REGISTER) {}
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefDlgProc; }

private:
    void OnCreate(FrameParam param) override {
        if (!VERIFY(param.Is<ServiceOffer>())) return;
        // The price must be known before CreatePage, which shows it and uses it for the state of
        // the button.
        m_price = param.As<ServiceOffer>()->price;
        VnTab::OnCreate(param);
        // The handlers belong to child codes and are registered once, before the children exist.
        // CreatePage can therefore replace the children without registering them again.
        HandleChild(CHILD_REGISTER, &CGuildRegister::OnRegisterClicked);
        HandleChild(CHILD_EXIT, &CGuildRegister::CloseVendor);
        HandleChild<NameChecked>(CHILD_NAMES, &CGuildRegister::UpdateRegisterButton);
        Listen<GoldChanged>(&CGuildRegister::UpdateRegisterButton);
        Listen<GuildLoaded>(&CGuildRegister::CloseVendor);
        Listen<GuildCleared>(&CGuildRegister::OnGuildCleared);
        CreatePage();
    }
    void CreatePage();
    void OnShow(const FrameMsgShow & show) override {  // hidden tabs cannot take the keyboard focus
        if (show.isShown) CtlCall(Child(CHILD_NAMES), &CNameFields::FocusName);
    }
    void OnGuildCleared() {  // GuildCleared can be sent repeatedly: keep the typed text
        // Only the notice is replaced by the form. If the form is already there, a rebuild would
        // destroy the fields and what was typed in them.
        if (Child(CHILD_NOTICE)) CreatePage();
    }
    void UpdateRegisterButton() {
        constexpr TextId TEXT_GUILD{27360};
        // The page with the notice has no such button, and events such as GoldChanged arrive there
        // as well.
        if (Child(CHILD_REGISTER))
            SetButtonState(CHILD_REGISTER,
                           !IsWaiting() && !GuildCliGetPlayerGuildId() &&
                               CtlCall(Child(CHILD_NAMES), &CNameFields::AreNamesValid),
                           GetTooExpensiveText(TextEncode(TEXT_GUILD), m_price));
    }
    // Reads both texts from the fields at the moment of the click and sends them with the price
    // from the offer. The update afterwards disables the button while the request is pending.
    void OnRegisterClicked() {
        constexpr u32 TAG_CHARS = 5;
        char16_t name[GUILD_NAME_CHARS], tag[TAG_CHARS];
        CtlCall(Child(CHILD_NAMES), &CNameFields::GetName, name, ArrayLength(name));
        CtlCall(Child(CHILD_NAMES), &CNameFields::GetTag, tag, ArrayLength(tag));
        TrackRequestIfSent(CharCliGuildRegister(m_price, name, tag));
        UpdateRegisterButton();
    }
    // Only a taken name gets a text of its own, which quotes the name from the field. Other errors
    // are left to VnTab.
    const CodedChar * GetErrorText(u32 error) override {
        constexpr TextId TEXT_TAKEN{1034};
        char16_t name[GUILD_NAME_CHARS];
        if (error != VENDOR_NAME_TAKEN) return VnTab::GetErrorText(error);
        CtlCall(Child(CHILD_NAMES), &CNameFields::GetName, name, ArrayLength(name));
        return TextEncode(TEXT_TAKEN, {{TEXT_STR1, name}});
    }
    void OnSuccess() override { CloseVendor(); }
    void OnRequestAnswered() override { UpdateRegisterButton(); }

    // From the ServiceOffer. The same value is displayed, compared with the player's gold and sent
    // with the request.
    u32 m_price = 0;
};

// Shows the form, or a notice if the player already has a guild.
void CGuildRegister::CreatePage() {
    constexpr TextId TEXT_IN_GUILD{1032}, TEXT_EXIT{967}, TEXT_REGISTER{35};
    static constexpr CtlViewPage NAMES = {FRAME_STYLE_NONE, UiCtlInstanceProc<CNameFields>};
    constexpr Coord2u FORM_SIZE = {576, 530};
    // The notice and the name fields start at the same place because only one of them exists at a
    // time. The table covers both pages: the notice comes with Exit alone, the form with the price
    // and both buttons.
    static constexpr FrameFormControl FORM[] = {
        // child, x, y, width, height, anchored edges
        {CHILD_NOTICE, 8, 8, 560, 60, TOP_FULL_WIDTH},
        {CHILD_NAMES, 8, 8, 560, 452, TOP_FULL_WIDTH | FRAME_FORM_BOTTOM},
        {CHILD_PRICE, 440, 466, 130, 24, BOTTOM_RIGHT},
        {CHILD_REGISTER, 340, 496, 110, 28, BOTTOM_RIGHT},
        {CHILD_EXIT, 460, 496, 110, 28, BOTTOM_RIGHT}};
    // Null if the player has no guild, and also if no name is found for the guild. In the second
    // case the form appears, but UpdateRegisterButton keeps its button disabled, since it tests
    // the guild's id.
    const char16_t * guild =
        GuildCliGetPlayerGuildId() ? GuildCliGetName(GuildCliGetPlayerGuildId()) : nullptr;
    // The new page uses the same child codes, so the old children have to go first. This also
    // discards any typed text, which is why OnGuildCleared calls this only from the notice.
    FrameDestroyChildren(Id());
    FrameCreate(Id(), CTLBTN_STYLE_PLAIN, CHILD_EXIT, UiCtlBtnProc, TextEncode(TEXT_EXIT));
    if (guild) {
        FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_NOTICE, CtlTextProc,
                    TextEncode(TEXT_IN_GUILD, {{TEXT_STR1, guild}}));
    } else {
        FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_NAMES, UiCtlViewProc, &NAMES);
        FrameCreate(Id(), GM_GOLD_AFFORDABLE | GM_GOLD_NO_DRAG, CHILD_PRICE, GmGoldProc);
        GmGoldSetAmount(Child(CHILD_PRICE), m_price);
        FrameCreate(Id(), CTLBTN_STYLE_PLAIN, CHILD_REGISTER, UiCtlBtnProc, TextEncode(TEXT_REGISTER));
    }
    FrameSetFormFromTable(Id(), u"VnGuildRegister", FORM_SIZE, static_cast<u32>(std::size(FORM)), FORM);
    // A rebuilt button does not have its state yet, so it is set here and not left to the next
    // event.
    UpdateRegisterButton();
    CtlCall(Child(CHILD_NAMES), &CNameFields::FocusName);
}

}  // namespace

void VnGuildRegisterProc(const FrameMsg & msg) { UiCtlInstanceProc<CGuildRegister>(msg); }
