#pragma once

#include <memory>
#include <string>

class AMM_ATOM_MOD_UTILITY;
class CMP_FACADE;
class FITTER_LABMGR;

// The stage of a call into the engine.
enum KORA_STRATEGY_TYPE {
    KORA_POST_APL_BLE = 1,
    KORA_POST_CLUSTER = 2,
    KORA_POST_LEGALISER = 4,
    KORA_POST_QUENCH = 8,
    KORA_PRE_APL_BLE = 16,
};

// The fitter's side of a placed design: device, environment, constraints, placer and LABs. Made after
// the atom netlist and before the timing graph, destroyed in reverse; one at a time. It owns
// everything that FITCC_ENV and FMAIN_ENV lead to, except names, netlist and edit utility.
class FITTER_HOST {
public:
    FITTER_HOST(CMP_FACADE* cmp, AMM_ATOM_MOD_UTILITY* amu, int nx, int ny);
    ~FITTER_HOST();
    FITTER_HOST(const FITTER_HOST&) = delete;

    static FITTER_HOST* get();  // the current one, or null
    FITTER_LABMGR* get_lab_mgr();
    void annotate_delays();  // writes all of them anew, from netlist and placement

    // The placer's work between the engine's stages. Each ends with all delays written anew.
    // Before stage 16: notes the points of all cells. Until the next step delays ignore places, as the
    // engine's estimates do in that stage.
    void save_ble_points();
    // After stage 16: gives each unplaced cell its point back; a new one goes amid its neighbours.
    void place_ble();
    // After stage 1: makes a LAB for each grid point of a LAB type and fills them with all cells. False,
    // with an error message, when some found no room.
    bool build_labs();

private:
    struct PARTS;
    std::unique_ptr<PARTS> m_parts;
};

// The engine's shared library, loaded after the settings are set: it reads them while it is loaded.
class FITTER_KORA_LIB {
public:
    FITTER_KORA_LIB() = default;
    ~FITTER_KORA_LIB() { close(); }
    FITTER_KORA_LIB(const FITTER_KORA_LIB&) = delete;

    bool open(const std::string& path);  // false, with an error message, when it can't be loaded
    void close();

    int kora(KORA_STRATEGY_TYPE stage);  // 1: the stage ran. 0: an atom is unplaced, nothing was changed
    void run_cmd(const char* line);      // one line of a script

private:
    template <typename FUNCTION>
    bool find_function(const char* symbol, FUNCTION& function);

    void* m_library = nullptr;
    int (*m_kora)(KORA_STRATEGY_TYPE) = nullptr;
    void (*m_run_cmd)(const char*) = nullptr;
};
