// weapons.h - objects that people hold.
#pragma once

void WriteWeaponModels();
