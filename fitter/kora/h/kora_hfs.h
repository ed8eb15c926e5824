#pragma once

#include <vector>

#include "host/common/cfg.h"

class CDB_ATOM_ITERM;
class CDB_ATOM_OTERM;

// Splits the fanout of registers with very many or widely spread loads. One compact cluster of loads after
// the other gets a copy of the register, which stays only if the move trick finds a better place for it.
class KORA_HFS {
public:
    struct KORA_HFS_DRIVER {
        CDB_ATOM_OTERM* oterm;
        int fanout_limit;  // of a cluster
    };

    KORA_HFS();

    // `strict` asks for a wider gap between the margins before and behind a register.
    void run_hfs_rdup(bool strict);

    bool get_rdup_oterms(std::vector<KORA_HFS_DRIVER>& drivers, bool strict) const;  // appends; true: any
    bool ok_rdup(CDB_ATOM_OTERM* oterm) const;
    static bool place_flop(CDB_ATOM_OTERM* oterm);  // true: the move trick moved the register

private:
    enum MOVE_MODE { MOVE_NOTHING = 0, MOVE_COPIES = 1, MOVE_REGISTER_TOO = 2 };

    bool split_off_cluster(const KORA_HFS_DRIVER& driver) const;
    static bool try_copy(CDB_ATOM_OTERM* oterm, const std::vector<CDB_ATOM_ITERM*>& loads);

    const bool m_use_hfs = cfg_is_on("kora_late_rdup_use_hfs", true);  // off: the gap is not asked for
    const bool m_ignore_dont_touch;
    // A half-perimeter of the loads; 0: their spread is no reason to split them.
    const int m_max_fanout_bbox = cfg_get_int_value("kora_rdup_max_fanout_bbox", 0);
    const int m_bbox_limit = cfg_get_int_value("kora_rdup_bbox_limit", 20);
    const int m_max_fanout = cfg_get_int_value("kora_rdup_max_fanout", 3000);  // 0: each register's own limit
    const int m_verbose = cfg_get_int_value("kora_rdup_verbose", 0);
    const bool m_dup_any;  // off: only registers that drive a memory
    const int m_move = cfg_get_int_value("kora_rdup_move", MOVE_COPIES);
};
