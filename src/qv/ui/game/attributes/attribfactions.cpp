// How the character stands with each faction. Three of them matter to nobody who has not met them.
#include "engine/controls/ctltext.h"
#include "qv/char/chclistat.h"
#include "qv/const/constchar.h"
#include "qv/mission/mscli.h"
#include "qv/ui/game/attributes/attribart.h"
#include "qv/ui/game/attributes/attribpages.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uitip.h"

namespace {

struct Faction {
    CharStat stat;  // points to spend
    CharStat total;
    u32 (*most)();
    TextId tip;  // %num1% in all
};
constexpr Faction FACTIONS[CHAR_FACTION_KINDS] = {
    {CHAR_STAT_FACTION_A, CHAR_STAT_FACTION_A_TOTAL, CharCliGetFactionMaxA, TextId{695}},
    {CHAR_STAT_FACTION_B, CHAR_STAT_FACTION_B_TOTAL, CharCliGetFactionMaxB, TextId{696}},
    {CHAR_STAT_FACTION_C, CHAR_STAT_FACTION_C_TOTAL, CharCliGetFactionMaxC, TextId{27708}},
    {CHAR_STAT_FACTION_D, CHAR_STAT_FACTION_D_TOTAL, CharCliGetFactionMaxD, TextId{95124}}};
constexpr u32 ALWAYS_SHOWN = 2;

class CFactionTip final : public UiTipContent {
public:
    explicit CFactionTip(uptr faction) : m_faction(FACTIONS[faction]) {}
    const CodedChar * GetCodedText() override {
        return TextEncode(m_faction.tip, {{TEXT_NUM1, CharCliStatGet(m_faction.total)}});
    }
    void Subscribe(FrameId tip) override { FrameSubscribe<StatChanged>(tip); }
    bool OnMsg(const FrameMsg & msg) override {
        return msg.Is<StatChanged>() && msg.Data<StatChanged>().stat == m_faction.total;
    }

private:
    const Faction & m_faction;
};

void IconProc(const FrameMsg & msg) {  // createParam: the faction, a u32
    switch (msg.id) {
    case FrameMsgCreate::ID:
        *msg.param = msg.Data<FrameMsgCreate>().param.Or(0u);
        FrameIgnoreMouse(msg.frame);
        break;
    case FrameMsgMeasure::ID: msg.Data<FrameMsgMeasure>().size = {32, 32}; return;
    case FrameMsgDraw::ID:
        if (msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_IMAGE))
            UiArtDraw(msg.frame, msg.Data<FrameMsgDraw>().client, ATTRIB_ART_FACTIONS[*msg.param],
                      FRAME_LAYER_IMAGE);
        break;
    }
    FrameCallBaseProc(msg);
}

class CFactionRow final : public AttribRow {
    void OnCreate(FrameParam param) override {
        AttribRow::OnCreate(param);
        if (!VERIFY(param.Is<u32>() && *param.As<u32>() < CHAR_FACTION_KINDS)) return;
        m_kind = *param.As<u32>();
        FrameCreate(Id(), 0, CHILD_MARK, IconProc, param);
        CtlTextSetCodedText(Child(CHILD_NAME), TextEncode(ConstCharGetFactionName(m_kind)));
        const UiTipSource source = {
            [](uptr kind) -> std::unique_ptr<UiTipContent> { return std::make_unique<CFactionTip>(kind); },
            m_kind};
        FrameSetTip(Id(), 0, UiTipFactoryProc, &source, sizeof source);
        FrameSetTipPlacement(Id(), FRAME_TIP_LEFT | FRAME_TIP_TOP, FRAME_TIP_LEFT | FRAME_TIP_BOTTOM);
        Listen<StatChanged>(&CFactionRow::OnStat);
        Listen<FactionMaxAChanged>(&CFactionRow::Refresh);
        Listen<FactionMaxBChanged>(&CFactionRow::Refresh);
        Listen<FactionMaxCChanged>(&CFactionRow::Refresh);
        Listen<FactionMaxDChanged>(&CFactionRow::Refresh);
        Refresh();
    }
    void OnStat(const StatChanged & changed) {
        if (changed.stat == FACTIONS[m_kind].stat) Refresh();
    }
    void Refresh() {
        constexpr TextId TEXT_OF{31262};  // %num1% of %num2%
        const u32 value = CharCliStatGet(FACTIONS[m_kind].stat), most = FACTIONS[m_kind].most();
        CtlProgressSetMax(Child(CHILD_BAR), most);
        CtlProgressSetValue(Child(CHILD_BAR), value);
        CtlProgressSetCodedText(Child(CHILD_BAR),
                                TextEncode(TEXT_OF, {{TEXT_NUM1, value}, {TEXT_NUM2, most}}));
    }

    u32 m_kind = 0;
};

class CFactionsPage final : public UiCtlInstance {
    static constexpr u32 CHILD_LIST = 0;

    void OnCreate(FrameParam) override {
        const FrameId list = AttribListCreate(Id(), CHILD_LIST);
        for (u32 kind = 0; kind < CHAR_FACTION_KINDS; ++kind)
            CtlFrameListAddItem(list, 0, kind, UiCtlInstanceProc<CFactionRow>, &kind);
        CtlFrameListMoveItem(list, ALWAYS_SHOWN, CTLFRAMELIST_FIRST);
        Listen<StatChanged>(&CFactionsPage::OnStat);
        ShowRows();
    }
    void OnStat(const StatChanged & changed) {
        for (const Faction & faction : FACTIONS)
            if (changed.stat == faction.total) return ShowRows();
    }
    void ShowRows() {
        constexpr u32 THEIR_WORLD = 2;
        bool areShown = MissionCliGetMapWorld() == THEIR_WORLD;
        for (u32 kind = 0; kind < CHAR_FACTION_KINDS; ++kind)
            areShown |= kind != ALWAYS_SHOWN && CharCliStatGet(FACTIONS[kind].total);
        for (u32 kind = 0; kind < CHAR_FACTION_KINDS; ++kind)
            CtlFrameListShowItem(Child(CHILD_LIST), kind, kind == ALWAYS_SHOWN || areShown);
        AttribRowsMarkEdges(Child(CHILD_LIST));
    }
};

}  // namespace

void AttribFactionsPageProc(const FrameMsg & msg) { UiCtlInstanceProc<CFactionsPage>(msg); }
