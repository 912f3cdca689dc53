// The game connection: travel to a game server, and keep-alive pings.
#include "base/rtl/log.h"
#include "base/rtl/time.h"
#include "engine/agent/agmsg.h"
#include "net/const/gamemsg.h"
#include "qv/net/cli/gcconn.h"
#include <algorithm>

// Finds a game server through the login connection, then holds and watches one connection to it.
// The travel reply delivers an address and two tokens; GcEnterGame opens the connection with them,
// and the tokens are sent once it is established. From then on the timer sends pings, flushes
// messages and ends a connection that has been silent too long, while the answers supply the
// quality figures. All of this shares s_game, which GcEnterGame starts afresh.
static constexpr u32 PING_INTERVAL_MS = 5000;
static constexpr u32 PING_SAMPLES = 10;

static struct {
    MsgConn * conn;
    NetAddr server;
    u32 tokenA;
    u32 tokenB;
    // Measured with GcGetClockMs, while the ping times below use TimeGetMs; the two clocks must
    // not be compared.
    u32 lastReceiveMs;     // last received data, or start of the connection
    u32 lastPingMs;        // time of the last ping
    u32 unansweredPingMs;  // time of the first unanswered ping; 0: none
    // A ring of the latest round trips; 0 marks a slot that is not filled yet.
    u32 pingSamplesMs[PING_SAMPLES];
    u32 pingCount;
    f32 serverLoad;
} s_game;

// A connection that is still being set up or has ended is not in encrypted mode, so callers get
// null for it.
MsgConn * GcGetGameConnection() {
    return s_game.conn && MsgConnGetMode(s_game.conn) == MSGCONN_MODE_ENCRYPTED ? s_game.conn : nullptr;
}

bool GcIsGameConn(const MsgConn * conn) { return conn == s_game.conn; }

// Depends on the character, the connection and the session, so code that changes one of them calls
// GcPostFriendsAvailable.
bool GcFriendsAvailable() {
    return GcCharacterFind(nullptr) && GcGetGameConnection() && GcSessionGet() != GC_SESSION_EXPIRED;
}

void GcPostFriendsAvailable() { GcPost(GC_EVENT_FRIENDS, GcFriends{GcFriendsAvailable()}); }

// --- travel ---

static void ApplyTravelReply(const void * reply, void * event) {
    const auto * message = static_cast<const TravelMsg *>(reply);
    auto * travelReply = static_cast<GcTravelReply *>(event);
    travelReply->map = message->map;
    travelReply->server = message->server;
    travelReply->tokenA = message->tokenA;
    travelReply->tokenB = message->tokenB;
}

// The event starts with the requested map, which the reply then overwrites with the server's.
void GcTravel(const GcTravelTarget & target) {
    static constexpr GcRequestKind TRAVEL_REQUEST = {GC_REQUEST_TRAVEL, GC_EVENT_TRAVEL, ApplyTravelReply,
                                                     GC_IS_REPEATABLE};
    GcQueueRequest(TRAVEL_REQUEST,
                   TravelRequest{.gameType = target.gameType,
                                 .map = target.map,
                                 .territory = target.territory,
                                 .district = target.district,
                                 .language = target.language,
                                 .data = target.data,
                                 .key = target.key},
                   GcTravelReply{.map = target.map});
}

static void ApplyDistrictCountsReply(const void * reply, void * event) {
    const auto * message = static_cast<const DistrictCountsMsg *>(reply);
    auto * districtCounts = static_cast<GcDistrictCounts *>(event);
    districtCounts->map = message->map;
    districtCounts->territory = message->key;  // the server returns the key of the request
    MemCopy(districtCounts->counts, message->counts.items, sizeof(districtCounts->counts));
}

void GcQueueDistrictCounts(u32 gameType, u32 map, u32 key) {
    static constexpr GcRequestKind DISTRICT_COUNTS_REQUEST = {GC_REQUEST_NONE, GC_EVENT_DISTRICT_COUNTS,
                                                              ApplyDistrictCountsReply, GC_IS_REPEATABLE};
    GcQueueRequest(DISTRICT_COUNTS_REQUEST,
                   GetDistrictCountsRequest{.gameType = gameType, .map = map, .key = key},
                   GcDistrictCounts{.map = map, .territory = key});  // the key is a territory
}

// --- the connection ---

static void EndConnection(u32 result) {
    // Makes repeated calls harmless: the end of a connection is posted once, even if both an event
    // and the timer notice it.
    if (!s_game.conn) return;
    // The agents must let go of the connection before it is closed.
    AgentSetConnection(nullptr);
    // The pointer is cleared before the close runs, so GcGetGameConnection already returns null,
    // and the friends event below reports them as unavailable.
    MsgConnClose(std::exchange(s_game.conn, nullptr));
    GcPost(GC_EVENT_GAME_ENDED, GcGameConnection{result, s_game.server});
    GcPostFriendsAvailable();
}

void GcEnterGame(const NetAddr & server, u32 tokenA, u32 tokenB) {
    // Must come first, because the next line overwrites the pointer to the old connection.
    EndConnection(NET_SUCCESS);
    // Clears the ping samples and the load of the previous server. The receive time starts now, so
    // the timeout also limits how long connecting may take.
    s_game = {.server = server, .tokenA = tokenA, .tokenB = tokenB, .lastReceiveMs = GcGetClockMs()};
    s_game.conn = MsgConnOpen(MSG_PROTOCOL_GAME, MSG_DEFAULT_OWNER, nullptr, server, GcGetPostProc(), 0);
}

void GcDisconnect() {
    // Otherwise a travel that is still open could deliver a new server after the player has left.
    GcCancel(GC_REQUEST_TRAVEL);
    EndConnection(NET_SUCCESS);
}

