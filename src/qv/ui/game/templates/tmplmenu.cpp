#include "qv/ui/game/templates/tmplmenu.h"
#include "qv/mission/mscli.h"
#include "qv/ui/game/controls/gmiconbtn.h"
#include "qv/ui/game/templates/tmplart.h"
#include "qv/ui/uievents.h"
#include "qv/ui/uitip.h"

namespace {

class CIcon final : public GmMenuIcon<TMPL_ART_MENU> {
    u32 GetCell(uptr icon, bool isOpen) override { return 2 * static_cast<u32>(icon) + isOpen; }
};

// Dialogs of GM_WINDOW_TEMPLATE; the codes are for equipment, those for skills follow each. MANAGE is for both.
enum Dialog : u32 {
    DIALOG_CODE = 0,
    DIALOG_LOAD = 2,
    DIALOG_MANAGE = 4,
    DIALOG_SAVE = 5,
};
enum MenuEntry : u32 {
    ENTRY_CODE,
    ENTRY_LOAD,
    ENTRY_MANAGE,
    ENTRY_SAVE,
};

class CMenu final : public UiCtlInstance {
public:
    void SetAgent(u32 agent) {
        if (CtlSetIfChanged(&m_agent, agent)) RefillMenu();
    }
    void SetType(TemplateType type) {
        if (CtlSetIfChanged(&m_type, type)) RefillMenu();
    }

private:
    static constexpr u32 CHILD_MENU = 0;

    void OnCreate(FrameParam) override {
        constexpr TextId TEXT_TEMPLATES{54203};
        const UiDropMenuIcon icon = {UiCtlInstanceProc<CIcon>, TMPL_MENU_BUTTON};
        FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_MENU, UiCtlDropMenuProc, &icon);
        const FrameId button = UiCtlDropMenuGetBtn(Child(CHILD_MENU));
        FrameSetTipPlacement(button, FRAME_TIP_TOP | FRAME_TIP_LEFT, FRAME_TIP_BOTTOM | FRAME_TIP_RIGHT);
        UiTipSet(button, TextEncode(TEXT_TEMPLATES));
        HandleChild<MenuOpened>(CHILD_MENU, &CMenu::FillMenu);
        HandleChild(CHILD_MENU, &CMenu::OnEntryChosen);
        // The menu disables dialogs that are already open.
        Listen<TemplateClose>(&CMenu::RefillMenu);
        Listen<TemplateLoad>(&CMenu::RefillMenu);
        Listen<TemplateManage>(&CMenu::RefillMenu);
        Listen<TemplateSave>(&CMenu::RefillMenu);
        Listen<TemplateCode>(&CMenu::RefillMenu);
    }
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = FrameCalcSize(Child(CHILD_MENU), msg.limit); }

    void RefillMenu() { UiCtlDropMenuRefill(Child(CHILD_MENU)); }

    void AddEntry(MenuEntry entry, TmplMenuIcon icon, TextId text, u32 dialog) {
        const auto query = FrameQueryAll(IsTemplateOpen{dialog});
        // Builds can only be changed in outposts.
        const bool isLoadForbidden = entry == ENTRY_LOAD && MissionCliGetMap() == MISSION_MAP_GAME;
        UiCtlDropMenuAddEntry(Child(CHILD_MENU), {.value = entry,
                                                  .icon = {UiCtlInstanceProc<CIcon>, icon},
                                                  .text = TextEncode(text),
                                                  .isEnabled = !query.isOpen && !isLoadForbidden});
    }
    void FillMenu() {
        constexpr TextId TEXT_LOAD{54455}, TEXT_SAVE{54457}, TEXT_MANAGE{54456}, TEXT_CODE{59953};
        const bool hasType = m_type < TEMPLATE_NONE, hasAgent = hasType && m_agent;
        // The dialog for skills follows the one for equipment.
        const u32 skillDialogOffset = m_type == TEMPLATE_SKILLS;
        if (hasType) AcctCliTemplateLoad(m_type);
        if (hasAgent) AddEntry(ENTRY_LOAD, TMPL_MENU_LOAD, TEXT_LOAD, DIALOG_LOAD + skillDialogOffset);
        if (hasAgent) AddEntry(ENTRY_SAVE, TMPL_MENU_SAVE, TEXT_SAVE, DIALOG_SAVE + skillDialogOffset);
        AddEntry(ENTRY_MANAGE, TMPL_MENU_MANAGE, TEXT_MANAGE, DIALOG_MANAGE);
        if (hasType) AddEntry(ENTRY_CODE, TMPL_MENU_CODE, TEXT_CODE, DIALOG_CODE + skillDialogOffset);
    }
    void OnEntryChosen(const MenuChosen & chosen) {
        switch (chosen.value) {
        case ENTRY_CODE:
            return FrameBroadcast(
                TemplateCode{.agent = m_agent, .type = m_type, .code = u"", .name = nullptr});
        case ENTRY_LOAD: return FrameBroadcast(TemplateLoad{m_type, m_agent});
        case ENTRY_MANAGE: return FrameBroadcast(TemplateManage{m_type});
        case ENTRY_SAVE:
            return FrameBroadcast(TemplateSave{.type = m_type, .agent = m_agent, .build = nullptr});
        }
    }

    u32 m_agent = 0;
    TemplateType m_type = TEMPLATE_NONE;
};

}  // namespace

void TmplMenuProc(const FrameMsg & msg) { UiCtlInstanceProc<CMenu>(msg); }
void TmplMenuSetAgent(FrameId menu, u32 agent) { CtlCall(menu, &CMenu::SetAgent, agent); }
void TmplMenuSetType(FrameId menu, TemplateType type) { CtlCall(menu, &CMenu::SetType, type); }
