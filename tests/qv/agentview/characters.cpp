// Views of characters: combat, animations, appearance and targets.
#include "agentviewtest.h"
#include "base/rtl/owner.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex2dint.h"
#include "engine/gr/view/grtrans.h"
#include "qv/agentview/char/avcharbar.h"
#include "qv/agentview/char/avcharview.h"
#include "qv/char/chclistate.h"
#include "qv/const/consteffect.h"
#include "qv/const/constmission.h"
#include "sandbox/content/creatures/files.h"
#include "sandbox/content/objects/files.h"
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
        std::vector<u32> severities;
        for (const u32 file : g_playedSounds)
            if (file - AV_FILE_PAIN_SOUNDS < 20) severities.push_back((file - AV_FILE_PAIN_SOUNDS) % 10);
        return severities;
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
        RunSeconds(0.6f);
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
    RunSeconds(0.5f);
    ManagerFindAgent(100)->SetTarget(true);
    AttackWithDamage(1, 100, -0.4f);
    AvCharAttack(2, 100);
    RunSeconds(0.12f);
    EXPECT_EQ(AvGetHealth(100).fraction, 1) << "damage before the impact";
    SaveScreenshot("agents_blow", {170, 130, -70}, {0, 20, -30});
    RunSeconds(0.3f);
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
        const f32 angle = static_cast<f32>(i % 4) * 1.6f;
        AddCharacter(100 + i, i < 4 ? 3 : 1, {static_cast<f32>(i % 4) * 110 - 160, i < 4 ? 0.0f : 90.0f},
                     {std::cos(angle), std::sin(angle)}, i < 4 ? 0 : i);
        AvCharStatus2(100 + i, CHAR_STATUS_DEAD);
    }
    RunSeconds(4);
    for (u32 i = 0; i < 8; ++i)
        for (const u32 attachPoint : {AV_ATTACH_HEAD, AV_ATTACH_FOOT_RIGHT, AV_ATTACH_FOOT_LEFT}) {
            Coord3f position = {};
            ASSERT_TRUE(AvGetAttachPoint(ManagerFindAgent(100 + i)->Model(), attachPoint, &position));
            const f32 height = MapGetAltitude({position.x, position.y}) - position.z;
            EXPECT_TRUE(height > 0 && height < 14) << i << ": " << height;
        }
    SaveScreenshot("agents_slope", {0, 330, -120}, {0, 45, -20});
}

// Footsteps are triggered by loops of the animation.
TEST_F(CharacterViewTest, FootstepRateIsIndependentOfFrameRate) {
    g_world.classes[1].flags = CHAR_CLASS_NEUTRAL;  // no fidgets
    AddCharacter(1, 1, {0, 0}, {0, 1});
    FakeAgent & runner = g_world.agents[1];
    runner.velocity = {0, 288};
    const auto countFootsteps = [&](f32 seconds, f32 framesPerSecond) {
        constexpr f32 MAX_Y = 500;
        const u64 firstSerial = AvTriggerNextSerial();
        for (f32 i = 0; i < seconds * framesPerSecond; ++i) {
            RunFrame(1 / framesPerSecond);
            if (runner.pos.y > MAX_Y) runner.pos.y -= 2 * MAX_Y;
        }
        return static_cast<i32>(AvTriggerNextSerial() - firstSerial);
    };
    constexpr f32 LONG_SECONDS = 25;
    countFootsteps(1, 12);
    EXPECT_NEAR(countFootsteps(LONG_SECONDS, 12), countFootsteps(LONG_SECONDS, 60), 1);
    EXPECT_LT(countFootsteps(0.1f, 1700), 8) << "restarts its steps";
    AddCharacter(100, 3, {30, 0});
    AvCharAttack(1, 100);
    countFootsteps(2, 60);
    EXPECT_GT(countFootsteps(2, 60), 2) << "no footsteps in combat";
}

// --- Order of events ----------------------------------------------------------------------------------

TEST_F(CharacterViewTest, DamageAndDeathWaitForImpact) {
    AddCharacter(1, 1, {0, 0}, {0, 1}, 1);
    AddCharacter(2, 2, {0, 300}, {0, -1});
    AvSetFocus(1);
    AvCharSetAttackInterval(1, 2, 1);
    AvCharEquip(1, CPS_SLOT_MAIN_HAND, 2);
    AvCharStatMax(2, AV_STAT_HEALTH, 200);
    RunSeconds(0.1f);
    // The damage of an arrow waits until it lands
    AvCharAttack(1, 2);
    AvCharProjectile(1, 77, 0.5f, 1, {0, 300});
    RunSeconds(1.1f);
    AvCharProjectileHit(1, 77, 3);
    AvCharDamage(2, 1, -0.25f, 0, 0);
    RunSeconds(0.2f);
    EXPECT_EQ(AvGetHealth(2).fraction, 1);
    RunSeconds(0.5f);
    EXPECT_NEAR(AvGetHealth(2).fraction, 0.75f, 0.001f);
    // A skill of two seconds, which kills its target
    AvCharSkillDuration(1, 2);
    AvCharSkillActivate(1, 2, 1);
    RunSeconds(1.8f);
    AvCharSkillHit(1);
    AvCharDamage(2, 1, -0.75f, 1, 0);
    AvCharStatus2(2, CHAR_STATUS_DEAD);
    const CAvChar * const victim = ManagerFind<CAvChar>(2);
    g_playedSounds.clear();
    RunSeconds(0.1f);
    EXPECT_FALSE(victim->IsDead());
    RunSeconds(0.3f);
    EXPECT_TRUE(victim->IsDead());
    EXPECT_EQ(GetPainSounds(), std::vector<u32>{3}) << "a fatal hit plays the strongest pain sound";
    EXPECT_EQ(AvGetHealth(2).fraction, 0);
    EXPECT_EQ(AvGetNameColor(2), 0xFFA0A0A0);
    RunSeconds(2);
    AvCharStatus2(2, 0);
    AvCharSetStatShown(2, AV_STAT_HEALTH, 0.5f);
    RunSeconds(0.1f);
    EXPECT_FALSE(victim->IsDead());
}

