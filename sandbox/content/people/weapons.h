// weapons.h - what people hold.
#pragma once

void WeaponsWrite();
