#pragma once

#include <vector>

#include "fitter/kora/h/kora_algorithm_base.h"
#include "host/common/db_ports.h"
#include "host/fitter/futil_convex_hull.h"

class CDB_ATOM_NODE;

// Moves every register to the point at which the worst of its connections is best. It asks timing only
// beforehand, so it is fast, and it gains where the placer left registers off the way between their ends.
class KORA_CONVEX_HULL : public KORA_ALGORITHM_BASE {
public:
    KORA_CONVEX_HULL(KORA_STRATEGY* strategy, TDC_INCR_WNS_DOMAIN domain);

    int type() const override;
    int Run() override;
};

// What becomes of a register's partner, the LUT that feeds it from the same grid point.
enum KORA_PACKED_ACTION_ENUM {
    KORA_PACKED_MOVE_BOTH = 0,  // unless the LUT is part of a chain
    KORA_PACKED_MOVE_ALONE = 1,
    KORA_PACKED_MOVE_NOTHING = 2,
};

// The delays of a grid step with which hulls are built, in ps.
inline constexpr double KORA_HULL_X_DELAY = 40.0;
inline constexpr double KORA_HULL_Y_DELAY = 50.0;

// An input that has no say in where its register stands.
inline constexpr DB_INPUT_PORT_TYPE KORA_UNROUTED_PORT = DB_INPUT_PORT_TYPE(680);

// Placing, through the edit layer. An atom stays when it has no placement, sits in a LAB, may not be
// touched, or would leave its region.
void kora_convex_hull_placement();  // all registers of the design
void kora_convex_hull_place_atoms(const std::vector<CDB_ATOM_NODE*>& atoms, KORA_PACKED_ACTION_ENUM action);
void kora_convex_hull_place_atom(CDB_ATOM_NODE* atom, KORA_PACKED_ACTION_ENUM action);

// Asking. Both answer the partner that would move along, or null. Without a centre x and y are -1.
CDB_ATOM_NODE* kora_convex_hull_get_new_location(CDB_ATOM_NODE* atom, int& x, int& y,
                                                 KORA_PACKED_ACTION_ENUM action);
CDB_ATOM_NODE* kora_convex_hull_init(FUTIL_CONVEX_HULL& hull, CDB_ATOM_NODE* atom,
                                     KORA_PACKED_ACTION_ENUM action);
// Adds the connections of this one atom. `partner` may be null; `alone`: it stays behind.
void kora_convex_hull_init(FUTIL_CONVEX_HULL& hull, CDB_ATOM_NODE* atom, CDB_ATOM_NODE* partner, bool alone);

CDB_ATOM_NODE* kora_get_lut_atom(const CDB_ATOM_NODE* ff);  // the LUT at its data input, or null
CDB_ATOM_NODE* kora_get_packed_atom(CDB_ATOM_NODE* atom);   // of a register its LUT and the reverse, or null
bool kora_ff_was_retimed(CDB_ATOM_NODE* atom);
