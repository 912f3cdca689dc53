// Input of the game view: keys and mouse events that no window consumes, and what is dropped on the world.
#include "qv/agentview/avchar.h"
#include "qv/agentview/avobject.h"
#include "qv/char/chclihero.h"
#include "qv/char/chclimove.h"
#include "qv/char/chcliskill.h"
#include "qv/chat/chat.h"
#include "qv/cinematic/cicli.h"
#include "qv/const/constskill.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/mission/mscli.h"
#include "qv/ui/game/camera/gmwalk.h"
#include "qv/ui/game/chat/gmchat.h"
#include "qv/ui/game/compass/compass.h"
#include "qv/ui/game/controls/gmdrag.h"
#include "qv/ui/game/controls/gmhud.h"
#include "qv/ui/game/skill/gmskilltext.h"
#include "qv/ui/game/view/gmcontext.h"
#include "qv/ui/game/view/gmviewint.h"
#include "qv/ui/shared/uistartmenuicon.h"
#include <cmath>

// --- registered keys ------------------------------------------------------------------------------------

namespace {

struct KeyRange {
    u32 first, last;
};
// Observers do not have these.
constexpr KeyRange PLAYER_KEYS[] = {
    {CONST_KEY_ACTION_CANCEL, CONST_KEY_ACTION_CANCEL},
    {CONST_KEY_INTERACT_AND_CALL, CONST_KEY_BUNDLE_DROP},
    {CONST_KEY_WEAPON_SET1, CONST_KEY_WEAPON_SET4},
    {CONST_KEY_WEAPON_SET_NEXT, CONST_KEY_WEAPON_SET_NEXT},
    {CONST_KEY_BAG1, CONST_KEY_BAG4},
    {CONST_KEY_OPEN_ATTRIBUTES, CONST_KEY_OPEN_INVENTORY},
    {CONST_KEY_OPEN_QUESTS, CONST_KEY_OPEN_SKILLS},
    {CONST_KEY_OPEN_ALL_BAGS, CONST_KEY_OPEN_ALL_BAGS},
    {CONST_KEY_OPEN_MINIONS, CONST_KEY_OPEN_MINIONS},
    {CONST_KEY_TARGET_PARTY_NEXT, CONST_KEY_TARGET_PARTY_PREVIOUS},
    {CONST_KEY_CAMERA_LOOK_AT, CONST_KEY_CAMERA_LOOK_AT},
    {CONST_KEY_SKILL1, CONST_KEY_SKILL8},
    {CONST_KEY_HERO1_SKILL1, CONST_KEY_HERO3_SKILL1 + SKILL_SLOTS - 1},
    {CONST_KEY_HERO4_SKILL1, CONST_KEY_HERO7_SKILL1 + SKILL_SLOTS - 1},
};
constexpr KeyRange COMMON_KEYS[] = {
    {CONST_KEY_INTERACT, CONST_KEY_INTERACT},
    {CONST_KEY_CAMERA_HOLD, CONST_KEY_CAMERA_HOLD},
    {CONST_KEY_ZOOM_IN, CONST_KEY_TEMPLATES5},  // includes CONST_KEY_SUPPRESS_ACTION
    {CONST_KEY_CLOSE_WINDOWS, CONST_KEY_CLOSE_WINDOWS},
    {CONST_KEY_CHAT, CONST_KEY_SHOW_FOES},
    {CONST_KEY_OPEN_WORLD_MAP, CONST_KEY_OPEN_WORLD_MAP},
    {CONST_KEY_OPEN_MAP, CONST_KEY_OPEN_MAP},
    {CONST_KEY_OPEN_FRIENDS, CONST_KEY_OPEN_GUILD},
    {CONST_KEY_OPEN_HELP, CONST_KEY_OPEN_HELP},
    {CONST_KEY_TARGET_NEAREST_FRIEND, CONST_KEY_OPEN_PARTY},
    {CONST_KEY_CAMERA_REVERSE, CONST_KEY_CAMERA_REVERSE},
    {CONST_KEY_TARGET_NEAREST_FOE, CONST_KEY_CHAT_WINDOW},  // includes most target keys
    {CONST_KEY_OPEN_OBSERVE, CONST_KEY_TARGET_PARTY12},
    {CONST_KEY_COMMAND_HENCHMEN, CONST_KEY_TARGET_CLEAR},  // includes commander windows
    {CONST_KEY_HERO_PET_WINDOW4, CONST_KEY_COMMAND_HERO7},
    {CONST_KEY_HERO_WINDOW4, CONST_KEY_HERO_WINDOW7},
    {CONST_KEY_TARGET_OR_NEXT, CONST_KEY_TARGET_OR_NEXT},
    {CONST_KEY_TARGET_OR_WINDOWS_CLEAR, CONST_KEY_TARGET_LEFT},
};

template <usize N>
void RegisterKeyRanges(FrameId frame, const KeyRange (&ranges)[N]) {
    for (const KeyRange & range : ranges)
        for (u32 key = range.first; key <= range.last; ++key)
            FrameRegisterKey(frame, key, FRAME_KEY_ANY_MODIFIERS);
}

constexpr bool IsBetween(u32 key, u32 first, u32 last) { return key >= first && key <= last; }

}  // namespace

