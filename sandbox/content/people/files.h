// files.h - the files that people are made of.
//
// A body has the bones, all movements and the attach points, and nothing to be seen. Its face, hair and five pieces
// of clothes or bare skin are put on by ModelSetSkin, each into a slot of its own; all take the colours
// {skin, hair}. Weapons and shields are models of their own that belong into the hands.
#pragma once
#include "sandbox/content/people/rig.h"

enum Outfit : u8 {
    BARE,
    LEATHER,
    PLATE,
    ROBE,
    OUTFITS
};
enum Piece : u8 {
    TORSO,
    LEGS,
    FEET,
    HANDS,
    HEADGEAR,
    PIECES
};
// What tells professions apart that share an outfit: each has some pieces of its own. From WORK on it is what townsfolk
// wear, guards, and officials.
// A new one needs its pieces in TradeHas (clothes.h), their makers in TradeMake (trades.cpp) and HeadgearOfTrade
// (headgear.cpp), and rows in src/qv/const/composite.
enum Trade : u8 {
    LANTERNS,
    ASHES,
    MIRRORS,
    STORMS,
    REEDS,
    BANNERS,
    SCARVES,
    FRINGES,
    WORK,
    WATCH,
    OFFICE,
    CRAFT,
    LEISURE,
    WINTER,
    LETTERS,
    TRADES
};
constexpr u32 FACES = 5;  // of each sex
constexpr u32 HAIR_STYLES = 5;

constexpr u32 FILE_PEOPLE = 3000000;
constexpr u32 MAX_MODEL_TEXTURES = 9;  // at most, of any model, behind its own id

constexpr u32 FaceFileId(Sex sex, u32 face) { return FILE_PEOPLE + 1000 + sex * 500 + face * 10; }
constexpr u32 HairFileId(Sex sex, u32 style) { return FILE_PEOPLE + 2000 + sex * 500 + style * 10; }
constexpr u32 ClothesFileId(Sex sex, Outfit outfit, Piece piece) {
    return FILE_PEOPLE + 3000 + sex * 500 + outfit * 100 + piece * 10;
}
constexpr u32 TradeClothesFileId(Sex sex, Trade trade, Piece piece) {
    return FILE_PEOPLE + 7000 + sex * 1000 + trade * 50 + piece * 10;
}
constexpr u32 CapeFileId(Sex sex) { return FILE_PEOPLE + 4000 + sex * 10; }
constexpr u32 WeaponFileId(u32 itemType) { return FILE_PEOPLE + 5000 + itemType * 10; }
constexpr u32 BodyFileId(Sex sex) { return FILE_PEOPLE + sex * 10; }

// Whole models that move like men
enum MonsterFile : u32 {
    MONSTER_BRUTE = FILE_PEOPLE + 6000,
    MONSTER_SKELETON = FILE_PEOPLE + 6010
};
