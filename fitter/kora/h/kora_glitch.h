#pragma once

class CDB_ATOM_OTERM;

// A clock or an asynchronous clear hears the output, directly or through tables: it must not glitch.
bool kora_reaches_async_input(const CDB_ATOM_OTERM* oterm);
