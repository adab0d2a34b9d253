/*
 * Serves the backup of projects over HTTP: exporting one, restoring one, and moving archives up
 * and down. Export and restore run as operations, so their handlers only read the request and hand
 * a coroutine to begin_operation. What links the requests is the id that app.transfers gives a
 * kept file: an upload answers with one, which a later restore names, and an export puts one into
 * its downloadUrl, which the download route looks up. When an operation is shown, that address is
 * taken apart again to tell whether its file can still be had.
 */
#include "api/admin/answers.h"
#include "api/admin/app.h"
#include "api/admin/transfers.h"
#include "common/async/blocking.h"
#include "common/async/outcome.h"
#include "common/async/signal.h"
#include "common/files.h"
#include "common/http/files.h"
#include "common/http/url.h"
#include "common/text.h"
#include "core/backups/archive.h"
#include "core/backups/backups.h"
#include "core/backups/limits.h"
#include "core/backups/streams.h"

namespace kivo::admin {
namespace {

using namespace std::chrono_literals;
using http::Request, http::Response;
using operations::Reporter;

struct Export {
  std::string passphrase;
  bool restart = false;  // a project that runs, which is refused otherwise

  static constexpr record::Rules rules = {.defaulted = {"restart"}};
};
BOOST_DESCRIBE_STRUCT(Export, (), (passphrase, restart))

struct Import {
  std::optional<std::int64_t> organization_id;
  std::string upload_id, name, passphrase, database_password;
};
BOOST_DESCRIBE_STRUCT(Import, (), (organization_id, upload_id, name, passphrase, database_password))

const std::string backups = "/api/admin/v1/backups/", download_end = "/download";

Task<Json> run_export(App& app, std::string project, Export asked, Reporter report) {
  using kivo::backups::Running;
  // As a local of the coroutine, the permit lives until the export ends, whether by returning or
  // by throwing.
  const Permits::Permit permit = app.transfers->begin(project);
  const auto file = app.transfers->make_file();
  co_await kivo::backups::export_project(app.manager, std::move(project), std::move(asked.passphrase),
                                         file->open(), report,
                                         asked.restart ? Running::restarted : Running::refused);
  // An id "x1" gives "/api/admin/v1/backups/x1/download", the form that the download route matches
  // and with_download_state takes apart.
  co_return Json{
      {"downloadUrl", backups + app.transfers->keep(file, Transfers::Kind::download) + download_end}};
}

Task<Json> run_restore(App& app, Import asked, Reporter report) {
  // Stands outside outcome below: if this throws, there is no file to give back.
  const auto file = app.transfers->take_upload(asked.upload_id);
  std::optional<projects::ProjectView> restored;
  // The failure is kept as a value and the result goes into restored, so restored is set wherever
  // failure is empty.
  const auto failure =
      co_await outcome(store(kivo::backups::restore_project(app.manager,
                                                            {.organization_id = asked.organization_id,
                                                             .name = asked.name,
                                                             .passphrase = asked.passphrase,
                                                             .database_password = asked.database_password},
                                                            file->open(), report),
                             restored));
  if (!failure) co_return record::to_json(*restored);
  app.transfers->give_back(asked.upload_id, file);  // after a mistyped passphrase, say
  throw *failure;
}

Task<Response> start_export(App& app, Request& request) {
  const std::string project = request.parameter("id");
  const Json body = co_await read_json(request);
  const auto asked = record::from_json<Export>(body);
  // Read before the operation begins, so what from_json throws ends this request and not an
  // operation.
  co_return co_await begin_operation(
      app, request, "export", project, body,
      [&app, project, asked](Reporter report) { return run_export(app, project, asked, report); });
}

Task<Response> start_restore(App& app, Request& request) {
  const Json body = co_await read_json(request);
  const auto asked = record::from_json<Import>(body);
  // No project is named, since the restore has yet to make it. The lambda copies asked, because
  // the operation can go on after this request is answered; app is only referred to and has to
  // outlive it.
  co_return co_await begin_operation(app, request, "restore", {}, body, [&app, asked](Reporter report) {
    return run_restore(app, asked, report);
  });
}

// Waits up to 60 seconds for each piece, not for the whole, so a slow upload may go on as long as
// something keeps coming. An empty piece is the end of the body.
Task<std::string_view> next_piece(http::Body& body) {
  try {
    co_return co_await at_most(60s, body.read());
  } catch (const Error& error) {
    // With 408, browsers would send it all again by themselves.
    if (error.code() == "timed_out") throw ApiError(504, "Upload stalled: nothing came for 60 seconds");
    // The limit behind this is the one add_backup_routes gives the upload route.
    if (error.code() == "body_too_large")
      throw ApiError(413, "Archive exceeds " + kivo::backups::size_text(kivo::backups::largest_archive));
    throw ApiError(400, "Upload interrupted");
  }
}

// Writes the body piece by piece, so memory doesn't grow with the archive. The file is kept, and
// its id given out, only after the whole body is written and flushed: an upload that breaks off
// leaves no id for a restore to name.
Task<Response> upload(App& app, Request& request) {
  const Permits::Permit permit = app.transfers->begin();
  const auto file = app.transfers->make_file();
  const Fd to = file->open();
  kivo::backups::Flushing flushing(to);
  while (true) {
    const std::string_view piece = co_await next_piece(request.body);
    if (piece.empty()) break;
    co_await blocking([&] {
      // Asked before each piece and not once at the start, as the disk can fill up while the
      // upload runs.
      kivo::backups::require_room(to, piece.size());
      files::write(to, piece);
      flushing.wrote(piece.size());
    });
  }
  co_await blocking([&] { files::flush(to); });
  co_return answer({{"uploadId", app.transfers->keep(file, Transfers::Kind::upload)}});
}

// Notes when all of it was sent. One whose download broke off is still wanted.
class Download : public http::Body::Source {
 public:
  explicit Download(std::shared_ptr<TransferFile> file)
      : file_(std::move(file)), content_(http::file_body(file_->open())) {}

