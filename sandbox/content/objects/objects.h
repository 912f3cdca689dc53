// objects.h - one function per group of models, which writes its files.
#pragma once

void WritePlantModels();
void WriteBuildingModels();
void WriteFurnitureModels();
void WriteStallModels();
void WriteGadgetModels();
void WriteItemModels();
void WriteLocationPropModels();
void WriteDeckEdgeModel();
