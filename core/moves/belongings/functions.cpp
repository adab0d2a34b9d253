/*
 * Sends selected function secrets and reviewed function sources to a hosted project, the functions
 * one at a time. The run serves as plan and journal: it holds the hashes to compare with, and
 * takes in what was started, what has arrived and what is in doubt. It is saved before a request
 * that changes the destination and again once the outcome is verified, so that a later attempt can
 * tell finished work from open work. The receipt that `deploy` gives is what `copy_functions`
 * later compares with the hosted listing.
 */
#include "core/moves/belongings/functions.h"

#include <algorithm>
#include <set>

#include "common/async/blocking.h"
#include "common/async/outcome.h"
#include "common/async/signal.h"
#include "common/failures.h"
#include "common/ids.h"
#include "core/functions/source.h"
#include "core/moves/run/steps.h"
#include "core/projects/functions.h"
#include "core/records/rules.h"

namespace kivo::moves {
namespace {

// The second limit is 8,388,608 bytes for all sources of a function together, not for each file.
constexpr std::size_t most_files = 128, largest_source = 8 << 20;
// `deploy` records these in its receipt and `is_same_version` compares them, so both have to go by
// the same list.
constexpr const char* same_members[] = {"id", "version", "verify_jwt"};

using hosted::text_of;

// A form as browsers send it. Its values may hold anything but the boundary.
class Form {
 public:
  // `head` goes in as it is, so callers bring their own quotes and any further header lines.
  void add(const std::string& head, const std::string& value) {
    body_ += "--" + boundary_ + "\r\nContent-Disposition: form-data; " + head + "\r\n\r\n" + value + "\r\n";
  }
  void add_file(const std::string& path, const std::string& content) {
    std::string quoted;
    // A bare quotation mark would end the file name early: `a"b.ts` is sent as `a%22b.ts`.
    for (const char sign : path) quoted += sign == '"' ? "%22" : std::string(1, sign);
    add("name=\"file\"; filename=\"" + quoted + "\"\r\nContent-Type: text/plain", content);
  }
  std::string type() const { return "multipart/form-data; boundary=" + boundary_; }
  std::string body() && { return std::move(body_) + "--" + boundary_ + "--\r\n"; }

