// The label with an agent's professions, level and name.
#include "engine/controls/view/ctltextml.h"
#include "qv/agentview/avapi.h"
#include "qv/agentview/avchar.h"
#include "qv/ui/game/agent/gmagentname.h"
#include "testlib/uiharness.h"

static u32 s_level = 12, s_secondary = 0;
static const char16_t * s_name = u"Dorrin Vail";

AvType AvGetType(u32 agent) { return AvValidate(agent) ? AV_TYPE_CHAR : AV_TYPE_NONE; }
u32 AvGetLevel(u32) { return s_level; }
void AvGetProfessions(u32, u32 * primary, u32 * secondary) { *primary = 1, *secondary = s_secondary; }
const CodedChar * CharCliAgentGetName(u32) { return TextEncode(TEXT_PLAIN, {{TEXT_STR1, s_name}}); }

TEST(AgentName, IsUpdatedWhileEnabled) {
    UiHarness harness;
    const FrameId label = FrameCreate(FRAME_ROOT, 0, 1, GmAgentNameProc);
    const auto text = [=](u32 child) {
        return std::u16string(CtlTextMlGetDecodedText(FrameGetChild(label, child)));
    };
    const auto shows = [&](const char16_t * professionsAndLevel, const char16_t * name) {
        harness.WaitUntilStill();
        return text(1) == professionsAndLevel && text(0) == name;
    };
    EXPECT_TRUE(shows(u"", u""));
    GmAgentNameSetAgent(label, 5);
    EXPECT_TRUE(shows(u"Sh12", u"Dorrin Vail"));
    const f32 width = FrameGetGeometry(label).size.x;

    s_secondary = 3, s_level = 13, s_name = u"Dorrin the Tall";
    FrameBroadcast(AgentNameChanged{6});
    EXPECT_TRUE(shows(u"Sh12", u"Dorrin Vail")) << "the event was for another agent";
    GmAgentNameEnable(label, false);
    FrameBroadcast(AgentNameChanged{5});
    EXPECT_TRUE(shows(u"Sh12", u"Dorrin Vail")) << "a disabled label must not change";
    GmAgentNameEnable(label, true);
    EXPECT_TRUE(shows(u"Sh/La13", u"Dorrin the Tall"));
    EXPECT_GT(FrameGetGeometry(label).size.x, width);

    s_level = AV_LEVEL_UNKNOWN;
    FrameBroadcast(AgentLevelChanged{5, s_level});
    EXPECT_TRUE(shows(u"Sh/La", u"Dorrin the Tall"));
    GmAgentNameSetAgent(label, 7);
    EXPECT_TRUE(shows(u"", u"")) << "the agent is unknown";
}
