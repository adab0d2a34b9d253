#pragma once

namespace kivo::images {

// From then on this process can only work out what it's sent, whoever may have taken it over by a picture: it
// opens no files or connections, and starts no programs.
void confine();

}  // namespace kivo::images
