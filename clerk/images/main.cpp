// kivo-painter: the clerk for pictures. It's a program of its own, as its libraries take long to load.
#include "clerk/images/confine.h"
#include "clerk/images/render.h"
#include "clerk/serve.h"

using namespace kivo;
using namespace kivo::clerk;

static Reply<Render> render(const Render& question, const std::string& source) {
  images::Image image = images::render_image(source, question.wishes, question.accept);
  return {{std::move(image.media_type)}, std::move(image.content)};
}

int main() { return serve({to(render)}, most_memory_for_pictures, images::confine); }
