// Views of characters: combat, animations, appearance and targets.
#include "agentviewtest.h"
#include "base/rtl/owner.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/view/grtrans.h"
#include "qv/agentview/char/avcharbar.h"
#include "qv/agentview/char/avcharview.h"
#include "qv/char/chclistate.h"
#include "qv/const/consteffect.h"
#include "qv/const/constmission.h"
#include "sandbox/content/creatures/files.h"
#include "sandbox/content/things/files.h"
#include <algorithm>
#include <cmath>
#include <epoxy/gl.h>
#include <random>
#include <set>

class CharacterViewTest : public AgentViewTest {
protected:
    CharacterViewTest() : AgentViewTest({1400, 700}) {}

    void SetUp() override {
        AgentViewTest::SetUp();
        g_world.player = PlayerId{1};
        AvSetCamera({200, 320, -160}, {20, 0, -30});
    }
    // Severities of the pain sounds that were played, 0 to 3.
    static std::vector<u32> GetPainSounds() {
        std::vector<u32> cries;
        for (const u32 file : g_playedSounds)
            if (file - AV_FILE_PAIN_SOUNDS < 20) cries.push_back((file - AV_FILE_PAIN_SOUNDS) % 10);
        return cries;
    }
    static u32 GetPortraitItem(u32 agent, u32 slot) {
        HandleOwner<HModel> model;
        HandleOwner<HComposite> composite;
        AvCharGetDollModels(agent, model.Out(), composite.Out());
        return CpsGetSlotItem(composite, slot);
    }
    void AttackWithDamage(u32 attacker, u32 victim,
                          f32 amount) {  // the events of an attack, as the server sends them
        AvCharAttack(attacker, victim);
        Run(0.6f);
        AvCharImpact(attacker);
        AvCharDamage(victim, attacker, amount, 0, 0);
    }
};

// The screenshots also show a streak, hit effects, a walking character and a dead wolf.
TEST_F(CharacterViewTest, HealthBarDropsWhenAttackLands) {
    AddCharacter(1, 1, {0, 0}, {0, 1}, 1);
    AddCharacter(2, 2, {70, -20});
    AddCharacter(3, 1, {110, -80}, {0, 1});
    AddCharacter(100, 3, {0, 62}, {0, -1});
    AddCharacter(101, 3, {-90, 0}, {0.6f, 0.8f});
    AvSetFocus(1);
    for (const u32 agent : {1, 2}) AvCharEquip(agent, CPS_SLOT_MAIN_HAND, agent);
    for (const u32 agent : {1, 2}) AvCharSetAttackInterval(agent, 1.5f, 1);
    AvCharStatMax(100, AV_STAT_HEALTH, 100);
    g_world.agents[3].velocity = {0, 80};
    AvCharStatus(101, CHAR_STATUS_DEAD);
    Run(0.5f);
    ManagerFindAgent(100)->SetTarget(true);
    AttackWithDamage(1, 100, -0.4f);
    AvCharAttack(2, 100);
    Run(0.12f);
    EXPECT_EQ(AvGetHealth(100).fraction, 1) << "damage before the impact";
    SaveScreenshot("agents_blow", {170, 130, -70}, {0, 20, -30});
    Run(0.3f);
    EXPECT_NEAR(AvGetHealth(100).fraction, 0.6f, 0.001f);
    SaveScreenshot("agents_fight", {-160, 160, -110}, {0, 0, -26});
}

// Software renderers stall when they compile a shader.
static u32 s_linkedShaders;
static decltype(epoxy_glLinkProgram) s_linkProgram;

TEST_F(CharacterViewTest, FirstFightCompilesNoShaders) {
    constexpr Coord3f EYE = {170, 130, -70}, TARGET = {0, 20, -30};
    AddCharacter(1, 1, {0, 0}, {0, 1}, 1);
    AddCharacter(2, 1, {40, 0});
    AvSetFocus(1);
    SaveScreenshot("agents_peace", EYE, TARGET, 45);
    s_linkProgram = std::exchange(epoxy_glLinkProgram, [](GLuint program) {
        ++s_linkedShaders;
        s_linkProgram(program);
    });
    AvSelectSetHover(2);
    AvCharDamage(2, 1, -0.4f, 0, 0);
    SaveScreenshot("agents_struck", EYE, TARGET);
    AvCharFadeTo(1, 0.5f, 0);
    SaveScreenshot("agents_faded", EYE, TARGET);
    epoxy_glLinkProgram = s_linkProgram;
    EXPECT_EQ(s_linkedShaders, 0u);
}

