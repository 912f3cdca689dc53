// The factions page: reputation with each faction. Three of them are hidden until the character has met them.
#include "engine/controls/ctltext.h"
#include "qv/char/chclistat.h"
#include "qv/const/constchar.h"
#include "qv/mission/mscli.h"
#include "qv/ui/game/attributes/attribart.h"
#include "qv/ui/game/attributes/attribpages.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uitip.h"

namespace {

// One entry of FACTIONS. The index in that table is the faction number, and it also selects the
// icon, the name and the list item, so all of these must keep the same order.
struct Faction {
    CharStat balanceStat;
    CharStat totalStat;
    u32 (*getMaxBalance)();
    TextId tipText;  // %num1%: the total
};
constexpr Faction FACTIONS[CHAR_FACTION_KINDS] = {
    {CHAR_STAT_FACTION_A, CHAR_STAT_FACTION_A_TOTAL, CharCliGetFactionMaxA, TextId{695}},
    {CHAR_STAT_FACTION_B, CHAR_STAT_FACTION_B_TOTAL, CharCliGetFactionMaxB, TextId{696}},
    {CHAR_STAT_REWARD_POINTS, CHAR_STAT_REWARD_POINTS_TOTAL, CharCliGetFactionMaxC, TextId{27708}},
    {CHAR_STAT_FACTION_D, CHAR_STAT_FACTION_D_TOTAL, CharCliGetFactionMaxD, TextId{95124}}};
// An index into FACTIONS, here the reward points entry. It must be changed if the table is
// reordered.
constexpr u32 ALWAYS_SHOWN_FACTION = 2;

class CFactionTip final : public UiTipContent {
public:
    // Keeping a reference is enough, because FACTIONS exists as long as the program runs. The
    // index is not checked here; CFactionRow checks it before it sets the tip.
    explicit CFactionTip(uptr faction) : m_faction(FACTIONS[faction]) {}
    const CodedChar * GetCodedText() override {
        return TextEncode(m_faction.tipText, {{TEXT_NUM1, CharCliStatGet(m_faction.totalStat)}});
    }
    void Subscribe(FrameId tip) override { FrameSubscribe<StatChanged>(tip); }
    // The text contains the total alone, so a change of the balance does not affect it.
    bool OnMsg(const FrameMsg & msg) override {  // returns whether the text has changed
        return msg.Is<StatChanged>() && msg.Data<StatChanged>().stat == m_faction.totalStat;
    }

private:
    const Faction & m_faction;
};

// Draws one faction icon without needing an object: the faction number is kept in the frame's own
// parameter, written on creation and read back when drawing.
void FactionIconProc(const FrameMsg & msg) {  // createParam: u32, the faction
    constexpr Coord2f ICON_SIZE = {32, 32};
    switch (msg.id) {
    case FrameMsgCreate::ID:
        *msg.param = msg.Data<FrameMsgCreate>().param.ValueOr(0u);
        FrameIgnoreMouse(msg.frame);
        break;
    // Answers with a fixed size and returns, so the base does not get to measure. Creation and
    // drawing do go on to the base.
    case FrameMsgMeasure::ID: msg.Data<FrameMsgMeasure>().size = ICON_SIZE; return;
    case FrameMsgDraw::ID:
        if (msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_IMAGE))
            UiArtDraw(msg.frame, msg.Data<FrameMsgDraw>().clientRect, ATTRIB_ART_FACTIONS[*msg.param],
                      FRAME_LAYER_IMAGE);
        break;
    }
    FrameCallBaseProc(msg);
}