// Unlike EndConnection, this posts no events.
void GcGameClose() {
    AgentSetConnection(nullptr);
    MsgConnClose(std::exchange(s_game.conn, nullptr));
}

void GcGameOnConnEvent(u32 code) {
    // Any event of the connection counts as a sign of life and restarts the timeout.
    s_game.lastReceiveMs = GcGetClockMs();
    if (MsgConnGetMode(s_game.conn) == MSGCONN_MODE_ENDED) {
        EndConnection(MsgConnGetResult(s_game.conn));
    } else if (code == MSGCONN_CONNECTED) {
        // For example, at 8000 this stores 3000, and the timer finds 3000 + 5000 not later than
        // the present time.
        s_game.lastPingMs = TimeGetMs() - PING_INTERVAL_MS;  // a ping is due with the next timer
        MsgSend(s_game.conn, GameEnterRequest{.tokenA = s_game.tokenA, .tokenB = s_game.tokenB});
        // Sends the tokens at once instead of with the next timer. The agents get the connection
        // only afterwards, so their messages follow the tokens.
        MsgConnFlush(s_game.conn);
        AgentSetConnection(s_game.conn);
        GcPost(GC_EVENT_GAME_CONNECTED, GcGameConnection{NET_SUCCESS, s_game.server});
        GcPostFriendsAvailable();
    }
}

void GcGameOnTimer() {
    if (!s_game.conn) return;
    MsgConn * conn = GcGetGameConnection();
    // The result tells a working connection that fell silent from one that was never established.
    if (GcHasTimedOut(s_game.lastReceiveMs))
        return EndConnection(conn ? NET_CONNECTION_LOST : NET_NO_CONNECTION);
    if (MsgConnGetMode(s_game.conn) == MSGCONN_MODE_ENDED)
        return EndConnection(MsgConnGetResult(s_game.conn));
    // While connecting there is nothing to send, but the timeout above already applies.
    if (!conn) return;
    if (!TimeIsBefore(TimeGetMs(), s_game.lastPingMs + PING_INTERVAL_MS)) {
        s_game.lastPingMs = TimeGetMs();
        // Later pings do not move this time. With unanswered pings at 10000 and 15000, the wait at
        // 17000 is 7000 ms, not 2000.
        if (!s_game.unansweredPingMs) s_game.unansweredPingMs = s_game.lastPingMs;
        MsgSend(conn, GamePing{.time = s_game.lastPingMs});
    }
    MsgConnFlush(conn);
}

// --- connection quality ---

static void OnPong(const GamePong & message) {
    // The server returns the time of the ping, so no list of sent pings is needed. Unsigned
    // subtraction stays right when the clock wraps.
    const u32 pingMs = TimeGetMs() - message.time;
    s_game.unansweredPingMs = 0;
    // Written so that a NaN fails the test too and becomes 0.
    s_game.serverLoad = message.load >= 0 && message.load <= 1 ? message.load : 0;
    // Also rejects a time that lies in the future, since the difference wraps to a huge number.
    // The eleventh sample has index 10 % 10 = 0 and replaces the oldest.
    if (pingMs < GC_TIMEOUT_MS) s_game.pingSamplesMs[s_game.pingCount++ % PING_SAMPLES] = pingMs;
}

u32 GcGetUnansweredPingMs() {
    return s_game.conn && s_game.unansweredPingMs ? TimeGetMs() - s_game.unansweredPingMs : 0;
}

// The last value is at least the current wait, so a stalled connection shows up before any answer:
// with a last sample of 60 and a wait of 7000, it is 7000.
void GcGetPingStats(u32 * lastMs, u32 * averageMs) {
    u32 totalMs = 0, count = 0;
    *lastMs = *averageMs = 0;
    if (!s_game.conn) return;
    for (const u32 pingMs : s_game.pingSamplesMs) {
        totalMs += pingMs;
        // Empty slots do not lower the average: samples of 40 and 60 give 100 / 2 = 50.
        count += pingMs != 0;
    }
    *lastMs = s_game.pingCount ? s_game.pingSamplesMs[(s_game.pingCount - 1) % PING_SAMPLES] : 0;
    *lastMs = std::max(*lastMs, GcGetUnansweredPingMs());
    *averageMs = count ? totalMs / count : 0;
}

// Keeps the last reported load after the connection has ended, until GcEnterGame resets it.
void GcGetServerCpu(f32 * load) { *load = s_game.serverLoad; }

// --- messages ---

void GcGameRegisterMessages() {
    static constexpr MsgDef GAME_SENT[] = {MsgSent<GamePing>(), MsgSent<GameEnterRequest>()};
    static constexpr MsgDef GAME_RECEIVED[] = {MsgReceived<OnPong>()};
    // Travel and district counts are asked of the login server, so they are registered for its
    // protocol and not for that of the game.
    static constexpr MsgDef LOGIN_SENT[] = {MsgSent<TravelRequest>(), MsgSent<GetDistrictCountsRequest>()};
    static constexpr MsgDef LOGIN_RECEIVED[] = {
        MsgReceived<GcOnReply<TravelMsg>>(),
        MsgReceived<GcOnReply<DistrictCountsMsg>>(),
    };
    MsgChannelRegister(MSG_PROTOCOL_GAME, MSG_DEFAULT_OWNER, GAME_SENT, ArrayLength(GAME_SENT), GAME_RECEIVED,
                       ArrayLength(GAME_RECEIVED));
    MsgChannelRegister(MSG_PROTOCOL_LOGIN, MSG_DEFAULT_OWNER, LOGIN_SENT, ArrayLength(LOGIN_SENT),
                       LOGIN_RECEIVED, ArrayLength(LOGIN_RECEIVED));
}