// Monsters and people, for any facing on a slope.
TEST_F(CharacterViewTest, CorpsesFollowTheSlope) {
    g_world.hillHeight = 60;
    for (u32 i = 0; i < 8; ++i) {
        const f32 turn = static_cast<f32>(i % 4) * 1.6f;
        AddCharacter(100 + i, i < 4 ? 3 : 1, {static_cast<f32>(i % 4) * 110 - 160, i < 4 ? 0.0f : 90.0f},
                     {std::cos(turn), std::sin(turn)}, i < 4 ? 0 : i);
        AvCharStatus2(100 + i, CHAR_STATUS_DEAD);
    }
    Run(4);
    for (u32 i = 0; i < 8; ++i)
        for (const u32 key : {AV_ATTACH_HEAD, AV_ATTACH_FOOT_RIGHT, AV_ATTACH_FOOT_LEFT}) {
            Coord3f at = {};
            ASSERT_TRUE(AvGetAttachPoint(ManagerFindAgent(100 + i)->Model(), key, &at));
            const f32 above = MapGetAltitude({at.x, at.y}) - at.z;
            EXPECT_TRUE(above > 0 && above < 14) << i << ": " << above;
        }
    SaveScreenshot("agents_slope", {0, 330, -120}, {0, 45, -20});
}

// Footsteps are triggered by loops of the animation.
TEST_F(CharacterViewTest, FootstepRateIsIndependentOfFrameRate) {
    g_world.classes[1].flags = CHAR_CLASS_NEUTRAL;  // no fidgets
    AddCharacter(1, 1, {0, 0}, {0, 1});
    FakeAgent & runner = g_world.agents[1];
    runner.velocity = {0, 288};
    const auto count = [&](f32 seconds, f32 pictures) {
        constexpr f32 WAY = 500;
        const u64 before = AvTriggerNextSerial();
        for (f32 i = 0; i < seconds * pictures; ++i) {
            Step(1 / pictures);
            if (runner.pos.y > WAY) runner.pos.y -= 2 * WAY;
        }
        return static_cast<i32>(AvTriggerNextSerial() - before);
    };
    constexpr f32 LONG = 25;
    count(1, 12);
    EXPECT_NEAR(count(LONG, 12), count(LONG, 60), 1);
    EXPECT_LT(count(0.1f, 1700), 8) << "restarts its steps";
    AddCharacter(100, 3, {30, 0});
    AvCharAttack(1, 100);
    count(2, 60);
    EXPECT_GT(count(2, 60), 2) << "no footsteps in combat";
}

// --- Order of events ----------------------------------------------------------------------------------

TEST_F(CharacterViewTest, DamageAndDeathWaitForImpact) {
    AddCharacter(1, 1, {0, 0}, {0, 1}, 1);
    AddCharacter(2, 2, {0, 300}, {0, -1});
    AvSetFocus(1);
    AvCharSetAttackInterval(1, 2, 1);
    AvCharEquip(1, CPS_SLOT_MAIN_HAND, 2);
    AvCharStatMax(2, AV_STAT_HEALTH, 200);
    Run(0.1f);
    // The damage of an arrow waits until it lands
    AvCharAttack(1, 2);
    AvCharProjectile(1, 77, 0.5f, 1, {0, 300});
    Run(1.1f);
    AvCharProjectileHit(1, 77, 3);
    AvCharDamage(2, 1, -0.25f, 0, 0);
    Run(0.2f);
    EXPECT_EQ(AvGetHealth(2).fraction, 1);
    Run(0.5f);
    EXPECT_NEAR(AvGetHealth(2).fraction, 0.75f, 0.001f);
    // A skill of two seconds, which kills its target
    AvCharSkillDuration(1, 2);
    AvCharSkillActivate(1, 2, 1);
    Run(1.8f);
    AvCharSkillHit(1);
    AvCharDamage(2, 1, -0.75f, 1, 0);
    AvCharStatus2(2, CHAR_STATUS_DEAD);
    const CAvChar * const victim = ManagerFind<CAvChar>(2);
    g_playedSounds.clear();
    Run(0.1f);
    EXPECT_FALSE(victim->IsDead());
    Run(0.3f);
    EXPECT_TRUE(victim->IsDead());
    EXPECT_EQ(GetPainSounds(), std::vector<u32>{3}) << "a fatal hit plays the strongest pain sound";
    EXPECT_EQ(AvGetHealth(2).fraction, 0);
    EXPECT_EQ(AvGetNameColor(2, false), 0xFFA0A0A0);
    Run(2);
    AvCharStatus2(2, 0);
    AvCharSetStatShown(2, AV_STAT_HEALTH, 0.5f);
    Run(0.1f);
    EXPECT_FALSE(victim->IsDead());
}

// A different model replaces an enchanted weapon.
TEST_F(CharacterViewTest, CorpseShowsWeaponWithoutEnchantment) {
    constexpr u32 SWORD = 1;
    AddCharacter(1, 1, {0, 0}, {0, 1}, 1);
    AvCharEquip(1, CPS_SLOT_MAIN_HAND, SWORD);
    const auto inHand = [&](u32 status) {
        AvCharStatus(1, status);
        Run(0.5f);
        return GetPortraitItem(1, CPS_SLOT_MAIN_HAND);
    };
    EXPECT_EQ(inHand(0), SWORD);
    EXPECT_EQ(inHand(CHAR_STATUS_EDGE), 0u);
    EXPECT_EQ(inHand(CHAR_STATUS_EDGE | CHAR_STATUS_DEAD), SWORD);
}

