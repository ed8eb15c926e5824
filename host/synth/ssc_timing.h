#pragma once

#include <map>
#include <utility>
#include <vector>

class CDB_SGATE_HIERARCHY;
class CDB_SGATE_ITERM;
class CDB_SGATE_NETLIST;
class CDB_SGATE_NODE;
class CDB_SGATE_OTERM;
class CMP_FACADE;

// Timing of the gate netlist, before any placement: every gate and every connection has the same
// delay. Times are in ps. Only terminals on a path between constrained clocks have entries.

struct SSC_ITERM_TIMING_INFO {
    float slack_ratio;  // slack / requirement
    int slack;
};

struct SSC_ITERM_REQUIREMENT_INFO {
    int requirement;  // period of the clock that captures the worst path
};

// Gives the clock that leaves this output a period; 0 takes it away.
void sutil_set_clock_period(CDB_SGATE_OTERM* clock, int ps);

// Fills both maps (`requirements` may be null) and writes the worst slack to `value`. False, with
// empty maps, when no clock has a period or a loop of gates lies on a path. `relaxed` leaves out
// the delays of connections.
bool sutil_ssc_perform_timing_analysis(CMP_FACADE*, CDB_SGATE_HIERARCHY*, CDB_SGATE_NETLIST*,
                                       std::map<CDB_SGATE_ITERM*, SSC_ITERM_TIMING_INFO>* slacks,
                                       std::vector<std::pair<CDB_SGATE_OTERM*, CDB_SGATE_OTERM*>>*,
                                       int* value, double*, bool,
                                       std::map<CDB_SGATE_ITERM*, SSC_ITERM_REQUIREMENT_INFO>* requirements,
                                       bool relaxed);
// The same for families that have an estimator of their own.
bool sutil_initialize_talvi_estimator(CMP_FACADE*, CDB_SGATE_HIERARCHY*, CDB_SGATE_NETLIST*,
                                      std::map<CDB_SGATE_ITERM*, SSC_ITERM_TIMING_INFO>* slacks, int* value,
                                      std::map<CDB_SGATE_ITERM*, SSC_ITERM_REQUIREMENT_INFO>* requirements,
                                      bool relaxed,
                                      std::vector<std::pair<CDB_SGATE_OTERM*, CDB_SGATE_OTERM*>>*, double*);

// The family has timing in synthesis, and some clock of the block has a period.
bool sutil_ssc_can_run_timing_analysis_in_rom_inference(CMP_FACADE*, CDB_SGATE_HIERARCHY*);
bool sutil_ssc_can_run_timing_analysis_in_sr_inference(CMP_FACADE*, CDB_SGATE_HIERARCHY*, bool*);

// The slack is not below the threshold; true without an entry.
bool opt_timing_okay(CDB_SGATE_ITERM*, std::map<CDB_SGATE_ITERM*, SSC_ITERM_TIMING_INFO>& slacks,
                     int threshold);
// Slack less threshold, below 0 when critical; without an entry the largest int and ratio 1.01.
int opt_get_slack(CDB_SGATE_ITERM*, std::map<CDB_SGATE_ITERM*, SSC_ITERM_TIMING_INFO>& slacks, int threshold,
                  double* ratio);
// Requirement at the register's data input; the largest int without map or entry.
int sutil_get_requirement(CDB_SGATE_NODE* dff,
                          std::map<CDB_SGATE_ITERM*, SSC_ITERM_REQUIREMENT_INFO>* requirements);