void CGmView::RegisterKeys() {
    FrameUnregisterKeys(Id());
    if (!m_isObserver) {
        RegisterKeyRanges(Id(), PLAYER_KEYS);
        GmWalkRegisterKeys(Id());
    }
    RegisterKeyRanges(Id(), COMMON_KEYS);
    if (!MissionCliIsGameMaster())
        DestroyChild(GM_CHILD_MASTER);
    else if (!LiveChild(GM_CHILD_MASTER))
        // A frame without a size would receive no keys.
        CreateChild(GmMasterProc, GM_CHILD_MASTER, FRAME_STYLE_FILL_PARENT);
    if (CamGetMode(CAM_MODE_FREE)) CamRegisterFreeKeys(Id());
}

// --- key presses ----------------------------------------------------------------------------------------

void CGmView::OnKeyDown(const FrameMsgKeyDown & msg) {
    const u32 key = msg.key.key;
    SetCameraTransforms();
    if (CamGetMode(CAM_MODE_FREE) && CamFreeKeyDown(key)) return;
    if (CinematicCliIsRunning()) return;
    u32 searchCursor = 0;
    bool isStartMenuKey = false, isUsable = false;
    StartMenuItem startMenuItem;
    while (!isUsable && (startMenuItem = StartMenuFindItemByKey(key, &searchCursor)) < START_MENU_ITEMS) {
        isStartMenuKey = true;
        isUsable = StartMenuItemIsUsable(startMenuItem);
    }
    if (isStartMenuKey && !isUsable) return;
    if (key == CONST_KEY_OPEN_WORLD_MAP) return ToggleWorldMap();
    if (IsWorldMapShown()) return;
    if (isStartMenuKey) return ActivateStartMenuItem(startMenuItem);
    if (!m_isObserver && !CamGetMode(CAM_MODE_FREE) && GmWalkKeyDown(key)) return CloseNpcWindows();
    HandleActionKey(msg.key);
}

