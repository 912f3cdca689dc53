// symbols.h - what skill icons show: drawings of 64 x 64 texels.
#pragma once
#include "sandbox/builder/brush.h"
#include <vector>

using SymbolPainter = void(const Brush & brush, const Gradient & fill);

// Nature: elements, weather, plants, animals and people.
SymbolPainter PaintFlame, PaintFireball, PaintCoals, PaintDrop, PaintWave, PaintDelta, PaintPool, PaintSun,
    PaintBeam, PaintMoons, PaintBolt, PaintCrystal, PaintCloud, PaintHail, PaintFog, PaintGust,
    PaintWhirlwind, PaintStones, PaintSpiral, PaintLeaf, PaintBurs, PaintIvy, PaintBrambles, PaintSpruce,
    PaintReeds, PaintSheaf, PaintMoth, PaintStarlings, PaintGeese, PaintHeron, PaintFish, PaintOtter,
    PaintTurtle, PaintHoneycomb, PaintHoofprints, PaintFootprints, PaintHand, PaintHeart, PaintEye,
    PaintBones, PaintSkull, PaintGhosts;

// Everything that people made: weapons, tools, clothes, roads, signs.
SymbolPainter PaintBlade, PaintHammer, PaintShield, PaintFeet, PaintHorn, PaintFlag, PaintLamp, PaintCup,
    PaintSeal, PaintNotes, PaintArrow, PaintLog, PaintMast, PaintPennon, PaintSpears, PaintPeg, PaintRoad,
    PaintKettle, PaintStandard, PaintWheel, PaintSwathe, PaintBlades, PaintWhetstone, PaintDaggers, PaintMask,
    PaintLoaf, PaintPitfall, PaintBook, PaintSweep, PaintFist, PaintBow, PaintFlask, PaintCandle, PaintSpear,
    PaintScythe, PaintShards, PaintNeedle, PaintMirror, PaintHourglass, PaintClock, PaintRibbon, PaintSpool,
    PaintHat, PaintCrackedGlass, PaintCollar, PaintCoins, PaintEcho, PaintCradle, PaintLyre, PaintBell,
    PaintWetKnife, PaintRug, PaintSpilledVial, PaintCuts, PaintAnvil, PaintFurnace, PaintLighthouse,
    PaintOilLamp, PaintWhistle;

// --- shared by the drawings

constexpr f64 PI = 3.14159265;
constexpr Gradient METAL = {Hex(0xF4F8FF), Hex(0x8795A8)}, WOOD = {Hex(0xC09A62), Hex(0x6B4527)},
                   GLASS = {Hex(0xD8E8E8), Hex(0x88A0A4)};

// Fills a smooth closed curve (a Catmull-Rom spline) through these points. A repeated point is a corner.
void FillCurve(const Brush & brush, const std::vector<Point> & points, const Gradient & gradient);
void StrokeArc(const Brush & brush, const Point & centre, f64 radius, f64 fromAngle, f64 toAngle,
               const Color & color, f64 width);