// The class alone would give an NPC other clothes.
TEST_F(CharacterViewTest, PortraitShowsClothesOfNpc) {
    constexpr u32 COAT = 1;
    AddCharacter(2, 1, {0, 0});
    AvCharEquip(2, CPS_SLOT_TORSO, COAT);
    Run(0.1f);
    EXPECT_EQ(GetPortraitItem(2, CPS_SLOT_TORSO), COAT);
}

// The recovery of the previous shot must not release the effects of the next one.
TEST_F(CharacterViewTest, ArrowDamageIgnoresRecoveryOfPreviousAttack) {
    constexpr u32 BOW = 2, AIMED_SHOT = 11;
    AddCharacter(1, 1, {0, 0}, {0, 1}, 1);
    AddCharacter(2, 2, {0, 300}, {0, -1});
    AvCharSetAttackInterval(1, 2, 1);
    AvCharEquip(1, CPS_SLOT_MAIN_HAND, BOW);
    Run(0.1f);
    AvCharAttack(1, 2);
    AvCharProjectile(1, 77, 0.3f, 1, {0, 300});
    AvCharProjectileHit(1, 77, 0);
    Run(0.3f);
    AvCharSkillAttack(1, 2, AIMED_SHOT);
    Run(0.7f);
    AvCharSkillImpact(1);
    AvCharProjectile(1, 78, 0.5f, 1, {0, 300});
    AvCharProjectileHit(1, 78, 0);
    AvCharDamage(2, 1, -0.25f, AIMED_SHOT, 0);
    Run(0.7f);
    EXPECT_EQ(AvGetHealth(2).fraction, 1);
    g_playedSounds.clear();
    Run(0.7f);
    EXPECT_NEAR(AvGetHealth(2).fraction, 0.75f, 0.001f);
    const auto & arrows = AV_HIT_SOUNDS[0];
    EXPECT_NE(std::find_first_of(g_playedSounds.begin(), g_playedSounds.end(), std::begin(arrows),
                                 std::end(arrows)),
              g_playedSounds.end())
        << "no arrow sound";
}

TEST_F(CharacterViewTest, SlowedAttackDamagesAtItsImpact) {
    constexpr u32 STRIKE = 1;
    AddCharacter(1, 1, {0, 0}, {0, 1}, 1);
    AddCharacter(2, 2, {0, 60}, {0, -1});
    AvCharSetAttackInterval(1, 1, 1);
    Run(0.1f);
    AvCharSkillDuration(1, 2);
    AvCharSkillAttack(1, 2, STRIKE);
    Run(0.7f);
    AvCharSkillImpact(1);
    AvCharDamage(2, 1, -0.25f, STRIKE, 0);
    Run(0.1f);
    EXPECT_EQ(AvGetHealth(2).fraction, 1);
    Run(0.5f);
    EXPECT_NEAR(AvGetHealth(2).fraction, 0.75f, 0.001f);
}

// The next arrow is being drawn when the first one lands.
TEST_F(CharacterViewTest, ProjectileDamagesDuringNextAttack) {
    AddCharacter(1, 1, {0, 0}, {0, 1}, 1);
    AddCharacter(2, 2, {0, 300}, {0, -1});
    AvCharSetAttackInterval(1, 2, 1);
    Run(0.1f);
    AvCharAttack(1, 2);
    AvCharProjectile(1, 77, 0.7f, 1, {0, 300});
    Run(1.2f);
    AvCharAttack(1, 2);
    AvCharProjectile(1, 78, 0.5f, 1, {0, 300});
    Run(0.55f);
    AvCharProjectileHit(1, 77, 0);
    AvCharDamage(2, 1, -0.25f, 0, 0);
    Run(0.1f);
    EXPECT_NEAR(AvGetHealth(2).fraction, 0.75f, 0.001f);
    AvCharProjectileHit(1, 78, 0);
    AvCharDamage(2, 1, -0.25f, 0, 0);
    Run(0.5f);
    EXPECT_NEAR(AvGetHealth(2).fraction, 0.75f, 0.001f) << "not launched yet";
    Run(1);
    EXPECT_NEAR(AvGetHealth(2).fraction, 0.5f, 0.001f);
}

// An ally's arrow lands before the player's sword.
TEST_F(CharacterViewTest, ArrowDoesNotTriggerDamageOfPendingAttack) {
    AddCharacter(1, 1, {0, 60}, {0, -1}, 1);
    AddCharacter(2, 2, {0, 0}, {0, -1});
    AddCharacter(3, 2, {0, 400}, {0, -1});
    AvCharSetAttackInterval(1, 1.5f, 1);
    Run(0.1f);
    AvCharAttack(1, 2);
    AvCharImpact(1);
    AvCharDamage(2, 1, -0.25f, 0, 0);
    Run(0.3f);
    AvCharProjectileHit(3, 79, 0);
    AvCharDamage(2, 3, -0.125f, 0, 0);
    Run(0.2f);
    EXPECT_NEAR(AvGetHealth(2).fraction, 0.875f, 0.001f);
    Run(0.5f);
    EXPECT_NEAR(AvGetHealth(2).fraction, 0.625f, 0.001f);
}

