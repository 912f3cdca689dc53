// mdlwrite.h - writes model files.
//
// The records and what they must be stand in mdlfile.h. A tool fills an MdlFile, array by array, and gets the
// bytes of a file that the engine reads.
#pragma once
#include "engine/model/mdlfile.h"

// Null: the file is in the output, behind what was there. Else what is wrong with it, in words.
const char * MdlFileWrite(const MdlFile & file, TArray<u8> * output);
