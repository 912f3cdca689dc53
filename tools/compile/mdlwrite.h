// mdlwrite.h - writes model files.
//
// A tool fills the arrays of an MdlFile, whose records and rules mdlfile.h describes.
#pragma once
#include "engine/model/mdlfile.h"

// Appends the file to the output and returns null, or returns a description of the first error.
const char * MdlFileWrite(const MdlFile & file, TArray<u8> * output);