// The server starts the skill while the client still shows the attack.
TEST_F(CharacterViewTest, SkillQueuedBehindAttackEndsOnTime) {
    constexpr u32 FIRE_BOLT = 7;
    AddCharacter(1, 1, {0, 0}, {0, 1}, 1);
    AddCharacter(100, 3, {0, 60});
    AvCharSetAttackInterval(1, 1.75f, 1);
    AvCharStatMax(100, AV_STAT_HEALTH, 200);
    Run(0.1f);
    AvCharAttack(1, 100);
    AvCharImpact(1);
    Run(0.1f);
    AvCharSkillDuration(1, 1.5f);
    AvCharSkillActivate(1, 100, FIRE_BOLT);
    Run(1.5f);
    AvCharSkillHit(1);
    AvCharDamage(100, 1, -0.25f, FIRE_BOLT, 0);
    Run(0.1f);
    EXPECT_NEAR(AvGetHealth(100).fraction, 0.75f, 0.001f);
}

// Any events in any order: all callbacks run, and no handle leaks.
TEST_F(CharacterViewTest, RandomEventsNeverBlockTheQueue) {
    std::mt19937 random(TestSeed());
    const auto pick = [&](u32 count) { return static_cast<u32>(random() % count); };
    const auto amount = [&] {
        constexpr f32 ODD[] = {NAN, INFINITY, -INFINITY, 1e30f, 0};
        return pick(12) ? static_cast<f32>(pick(2000)) / 1000 - 1 : ODD[pick(5)];
    };
    g_world.hillHeight = 20;
    CharGetState().chars[4].disguise = {.items = {6, 7, AV_FILE_DAMAGE, 8}, .dyes = {6}};
    static u32 s_called;
    s_called = 0;
    u32 callbacks = 0;
    for (u32 round = 0; round < 2500; ++round) {
        const u32 agent = pick(10) + 1, other = pick(13), id = pick(8) ? pick(40) : ~0u;
        if (!ManagerFindAgent(agent))
            AddCharacter(agent, 1 + pick(3), {static_cast<f32>(pick(200)), static_cast<f32>(pick(200))},
                         {0, 1}, pick(3));
        switch (pick(44)) {
        case 0: AvDestroyChar(agent); break;
        case 1: AvCharAttack(agent, other); break;
        case 2: AvCharImpact(agent); break;
        case 3: AvCharReaction(agent); break;
        case 4: AvCharStop(agent); break;
        case 5: AvCharDamage(agent, other, -std::fabs(amount()), id, pick(4)); break;
        case 6: AvCharStatus(agent, static_cast<u32>(random())); break;
        case 7: AvCharStatus2(agent, pick(2) ? CHAR_STATUS_DEAD : 0); break;
        case 8: AvCharSkillActivate(agent, other, id); break;
        case 9: AvCharSkillAttack(agent, other, id); break;
        case 10: AvCharSkillHit(agent); break;
        case 11: AvCharSkillEnd(agent); break;
        case 12: AvCharSkillDuration(agent, amount()); break;
        case 13: AvCharProjectile(agent, pick(3), amount(), id, {amount() * 300, amount() * 300}); break;
        case 14: AvCharProjectileHit(agent, pick(3), id); break;
        case 15: AvCharStatChange(agent, other, static_cast<AvStat>(pick(2)), amount(), id, pick(2)); break;
        case 16: AvCharStatMax(agent, static_cast<AvStat>(pick(2)), pick(3) ? pick(500) : ~0u); break;
        case 17: AvCharStatValue(agent, static_cast<AvStat>(pick(2)), amount(), amount()); break;
        case 18: AvCharKnockDown(agent, amount() * 3); break;
        case 19:
            AvCharEmote(agent, {pick(2) ? 0x43394F1D : u32{AV_SEQ_EMOTE_WAVE}, pick(32), pick(3)});
            break;
        case 20: AvCharProfessionEmote(agent, pick(4)); break;
        case 21: AvCharEmoteModel(agent, AV_SEQ_EMOTE_BOW, id); break;
        case 22: AvCharEquip(agent, pick(12), pick(5)); break;
        case 23: AvCharUnequip(agent, pick(12)); break;
        case 24: AvCharTransform(agent, pick(4)); break;
        case 25: AvCharTransformBack(agent); break;
        case 26: AvCharAura(agent, pick(100), pick(2)); break;
        case 27: AvCharDefence(agent, other, id); break;
        case 28: AvCharSetMarker(agent, pick(10)); break;
        case 29: AvCharSetCombo(agent, pick(4)); break;
        case 30: AvCharEffectGhost(agent, other, id); break;
        case 31: AvCharMapEffect(id, {amount(), amount()}, pick(9)); break;
        case 32: AvCharGlow(agent, id); break;
        case 33: AvCharRedye(agent); break;
        case 34: AvCharSetTeamColor(agent, pick(8)); break;
        case 35: AvCharPickUp(agent); break;
        case 36: AvCharSetAttackInterval(agent, amount(), amount()); break;
        case 37: AvSetFocus(other); break;
        case 38: AvCharLevelUp(agent, id); break;
        case 39: AvCharPlaySpecial(agent, AV_SEQ_EMOTE_CHEER, pick(2), pick(3)); break;
        case 40: AvCharSetAllegiance(agent, static_cast<CharAllegiance>(pick(8))); break;
        case 41: AvCharFadeTo(agent, amount(), pick(500)); break;
        case 42:
            AvCharSequenceCallback([] { ++s_called; });
            ++callbacks;
            break;
        default:
            g_world.agents[agent].velocity = {amount() == amount() ? static_cast<f32>(pick(400)) - 200 : 0,
                                              0};
            break;
        }
        if (pick(3) == 0) Step(pick(20) ? 0.03f : 3);
    }
    for (u32 agent = 1; agent <= 10; ++agent)
        if (ManagerFindAgent(agent)) AvCharStop(agent);
    Run(12);
    EXPECT_EQ(s_called, callbacks);
    for (u32 agent = 1; agent <= 10; ++agent) {
        if (!ManagerFindAgent(agent)) continue;
        const AvBar shown = AvGetHealth(agent);
        AvCharStatMax(agent, AV_STAT_HEALTH, 100);
        EXPECT_GE(shown.fraction, 0);
        EXPECT_LE(shown.fraction, 1);
        AvDestroyChar(agent);
    }
}

