// The titles page: the character's titles, with a check box to display one of them below the name.
#include "engine/controls/ctltext.h"
#include "qv/char/chcli.h"
#include "qv/char/chclititle.h"
#include "qv/const/constchar.h"
#include "qv/mission/mscli.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/game/attributes/attribpages.h"
#include "qv/ui/uitip.h"
#include <algorithm>

namespace {

constexpr u32 MAX_PERMILLE = 1000;

bool IsPlayerFemale() {
    const CharClass * player = CharCliPlayerGetClassData(MissionCliGetPlayerId());
    return player && CharCliAppearanceGetSlot(CHAR_APPEARANCE_SEX, player->appearance);
}
bool IsComplete(const TitleRecord & title) { return title.nextTierPoints == TITLE_NO_POINTS; }

struct Progress {  // from the current tier to the next
    u32 value;
    u32 maxValue;
    f32 GetFraction() const { return static_cast<f32>(value) / static_cast<f32>(maxValue); }
};
Progress GetProgress(const TitleRecord & title) {
    if (title.flags & TITLE_IN_PERMILLE) return {std::min(title.points, MAX_PERMILLE), MAX_PERMILLE};
    if (IsComplete(title)) return {1, 1};
    const u32 maxValue = title.nextTierPoints - title.tierPoints;
    return {std::min(title.points - title.tierPoints, maxValue), maxValue};
}

// --- tips

class CTitleTip final : public UiTipContent {
public:
    explicit CTitleTip(uptr title) : m_title(static_cast<u32>(title)) {}
    const CodedChar * GetCodedText() override;
    void Subscribe(FrameId tip) override { FrameSubscribe<TitleChanged>(tip); }
    bool OnMsg(const FrameMsg & msg) override {  // returns whether the text has changed
        return msg.Is<TitleChanged>() && msg.Data<TitleChanged>().title == m_title;
    }

private:
    u32 m_title;
};

const CodedChar * CTitleTip::GetCodedText() {
    constexpr TextId TEXT_COMPLETED{27531};  // %str1%: the tier, %str2%: the title
    constexpr TextId TEXT_SHOWN_FROM{32619};
    const TitleRecord * title = CharCliTitleGet(m_title);
    if (!title) return TextEncode(ConstTitleGetName(m_title));
    if (IsComplete(*title))
        return TextEncode(TEXT_COMPLETED, {{TEXT_CODED1, CharCliTitleTierName(title->tier, IsPlayerFemale())},
                                           {TEXT_CODED2, TextEncode(ConstTitleGetName(m_title))}});
    const CodedChar * text = TextEncodeFromCoded(
        title->name, {{TEXT_CODED1, CharCliTitleTierName(title->nextTier, IsPlayerFemale())},
                      {TEXT_CODED2, CharCliTitleFormatPoints(title->flags, title->nextTierPoints)}});
    if (!title->tierPoints || title->tier >= title->firstShownTier) return text;
    return TextAppend(TextAppend(text, TEXT_PARAGRAPH), TEXT_SHOWN_FROM,
                      {{TEXT_CODED1, CharCliTitleTierName(title->firstShownTier, IsPlayerFemale())}});
}

// --- row

class CTitleRow final : public AttribRow {
    void OnCreate(FrameParam param) override {
        constexpr Coord2f TIP_OFFSET = {32, 0};
        AttribRow::OnCreate(param);
        if (!VERIFY(param.Is<u32>())) return;
        m_title = *param.As<u32>();
        FrameSetUserData(Id(), m_title);
        FrameCreate(Id(), CTLBTN_STYLE_TOGGLE | CTLBTN_STYLE_ON_PRESS, CHILD_ICON, UiCtlBtnProc);
        const UiTipSource source = {
            [](uptr title) -> std::unique_ptr<UiTipContent> { return std::make_unique<CTitleTip>(title); },
            m_title};
        FrameSetTip(Id(), FRAME_STYLE_NONE, UiTipFactoryProc, &source, sizeof source);
        FrameSetTipPlacement(Id(), FRAME_TIP_LEFT | FRAME_TIP_TOP, FRAME_TIP_LEFT | FRAME_TIP_BOTTOM,
                             TIP_OFFSET);
        HandleChild(CHILD_ICON, &CTitleRow::OnCheckBox);
        Listen<TitleChanged>(&CTitleRow::OnTitleChanged);
        Listen<DisplayedTitleChanged>(&CTitleRow::OnDisplayedTitleChanged);
        Refresh();
    }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        if (mouse.button == FRAME_BUTTON_LEFT && !mouse.isDoubleClick && FrameIsShown(Child(CHILD_ICON)))
            CtlBtnClick(Child(CHILD_ICON));
    }
    void OnCheckBox() {
        const bool isRequested = CtlBtnIsChecked(Child(CHILD_ICON));
        if (isRequested)
            CharCliTitleSetDisplayed(m_title);
        else
            CharCliTitleClearDisplayed();
        CtlBtnSetChecked(Child(CHILD_ICON), !isRequested);  // changes when the server confirms it
    }
    void OnTitleChanged(const TitleChanged & changed) {
        if (changed.title == m_title) Refresh();
    }
    void OnDisplayedTitleChanged(const DisplayedTitleChanged & changed) {
        if (changed.player == MissionCliGetPlayerId()) Refresh();
    }
    void Refresh();

