/*
 * Gives the process one socket and one loop, both made at first use and then shared.
 */
#include "clerk/asker.h"

namespace kivo::clerk {

const Fd& asker() {
  static const Fd socket(socket_number);
  return socket;
}

Loops& loop() {
  static Loops loop(1);
  return loop;
}

void leave(const Leavings& leavings) { send(asker(), Leavings::name, record::to_text(leavings), ""); }

}  // namespace kivo::clerk