// The character loses its weapon while it dies, and gets it back as a corpse. Both changes show immediately: an
// action that waits would block the queue of all characters.
TEST_F(CharacterViewTest, CorpseCanChangeWeapons) {
    constexpr u32 SWORD = 1;
    AddCharacter(1, 1, {0, 0}, {0, 1}, 1);
    AvCharEquip(1, CPS_SLOT_MAIN_HAND, SWORD);
    Run(5);
    const u32 armed = renderables.Count();
    AvCharStatus2(1, CHAR_STATUS_DEAD);
    Run(0.5f);
    AvCharUnequip(1, CPS_SLOT_MAIN_HAND);
    Run(3);
    EXPECT_LT(renderables.Count(), armed);
    AvCharEquip(1, CPS_SLOT_MAIN_HAND, SWORD);
    Run(1);
    EXPECT_EQ(renderables.Count(), armed);
}

// Far from the map's origin, the sword disappears during an attack. The streak must not stretch to the origin.
TEST_F(CharacterViewTest, StreakEndsWhenWeaponIsRemoved) {
    constexpr Coord2f PLACE = {2600, -1800};
    constexpr u32 STOWED = 0x8000, SWORD = 1, BOW = 2;
    constexpr f32 FARTHEST = 150;
    using LetGo = void (*)();
    for (const LetGo letGo : {LetGo([] { AvCharUnequip(1, CPS_SLOT_MAIN_HAND); }),
                              LetGo([] { AvCharEquip(1, CPS_SLOT_MAIN_HAND, BOW); }),
                              LetGo([] { AvCharStatus(1, STOWED); }), LetGo([] { AvDestroyChar(1); })}) {
        AddCharacter(1, 1, PLACE, {0, 1}, 1);
        AvCharSetAttackInterval(1, 1, 1);
        AvCharEquip(1, CPS_SLOT_MAIN_HAND, SWORD);
        Run(5);  // the first frames also draw effects to warm up shaders
        const u32 before = renderables.Count();
        AvCharAttack(1, 1);
        for (u32 i = 0; i < 60 && renderables.Count() <= before; ++i) Step();
        EXPECT_GT(renderables.Count(), before) << "no streak";
        letGo();
        for (u32 i = 0; i < 30; ++i) {
            Step();
            for (const HGrModel model : renderables)
                EXPECT_LT(GrModelsGetExtent(1, &model, PLACE).radius, FARTHEST) << i;
        }
        if (ManagerFindAgent(1)) AvDestroyChar(1);
    }
}

// --- Appearance, posture and selection ----------------------------------------------------------------

// The file of the aura arrives after the effect has started.
TEST_F(CharacterViewTest, AuraAppearsWhenItsFileArrives) {
    constexpr u32 AURA = 1;
    AddCharacter(1, 1, {0, 0});
    Run(1);
    const u32 alone = renderables.Count();
    const DelayedFile aura(ConstAuraGet(AURA).file);
    AvCharAura(1, AURA, true);
    Run(0.5f);
    EXPECT_EQ(renderables.Count(), alone);
    aura.Arrive();
    Run(1);
    EXPECT_GT(renderables.Count(), alone);
    AvCharAura(1, AURA, false);
    Run(10);
    EXPECT_EQ(renderables.Count(), alone);
}

// The disguise contains a model instead of a piece of clothing.
TEST_F(CharacterViewTest, DisguiseAppearsWhenItsFileArrives) {
    const auto count = [&] {
        AvCharRedye(1);
        Run(0.5f);
        return renderables.Count();
    };
    AddCharacter(1, 1, {0, 0});
    CharGetState().chars[1].disguise = {.items = {0, 0, GADGET_CHEST}};
    const u32 dressed = count();
    const DelayedFile thing(GADGET_CHEST);
    EXPECT_LT(count(), dressed);
    thing.Arrive();
    Run(0.5f);
    EXPECT_EQ(renderables.Count(), dressed);
}

