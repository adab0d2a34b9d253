#include "core/projects/password_check.h"

#include "core/clerks/clerks.h"

namespace kivo::projects {

using namespace std::chrono_literals;

Task<> verify_database_password(const installation::Installation& installation, std::string project,
                                std::uint16_t port, std::string password, std::string statement) {
  clerks::Clerk clerk = co_await installation.clerks->take(std::move(project));
  co_await clerk.ask(clerk::SignIn{{port, std::move(password)}}, std::move(statement), 40s);
}

}  // namespace kivo::projects
