// Designs the guild's cape, with a preview on the player's character, and buys it.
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

// The pickers hold the choices. UpdatePreview collects them in m_tabard, and the doll, the
// comparison with the current cape and the purchase all use that copy. The tab has two sets of
// children, one for players in a guild and one for the rest, and swaps them when membership
// changes.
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
        // Handlers are tied to child codes, not to frames. They are registered once here and stay
        // valid when CreateChildrenForGuild replaces the children.
        HandleChild(CHILD_ZOOM, &CGuildTabard::ToggleZoom);
        HandleChild(CHILD_BUY, &CGuildTabard::OnBuyClicked);
        HandleChild(CHILD_SHUFFLE, &CGuildTabard::ShuffleTabard);
        HandleChild(CHILD_EXIT, &CGuildTabard::CloseVendor);
        for (const u32 picker : {CHILD_COLORS, CHILD_EMBLEM, CHILD_PATTERN})
            HandleChild<VnTabardChanged>(picker, &CGuildTabard::UpdatePreview);
        Listen<GoldChanged>(&CGuildTabard::UpdateBuyButton);
        Listen<GuildRankChanged>(&CGuildTabard::UpdateBuyButton);
        Listen<GuildLoaded>(&CGuildTabard::OnGuildChanged);
        Listen<GuildCleared>(&CGuildTabard::OnGuildChanged);
        CreateChildrenForGuild();
    }
    void CreateChildrenForGuild();
    void OnGuildChanged() {  // the player may have joined or left a guild
        // The buy button exists only in the layout for guild members, so its presence tells which
        // layout is shown. If the guild id is 0 and the button exists, or the reverse, the
        // children are rebuilt. If both agree nothing happens, which preserves the design being
        // edited.
        if ((GuildCliGetPlayerGuildId() != 0) != (Child(CHILD_BUY) != FRAME_NONE)) CreateChildrenForGuild();
    }
    // The pickers do not send VnTabardChanged for a shuffle, so the preview is updated here, once
    // for all three.
    void ShuffleTabard() {
        for (const u32 picker : {CHILD_COLORS, CHILD_EMBLEM, CHILD_PATTERN}) VnTabardShuffle(Child(picker));
        UpdatePreview();
    }
    // Each picker writes only its own fields: colours, emblem, or pattern with variant and flags.
    // All three must be read to get a complete design. Reading them again is harmless.
    void UpdatePreview() {
        for (const u32 picker : {CHILD_COLORS, CHILD_EMBLEM, CHILD_PATTERN})
            VnTabardReadChoice(Child(picker), &m_tabard);
        GmAgentDollSetTabard(Child(CHILD_DOLL), &m_tabard);
        UpdateBuyButton();
    }
    void UpdateBuyButton() {
        constexpr u32 MIN_GUILD_RANK = 5;
        constexpr TextId TEXT_CAPE{1036};
        const GuildTabard * currentTabard = GuildCliGetTabard(OWN_GUILD);
        // A guild without a cape can buy any design. Otherwise the comparison covers every byte of
        // the struct, including the flags, which the pattern picker copies from the current cape
        // so that they do not count as a change.
        const bool isChanged = !currentTabard || std::memcmp(currentTabard, &m_tabard, sizeof m_tabard);
        // Gold, rank and guild events also arrive while the layout without a guild is shown, and
        // that one has no buy button.
        if (Child(CHILD_BUY))
            SetButtonState(CHILD_BUY, !IsWaiting() && GuildCliGetPlayerGuildId() && isChanged,
                           GuildCliGetPlayerRank() < MIN_GUILD_RANK
                               ? GetErrorText(VENDOR_RANK_TOO_LOW)
                               : GetTooExpensiveText(TextEncode(TEXT_CAPE), m_price));
    }
    void ToggleZoom() {
        constexpr u32 CAMERA_CAPE = 6, CAMERA_BODY = 1;
        m_isZoomedIn = !m_isZoomedIn;
        GmAgentDollSetView(Child(CHILD_DOLL), m_isZoomedIn ? CAMERA_CAPE : CAMERA_BODY);
    }
    void OnBuyClicked() {
        TrackRequestIfSent(CharCliGuildSetTabard(m_price, m_tabard));
        // Once a request is being tracked, IsWaiting disables the button against a second
        // purchase.
        UpdateBuyButton();
    }
    void OnSuccess() override { CloseVendor(); }
    void OnRequestAnswered() override { UpdateBuyButton(); }

    // Kept from the offer, because the children can be created again long after OnCreate, when the
    // offer is no longer at hand.
    u32 m_price = 0;
    bool m_isZoomedIn = false;
    GuildTabard m_tabard = {};
};

