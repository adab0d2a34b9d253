/*
 * Answers requests about a project's saved SQL and its folders, which live together in one JSON
 * store, and hands out the whole store for an export. A request takes the project folder, parses
 * its body and gets the document from known(), which keeps the last one in memory and loads again
 * when the file's mark differs. Looking works on that document directly. A change alters it in
 * memory with its mark taken away, and save() writes it and sets the new mark, so a refusal
 * halfway leads to a fresh load. Refusals travel as exceptions and become replies in
 * serve_content().
 */
#include "clerk/content.h"

#include <sys/stat.h>

#include <algorithm>
#include <ctime>
#include <optional>
#include <tuple>

#include "clerk/entries.h"
#include "clerk/project_folder.h"
#include "common/clock.h"
#include "common/failures.h"
#include "common/files.h"
#include "common/ids.h"
#include "common/numbers.h"
#include "common/record.h"
#include "common/text.h"
#include "common/utf8.h"

namespace kivo::clerk {
namespace {

// The size limit holds for reading and for writing alike, so that whatever is saved can be loaded
// again: 32 << 20 is 33,554,432 bytes. Names are measured in bytes, not characters.
constexpr std::size_t largest_file = 32 << 20, most_entries = 10'000, longest_name = 1024;

// Not a std::exception: serve_content() turns it into a status and an "error" text, while failures
// such as a damaged file pass through as exceptions. Whoever catches std::exception has to catch
// this one separately.
struct Refusal {
  int status;
  std::string message;
};

[[noreturn]] void refuse(const std::string& message, int status = 400) { throw Refusal{status, message}; }

// ------------------------------------------------------------------------------------------ The file

struct Document {
  Entries snippets, folders;

