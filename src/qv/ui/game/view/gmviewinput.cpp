// Keys and the mouse, where no window takes them.
#include "qv/agentview/avchar.h"
#include "qv/agentview/avthing.h"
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

// --- which keys it hears --------------------------------------------------------------------------------

namespace {

struct KeyRange {
    u32 first, last;
};
constexpr KeyRange PLAYER_KEYS[] = {
    // not for observers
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
constexpr KeyRange ALL_KEYS[] = {
    {CONST_KEY_INTERACT, CONST_KEY_INTERACT},
    {CONST_KEY_CAMERA_HOLD, CONST_KEY_CAMERA_HOLD},
    {CONST_KEY_ZOOM_IN, CONST_KEY_TEMPLATES5},  // with suppressing between them
    {CONST_KEY_CLOSE_WINDOWS, CONST_KEY_CLOSE_WINDOWS},
    {CONST_KEY_CHAT, CONST_KEY_SHOW_FOES},
    {CONST_KEY_OPEN_WORLD_MAP, CONST_KEY_OPEN_WORLD_MAP},
    {CONST_KEY_OPEN_MAP, CONST_KEY_OPEN_MAP},
    {CONST_KEY_OPEN_FRIENDS, CONST_KEY_OPEN_GUILD},
    {CONST_KEY_OPEN_HELP, CONST_KEY_OPEN_HELP},
    {CONST_KEY_TARGET_NEAREST_FRIEND, CONST_KEY_OPEN_PARTY},
    {CONST_KEY_CAMERA_REVERSE, CONST_KEY_CAMERA_REVERSE},
    {CONST_KEY_TARGET_NEAREST_FOE, CONST_KEY_CHAT_WINDOW},  // all ways to choose a target
    {CONST_KEY_OPEN_OBSERVE, CONST_KEY_TARGET_PARTY12},
    {CONST_KEY_COMMAND_HENCHMEN, CONST_KEY_TARGET_CLEAR},  // commands and their windows
    {CONST_KEY_HERO_PET_WINDOW4, CONST_KEY_COMMAND_HERO7},
    {CONST_KEY_HERO_WINDOW4, CONST_KEY_HERO_WINDOW7},
    {CONST_KEY_TARGET_OR_NEXT, CONST_KEY_TARGET_OR_NEXT},
    {CONST_KEY_TARGET_OR_WINDOWS_CLEAR, CONST_KEY_TARGET_LEFT},
};

template <usize N>
void Register(FrameId frame, const KeyRange (&ranges)[N]) {
    for (const KeyRange & range : ranges)
        for (u32 key = range.first; key <= range.last; ++key)
            FrameRegisterKey(frame, key, FRAME_KEY_ANY_MODIFIERS);
}

constexpr bool IsBetween(u32 key, u32 first, u32 last) { return key >= first && key <= last; }

}  // namespace

void CGmView::RegisterKeys() {
    FrameUnregisterKeys(Id());
    if (!m_isObserver) {
        Register(Id(), PLAYER_KEYS);
        GmWalkRegisterKeys(Id());
    }
    Register(Id(), ALL_KEYS);
    if (!MissionCliIsGameMaster())
        DestroyChild(GM_CHILD_MASTER);
    else if (!LiveChild(GM_CHILD_MASTER))
        Make(GmMasterProc, GM_CHILD_MASTER, FRAME_STYLE_FILL_PARENT);  // without a size it gets no keys
    if (CamGetMode(CAM_MODE_FREE)) CamRegisterFreeKeys(Id());
}

// --- a key goes down ------------------------------------------------------------------------------------

void CGmView::OnKeyDown(const FrameMsgKeyDown & msg) {
    const u32 key = msg.key.key;
    ApplyView();
    if (CamGetMode(CAM_MODE_FREE) && CamFreeKeyDown(key)) return;
    if (CinematicCliIsRunning()) return;
    u32 cursor = 0;
    bool isItem = false, isUsable = false;
    StartMenuItem item;
    while (!isUsable && (item = StartMenuFindItemByKey(key, &cursor)) < START_MENU_ITEMS) {
        isItem = true;
        isUsable = StartMenuItemIsUsable(item);
    }
    if (isItem && !isUsable) return;
    if (key == CONST_KEY_OPEN_WORLD_MAP) return ToggleWorldMap();
    if (IsWorldMapShown()) return;
    if (isItem) return Activate(item);
    if (!m_isObserver && !CamGetMode(CAM_MODE_FREE) && GmWalkKeyDown(key)) return CloseNpcWindows();
    Act(msg.key);
}

void CGmView::Act(const FrameKey & key) {
    if (TakesWindowKey(key.key) || GmTargetsTakeKey(LiveChild(GM_CHILD_TARGETS), key) ||
        TakesPlayerKey(key.key, key.modifiers & FRAME_MODIFIER_SHIFT))
        return;
    switch (key.key) {
    case CONST_KEY_CHAT: return StartChat(key.modifiers & FRAME_MODIFIER_CTRL);
    case CONST_KEY_REPLY:
        Tell(GM_CHILD_CHAT, GmChatOpenForOneLine);
        return Tell(GM_CHILD_CHAT, GmChatWhisper, ChatEditGetLastWhisperName());
    case CONST_KEY_CHAT_WINDOW: {
        const FrameId chat = LiveChild(GM_CHILD_CHAT);
        if (chat) GmChatIsClosed(chat) ? GmChatOpen(chat) : GmChatClose(chat);
        return;
    }
    case CONST_KEY_CAMERA_REVERSE: return CamSetReverse(true);
    case CONST_KEY_CAMERA_HOLD: return CamSetHold(true);
    case CONST_KEY_ZOOM_IN: return CamZoom(1);
    case CONST_KEY_ZOOM_OUT: return CamZoom(-1);
    case CONST_KEY_START_MENU: return Tell(GM_CHILD_START_MENU, StartMenuToggle);
    }
}

void CGmView::StartChat(bool isWhisper) {
    if (!isWhisper) {
        Tell(GM_CHILD_CHAT, GmChatOpenForOneLine);
        return Tell(GM_CHILD_CHAT, GmChatFocus);
    }
    const u32 target = AvSelectGetTarget();
    if (AvValidate(target) && AvIsPlayer(target))
        Tell(GM_CHILD_CHAT, GmChatWhisper, CharCliPlayerGetCharName(AvGetPlayerId(target)));
}

// --- windows

bool CGmView::TakesWindowKey(u32 action) {
    if (IsBetween(action, CONST_KEY_TEMPLATES1, CONST_KEY_TEMPLATES5)) return ToggleTemplate(action), true;
    switch (action) {
    case CONST_KEY_CLOSE_WINDOWS: CloseAllWindows(); return true;
    case CONST_KEY_TARGET_OR_WINDOWS_CLEAR:
        AvSelectGetManualTarget() ? AvTargetClear() : CloseAllWindows();
        return true;
    case CONST_KEY_OPEN_MINIONS: ToggleWindow(GM_WINDOW_MINIONS); return true;
    case CONST_KEY_OPEN_PVP_ITEMS:
        if (!m_isGameMap && CharCliPlayerIsPvp()) ToggleWindow(GM_WINDOW_PVP_ITEMS);
        return true;
    default: return false;
    }
}

void CGmView::ToggleTemplate(u32 action) {
    constexpr u32 LOAD_EQUIPMENT = 2, LOAD_SKILLS = 3, MANAGE = 4, SAVE_EQUIPMENT = 5, ANY = 2;
    const u32 dialog = action - CONST_KEY_TEMPLATES1 + LOAD_EQUIPMENT;
    const bool isEquipment = dialog == LOAD_EQUIPMENT || dialog == SAVE_EQUIPMENT;
    IsTemplateOpen ask = {dialog};
    if (isEquipment && !CharCliPlayerIsPvp()) return;
    FrameBroadcast(ask);
    const u32 own = CharCliAgentGetControlled();
    if (ask.answer) return FrameBroadcast(TemplateClose{dialog});
    if (dialog == MANAGE) return FrameBroadcast(TemplateManage{ANY});
    if (dialog <= LOAD_SKILLS) return FrameBroadcast(TemplateLoad{isEquipment, own});
    FrameBroadcast(TemplateSave{isEquipment, own, nullptr});
}

// --- what he and his heroes do

static u32 HeroAt(u32 position) {  // as the party and the titles count them; 0: nobody
    const GmContext * context = GmContextGet();
    if (!context) return 0;
    for (const GmCommander & commander : context->commanders)
        if (commander.rosterPosition == static_cast<i32>(position)) return commander.hero;
    return 0;
}

bool CGmView::TakesPlayerKey(u32 action, bool isBackward) {
    const u32 own = CharCliAgentGetControlled();
    const auto CommanderToggle = [](u32 position) {
        if (const u32 hero = HeroAt(position)) FrameBroadcast(HeroCommanderToggle{hero});
    };
    const auto PetToggle = [](u32 owner) {
        u32 cursor = 0;
        while (const PetData * pet = owner ? CharCliPetEnum(&cursor) : nullptr)
            if (pet->owner == owner) return FrameBroadcast(PetCommanderToggle{pet->agent});
    };
    const auto HeroAgent = [](u32 position) -> u32 {
        const HeroData * hero = CharCliHeroDataGet(HeroAt(position));
        return hero ? hero->agent : 0;
    };
    if (IsBetween(action, CONST_KEY_SKILL1, CONST_KEY_SKILL8)) {
        if (!GmSkillUseHotKey(own, action - CONST_KEY_SKILL1) && !m_isGameMap)
            CommPostCodedText(CHAT_ERROR, TextEncode(TEXT_NO_FIGHTS_HERE));
        return true;
    }
    if (IsBetween(action, CONST_KEY_HERO1_SKILL1, CONST_KEY_HERO3_SKILL1 + 7))
        return UseHeroSkill((action - CONST_KEY_HERO1_SKILL1) / 8, (action - CONST_KEY_HERO1_SKILL1) % 8),
               true;
    if (IsBetween(action, CONST_KEY_HERO4_SKILL1, CONST_KEY_HERO7_SKILL1 + 7))
        return UseHeroSkill(3 + (action - CONST_KEY_HERO4_SKILL1) / 8, (action - CONST_KEY_HERO4_SKILL1) % 8),
               true;
    if (IsBetween(action, CONST_KEY_WEAPON_SET1, CONST_KEY_WEAPON_SET4))
        return Tell(GM_CHILD_WEAPON_BAR, GmWeaponBarSelect, action - CONST_KEY_WEAPON_SET1), true;
    if (IsBetween(action, CONST_KEY_HERO_WINDOW1, CONST_KEY_HERO_WINDOW3))
        return CommanderToggle(action - CONST_KEY_HERO_WINDOW1), true;
    if (IsBetween(action, CONST_KEY_HERO_WINDOW4, CONST_KEY_HERO_WINDOW7))
        return CommanderToggle(3 + action - CONST_KEY_HERO_WINDOW4), true;
    if (IsBetween(action, CONST_KEY_HERO_PET_WINDOW1, CONST_KEY_HERO_PET_WINDOW3))
        return PetToggle(HeroAgent(action - CONST_KEY_HERO_PET_WINDOW1)), true;
    if (IsBetween(action, CONST_KEY_HERO_PET_WINDOW4, CONST_KEY_HERO_PET_WINDOW7))
        return PetToggle(HeroAgent(3 + action - CONST_KEY_HERO_PET_WINDOW4)), true;
    if (IsBetween(action, CONST_KEY_BAG1, CONST_KEY_BAG4)) {
        if (!Window(GM_WINDOW_INVENTORY) && !MissionCliIsChapter5Map() &&
            OpenWindow(GM_WINDOW_INVENTORY, nullptr))
            Tell(GmWindowCode(GM_WINDOW_INVENTORY), GmInventoryOpenBag, action - CONST_KEY_BAG1);
        return true;
    }
    switch (action) {
    case CONST_KEY_WEAPON_SET_NEXT: Tell(GM_CHILD_WEAPON_BAR, GmWeaponBarCycle, !isBackward); return true;
    case CONST_KEY_BUNDLE_DROP: CharCliBundleDrop(); return true;
    case CONST_KEY_PET_WINDOW: PetToggle(own); return true;
    case CONST_KEY_ACTION_CANCEL:
        CancelLesson();
        CharCliCancelAction();
        CharCliReportPosition();
        GmWalkSuspend();
        [[fallthrough]];
    default: return CommandKey(action);
    }
}

// A lesson that is closed is declined: nobody wants that who only stops his spell.
void CGmView::CancelLesson() {
    const u32 own = CharCliAgentGetControlled();
    bool isCasting = CharCliIsSkillPending();
    for (u32 slot = 0; slot < SKILL_SLOTS; ++slot)
        isCasting |= CharCliSkillIsCasting(own, slot) || CharCliSkillIsPending(own, slot);
    const FrameId lesson = Window(GM_WINDOW_SKILL_CAPTURE);
    if (lesson && !isCasting && !PrefGetFlag(PREF_FLAG_ESCAPE_KEEPS_WINDOWS)) FrameClose(lesson);
}

bool CGmView::CommandKey(u32 action) {
    if (action == CONST_KEY_COMMAND_PARTY_CANCEL) return Tell(GM_CHILD_COMPASS, CompassClearFlags), true;
    u32 flag = COMPASS_FLAGS;
    if (IsBetween(action, CONST_KEY_COMMAND_HENCHMEN, CONST_KEY_COMMAND_HERO3))
        flag = action - CONST_KEY_COMMAND_HENCHMEN;
    else if (IsBetween(action, CONST_KEY_COMMAND_HERO4, CONST_KEY_COMMAND_HERO7))
        flag = action - CONST_KEY_COMMAND_HERO4 + 4;
    else if (action != CONST_KEY_ACTION_CANCEL)
        return false;
    return Tell(GM_CHILD_COMPASS, CompassToggleFlag, flag), true;
}

void CGmView::UseHeroSkill(u32 position, u32 slot) {
    constexpr u32 NO_SKILL_KEYS = 38;
    const u32 number = HeroAt(position);
    const HeroData * hero = number != NO_SKILL_KEYS ? CharCliHeroDataGet(number) : nullptr;
    u32 skill = 0, copy = 0;
    if (hero && hero->agent) CharCliSkillGetHotKey(hero->agent, slot, &skill, &copy);
    if (!skill) return;
    if (GmIsActionHeld(CONST_KEY_SUPPRESS_ACTION))
        CharCliHeroToggleSkill(hero->agent, slot);
    else if (m_isGameMap)
        CharCliHeroUseSkill(hero->agent, slot,
                            ConstSkillGet(skill).target == SKILL_TARGET_NONE ? 0 : AvSelectGetTarget());
}

// --- a key goes up ----------------------------------------------------------------------------------------

void CGmView::OnKeyUp(const FrameMsgKeyUp & msg) {
    const u32 key = msg.key.key;
    if (key == CONST_KEY_CAMERA_REVERSE) CamSetReverse(false);
    if (key == CONST_KEY_CAMERA_HOLD) CamSetHold(false);
    GmWalkKeyUp(key);
    Tell(GM_CHILD_TARGETS, GmTargetsShowNames);
    CamFreeKeyUp(key);
}

// --- the mouse --------------------------------------------------------------------------------------------

static constexpr u32 LEFT = 1u << FRAME_BUTTON_LEFT, MIDDLE = 1u << FRAME_BUTTON_MIDDLE,
                     RIGHT = 1u << FRAME_BUTTON_RIGHT;

void CGmView::OnMouseDown(const FrameMsgMouseDown & mouse) {
    if (IsWorldMapShown() || CinematicCliIsRunning()) return;
    ApplyView();
    const bool isFirst = mouse.button == FRAME_BUTTON_MIDDLE  ? !(mouse.buttons & RIGHT)
                         : mouse.button == FRAME_BUTTON_RIGHT ? !(mouse.buttons & MIDDLE)
                                                              : false;
    if (isFirst) {
        CamSetMode(CAM_MODE_BUTTON_HELD, true);
        EventCaptureMouse(mouse.button);
    }
    if (mouse.button == FRAME_BUTTON_LEFT && mouse.buttons == LEFT) {
        PressWorld(mouse);
    } else if (mouse.button == FRAME_BUTTON_LEFT && !m_isObserver) {
        CloseNpcWindows();
    }
    if (!IsDestroyed() && !m_isObserver) GmWalkMouseButtons(mouse.buttons);
}

void CGmView::PressWorld(const FrameMouse & mouse) {
    constexpr AvMask MASK = 0x26DB | AV_MASK_DEAD_LAST;
    constexpr u32 CREDITS_MAP = 467,
                  ALL_MODIFIERS = FRAME_MODIFIER_ALT | FRAME_MODIFIER_CTRL | FRAME_MODIFIER_SHIFT;
    if (!std::isfinite(mouse.point.x) || !std::isfinite(mouse.point.y)) return;
    if (!mouse.isDouble) CloseNpcWindows();  // the first half may have opened one
    FrameSetFocus(FRAME_NONE);
    const u32 agent =
        AvValidate(m_named) ? m_named : AvPick(MASK | (m_isObserver ? 0 : AV_MASK_NO_FOCUS), mouse.point);
    if ((mouse.modifiers & ALL_MODIFIERS) == ALL_MODIFIERS && MissionCliIsDeveloper() &&
        AvGetType(agent) == AV_TYPE_CHAR)
        return CamFollowAgent(agent);
    if (AvValidate(agent))
        return FrameBroadcast(
            AgentSelect{SELECT_BY_CLICK | (mouse.isDouble ? SELECT_DOUBLE_CLICK : 0), agent});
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

void CGmView::MoveCursor(const Coord2f & point, bool isOver) {
    if (!std::isfinite(point.x) || !std::isfinite(point.y)) return;
    if (point != m_cursor) m_hasCursorMoved = true;
    m_cursor = point;
    m_isCursorOver = isOver;
}

void CGmView::OnMouseMove(const FrameMsgMouseMove & mouse) {
    MoveCursor(mouse.point, mouse.isInside);
    m_isDragOver = false;
    m_named = 0;
    if (!m_isObserver) GmWalkMouseMove(mouse.point);
}

void CGmView::OnMouseDrag(const FrameMsgMouseDrag & mouse) {
    Coord2f delta = mouse.point;
    if (!(mouse.buttons & RIGHT) && GmViewGetSize().y > 0)
        delta.y /= GmViewGetSize().y;  // a zoom counts in screens
    CamDrag(mouse.buttons, delta);
}

void CGmView::OnMouseWheel(const FrameMsgMouseWheel & mouse) {
    constexpr i32 STEP = 120;
    if (!IsWorldMapShown() && !CinematicCliIsRunning()) CamZoom(mouse.wheel / STEP);
}

void CGmView::OnSteer(const GmViewSteer & steer) {
    CamSetRotateRate(steer.rotate);
    if (!m_isObserver) GmWalkSetSteer(steer.steer);
}

// --- what is dropped on the world ---------------------------------------------------------------------------

static constexpr u32 DROP_TAKEN = GM_DROP_TAKE;  // wherever it goes then

void CGmView::OnDragOver(FrameMsgDragOver & drag) {
    constexpr u32 FLAG_TAKES_THINGS = 4;
    const bool canDrop = m_isGameMap && !CinematicCliIsRunning();
    const u32 item = static_cast<u32>(drag.data);
    switch (drag.type) {
    case COMPASS_DRAG: drag.result = !CinematicCliIsRunning(); return;
    case GM_DRAG_GOLD: drag.result = canDrop ? DROP_TAKEN : 0u; return;
    case GM_DRAG_ITEM:
        drag.result = canDrop && !(ItemCliGetData(item).flags & ITEM_IS_BOUND) ? DROP_TAKEN : 0u;
        return;
    case GM_DRAG_BAG: {
        u32 count = 0;
        drag.result = canDrop && ItemCliBagItemGetBag(item, &count) && !count ? DROP_TAKEN : 0u;
        return;
    }
    case GM_DRAG_OFFER: drag.result = DROP_TAKEN; return;
    case GM_DRAG_SKILL: {
        const GmDragSkill * skill = reinterpret_cast<const GmDragSkill *>(drag.data);
        if (skill && skill->slot != GM_DRAG_FROM_LIST && !m_isGameMap) drag.result = DROP_TAKEN;
        return;
    }
    case START_MENU_DRAG_LINE:
    case START_MENU_DRAG_ICON: drag.result = drag.type; return;
    case GM_DRAG_TARGET: {
        MoveCursor(drag.point, true);
        m_isDragOver = true;
        const u32 hover = AvSelectGetHover();
        const bool isTaken =
            AvGetType(hover) == AV_TYPE_GADGET && AvGadgetGetFlags(hover) & FLAG_TAKES_THINGS;
        drag.result = isTaken ? u32{GM_DRAG_TARGET} : 0;
        return;
    }
    }
}

void CGmView::OnDrop(const FrameMsgDrop & drop) {
    switch (drop.type) {
    case COMPASS_DRAG: ApplyView(); return Tell(GM_CHILD_COMPASS, CompassDropFlag, drop.point);
    case GM_DRAG_GOLD: return Tell(GM_CHILD_THINGS, GmThingsDrop, 0);
    case GM_DRAG_ITEM:
    case GM_DRAG_BAG: return Tell(GM_CHILD_THINGS, GmThingsDrop, static_cast<u32>(drop.data));
    case GM_DRAG_TARGET:
        if (AvValidate(AvSelectGetHover()))
            CharCliDropOnAgent(AvSelectGetHover(), static_cast<u32>(drop.data));
        return;
    }
}
