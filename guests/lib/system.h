// What the library asks of the machine. There are two of each: for guests, and for a build of this library as
// part of a native program, which is how its tests run.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace kivo::guests::sys {

struct Asked {
  int descriptor;
  bool writing, ready;
};

// Waits until one of the descriptors is ready, or for so many milliseconds; -1 is for ever.
void poll(std::vector<Asked>& asked, std::int64_t timeout);

int given_listener(int number);  // that the service was started with, from 0 on; negative if there is none
int listen(int port);            // on 127.0.0.1, at a port that was prepared for the service; negative if not
int signals();                   // where a byte comes for each signal; negative if nobody sends any

// The descriptors below never block. A negative one is an error number.
int accept(int listener);

// Starts to connect to a machine, by name or address. Once the descriptor can be written, connected() tells
// how that went: 0, or an error number.
int connect(const std::string& host, int port, int timeout);
int connected(int descriptor);

}  // namespace kivo::guests::sys