void CGmView::HandleActionKey(const FrameKey & key) {
    if (HandleWindowKey(key.key) || GmTargetsHandleKey(LiveChild(GM_CHILD_TARGETS), key) ||
        HandlePlayerKey(key.key, key.modifiers & FRAME_MODIFIER_SHIFT))
        return;
    switch (key.key) {
    case CONST_KEY_CHAT: return StartChat(key.modifiers & FRAME_MODIFIER_CTRL);
    case CONST_KEY_REPLY:
        CallChild(GM_CHILD_CHAT, GmChatOpenForOneLine);
        return CallChild(GM_CHILD_CHAT, GmChatWhisper, ChatEditGetLastWhisperName());
    case CONST_KEY_CHAT_WINDOW: {
        const FrameId chat = LiveChild(GM_CHILD_CHAT);
        if (chat) GmChatIsClosed(chat) ? GmChatOpen(chat) : GmChatClose(chat);
        return;
    }
    case CONST_KEY_CAMERA_REVERSE: return CamSetReverse(true);
    case CONST_KEY_CAMERA_HOLD: return CamSetHoldFacing(true);
    case CONST_KEY_ZOOM_IN: return CamZoom(1);
    case CONST_KEY_ZOOM_OUT: return CamZoom(-1);
    case CONST_KEY_START_MENU: return CallChild(GM_CHILD_START_MENU, StartMenuToggle);
    }
}

void CGmView::StartChat(bool isWhisper) {
    if (!isWhisper) {
        CallChild(GM_CHILD_CHAT, GmChatOpenForOneLine);
        return CallChild(GM_CHILD_CHAT, GmChatFocus);
    }
    const u32 targetAgent = AvSelectGetTarget();
    if (AvValidate(targetAgent) && AvIsPlayer(targetAgent))
        CallChild(GM_CHILD_CHAT, GmChatWhisper, CharCliPlayerGetCharName(AvGetPlayerId(targetAgent)));
}

// --- keys for windows

bool CGmView::HandleWindowKey(u32 action) {
    if (IsBetween(action, CONST_KEY_TEMPLATES1, CONST_KEY_TEMPLATES5))
        return ToggleTemplateWindow(action), true;
    switch (action) {
    case CONST_KEY_CLOSE_WINDOWS: CloseAllWindows(); return true;
    case CONST_KEY_TARGET_OR_WINDOWS_CLEAR:
        AvSelectGetManualTarget() ? AvTargetClear() : CloseAllWindows();
        return true;
    case CONST_KEY_OPEN_MINIONS: ToggleWindow(GM_WINDOW_MINIONS); return true;
    case CONST_KEY_OPEN_PVP_ITEMS:
        if (!m_isInMission && CharCliPlayerIsPvp()) ToggleWindow(GM_WINDOW_PVP_ITEMS);
        return true;
    default: return false;
    }
}

void CGmView::ToggleTemplateWindow(u32 action) {
    constexpr u32 LOAD_EQUIPMENT = 2, LOAD_SKILLS = 3, MANAGE_TEMPLATES = 4, SAVE_EQUIPMENT = 5,
                  ANY_TEMPLATE_TYPE = 2;
    const u32 templateDialog = action - CONST_KEY_TEMPLATES1 + LOAD_EQUIPMENT;
    const bool isEquipment = templateDialog == LOAD_EQUIPMENT || templateDialog == SAVE_EQUIPMENT;
    IsTemplateOpen query = {templateDialog};
    if (isEquipment && !CharCliPlayerIsPvp()) return;
    FrameBroadcast(query);
    const u32 ownAgent = CharCliAgentGetControlled();
    if (query.isOpen) return FrameBroadcast(TemplateClose{templateDialog});
    if (templateDialog == MANAGE_TEMPLATES) return FrameBroadcast(TemplateManage{ANY_TEMPLATE_TYPE});
    const u32 templateType = isEquipment;  // 0: skills
    if (templateDialog <= LOAD_SKILLS) return FrameBroadcast(TemplateLoad{templateType, ownAgent});
    FrameBroadcast(TemplateSave{.type = templateType, .agent = ownAgent, .build = nullptr});
}

// --- keys for the player's character and heroes

// rosterPosition: the hero's number in the party window and in the titles of commander windows. Returns 0 for none.
static u32 FindHeroByRosterPosition(u32 rosterPosition) {
    const GmContext * context = GmContextGet();
    if (!context) return 0;
    for (const GmCommander & commander : context->commanders)
        if (commander.rosterPosition == static_cast<i32>(rosterPosition)) return commander.hero;
    return 0;
}

