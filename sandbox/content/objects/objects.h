// objects.h - one function per group of models, which writes its files.
#pragma once
#include "sandbox/builder/model/mesh.h"

void WritePlantModels();
void WriteBuildingModels();
void WriteHouseModels();
void WriteFurnitureModels();
void WriteStallModels();
void WriteGadgetModels();
void WriteItemModels();
void WriteLocationPropModels();
void WriteDeckEdgeModel();

enum Season : u32 {
    SUMMER,
    WINTER,  // snow covers everything that faces up
};
Painter PaintInSeason(Season season, const Painter & painter);
constexpr Color BEAM = {0.27f, 0.18f, 0.11f};  // wood of buildings
