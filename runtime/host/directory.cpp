/*
 * Reads a tree's entries anew when asked or first needed; earlier holders keep their listing.
 */
#include "runtime/host/directory.h"

namespace kivo::host {

std::shared_ptr<const Tree::Listing> Tree::list(bool fresh) {
  Lock lock(listing_lock_);
  if (fresh || !listing_) listing_ = std::make_shared<const Listing>(read_entries());
  return listing_;
}

}  // namespace kivo::host
