#pragma once

// The fitter's messages about the engine; each call posts one.
class FITAPI_MSGS_COMMON {
public:
    static void FITAPI_FITTER_KORA_START();
    static void FITAPI_FITTER_KORA_END(int elapsed_seconds);
    static void FITAPI_FITTER_KORA_ILLEGAL_ATOM_PLACEMENT(const char* path);
    static void FITAPI_FITTER_KORA_RTM_DISABLED_FOR_PR();
    static void FITAPI_FITTER_KORA_CANT_WRITE_MIF(const char* file, const char* first_register);
};
