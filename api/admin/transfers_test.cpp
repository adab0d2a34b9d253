#include "api/admin/transfers.h"

#include <gtest/gtest.h>

#include "common/error.h"
#include "common/temporary.h"

namespace kivo::admin {
namespace {

TEST(Transfers, WhatWasDownloadedMakesRoomForOthers) {
  const Temporary folder;
  Loops loop(1);
  Transfers transfers(folder.path(), loop.next());
  std::vector<std::string> ids;
  for (int i = 0; i < 4; ++i) ids.push_back(transfers.keep(transfers.make_file(), Transfers::Kind::download));
  EXPECT_THROW(transfers.begin(), Error);
  transfers.find_download(ids[2])->gives_way = true;
  transfers.begin();
  for (const std::string& id : ids) EXPECT_EQ(transfers.find_download(id) != nullptr, id != ids[2]);
}

}  // namespace
}  // namespace kivo::admin