// A different model replaces an enchanted weapon.
TEST_F(CharacterViewTest, CorpseShowsWeaponWithoutEnchantment) {
    constexpr u32 SWORD = 1;
    AddCharacter(1, 1, {0, 0}, {0, 1}, 1);
    AvCharEquip(1, CPS_SLOT_MAIN_HAND, SWORD);
    const auto getShownWeapon = [&](u32 status) {
        AvCharStatus(1, status);
        RunSeconds(0.5f);
        return GetPortraitItem(1, CPS_SLOT_MAIN_HAND);
    };
    EXPECT_EQ(getShownWeapon(0), SWORD);
    EXPECT_EQ(getShownWeapon(CHAR_STATUS_EDGE), 0u);
    EXPECT_EQ(getShownWeapon(CHAR_STATUS_EDGE | CHAR_STATUS_DEAD), SWORD);
}

// The class alone would give an NPC other clothes.
TEST_F(CharacterViewTest, PortraitShowsClothesOfNpc) {
    constexpr u32 COAT = 1;
    AddCharacter(2, 1, {0, 0});
    AvCharEquip(2, CPS_SLOT_TORSO, COAT);
    RunSeconds(0.1f);
    EXPECT_EQ(GetPortraitItem(2, CPS_SLOT_TORSO), COAT);
}

TEST_F(CharacterViewTest, OtherPlayersInTownsHaveHalfTheResolution) {
    constexpr u32 COAT = 1, OWN = 1;
    g_world.items[COAT] = {.file = 6, .color = 6, .flags = ITEM_COMPOSITE | ITEM_DYEABLE};
    const auto getWidth = [&](u32 player) {
        AddCharacter(player, 1, {0, 0}, {0, 1}, player);
        AvCharEquip(player, CPS_SLOT_TORSO, COAT);
        RunSeconds(0.1f);
        HandleOwner<HGrTexture> dyedTexture, fileTexture;
        Coord2u dims = {0, 0};
        EXPECT_TRUE(ModelGetBlitTexture(ManagerFindAgent(player)->Model(), MODEL_BLIT_DYE, dyedTexture.Out(),
                                        fileTexture.Out(), CPS_PART_TORSO) &&
                    GrTextureGetDims(dyedTexture, &dims));
        return dims.x;
    };
    const u32 fullWidth = getWidth(2);
    EXPECT_GT(fullWidth, 0u);
    AvShutdown();
    g_world.isOutpost = true;
    AvInit();
    EXPECT_EQ(getWidth(OWN), fullWidth);
    EXPECT_EQ(getWidth(2), fullWidth / 2);
    AvSetPlayerResolutionPref(true);
    EXPECT_EQ(getWidth(3), fullWidth);
    AvSetPlayerResolutionPref(false);
}

// The recovery of the previous shot must not release the effects of the next one.
TEST_F(CharacterViewTest, ArrowDamageIgnoresRecoveryOfPreviousAttack) {
    constexpr u32 BOW = 2, AIMED_SHOT = 11;
    AddCharacter(1, 1, {0, 0}, {0, 1}, 1);
    AddCharacter(2, 2, {0, 300}, {0, -1});
    AvCharSetAttackInterval(1, 2, 1);
    AvCharEquip(1, CPS_SLOT_MAIN_HAND, BOW);
    RunSeconds(0.1f);
    AvCharAttack(1, 2);
    AvCharProjectile(1, 77, 0.3f, 1, {0, 300});
    AvCharProjectileHit(1, 77, 0);
    RunSeconds(0.3f);
    AvCharSkillAttack(1, 2, AIMED_SHOT);
    RunSeconds(0.7f);
    AvCharSkillImpact(1);
    AvCharProjectile(1, 78, 0.5f, 1, {0, 300});
    AvCharProjectileHit(1, 78, 0);
    AvCharDamage(2, 1, -0.25f, AIMED_SHOT, 0);
    RunSeconds(0.7f);
    EXPECT_EQ(AvGetHealth(2).fraction, 1);
    g_playedSounds.clear();
    RunSeconds(0.7f);
    EXPECT_NEAR(AvGetHealth(2).fraction, 0.75f, 0.001f);
    const auto & arrowSounds = AV_HIT_SOUNDS[0];
    EXPECT_NE(std::find_first_of(g_playedSounds.begin(), g_playedSounds.end(), std::begin(arrowSounds),
                                 std::end(arrowSounds)),
              g_playedSounds.end())
        << "no arrow sound";
}

