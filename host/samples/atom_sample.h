#pragma once

class ATOM_DESIGN;

// Fills an empty design with so many atoms (a hundred to a million), placed as a placer leaves them. Equal
// seeds and sizes give equal designs.
//
// It is made of tiles, each with its share of what an engine meets: cones of logic with one late input,
// accumulators, multipliers and RAMs with registers around them, shift registers, boxes. Tiles are dense or
// sparse. Up to nine of them share a clock and two control registers with hundreds of loads; a large design
// has one with thousands.
void make_atom_sample(ATOM_DESIGN& design, int atoms, unsigned seed);
