/*
 * Applies a list of settings when it is built and sets those names to empty when it is destroyed.
 */
#pragma once

#include <sstream>
#include <string>
#include <vector>

#include "host/common/cfg.h"

// Settings, given as "name=value,name=value", that hold while it lives and are unset afterwards.
class TEMPORARY_SETTINGS {
public:
    explicit TEMPORARY_SETTINGS(const std::string& settings) {
        std::istringstream list(settings);
        // "a=1,b=2" gives a=1, then b=2. A last name without "=" is dropped, because reading its
        // value fails.
        for (std::string name, value; std::getline(list, name, '=') && std::getline(list, value, ',');) {
            cfg_set_value(name.c_str(), value.c_str());
            m_names.push_back(name);
        }
    }
    ~TEMPORARY_SETTINGS() {
        for (const std::string& name : m_names) cfg_set_value(name.c_str(), "");
    }
    TEMPORARY_SETTINGS(const TEMPORARY_SETTINGS&) = delete;

private:
    std::vector<std::string> m_names;
};