static f32 HeadAboveGround(u32 agent) {
    Coord3f head = {};
    EXPECT_TRUE(AvGetAttachPoint(ManagerFindAgent(agent)->Model(), AV_ATTACH_HEAD, &head));
    return MapGetAltitude({head.x, head.y}) - head.z;
}

// The head of a running character is at its full height.
TEST_F(CharacterViewTest, RunningInterruptsStandingUpAndPickingUp) {
    AddCharacter(1, 1, {0, 0}, {0, 1}, 1);
    const auto go = [](f32 speed) { g_world.agents[1].velocity = {0, speed}; };
    go(235);
    Run(1);
    const f32 upright = HeadAboveGround(1) * 0.9f;
    for (const bool rises : {false, true}) {
        go(0);
        Run(1);
        if (rises) {
            AvCharStatus2(1, CHAR_STATUS_DEAD);
            Run(3);
            AvCharStatus2(1, 0);
        } else {
            AvCharPickUp(1);
        }
        Run(0.2f);
        go(235);
        Run(0.3f);
        EXPECT_GT(HeadAboveGround(1), upright) << rises;
    }
}

// The animation of getting up starts when the fall has ended.
TEST_F(CharacterViewTest, KnockDownEndsOnTimeAtAnyFrameRate) {
    constexpr f32 LYING = 25;
    AddCharacter(1, 1, {0, 0}, {0, 1}, 1);
    Run(0.1f);
    const f32 standing = HeadAboveGround(1);
    for (const f32 picture : {0.01f, 0.033f, 0.1f}) {
        AvCharKnockDown(1, 2);
        const auto pass = [&](f32 seconds) {
            for (f32 t = 0; t < seconds; t += picture) Step(picture);
            return HeadAboveGround(1);
        };
        EXPECT_LT(pass(0.8f), LYING) << picture;
        EXPECT_GT(pass(2), 0.8f * standing) << picture;
    }
}

// The character is knocked down during the wind-up of an attack.
TEST_F(CharacterViewTest, KnockedDownCharacterLiesStill) {
    constexpr f32 LYING = 25;
    AddCharacter(1, 1, {0, 0}, {0, 1}, 1);
    AddCharacter(100, 3, {0, 60});
    AvCharSetAttackInterval(1, 1.75f, 1);
    Run(0.1f);
    AvCharAttack(1, 100);
    Run(0.1f);
    AvCharKnockDown(1, 4);
    Run(1);
    EXPECT_LT(HeadAboveGround(1), LYING) << "attacks while knocked down";
    const auto stirs = [&](f32 seconds) {
        f32 highest = 0;
        for (f32 t = 0; t < seconds; t += 1.0f / 30) {
            Step();
            highest = std::max(highest, HeadAboveGround(1));
        }
        return highest > LYING;
    };
    AvCharStatus2(1, CHAR_STATUS_DEAD);
    EXPECT_FALSE(stirs(0.5f)) << "gets up to die";
    Run(3);
    AvCharStatus2(1, 0);
    EXPECT_FALSE(stirs(0.2f)) << "moves before it gets up";
}

// The body's file arrives late for a dead wolf, a dying wolf and a sitting woman.
TEST_F(CharacterViewTest, PostureSurvivesLateLoadingOfBody) {
    constexpr u32 CORPSE = 100, VICTIM = 101, SITTING = 1;
    const DelayedFile wolf(CREATURE_WOLF);
    AvCharStatus(CORPSE, CHAR_STATUS_DEAD);
    AddCharacter(CORPSE, 3, {0, 0});
    AddCharacter(VICTIM, 3, {100, 0});
    AvCharStatus2(VICTIM, CHAR_STATUS_DEAD);
    AddCharacter(SITTING, 2, {200, 0}, {0, 1}, 1);
    Run(1);
    const f32 standing = HeadAboveGround(SITTING);
    AvCharStatus(SITTING, CHAR_STATUS_SITTING);
    Run(5);
    wolf.Arrive();
    AvCharRedye(SITTING);
    Run(4);
    EXPECT_LT(HeadAboveGround(CORPSE), 14);
    EXPECT_LT(HeadAboveGround(VICTIM), 14);
    EXPECT_LT(HeadAboveGround(SITTING), standing * 0.8f);
}

TEST_F(CharacterViewTest, AttachedModelsSurviveTransformation) {
    constexpr u32 SIGN = 1, WOLF = 3;
    const auto count = [&] {
        Run(1);
        return renderables.Count();
    };
    AddCharacter(1, 1, {0, 0});
    const u32 own = count();
    AvCharTransform(1, WOLF);
    const u32 wolf = count();
    AvCharTransformBack(1);
    AvCharSetMarker(1, SIGN);
    const u32 sign = count() - own;
    EXPECT_GT(sign, 0u);
    AvCharRedye(1);
    EXPECT_EQ(count(), own + sign) << "after a change of clothes";
    AvCharTransform(1, WOLF);
    EXPECT_EQ(count(), wolf + sign);
    AvCharTransformBack(1);
    EXPECT_EQ(count(), own + sign);
    AvHide();
    EXPECT_EQ(count(), own) << "markers are hidden together with names";
    AvShow();
    EXPECT_EQ(count(), own + sign);
}

