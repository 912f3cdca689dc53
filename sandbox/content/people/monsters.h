// monsters.h - creatures on a man's bones. They are whole: nothing has to be put on.
#pragma once

void MonstersWrite();
