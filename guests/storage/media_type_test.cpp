#include "guests/storage/media_type.h"

#include <gtest/gtest.h>

namespace kivo::guests::storage {
namespace {

TEST(MediaType, HasOneForm) {
  constexpr struct {
    const char *said, *type;  // null: none
  } cases[] = {
      {"image/png", "image/png"},
      {" Text/HTML ;Charset=UTF-8", "text/html; charset=UTF-8"},
      {"text/plain; charset=\"utf-8\"; ", "text/plain; charset=utf-8"},
      {"video/webm;codecs=vp8,opus", "video/webm; codecs=\"vp8,opus\""},
      {"video/mp4; codecs=\"a; b\"; x=1", "video/mp4; codecs=\"a; b\"; x=1"},
      {"image/png; charset=x, text/html", "image/png; charset=\"x, text/html\""},
      {"image/png; a=\"\\\", text/html", "image/png"},
      {"image/png; a=\"x\", text/html", "image/png; a=x"},
      {"image/png; , text/html", "image/png"},
      {"image/png; a=b\r\nX: y", "image/png"},
      {"text/css; utf-8", "text/css"},
      {"image/png,text/html", nullptr},
      {"image/png text/html", nullptr},
      {"image/*", nullptr},
      {"image/", nullptr},
      {"/png", nullptr},
      {"a/b/c", nullptr},
      {"image", nullptr},
      {"", nullptr},
  };
  for (const auto& [said, type] : cases) {
    const auto read = read_media_type(said);
    EXPECT_EQ(read.value_or("none"), type ? type : "none") << said;
    if (read) EXPECT_EQ(read_media_type(*read), read) << said;
  }
}

}  // namespace
}  // namespace kivo::guests::storage
