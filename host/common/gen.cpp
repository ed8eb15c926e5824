#include "host/common/gen.h"

#include <sched.h>
#include <strings.h>

#include <algorithm>
#include <cstdio>
#include <memory>
#include <set>
#include <thread>
#include <vector>

namespace {

std::vector<std::unique_ptr<GEN_PROFILE_BIN>>& get_bins() {
    static auto* bins = new std::vector<std::unique_ptr<GEN_PROFILE_BIN>>;
    return *bins;
}

}  // namespace

double GEN_PROFILE_BIN::get_elapsed(int, int) const {
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - m_start).count();
}

GEN_PROFILE_BIN* GEN_PROFILE_BINS::open_with_tag(const char*, const char*, int, const char*) {
    return get_bins().emplace_back(std::make_unique<GEN_PROFILE_BIN>()).get();
}

GEN_PROFILE_BIN* GEN_PROFILE_BINS::open(const char* tag, const char* name, int limit) {
    return open_with_tag(tag, name, limit, nullptr);
}

void GEN_PROFILE_BINS::close(GEN_PROFILE_BIN*) {
    if (!get_bins().empty()) get_bins().pop_back();
}

KTL_PROFILER::KTL_PROFILER(const char* module, const char* name, int, int limit) {
    GEN_PROFILE_BINS::open(module, name, limit);
}

int PUT_PROCESSOR_MANAGER::get_max_threads(int limit) {
    cpu_set_t processors;
    int count = static_cast<int>(std::thread::hardware_concurrency());
    if (sched_getaffinity(0, sizeof(processors), &processors) == 0) count = CPU_COUNT(&processors);
    return std::max(1, std::min(count, limit));
}

struct KSYM::ENTRY {
    std::string text;
    int kind;
    auto operator<=>(const ENTRY&) const = default;
};

KSYM KSYM::use(const char* text, int kind) {
    static auto* entries = new std::set<ENTRY>;
    return KSYM(&*entries->insert({text, kind}).first);
}

const char* KSYM::get_text() const {
    return m_entry->text.c_str();
}

int gen_stricmp(const char* a, const char* b) {
    return strcasecmp(a, b);
}

std::string stl_vsprintf(const char* format, va_list args) {
    va_list again;
    va_copy(again, args);
    const int length = std::vsnprintf(nullptr, 0, format, again);
    va_end(again);
    std::string text(std::max(length, 0), '\0');
    std::vsnprintf(text.data(), text.size() + 1, format, args);
    return text;
}

std::string stl_sprintf(const char* format, ...) {
    va_list args;
    va_start(args, format);
    std::string text = stl_vsprintf(format, args);
    va_end(args);
    return text;
}
