// plaindecoder.h - the compressed format read bit by bit and symbol by symbol, with nothing of the decoder's
// own tables or short cuts: what it unpacks is what every other reader of stored files unpacks.
#pragma once
#include "host/types.h"
#include <vector>

// False when the stream is damaged. `older` may be null.
bool PlainDecompress(const std::vector<u8> & packed, std::vector<u8> * output, const std::vector<u8> * older);
