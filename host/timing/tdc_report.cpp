#include "host/common/gen.h"
#include "host/common/msg.h"
#include "host/timing/tdc.h"
#include "host/timing/tdc_times.h"

void TDC_ACCESSORIES::report_fmax(const std::string& label, bool) {
    const std::vector<TDC_CLOCK_INFO> clocks = m_clocks->get_clocks(/*with_tmin=*/true);  // updates the times
    const std::map<TDC_TIMES::PAIR, int> slacks = m_times->get_worst_slacks();
    for (const TDC_CLOCK_INFO& clock : clocks) {
        const auto worst = slacks.find({clock.id, clock.id});
        const std::string fmax = stl_sprintf("%.2f", 1e6 / clock.tmin);
        const std::string slack = worst != slacks.end() ? stl_sprintf("%d ps", worst->second) : "no path";
        MSG_I message(nullptr);
        message.fill_args("%1!s!: clock %2!s!: fmax %3!s! MHz, period %4!d! ps, worst slack %5!s!/TDC_FMAX",
                          label.c_str(), clock.name.c_str(), fmax.c_str(),
                          m_clocks->get_clock_period(clock.id), slack.c_str());
        message.post();
    }
}

void TDC_ACCESSORIES::report_critical_path(const std::string& label, bool) {
    m_times->full_update();
    for (const auto& [pair, slack] : m_times->get_worst_slacks()) {
        MSG_I message(nullptr);
        message.fill_args(
            "%1!s!: worst path from clock %2!s! to clock %3!s!: slack %4!d! ps/TDC_CRITICAL_PATH",
            label.c_str(), m_clocks->get_clock_name(pair.launch).c_str(),
            m_clocks->get_clock_name(pair.latch).c_str(), slack);
        for (const TDC_TIMES::STEP& step : m_times->get_worst_path(pair)) {
            MSG_I line(nullptr);
            line.fill_args("%1!s!: delay %2!d! ps, arrival %3!d! ps/TDC_CRITICAL_PATH",
                           step.node->get_string_name(0).c_str(), step.delay, step.arrival);
            message.add_sub_message(&line);
        }
        message.post();
    }
}

void TDC_ACCESSORIES::run_tcl_command(const std::string& command) {
    const std::string::size_type begin = command.find_first_not_of(" \t");
    const std::string word =
        begin == std::string::npos ? "" : command.substr(begin, command.find_first_of(" \t", begin) - begin);
    if (word == "report_timing") return report_critical_path(word, true);
    MSG_W message(nullptr);
    message.fill_args("Timing command \"%1!s!\" is not known; \"report_timing\" is/TDC_COMMAND",
                      command.c_str());
    message.post();
}
