// A monkey test: random input, while the servers delay and refuse requests, and send random messages. The client must not crash,
// and must be playable afterwards. To run longer, with other actions:
//
//     MONKEY_STEPS=300 MONKEY_MESSAGES=3 MONKEY_ACCOUNT=arena TEST_SEED=2 ./check journeys
//
// MONKEY_MESSAGES: random server messages after each step.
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
#include "testlib/randommessages.h"
#include <cstdlib>
#include <cstring>

namespace {

class Monkey {
public:
    explicit Monkey(Player & player) : m_player(player) {}

    void Play(u32 steps, u32 messagesPerStep);
    // Whether the last action could have exited the client: in full-screen mode there is an exit button.
    bool CouldExit() const { return m_couldExit; }

private:
    void DoRandomAction();
    Coord2i RandomFramePoint();  // the centre of a visible frame
    Coord2i RandomPoint() {
        return {static_cast<i32>(m_random.Below(m_screen.x)), static_cast<i32>(m_random.Below(m_screen.y))};
    }
    void Drag(Coord2i from, Coord2i to);
    void CauseServerFault();
    void TypeRandomCommand();
    void ReceiveRandomMessages();
    u32 RandomNumber();

    Player & m_player;
    Coord2u m_screen = {1024, 768};
    TestRandom m_random;
    bool m_couldExit = false;
};

Coord2i Monkey::RandomFramePoint() {
    Coord2f point = {};
    u32 frameCount = 0;
    const auto visit = [&](const auto & visitAgain, const Frame * parent) -> void {
        for (const Frame * frame : parent->children) {
            if (FrameIsDestroying(frame->id) || !FrameIsShown(frame->id)) continue;
            const Rect2f &rect = frame->outer, &clip = frame->clip;
            const Coord2f middle = {(rect.x0 + rect.x1) / 2, (rect.y0 + rect.y1) / 2};
            const bool isVisible =
                middle.x > clip.x0 && middle.x < clip.x1 && middle.y > clip.y0 && middle.y < clip.y1;
            if (isVisible && m_random.OneIn(++frameCount)) point = middle;
            visitAgain(visitAgain, frame);
        }
    };
    visit(visit, FrameRoot());
    const Rect2f & screen = FrameRoot()->outer;
    if (!frameCount || screen.x1 <= 0 || screen.y1 <= 0) return RandomPoint();  // the window is minimised
    return {static_cast<i32>(point.x / screen.x1 * static_cast<f32>(m_screen.x)),
            static_cast<i32>((1 - point.y / screen.y1) * static_cast<f32>(m_screen.y))};
}

void Monkey::Drag(Coord2i from, Coord2i to) {
    const auto post = [&](u32 type, Coord2i pixel) {
        OsInputPostEvent({type, pixel.x, pixel.y, FRAME_BUTTON_LEFT, 0, nullptr});
        m_player.Wait(20);
    };
    post(OS_INPUT_MOUSE_MOVE, from);
    post(OS_INPUT_BUTTON_DOWN, from);
    post(OS_INPUT_MOUSE_MOVE, to);
    post(OS_INPUT_BUTTON_UP, to);
}

// --- the servers

void Monkey::CauseServerFault() {
    constexpr PeerFault::Kind KINDS[] = {PeerFault::REFUSE, PeerFault::DELAY, PeerFault::IGNORE};
    constexpr u32 LATE_MS = 8000, RESULTS = 200;
    const PeerFault::Kind kind = KINDS[m_random.Below(3)];
    const PeerFault fault = {.kind = kind,
                             .value = 1 + m_random.Below(kind == PeerFault::DELAY ? LATE_MS : RESULTS)};
    m_player.Servers().Run([&] {
        m_player.Servers().ClearFaults();
        m_player.Servers().Fail(fault);
    });
}

// Commands of the sandbox open windows that random input would rarely reach.
void Monkey::TypeRandomCommand() {
    std::vector<const char *> names;
    for (const PeerTopic * topic : PEER_TOPICS)
        for (const GameCommand & command : topic->commands) names.push_back(command.name);
    std::string line = std::string("/") + names[m_random.Below(static_cast<u32>(names.size()))];
    for (u32 i = m_random.Below(3); i--;)
        line += ' ' + std::to_string(m_random.Below(m_random.OneIn(3) ? 900 : 6));
    m_player.PressKey(OS_KEY_ESCAPE);
    m_player.PressKey(OS_KEY_ENTER);
    m_player.Type(line);
    m_player.PressKey(OS_KEY_ENTER);
}

u32 Monkey::RandomNumber() {
    constexpr u32 EDGE_VALUES[] = {0, 1, 0x7FFFFFFF, 0x80000000, ~0u, 0x7F800000, 0x7FC00000, 0x3F800000};
    return m_random.OneIn(3)   ? EDGE_VALUES[m_random.Below(ArrayLength(EDGE_VALUES))]
           : m_random.OneIn(2) ? m_random.Below(64)
           : m_random.OneIn(2) ? CharCliAgentGetControlled()
                               : m_random.Below(1000);
}

void Monkey::ReceiveRandomMessages() {
    const bool isLogin = m_random.OneIn(5);
    if (!(isLogin ? GcLoginGetConn() : GcGetGameConnection())) return;  // there is no server to send it
    u8 bytes[400], buffer[MSG_MAX_WIRE_BYTES];
    m_random.Fill(bytes, sizeof(bytes));
    const MsgChannel & channel = *MsgChannelFind(isLogin ? MSG_PROTOCOL_LOGIN : MSG_PROTOCOL_GAME, 0);
    const u32 messageBytes = RandomMessages(bytes, sizeof(bytes)).Write(channel, buffer);
    const u32 requestId = m_random.Below(64);  // lets the login server's replies match a pending request
    if (isLogin) std::memcpy(buffer + 2, &requestId, sizeof(requestId));
    MsgDecoder decoder;
    decoder.Receive(channel, messageBytes, buffer, 0);
}

// --- input

void Monkey::DoRandomAction() {
    constexpr u32 KEYS[] = {OS_KEY_ESCAPE, OS_KEY_ENTER, OS_KEY_TAB, OS_KEY_SPACE, OS_KEY_DELETE, OS_KEY_UP};
    constexpr Coord2u SCREENS[] = {{1024, 768}, {800, 600}, {640, 480}, {1000, 300}};
    const u32 modifiers = m_random.OneIn(6) ? 1u << m_random.Below(3) : 0;
    const auto button = static_cast<FrameButton>(m_random.OneIn(4) ? 2 : 0);
    switch (m_random.Below(24)) {
    case 0:
    case 1: return m_player.PressKey(m_random.Below(OS_KEYS), modifiers);
    case 2:
        return m_player.PressKey(
            GmGetActionKey(CONST_KEY_FIRST + m_random.Below(CONST_KEY_TERM - CONST_KEY_FIRST)));
    case 3: return m_player.PressKey(KEYS[m_random.Below(ArrayLength(KEYS))], modifiers);
    case 4: return m_player.Type(std::to_string(RandomNumber()));
    case 5: return TurnWheel(m_player, static_cast<i32>(m_random.Below(5)) - 2, RandomPoint());
    case 6: return HoldMouseButton(m_player, RandomPoint(), button, 50);
    case 7: return DragMouse(m_player, RandomPoint(), {RandomPoint().x - 512, RandomPoint().y - 384}, button);
    case 8: return Drag(RandomFramePoint(), RandomFramePoint());
    case 9: {
        const Coord2i pixel = RandomFramePoint();
        for (u32 click = 0; click < 2; ++click) HoldMouseButton(m_player, pixel, FRAME_BUTTON_LEFT, 20);
        return;
    }
    case 10:
        if (m_random.OneIn(4)) m_player.Resize(m_screen = SCREENS[m_random.Below(ArrayLength(SCREENS))]);
        return;
    case 11:
        if (m_random.OneIn(4)) UiLanguageTrySet(m_random.Below(12), UI_LANGUAGE_TEXT);
        return;
    case 12: return CauseServerFault();
    case 13: return ReceiveRandomMessages();
    case 14:
    case 15: return TypeRandomCommand();
    case 16: return m_player.Wait(m_random.Below(500));
    default: return HoldMouseButton(m_player, RandomFramePoint(), button, 20);
    }
}

// Repeats the action every 10 s, because a late reply may open a notice or another screen, so that the action has no effect.
void RepeatUntil(Player & player, const std::function<void()> & action,
                 const std::function<bool()> & isDone) {
    constexpr u32 RETRY_MS = 10000, STEP_MS = 200;
    u32 elapsedMs = RETRY_MS;
    player.WaitUntil([&] {
        if (isDone()) return true;
        if (elapsedMs >= RETRY_MS) action();
        elapsedMs = elapsedMs >= RETRY_MS ? 0 : elapsedMs + STEP_MS;
        player.Wait(STEP_MS);
        return false;
    });
}

bool CanLogIn(Player & player) {
    const FrameId field = UiGetState() == UI_STATE_LOGIN ? player.Find("EditAccount") : FRAME_NONE;
    return field && FrameIsEnabledInTree(field);
}

// Leads from any screen back into the town.
void ReturnToTown(Player & player, const std::string & account) {
    player.Servers().Run([&] { player.Servers().ClearFaults(); });
    player.Resize({1024, 768});
    UiLanguageTrySet(TEXT_ENGLISH, UI_LANGUAGE_TEXT);
    player.WaitUntil([&] {
        const bool hasOptions = player.CanSee(", version ");
        if (CanLogIn(player) && !hasOptions) return true;
        if (hasOptions) FrameBroadcast(OptionsOpen{});  // closes them
        player.PressKey(OS_KEY_ESCAPE);
        FrameBroadcast(LeaveRequested{false});
        player.Wait(1000);
        return false;
    });
    player.Wait(1000);
    const auto logIn = [&] {
        if (CanLogIn(player)) {
            if (player.Find("EditSecurity")) player.Type("EditSecurity", "");
            player.Type("EditAccount", account + "@sandbox.invalid");
            player.Type("EditPassword", "sandbox");
        }
        player.PressKey(OS_KEY_ENTER);
    };
    RepeatUntil(player, logIn, [] { return UiGetState() == UI_STATE_CHAR_SELECT; });
    player.Wait(600);
    RepeatUntil(
        player, [&] { player.PressKey(OS_KEY_ENTER); }, [] { return UiGetState() != UI_STATE_CHAR_SELECT; });
    WaitForArrival(player);
}

void Monkey::Play(u32 steps, u32 messagesPerStep) {
    constexpr u32 MAX_STEPS_OUTSIDE_GAME = 30;
    u32 stepsOutsideGame = 0;
    for (u32 i = 0; i < steps && !m_player.HasExited(); ++i) {
        m_couldExit = m_player.Find("BtnExit");
        DoRandomAction();
        for (u32 message = 0; message < messagesPerStep && !m_player.HasExited(); ++message)
            ReceiveRandomMessages();
        stepsOutsideGame = UiGetState() == UI_STATE_GAME ? 0 : stepsOutsideGame + 1;
        if (stepsOutsideGame < MAX_STEPS_OUTSIDE_GAME) continue;
        ReturnToTown(m_player, "player");
        m_screen = {1024, 768};
        stepsOutsideGame = 0;
    }
}

}  // namespace

static u32 GetSetting(const char * name, u32 defaultValue) {
    const char * const variable = std::getenv(name);
    return variable ? static_cast<u32>(std::atoi(variable)) : defaultValue;
}

TEST(Client, SurvivesRandomInput) {
    const char * const account = std::getenv("MONKEY_ACCOUNT");
    Player player({.offersAllLanguages = true});
    EnterTown(player, account ? account : "player");
    if (TestSeed() % 2 == 0) TravelTo(player, WILDS);
    Monkey monkey(player);
    monkey.Play(GetSetting("MONKEY_STEPS", 80), GetSetting("MONKEY_MESSAGES", 0));
    if (player.HasExited()) {
        EXPECT_TRUE(monkey.CouldExit()) << "the client has ended without a click on the exit button";
        return;
    }
    player.ClearMissingAssets();
    ReturnToTown(player, account ? account : "friend");
    player.TakeScreenshot("monkey_after");
}
