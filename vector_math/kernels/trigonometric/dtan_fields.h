// The layout of vdtan_data, for the kernel and for the program that writes it.
#pragma once

// For each step b of pi/256: tan(b + r) = w/(d - r) + c0 + c1 r + ... + c7 r^7. d is the distance to the pole; its
// weight w is 1 within pi/4 of the pole, else 0. c1 is a power of two, products with which are exact, and a rest.
enum class TangentField { pole_distance, pole_weight, c0, c1_lead, c1_rest, c2, c3, c4, c5, c6, c7, count };