  // Other members in the file don't stop the reading; save() writes just these two.
  static constexpr record::Rules rules = {.unknown = record::Unknown::ignored};
};
BOOST_DESCRIBE_STRUCT(Document, (), (snippets, folders))

const std::string& text_of(const Json& entry, const char* member) {
  // Static, because the function returns a reference. A member that is missing, null or of another
  // type reads as "", which is why a null "folder_id" counts as the top.
  static const std::string none;
  const auto found = entry.find(member);
  return found != entry.end() && found->is_string() ? found->get_ref<const std::string&>() : none;
}

// Reads and checks the whole store. No file means an empty document, so looking at a new project
// creates nothing.
Document load(const std::filesystem::path& file) {
  struct stat status = {};
  if (::lstat(file.c_str(), &status) != 0) {
    if (errno == ENOENT) return {};
    throw Error::system("Cannot look at " + file.string());
  }
  // lstat doesn't follow a link, so a link in the file's place is refused here, wherever it leads.
  if (!S_ISREG(status.st_mode) || std::size_t(status.st_size) > largest_file) refuse("Invalid content store");
  return within("The saved SQL in " + file.string() + " can't be read", [&] {
    auto document = record::from_text<Document>(files::read(file, largest_file));
    for (auto* entries : {&document.snippets, &document.folders})
      for (auto& [id, entry] : *entries) {
        // Entries are looked up by their key but answered with their "id", so the two must agree.
        if (!entry.is_object() || text_of(entry, "id") != id) throw Error("an entry makes no sense");
        if (text_of(entry, "name").empty()) entry["name"] = "Untitled";  // pages go by it
      }
    return document;
  });
}

struct Known {
  Document document;
  std::optional<Mark> mark;  // of the file that holds just this
  Texts snippets, folders;   // as they were written last
};

// The same as long as nobody else changes the file: pages ask for one folder after the other.
Known& known(const std::filesystem::path& file, std::uint64_t project_number) {
  static Known known;
  // The mark is taken before loading: if the file changes in between, the older mark is kept and
  // the next request loads again. Without a file there is no mark, and each request loads the
  // empty document anew.
  const auto now = mark_of(file);
  if (!now || known.mark != now) {
    // Clears the mark, too. If load() throws, nothing half read is taken for the file's content
    // later.
    known = {};  // whose memory the next one takes
    known.document = load(file);
    auto& [snippets, folders] = known.document;
    for (auto* entries : {&snippets, &folders})  // a copied project has another number
      for (auto& [id, entry] : *entries) entry["project_id"] = project_number;
    known.mark = now;
  }
  return known;
}

// Both limits are checked before anything is written, so a refusal leaves the file as it was.
// `changed` is the id of the entry that was set; it is empty after a removal.
void save(const std::filesystem::path& file, Known& known, const std::string& changed) {
  auto& [snippets, folders] = known.document;
  if (snippets.size() + folders.size() > most_entries) refuse("Content limit reached");
  std::string text = "{\"folders\":";
  add_text(text, folders, known.folders, changed);
  text += ",\"snippets\":";
  add_text(text, snippets, known.snippets, changed);
  text += '}';
  if (text.size() > largest_file) refuse("Content store exceeds 32 MiB");
  files::private_dir(file.parent_path());
  files::atomic_write(file, text);
  // Only now do the memory and the file agree again, and the next request can do without loading.
  known.mark = mark_of(file);
}

// ------------------------------------------------------------------------------------------- Checks

const std::string& identifier(const std::string& text) {
  // Gives back its own argument by reference, so the result lives no longer than what was passed
  // in.
  if (!is_uuid(text)) refuse("Invalid content ID");
  return text;
}

void check_name(const Json& entry) {
  const std::string name = text_of(entry, "name");
  // Spaces count for the length but don't make a name: three spaces are refused, and so are 1025
  // letters.
  if (trim(name).empty() || name.size() > longest_name) refuse("A name of 1–1024 bytes is required");
}

// Finds snippets as well as folders. A malformed id is refused with 400, a well-formed one that
// isn't there with 404.
auto& existing(auto& entries, const std::string& id) {
  const auto found = entries.find(identifier(id));
  if (found == entries.end()) refuse(sentence_of("query_gone"), 404);
  return found->second;
}

std::optional<std::string> parameter(const Content& request, const std::string& name) {
  const auto found = request.query.find(name);
  return found == request.query.end() ? std::nullopt : std::optional(found->second);
}

// ------------------------------------------------------------------------------------------- Looking

// All snippets whose name holds what is searched for.
std::vector<const Json*> search(const Document& document, const std::string& wanted) {
  std::vector<const Json*> found;
  for (const auto& [id, snippet] : document.snippets)
    if (wanted.empty() || lower_case(text_of(snippet, "name")).find(wanted) != std::string::npos)
      found.push_back(&snippet);
  return found;
}

std::string searched_name(const Content& request) {
  return lower_case(trim(parameter(request, "name").value_or("")));
}

// 100 unless the request says otherwise; 0 and 1001 are refused rather than brought into range.
std::size_t page_size(const Content& request) {
  const auto given = parameter(request, "limit");
  if (!given) return 100;
  const auto limit = read_signed_number<std::size_t>(*given);
  if (!limit) refuse("Invalid limit");
  if (*limit == 0 || *limit > 1000) refuse("Limit must be 1–1000");
  return *limit;
}

void sort(std::vector<const Json*>& snippets, const Content& request) {
  const std::string member = parameter(request, "sort_by").value_or("inserted_at");
  if (member != "name" && member != "inserted_at") refuse("Invalid sort");
  // The id comes second, so that entries with the same name or the same second keep one fixed
  // order. Paging needs that: a cursor names just one entry and stands for its place.
  std::vector<std::tuple<std::string, std::string, const Json*>> keys;
  for (const Json* snippet : snippets)
    keys.emplace_back(lower_case(text_of(*snippet, member.c_str())), text_of(*snippet, "id"), snippet);
  std::ranges::sort(keys);
  std::ranges::transform(keys, snippets.begin(), [](const auto& key) { return std::get<2>(key); });
  // Newest first by default. Reversing everything turns the order of equal entries around as well;
  // a value other than "desc" means ascending.
  if (parameter(request, "sort_order").value_or("desc") == "desc")
    std::reverse(snippets.begin(), snippets.end());
}

// Whether the entry lies in the folder; "" is the top.
bool lies_in(const Json& entry, const char* member, const std::string& folder) {
  return text_of(entry, member) == folder;
}

// One folder's snippets, or with a name to search for, or `everywhere`, those of all folders. With `folders`
// the snippets come without their texts, beside the folders that lie in this one.
Json list(const Document& document, const Content& request, bool folders) {
  const std::string wanted = searched_name(request);
  std::vector<const Json*> found = search(document, wanted);
  const std::string folder = request.path.size() > 1 ? request.path[1] : "";
  // Called just for its refusal: an unknown folder is a 404, not an empty list.
  if (request.path.size() > 1) existing(document.folders, folder);
  // A search covers all folders, even when the path names one.
  const bool everywhere = !wanted.empty() || parameter(request, "everywhere") == "true";
  const auto visibility = parameter(request, "visibility");
  std::erase_if(found, [&](const Json* snippet) {
    return (!everywhere && !lies_in(*snippet, "folder_id", folder)) ||
           (visibility && text_of(*snippet, "visibility") != *visibility);
  });
  sort(found, request);

  // The cursor is the id of the last entry the page before showed. With a, b, C and a limit of 2,
  // the first page ends with b and hands out its id; the next drops everything up to b and shows
  // C. A cursor that isn't found starts from the beginning. This has to come after filtering and
  // sorting.
  if (const auto cursor = parameter(request, "cursor")) {
    const auto last = std::find_if(found.begin(), found.end(),
                                   [&](const Json* snippet) { return text_of(*snippet, "id") == *cursor; });
    if (last != found.end()) found.erase(found.begin(), last + 1);
  }
  const std::size_t limit = page_size(request);
  Json next = nullptr;
  // A next cursor is given only if something is left over, so a page that is exactly full is the
  // last one.
  if (found.size() > limit) {
    found.resize(limit);
    next = text_of(*found.back(), "id");
  }
  Json snippets = Json::array();
  for (const Json* snippet : found) snippets.push_back(folders ? summary_of(*snippet) : *snippet);
  if (!folders) return {{"data", std::move(snippets)}, {"cursor", next}};

  Json below = Json::array();
  // Folders are neither searched nor paged: each page brings all that lie directly in this one.
  for (const auto& [id, each] : document.folders)
    if (lies_in(each, "parent_id", folder)) below.push_back(each);
  return {{"data", {{"folders", std::move(below)}, {"contents", std::move(snippets)}}}, {"cursor", next}};
}

Json count(const Document& document, const Content& request) {
  // With a name to search for there is one number, otherwise one for each kind. A favorite is
  // counted under its visibility, too.
  if (const std::string wanted = searched_name(request); !wanted.empty())
    return {{"count", search(document, wanted).size()}};
  std::size_t own = 0, shared = 0, favorites = 0;
  for (const auto& [id, snippet] : document.snippets) {
    const std::string& visibility = text_of(snippet, "visibility");
    own += visibility == "user";
    shared += visibility == "project";
    favorites += snippet.value("favorite", Json()) == true;
  }
  return {{"private", own}, {"shared", shared}, {"favorites", favorites}};
}

// ------------------------------------------------------------------------------------------ Changing

std::string now() {
  const std::time_t seconds = unix_seconds();
  std::tm parts = {};
  ::gmtime_r(&seconds, &parts);
  // Always UTC and of the same width, like 2030-01-02T03:04:05+00:00, so that sorting these as
  // texts sorts them by time. That is 25 characters and the closing zero.
  char text[32];
  std::strftime(text, sizeof text, "%FT%T+00:00", &parts);
  return text;
}

// Expects the snippet as it would be stored, after the request's members were merged in. A folder
// must be there already, or null for the top.
void check_snippet(const Json& snippet, const Document& document) {
  check_name(snippet);
  const Json content = snippet.value("content", Json());
  if (text_of(snippet, "type") != "sql" || !content.is_object() ||
      !content.value("sql", Json()).is_string() || text_of(content, "schema_version") != "1.0" ||
      !snippet.value("favorite", Json()).is_boolean())
    refuse("Invalid SQL snippet");
  const std::string visibility = text_of(snippet, "visibility");
  if (visibility != "user" && visibility != "project")
    refuse("Only user and project visibility are supported");
  const Json folder = snippet.value("folder_id", Json());
  if (!folder.is_string() && !folder.is_null()) refuse("Invalid folder ID");
  if (folder.is_string() && !document.folders.contains(folder)) refuse("Folder not found");
}

// Creates or updates, depending on whether the id is known. Only the listed members are taken from
// the body; owner and times are set here.
Json save_snippet(Document& document, const Json& body, std::uint64_t project_number) {
  if (!body.is_object() || !body.value("id", Json()).is_string()) refuse("Content ID required");
  const std::string id = identifier(body["id"]), time = now();
  const Json person = {{"id", 1}, {"username", "admin"}};
  Json snippet = {{"id", id},          {"inserted_at", time},  {"type", "sql"}, {"description", ""},
                  {"favorite", false}, {"folder_id", nullptr}, {"owner_id", 1}, {"visibility", "user"},
                  {"owner", person},   {"updated_by", person}};
  // The stored snippet replaces the defaults as a whole, so {"id": …, "favorite": true} changes
  // the favorite and keeps name, text and "inserted_at". For a new id the same body is refused, as
  // it has no name.
  if (const auto before = document.snippets.find(id); before != document.snippets.end())
    snippet = before->second;
  for (const char* member : {"name", "description", "favorite", "content", "visibility", "folder_id"})
    if (body.contains(member)) snippet[member] = body[member];
  check_snippet(snippet, document);
  snippet["updated_at"] = time;
  snippet["project_id"] = project_number;
  return document.snippets[id] = snippet;
}

// Sets the folder's name, which no other folder has.
void name_folder(Document& document, const std::string& id, const Json& body) {
  // Must come first: it makes sure that the body is an object with a "name", which is read below
  // without asking.
  check_name(body);
  // The folder itself is left out, so it may be given the name it already has. Names are compared
  // exactly, capitals included.
  for (const auto& [other, folder] : document.folders)
    if (other != id && folder.value("name", Json()) == body["name"])
      refuse("Folder name already exists", 409);
  existing(document.folders, id)["name"] = body["name"];
}

Json create_folder(Document& document, const Json& body, std::uint64_t project_number) {
  const std::string id = new_uuid();
  // Put in before it has a name, because name_folder() looks it up by id. If the name is refused,
  // the entry stays in memory until the next request loads the file again.
  document.folders[id] = {
      {"id", id}, {"owner_id", 1}, {"parent_id", nullptr}, {"project_id", project_number}};
  name_folder(document, id, body);
  return document.folders[id];
}

std::vector<std::string> identifiers(const Content& request) {
  const auto list = parameter(request, "ids");
  if (!list) refuse("IDs required");
  std::vector<std::string> ids;
  // An empty part is no id either: a comma at the end refuses the whole request.
  for (const std::string_view id : split(*list, ',')) ids.push_back(identifier(std::string(id)));
  return ids;
}

Json remove(Document& document, const Content& request, bool folders) {
  // All ids are checked before the first is removed. An id that isn't there, or is given twice,
  // does no harm.
  const auto ids = identifiers(request);
  for (const std::string& id : ids) {
    (folders ? document.folders : document.snippets).erase(id);
    // A folder takes the snippets that lie in it along.
    if (folders)
      std::erase_if(document.snippets,
                    [&](const auto& entry) { return lies_in(entry.second, "folder_id", id); });
  }
  return folders ? Json::object() : Json(ids);
}

// No body is the same as {}, as a GET has none.
Json read_body(const std::string& text) try {
  return text.empty() ? Json::object() : json::parse(text);
} catch (const Error&) {
  refuse("Invalid JSON");
}

}  // namespace

Reply<Content> serve_content(const Content& question, const std::string& text) {
  // Held until the return, across reading, changing and writing.
  const Fd taken = take_folder(question.project);
  const std::filesystem::path file = std::filesystem::path(question.project) / "studio/content.json";
  const auto& path = question.path;
  const std::string below = path.empty() ? "" : path[0];
  const bool folders = below == "folders";
  // The length is compared as well, so path[1] is read only where it exists.
  const auto is = [&](const char* method, std::size_t length) {
    return question.method == method && path.size() == length;
  };
  const auto answer = [](const Json& value, int status = 200) -> Reply<Content> {
    return {{status}, json::to_text(value)};
  };
  try {
    const Json body = read_body(text);
    Known& kept = known(file, question.project_number);
    Document& document = kept.document;
    if (is("GET", 0) || (folders && (is("GET", 1) || is("GET", 2))))
      return answer(list(document, question, folders));
    if (is("GET", 1) && below == "count") return answer(count(document, question));
    if (is("GET", 2) && below == "item") return answer(existing(document.snippets, path[1]));

    // From here on the document may differ from the file. If a check or the writing fails, the
    // missing mark makes the next request load what is really on the disk.
    kept.mark.reset();  // until the change is there, too
    int status = 200;
    Json changed;
    if (is("PUT", 0)) {
      changed = save_snippet(document, body, question.project_number);
    } else if (folders && is("POST", 1)) {
      changed = create_folder(document, body, question.project_number);
      status = 201;
    } else if (folders && is("PATCH", 2)) {
      name_folder(document, identifier(path[1]), body);
      changed = document.folders[path[1]];
    } else if (is("DELETE", 0) || (folders && is("DELETE", 1))) {
      changed = remove(document, question, folders);
    } else {
      refuse("Unsupported content method", 405);
    }
    save(file, kept, text_of(changed, "id"));
    return answer(changed, status);
  } catch (const Refusal& refusal) {
    return answer({{"error", refusal.message}}, refusal.status);
  }
}

Reply<AllContent> export_content(const AllContent& question, const std::string& companion) {
  constexpr const char* invalid = "Invalid Studio content store";
  Json all = json::parse(companion);
  // Both lists are there even if the project has saved nothing, and they replace lists of these
  // names in the companion.
  all.update({{"snippets", Json::array()}, {"folders", Json::array()}});
  const Fd taken = take_folder(question.project);
  try {
    // Goes past known(), so the entries keep the project number that stands in the file.
    const Document document = load(std::filesystem::path(question.project) / "studio/content.json");
    for (const auto& [id, snippet] : document.snippets) all["snippets"].push_back(snippet);
    for (const auto& [id, entry] : document.folders) all["folders"].push_back(entry);
  } catch (const Refusal&) {
    throw Error(invalid);
  } catch (const std::exception&) {
    throw Error::because(invalid);
  }
  return {{}, json::to_text(all)};
}

}  // namespace kivo::clerk
