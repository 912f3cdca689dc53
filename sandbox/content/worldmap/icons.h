// icons.h - paints the icons of map locations (locationart.h).
#pragma once

void WriteLocationIcons();
