// Somebody who presses whatever there is, in any order, while the servers are late, refuse, and say nonsense. The client
// stays, and in the end it can be played as before. Longer, and with other ideas:
//
//     MONKEY_STEPS=300 MONKEY_NONSENSE=3 MONKEY_ACCOUNT=arena TEST_SEED=2 ./check journeys
//
// MONKEY_NONSENSE: so many senseless messages come after each step.
#include "engine/frame/frameint.h"
#include "qv/char/chcli.h"
#include "qv/const/constkey.h"
#include "qv/net/cli/gc.h"
#include "qv/net/cli/gctrans.h"
#include "qv/ui/game/controls/gmhud.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uievents.h"
#include "sandbox/peer/game/peergame.h"
#include "testlib/player/town.h"
#include "testlib/wildmessages.h"
#include <cstdlib>
#include <cstring>

namespace {

class Monkey {
public:
    explicit Monkey(Player & player) : m_player(player) {}

    void Play(u32 steps, u32 nonsense);
    bool CouldLeave() const {
        return m_couldLeave;
    }  // on the whole screen there is a cross that ends the client

private:
    void Once();
    Coord2i Anything();  // the middle of a frame that is seen
    Coord2i Anywhere() {
        return {static_cast<i32>(m_random.Below(m_screen.x)), static_cast<i32>(m_random.Below(m_screen.y))};
    }
    void Carry(Coord2i from, Coord2i to);
    void Trouble();
    void Command();
    void Nonsense();
    u32 Number();

