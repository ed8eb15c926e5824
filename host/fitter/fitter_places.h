/*
 * Adapts the fitter's LAB database, placer facade and place information to the interface through
 * which timing asks for positions. It holds no positions itself, so each answer follows the state
 * of those three objects.
 */
#pragma once

#include "host/fitter/vpr_facade.h"
#include "host/timing/pti.h"

class DYGR_PLACE_INFO;
class FITTER_LABMGR;

// Tells the timing layer where things sit.
class FITTER_PLACES final : public PTI_PLACES {
public:
    // Keeps references only, so all three must outlive this object.
    FITTER_PLACES(FITTER_LABMGR& lab_mgr, FMAIN_VPR_FACADE& facade, const DYGR_PLACE_INFO& place_info)
        : m_lab_mgr(lab_mgr), m_facade(facade), m_place_info(place_info) {}

    bool get_lab_slot(const CDB_ATOM_NODE* atom, int* lab, int* slot) override;
    bool get_lab_location(int lab, int* x, int* y) override;
    bool get_periphery_location(CDB_ATOM_ITERM* iterm, int* x, int* y) override;
    bool get_periphery_location(CDB_ATOM_OTERM* oterm, int* x, int* y) override;
    bool get_index_location(unsigned location_index, int* x, int* y) override;
    bool is_dedicated(CDB_ATOM_ITERM* load) override;
    bool are_provisional() const override { return m_are_provisional; }

    // Changes only what are_provisional() answers; the lookups don't depend on it.
    void set_provisional(bool provisional) { m_are_provisional = provisional; }

private:
    FITTER_LABMGR& m_lab_mgr;
    FMAIN_VPR_FACADE& m_facade;
    const DYGR_PLACE_INFO& m_place_info;
    bool m_are_provisional = false;
};