 private:
  // The random part makes it practically impossible that a source contains the boundary, which
  // would cut its part short.
  std::string boundary_ = "kivo-" + new_uuid(), body_;
};

std::string url_of(const Run& run) { return "/projects/" + run.plan.target.project_ref; }

// Gives what tells the function from any later version of it. After an error it may be there all the same.
Task<Json> deploy(hosted::ManagementClient client, std::string project, std::string name, Json function) {
  Json metadata = {{"name", name},
                   {"entrypoint_path", json::member(function, "entrypoint_path")},
                   {"verify_jwt", json::member(function, "verify_jwt")}};
  // An absent import map and an empty path are treated alike: the member is left out altogether.
  if (const std::string map = text_of(function, "import_map_path").value_or(""); !map.empty())
    metadata["import_map_path"] = map;
  Form form;
  form.add("name=\"metadata\"", json::to_text(metadata));
  for (const Json& file : function.at("files")) form.add_file(file.at("name"), file.at("content"));

  const std::string type = form.type(), body = std::move(form).body();
  Json answer;
  const auto send = [&]() -> Task<> {
    answer = co_await client.upload(project + "/functions/deploy?slug=" + name, type, body);
  };
  // Fills `answer` from the listing, so that the checks below work the same whether the upload's
  // own answer came through or not.
  const auto is_done = [&]() -> Task<bool> {  // there was none of that name before
    for (const Json& listed : co_await client.get(project + "/functions"))
      if (text_of(listed, "slug") == name) answer = listed;
    co_return !answer.is_null();
  };
  // Other failures keep their code, because `copy_functions` has to recognise "refused". The
  // replacement error isn't "refused", so the function stays marked as being in doubt.
  if (const auto failure = co_await outcome(take_step(send, is_done))) {
    if (failure->code() != "unanswered") throw *failure;
    throw Error("Function deployment interrupted; inspect its hosted outcome before retrying");
  }
  if (text_of(answer, "slug") != name || text_of(answer, "status") != "ACTIVE" ||
      json::member(answer, "verify_jwt") != json::member(function, "verify_jwt"))
    throw Error("Hosted deployment metadata does not match the reviewed function");
  Json deployed = {{"slug", name}};
  for (const char* same : same_members) deployed[same] = json::member(answer, same);
  co_return deployed;
}

// With version 3 in the receipt and 4 in the listing, somebody has deployed since, and the two
// don't match.
bool is_same_version(const Json& listed, const Json& deployed) {
  return std::ranges::all_of(same_members, [&](const char* same) {
    return json::member(listed, same) == json::member(deployed, same);
  });
}

}  // namespace

// Makes no request, so it can turn a function down before anything is sent. `my-fn2` passes,
// `My_fn` doesn't.
void check_function(const std::string& name, const Json& function) {
  const auto fits = [](char sign) {
    return (sign >= 'a' && sign <= 'z') || (sign >= '0' && sign <= '9') || sign == '-';
  };
  if (name.empty() || name.size() > 63 || !std::ranges::all_of(name, fits))
    throw Error("There, names have up to 63 small letters, digits and hyphens.");
  const Json files = json::member(function, "files");
  if (!files.is_array()) throw Error("Its sources can’t be read.");
  if (files.empty() || files.size() > most_files) throw Error("There, a function has 128 files at most.");
  std::size_t size = 0;
  for (const Json& file : files) {
    const auto path = text_of(file, "name"), content = text_of(file, "content");
    if (!path || !content) throw Error("Its sources can’t be read.");
    within("There, a function can have no file called " + *path + ".", [&] {
      functions::validate_path(*path);
      // `Form` writes a quotation mark as %22, so a path that already has these signs couldn't be
      // told from one with the mark.
      if (path->find("%22") != path->npos) throw Error("It would arrive as a quotation mark");
    });
    size += content->size();
    // Counts contents, not paths. Two files of 4 MB each just fit, and one more byte is refused.
    if (size > largest_source) throw Error("There, a function has 8 MB of sources at most.");
  }
}

// Hashes the sources as they are now and stops at the first that differs from the hash in the run.
Task<> check_function_sources(const Manager& manager, std::string project, const Run& run, std::string more) {
  for (const auto& [name, hash] : run.function_sources)
    if (co_await projects::function_hash(manager, project, name) != hash)
      throw named_error("function_source_changed", more);
}

Task<> copy_function_secrets(Move& move, std::shared_ptr<Manager> worker, std::string captured) {
  Run& run = move.run;
  const std::vector<std::string>& names = run.plan.selection.function_secrets;
  if (names.empty() || run.function_secrets_done) co_return;
  co_await move.begin("function_secrets");
  const Destination destination = co_await move.reach();
  const HostedSettings before = co_await move.promptly(read_settings(destination, run.plan.selection));
  // The hosted secrets have to be as they were when the baseline was taken. Otherwise the request
  // might overwrite something that nobody has reviewed.
  if (hash_baseline(before.function_secrets) != run.function_secret_baseline_hash)
    throw named_error("hosted_secrets_changed");
  const secrets::Secrets secrets = co_await blocking([&] {
    return worker->installation()->secrets->get(
        worker->installation()->registry.get(captured).credential_ref);
  });
  Json values = Json::array();
  // The set drops names that were selected twice: B, A, B becomes A, B. `is_done` counts on that
  // when it compares sizes.
  for (const std::string& name : std::set<std::string>(names.begin(), names.end())) {
    const auto secret = secrets.functions.find(name);
    if (secret == secrets.functions.end()) throw Error("Captured function secret unavailable");
    records::validate_function_secret(name, secret->second);
    values.push_back({{"name", name}, {"value", secret->second}});
  }
  // Saved before the request, so that a crash in between still leaves a record that secrets may
  // have arrived.
  run.function_secrets_started = true;
  co_await move.save();
  const auto set = [&]() -> Task<> { co_await destination.client.post(url_of(run) + "/secrets", values); };
  // The listing must differ from the one read before and have at least as many entries as were
  // sent. Whether the right names are among them is checked further down.
  const auto is_done = [&]() -> Task<bool> {
    const HostedSettings now = co_await read_settings(destination, run.plan.selection);
    co_return now.function_secrets.size() >= values.size() && now.function_secrets != before.function_secrets;
  };
  if (const auto failure = co_await outcome(take_step(set, is_done))) {
    // A refusal means that nothing was set. After any other failure the mark stays, as the request
    // may have taken effect.
    run.function_secrets_started = failure->code() != "refused";
    throw *failure;
  }
  const HostedSettings after = co_await read_settings(destination, run.plan.selection);
  for (const Json& value : values)
    if (std::ranges::none_of(after.function_secrets,
                             [&](const Json& known) { return known.at("name") == value.at("name"); }))
      throw Error("Hosted function secret names did not verify");
  run.function_secrets_done = true;
  co_await move.save();
}

Task<> copy_functions(Move& move, std::shared_ptr<Manager> worker, std::string captured) {
  Run& run = move.run;
  if (run.function_sources.empty()) co_return;
  co_await move.begin("functions");
  const auto is = [](const std::string& name) {
    // The predicate keeps a reference to `name`, so it mustn't outlive the string it was made
    // from.
    return [&name](const Json& function) { return hosted::text_of(function, "slug") == name; };
  };
  for (const auto& [name, hash] : run.function_sources) {
    move.check_stop();
    const Destination destination = co_await move.reach();
    // Listed anew for each function, so that one which appears during the earlier deployments is
    // still noticed.
    const Json listed = co_await move.promptly(destination.client.get(url_of(run) + "/functions"));
    if (!listed.is_array()) throw Error("Hosted function inventory unavailable");
    const auto there = std::ranges::find_if(listed, is(name));
    const auto deployed = std::ranges::find_if(run.deployed_functions, is(name));
    // Deployed by an earlier attempt. It's skipped if the listing still shows that version, and is
    // an error if it's gone or differs.
    if (deployed != run.deployed_functions.end()) {
      if (there == listed.end() || !is_same_version(*there, *deployed))
        throw Error("Deployed function changed since its checkpoint");
      continue;
    }
    // Also stops here if an earlier upload arrived without its receipt being saved, since nothing
    // proves whose function that is.
    if (there != listed.end()) throw named_error("function_appeared", "; it will not be replaced");
    const Json function = co_await projects::unpack_function(*worker, captured, name);
    check_function(name, function);
    // Names the function in doubt from here until its receipt is saved.
    run.function_intent = name;
    co_await move.save();
    std::optional<Json> receipt;
    if (const auto failure =
            co_await outcome(store(deploy(destination.client, url_of(run), name, function), receipt))) {
      if (failure->code() == "refused") run.function_intent.reset();
      throw *failure;
    }
    // The receipt goes in and the intent goes out with one save, so no saved state lacks both.
    run.deployed_functions.push_back(std::move(*receipt));
    run.function_intent.reset();
    co_await move.save();
  }
  run.note_verified(
      "Selected function source deployments and JWT settings accepted; application invocation tests remain "
      "on the cutover checklist.");
}

}  // namespace kivo::moves
