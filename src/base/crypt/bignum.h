// bignum.h - unsigned integers of any size, for the key exchange of connections.
//
// The client receives the server's prime, generator and public value, and computes its own public value and the shared
// secret with BigNumModExp.
//
// A number is an array of 32-bit limbs, lowest first. The highest limb is never 0, so the number 0 has no limbs. The
// result of an operation can be one of its operands.
#pragma once
#include "base/rtl/array.h"

struct BigNum {
    TArray<u32> limbs;
};

void BigNumSetValue(BigNum * number, u32 value);
void BigNumSetBits(BigNum * number, u32 firstBit, u32 bits);  // `bits` ones, followed by firstBit zeros
void BigNumFromBytes(BigNum * number, u32 bytes, const void * data);  // little-endian
const u32 * BigNumGetData(const BigNum & number, u32 * bytes = nullptr);
void BigNumCopy(BigNum * result, const BigNum & source);
i32 BigNumCompare(const BigNum & a, const BigNum & b);  // -1, 0 or 1

void BigNumShiftLeft(BigNum * result, const BigNum & source, u32 bits);  // bits: 0 to 31
void BigNumShiftRight(BigNum * result, const BigNum & source, u32 bits);
void BigNumMul(BigNum * result, const BigNum & a, const BigNum & b);
void BigNumSquare(BigNum * result, const BigNum & a);

// Divisor and modulus must not be 0: check values that come from a server. In BigNumDivMod, remainder and quotient
// may be null, but must be different numbers.
void BigNumDivMod(const BigNum & a, const BigNum & b, BigNum * remainder, BigNum * quotient);
void BigNumMod(BigNum * result, const BigNum & a, const BigNum & modulus);
void BigNumModExp(BigNum * result, const BigNum & base, const BigNum & exponent, const BigNum & modulus);

// Returns a pseudo-random number of up to `bits` bits, and advances the seed. Not for keys: take those from the
// system's random source.
void BigNumRandom(BigNum * result, u32 bits, BigNum * seed);
