// Everything that the account owns: its campaigns with their emblems, and lists of products and features.
#include "engine/controls/ctldef.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/const/constaccount.h"
#include "qv/const/constmission.h"
#include "qv/const/consttext.h"
#include "qv/net/cli/gc.h"
#include "qv/ui/account/account.h"
#include "qv/ui/account/actpages.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uiart.h"

// --- lists

static void ListLineProc(const FrameMsg & msg) {
    constexpr f32 INSET = 3;
    if (msg.id == FrameMsgClassQuery::ID)
        msg.Data<FrameMsgClassQuery>().baseProc = CtlTextProc;
    else if (msg.id == FrameMsgInsets::ID)
        msg.Data<FrameMsgInsets>().insets = {INSET, INSET, INSET, INSET};
    else
        FrameCallBaseProc(msg);
}

namespace {

class CAccountContent final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefDlgProc; }

private:
    enum ChildCode : u32 {
        CHILD_CHAPTERS_LABEL,
        CHILD_CHAPTERS,
        CHILD_EXTRAS_LABEL,
        CHILD_EXTRAS,
        CHILD_STORE = 5,
        CHILD_BILLING,
        CHILD_CAMPAIGNS,
    };
    struct EnumParam {
        CAccountContent * self;
        u32 list;
    };

    void OnCreate(FrameParam) override;
    void AddLine(u32 list, const CodedChar * text) {
        const FrameId page = CtlViewGetPage(Child(list));
        CtlFrameListAddItem(page, FRAME_STYLE_NONE, m_lineCount++, ListLineProc, text);
    }
    // Returns whether the account owns anything of the table.
    bool AddOwnedContent(u32 list, ConstContentTable table);
    void AddOwnedFeatures();
    bool IsEmpty(u32 list) const { return CtlFrameListIsEmpty(CtlViewGetPage(Child(list))); }
    void OpenStore() { Notify(StoreOpenRequested{}); }
    void OpenBilling() { UiOpenUrlId(31); }

    u32 m_lineCount = 0;
};

}  // namespace

void CAccountContent::OnCreate(FrameParam) {
    constexpr CtlViewPage LIST_PAGE = {.styles = FRAME_STYLE_NONE, .proc = CtlFrameListProc};
    const auto MakeListChild = [&](u32 code, const char16_t * name) -> UiChild {
        return {.code = code,
                .name = name,
                .proc = UiCtlViewProc,
                .styles = CTLVIEW_STYLE_SCROLL_RIGHT,
                .param = &LIST_PAGE};
    };
    const UiChild children[] = {
        {CHILD_CAMPAIGNS, u"Campaigns", ActCampaignsProc},
        {CHILD_CHAPTERS_LABEL, u"TextMajor", UiCtlLabelProc, TextId{126}},
        MakeListChild(CHILD_CHAPTERS, u"ListMajor"),
        {CHILD_EXTRAS_LABEL, u"TextMinor", UiCtlLabelProc, TextId{127}},
        MakeListChild(CHILD_EXTRAS, u"ListMinor"),
        GcIsBilledByHour() ? UiChild{CHILD_BILLING, u"ChinaBilling", CtlTextMlProc, TextId{59769}}
                           : UiChild{CHILD_STORE, u"TextStore", CtlTextMlProc, TextId{53716}},
    };
    if (!CreateChildren(children, u"ActEdContent")) return;
    for (const u32 list : {CHILD_CHAPTERS, CHILD_EXTRAS}) FrameSubclass(Child(list), UiCtlPanelSkinProc);
    HandleChild<LinkClicked>(CHILD_STORE, &CAccountContent::OpenStore);
    HandleChild<LinkClicked>(CHILD_BILLING, &CAccountContent::OpenBilling);

    constexpr TextId TEXT_ONLY_BONUS{125}, TEXT_NO_EXTRAS{124}, TEXT_BILLED{59770}, TEXT_TRIAL{82857},
        TEXT_TEMPORARY{91381}, TEXT_NO_CHAPTER{123};
    constexpr u32 FEATURE_TRIAL = 68, FEATURE_TEMPORARY = 70;
    const bool hasChapter = AddOwnedContent(CHILD_CHAPTERS, CONTENT_MAJOR);
    AddOwnedContent(CHILD_EXTRAS, CONTENT_MINOR);
    const bool hasBonus = AddOwnedContent(CHILD_EXTRAS, CONTENT_BONUS);
    AddOwnedFeatures();
    if (hasBonus && !hasChapter) AddLine(CHILD_CHAPTERS, TextEncode(TEXT_ONLY_BONUS));
    if (IsEmpty(CHILD_CHAPTERS))
        AddLine(CHILD_CHAPTERS, TextEncode(GcIsBilledByHour()                            ? TEXT_BILLED
                                           : GcGetAccountFeatureCount(FEATURE_TRIAL)     ? TEXT_TRIAL
                                           : GcGetAccountFeatureCount(FEATURE_TEMPORARY) ? TEXT_TEMPORARY
                                                                                         : TEXT_NO_CHAPTER));
    if (IsEmpty(CHILD_EXTRAS)) AddLine(CHILD_EXTRAS, TextEncode(TEXT_NO_EXTRAS));
    FrameSubclass(Id(), ActDecorProc, ACT_DECOR_SECOND_IMAGE);
}