TEST_F(CharacterViewTest, CrownsAppearInMatchesAndCapitals) {
    u32 last = 1, before = 0;
    const auto drawnOfAnother = [&](u32 mapType) {
        g_world.mapType = mapType;
        ++last;
        AddCharacter(last, 1, {static_cast<f32>(last) * 50, 0}, {0, 1}, last);
        Run(1);
        return renderables.Count() - std::exchange(before, renderables.Count());
    };
    const u32 plain = drawnOfAnother(MISSION_TYPE_TOWN);
    EXPECT_GT(drawnOfAnother(MISSION_TYPE_CAPITAL), plain);
    EXPECT_GT(drawnOfAnother(MISSION_TYPE_MATCH), plain);
    AvHide();
    Run(1);
    EXPECT_EQ(renderables.Count(), 3 * plain) << "crowns are hidden together with names";
    AvShow();
}

// The explosion of an arrow waits until it lands. Other effects on the ground do not trigger it.
TEST_F(CharacterViewTest, MapEffectWaitsOnlyForItsOwnProjectile) {
    u32 effect = 1;
    while (!FileExists(nullptr, AvCharEffectFile(effect))) ++effect;
    AddCharacter(1, 1, {0, 0}, {0, 1}, 1);
    AddCharacter(2, 2, {0, 300}, {0, -1});
    AvCharEquip(1, CPS_SLOT_MAIN_HAND, 2);
    const auto burst = [&](f32 x) {  // an effect without a projectile; returns the number of its models
        Step();
        const u32 before = renderables.Count();
        AvCharMapEffect(effect, {x, 0}, 0);
        Step();
        return renderables.Count() - before;
    };
    Run(0.1f);
    const u32 one = burst(200);
    EXPECT_GT(one, 0u);
    Run(5);
    AvCharAttack(1, 2);
    AvCharProjectile(1, 77, 3, 1, {0, 300});
    Run(2);
    AvCharProjectileHit(1, 77, 3);
    AvCharMapEffect(effect, {0, 300}, 0);
    AvCharStop(2);
    AvCharAttack(2, 1);
    EXPECT_EQ(burst(200), one) << "the waiting effect was triggered, too";
    const u32 before = renderables.Count();
    AvCharProjectileHit(1, 78, 3);
    AvCharMapEffect(effect, {0, 300}, 0);
    AvCharClearActionQueue();  // the projectile is forgotten, as when the archer dies
    Step();
    EXPECT_EQ(renderables.Count() - before, one) << "an effect without a projectile must not wait";
}

// The server sends the facing after the character has been created.
TEST_F(CharacterViewTest, NewCharacterFadesInWithShadowAndFinalFacing) {
    constexpr u32 PICTURES = 15;  // frames in half a second
    for (const u32 detail : {1u, 3u}) {
        AvPrefSet(AV_PREF_SHADOWS, detail);
        AddCharacter(1, 1, {0, 0}, {1, 0});
        g_world.agents[1].facing = {-1, 0};
        AvCharFadeTo(1, 0, 0);
        AvCharFadeTo(1, 1, 500);
        std::vector<u32> dark;
        for (u32 i = 0; i < PICTURES; ++i) {
            Step();
            dark.push_back(GetDarkestShadow());
            EXPECT_EQ(AvGetFacing(1), (Coord2f{-1, 0}));
        }
        Run(0.1f);
        const u32 darkest = GetDarkestShadow();
        EXPECT_GT(darkest, 100u);
        for (u32 i = 0; i < PICTURES; ++i)
            EXPECT_NEAR(dark[i], darkest * (i + 1) / PICTURES, 2) << "detail " << detail << ", picture " << i;
        g_world.agents[1].facing = {0, 1};
        Step();
        EXPECT_NE(AvGetFacing(1), (Coord2f{0, 1})) << "visible characters turn gradually";
        AvDestroyChar(1);
    }
}

TEST_F(CharacterViewTest, IsDrawnOnlyInViewOrReflection) {
    const Coord3f eye = {0, 300, -60};
    const Coord2f at = {0, -1200};
    const struct {
        const char * what;
        Coord3f target;
        f32 waterZ;
        bool isDrawn;
    } CASES[] = {{"before the eye", {at.x, at.y, -40}, 1e6f, true},
                 {"behind it", {at.x, 1200, -40}, 1e6f, false},
                 {"beside the picture", {1500, -700, -40}, 1e6f, false},
                 {"above it", {at.x, at.y, 1600}, 1e6f, false},
                 {"above it, and mirrored in the water", {at.x, at.y, 1600}, 800, true}};
    AddCharacter(1, 1, at);
    for (const auto & each : CASES) {
        g_world.waterZ = each.waterZ;
        SetCamera(eye, each.target);
        Step();
        EXPECT_EQ(renderables.Count() > 0, each.isDrawn) << each.what;
    }
}