class CFactionRow final : public AttribRow {
    void OnCreate(FrameParam param) override {
        // Must come first: it creates the name and the bar that are filled below.
        AttribRow::OnCreate(param);
        // The range check protects the lookups in FACTIONS. A row that fails it gets no icon, tip
        // or listeners.
        if (!VERIFY(param.Is<u32>() && *param.As<u32>() < CHAR_FACTION_KINDS)) return;
        m_faction = *param.As<u32>();
        FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_ICON, FactionIconProc, param);
        CtlTextSetCodedText(Child(CHILD_NAME), TextEncode(ConstCharGetFactionName(m_faction)));
        const UiTipSource source = {[](uptr faction) -> std::unique_ptr<UiTipContent> {
                                        return std::make_unique<CFactionTip>(faction);
                                    },
                                    m_faction};
        FrameSetTip(Id(), FRAME_STYLE_NONE, UiTipFactoryProc, &source, sizeof source);
        FrameSetTipPlacement(Id(), FRAME_TIP_LEFT | FRAME_TIP_TOP, FRAME_TIP_LEFT | FRAME_TIP_BOTTOM);
        Listen<StatChanged>(&CFactionRow::OnStatChanged);
        Listen<FactionMaxAChanged>(&CFactionRow::Refresh);
        Listen<FactionMaxBChanged>(&CFactionRow::Refresh);
        Listen<FactionMaxCChanged>(&CFactionRow::Refresh);
        Listen<FactionMaxDChanged>(&CFactionRow::Refresh);
        Refresh();
    }
    // The bar shows the balance, not the total, so other stats are ignored. Changes of the maximum
    // arrive as separate events, which call Refresh directly.
    void OnStatChanged(const StatChanged & changed) {
        if (changed.stat == FACTIONS[m_faction].balanceStat) Refresh();
    }
    void Refresh() {
        constexpr TextId TEXT_BALANCE{31262};  // %num1% of %num2%
        const u32 balance = CharCliStatGet(FACTIONS[m_faction].balanceStat),
                  maxBalance = FACTIONS[m_faction].getMaxBalance();
        // The maximum differs per faction and can change while the row exists, so it is fetched
        // again each time together with the balance.
        CtlProgressSetMax(Child(CHILD_BAR), maxBalance);
        CtlProgressSetValue(Child(CHILD_BAR), balance);
        CtlProgressSetCodedText(Child(CHILD_BAR),
                                TextEncode(TEXT_BALANCE, {{TEXT_NUM1, balance}, {TEXT_NUM2, maxBalance}}));
    }

    u32 m_faction = 0;
};

class CFactionsPage final : public UiCtlInstance {
    static constexpr u32 CHILD_LIST = 0;

    void OnCreate(FrameParam) override {
        const FrameId list = AttribListCreate(Id(), CHILD_LIST);
        // The number serves both as the item's code in the list and as the row's createParam.
        for (u32 faction = 0; faction < CHAR_FACTION_KINDS; ++faction)
            CtlFrameListAddItem(list, FRAME_STYLE_NONE, faction, UiCtlInstanceProc<CFactionRow>, &faction);
        // Moves the row that is always shown to the front. Its item code stays 2, so RefreshRows
        // can still address it by faction number.
        CtlFrameListMoveItem(list, ALWAYS_SHOWN_FACTION, CTLFRAMELIST_FIRST);
        Listen<StatChanged>(&CFactionsPage::OnStatChanged);
        // Runs after the rows are added and moved, because it also updates the separators, which
        // depend on the final order.
        RefreshRows();
    }
    // Visibility depends on totals, so changes of a balance are ignored. The loop ends at the
    // first match, as one refresh covers all rows.
    void OnStatChanged(const StatChanged & changed) {
        for (const Faction & faction : FACTIONS)
            if (changed.stat == faction.totalStat) return RefreshRows();
    }
    // Rows are revealed together, not one by one. If faction 0 has a total of 500 and the others
    // 0, all four rows appear; if the totals of 0, 1 and 3 are all 0, only row 2 does, unless the
    // current map belongs to the world tested here. The total of row 2 is left out of the test,
    // since it says nothing about the others.
    void RefreshRows() {
        constexpr u32 FACTIONS_WORLD = 2;
        bool areAllShown = MissionCliGetMapWorld() == FACTIONS_WORLD;
        for (u32 faction = 0; faction < CHAR_FACTION_KINDS; ++faction)
            areAllShown |= faction != ALWAYS_SHOWN_FACTION && CharCliStatGet(FACTIONS[faction].totalStat);
        for (u32 faction = 0; faction < CHAR_FACTION_KINDS; ++faction)
            CtlFrameListShowItem(Child(CHILD_LIST), faction, faction == ALWAYS_SHOWN_FACTION || areAllShown);
        // Showing and hiding changes which row is the first or last visible one.
        AttribListUpdateSeparators(Child(CHILD_LIST));
    }
};

}  // namespace

void AttribFactionsPageProc(const FrameMsg & msg) { UiCtlInstanceProc<CFactionsPage>(msg); }