bool CGmView::HandlePlayerKey(u32 action, bool isBackward) {
    const u32 ownAgent = CharCliAgentGetControlled();
    const auto toggleCommander = [](u32 rosterPosition) {
        if (const u32 hero = FindHeroByRosterPosition(rosterPosition))
            FrameBroadcast(HeroCommanderToggle{hero});
    };
    const auto togglePetCommander = [](u32 owner) {
        u32 cursor = 0;
        while (const PetData * pet = owner ? CharCliPetEnum(&cursor) : nullptr)
            if (pet->owner == owner) return FrameBroadcast(PetCommanderToggle{pet->agent});
    };
    const auto getHeroAgent = [](u32 rosterPosition) -> u32 {
        const HeroData * hero = CharCliHeroDataGet(FindHeroByRosterPosition(rosterPosition));
        return hero ? hero->agent : 0;
    };
    if (IsBetween(action, CONST_KEY_SKILL1, CONST_KEY_SKILL8))
        return GmSkillUseHotKey(ownAgent, action - CONST_KEY_SKILL1), true;
    if (IsBetween(action, CONST_KEY_HERO1_SKILL1, CONST_KEY_HERO3_SKILL1 + SKILL_SLOTS - 1))
        return UseHeroSkill((action - CONST_KEY_HERO1_SKILL1) / SKILL_SLOTS,
                            (action - CONST_KEY_HERO1_SKILL1) % SKILL_SLOTS),
               true;
    constexpr u32 HERO4_POSITION = 3;
    if (IsBetween(action, CONST_KEY_HERO4_SKILL1, CONST_KEY_HERO7_SKILL1 + SKILL_SLOTS - 1))
        return UseHeroSkill(HERO4_POSITION + (action - CONST_KEY_HERO4_SKILL1) / SKILL_SLOTS,
                            (action - CONST_KEY_HERO4_SKILL1) % SKILL_SLOTS),
               true;
    if (IsBetween(action, CONST_KEY_WEAPON_SET1, CONST_KEY_WEAPON_SET4))
        return CallChild(GM_CHILD_WEAPON_BAR, GmWeaponBarSelect, action - CONST_KEY_WEAPON_SET1), true;
    if (IsBetween(action, CONST_KEY_HERO_WINDOW1, CONST_KEY_HERO_WINDOW3))
        return toggleCommander(action - CONST_KEY_HERO_WINDOW1), true;
    if (IsBetween(action, CONST_KEY_HERO_WINDOW4, CONST_KEY_HERO_WINDOW7))
        return toggleCommander(3 + action - CONST_KEY_HERO_WINDOW4), true;
    if (IsBetween(action, CONST_KEY_HERO_PET_WINDOW1, CONST_KEY_HERO_PET_WINDOW3))
        return togglePetCommander(getHeroAgent(action - CONST_KEY_HERO_PET_WINDOW1)), true;
    if (IsBetween(action, CONST_KEY_HERO_PET_WINDOW4, CONST_KEY_HERO_PET_WINDOW7))
        return togglePetCommander(getHeroAgent(3 + action - CONST_KEY_HERO_PET_WINDOW4)), true;
    if (IsBetween(action, CONST_KEY_BAG1, CONST_KEY_BAG4)) {
        if (!GetWindow(GM_WINDOW_INVENTORY) && !MissionCliIsChapter5Map() &&
            OpenWindow(GM_WINDOW_INVENTORY, nullptr))
            CallChild(GmWindowCode(GM_WINDOW_INVENTORY), GmInventoryOpenBag, action - CONST_KEY_BAG1);
        return true;
    }
    switch (action) {
    case CONST_KEY_WEAPON_SET_NEXT:
        CallChild(GM_CHILD_WEAPON_BAR, GmWeaponBarCycle, !isBackward);
        return true;
    case CONST_KEY_BUNDLE_DROP: CharCliBundleDrop(); return true;
    case CONST_KEY_PET_WINDOW: togglePetCommander(ownAgent); return true;
    case CONST_KEY_ACTION_CANCEL:
        CloseSkillCaptureUnlessCasting();
        CharCliCancelAction();
        CharCliReportPosition();
        GmWalkSuspend();
        [[fallthrough]];
    default: return HandlePartyFlagKey(action);
    }
}

