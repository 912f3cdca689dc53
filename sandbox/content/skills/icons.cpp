// The icons of skills: a symbol in relief on a coloured background. Symbols show the action, colours its kind: steel,
// light, fire, ice. The skills that a profession begins with (GameMakeStartingSkillBar) have different symbols.
#include "qv/const/constskill.h"
#include "qv/ui/game/skill/skillart.h"
#include "sandbox/content/skills/relief.h"
#include "sandbox/content/skills/skills.h"
#include "sandbox/content/skills/symbols.h"

namespace {

// --- colours of background and symbol

struct IconColors {
    Color background;
    Gradient fill;
};
constexpr IconColors STEEL = {Hex(0x45556B), METAL};
constexpr IconColors BLOOD = {Hex(0x7A1F1C), {Hex(0xFFC9B0), Hex(0xC04A3A)}};
constexpr IconColors SUNNY = {Hex(0x9A6A14), {Hex(0xFFF4B8), Hex(0xF0B23C)}};
constexpr IconColors LIGHT = {Hex(0x3F6C8E), {Hex(0xFFFBE0), Hex(0xF4D078)}};
constexpr IconColors FIRE = {Hex(0x8E2F0C), {Hex(0xFFC050), Hex(0xE0481A)}};
constexpr IconColors ICE = {Hex(0x1E5C86), {Hex(0xF2FCFF), Hex(0x7CC4E8)}};
constexpr IconColors SPARK = {Hex(0x43308A), {Hex(0xFFFFFF), Hex(0xB8A4FF)}};
constexpr IconColors EARTH = {Hex(0x5C4424), {Hex(0xE0C493), Hex(0x86663C)}};
constexpr IconColors WATER = {Hex(0x14695F), {Hex(0xD4FFF2), Hex(0x4CB8A2)}};
constexpr IconColors VIOLET = {Hex(0x5E1F5C), {Hex(0xFFD2F6), Hex(0xC85AB4)}};
constexpr IconColors MOSS = {Hex(0x35581E), {Hex(0xE8F8B8), Hex(0x86B048)}};
constexpr IconColors NIGHT = {Hex(0x23283A), {Hex(0xC8D0E4), Hex(0x6A7490)}};

constexpr struct {
    u32 skill;
    SymbolPainter * paintSymbol;
    const IconColors & colors;
} ICONS[] = {
    {1, PaintBlade, STEEL},         {2, PaintHammer, STEEL},       {3, PaintFlask, WATER},
    {4, PaintLamp, LIGHT},          {5, PaintShield, LIGHT},       {6, PaintFlame, SUNNY},
    {7, PaintFireball, FIRE},       {8, PaintSpiral, VIOLET},      {9, PaintOtter, WATER},
    {10, PaintFog, MOSS},           {11, PaintBow, MOSS},          {12, PaintGust, WATER},
    {13, PaintLog, BLOOD},          {14, PaintSweep, BLOOD},       {15, PaintAnvil, SUNNY},
    {16, PaintFist, SUNNY},         {17, PaintFeet, EARTH},        {18, PaintTurtle, MOSS},
    {19, PaintHorn, STEEL},         {20, PaintEye, BLOOD},         {21, PaintHeart, BLOOD},
    {22, PaintSeal, MOSS},          {23, PaintWhetstone, SPARK},   {24, PaintShield, VIOLET},
    {25, PaintFlag, BLOOD},         {26, PaintDrop, BLOOD},        {27, PaintHand, LIGHT},
    {28, PaintSun, SUNNY},          {29, PaintCandle, FIRE},       {30, PaintMoth, LIGHT},
    {31, PaintFlame, LIGHT},        {32, PaintLighthouse, WATER},  {33, PaintBook, FIRE},
    {34, PaintBeam, SUNNY},         {35, PaintEye, SUNNY},         {36, PaintSeal, SUNNY},
    {37, PaintNotes, LIGHT},        {38, PaintMask, LIGHT},        {39, PaintOilLamp, VIOLET},
    {40, PaintCradle, VIOLET},      {41, PaintHail, NIGHT},        {42, PaintCloud, FIRE},
    {43, PaintFurnace, FIRE},       {44, PaintBolt, SPARK},        {45, PaintHand, SPARK},
    {46, PaintCrystal, ICE},        {47, PaintPitfall, ICE},       {48, PaintStones, EARTH},
    {49, PaintDelta, ICE},          {50, PaintWave, EARTH},        {51, PaintDrop, ICE},
    {52, PaintFlask, SPARK},        {53, PaintCloud, SPARK},       {54, PaintSpiral, ICE},
    {55, PaintDaggers, STEEL},      {56, PaintSpiral, BLOOD},      {57, PaintMask, BLOOD},
    {58, PaintStones, NIGHT},       {59, PaintHeart, SUNNY},       {60, PaintBeam, LIGHT},
    {61, PaintCup, BLOOD},          {62, PaintLoaf, EARTH},        {63, PaintHorn, MOSS},
    {64, PaintHand, FIRE},          {65, PaintBlade, WATER},       {66, PaintFeet, NIGHT},
    {67, PaintNotes, WATER},        {68, PaintWave, ICE},          {69, PaintFlag, STEEL},
    {70, PaintSpear, EARTH},        {71, PaintScythe, MOSS},       {72, PaintDrop, SUNNY},
    {73, PaintArrow, ICE},          {74, PaintLamp, ICE},          {75, PaintEye, NIGHT},
    {76, PaintLeaf, MOSS},          {77, PaintBurs, EARTH},        {78, PaintPitfall, MOSS},
    {79, PaintGeese, SUNNY},        {80, PaintShards, ICE},        {81, PaintHand, VIOLET},
    {82, PaintNeedle, VIOLET},      {83, PaintMoons, NIGHT},       {84, PaintMirror, SPARK},
    {85, PaintMask, VIOLET},        {86, PaintHourglass, SUNNY},   {87, PaintClock, LIGHT},
    {88, PaintRibbon, WATER},       {89, PaintSpool, BLOOD},       {90, PaintHat, EARTH},
    {91, PaintCrackedGlass, SPARK}, {92, PaintDrop, FIRE},         {93, PaintCloud, NIGHT},
    {94, PaintBones, EARTH},        {95, PaintCoals, FIRE},        {96, PaintCollar, NIGHT},
    {97, PaintCoins, BLOOD},        {98, PaintCandle, LIGHT},      {99, PaintBook, NIGHT},
    {100, PaintFlame, BLOOD},       {101, PaintSkull, BLOOD},      {102, PaintEcho, WATER},
    {103, PaintHand, ICE},          {104, PaintHeron, ICE},        {105, PaintFish, WATER},
    {106, PaintCradle, LIGHT},      {107, PaintSeal, WATER},       {108, PaintLyre, SUNNY},
    {109, PaintBell, NIGHT},        {110, PaintGhosts, NIGHT},     {111, PaintHeart, LIGHT},
    {112, PaintWetKnife, MOSS},     {113, PaintHand, EARTH},       {114, PaintFootprints, EARTH},
    {115, PaintHeart, NIGHT},       {116, PaintRug, BLOOD},        {117, PaintSpilledVial, MOSS},
    {118, PaintCuts, BLOOD},        {119, PaintHoneycomb, SUNNY},  {120, PaintMast, STEEL},
    {121, PaintPennon, BLOOD},      {122, PaintSpears, STEEL},     {123, PaintPeg, SUNNY},
    {124, PaintRoad, SUNNY},        {125, PaintKettle, FIRE},      {126, PaintHorn, BLOOD},
    {127, PaintSun, LIGHT},         {128, PaintStandard, WATER},   {129, PaintWheel, SUNNY},
    {130, PaintSwathe, STEEL},      {131, PaintBlades, WATER},     {132, PaintWhetstone, STEEL},
    {133, PaintWhirlwind, EARTH},   {134, PaintReeds, MOSS},       {135, PaintPool, WATER},
    {136, PaintSeal, ICE},          {137, PaintSheaf, SUNNY},      {138, PaintCup, ICE},
    {140, PaintIvy, EARTH},         {141, PaintStarlings, NIGHT},  {142, PaintBrambles, MOSS},
    {143, PaintSpruce, WATER},      {144, PaintHoofprints, SUNNY}, {145, PaintWhistle, EARTH},
    {411, PaintBook, STEEL},        {1912, PaintFlag, SUNNY},      {2854, PaintMask, NIGHT},
    {3068, PaintBook, SUNNY},
};

void PaintBackground(const Brush & brush, const IconColors & colors, u32 seed) {
    brush.FillRect(brush.Bounds(), Gradient{colors.background, colors.background * 0.35f});
    for (u32 i = 0; i < 18; ++i)  // patches, different on each icon
        brush.FillGlow({HashFraction(i, 1, seed) * 64.0, HashFraction(i, 2, seed) * 64.0},
                       8 + 14 * HashFraction(i, 3, seed), Fade(i % 2 ? BLACK : colors.fill.bottom, 0.22f));
    brush.FillGlow({28, 26}, 36, Fade(colors.fill.bottom, 0.5f));
    brush.InnerShadow(brush.Bounds(), 12, 0.5);
}

}  // namespace