TEST_F(CharacterViewTest, SlowedAttackDamagesAtItsImpact) {
    constexpr u32 STRIKE = 1;
    AddCharacter(1, 1, {0, 0}, {0, 1}, 1);
    AddCharacter(2, 2, {0, 60}, {0, -1});
    AvCharSetAttackInterval(1, 1, 1);
    RunSeconds(0.1f);
    AvCharSkillDuration(1, 2);
    AvCharSkillAttack(1, 2, STRIKE);
    RunSeconds(0.7f);
    AvCharSkillImpact(1);
    AvCharDamage(2, 1, -0.25f, STRIKE, 0);
    RunSeconds(0.1f);
    EXPECT_EQ(AvGetHealth(2).fraction, 1);
    RunSeconds(0.5f);
    EXPECT_NEAR(AvGetHealth(2).fraction, 0.75f, 0.001f);
}

// The next arrow is being drawn when the first one lands.
TEST_F(CharacterViewTest, ProjectileDamagesDuringNextAttack) {
    AddCharacter(1, 1, {0, 0}, {0, 1}, 1);
    AddCharacter(2, 2, {0, 300}, {0, -1});
    AvCharSetAttackInterval(1, 2, 1);
    RunSeconds(0.1f);
    AvCharAttack(1, 2);
    AvCharProjectile(1, 77, 0.7f, 1, {0, 300});
    RunSeconds(1.2f);
    AvCharAttack(1, 2);
    AvCharProjectile(1, 78, 0.5f, 1, {0, 300});
    RunSeconds(0.55f);
    AvCharProjectileHit(1, 77, 0);
    AvCharDamage(2, 1, -0.25f, 0, 0);
    RunSeconds(0.1f);
    EXPECT_NEAR(AvGetHealth(2).fraction, 0.75f, 0.001f);
    AvCharProjectileHit(1, 78, 0);
    AvCharDamage(2, 1, -0.25f, 0, 0);
    RunSeconds(0.5f);
    EXPECT_NEAR(AvGetHealth(2).fraction, 0.75f, 0.001f) << "not launched yet";
    RunSeconds(1);
    EXPECT_NEAR(AvGetHealth(2).fraction, 0.5f, 0.001f);
}

// An ally's arrow lands before the player's sword.
TEST_F(CharacterViewTest, ArrowDoesNotTriggerDamageOfPendingAttack) {
    AddCharacter(1, 1, {0, 60}, {0, -1}, 1);
    AddCharacter(2, 2, {0, 0}, {0, -1});
    AddCharacter(3, 2, {0, 400}, {0, -1});
    AvCharSetAttackInterval(1, 1.5f, 1);
    RunSeconds(0.1f);
    AvCharAttack(1, 2);
    AvCharImpact(1);
    AvCharDamage(2, 1, -0.25f, 0, 0);
    RunSeconds(0.3f);
    AvCharProjectileHit(3, 79, 0);
    AvCharDamage(2, 3, -0.125f, 0, 0);
    RunSeconds(0.2f);
    EXPECT_NEAR(AvGetHealth(2).fraction, 0.875f, 0.001f);
    RunSeconds(0.5f);
    EXPECT_NEAR(AvGetHealth(2).fraction, 0.625f, 0.001f);
}

// The server starts the skill while the client still shows the attack.
TEST_F(CharacterViewTest, SkillQueuedBehindAttackEndsOnTime) {
    constexpr u32 FIRE_BOLT = 7;
    AddCharacter(1, 1, {0, 0}, {0, 1}, 1);
    AddCharacter(100, 3, {0, 60});
    AvCharSetAttackInterval(1, 1.75f, 1);
    AvCharStatMax(100, AV_STAT_HEALTH, 200);
    RunSeconds(0.1f);
    AvCharAttack(1, 100);
    AvCharImpact(1);
    RunSeconds(0.1f);
    AvCharSkillDuration(1, 1.5f);
    AvCharSkillActivate(1, 100, FIRE_BOLT);
    RunSeconds(1.5f);
    AvCharSkillHit(1);
    AvCharDamage(100, 1, -0.25f, FIRE_BOLT, 0);
    RunSeconds(0.1f);
    EXPECT_NEAR(AvGetHealth(100).fraction, 0.75f, 0.001f);
}

// Any events in any order: all callbacks run, and no handle leaks.
TEST_F(CharacterViewTest, RandomEventsNeverBlockTheQueue) {
    std::mt19937 random(TestSeed());
    const auto pick = [&](u32 count) { return static_cast<u32>(random() % count); };
    const auto amount = [&] {
        constexpr f32 EXTREMES[] = {NAN, INFINITY, -INFINITY, 1e30f, 0};
        return pick(12) ? static_cast<f32>(pick(2000)) / 1000 - 1 : EXTREMES[pick(5)];
    };
    g_world.hillHeight = 20;
    CharGetState().chars[4].disguise = {.items = {6, 7, AV_FILE_DAMAGE, 8}, .dyes = {6}};
    static u32 s_callbacksCalled;
    s_callbacksCalled = 0;
    u32 callbackCount = 0;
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
            AvCharSequenceCallback([] { ++s_callbacksCalled; });
            ++callbackCount;
            break;
        default:
            g_world.agents[agent].velocity = {amount() == amount() ? static_cast<f32>(pick(400)) - 200 : 0,
                                              0};
            break;
        }
        if (pick(3) == 0) RunFrame(pick(20) ? 0.03f : 3);
    }
    for (u32 agent = 1; agent <= 10; ++agent)
        if (ManagerFindAgent(agent)) AvCharStop(agent);
    RunSeconds(12);
    EXPECT_EQ(s_callbacksCalled, callbackCount);
    for (u32 agent = 1; agent <= 10; ++agent) {
        if (!ManagerFindAgent(agent)) continue;
        const AvStatValues health = AvGetHealth(agent);
        AvCharStatMax(agent, AV_STAT_HEALTH, 100);
        EXPECT_GE(health.fraction, 0);
        EXPECT_LE(health.fraction, 1);
        AvDestroyChar(agent);
    }
}