bool CAccountContent::AddOwnedContent(u32 list, ConstContentTable table) {
    const ConstContentAccount account = {static_cast<u32>(GcGetAccountTerritory()), GcGetAccountType(),
                                         GcGetAccessMask(), GcGetAccessMask2()};
    EnumParam enumParam = {this, list};
    // True if the account owns any row of the table.
    return ConstContentFeatureEnum(
        table, account,
        [](const ConstContent & content, void * param) {
            const auto & [self, targetList] = *static_cast<EnumParam *>(param);
            // With this access, the account has something else instead.
            const bool isOwned = !(content.alternativeAccess2 & GcGetAccessMask2());
            self->AddLine(targetList,
                          TextEncode(isOwned ? content.ownedText : content.alternativeText,
                                     {{TEXT_CODED1, TextEncode(ConstChapterGetName(content.chapter))}}));
            return isOwned;
        },
        &enumParam);
}

void CAccountContent::AddOwnedFeatures() {
    constexpr TextId TEXT_WITH_COUNT{120};
    for (u32 feature = 1; feature <= ACCOUNT_FEATURES; ++feature) {
        const u32 count = GcGetAccountFeatureCount(feature);
        const ConstAccountFeature & featureRow = ConstContentFeatureGet(feature);
        if (!count || featureRow.nameText == TEXT_NONE) continue;
        const CodedChar * name = TextEncode(featureRow.nameText);
        AddLine(CHILD_EXTRAS, featureRow.isCounted
                                  ? TextEncode(TEXT_WITH_COUNT, {{TEXT_NUM1, count}, {TEXT_CODED1, name}})
                                  : name);
    }
}

void ActContentProc(const FrameMsg & msg) { UiCtlInstanceProc<CAccountContent>(msg); }

// --- campaigns

namespace {

class COwnedCampaigns final : public UiCtlInstance {
private:
    static constexpr u32 CHILD_TITLE = 0, CHILD_NAMES = 1;
    static constexpr f32 EMBLEM_SIZE = 64, NAME_WIDTH = 120;

    void OnCreate(FrameParam) override {
        constexpr TextId TEXT_TITLE{53526};
        static constexpr struct {
            u32 id;
            u32 emblemFile;
            TextId name;
        } CAMPAIGNS[] = {{1, 164429, TextId{91}},
                         {2, 164431, TextId{92}},
                         {3, 205456, TextId{51763}},
                         {4, 326477, TextId{57877}}};
        FrameSetTextStyle(
            FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_TITLE, CtlTextProc, TextEncode(TEXT_TITLE)),
            CONST_STYLE_HEADER_1);
        for (const auto & campaign : CAMPAIGNS) {
            if (!(GcGetCampaignMask() >> campaign.id & 1)) continue;
            m_emblemFiles[m_campaignCount++] = campaign.emblemFile;
            // The names have the child codes 1, 2 and so on.
            FrameSetTextStyle(FrameCreate(Id(), CTLTEXT_STYLE_MIDDLE, m_campaignCount, CtlTextProc,
                                          TextEncode(campaign.name)),
                              CONST_STYLE_EMPHASIS);
        }
        if (!m_campaignCount) FrameShow(Id(), false);
        FrameSubclass(Id(), UiCtlPanelSkinProc, UI_PANEL_RIM);
    }
    f32 GetGap() const { return FrameGetFontHeight(Id()) / 2; }
    Rect2f GetEmblemRect(u32 index, f32 height) const {
        const f32 top = height - FrameCalcSize(Child(CHILD_TITLE), {}).y - 2 * GetGap() -
                        static_cast<f32>(index) * (EMBLEM_SIZE + GetGap());
        return {GetGap(), top - EMBLEM_SIZE, GetGap() + EMBLEM_SIZE, top};
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        // With a height of 0, the coordinates of the next emblem are negative heights.
        msg.size = {3 * GetGap() + EMBLEM_SIZE + NAME_WIDTH, -GetEmblemRect(m_campaignCount, 0).y1};
    }
    void OnSize(const FrameMsgSize & msg) override {
        FrameSetRect(Child(CHILD_TITLE), {GetGap(), GetEmblemRect(0, msg.size.y).y1 + GetGap()},
                     {0, 0});  // the size of its text
        for (u32 i = 0; i < m_campaignCount; ++i) {
            const Rect2f emblemRect = GetEmblemRect(i, msg.size.y);
            FrameSetRect(Child(CHILD_NAMES + i), {emblemRect.x1 + GetGap(), emblemRect.y0},
                         {NAME_WIDTH, EMBLEM_SIZE});
        }
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (!draw.Has(FRAME_LAYER_FACE)) return;
        for (u32 i = 0; i < m_campaignCount; ++i)
            UiArtDraw(Id(), GetEmblemRect(i, draw.size.y), SkinStretched(m_emblemFiles[i], {64, 64}),
                      FRAME_LAYER_FACE);
    }

    u32 m_emblemFiles[4] = {};
    u32 m_campaignCount = 0;
};

}  // namespace

void ActCampaignsProc(const FrameMsg & msg) { UiCtlInstanceProc<COwnedCampaigns>(msg); }
