// prizes.h - models that are displayed in front of the interface.
#pragma once

void WriteMedalModels();        // medals
void WriteStoreBackdrops();     // behind the store's pages
void WriteScrollRollerModel();  // the roller of a scroll