// The near clipping plane must not cut them open.
TEST_F(CharacterViewTest, FadesBeforeNearPlaneCutsIt) {
    constexpr u32 FOCUS = 1, OTHER = 2;
    constexpr Coord2f FACE_TO_FACE = {0, 55};
    const struct {
        const char * what;
        u32 agent;
        Coord2f position;
        f32 eyeHeight;
        u32 minAlpha, maxAlpha;
        bool isCinematic = false;
    } CASES[] = {{"cut open", OTHER, FACE_TO_FACE, 60, 0, 0},
                 {"cut open at the edge of the screen", OTHER, {45, 55}, 60, 0, 0},
                 {"nearly cut open", OTHER, {0, 68}, 60, 1, 254},
                 {"behind the near plane", OTHER, {0, 80}, 60, 255, 255},
                 {"far below the camera", OTHER, {0, 20}, 300, 255, 255},
                 {"faded by the camera itself", FOCUS, FACE_TO_FACE, 60, 255, 255},
                 {"cut open in a cinematic", OTHER, FACE_TO_FACE, 60, 0, 0, true},
                 {"followed by no camera in a cinematic", FOCUS, FACE_TO_FACE, 60, 0, 0, true}};
    for (const auto & each : CASES) {
        const u32 other = each.agent == OTHER ? FOCUS : OTHER;
        AddCharacter(each.agent, 1, each.position);
        AddCharacter(other, 1, {0, 300});
        AvSetFocus(FOCUS);
        const Coord3f eye = {0, 0, -each.eyeHeight};
        AvSetCamera(eye, {0, 300, -60});
        SetCamera(eye, {0, 300, -60});
        if (each.isCinematic) AvCinematicBegin();
        Step();
        const CAvView & view = *ManagerFindAgent(each.agent);
        const auto isNameHidden = [&] { return (view.Flags() & AV_FLAG_HIDDEN) != 0; };
        EXPECT_GE(view.FadeAlpha(), each.minAlpha) << each.what;
        EXPECT_LE(view.FadeAlpha(), each.maxAlpha) << each.what;
        EXPECT_EQ(isNameHidden(), !each.maxAlpha || each.isCinematic) << each.what;
        EXPECT_EQ(ManagerFindAgent(other)->FadeAlpha(), 255u) << each.what;
        EXPECT_GT(GetDarkestShadow(), 100u) << each.what << ": the shadow stays";
        if (each.isCinematic) AvCinematicEnd();
        Step();
        g_world.agents[each.agent].pos = {0, 200};
        Step();
        EXPECT_FALSE(isNameHidden()) << each.what << ", then farther away";
        for (const u32 agent : {FOCUS, OTHER}) AvDestroyChar(agent);
    }
}

// An ally runs past, close to the camera and under the mouse.
TEST_F(CharacterViewTest, HealthBarStaysSmallNearCamera) {
    CAvCharBar bar;
    bar.Create(0xFFFFFFFF);
    const auto width = [&](f32 distance) {  // on the screen
        TArray<HGrModel> shapes;
        AvSetCamera({0, distance, 0}, {0, 0, 0});
        bar.Draw({0, 0, 0}, true, false, &shapes);
        const GrTransformScope<GR_TRANSFORM_MODEL> scope;
        GrModelLoadTransform(shapes[0], 0);
        Coord3f across = {0, 1, 0};
        GrTransformVectors(GR_TRANSFORM_MODEL, false, 1, &across);
        return std::sqrt(MathDot3(across, across)) / distance;
    };
    EXPECT_LT(width(110), 1.1f * width(300));
    EXPECT_GT(width(300), 1.9f * width(600)) << "distant bars are smaller";
}

TEST_F(CharacterViewTest, MouseAndTargetCycleFindAllFoes) {
    AddCharacter(1, 1, {0, 0}, {0, 1}, 1);
    for (u32 i = 0; i < 5; ++i) AddCharacter(100 + i, 3, {static_cast<f32>(i) * 120 - 240, 260}, {0, -1});
    AvSetFocus(1);
    const Coord3f eye = {0, -160, -130}, target = {0, 260, -20};
    AvSetCamera(eye, target);
    SetCamera(eye, target);
    Run(0.1f);
    const AvMask foes = AvAllegianceMask(CHAR_ENEMY);
    u32 found = 0;
    for (f32 x = -0.99f; x < 1; x += 0.02f)
        for (f32 y = -0.3f; y < 0.3f; y += 0.03f)
            if (const u32 agent = AvPick(foes, {x, y})) {
                EXPECT_GE(agent, 100u);
                found |= 1u << (agent - 100);
            }
    EXPECT_EQ(found, 31u);
    EXPECT_EQ(AvPick(AvAllegianceMask(CHAR_SELF) | AV_MASK_NO_FOCUS, {0, -0.3f}), 0u);
    EXPECT_EQ(AvTargetNearest(foes), 102u);
    std::set<u32> seen = {102};
    for (u32 i = 0; i < 4; ++i) seen.insert(AvTargetNext(foes));
    EXPECT_EQ(seen.size(), 5u);
    AvDestroyChar(102);
    EXPECT_NE(AvTargetNext(foes), 102u);
    EXPECT_EQ(AvTargetNext(AvAllegianceMask(CHAR_MINION)), 0u);
}
