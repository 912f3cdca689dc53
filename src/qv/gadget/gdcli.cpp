/*
 * Turns received messages about gadgets and the map into calls to the agent views and the map, and
 * keeps gadget kinds and names for lookups. The agent class factory links an agent to its kind,
 * while a message brings the kind's data. These can come in either order: OnAgentNotice or OnKind
 * creates the view, whichever completes the pair. GadgetCliStart has to run before gadget agents
 * are created, since only the factory fills gadgetByAgent.
 */
#include "qv/gadget/gdcli.h"
#include "base/archive/filepath.h"
#include "engine/agent/agent.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/text/text.h"
#include "qv/agentview/avobject.h"
#include "qv/const/constcolor.h"
#include "qv/mission/mscliteam.h"
#include "qv/state/msg/gdcli.h"
#include "qv/state/topic.h"
#include <cmath>
#include <string>
#include <unordered_map>

// data.name points to the characters of name, and a short string can hold them inside the record
// itself. A copied or moved record would then point into the old one, so records are filled in
// place in the map.
struct GadgetRecord {
    GadgetData data;
    std::u16string name;
};
struct Gadgets {
    static constexpr Topic TOPIC = TOPIC_GDCLI;

    std::unordered_map<u32, GadgetRecord> gadgetKinds;
    std::unordered_map<u32, u32> gadgetByAgent;
    std::unordered_map<u32, std::u16string> customNames;  // by agent, instead of the kind's
};
static Gadgets & State() { return TopicState<Gadgets>(); }

// --- agents -------------------------------------------------------------------------------------------

static void OnAgentNotice(const AgentNotifyMsg & msg) {
    const u32 agent = msg.targetAgent;
    Gadgets & state = State();
    const auto gadget = state.gadgetByAgent.find(agent);
    if (gadget == state.gadgetByAgent.end()) return;
    // Without the kind's data there is nothing to build a view from yet. OnKind creates the view
    // later for such agents.
    if (msg.code == NOTIFY_CREATE && GadgetCliGetData(gadget->second)) AvCreateGadget(agent, gadget->second);
    if (msg.code != NOTIFY_DESTROY) return;
    AvDestroyGadget(agent);
    state.gadgetByAgent.erase(agent);
    state.customNames.erase(agent);
}

void GadgetCliStart() {
    for (const AgentDef def : {AGENT_DEF_GADGET, AGENT_DEF_GADGET_2})
        AgentSetClassFactory(def, [](u32 agent, u32 gadget, AgentClient * client) {
            State().gadgetByAgent[agent] = gadget;
            client->notify = OnAgentNotice;
        });
}

// The pointer stays valid when kinds are added, because unordered_map does not move its elements.
// A repeated message for the kind changes the data behind it.
const GadgetData * GadgetCliGetData(u32 gadget) {
    const auto found = State().gadgetKinds.find(gadget);
    return found == State().gadgetKinds.end() ? nullptr : &found->second.data;
}

// A custom name wins over the kind's name. Null means that the agent or its kind is unknown, or
// that the kind has no name.
const CodedChar * GadgetCliGetName(u32 agent) {
    const Gadgets & state = State();
    if (const auto customName = state.customNames.find(agent); customName != state.customNames.end())
        return reinterpret_cast<const CodedChar *>(customName->second.c_str());
    const auto found = state.gadgetByAgent.find(agent);
    const GadgetData * data = found == state.gadgetByAgent.end() ? nullptr : GadgetCliGetData(found->second);
    return data ? data->name : nullptr;
}

// --- gadget messages ----------------------------------------------------------------------------------

static void OnKind(const GadgetKindMsg & message) {
    constexpr usize MAX_KINDS = 10000;
    auto & gadgetKinds = State().gadgetKinds;
    if (!TOPIC_CHECK(TopicHasSpace(gadgetKinds, message.gadget, MAX_KINDS) && message.percent &&
                     TopicIsValidText(message.name)))
        return;
    // This has to be asked before operator[] below, which inserts the kind. A repeated message
    // only updates the data, so that no agent gets a second view.
    const bool isNew = !gadgetKinds.contains(message.gadget);
    GadgetRecord & kind = gadgetKinds[message.gadget];
    kind.name = message.name;
    kind.data = {.model = message.model,
                 .flags = message.flags,
                 .percent = message.percent,
                 .name =
                     kind.name.empty() ? nullptr : reinterpret_cast<const CodedChar *>(kind.name.c_str())};
    // For example, if agent 7 of kind 50 was created first, OnAgentNotice found no data for 50,
    // and the view is made here when kind 50 arrives.
    for (const auto & [agent, gadget] : State().gadgetByAgent)
        if (isNew && gadget == message.gadget) AvCreateGadget(agent, gadget);  // the agent came first
}

static void OnName(const GadgetNameMsg & message) {
    // Names are accepted only for registered agents. Each custom name thus belongs to an entry of
    // gadgetByAgent, and OnAgentNotice removes both together.
    if (!TOPIC_CHECK(State().gadgetByAgent.contains(message.agent) && TopicCodedText(message.name))) return;
    State().customNames[message.agent] = message.name;
    AvUpdateName(message.agent);
}

