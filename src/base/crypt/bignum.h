// bignum.h - unsigned numbers of any size, for the key exchange of a connection.
//
// The client takes the server's prime, generator and public value, makes a private exponent with
// BigNumRandom, and computes its own public value and the shared secret with BigNumModExp.
//
// A number is a row of 32-bit limbs, the lowest first, and its highest limb is never 0: the number 0
// has none. A result may go into one of the operands.
#pragma once
#include "base/rtl/array.h"

struct BigNum {
    TArray<u32> limbs;
};

void BigNumSetValue(BigNum * number, u32 value);
void BigNumSetBits(BigNum * number, u32 firstBit, u32 bits);          // that many ones, zeros below
void BigNumFromBytes(BigNum * number, u32 bytes, const void * data);  // lowest byte first
const u32 * BigNumGetData(const BigNum & number, u32 * bytes = nullptr);
void BigNumCopy(BigNum * result, const BigNum & source);
i32 BigNumCompare(const BigNum & a, const BigNum & b);  // -1, 0 or 1

void BigNumShiftLeft(BigNum * result, const BigNum & source, u32 bits);  // 0 to 31
void BigNumShiftRight(BigNum * result, const BigNum & source, u32 bits);
void BigNumMul(BigNum * result, const BigNum & a, const BigNum & b);
void BigNumSquare(BigNum * result, const BigNum & a);

// The divisor or modulus is not 0: who has it from a server checks that.
// Of a division either result may be null; they are two numbers.
void BigNumDivMod(const BigNum & a, const BigNum & b, BigNum * remainder, BigNum * quotient);
void BigNumMod(BigNum * result, const BigNum & a, const BigNum & modulus);
void BigNumModExp(BigNum * result, const BigNum & base, const BigNum & exponent, const BigNum & modulus);

// A number of up to `bits` bits that follows from the seed, which moves on. Only as hard to guess as
// the seed: take that from the system's random source.
void BigNumRandom(BigNum * result, u32 bits, BigNum * seed);
