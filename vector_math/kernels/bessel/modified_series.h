// Coefficients of the modified Bessel functions, highest power first. A pair has what rounding took from it.
#pragma once
#include "vector_math/lanes.h"

// Holds only constants: polynomials in x^2 for small arguments, which build in the even or odd
// symmetry, and polynomials in x for larger floats, with the growth by e^x divided out. Summation
// runs from the first element down to the constant term, and the two parts of a pair belong
// together. In double precision the ranges end where the intervals of layout.h begin, at 12 for I0
// and at 3 for I1.
inline namespace bessel {

// In powers of x^2: I0(x) up to 2, and I1(x)/x up to 3.
constexpr double i0_to_2[] = {0x1.6502454112921p-47, 0x1.519f65c1be795p-39, 0x1.02ea7f633659p-31,
                              0x1.23455dc769179p-24, 0x1.c71c71fb137afp-18, 0x1.c71c71c6824ccp-12,
                              0x1.0000000000e2ap-6,  0x1.fffffffffffc1p-3,  1.0};
// The sum still has to be multiplied by x, which gives I1 its odd sign and, near 0, its value x/2.
// At x = 2 the last four terms give 0.5 + 0.25 + 0.04167 + 0.00347 = 0.79514, and twice that is
// 1.5903, against I1(2) = 1.5906.
constexpr double _di1_poly_0_3[] = {
    0x1.d84d70562f7dep-60, 0x1.2aefd0b413632p-51, 0x1.523b6341517a3p-43, 0x1.27e4912cc9e6bp-35, 0x1.845c8d3823cd1p-28,
    0x1.6c16c15d78f6p-21,  0x1.c71c71c769399p-15, 0x1.55555555548abp-9,  0x1.000000000001ap-4,  0.5};

// The same in float, up to 14 and up to 16.
constexpr Pair<float> i0f_series[] = {{0x1.ed0ad6p-90f, 0},
                                      {-0x1.0c9b2ep-81f, 0},
                                      {0x1.b6866cp-72f, 0},
                                      {0x1.31d6bep-65f, 0},
                                      {0x1.387292p-55f, 0},
                                      {0x1.43af98p-47f, 0},
                                      {0x1.554448p-39f, -0x1.0d0284p-69f},
                                      {0x1.02784ep-31f, -0x1.01b526p-56f},
                                      {0x1.23598ap-24f, 0x1.86a852p-50f},
                                      {0x1.c71818p-18f, -0x1.a38ef8p-45f},
                                      {0x1.c71cf6p-12f, -0x1.5d2b68p-39f},
                                      {0x1.fffff2p-7f, -0x1.6872dep-32f},
                                      {0x1p-2f, 0x1.22b284p-27f},
                                      {0x1p+0f, -0x1.97c58p-30f}};
// Fitted as a whole, unlike the Taylor series, whose coefficients are all positive: the second and
// fourth are negative here, so none can be replaced alone. At x = 16 the first two terms are about
// 1526 and -3107.
constexpr Pair<float> i1f_series[] = {
    {0x1.7d7504p-94f, -0x1.6165c2p-119f}, {-0x1.8471fp-85f, 0x1.9a51fep-112f}, {0x1.fca3c2p-76f, 0x1.2380eep-101f},
    {-0x1.fbe55ep-70f, -0x1.da577ep-95f}, {0x1.4c22c8p-59f, -0x1.7f3066p-85f}, {0x1.f572e6p-52f, -0x1.383cfcp-78f},
    {0x1.6040a6p-43f, -0x1.0f08d2p-68f},  {0x1.254384p-35f, 0x1.f4da16p-60f},  {0x1.84fd8cp-28f, -0x1.c2f378p-56f},
    {0x1.6bff6cp-21f, -0x1.c40038p-46f},  {0x1.c72034p-15f, -0x1.399b78p-40f}, {0x1.55550cp-9f, -0x1.54c4a6p-34f},
    {0x1.000004p-4f, 0x1.b31b34p-33f},    {0x1p-1f, -0x1.0bf996p-28f}};

// I0(x) up to 12.
constexpr Pair<double> i0_series[] = {
    {0x1.7d83369436cb8p-130, -0x1.3b8d777bd007ap-184}, {0x1.b36771a8456c1p-123, -0x1.94dcd8bc23f4bp-177},
    {0x1.bb580c64b2ecbp-111, -0x1.4a45222bafedep-165}, {0x1.2d0cfa8bcd30dp-101, 0x1.7141f1f9f9d39p-156},
    {0x1.ec28f4ec3f929p-92, 0x1.a6e35b0801cf4p-147},   {0x1.410f53517c4c2p-82, 0x1.ab91d8ca05d29p-136},
    {0x1.69dff2b936bf7p-73, -0x1.fa2eef367e6dbp-127},  {0x1.55ff0e9095d9ap-64, 0x1.7d697710cd6d9p-119},
    {0x1.0b3168f520a3fp-55, 0x1.f8077a8704c2ep-112},   {0x1.522a3d1dd9c75p-47, 0x1.4c8fd950c9e01p-101},
    {0x1.522a4494e58e7p-39, -0x1.7499b3e3da80dp-93},   {0x1.02e85bfe90145p-31, -0x1.f416fad33a992p-87},
    {0x1.2345678a85f56p-24, -0x1.952cf1cef4754p-78},   {0x1.c71c71c7050a5p-18, -0x1.be7a2af6a8856p-73},
    {0x1.c71c71c71de3dp-12, 0x1.ab29c3767a465p-66},    {0x1.ffffffffffe97p-7, -0x1.4cedec48a206ap-62},
    {0x1.0000000000008p-2, 0x1.0ca92e834d05ap-58},     {0x1p+0, -0x1.bd4452ea5c4d2p-55}};

// 2^64 e^-x I0(x) and 2^64 e^-x I1(x) in powers of x.
constexpr Pair<float> i0f_from_14[] = {
    {0x1.299efcp+3f, 0x1.6ed2fep-22f},   {-0x1.792454p+11f, -0x1.1ff3a8p-15f}, {0x1.b5bb6ap+18f, 0x1.8b7854p-10f},
    {-0x1.340e5p+25f, -0x1.ee85a2p-2f},  {0x1.255382p+31f, -0x1.b0f586p+2f},   {-0x1.8f1bdcp+36f, 0x1.497322p+11f},
    {0x1.8f4c66p+41f, 0x1.2c40b8p+16f},  {-0x1.29a068p+46f, -0x1.aa1768p+18f}, {0x1.4b0c2ap+50f, -0x1.14209p+19f},
    {-0x1.1042b8p+54f, 0x1.e63bfep+27f}, {0x1.44b166p+57f, -0x1.eb5a8cp+31f},  {-0x1.123f8p+60f, -0x1.f82e84p+34f},
    {0x1.70b4fap+62f, -0x1.ce7e8cp+37f}};
// The terms alternate in sign and largely cancel. At x = 36 the one in x^4 is about 1.74 * 2^64,
// some 26 times the sum of 1.07 * 2^60. Relative to the result, a rounding error in that
// coefficient grows as much, so the second parts matter.
constexpr Pair<float> i0f_from_36[] = {
    {0x1.10f47ap-14f, -0x1.d39978p-40f}, {-0x1.bb223ap-5f, -0x1.957372p-31f}, {0x1.498ba8p+4f, -0x1.f7eb7p-21f},
    {-0x1.2947fap+12f, 0x1.c0d648p-13f}, {0x1.6af80ep+19f, -0x1.4be2bp-6f},   {-0x1.3cc5d4p+26f, -0x1.0e7dfap-3f},
    {0x1.96c8b6p+32f, 0x1.26ba54p+7f},   {-0x1.857898p+38f, 0x1.2f4bbep+13f}, {0x1.168794p+44f, -0x1.ebad54p+19f},
    {-0x1.270e6ap+49f, 0x1.185e04p+24f}, {0x1.c692cap+53f, -0x1.f6ce6p+28f},  {-0x1.f30396p+57f, 0x1.d42d2ap+32f},
    {0x1.bb83e6p+61f, -0x1.5a4c18p+36f}};
// At x = 16 the constant term is 1.06 * 2^62, the cubic one -1.18 * 2^64, and all twelve add up to
// about 1.56 * 2^60. Times e^16 / 2^64 that is I1(16), about 865,000.
constexpr Pair<float> i1f_from_16[] = {
    {-0x1.f2d8f6p+4f, 0x1.24a4ccp-21f}, {0x1.490bc2p+13f, 0x1.da2c4p-16f},   {-0x1.8b419p+20f, 0x1.587f68p-6f},
    {0x1.1deebap+27f, -0x1.710018p+2f}, {-0x1.15a7c4p+33f, 0x1.f68b1cp+7f},  {0x1.7db2b8p+38f, 0x1.dcfc6p+13f},
    {-0x1.7d998ap+43f, 0x1.e8b2p+18f},  {0x1.188adep+48f, -0x1.cbf4c8p+23f}, {-0x1.2f34fep+52f, 0x1.d1fd7ep+26f},
    {0x1.dda2c8p+55f, 0x1.006a74p+30f}, {-0x1.11765cp+59f, 0x1.7763e4p+34f}, {0x1.1025f4p+62f, 0x1.b39f8p+37f}};
// The highest power is odd and its coefficient negative, so for large enough x the sum turns
// negative, while the function stays positive.
constexpr Pair<float> i1f_from_40[] = {
    {-0x1.0ccb6p-9f, 0x1.a850d8p-34f},   {0x1.a094b8p+0f, -0x1.ed898p-27f},   {-0x1.261ec6p+9f, -0x1.12feaap-17f},
    {0x1.f479ecp+16f, -0x1.8596b6p-10f}, {-0x1.1ddb36p+24f, 0x1.412e1p-8f},   {0x1.ce3a7cp+30f, 0x1.aede2cp+5f},
    {-0x1.0f91d8p+37f, -0x1.1dbd2p+11f}, {0x1.d47716p+42f, -0x1.f5546ep+17f}, {-0x1.27e48ep+48f, 0x1.9c5ff8p+23f},
    {0x1.0e579ap+53f, 0x1.327276p+28f},  {-0x1.613d24p+57f, 0x1.efac2cp+27f}, {0x1.806c5ap+61f, -0x1.58274ap+34f}};

}  // namespace bessel