// Closing the window declines the captured skill, so it stays open if the key only cancels a spell.
void CGmView::CloseSkillCaptureUnlessCasting() {
    const u32 ownAgent = CharCliAgentGetControlled();
    bool isCasting = CharCliIsSkillPending();
    for (u32 slot = 0; slot < SKILL_SLOTS; ++slot)
        isCasting |= CharCliSkillIsCasting(ownAgent, slot) || CharCliSkillIsPending(ownAgent, slot);
    const FrameId captureWindow = GetWindow(GM_WINDOW_SKILL_CAPTURE);
    if (captureWindow && !isCasting && !PrefGetFlag(PREF_FLAG_ESCAPE_KEEPS_WINDOWS))
        FrameClose(captureWindow);
}

bool CGmView::HandlePartyFlagKey(u32 action) {
    if (action == CONST_KEY_COMMAND_PARTY_CANCEL) return CallChild(GM_CHILD_COMPASS, CompassClearFlags), true;
    constexpr u32 HERO4_FLAG = 4;
    u32 flagIndex = COMPASS_FLAG_COUNT;
    if (IsBetween(action, CONST_KEY_COMMAND_HENCHMEN, CONST_KEY_COMMAND_HERO3))
        flagIndex = action - CONST_KEY_COMMAND_HENCHMEN;
    else if (IsBetween(action, CONST_KEY_COMMAND_HERO4, CONST_KEY_COMMAND_HERO7))
        flagIndex = action - CONST_KEY_COMMAND_HERO4 + HERO4_FLAG;
    else if (action != CONST_KEY_ACTION_CANCEL)
        return false;
    return CallChild(GM_CHILD_COMPASS, CompassToggleFlag, flagIndex), true;
}

void CGmView::UseHeroSkill(u32 heroPosition, u32 slot) {
    constexpr u32 HERO_WITHOUT_SKILL_KEYS = 38;
    const u32 heroId = FindHeroByRosterPosition(heroPosition);
    const HeroData * hero = heroId != HERO_WITHOUT_SKILL_KEYS ? CharCliHeroDataGet(heroId) : nullptr;
    u32 skill = 0, copyIndex = 0;
    if (hero && hero->agent) CharCliSkillGetHotKey(hero->agent, slot, &skill, &copyIndex);
    if (!skill) return;
    if (GmIsActionHeld(CONST_KEY_SUPPRESS_ACTION))
        CharCliHeroToggleSkill(hero->agent, slot);
    else if (m_isInMission)
        CharCliHeroUseSkill(hero->agent, slot,
                            ConstSkillGet(skill).target == SKILL_TARGET_NONE ? 0 : AvSelectGetTarget());
}

// --- key releases -----------------------------------------------------------------------------------------

void CGmView::OnKeyUp(const FrameMsgKeyUp & msg) {
    const u32 key = msg.key.key;
    if (key == CONST_KEY_CAMERA_REVERSE) CamSetReverse(false);
    if (key == CONST_KEY_CAMERA_HOLD) CamSetHoldFacing(false);
    GmWalkKeyUp(key);
    CallChild(GM_CHILD_TARGETS, GmTargetsUpdateNames);
    CamFreeKeyUp(key);
}

// --- mouse ------------------------------------------------------------------------------------------------

