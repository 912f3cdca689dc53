// prizes.h - models that are displayed in front of the interface.
#pragma once

void PrizesWrite();     // medals
void BackdropsWrite();  // behind the store's pages
void RollerWrite();     // the roller of a scroll
