// managed-schema: writes down what a database that nobody has touched yet holds in the platform's own
// schemas. Reviews compare a project with that. It reads the database's address, with the password, from
// standard input:
//
//   echo postgresql://postgres:PASSWORD@127.0.0.1:PORT/postgres | managed-schema > managed-schema.json
//
// The file belongs into the data directory's administration/hosted/.
#include <unistd.h>

#include <boost/url.hpp>
#include <iostream>

#include "common/async/loops.h"
#include "common/error.h"
#include "core/clerks/clerks.h"
#include "core/moves/inspection/descriptions.h"

using namespace kivo;

int main() try {
  if (::isatty(0)) std::cerr << "The database's address, with the password: ";
  std::string address;
  std::getline(std::cin, address);
  const auto url = boost::urls::parse_uri(address);
  if (url.has_error() || !url->has_port()) throw Error("Give the database's address on standard input");
  const auto clerks = std::make_shared<clerks::Clerks>();
  const moves::Database database = {.host = std::string(url->encoded_host()),
                                    .user = url->user(),
                                    .password = url->password(),
                                    .port = url->port_number(),
                                    .clerks = clerks};
  Loops loop(1);
  const auto digests = [](moves::Database database) -> Task<Json> {
    const moves::Reader reader = co_await moves::Reader::open(std::move(database));
    co_return co_await moves::digest_managed_schemas(reader);
  };
  std::cout << json::to_pretty_text(loop.run(digests(database))) << "\n";
  loop.run(clerks->stop());
} catch (const std::exception& error) {
  std::cerr << error.what() << "\n";
  return 1;
}