void CGuildTabard::CreateChildrenForGuild() {
    constexpr u32 BTN_STYLES = CTLBTN_STYLE_PLAIN, CAMERA_BODY = 1;
    constexpr UiChild EXIT = {CHILD_EXIT, u"BtnCancel", UiCtlBtnProc, TextId{967}, BTN_STYLES};
    static constexpr UiChild CHILDREN_WITHOUT_GUILD[] = {{CHILD_HELP, u"TxtHelp", CtlTextProc, TextId{1037}},
                                                         EXIT};
    // The two layouts share child codes such as CHILD_HELP and CHILD_EXIT, so the old children
    // must go before new ones are created.
    FrameDestroyChildren(Id());
    if (!GuildCliGetPlayerGuildId()) {
        CreateChildren(CHILDREN_WITHOUT_GUILD, u"VnGuildTabard-Empty");
        return;
    }
    // Null if the guild has no cape yet. The pickers then start with their own defaults, which the
    // shuffle at the end replaces.
    const GuildTabard * currentTabard = GuildCliGetTabard(OWN_GUILD);
    const UiChild children[] = {
        // child, name in the form, proc, text, styles, class flags
        {CHILD_HELP, u"TxtHelp", CtlTextProc, TextId{1027}},
        {CHILD_DOLL, u"Doll", GmAgentDollProc},
        {CHILD_ZOOM, u"BtnZoom", VnArrowBtnProc, TEXT_EMPTY, BTN_STYLES, VN_ARROW_ZOOM},
        {.code = CHILD_COLORS, .name = u"ColorPicker", .proc = VnTabardColorProc, .param = currentTabard},
        {.code = CHILD_PATTERN,
         .name = u"PatternPicker",
         .proc = VnTabardPatternProc,
         .param = currentTabard},
        {.code = CHILD_EMBLEM, .name = u"EmblemPicker", .proc = VnTabardEmblemProc, .param = currentTabard},
        {CHILD_PRICE, u"Gold", GmGoldProc, TEXT_EMPTY, GM_GOLD_AFFORDABLE | GM_GOLD_NO_DRAG},
        {CHILD_BUY, u"BtnAccept", UiCtlBtnProc, TextId{35}, BTN_STYLES},
        {CHILD_SHUFFLE, u"BtnRandom", UiCtlBtnProc, TextId{34}, BTN_STYLES},
        EXIT};
    if (!CreateChildren(children, u"VnGuildTabard-Full")) return;
    FrameSetTextStyle(Child(CHILD_HELP), CONST_STYLE_HEADER_2);
    FrameSetDepth(Child(CHILD_DOLL), FRAME_DEPTH_BELOW);
    GmAgentDollSetAgent(Child(CHILD_DOLL), CharCliAgentGetControlled());
    GmAgentDollSetView(Child(CHILD_DOLL), CAMERA_BODY);
    GmGoldSetAmount(Child(CHILD_PRICE), m_price);
    // Both branches end in UpdatePreview, which fills m_tabard and dresses the doll. It has to
    // come last, as it needs all the pickers and the button.
    currentTabard ? UpdatePreview() : ShuffleTabard();
}

}  // namespace

void VnGuildTabardProc(const FrameMsg & msg) { UiCtlInstanceProc<CGuildTabard>(msg); }