    u32 m_title = CONST_TITLES;
};

void CTitleRow::Refresh() {
    constexpr TextId TEXT_PROGRESS{32924};  // %num1% of %num2%
    constexpr TextId TEXT_NO_TIER{30909};   // %str1%: the title
    const TitleRecord * title = CharCliTitleGet(m_title);
    if (!title) return;
    const bool canDisplay = title->tier >= title->firstShownTier;
    // Displayed titles are known by their tier.
    CtlBtnSetChecked(Child(CHILD_ICON),
                     CharCliPlayerGetDisplayedTitle(MissionCliGetPlayerId()) == title->tier);
    FrameEnable(Child(CHILD_ICON), canDisplay);
    FrameShow(Child(CHILD_ICON), canDisplay);

    const Progress progress = GetProgress(*title);
    CtlProgressSetMax(Child(CHILD_BAR), progress.maxValue);
    CtlProgressSetValue(Child(CHILD_BAR), progress.value);
    const bool showsNextTier = (title->flags & (TITLE_IN_PERMILLE | TITLE_SHOWS_NEXT)) == TITLE_SHOWS_NEXT;
    const u32 nextPoints = IsComplete(*title) ? title->tierPoints : title->nextTierPoints;
    const CodedChar * points =
        showsNextTier ? TextEncode(TEXT_PROGRESS, {{TEXT_NUM1, title->points}, {TEXT_NUM2, nextPoints}})
                      : CharCliTitleFormatPoints(title->flags, title->points);
    CtlProgressSetCodedText(Child(CHILD_BAR), TextEncodeFromCoded(title->label, {{TEXT_CODED1, points}}));

    const TitleTier * tier = CharCliTitleTierGet(title->tier);
    CtlTextSetCodedText(
        Child(CHILD_NAME),
        tier && tier->rank
            ? CharCliTitleTierName(title->tier, IsPlayerFemale(), TITLE_NAME_AND_RANK)
            : TextEncode(TEXT_NO_TIER, {{TEXT_CODED1, TextEncode(ConstTitleGetName(m_title))}}));
}

// --- page

// Order: completed titles, then by rank with unranked ones last, then by progress to the next tier.
bool IsTitleAfter(FrameId a, FrameId b) {
    struct SortKey {
        bool isIncomplete;
        u32 category;
        i64 rank;
        f32 progress;
        auto operator<=>(const SortKey &) const = default;
    };
    constexpr u32 CATEGORY_UNRANKED = 2, CATEGORY_NO_TIER = 3;  // lower ones: 0 and TITLE_IN_PERMILLE
    const auto getSortKey = [](FrameId row) -> SortKey {
        const TitleRecord * title = CharCliTitleGet(static_cast<u32>(FrameGetUserData(row)));
        const TitleTier * tier = title ? CharCliTitleTierGet(title->tier) : nullptr;
        if (!tier) return {.isIncomplete = true, .category = CATEGORY_NO_TIER, .rank = 0, .progress = 0};
        return {.isIncomplete = !IsComplete(*title),
                .category = !tier->rank ? CATEGORY_UNRANKED : title->flags & TITLE_IN_PERMILLE,
                .rank = -i64{tier->rank},
                .progress = -GetProgress(*title).GetFraction()};
    };
    return getSortKey(a) > getSortKey(b);
}

class CTitlesPage final : public UiCtlInstance {
    static constexpr u32 CHILD_LIST = 0;

    void OnCreate(FrameParam) override {
        AttribListCreate(Id(), CHILD_LIST, IsTitleAfter);
        u32 cursor = 0;
        for (i32 title; (title = CharCliTitleNext(&cursor)) >= 0;) AddRow(static_cast<u32>(title));
        AttribListUpdateSeparators(Child(CHILD_LIST));
        Listen<TitleChanged>(&CTitlesPage::OnTitleChanged);
    }
    void AddRow(u32 title) {
        CtlFrameListAddItem(Child(CHILD_LIST), FRAME_STYLE_NONE, title, UiCtlInstanceProc<CTitleRow>, &title);
        CtlFrameListResortItem(Child(CHILD_LIST), title);
    }
    void OnTitleChanged(const TitleChanged & changed) {
        const TitleRecord * title = CharCliTitleGet(changed.title);
        if (CtlFrameListGetItemFrameId(Child(CHILD_LIST), changed.title))
            CtlFrameListResortItem(Child(CHILD_LIST), changed.title);
        else if (title && title->points)
            AddRow(changed.title);
        AttribListUpdateSeparators(Child(CHILD_LIST));
    }
};

}  // namespace

void AttribTitlesPageProc(const FrameMsg & msg) { UiCtlInstanceProc<CTitlesPage>(msg); }
