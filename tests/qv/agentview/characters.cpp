// Characters as a player sees them.
#include "agentstage.h"
#include "qv/agentview/char/avcharview.h"

class Characters : public AgentStage {
protected:
    Characters() : AgentStage({1400, 700}) {}

    void SetUp() override {
        AgentStage::SetUp();
        g_world.player = 1;
        AvSetCamera({200, 320, -160}, {20, 0, -30});
    }
    void Blow(u32 attacker, u32 victim, f32 amount) {  // as the server tells of one
        AvCharAttack(attacker, victim);
        Run(0.6f);
        AvCharImpact(attacker);
        AvCharDamage(victim, attacker, amount, 0, 0);
    }
};

// The moment of a blow: the blade leaves a streak, sparks fly, the bar falls. Somebody walks by, a wolf lies dead.
TEST_F(Characters, FightAtTheMomentOfTheBlow) {
    Add(1, 1, {0, 0}, {0, 1}, 1);
    Add(2, 2, {70, -20});
    Add(3, 1, {110, -80}, {0, 1});
    Add(100, 3, {0, 62}, {0, -1});
    Add(101, 3, {-90, 0}, {0.6f, 0.8f});
    AvSetFocus(1);
    for (const u32 agent : {1, 2}) AvCharEquip(agent, CPS_SLOT_MAIN_HAND, agent);
    for (const u32 agent : {1, 2}) AvCharSetAttackInterval(agent, 1.5f, 1);
    AvCharStatMax(100, AV_STAT_HEALTH, 100);
    g_world.agents[3].velocity = {0, 80};
    AvCharStatus(101, CHAR_STATUS_DEAD);
    Run(0.5f);
    ManagerFindAgent(100)->SetTarget(true);
    Blow(1, 100, -0.4f);
    AvCharAttack(2, 100);
    Run(0.12f);
    EXPECT_EQ(AvGetHealth(100).fraction, 1) << "harm before the blow";
    See("agents_blow", {170, 130, -70}, {0, 20, -30});
    Run(0.3f);
    EXPECT_NEAR(AvGetHealth(100).fraction, 0.6f, 0.001f);
    See("agents_fight", {-160, 160, -110}, {0, 0, -26});
}