// The character loses its weapon while it dies, and gets it back as a corpse. Both changes show immediately: an
// action that waits would block the queue of all characters.
TEST_F(CharacterViewTest, CorpseCanChangeWeapons) {
    constexpr u32 SWORD = 1;
    AddCharacter(1, 1, {0, 0}, {0, 1}, 1);
    AvCharEquip(1, CPS_SLOT_MAIN_HAND, SWORD);
    RunSeconds(5);
    const u32 countWithWeapon = renderables.Count();
    AvCharStatus2(1, CHAR_STATUS_DEAD);
    RunSeconds(0.5f);
    AvCharUnequip(1, CPS_SLOT_MAIN_HAND);
    RunSeconds(3);
    EXPECT_LT(renderables.Count(), countWithWeapon);
    AvCharEquip(1, CPS_SLOT_MAIN_HAND, SWORD);
    RunSeconds(1);
    EXPECT_EQ(renderables.Count(), countWithWeapon);
}

// Far from the map's origin, the sword disappears during an attack. The streak must not stretch to the origin.
TEST_F(CharacterViewTest, StreakEndsWhenWeaponIsRemoved) {
    constexpr Coord2f POSITION = {2600, -1800};
    constexpr u32 STATUS_STOWED = 0x8000, SWORD = 1, BOW = 2;
    constexpr f32 MAX_RADIUS = 150;
    using RemoveWeapon = void (*)();
    for (const RemoveWeapon removeWeapon :
         {RemoveWeapon([] { AvCharUnequip(1, CPS_SLOT_MAIN_HAND); }),
          RemoveWeapon([] { AvCharEquip(1, CPS_SLOT_MAIN_HAND, BOW); }),
          RemoveWeapon([] { AvCharStatus(1, STATUS_STOWED); }), RemoveWeapon([] { AvDestroyChar(1); })}) {
        AddCharacter(1, 1, POSITION, {0, 1}, 1);
        AvCharSetAttackInterval(1, 1, 1);
        AvCharEquip(1, CPS_SLOT_MAIN_HAND, SWORD);
        RunSeconds(5);  // the first frames also draw effects to warm up shaders
        const u32 countWithoutStreak = renderables.Count();
        AvCharAttack(1, 1);
        for (u32 i = 0; i < 60 && renderables.Count() <= countWithoutStreak; ++i) RunFrame();
        EXPECT_GT(renderables.Count(), countWithoutStreak) << "no streak";
        removeWeapon();
        for (u32 i = 0; i < 30; ++i) {
            RunFrame();
            for (const HGrModel model : renderables)
                EXPECT_LT(GrModelsGetExtent(1, &model, POSITION).radius, MAX_RADIUS) << i;
        }
        if (ManagerFindAgent(1)) AvDestroyChar(1);
    }
}

// --- Appearance, posture and selection ----------------------------------------------------------------

// The file of the aura arrives after the effect has started.
TEST_F(CharacterViewTest, AuraAppearsWhenItsFileArrives) {
    constexpr u32 AURA = 1;
    AddCharacter(1, 1, {0, 0});
    RunSeconds(1);
    const u32 countWithoutAura = renderables.Count();
    const DelayedFile auraFile(ConstAuraGet(AURA).file);
    AvCharAura(1, AURA, true);
    RunSeconds(0.5f);
    EXPECT_EQ(renderables.Count(), countWithoutAura);
    auraFile.Arrive();
    RunSeconds(1);
    EXPECT_GT(renderables.Count(), countWithoutAura);
    AvCharAura(1, AURA, false);
    RunSeconds(10);
    EXPECT_EQ(renderables.Count(), countWithoutAura);
}

// The disguise contains a model instead of a piece of clothing.
TEST_F(CharacterViewTest, DisguiseAppearsWhenItsFileArrives) {
    const auto countModels = [&] {
        AvCharRedye(1);
        RunSeconds(0.5f);
        return renderables.Count();
    };
    AddCharacter(1, 1, {0, 0});
    CharGetState().chars[1].disguise = {.items = {0, 0, GADGET_CHEST}};
    const u32 countWithDisguise = countModels();
    const DelayedFile disguiseFile(GADGET_CHEST);
    EXPECT_LT(countModels(), countWithDisguise);
    disguiseFile.Arrive();
    RunSeconds(0.5f);
    EXPECT_EQ(renderables.Count(), countWithDisguise);
}

static f32 GetHeadHeight(u32 agent) {
    Coord3f head = {};
    EXPECT_TRUE(AvGetAttachPoint(ManagerFindAgent(agent)->Model(), AV_ATTACH_HEAD, &head));
    return MapGetAltitude({head.x, head.y}) - head.z;
}