void WriteSkillIcons() {
    constexpr u32 ON_DEMAND_SKILL = 62;  // downloaded on request, to test how an icon loads
    for (const auto & icon : ICONS) {
        ContentSetDownloadTime(icon.skill == ON_DEMAND_SKILL ? DOWNLOAD_ON_DEMAND : DOWNLOAD_IN_BACKGROUND);
        SpriteWrite(SkinStretched(ConstSkillGet(icon.skill).iconFile, {SKILL_ICON_SIDE, SKILL_ICON_SIDE}),
                    [&](const Brush & brush, u32) {
                        PaintBackground(brush, icon.colors, icon.skill);
                        SkillsPaintRelief(
                            brush, [&](const Brush & relief) { icon.paintSymbol(relief, icon.colors.fill); });
                    });
    }
    ContentSetDownloadTime(DOWNLOAD_AT_START);  // needed from the start: without them icons would be black
    SpriteWrite(SKILL_ART_EMPTY, [](const Brush & brush, u32) {
        brush.FillRect(brush.Bounds(), Gradient{Hex(0x0A0D11), Hex(0x1A2029)});
        brush.StrokeCircle({32, 32}, 13, Fade(BRONZE, 0.35f), 2);
        brush.FillPolygon({{32, 24}, {40, 32}, {32, 40}, {24, 32}}, Fade(BRONZE, 0.25f));
    });
}