// Bit flags in FrameMouse::buttons.
static constexpr u32 LEFT_BUTTON = 1u << FRAME_BUTTON_LEFT, MIDDLE_BUTTON = 1u << FRAME_BUTTON_MIDDLE,
                     RIGHT_BUTTON = 1u << FRAME_BUTTON_RIGHT;

void CGmView::OnMouseDown(const FrameMsgMouseDown & mouse) {
    if (IsWorldMapShown() || CinematicCliIsRunning()) return;
    SetCameraTransforms();
    const bool isFirstCameraButton = mouse.button == FRAME_BUTTON_MIDDLE  ? !(mouse.buttons & RIGHT_BUTTON)
                                     : mouse.button == FRAME_BUTTON_RIGHT ? !(mouse.buttons & MIDDLE_BUTTON)
                                                                          : false;
    if (isFirstCameraButton) {
        CamSetMode(CAM_MODE_BUTTON_HELD, true);
        EventCaptureMouse(mouse.button);
    }
    if (mouse.button == FRAME_BUTTON_LEFT && mouse.buttons == LEFT_BUTTON) {
        ClickWorld(mouse);
    } else if (mouse.button == FRAME_BUTTON_LEFT && !m_isObserver) {
        CloseNpcWindows();
    }
    if (!IsDestroyed() && !m_isObserver) GmWalkMouseButtons(mouse.buttons);
}

void CGmView::ClickWorld(const FrameMouse & mouse) {
    constexpr AvMask PICKABLE_AGENTS =
        AV_TYPE_CHAR | AV_TYPE_GADGET | AV_TYPE_ITEM | AvMaskExcludeDead(CHAR_ENEMY) | AV_MASK_DEAD_LAST;
    constexpr u32 CREDITS_MAP = 467,
                  ALL_MODIFIERS = FRAME_MODIFIER_ALT | FRAME_MODIFIER_CTRL | FRAME_MODIFIER_SHIFT;
    if (!std::isfinite(mouse.point.x) || !std::isfinite(mouse.point.y)) return;
    if (!mouse.isDoubleClick) CloseNpcWindows();  // the first click of a double click may have opened one
    FrameSetFocus(FRAME_NONE);
    const u32 agent =
        AvPick(PICKABLE_AGENTS | (m_isObserver ? 0 : AV_MASK_NO_FOCUS), mouse.point, m_hoveredNameAgent);
    if ((mouse.modifiers & ALL_MODIFIERS) == ALL_MODIFIERS && MissionCliIsDeveloper() &&
        AvGetType(agent) == AV_TYPE_CHAR)
        return CamFollowAgent(agent);
    if (AvValidate(agent))
        return FrameBroadcast(
            AgentSelect{SELECT_BY_CLICK | (mouse.isDoubleClick ? SELECT_DOUBLE_CLICK : 0), agent});
    if (m_isObserver || GmIsActionHeld(CONST_KEY_SUPPRESS_ACTION) || !PrefGetFlag(PREF_FLAG_MOUSE_WALK) ||
        MissionCliGetMapId() == CREDITS_MAP)
        return;
    CamResetClickTimer();
    GmWalkMouseDown(mouse.point);
}

void CGmView::OnMouseUp(const FrameMsgMouseUp & mouse) {
    if (mouse.button != FRAME_BUTTON_LEFT)
        CamSetMode(CAM_MODE_BUTTON_HELD, false);
    else if (!m_isObserver)
        GmWalkMouseUp();
    if (!m_isObserver) GmWalkMouseButtons(mouse.buttons);
}

void CGmView::MoveCursor(const Coord2f & point, bool isOverWorld) {
    if (!std::isfinite(point.x) || !std::isfinite(point.y)) return;
    if (point != m_cursor) m_hasCursorMoved = true;
    m_cursor = point;
    m_isCursorOverWorld = isOverWorld;
}

void CGmView::OnMouseMove(const FrameMsgMouseMove & mouse) {
    MoveCursor(mouse.point, mouse.isInside);
    m_isDragOver = false;
    m_hoveredNameAgent = 0;
    if (!m_isObserver) GmWalkMouseMove(mouse.point);
}

