#include "clerk/images/render.h"

#include <gtest/gtest.h>
#include <lcms2.h>
#include <png.h>
#include <sys/resource.h>

#include <ctime>

#include "clerk/images/codecs.h"
#include "common/error.h"

namespace kivo::images {
namespace {

// Red on the left, blue on the right, and a green stripe along the top.
Bitmap picture(int width, int height) {
  Bitmap image(width, height);
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < width; ++x) {
      std::uint8_t* pixel = image.row(y) + x * 4;
      pixel[y < height / 4 ? 1 : x < width / 2 ? 0 : 2] = 255;
      pixel[3] = 255;
    }
  return image;
}

std::string color(const Bitmap& image, double across, double down) {
  const std::uint8_t* pixel = image.row(int(down * image.height)) + int(across * image.width) * 4;
  if (pixel[3] < 128) return "none";
  for (int c = 0; c < 3; ++c)
    if (pixel[c] > 180 && pixel[(c + 1) % 3] < 90 && pixel[(c + 2) % 3] < 90) return std::string(1, "rgb"[c]);
  return "mixed";
}

Bitmap decoded(const Image& image) {
  for (const Codec* codec : {&jpeg, &png, &webp, &avif, &gif})
    if (codec->media_type == image.media_type && codec->recognises(image.content))
      return codec->decode(image.content, {9999, 9999});
  throw Error("not of the type that it says: " + image.media_type);
}

using Parameters = std::map<std::string, std::string>;

TEST(RenderImage, ReadsAndWritesEveryFormat) {
  const Bitmap source = picture(160, 80);
  for (const Codec* codec : {&jpeg, &png, &webp, &avif, &gif}) {
    const Image image = render_image(codec->encode(source, 90), {{"width", "80"}}, "text/html");
    EXPECT_EQ(image.media_type, codec->media_type);
    const Bitmap result = decoded(image);
    EXPECT_EQ(result.width, 80);
    EXPECT_EQ(result.height, 40);
    EXPECT_EQ(color(result, 0.25, 0.6) + color(result, 0.75, 0.6) + color(result, 0.5, 0.1), "rbg")
        << codec->name;
  }
}

TEST(RenderImage, FollowsItsParameters) {
  const std::string source = png.encode(picture(200, 100), 0);
  struct {
    Parameters parameters;
    const char* accept;
    int width, height;
    const char* type;
  } cases[] = {
      {{}, "", 200, 100, "image/png"},
      {{{"height", "50"}}, "", 100, 50, "image/png"},
      {{{"width", "50"}, {"height", "50"}}, "", 50, 50, "image/png"},
      {{{"width", "50"}, {"height", "50"}, {"resize", "contain"}}, "", 50, 25, "image/png"},
      {{{"width", "50"}, {"height", "50"}, {"resize", "fill"}}, "", 50, 50, "image/png"},
      {{{"width", "300"}}, "image/webp,*/*", 300, 150, "image/webp"},
      {{{"width", "20"}}, "image/webp,image/avif", 20, 10, "image/avif"},
      {{{"format", "origin"}}, "image/webp", 200, 100, "image/png"},
      {{{"format", "webp"}, {"quality", "1"}}, "", 200, 100, "image/webp"},
  };
  for (const auto& [parameters, accept, width, height, type] : cases) {
    const Image image = render_image(source, parameters, accept);
    const Bitmap result = decoded(image);
    EXPECT_EQ(image.media_type, type);
    EXPECT_EQ(result.width, width);
    EXPECT_EQ(result.height, height);
  }
  // Cropped, the middle stays, and stretched, all of it.
  const Bitmap cropped = decoded(render_image(source, {{"width", "10"}, {"height", "50"}}, ""));
  EXPECT_EQ(color(cropped, 0.1, 0.6) + color(cropped, 0.95, 0.6), "rb");

  const std::pair<Parameters, const char*> refused[] = {
      {{{"width", "2501"}}, "Derived image dimensions exceed 2500 pixels; specify a smaller size"},
      {{{"height", "1300"}}, "Derived image dimensions exceed 2500 pixels; specify a smaller size"},
      {{{"quality", "101"}}, "Image quality must be 1–100"},
      {{{"quality", "x"}}, "Image quality must be 1–100"},
      {{{"resize", "zoom"}}, "Unsupported resize mode"},
      {{{"format", "bmp"}}, "Unsupported image output format"}};
  for (const auto& [parameters, message] : refused) try {
      render_image(source, parameters, "");
      ADD_FAILURE() << message;
    } catch (const Error& error) {
      EXPECT_EQ(error.message(), message);
    }
}

TEST(RenderImage, KeepsTransparencyCleanAndPhotographsUpright) {
  Bitmap half = picture(64, 64);
  for (int y = 0; y < 64; ++y)
    for (int x = 0; x < 32; ++x) std::fill_n(half.row(y) + x * 4, 4, 0);  // black, and not to be seen
  for (const char* format : {"origin", "webp"}) {
    const Bitmap result =
        decoded(render_image(png.encode(half, 0), {{"width", "32"}, {"format", format}}, ""));
    EXPECT_EQ(color(result, 0.2, 0.6) + color(result, 0.55, 0.6), "noneb") << format;
  }
  EXPECT_EQ(color(decoded(render_image(gif.encode(half, 0), {}, "")), 0.2, 0.6), "none");

  // Held upright, so stored lying on its left side: orientation 6.
  std::string photograph = jpeg.encode(picture(80, 40), 90);
  const std::string exif(
      "\xff\xe1\0\x22"
      "Exif\0\0"
      "MM\0\x2a\0\0\0\x08"
      "\0\x01\x01\x12\0\x03\0\0\0\x01\0\x06\0\0"
      "\0\0\0\0",
      36);
  photograph.insert(2, exif);
  const Bitmap result = decoded(render_image(photograph, {}, ""));
  EXPECT_EQ(result.width, 40);
  EXPECT_EQ(result.height, 80);
  EXPECT_EQ(color(result, 0.9, 0.5) + color(result, 0.3, 0.25) + color(result, 0.3, 0.75), "grb");
}

std::string number(std::uint32_t value, int bytes) {  // the lowest byte first
  std::string text;
  for (; bytes--; value >>= 8) text += char(value);
  return text;
}

std::string webp_chunk(const char* name, const std::string& content) {
  return name + number(std::uint32_t(content.size()), 4) + content;
}

// What the encoder of ours never writes.
struct Beside {
  int depth = 8;
  std::string profile = {};
  std::vector<png_text> texts = {};
};

std::string png_with(const Bitmap& image, const Beside& beside) {
  std::string file;
  png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
  png_infop info = png_create_info_struct(png);
  png_set_write_fn(
      png, &file,
      [](png_structp png, png_bytep bytes, size_t size) {
        static_cast<std::string*>(png_get_io_ptr(png))->append(reinterpret_cast<char*>(bytes), size);
      },
      nullptr);
  png_set_IHDR(png, info, image.width, image.height, beside.depth, PNG_COLOR_TYPE_RGB_ALPHA,
               PNG_INTERLACE_ADAM7, PNG_COMPRESSION_TYPE_BASE, PNG_FILTER_TYPE_BASE);
  if (!beside.profile.empty())
    png_set_iCCP(png, info, "colours", 0, reinterpret_cast<png_const_bytep>(beside.profile.data()),
                 png_uint_32(beside.profile.size()));
  png_set_text(png, info, beside.texts.data(), int(beside.texts.size()));
  png_write_info(png, info);
  std::vector<std::uint8_t> pixels;
  for (std::uint8_t value : image.pixels) pixels.insert(pixels.end(), beside.depth / 8, value);
  std::vector<png_bytep> rows;
  for (int y = 0; y < image.height; ++y) rows.push_back(&pixels[pixels.size() / image.height * y]);
  png_write_image(png, rows.data());
  png_write_end(png, nullptr);
  png_destroy_write_struct(&png, &info);
  return file;
}

TEST(RenderImage, TakesColoursAsTheirProfileMeansThem) {
  // One that calls green what others call red.
  const cmsCIExyY white = {0.3127, 0.329, 1};
  const cmsCIExyYTRIPLE meant = {{0.3, 0.6, 1}, {0.64, 0.33, 1}, {0.15, 0.06, 1}};
  cmsToneCurve* curve = cmsBuildGamma(nullptr, 2.2);
  cmsToneCurve* const curves[] = {curve, curve, curve};
  const cmsHPROFILE profile = cmsCreateRGBProfile(&white, &meant, curves);
  cmsUInt32Number size = 0;
  cmsSaveProfileToMem(profile, nullptr, &size);
  std::string content(size, '\0');
  cmsSaveProfileToMem(profile, content.data(), &size);
  cmsCloseProfile(profile);
  cmsFreeToneCurve(curve);

  std::string photograph = jpeg.encode(picture(64, 64), 90);
  const size_t length = 2 + 14 + size;
  photograph.insert(2, std::string("\xff\xe2") + char(length >> 8) + char(length) +
                           std::string("ICC_PROFILE\0\1\1", 14) + content);
  const std::string sizes = number(63, 3) + number(63, 3);  // each less one
  const std::string drawing = "WEBP" + webp_chunk("VP8X", number(0x20, 4) + sizes) +
                              webp_chunk("ICCP", content) + webp.encode(picture(64, 64), 90).substr(12);
  const std::string files[] = {photograph, webp_chunk("RIFF", drawing),
                               png_with(picture(64, 64), {.profile = content}),
                               png_with(picture(64, 64), {.depth = 16, .profile = content})};
  for (const std::string& file : files)
    for (const char* width : {"64", "32"}) {
      const Bitmap result = decoded(render_image(file, {{"width", width}}, ""));
      EXPECT_EQ(color(result, 0.25, 0.6) + color(result, 0.75, 0.6) + color(result, 0.5, 0.1), "gbr")
          << file.substr(0, 12) << width;
    }

  // Without one, finely graded colours mean the same as others.
  Bitmap grey(8, 8);
  std::fill(grey.pixels.begin(), grey.pixels.end(), 100);
  EXPECT_EQ(decoded(render_image(png_with(grey, {.depth = 16}), {}, "")).pixels, grey.pixels);
}

TEST(RenderImage, LeavesAloneWhatIsNoPicture) {
  auto memory = [] {  // the most that there ever was, in KB
    rusage usage = {};
    getrusage(RUSAGE_SELF, &usage);
    return usage.ru_maxrss;
  };
  std::string text(7'000'000, 'a');
  const png_text compressed = {.compression = PNG_TEXT_COMPRESSION_zTXt,
                               .key = const_cast<char*>("Comment"),
                               .text = text.data(),
                               .text_length = text.size()};
  std::string unfolding = png_with(picture(8, 8), {.texts = {compressed}});
  const size_t start = unfolding.find("zTXt") - 4, end = unfolding.find("IDAT") - 4;
  const std::string again = unfolding.substr(start, end - start);
  for (int i = 0; i < 100; ++i) unfolding.insert(start, again);  // 700 MB
  const long before = memory();
  render_image(unfolding, {}, "");
  EXPECT_LT(memory() - before, 50'000);

  // Each says that it lists 65535 things, and ends there.
  const std::string exif(
      "\xff\xe1\0\x12"
      "Exif\0\0"
      "MM\0\x2a\0\0\0\x08"
      "\xff\xff",
      20);
  std::string blocks;
  for (int i = 0; i < 100'000; ++i) blocks += exif;
  const std::clock_t began = std::clock();
  render_image(jpeg.encode(picture(8, 8), 90).insert(2, blocks), {}, "");
  EXPECT_LT(std::clock() - began, 2 * CLOCKS_PER_SEC);
}

TEST(RenderImage, ShowsTheFirstPictureOfAnAnimation) {
  const std::string sizes = number(63, 3) + number(63, 3);  // each less one
  std::string content = "WEBP" + webp_chunk("VP8X", number(2, 4) + sizes) + webp_chunk("ANIM", number(0, 6));
  Bitmap white(64, 64);
  std::fill(white.pixels.begin(), white.pixels.end(), 255);
  for (const Bitmap& image : {picture(64, 64), white})
    content += webp_chunk("ANMF", number(0, 6) + sizes + number(100, 4) + webp.encode(image, 90).substr(12));
  const Bitmap result = decoded(render_image(webp_chunk("RIFF", content), {}, ""));
  EXPECT_EQ(color(result, 0.25, 0.6) + color(result, 0.75, 0.6) + color(result, 0.5, 0.1), "rbg");
}

TEST(RenderImage, RefusesWhatIsDamagedOrTooLarge) {
  std::string bomb = png.encode(picture(8, 8), 0);
  bomb.replace(16, 8, std::string("\0\0\x75\x30\0\0\x75\x30", 8));  // says that it is 30000 by 30000
  std::string endless = jpeg.encode(picture(64, 64), 80);
  endless[endless.find("\xff\xc0") + 1] = '\xc2';  // comes in several scans
  const size_t scan = endless.find("\xff\xda");
  endless[scan + 12] = 0;  // each of which tells the basic colours only
  const std::string again = endless.substr(scan, endless.size() - scan - 2);
  EXPECT_NO_THROW(render_image(endless, {}, ""));
  for (int i = 0; i < 200; ++i) endless.insert(scan, again);
  for (const Codec* codec : {&jpeg, &png, &webp, &avif, &gif}) {
    const std::string whole = codec->encode(picture(64, 64), 80);
    for (size_t size = 0; size < whole.size(); size += 1 + whole.size() / 50) try {
        render_image(std::string_view(whole).substr(0, size), {{"width", "10"}}, "");
      } catch (const Error&) {  // or what could still be read
      }
  }
  for (const std::string& source : {std::string("no image"), bomb, endless, std::string()})
    EXPECT_THROW(render_image(source, {}, ""), Error);
}

}  // namespace
}  // namespace kivo::images
