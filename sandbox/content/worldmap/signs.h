// signs.h - paints the signs of places (locationart.h).
#pragma once

void SignsWrite();
