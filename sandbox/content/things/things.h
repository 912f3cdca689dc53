// things.h - one function for each kind of thing; each writes its files.
#pragma once

void PlantsWrite();
void BuildingsWrite();
void FurnitureWrite();
void GadgetsWrite();
void ItemsWrite();
void PlacesWrite();
void DeckWrite();
