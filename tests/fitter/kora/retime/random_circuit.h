#pragma once

class ATOM_DESIGN;

// Fills an empty design with a few dozen cells among which many moves can be made: plain, extended,
// arithmetic and shared cells between registers with every mix of controls, inverted and constant inputs,
// feedback and a box. With a period of 0 its clock is not declared.
void make_random_circuit(ATOM_DESIGN& design, unsigned seed, int period);
