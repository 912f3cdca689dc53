// files.h - the ids of the model files of people.
//
// A body file has the bones, all sequences and the attachment points, but no visible mesh. ModelSetSkin adds
// the face, the hair and five pieces of clothes or bare skin, each into its own slot; all of them use the
// colours {skin, hair}. Weapons and shields are separate models, attached to the hands.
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
// Distinguishes professions with the same outfit: each has some pieces of its own. The values from WORK on
// are the clothes of townsfolk, guards and officials. A new value needs its pieces in TradeHas (clothes.h),
// their functions in TradeMakeMesh (trades.cpp) and HeadgearOfTrade (headgear.cpp), and rows in
// src/qv/const/composite.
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
constexpr u32 FACES = 5;  // per sex
constexpr u32 HAIR_STYLES = 5;

constexpr u32 FILE_PEOPLE = 3000000;
constexpr u32 MAX_MODEL_TEXTURES = 9;  // of any model; their ids follow that of the model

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

// Complete models that use the animations of people.
enum MonsterFile : u32 {
    MONSTER_BRUTE = FILE_PEOPLE + 6000,
    MONSTER_SKELETON = FILE_PEOPLE + 6010
};
