// prizes.h - models that screens show by themselves.
#pragma once

void PrizesWrite();     // what is won, in the middle of the picture
void BackdropsWrite();  // behind the pages of the shop
void RollerWrite();     // a scroll is wound around it
