#include "qv/gadget/gdcli.h"
#include "base/archive/filepath.h"
#include "engine/agent/agent.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/text/text.h"
#include "qv/agentview/avthing.h"
#include "qv/const/constcolor.h"
#include "qv/mission/mscliteam.h"
#include "qv/state/msg/gdcli.h"
#include "qv/state/topic.h"
#include <cmath>
#include <string>
#include <unordered_map>

struct KnownGadget {
    GadgetData data;
    std::u16string name;
};
struct Gadgets {
    static constexpr Topic TOPIC = TOPIC_GDCLI;

    std::unordered_map<u32, KnownGadget> kinds;
    std::unordered_map<u32, u32> agents;            // by agent
    std::unordered_map<u32, std::u16string> names;  // by agent, instead of the kind's
};
static Gadgets & State() { return TopicState<Gadgets>(); }

// --- agents -------------------------------------------------------------------------------------------

static void OnAgentNotice(const AgentNotifyMsg & msg) {
    const u32 agent = msg.targetAgent;
    Gadgets & state = State();
    const auto found = state.agents.find(agent);
    if (found == state.agents.end()) return;
    if (msg.code == NOTIFY_CREATE && GadgetCliGetData(found->second)) AvCreateGadget(agent, found->second);
    if (msg.code != NOTIFY_DESTROY) return;
    AvDestroyGadget(agent);
    state.agents.erase(agent);
    state.names.erase(agent);
}

void GadgetCliStart() {
    for (const AgentDef def : {AGENT_DEF_GADGET, AGENT_DEF_GADGET_2})
        AgentSetClassFactory(def, [](u32 agent, u32 ownerData, AgentClient * client) {
            State().agents[agent] = ownerData;
            client->notify = OnAgentNotice;
        });
}

const GadgetData * GadgetCliGetData(u32 gadget) {
    const auto found = State().kinds.find(gadget);
    return found == State().kinds.end() ? nullptr : &found->second.data;
}

const CodedChar * GadgetCliGetName(u32 agent) {
    const Gadgets & state = State();
    if (const auto own = state.names.find(agent); own != state.names.end())
        return reinterpret_cast<const CodedChar *>(own->second.c_str());
    const auto found = state.agents.find(agent);
    const GadgetData * data = found == state.agents.end() ? nullptr : GadgetCliGetData(found->second);
    return data ? data->name : nullptr;
}

// --- gadget messages ----------------------------------------------------------------------------------

static void OnKind(const GadgetKindMsg & message) {
    constexpr usize MAX_KINDS = 10000;
    auto & kinds = State().kinds;
    if (!TOPIC_CHECK(TopicHasSpace(kinds, message.gadget, MAX_KINDS) && message.percent &&
                     TopicIsValidText(message.name)))
        return;
    const bool isNew = !kinds.contains(message.gadget);
    KnownGadget & kind = kinds[message.gadget];
    kind.name = message.name;
    kind.data = {message.model, message.flags, message.percent,
                 kind.name.empty() ? nullptr : reinterpret_cast<const CodedChar *>(kind.name.c_str())};
    for (const auto & [agent, gadget] : State().agents)
        if (isNew && gadget == message.gadget) AvCreateGadget(agent, gadget);  // the agent came first
}

static void OnName(const GadgetNameMsg & message) {
    if (!TOPIC_CHECK(State().agents.contains(message.agent) && TopicCodedText(message.name))) return;
    State().names[message.agent] = message.name;
    AvNameChanged(message.agent);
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
    default: TOPIC_CHECK(!"a known action of gadgets");
    }
}

static void OnProjectile(const GadgetProjectileMsg & message) {
    if (TOPIC_CHECK(std::isfinite(message.seconds) && TopicIsValidPoint(message.target)))
        AvGadgetProjectile(message.agent, message.projectileId, message.seconds, message.effect,
                           {message.target.x, message.target.y, message.plane});
}
static void OnProjectileHit(const GadgetProjectileHitMsg & message) {
    AvGadgetProjectileHit(message.agent, message.projectileId, message.damageKind);
}

// --- the map ------------------------------------------------------------------------------------------

// Banners display the tabard of the team's first party. All other textures get the team's colour.
static void PaintTeamTexture(HGrTexture texture, u32 team, bool isBanner) {
    const u32 party = MissionCliGetTeamPartyId(team, 0);
    const u32 teamColor = MissionCliGetPartyTeamColor(party);
    const GuildTabard * const tabard = isBanner ? MissionCliGetPartyTabard(party) : nullptr;
    if (tabard)
        CpsPaintEmblem(texture, true, teamColor, tabard);
    else if (teamColor)
        GrTextureAdjustColor(texture, ConstColorGetTeamShift(teamColor));
}

static void OnProp(const MapPropMsg & message) {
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
        if (TOPIC_CHECK(value == 1 || value == 2)) MapSetSightState(prop, value);
        break;
    default: TOPIC_CHECK(!"a known change of a prop");
    }
}

static void OnPropColor(const MapPropColorMsg & message) {
    const GrColorAdjustment color = {message.brightness, message.contrast, message.hue, message.saturation,
                                     message.value};
    if (TOPIC_CHECK(
            std::isfinite(color.brightness + color.contrast + color.hue + color.saturation + color.value)) &&
        MapIsCreated())
        MapSetPropColor(message.prop, color);
}

static void OnWeather(const MapWeatherMsg & message) {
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
    const u32 * const files = message.sparks.items;
    const FilePath sparks[] = {FilePath(files[0]), FilePath(files[1]), FilePath(files[2]),
                               FilePath(files[3])};
    const FilePath sound(message.sound), sky(message.sky);
    MapFireworksStart({{sparks[0], sparks[1], sparks[2], sparks[3]},
                       message.sound ? static_cast<const char16_t *>(sound) : nullptr,
                       message.palette,
                       sky});
}

static constexpr MsgDef RECEIVED[] = {
    MsgReceived<OnKind>(),       MsgReceived<OnName>(),          MsgReceived<OnAction>(),
    MsgReceived<OnProjectile>(), MsgReceived<OnProjectileHit>(), MsgReceived<OnProp>(),
    MsgReceived<OnPropColor>(),  MsgReceived<OnWeather>(),       MsgReceived<OnFireworks>(),
};
const TopicMessages GDCLI_MESSAGES = {{}, RECEIVED};
