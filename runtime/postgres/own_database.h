// A database that isn't this program's: another one of the user's, or on a server of his.
#pragma once

#include <string>
#include <vector>

namespace kivo::postgres {

// Makes the roles and schemas there that the services need, where they are missing. What can't be made is
// said by name, and how it can. Gives the labels of the services that still have to make their tables.
std::vector<std::string> prepare_own_database(const std::string& url);

}  // namespace kivo::postgres