    Player & m_player;
    Coord2u m_screen = {1024, 768};
    TestRandom m_random;
    bool m_couldLeave = false;
};

Coord2i Monkey::Anything() {
    Coord2f chosen = {};
    u32 count = 0;
    const auto Look = [&](const auto & self, const Frame * parent) -> void {
        for (const Frame * frame : parent->children) {
            if (FrameIsDestroying(frame->id) || !FrameIsShown(frame->id)) continue;
            const Rect2f &at = frame->outer, &clip = frame->clip;
            const Coord2f middle = {(at.x0 + at.x1) / 2, (at.y0 + at.y1) / 2};
            const bool isInSight =
                middle.x > clip.x0 && middle.x < clip.x1 && middle.y > clip.y0 && middle.y < clip.y1;
            if (isInSight && m_random.OneIn(++count)) chosen = middle;
            self(self, frame);
        }
    };
    Look(Look, FrameRoot());
    const Rect2f & all = FrameRoot()->outer;
    if (!count || all.x1 <= 0 || all.y1 <= 0) return Anywhere();  // the window is minimised
    return {static_cast<i32>(chosen.x / all.x1 * static_cast<f32>(m_screen.x)),
            static_cast<i32>((1 - chosen.y / all.y1) * static_cast<f32>(m_screen.y))};
}

void Monkey::Carry(Coord2i from, Coord2i to) {
    const auto Post = [&](u32 type, Coord2i at) {
        OsInputPostEvent({type, at.x, at.y, FRAME_BUTTON_LEFT, 0, nullptr});
        m_player.Wait(20);
    };
    Post(OS_INPUT_MOUSE_MOVE, from);
    Post(OS_INPUT_BUTTON_DOWN, from);
    Post(OS_INPUT_MOUSE_MOVE, to);
    Post(OS_INPUT_BUTTON_UP, to);
}

// --- the servers

void Monkey::Trouble() {
    constexpr PeerFault::Kind KINDS[] = {PeerFault::REFUSE, PeerFault::LATE, PeerFault::SILENT};
    constexpr u32 LATE_MS = 8000, RESULTS = 200;
    const PeerFault::Kind kind = KINDS[m_random.Below(3)];
    const PeerFault fault = {.kind = kind,
                             .value = 1 + m_random.Below(kind == PeerFault::LATE ? LATE_MS : RESULTS)};
    m_player.Servers().Run([&] {
        m_player.Servers().ClearFaults();
        m_player.Servers().Fail(fault);
    });
}

// What only these servers can do opens windows that would take long to find.
void Monkey::Command() {
    std::vector<const char *> names;
    for (const PeerTopic * topic : PEER_TOPICS)
        for (const GameCommand & command : topic->commands) names.push_back(command.name);
    std::string line = std::string("/") + names[m_random.Below(static_cast<u32>(names.size()))];
    for (u32 i = m_random.Below(3); i--;)
        line += ' ' + std::to_string(m_random.Below(m_random.OneIn(3) ? 900 : 6));
    m_player.Key(OS_KEY_ESCAPE);
    m_player.Key(OS_KEY_ENTER);
    m_player.Type(line);
    m_player.Key(OS_KEY_ENTER);
}

u32 Monkey::Number() {
    constexpr u32 ODD[] = {0, 1, 0x7FFFFFFF, 0x80000000, ~0u, 0x7F800000, 0x7FC00000, 0x3F800000};
    return m_random.OneIn(3)   ? ODD[m_random.Below(ArrayLength(ODD))]
           : m_random.OneIn(2) ? m_random.Below(64)
           : m_random.OneIn(2) ? CharCliAgentGetControlled()
                               : m_random.Below(1000);
}

void Monkey::Nonsense() {
    const bool isLogin = m_random.OneIn(5);
    if (!(isLogin ? GcLoginGetConn() : GcGetGameConnection())) return;  // nobody would say it
    u8 bytes[400], piece[MSG_MAX_WIRE_BYTES];
    m_random.Fill(bytes, sizeof(bytes));
    const MsgChannel & channel = *MsgChannelFind(isLogin ? MSG_PROTOCOL_LOGIN : MSG_PROTOCOL_GAME, 0);
    const u32 count = RandomMessages(bytes, sizeof(bytes)).Write(channel, piece);
    const u32 serial = m_random.Below(64);  // by which an answer of the login server finds its question
    if (isLogin) std::memcpy(piece + 2, &serial, sizeof(serial));
    MsgDecoder decoder;
    decoder.Receive(channel, count, piece, 0);
}

// --- the hands

void Monkey::Once() {
    constexpr u32 KEYS[] = {OS_KEY_ESCAPE, OS_KEY_ENTER, OS_KEY_TAB, OS_KEY_SPACE, OS_KEY_DELETE, OS_KEY_UP};
    constexpr Coord2u SCREENS[] = {{1024, 768}, {800, 600}, {640, 480}, {1000, 300}};
    const u32 modifiers = m_random.OneIn(6) ? 1u << m_random.Below(3) : 0;
    const auto button = static_cast<FrameButton>(m_random.OneIn(4) ? 2 : 0);
    switch (m_random.Below(24)) {
    case 0:
    case 1: return m_player.Key(m_random.Below(OS_KEYS), modifiers);
    case 2:
        return m_player.Key(
            GmGetActionKey(CONST_KEY_FIRST + m_random.Below(CONST_KEY_TERM - CONST_KEY_FIRST)));
    case 3: return m_player.Key(KEYS[m_random.Below(ArrayLength(KEYS))], modifiers);
    case 4: return m_player.Type(std::to_string(Number()));
    case 5: return Wheel(m_player, static_cast<i32>(m_random.Below(5)) - 2, Anywhere());
    case 6: return Press(m_player, Anywhere(), button, 50);
    case 7: return Pull(m_player, Anywhere(), {Anywhere().x - 512, Anywhere().y - 384}, button);
    case 8: return Carry(Anything(), Anything());
    case 9: {
        const Coord2i at = Anything();
        for (u32 click = 0; click < 2; ++click) Press(m_player, at, FRAME_BUTTON_LEFT, 20);
        return;
    }
    case 10:
        if (m_random.OneIn(4)) m_player.Resize(m_screen = SCREENS[m_random.Below(ArrayLength(SCREENS))]);
        return;
    case 11:
        if (m_random.OneIn(4)) UiLanguageTrySet(m_random.Below(12), UI_LANGUAGE_TEXT);
        return;
    case 12: return Trouble();
    case 13: return Nonsense();
    case 14:
    case 15: return Command();
    case 16: return m_player.Wait(m_random.Below(500));
    default: return Press(m_player, Anything(), button, 20);
    }
}

// Again, when it came to nothing: what has ended late puts a notice before the screen, or another screen in its place.
void Insist(Player & player, const std::function<void()> & act, const std::function<bool()> & isDone) {
    constexpr u32 EACH_MS = 10000, STEP_MS = 200;
    u32 passed = EACH_MS;
    player.Until([&] {
        if (isDone()) return true;
        if (passed >= EACH_MS) act();
        passed = passed >= EACH_MS ? 0 : passed + STEP_MS;
        player.Wait(STEP_MS);
        return false;
    });
}

bool CanLogIn(Player & player) {
    const FrameId field = UiGetState() == UI_STATE_LOGIN ? player.Find("EditAccount") : FRAME_NONE;
    return field && FrameIsEnabledInTree(field);
}

// From wherever the monkey has gone, also out of the game, somebody finds the way into the town.
void EnterAgain(Player & player, const std::string & account) {
    player.Servers().Run([&] { player.Servers().ClearFaults(); });
    player.Resize({1024, 768});
    UiLanguageTrySet(TEXT_ENGLISH, UI_LANGUAGE_TEXT);
    player.Until([&] {
        const bool hasOptions = player.Sees(", version ");
        if (CanLogIn(player) && !hasOptions) return true;  // nothing is open before it
        if (hasOptions) FrameBroadcast(OptionsOpen{});     // ... no more
        player.Key(OS_KEY_ESCAPE);
        FrameBroadcast(LeaveRequested{false});
        player.Wait(1000);
        return false;
    });
    player.Wait(1000);
    const auto LogIn = [&] {
        if (CanLogIn(player)) {
            if (player.Find("EditSecurity")) player.Type("EditSecurity", "");
            player.Type("EditAccount", account + "@sandbox.invalid");
            player.Type("EditPassword", "sandbox");
        }
        player.Key(OS_KEY_ENTER);
    };
    Insist(player, LogIn, [] { return UiGetState() == UI_STATE_CHAR_SELECT; });
    player.Wait(600);
    Insist(player, [&] { player.Key(OS_KEY_ENTER); }, [] { return UiGetState() != UI_STATE_CHAR_SELECT; });
    Arrive(player);
}

void Monkey::Play(u32 steps, u32 nonsense) {
    constexpr u32 LONG = 30;
    u32 outside = 0;
    for (u32 i = 0; i < steps && !m_player.IsOver(); ++i) {
        m_couldLeave = m_player.Find("BtnExit");
        Once();
        for (u32 said = 0; said < nonsense && !m_player.IsOver(); ++said) Nonsense();
        outside = UiGetState() == UI_STATE_GAME ? 0 : outside + 1;
        if (outside < LONG) continue;
        EnterAgain(m_player, "player");
        m_screen = {1024, 768};
        outside = 0;
    }
}

}  // namespace

static u32 Asked(const char * name, u32 usual) {
    const char * const asked = std::getenv(name);
    return asked ? static_cast<u32>(std::atoi(asked)) : usual;
}

TEST(Journey, AMonkeyPlays) {
    const char * const account = std::getenv("MONKEY_ACCOUNT");
    Player player({.offersAllLanguages = true});
    EnterTown(player, account ? account : "player");
    if (TestSeed() % 2 == 0) GoTo(player, WILDS);
    Monkey monkey(player);
    monkey.Play(Asked("MONKEY_STEPS", 80), Asked("MONKEY_NONSENSE", 0));
    if (player.IsOver()) {
        EXPECT_TRUE(monkey.CouldLeave()) << "the client has ended by itself";
        return;
    }
    player.ClearMissingAssets();
    EnterAgain(player, account ? account : "friend");
    player.Picture("monkey_after");
}
