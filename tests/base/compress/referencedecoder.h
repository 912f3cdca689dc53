// referencedecoder.h - a simple decoder of the compressed format, as a reference for the real one. It reads bit by bit
// and symbol by symbol, without tables and optimisations.
#pragma once
#include "host/types.h"
#include <vector>

// Returns false if the stream is damaged. `older` may be null.
bool ReferenceDecompress(const std::vector<u8> & packed, std::vector<u8> * output,
                         const std::vector<u8> * older);
