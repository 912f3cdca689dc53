/*
 * Runs the client's side of character creation around one agent id. MissionCliRequestCharCreate
 * travels to the creation instance, and OnReady then stores the preview agent. While that id is 0,
 * choices are not sent and the later answers are dropped. Choices go to the server and come back
 * as messages, which are passed on as events. OnCreated ends the exchange by disconnecting, while
 * OnRefused keeps the connection and the agent, so another attempt can be sent.
 */
#include "qv/mission/msclicreate.h"
#include "base/rtl/str.h"
#include "qv/char/chcli.h"
#include "qv/const/constchar.h"
#include "qv/const/constcolor.h"
#include "qv/mission/mscli.h"
#include "qv/mission/mstravel.h"
#include "qv/net/cli/gc.h"
#include "qv/state/msg/msclicreate.h"
#include "qv/state/topic.h"

struct CreationState {
    static constexpr Topic TOPIC = TOPIC_MSCLICREATE;
    u32 agent = 0;  // the preview figure; 0: no character creation
};
static CreationState & State() { return TopicState<CreationState>(); }

// --- messages ---

static void OnReady(const CreateReadyMsg & message) {
    if (!TOPIC_CHECK(message.agent && message.agent < AGENT_IDS && MissionCliGetMap() == MISSION_MAPS))
        return;  // only without a map: the client disconnects after the creation
    // Stored before the broadcast, so that a listener of CreationReady can already read the agent
    // and send requests.
    State().agent = message.agent;
    MissionTravelOnArrived();
    FrameBroadcast(CreationReady{});
}

static void OnProfession(const CreateProfessionMsg & message) {
    if (TOPIC_CHECK(State().agent && message.profession && message.profession < CHAR_PROFESSIONS))
        FrameBroadcast(ProfessionsChanged{State().agent, message.profession, PROFESSION_NONE});
}

static void OnCreated(const CreateDoneMsg & message) {
    if (!TOPIC_CHECK(State().agent && message.name[0])) return;
    // The name and the summary point into the message and are not copied; a listener that needs
    // them later must copy them.
    CharCreated created = {.name = message.name,
                           .map = message.map,
                           .summaryBytes = message.summary.count,
                           .summary = message.summary.items};
    // Guards the raw copy below: with a key of another size, MemCopy would read past the message's
    // key or cut it short.
    static_assert(sizeof created.key == sizeof message.key);
    MemCopy(created.key, &message.key, sizeof created.key);
    FrameBroadcast(created);
    // Character creation ends here, so the client disconnects.
    GcDisconnect();
}

static void OnRefused(const CreateRefusedMsg & message) {
    if (TOPIC_CHECK(State().agent)) FrameBroadcast(CreationRefused{message.error});
}

static constexpr MsgDef SENT[] = {MsgSent<CreateSetProfession>(), MsgSent<CreateSetColor>(),
                                  MsgSent<CreateCharacter>()};
static constexpr MsgDef RECEIVED[] = {MsgReceived<OnReady>(), MsgReceived<OnProfession>(),
                                      MsgReceived<OnCreated>(), MsgReceived<OnRefused>()};
const TopicMessages MSCLICREATE_MESSAGES = {SENT, RECEIVED};

// --- requests ---

void MissionCliRequestCharCreate(bool isPvp) {
    constexpr u32 ANY_LANGUAGE = ~0u;
    MissionCliTravel({.gameType = MISSION_GAME_CREATION,
                      .map = 0,
                      .territory = TERRITORY_UNCHANGED,
                      .data = isPvp,  // its meaning depends on the game type
                      .language = ANY_LANGUAGE});
}

bool MissionCliCreateCharacter(const char16_t * name, u32 appearance) {
    CreateCharacter request = {.appearance = appearance};
    StrCopy(request.name, name, ArrayLength(request.name));
    // The result only tells about the sending. Whether the server accepts the character is learned
    // later, in OnCreated or OnRefused.
    return State().agent && TopicSend(request);
}

u32 CharCliGetCreationAgent() { return State().agent; }

bool CharCliRequestProfession(u32 chapter, u32 profession) {
    // Profession 0 is refused like the values from CHAR_PROFESSIONS up, the same range that
    // OnProfession accepts from the server.
    return VERIFY(profession && profession < CHAR_PROFESSIONS) && State().agent &&
           TopicSend(CreateSetProfession{.chapter = chapter, .profession = profession});
}

bool ItemCliRequestColor(u32 slot, u32 color) {
    return VERIFY(slot < CREATE_SLOTS && color < ITEM_COLORS) && State().agent &&
           TopicSend(CreateSetColor{.slot = slot, .color = color});
}
