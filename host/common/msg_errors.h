#pragma once

// How many errors the process has posted. A step during which the count grows has failed.
unsigned msg_get_error_count();