// The head of a running character is at its full height.
TEST_F(CharacterViewTest, RunningInterruptsStandingUpAndPickingUp) {
    AddCharacter(1, 1, {0, 0}, {0, 1}, 1);
    const auto setSpeed = [](f32 speed) { g_world.agents[1].velocity = {0, speed}; };
    setSpeed(235);
    RunSeconds(1);
    const f32 minRunningHeight = GetHeadHeight(1) * 0.9f;
    for (const bool standsUp : {false, true}) {
        setSpeed(0);
        RunSeconds(1);
        if (standsUp) {
            AvCharStatus2(1, CHAR_STATUS_DEAD);
            RunSeconds(3);
            AvCharStatus2(1, 0);
        } else {
            AvCharPickUp(1);
        }
        RunSeconds(0.2f);
        setSpeed(235);
        RunSeconds(0.3f);
        EXPECT_GT(GetHeadHeight(1), minRunningHeight) << standsUp;
    }
}

// The animation of getting up starts when the fall has ended.
TEST_F(CharacterViewTest, KnockDownEndsOnTimeAtAnyFrameRate) {
    constexpr f32 MAX_LYING_HEIGHT = 25;
    AddCharacter(1, 1, {0, 0}, {0, 1}, 1);
    RunSeconds(0.1f);
    const f32 standingHeight = GetHeadHeight(1);
    for (const f32 frameSeconds : {0.01f, 0.033f, 0.1f}) {
        AvCharKnockDown(1, 2);
        const auto getHeightAfter = [&](f32 seconds) {
            for (f32 t = 0; t < seconds; t += frameSeconds) RunFrame(frameSeconds);
            return GetHeadHeight(1);
        };
        EXPECT_LT(getHeightAfter(0.8f), MAX_LYING_HEIGHT) << frameSeconds;
        EXPECT_GT(getHeightAfter(2), 0.8f * standingHeight) << frameSeconds;
    }
}

// The character is knocked down during the wind-up of an attack.
TEST_F(CharacterViewTest, KnockedDownCharacterLiesStill) {
    constexpr f32 MAX_LYING_HEIGHT = 25;
    AddCharacter(1, 1, {0, 0}, {0, 1}, 1);
    AddCharacter(100, 3, {0, 60});
    AvCharSetAttackInterval(1, 1.75f, 1);
    RunSeconds(0.1f);
    AvCharAttack(1, 100);
    RunSeconds(0.1f);
    AvCharKnockDown(1, 4);
    RunSeconds(1);
    EXPECT_LT(GetHeadHeight(1), MAX_LYING_HEIGHT) << "attacks while knocked down";
    const auto raisesHead = [&](f32 seconds) {
        f32 maxHeight = 0;
        for (f32 t = 0; t < seconds; t += 1.0f / 30) {
            RunFrame();
            maxHeight = std::max(maxHeight, GetHeadHeight(1));
        }
        return maxHeight > MAX_LYING_HEIGHT;
    };
    AvCharStatus2(1, CHAR_STATUS_DEAD);
    EXPECT_FALSE(raisesHead(0.5f)) << "gets up to die";
    RunSeconds(3);
    AvCharStatus2(1, 0);
    EXPECT_FALSE(raisesHead(0.2f)) << "moves before it gets up";
}

// The body's file arrives late for a dead wolf, a dying wolf and a sitting woman.
TEST_F(CharacterViewTest, PostureSurvivesLateLoadingOfBody) {
    constexpr u32 CORPSE = 100, VICTIM = 101, SITTING = 1;
    const DelayedFile wolfFile(CREATURE_WOLF);
    AvCharStatus(CORPSE, CHAR_STATUS_DEAD);
    AddCharacter(CORPSE, 3, {0, 0});
    AddCharacter(VICTIM, 3, {100, 0});
    AvCharStatus2(VICTIM, CHAR_STATUS_DEAD);
    AddCharacter(SITTING, 2, {200, 0}, {0, 1}, 1);
    RunSeconds(1);
    const f32 standingHeight = GetHeadHeight(SITTING);
    AvCharStatus(SITTING, CHAR_STATUS_SITTING);
    RunSeconds(5);
    wolfFile.Arrive();
    AvCharRedye(SITTING);
    RunSeconds(4);
    EXPECT_LT(GetHeadHeight(CORPSE), 14);
    EXPECT_LT(GetHeadHeight(VICTIM), 14);
    EXPECT_LT(GetHeadHeight(SITTING), standingHeight * 0.8f);
}

TEST_F(CharacterViewTest, AttachedModelsSurviveTransformation) {
    constexpr u32 MARKER = 1, WOLF = 3;
    const auto countModels = [&] {
        RunSeconds(1);
        return renderables.Count();
    };
    AddCharacter(1, 1, {0, 0});
    const u32 ownModels = countModels();
    AvCharTransform(1, WOLF);
    const u32 wolfModels = countModels();
    AvCharTransformBack(1);
    AvCharSetMarker(1, MARKER);
    const u32 markerModels = countModels() - ownModels;
    EXPECT_GT(markerModels, 0u);
    AvCharRedye(1);
    EXPECT_EQ(countModels(), ownModels + markerModels) << "after a change of clothes";
    AvCharTransform(1, WOLF);
    EXPECT_EQ(countModels(), wolfModels + markerModels);
    AvCharTransformBack(1);
    EXPECT_EQ(countModels(), ownModels + markerModels);
    AvHide();
    EXPECT_EQ(countModels(), ownModels) << "markers are hidden together with names";
    AvShow();
    EXPECT_EQ(countModels(), ownModels + markerModels);
}

