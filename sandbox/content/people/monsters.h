// monsters.h - creatures with the bones of people. Their models are complete and take no clothes.
#pragma once

void WriteMonsterModels();