void CGmView::OnMouseDrag(const FrameMsgMouseDrag & mouse) {
    Coord2f delta = mouse.point;
    // CamDrag expects zoom in screen heights, but rotation in pixels.
    if (!(mouse.buttons & RIGHT_BUTTON) && GmViewGetSize().y > 0) delta.y /= GmViewGetSize().y;
    CamDrag(mouse.buttons, delta);
}

void CGmView::OnMouseWheel(const FrameMsgMouseWheel & mouse) {
    constexpr i32 WHEEL_UNITS_PER_STEP = 120;
    if (!IsWorldMapShown() && !CinematicCliIsRunning()) CamZoom(mouse.wheel / WHEEL_UNITS_PER_STEP);
}

void CGmView::OnSteer(const GmViewSteer & motion) {
    CamSetRotateRate(motion.rotate);
    if (!m_isObserver) GmWalkSetSteer(motion.steer);
}

// --- drag and drop on the world -----------------------------------------------------------------------------

void CGmView::OnDragOver(FrameMsgDragOver & drag) {
    constexpr u32 GADGET_TAKES_ITEMS = 4;
    const bool canDrop = m_isInMission && !CinematicCliIsRunning();
    const u32 item = static_cast<u32>(drag.data);
    switch (drag.type) {
    case COMPASS_DRAG: drag.result = !CinematicCliIsRunning(); return;
    case GM_DRAG_GOLD: drag.result = canDrop ? GM_DROP_TAKE : 0u; return;
    case GM_DRAG_ITEM:
        drag.result = canDrop && !(ItemCliGetData(item).flags & ITEM_IS_BOUND) ? GM_DROP_TAKE : 0u;
        return;
    case GM_DRAG_BAG: {
        u32 itemCount = 0;
        drag.result = canDrop && ItemCliBagItemGetBag(item, &itemCount) && !itemCount ? GM_DROP_TAKE : 0u;
        return;
    }
    case GM_DRAG_OFFER: drag.result = GM_DROP_TAKE; return;
    case GM_DRAG_SKILL: {
        const GmDragSkill * skill = reinterpret_cast<const GmDragSkill *>(drag.data);
        if (skill && skill->slot != GM_DRAG_FROM_LIST && !m_isInMission) drag.result = GM_DROP_TAKE;
        return;
    }
    case START_MENU_DRAG_LINE:
    case START_MENU_DRAG_ICON: drag.result = drag.type; return;
    case GM_DRAG_TARGET: {
        MoveCursor(drag.point, true);
        m_isDragOver = true;
        m_hoveredNameAgent = 0;
        const u32 hoveredAgent = AvSelectGetHover();
        const bool takesItems =
            AvGetType(hoveredAgent) == AV_TYPE_GADGET && AvGadgetGetFlags(hoveredAgent) & GADGET_TAKES_ITEMS;
        drag.result = takesItems ? u32{GM_DRAG_TARGET} : 0;
        return;
    }
    }
}

void CGmView::OnDrop(const FrameMsgDrop & drop) {
    switch (drop.type) {
    case COMPASS_DRAG: SetCameraTransforms(); return CallChild(GM_CHILD_COMPASS, CompassDropFlag, drop.point);
    case GM_DRAG_GOLD: return CallChild(GM_CHILD_ITEM_ACTIONS, GmItemActionsDropItem, 0);
    case GM_DRAG_ITEM:
    case GM_DRAG_BAG:
        return CallChild(GM_CHILD_ITEM_ACTIONS, GmItemActionsDropItem, static_cast<u32>(drop.data));
    case GM_DRAG_TARGET:
        if (AvValidate(AvSelectGetHover()))
            CharCliDropOnAgent(AvSelectGetHover(), static_cast<u32>(drop.data));
        return;
    }
}
