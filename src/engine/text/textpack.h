// textpack.h - unpacks the sentences of string files, which use as few bits per character as possible.
//
// Code 0 ends the text, 1 to 31 are characters that all languages use, and from 32 on the codes count up from the
// record's base. The lowest bit comes first. Base 0 with 16 bits means UTF-16.
#pragma once
#include "engine/text/textcache.h"

constexpr u32 TEXT_PACK_COMMON_COUNT = 32;
constexpr char16_t TEXT_PACK_COMMON_CHARS[TEXT_PACK_COMMON_COUNT + 1] = u"\0"
                                                                        u"0123456strnum()[]<>%#/:-'\" ,.!\n";

// Appends the text without a terminator.
void TextUnpack(const TextRecord & record, const u8 * payload, u32 bytes, TArray<char16_t> * text);