TEST_F(CharacterViewTest, CrownsAppearInMatchesAndCapitals) {
    u32 lastAgent = 1, previousCount = 0;
    const auto countModelsOfNewPlayer = [&](u32 mapType) {
        g_world.mapType = mapType;
        ++lastAgent;
        AddCharacter(lastAgent, 1, {static_cast<f32>(lastAgent) * 50, 0}, {0, 1}, lastAgent);
        RunSeconds(1);
        return renderables.Count() - std::exchange(previousCount, renderables.Count());
    };
    const u32 countWithoutCrown = countModelsOfNewPlayer(MISSION_TYPE_TOWN);
    EXPECT_GT(countModelsOfNewPlayer(MISSION_TYPE_CAPITAL), countWithoutCrown);
    EXPECT_GT(countModelsOfNewPlayer(MISSION_TYPE_MATCH), countWithoutCrown);
    AvHide();
    RunSeconds(1);
    EXPECT_EQ(renderables.Count(), 3 * countWithoutCrown) << "crowns are hidden together with names";
    AvShow();
}

// The explosion of an arrow waits until it lands. Other effects on the ground do not trigger it.
TEST_F(CharacterViewTest, MapEffectWaitsOnlyForItsOwnProjectile) {
    u32 effect = 1;
    while (!FileExists(nullptr, AvCharEffectFile(effect))) ++effect;
    AddCharacter(1, 1, {0, 0}, {0, 1}, 1);
    AddCharacter(2, 2, {0, 300}, {0, -1});
    AvCharEquip(1, CPS_SLOT_MAIN_HAND, 2);
    const auto countEffectModels =
        [&](f32 x) {  // an effect without a projectile; returns the number of its models
            RunFrame();
            const u32 oldCount = renderables.Count();
            AvCharMapEffect(effect, {x, 0}, 0);
            RunFrame();
            return renderables.Count() - oldCount;
        };
    RunSeconds(0.1f);
    const u32 modelsPerEffect = countEffectModels(200);
    EXPECT_GT(modelsPerEffect, 0u);
    RunSeconds(5);
    AvCharAttack(1, 2);
    AvCharProjectile(1, 77, 3, 1, {0, 300});
    RunSeconds(2);
    AvCharProjectileHit(1, 77, 3);
    AvCharMapEffect(effect, {0, 300}, 0);
    AvCharStop(2);
    AvCharAttack(2, 1);
    EXPECT_EQ(countEffectModels(200), modelsPerEffect) << "the waiting effect was triggered, too";
    const u32 oldCount = renderables.Count();
    AvCharProjectileHit(1, 78, 3);
    AvCharMapEffect(effect, {0, 300}, 0);
    AvCharClearActionQueue();  // the projectile is forgotten, as when the archer dies
    RunFrame();
    EXPECT_EQ(renderables.Count() - oldCount, modelsPerEffect)
        << "an effect without a projectile must not wait";
}

// The server sends the facing after the character has been created.
TEST_F(CharacterViewTest, NewCharacterFadesInWithShadowAndFinalFacing) {
    constexpr u32 FRAMES = 15;  // frames in half a second
    for (const u32 detail : {1u, 3u}) {
        AvSetShadowPref(detail);
        AddCharacter(1, 1, {0, 0}, {1, 0});
        g_world.agents[1].facing = {-1, 0};
        AvCharFadeTo(1, 0, 0);
        AvCharFadeTo(1, 1, 500);
        std::vector<u32> shadowAlphas;
        for (u32 i = 0; i < FRAMES; ++i) {
            RunFrame();
            shadowAlphas.push_back(GetDarkestShadow());
            EXPECT_EQ(AvGetFacing(1), (Coord2f{-1, 0}));
        }
        RunSeconds(0.1f);
        const u32 finalAlpha = GetDarkestShadow();
        EXPECT_GT(finalAlpha, 100u);
        for (u32 i = 0; i < FRAMES; ++i)
            EXPECT_NEAR(shadowAlphas[i], finalAlpha * (i + 1) / FRAMES, 2)
                << "detail " << detail << ", picture " << i;
        g_world.agents[1].facing = {0, 1};
        RunFrame();
        EXPECT_NE(AvGetFacing(1), (Coord2f{0, 1})) << "visible characters turn gradually";
        AvDestroyChar(1);
    }
}

TEST_F(CharacterViewTest, IsDrawnOnlyInViewOrReflection) {
    const Coord3f eye = {0, 300, -60};
    const Coord2f position = {0, -1200};
    const struct {
        const char * description;
        Coord3f target;
        f32 waterZ;
        bool isDrawn;
    } CASES[] = {{"before the eye", {position.x, position.y, -40}, 1e6f, true},
                 {"behind it", {position.x, 1200, -40}, 1e6f, false},
                 {"beside the picture", {1500, -700, -40}, 1e6f, false},
                 {"above it", {position.x, position.y, 1600}, 1e6f, false},
                 {"above it, and mirrored in the water", {position.x, position.y, 1600}, 800, true}};
    AddCharacter(1, 1, position);
    for (const auto & testCase : CASES) {
        g_world.waterZ = testCase.waterZ;
        SetCamera(eye, testCase.target);
        RunFrame();
        EXPECT_EQ(renderables.Count() > 0, testCase.isDrawn) << testCase.description;
    }
}

