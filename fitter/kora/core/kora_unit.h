#pragma once

// The tester that runs commands of unit-test scripts. While one lives, unknown coordinates of trial
// connections count as 0.
class KORA_UNIT {
public:
    KORA_UNIT();
    ~KORA_UNIT();
    KORA_UNIT(const KORA_UNIT&) = delete;
    KORA_UNIT& operator=(const KORA_UNIT&) = delete;

    static bool IsEnabled() { return s_is_enabled; }

private:
    static bool s_is_enabled;
};
