#pragma once

#include <vector>

#include "host/common/db_ports.h"
#include "ktl/ktl_hash_set_lite.h"

// Delays: the one model that estimates and annotations come from, where the timing layer learns
// the places that it needs, and the annotators that bring the graph in line with the netlist.

class CDB_ATOM_ITERM;
class CDB_ATOM_NODE;
class CDB_ATOM_OTERM;
class CDB_CHIP_DB_ENTRY;
class CMP_FACADE;
class TDB_EDGE;
enum DEV_PHYS_IMPL_ENUM : int;

// Where things sit, for this layer, which does not know the fitter that tells it. Each question
// answers false, with its outputs untouched, when there is no such place.
class PTI_PLACES {
public:
    // The teller keeps its object; null ends it. Without one only placement points count.
    static void set(PTI_PLACES* places);
    static PTI_PLACES* get();

    virtual ~PTI_PLACES() = default;
    virtual bool get_lab_slot(const CDB_ATOM_NODE* atom, int* lab,
                              int* slot) = 0;                    // slot -1: none in its LAB
    virtual bool get_lab_location(int lab, int* x, int* y) = 0;  // rounded
    virtual bool get_periphery_location(CDB_ATOM_ITERM* iterm, int* x, int* y) = 0;  // truncated
    virtual bool get_periphery_location(CDB_ATOM_OTERM* oterm, int* x, int* y) = 0;
    virtual bool get_index_location(unsigned location_index, int* x, int* y) = 0;
    // The load, whose atom sits in a LAB, is fed by the dedicated path of its cell pair.
    virtual bool is_dedicated(CDB_ATOM_ITERM* load) = 0;
    // The placer has yet to do its work: delays go by the kind of a connection alone.
    virtual bool are_provisional() const { return false; }
};

// Delays in seconds.
struct PTI_CONNECTION_DELAY {
    float min_rise;
    float min_fall;
    float max_rise;
    float max_fall;
};

// The delay model.
class PTI_DEM {
public:
    // What a caller knows of a connection, which need not exist as such. A getter that answers
    // false leaves the question to the host's own rule.
    class CONNECTION_CALLBACKS {
    public:
        virtual ~CONNECTION_CALLBACKS() = default;
        // Of driver and load; -1 = unknown.
        virtual bool get_pin_locations(short*, short*, short*, short*, CDB_ATOM_ITERM*, int) { return false; }
        virtual bool get_atom_locations(short*, short*, short*, short*, short*, short*, CDB_ATOM_ITERM*,
                                        int) {
            return false;
        }
        virtual bool get_num_pipe_registers(int*, CDB_ATOM_ITERM*, int) { return false; }
        virtual bool get_dedicated(bool*, CDB_ATOM_ITERM*, int) { return false; }
        virtual bool get_vpr_info(int*, int*, CDB_ATOM_ITERM*, int) { return false; }
        virtual bool get_assume_same_cluster(bool*, CDB_ATOM_ITERM*, int) { return false; }
        virtual bool get_phys_impls(DEV_PHYS_IMPL_ENUM*, DEV_PHYS_IMPL_ENUM*, CDB_ATOM_ITERM*, int) {
            return false;
        }
        virtual bool get_criticality(float*, CDB_ATOM_ITERM*, int) { return false; }
        virtual bool get_crf_derate(float*, CDB_ATOM_ITERM*, int) { return false; }
        virtual bool get_iport(DB_INPUT_PORT_TYPE*, CDB_ATOM_ITERM*, int) { return false; }
    };

    static PTI_DEM* get_instance(CMP_FACADE*, int);  // never null, not the caller's

    PTI_CONNECTION_DELAY get_connection_delay(CDB_ATOM_ITERM* load, CONNECTION_CALLBACKS& callbacks,
                                              int) const;

    // Whole picoseconds.
    int get_connection_delay(CDB_ATOM_OTERM* driver, CDB_ATOM_ITERM* load) const;  // as things stand
    int get_pin_delay(DB_INPUT_PORT_TYPE pin) const;  // from a pin of a lookup table to its output
    int get_intra_lab_delay() const;
};

// The physical pins that serve the inputs of lookup tables, where they are not the inputs' own. They are
// stored with the terminals.
class PTI_DEM_MISC {
public:
    // DB_MAX_INPUT_PORT_TYPE stands for the input's own pin.
    static DB_INPUT_PORT_TYPE get_saved_pin_rotation(CDB_ATOM_ITERM* iterm);
    // Also gives the input's cell edges the delay of the pin.
    static void save_pin_rotation(CDB_ATOM_ITERM* iterm, DB_INPUT_PORT_TYPE pin);
    static DB_INPUT_PORT_TYPE get_rotated_lut_input(CDB_ATOM_ITERM* iterm, int family);  // the pin itself
};

// Builds the timing cells of new atoms, without connections.
class PTI_DELAY_ANNOTATOR {
public:
    explicit PTI_DELAY_ANNOTATOR(CMP_FACADE*) {}
    void rebuild_netlist_for_atoms(const std::vector<CDB_ATOM_NODE*>& atoms, const std::vector<unsigned>&,
                                   int);
};

struct U2B2_DIRECTOR_ARGS {
    bool only_listed = false;  // otherwise the whole design
    KTL_HASH_SET_LITE<unsigned, KTL_OPS<unsigned>> atom_ids;

    static U2B2_DIRECTOR_ARGS get_default_args() { return {}; }
};

// Brings cells, connections and all delays of atoms in line with the netlist and its placement.
class U2B2_DIRECTOR {
public:
    void work(CDB_CHIP_DB_ENTRY*, U2B2_DIRECTOR_ARGS& args);
};

class U2B2_CONFIG_CREATOR_MODULE {
public:
    static void set_single_atom_location(CDB_ATOM_NODE*) {}  // places are read when needed
};

// Delays by kind of connection, for designs without placement.
struct CSU_ATOM_NETLIST_TYPES;

struct CSU_IC_TIMING_ELEMENT {
    int source_atom_type;
    int source_usage;
    int load_atom_type;
    int load_usage;
};

struct CSU_IC_DELAY {
    int unused[5];
    int delay;  // picoseconds
};

CSU_IC_DELAY csu_get_ic_delay(const CSU_IC_TIMING_ELEMENT& element);

template <class NETLIST_TYPES>
class CSU_TABLE_TIMING_MODEL {
public:
    virtual ~CSU_TABLE_TIMING_MODEL() = default;
    void initialize(int, int, bool, bool, bool) {}
    CSU_IC_DELAY get_ic_delay(const CSU_IC_TIMING_ELEMENT& element, void*) const {
        return csu_get_ic_delay(element);
    }
};