// The near clipping plane must not cut them open.
TEST_F(CharacterViewTest, FadesBeforeNearPlaneCutsIt) {
    constexpr u32 FOCUS = 1, OTHER = 2;
    constexpr Coord2f FACE_TO_FACE = {0, 55};
    const struct {
        const char * description;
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
    for (const auto & testCase : CASES) {
        const u32 other = testCase.agent == OTHER ? FOCUS : OTHER;
        AddCharacter(testCase.agent, 1, testCase.position);
        AddCharacter(other, 1, {0, 300});
        AvSetFocus(FOCUS);
        const Coord3f eye = {0, 0, -testCase.eyeHeight};
        AvSetCamera(eye, {0, 300, -60});
        SetCamera(eye, {0, 300, -60});
        if (testCase.isCinematic) AvCinematicBegin();
        RunFrame();
        const CAvView & view = *ManagerFindAgent(testCase.agent);
        const auto isNameHidden = [&] { return (view.Flags() & AV_FLAG_HIDDEN) != 0; };
        EXPECT_GE(view.FadeAlpha(), testCase.minAlpha) << testCase.description;
        EXPECT_LE(view.FadeAlpha(), testCase.maxAlpha) << testCase.description;
        EXPECT_EQ(isNameHidden(), !testCase.maxAlpha || testCase.isCinematic) << testCase.description;
        EXPECT_EQ(ManagerFindAgent(other)->FadeAlpha(), 255u) << testCase.description;
        EXPECT_GT(GetDarkestShadow(), 100u) << testCase.description << ": the shadow stays";
        if (testCase.isCinematic) AvCinematicEnd();
        RunFrame();
        g_world.agents[testCase.agent].pos = {0, 200};
        RunFrame();
        EXPECT_FALSE(isNameHidden()) << testCase.description << ", then farther away";
        for (const u32 agent : {FOCUS, OTHER}) AvDestroyChar(agent);
    }
}

// A wolf's body reaches the near plane from there. Its name and the mouse must still find it, also at the edge of a wide
// screen, and in front of other foes.
TEST_F(CharacterViewTest, AttackersStayVisibleInFirstPerson) {
    constexpr u32 FOCUS = 1, WOLF = 100, DISTANT_WOLF = 101;
    constexpr f32 EYE_Z = -60, DEGREE = 0.017453292f, GAME_FAR_PLANE = 48000;
    AddCharacter(FOCUS, 1, {0, 0}, {0, 1}, 1);
    AvSetFocus(FOCUS);
    AvCharFadeTo(FOCUS, 0, 0);
    const Coord3f eye = {0, -2, EYE_Z}, target = {0, 300, EYE_Z};
    for (const f32 distance : {84.0f, 100.0f})
        for (const f32 angle : {-39 * DEGREE, 0.0f, 25 * DEGREE}) {
            const Coord2f direction = {std::sin(angle), std::cos(angle)};
            AddCharacter(WOLF, 3, {direction.x * distance, direction.y * distance},
                         {-direction.x, -direction.y});
            AddCharacter(DISTANT_WOLF, 3, {direction.x * 400, direction.y * 400});
            AvSetCamera(eye, target);
            SetCamera(eye, target);
            RunSeconds(0.1f);
            const CAvView & wolf = *ManagerFindAgent(WOLF);
            EXPECT_EQ(wolf.FadeAlpha(), 255u) << distance << " units away, angle " << angle;
            EXPECT_FALSE(wolf.Flags() & AV_FLAG_HIDDEN) << "its name is shown";
            const Coord3f chest = {direction.x * distance, direction.y * distance, -25};
            SetCamera(eye, chest);
            GrTransformIdentity(GR_TRANSFORM_CAMERA);
            GrTransformPerspectiveDevice(GR_TRANSFORM_CAMERA, 0.8f, GAME_FAR_PLANE, GR_PERSPECTIVE_VERTICAL);
            EXPECT_EQ(AvPick(AvAllegianceMask(CHAR_ENEMY), {0, 0}), WOLF) << distance << ' ' << angle;
            for (const u32 agent : {WOLF, DISTANT_WOLF}) AvDestroyChar(agent);
        }
}

// An ally runs past, close to the camera and under the mouse.
TEST_F(CharacterViewTest, HealthBarStaysSmallNearCamera) {
    CAvCharBar bar;
    bar.Create(0xFFFFFFFF);
    const auto getScreenWidth = [&](f32 distance) {  // on the screen
        TArray<HGrModel> shapes;
        AvSetCamera({0, distance, 0}, {0, 0, 0});
        constexpr bool IS_SELECTED = true;
        bar.Draw({0, 0, 0}, &shapes, IS_SELECTED);
        const GrTransformScope<GR_TRANSFORM_MODEL> scope;
        GrModelLoadTransform(shapes[0], 0);
        Coord3f widthVector = {0, 1, 0};
        GrTransformVectors(GR_TRANSFORM_MODEL, GR_FORWARD, 1, &widthVector);
        return std::sqrt(MathDot3(widthVector, widthVector)) / distance;
    };
    EXPECT_LT(getScreenWidth(110), 1.1f * getScreenWidth(300));
    EXPECT_GT(getScreenWidth(300), 1.9f * getScreenWidth(600)) << "distant bars are smaller";
}

// The body of the person in front is wider than what is visible of it.
TEST_F(CharacterViewTest, MouseFindsVisiblePersonInCrowd) {
    constexpr u32 IN_FRONT = 1, BEHIND = 2;
    AddCharacter(IN_FRONT, 1, {0, 600});
    AddCharacter(BEHIND, 1, {25, 800});
    const Coord3f eye = {0, 0, -50}, chest = {25, 800, -45};
    AvSetCamera(eye, chest);
    SetCamera(eye, chest);
    RunSeconds(0.2f);
    EXPECT_EQ(AvPick(AV_TYPE_CHAR, {0, 0}), BEHIND);
    AvDestroyChar(BEHIND);
    RunFrame();
    EXPECT_EQ(AvPick(AV_TYPE_CHAR, {0, 0}), IN_FRONT) << "nearly hit";
}

TEST_F(CharacterViewTest, VisiblePersonCoversNameOfPersonBehind) {
    constexpr u32 IN_FRONT = 1, BEHIND = 2;
    AddCharacter(IN_FRONT, 1, {0, 600});
    AddCharacter(BEHIND, 1, {60, 800});
    const auto pickAt = [&](const Coord3f & point, u32 namedAgent) {
        constexpr Coord3f EYE = {0, 0, -50};
        AvSetCamera(EYE, point);
        SetCamera(EYE, point);
        RunSeconds(0.2f);
        return AvPick(AV_TYPE_CHAR, {0, 0}, namedAgent);
    };
    constexpr f32 NO_WALL = 1e6f;
    constexpr struct {
        CharAllegiance inFront, behind;
        f32 wallDistance;
        u32 expectedAgent;
    } CASES[] = {{CHAR_NEUTRAL, CHAR_NEUTRAL, NO_WALL, IN_FRONT},
                 {CHAR_NEUTRAL, CHAR_NEUTRAL, 300, BEHIND},  // only the name is visible
                 {CHAR_SELF, CHAR_NEUTRAL, NO_WALL, BEHIND},
                 {CHAR_SELF, CHAR_ENEMY, NO_WALL, BEHIND},
                 {CHAR_ENEMY, CHAR_SELF, NO_WALL, IN_FRONT},
                 {CHAR_SELF, CHAR_SELF, NO_WALL, IN_FRONT}};
    for (const auto & testCase : CASES) {
        AvCharSetAllegiance(IN_FRONT, testCase.inFront);
        AvCharSetAllegiance(BEHIND, testCase.behind);
        g_world.wallDistance = testCase.wallDistance;
        EXPECT_EQ(pickAt({0, 600, -45}, BEHIND), testCase.expectedAgent) << "case " << &testCase - CASES;
        EXPECT_EQ(pickAt({60, 800, -45}, IN_FRONT), IN_FRONT) << "names cover what is behind their agents";
    }
}

TEST_F(CharacterViewTest, OtherNamesStayUnchangedWhileCursorIsOnName) {  // they would move it
    constexpr u32 NAMED = 1, NEIGHBOUR = 2;
    constexpr Coord3f EYE = {0, 0, -50}, NEAR = {0, 800, 0}, FAR = {400, 800, 0};
    AddCharacter(NAMED, 1, {0, 800});
    AddCharacter(NEIGHBOUR, 1, {20, 790});
    constexpr struct {
        Coord3f point;
        u32 namedAgent;
        bool isNeighbourNamed;
    } STEPS[] = {{NEAR, NAMED, false}, {NEAR, 0, true}, {FAR, NAMED, true}, {FAR, 0, false}};
    for (const auto & step : STEPS) {
        AvSetCamera(EYE, step.point);
        SetCamera(EYE, step.point);
        RunSeconds(0.2f);
        AvPick(AV_TYPE_CHAR, {0, 0}, step.namedAgent);
        const bool isNamed = ManagerFindAgent(NEIGHBOUR)->Flags() & AV_FLAG_UNDER_CURSOR;
        EXPECT_EQ(isNamed, step.isNeighbourNamed) << "step " << &step - STEPS;
    }
}

TEST_F(CharacterViewTest, MouseAndTargetCycleFindAllFoes) {
    AddCharacter(1, 1, {0, 0}, {0, 1}, 1);
    for (u32 i = 0; i < 5; ++i) AddCharacter(100 + i, 3, {static_cast<f32>(i) * 120 - 240, 260}, {0, -1});
    AvSetFocus(1);
    const Coord3f eye = {0, -160, -130}, target = {0, 260, -20};
    AvSetCamera(eye, target);
    SetCamera(eye, target);
    RunSeconds(0.1f);
    const AvMask foes = AvAllegianceMask(CHAR_ENEMY);
    u32 foundFoes = 0;
    for (f32 x = -0.99f; x < 1; x += 0.02f)
        for (f32 y = -0.3f; y < 0.3f; y += 0.03f)
            if (const u32 agent = AvPick(foes, {x, y})) {
                EXPECT_GE(agent, 100u);
                foundFoes |= 1u << (agent - 100);
            }
    EXPECT_EQ(foundFoes, 31u);
    EXPECT_EQ(AvPick(AvAllegianceMask(CHAR_SELF) | AV_MASK_NO_FOCUS, {0, -0.3f}), 0u);
    EXPECT_EQ(AvTargetNearest(foes), 102u);
    std::set<u32> targets = {102};
    for (u32 i = 0; i < 4; ++i) targets.insert(AvTargetNext(foes));
    EXPECT_EQ(targets.size(), 5u);
    AvDestroyChar(102);
    EXPECT_NE(AvTargetNext(foes), 102u);
    EXPECT_EQ(AvTargetNext(AvAllegianceMask(CHAR_MINION)), 0u);
}
