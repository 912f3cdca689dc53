// mdlcloth.h - the capes, skirts and banners of an instance: each has cloth of its own.
#pragma once
#include "engine/model/mdldata.h"

// One a cloth of the file, for the caller to close; null for one that cannot be made.
void MdlClothsCreate(const ModelData & data, TArray<HGrCloth> * cloths);
// Hangs and blows on the model that is drawn, as that submodel.
void MdlClothSimulate(const MdlCloth & cloth, HGrCloth handle, f32 seconds, HGrModel model, u32 submodel,
                      const Coord3f & wind);
