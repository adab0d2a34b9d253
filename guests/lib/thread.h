// Threads for guests built with kivo_guest(... THREADED). Of the C library they may use
// only what keeps no state: no malloc, no stdio, no errno.
#pragma once

// Runs `body(argument)` on a new thread and returns its number, or a negated error number.
int start_thread(void (*body)(void* argument), void* argument);
