/* Parameter lists from type lists, so that one table of signatures declares a family, defines it and
 * forwards it. OZR_PARAMS(int, float) gives "int a2, float a1"; OZR_NAMES(int, float) gives "a2, a1". */
#ifndef OZR_ARGS_H
#define OZR_ARGS_H

/* Puts the list in front of 32 down to 0 and lets OZR_COUNT_ take the 33rd argument: with (int,
   float) the numbers start in third place, so the 33rd is 2. An empty list still counts as 1,
   since it passes one empty argument. The last 0 is never the result; it leaves something for the
   dots when the list has one type. */
#define OZR_COUNT(...)                                                                                                \
  OZR_COUNT_(__VA_ARGS__, 32, 31, 30, 29, 28, 27, 26, 25, 24, 23, 22, 21, 20, 19, 18, 17, 16, 15, 14, 13, 12, 11, 10, \
             9, 8, 7, 6, 5, 4, 3, 2, 1, 0)
/* With more than 32 types, N would be one of the types instead of a number, and no macro below
   would match. */
#define OZR_COUNT_(_1, _2, _3, _4, _5, _6, _7, _8, _9, _10, _11, _12, _13, _14, _15, _16, _17, _18, _19, _20, _21, \
                   _22, _23, _24, _25, _26, _27, _28, _29, _30, _31, _32, N, ...)                                  \
  N
/* Operands of ## are pasted unexpanded, so a count must be worked out before it gets here. */
#define OZR_JOIN_(a, b) a##b
/* The extra step expands OZR_COUNT(...) to its number first; without it the paste would give
   OZR_POZR_COUNT. */
#define OZR_JOIN(a, b) OZR_JOIN_(a, b)
#define OZR_PARAMS(...) OZR_JOIN(OZR_P, OZR_COUNT(__VA_ARGS__))(__VA_ARGS__)
/* Only the length of the list matters here, so the names match those of OZR_PARAMS for the same
   list. */
#define OZR_NAMES(...) OZR_JOIN(OZR_A, OZR_COUNT(__VA_ARGS__))

/* The name follows the type directly, so a function pointer or array type needs a typedef. */
#define OZR_P1(t) t a1
/* Each length has its own macro because a macro isn't expanded again inside itself. OZR_P2(int,
   float) takes off int as a2 and leaves float to OZR_P1. */
#define OZR_P2(t, ...) t a2, OZR_P1(__VA_ARGS__)
#define OZR_P3(t, ...) t a3, OZR_P2(__VA_ARGS__)
#define OZR_P4(t, ...) t a4, OZR_P3(__VA_ARGS__)
#define OZR_P5(t, ...) t a5, OZR_P4(__VA_ARGS__)
#define OZR_P6(t, ...) t a6, OZR_P5(__VA_ARGS__)
#define OZR_P7(t, ...) t a7, OZR_P6(__VA_ARGS__)
#define OZR_P8(t, ...) t a8, OZR_P7(__VA_ARGS__)
#define OZR_P9(t, ...) t a9, OZR_P8(__VA_ARGS__)
#define OZR_P10(t, ...) t a10, OZR_P9(__VA_ARGS__)
#define OZR_P11(t, ...) t a11, OZR_P10(__VA_ARGS__)
#define OZR_P12(t, ...) t a12, OZR_P11(__VA_ARGS__)
#define OZR_P13(t, ...) t a13, OZR_P12(__VA_ARGS__)
#define OZR_P14(t, ...) t a14, OZR_P13(__VA_ARGS__)
#define OZR_P15(t, ...) t a15, OZR_P14(__VA_ARGS__)
#define OZR_P16(t, ...) t a16, OZR_P15(__VA_ARGS__)
#define OZR_P17(t, ...) t a17, OZR_P16(__VA_ARGS__)
#define OZR_P18(t, ...) t a18, OZR_P17(__VA_ARGS__)
#define OZR_P19(t, ...) t a19, OZR_P18(__VA_ARGS__)
#define OZR_P20(t, ...) t a20, OZR_P19(__VA_ARGS__)
#define OZR_P21(t, ...) t a21, OZR_P20(__VA_ARGS__)
#define OZR_P22(t, ...) t a22, OZR_P21(__VA_ARGS__)
#define OZR_P23(t, ...) t a23, OZR_P22(__VA_ARGS__)
#define OZR_P24(t, ...) t a24, OZR_P23(__VA_ARGS__)
#define OZR_P25(t, ...) t a25, OZR_P24(__VA_ARGS__)
#define OZR_P26(t, ...) t a26, OZR_P25(__VA_ARGS__)
#define OZR_P27(t, ...) t a27, OZR_P26(__VA_ARGS__)
#define OZR_P28(t, ...) t a28, OZR_P27(__VA_ARGS__)
#define OZR_P29(t, ...) t a29, OZR_P28(__VA_ARGS__)
#define OZR_P30(t, ...) t a30, OZR_P29(__VA_ARGS__)
#define OZR_P31(t, ...) t a31, OZR_P30(__VA_ARGS__)
/* A longer limit needs new steps here, in the names below and in both counting macros. */
#define OZR_P32(t, ...) t a32, OZR_P31(__VA_ARGS__)

#define OZR_A1 a1
/* Must count down as OZR_P2 does, or arguments would be forwarded in the wrong order. */
#define OZR_A2 a2, OZR_A1
#define OZR_A3 a3, OZR_A2
#define OZR_A4 a4, OZR_A3
#define OZR_A5 a5, OZR_A4
#define OZR_A6 a6, OZR_A5
#define OZR_A7 a7, OZR_A6
#define OZR_A8 a8, OZR_A7
#define OZR_A9 a9, OZR_A8
#define OZR_A10 a10, OZR_A9
#define OZR_A11 a11, OZR_A10
#define OZR_A12 a12, OZR_A11
#define OZR_A13 a13, OZR_A12
#define OZR_A14 a14, OZR_A13
#define OZR_A15 a15, OZR_A14
#define OZR_A16 a16, OZR_A15
#define OZR_A17 a17, OZR_A16
#define OZR_A18 a18, OZR_A17
#define OZR_A19 a19, OZR_A18
#define OZR_A20 a20, OZR_A19
#define OZR_A21 a21, OZR_A20
#define OZR_A22 a22, OZR_A21
#define OZR_A23 a23, OZR_A22
#define OZR_A24 a24, OZR_A23
#define OZR_A25 a25, OZR_A24
#define OZR_A26 a26, OZR_A25
#define OZR_A27 a27, OZR_A26
#define OZR_A28 a28, OZR_A27
#define OZR_A29 a29, OZR_A28
#define OZR_A30 a30, OZR_A29
#define OZR_A31 a31, OZR_A30
#define OZR_A32 a32, OZR_A31

#endif
