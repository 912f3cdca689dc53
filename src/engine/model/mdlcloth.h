// mdlcloth.h - cloth of a model instance: capes, skirts, banners.
#pragma once
#include "engine/model/mdldata.h"

// Appends one handle per cloth of the file; null if it cannot be created. The caller closes them.
void MdlClothsCreate(const ModelData & data, TArray<HGrCloth> * cloths);
// Simulates a cloth that is drawn as this submodel.
void MdlClothSimulate(const MdlCloth & cloth, HGrCloth handle, f32 seconds, HGrModel model, u32 submodel,
                      const Coord3f & wind);