static void OnAction(const GadgetActionMsg & message) {
    const u32 agent = message.agent, value = message.value;
    switch (message.action) {
    case GADGET_ACTIVATE: AvGadgetActivate(agent, value); break;
    case GADGET_IDLE: AvGadgetIdle(agent, value); break;
    case GADGET_LAUNCH: AvGadgetLaunch(agent); break;
    case GADGET_DISABLE: AvGadgetSetDisabled(agent, value); break;
    case GADGET_SET_TEAM: AvGadgetSetTeam(agent, value); break;
    case GADGET_SET_TEAM_COLOR: AvGadgetSetTeamColor(agent, value); break;
    // A string literal is never null, so its negation always fails the check, and the text says
    // what was expected.
    default: TOPIC_CHECK(!"a known action of gadgets");
    }
}

static void OnProjectile(const GadgetProjectileMsg & message) {
    if (TOPIC_CHECK(std::isfinite(message.flightSeconds) && TopicIsValidPoint(message.target)))
        AvGadgetProjectile(message.agent, message.projectileId, message.flightSeconds, message.effect,
                           {message.target.x, message.target.y, message.plane});
}
static void OnProjectileHit(const GadgetProjectileHitMsg & message) {
    AvGadgetProjectileHit(message.agent, message.projectileId, message.damageKind);
}

// --- the map ------------------------------------------------------------------------------------------

// Banners display the tabard of the team's first party. All other textures get the team's colour.
static void PaintTeamTexture(HGrTexture texture, u32 team, bool isBanner) {
    const u32 party = MissionCliGetTeamPartyId(team);
    const u32 teamColor = MissionCliGetPartyTeamColor(party);
    // A banner whose party has no tabard gets the colour as well, and a colour of 0 leaves the
    // texture unchanged.
    const GuildTabard * const tabard = isBanner ? MissionCliGetPartyTabard(party) : nullptr;
    if (tabard)
        CpsPaintEmblem(texture, teamColor, tabard);
    else if (teamColor)
        GrTextureAdjustColor(texture, ConstColorGetTeamShift(teamColor));
}

static void OnProp(const MapPropMsg & message) {
    constexpr u32 SIGHT_BLOCKED = 1, SIGHT_CLEAR = 2;
    const u32 prop = message.prop, value = message.value;
    if (!MapIsCreated()) return;
    switch (message.action) {
    case MAP_PROP_ANIMATION: MapSetPropAnimation(prop, value, message.extra); break;
    case MAP_PROP_TEAM_COLOR: MapSetPropTeamColor(prop, value, PaintTeamTexture); break;
    case MAP_PROP_RESTORE:
        if (TOPIC_CHECK(value < MODEL_BLITS)) MapPropRestoreBlit(prop, value);
        break;
    case MAP_PROP_PLANE: MapSetPropPlaneEnabled(prop, value, message.extra); break;
    case MAP_PROP_LINE_OF_SIGHT:
        if (TOPIC_CHECK(value == SIGHT_BLOCKED || value == SIGHT_CLEAR)) MapSetSightState(prop, value);
        break;
    default: TOPIC_CHECK(!"a known change of a prop");
    }
}

static void OnPropColor(const MapPropColorMsg & message) {
    const GrColorAdjustment color = {.brightness = message.brightness,
                                     .contrast = message.contrast,
                                     .hue = message.hue,
                                     .saturation = message.saturation,
                                     .value = message.value};
    // One sum tests all five values, since a NaN or an infinity in any of them makes it
    // non-finite; infinities of opposite sign give NaN.
    if (TOPIC_CHECK(
            std::isfinite(color.brightness + color.contrast + color.hue + color.saturation + color.value)) &&
        MapIsCreated())
        MapSetPropColor(message.prop, color);
}

static void OnWeather(const MapWeatherMsg & message) {
    // A NaN already fails the comparison with 0, and isfinite excludes infinity. A fade of 0
    // seconds is accepted.
    if (TOPIC_CHECK(message.seconds >= 0 && std::isfinite(message.seconds)) && MapIsCreated())
        MapEnvFade(message.fromTag, message.toTag, message.seconds);
}

static void OnFireworks(const MapFireworksMsg & message) {
    if (!MapIsCreated()) return;
    if (!message.isOn) {
        MapFireworksStop();
        return;
    }
    if (!TOPIC_CHECK(message.sparks.count == MapFireworksMsg::SPARKS)) return;
    const u32 * const sparkFiles = message.sparks.items;
    const FilePath sparkPaths[] = {FilePath(sparkFiles[0]), FilePath(sparkFiles[1]), FilePath(sparkFiles[2]),
                                   FilePath(sparkFiles[3])};
    // A sound id of 0 means no sound and is passed as null. The paths are locals so that they
    // outlive the call.
    const FilePath soundPath(message.sound), skyPath(message.sky);
    MapFireworksStart({{sparkPaths[0], sparkPaths[1], sparkPaths[2], sparkPaths[3]},
                       message.sound ? static_cast<const char16_t *>(soundPath) : nullptr,
                       message.palette,
                       skyPath});
}

static constexpr MsgDef RECEIVED[] = {
    MsgReceived<OnKind>(),       MsgReceived<OnName>(),          MsgReceived<OnAction>(),
    MsgReceived<OnProjectile>(), MsgReceived<OnProjectileHit>(), MsgReceived<OnProp>(),
    MsgReceived<OnPropColor>(),  MsgReceived<OnWeather>(),       MsgReceived<OnFireworks>(),
};
// The first list, for messages to send, is empty because this topic only receives.
const TopicMessages GDCLI_MESSAGES = {{}, RECEIVED};
