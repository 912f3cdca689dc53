#include "qv/char/chcli.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/topic.h"

// What is told of characters is let go until somebody keeps it.
template <class Record>
static bool OnRecord(const Record &) {
    return true;
}
static constexpr MsgDef SENT[] = {MsgSent<CharAttack>(),   MsgSent<CharFollow>(), MsgSent<CharTalk>(),
                                  MsgSent<CharPickUp>(),   MsgSent<CharCancel>(), MsgSent<CharUseGadget>(),
                                  MsgSent<CharSavePrefs>()};
static constexpr MsgDef RECEIVED[] = {
    MsgReceived<OnRecord<CharTellClass>>(),
    MsgReceived<OnRecord<CharTellPlayer>>(),
    MsgReceived<OnRecord<CharTellPlayerGone>>(),
    MsgReceived<OnRecord<CharTellName>>(),
    MsgReceived<OnRecord<CharUpdate>>(),
    MsgReceived<OnRecord<CharUpdateFloat>>(),
    MsgReceived<OnRecord<CharTellStatus>>(),
    MsgReceived<OnRecord<CharTellStat>>(),
    MsgReceived<OnRecord<CharTellAttackInterval>>(),
    MsgReceived<OnRecord<CharTellWorn>>(),
    MsgReceived<OnRecord<CharTellShot>>(),
    MsgReceived<OnRecord<CharTellShotHits>>(),
    MsgReceived<OnRecord<CharTellMapEffect>>(),
    MsgReceived<OnRecord<CharTellPrefs>>(),
};
const TopicMessages CHCLI_MESSAGES = {SENT, RECEIVED};

// --- looks

static constexpr struct {
    u8 shift;
    u8 bits;
} LOOKS[CHAR_LOOKS] = {{15, 5}, {10, 5}, {24, 6}, {20, 4}, {30, 2}, {1, 4}, {0, 1}, {5, 5}};

static u32 LookMask(CharLook slot) { return (1u << LOOKS[slot].bits) - 1; }

i32 CharCliAppearanceGetSlot(CharLook slot, u32 appearance) {
    if (!VERIFY(slot < CHAR_LOOKS)) return 0;
    const i32 value = static_cast<i32>(appearance >> LOOKS[slot].shift & LookMask(slot));
    return slot == CHAR_LOOK_HEIGHT && value >= 8 ? value - 16 : value;
}

u32 CharCliAppearanceMakeSlot(CharLook slot, i32 value) {
    if (!VERIFY(slot < CHAR_LOOKS)) return 0;
    return (static_cast<u32>(value) & LookMask(slot)) << LOOKS[slot].shift;
}

// --- agents and players

u32                  CharCliAgentGetControlled() { return 0; }
const CodedChar *    CharCliAgentGetName(u32) { return nullptr; }
CharAllegiance       CharCliAgentGetAllegiance(u32) { return CHAR_ALLY; }
const CharClass *    CharCliAgentGetClassData(u32) { return nullptr; }
const CharClass *    CharCliClassGetData(u32) { return nullptr; }
u32                  CharCliAgentGetProfessionPrimary(u32) { return 0; }
u32                  CharCliAgentGetProfessionSecondary(u32) { return 0; }
u32                  CharCliAgentGetHandItem(u32, u32) { return 0; }
const CharOverride * CharCliAgentGetModelOverride(u32) { return nullptr; }
u32                  CharCliAgentGetOverrideItem(u32, u32) { return 0; }
u32                  CharCliAgentGetOverrideDye(u32, u32) { return 0; }
u32                  CharCliAgentGetModeValue(u32) { return 0; }
bool                 CharCliAgentInSet(u32) { return false; }

bool TeamTokenIsNonTeam(u32 teamToken) {  // "nonc" and "nonn"
    return teamToken == 0x6E6F6E63 || teamToken == 0x6E6F6E6E;
}

u32               CharCliPlayerGetAgent(u32) { return 0; }
const char16_t *  CharCliPlayerGetName(u32) { return nullptr; }
const char16_t *  CharCliPlayerGetCharName(u32) { return nullptr; }
u32               CharCliPlayerFindByName(const char16_t *) { return 0; }
const CharClass * CharCliPlayerGetClassData(u32) { return nullptr; }
u32               CharCliPlayerGetPartySize(u32) { return 0; }
bool              CharCliPlayerIsPvp() { return false; }
bool              CharCliGetOwnTagHidden() { return false; }
bool              CharCliSendAgentMsg44(u32, bool) { return false; }
bool              CharCliSendAgentMsg57(u32) { return false; }
bool              CharCliSendAgentMsg63(u32, bool) { return false; }
bool              CharCliSendAgentMsg69(u32, bool) { return false; }
bool              CharCliSendAgentMsg87(u32, bool) { return false; }
bool              CharCliCancelAction() { return false; }
bool              CharCliBundleDrop() { return false; }
bool              CharCliFocusAgent(u32) { return false; }
bool              CharCliFocusPlayer(u32) { return false; }
