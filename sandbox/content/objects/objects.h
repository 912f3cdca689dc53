// objects.h - one function per group of models, which writes its files.
#pragma once

void PlantsWrite();
void BuildingsWrite();
void FurnitureWrite();
void GadgetsWrite();
void ItemsWrite();
void LocationPropsWrite();
void DeckEdgeWrite();