  Task<std::string_view> read() override {
    const std::string_view piece = co_await content_.read();
    // Empty is the end here too. A piece with content, even the last one, doesn't set the mark.
    if (piece.empty()) file_->gives_way = true;
    co_return piece;
  }
  std::optional<std::uint64_t> size() const override { return content_.size(); }

 private:
  // Has to be declared before content_: members are initialised in this order, and content_ is
  // opened through file_.
  const std::shared_ptr<TransferFile> file_;
  http::Body content_;
};

Task<Response> download(App& app, Request& request) {
  const auto file = app.transfers->find_download(request.parameter("id"));
  if (!file) throw ApiError(404, "Backup expired; export it again");
  Response response{.body = http::Body(std::make_shared<Download>(file))};
  response.headers.set("content-type", "application/octet-stream");
  // The plain name is for clients that don't know filename*. A name "Büro.age" adds
  // filename*=UTF-8''B%C3%BCro.age, which keeps the header in ASCII.
  std::string disposition = "attachment; filename=project.kivo-backup.age";
  if (const auto name = http::form_value(request.query().value_or(""), "name"))  // one that says more
    disposition += "; filename*=UTF-8''" + percent_encode(*name);
  response.headers.set("content-disposition", disposition);
  co_return response;
}

}  // namespace

// Adds downloadAvailable to an operation whose result has a downloadUrl, and gives back any other
// document as it came. The answer is worked out at each call, since a file can expire long after
// its export has ended.
Json with_download_state(App& app, Json operation) {
  // The order counts: contains comes before operator[], which would add a missing member to the
  // document.
  if (!operation.is_object() || !operation.contains("result") || !operation["result"].is_object())
    return operation;
  const auto url = operation["result"].find("downloadUrl");
  if (url == operation["result"].end() || !url->is_string()) return operation;
  const std::string text = *url;
  // The length is compared because prefix and suffix can share a slash.
  // "/api/admin/v1/backups/download" has 30 characters and passes both other tests, but 22 + 9 are
  // 31; the subtraction below would wrap round.
  const bool ours = text.starts_with(backups) && text.ends_with(download_end) &&
                    text.size() >= backups.size() + download_end.size();
  operation["downloadAvailable"] =
      ours && app.transfers->find_download(
                  text.substr(backups.size(), text.size() - backups.size() - download_end.size())) != nullptr;
  return operation;
}

void add_backup_routes(http::Router& router, App& app) {
  using namespace std::placeholders;
  // std::ref keeps std::bind from copying App. Of these routes only the upload names a body limit
  // of its own.
  router.on("POST", "/api/admin/v1/projects/{id}/backup", api(std::bind(start_export, std::ref(app), _1)))
      .on("POST", backups + "restore", api(std::bind(start_restore, std::ref(app), _1)))
      .on("POST", backups + "upload", api(std::bind(upload, std::ref(app), _1)),
          kivo::backups::largest_archive)
      .on("GET", backups + "{id}/download", api(std::bind(download, std::ref(app), _1)));
}

}  // namespace kivo::admin
