// The label with an agent's professions, level and name.
#include "engine/controls/view/ctltextml.h"
#include "qv/agentview/avapi.h"
#include "qv/agentview/avchar.h"
#include "qv/ui/game/agent/gmagentname.h"
#include "testlib/uiharness.h"

// Checks when the label reads the agent's data again. The functions below return the static
// values, which the test changes without telling the label, so that only an event or a call can
// make the new texts appear.
static u32 s_agentLevel = 12, s_secondaryProfession = 0;
static const char16_t * s_agentName = u"Dorrin Vail";

AvType AvGetType(u32 agent) { return AvValidate(agent) ? AV_TYPE_CHAR : AV_TYPE_NONE; }
u32 AvGetLevel(u32) { return s_agentLevel; }
// A secondary profession of 0 means none: the label shows "Sh" alone, and "Sh/La" once it is 3.
void AvGetProfessions(u32, u32 * primary, u32 * secondary) {
    *primary = 1, *secondary = s_secondaryProfession;
}
const CodedChar * CharCliAgentGetName(u32) { return TextEncode(TEXT_PLAIN, {{TEXT_STR1, s_agentName}}); }

TEST(AgentName, IsUpdatedWhileEnabled) {
    UiHarness harness;
    const FrameId label = FrameCreate(FRAME_ROOT, 0, 1, GmAgentNameProc);
    // Child 1 has the professions and the level, child 0 the name.
    const auto getLabelText = [=](u32 child) {
        return std::u16string(CtlTextMlGetDecodedText(FrameGetChild(label, child)));
    };
    const auto showsTexts = [&](const char16_t * professionsAndLevel, const char16_t * name) {
        harness.WaitUntilStill();
        return getLabelText(1) == professionsAndLevel && getLabelText(0) == name;
    };
    EXPECT_TRUE(showsTexts(u"", u""));
    GmAgentNameSetAgent(label, 5);
    EXPECT_TRUE(showsTexts(u"Sh12", u"Dorrin Vail"));
    const f32 previousWidth = FrameGetGeometry(label).size.x;

    s_secondaryProfession = 3, s_agentLevel = 13, s_agentName = u"Dorrin the Tall";
    FrameBroadcast(AgentNameChanged{6});
    EXPECT_TRUE(showsTexts(u"Sh12", u"Dorrin Vail")) << "the event was for another agent";
    GmAgentNameEnable(label, false);
    FrameBroadcast(AgentNameChanged{5});
    EXPECT_TRUE(showsTexts(u"Sh12", u"Dorrin Vail")) << "a disabled label must not change";
    // The event sent while the label was disabled is gone, so enabling it has to read the data
    // again.
    GmAgentNameEnable(label, true);
    EXPECT_TRUE(showsTexts(u"Sh/La13", u"Dorrin the Tall"));
    EXPECT_GT(FrameGetGeometry(label).size.x, previousWidth);

    s_agentLevel = AV_LEVEL_UNKNOWN;
    FrameBroadcast(AgentLevelChanged{5, s_agentLevel});
    EXPECT_TRUE(showsTexts(u"Sh/La", u"Dorrin the Tall"));
    // Agent 7 is not valid, so the texts of the agent before must be cleared.
    GmAgentNameSetAgent(label, 7);
    EXPECT_TRUE(showsTexts(u"", u"")) << "the agent is unknown";
}
