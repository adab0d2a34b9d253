/*
 * Turns the facts gathered about a move into what its reader sees: blockers, warnings and a
 * checklist for afterwards. list_blockers() and list_warnings() write each possible finding as a
 * row with its condition, and add() keeps those that apply. add_findings() ties this together and
 * stores the result in the plan. make_checklist() stands apart and goes by the selection alone,
 * with an address and a count.
 */
#include "core/moves/review/findings.h"

#include <algorithm>
#include <tuple>

#include "common/sign_in_providers.h"

namespace kivo::moves {
namespace {

// Pages know a finding by its code, and offer what mends it (web/admin/moves/move_words.ts).
struct Row {
  // Worked out when the row is built. The other fields are filled either way, so they mustn't rely
  // on it being true.
  bool applies;
  std::string code, message;
  // What the finding is about, one entry each; empty if the message says it all.
  std::vector<std::string> objects = {};
};

std::string megabytes(std::uint64_t bytes) {
  // Shifting by 20 bits divides by 1,048,576 and rounds down, so anything below one megabyte shows
  // as "0 MB".
  std::string number = std::to_string(bytes >> 20);
  // Goes from the right, so that a comma put in doesn't shift the places still to come. With
  // 1234567, `at` is 7 and gives "1234,567", then 4 and gives "1,234,567", and 1 ends the loop.
  for (std::size_t at = number.size(); at > 3; at -= 3) number.insert(at - 3, ",");
  return number + " MB";
}

// A new reason why a project can't move joins as a row: here, or in obstacles.sql if it's a thing in the
// database.
std::vector<Row> list_blockers(const Facts& facts, const Plan& plan) {
  // References into the plan, not copies, so the lists are read as add_findings() has shortened
  // them.
  const auto& [chosen, source, target] = std::tie(plan.selection, plan.inventory, plan.target);
  // All rows are built, whether they apply or not. That is why the row for refused objects asks
  // for the rehearsal twice: its list would otherwise be read from a rehearsal that may not exist.
  // In the last two rows the fact is itself the message, and an empty text means that there is
  // nothing to say. The order here is the order in which findings are shown to the plan.
  std::vector<Row> rows = {
      {!target.empty, "target_not_empty",
       "The hosted project isn’t empty. A move overwrites nothing, so it needs a new project."},
      {source.postgres_major > target.postgres_major, "postgres_downgrade",
       "The hosted project has an older PostgreSQL than this one. Upgrade it, or create a new one."},
      {!source.obstacles.empty(), "unsupported_objects",
       "These can’t be moved as they are. Change them, then review the move again.", source.obstacles},
      {chosen.users && !source.unsupported_account_features.empty(), "unsupported_account_state",
       "Some users are protected in ways that can’t be moved.", source.unsupported_account_features},
      {chosen.application_data && !chosen.users && !source.user_references.empty(), "users_required",
       "Rows in these tables belong to users, so the users have to move, too.", source.user_references},
      {chosen.files && !chosen.buckets, "buckets_required", "Files need their buckets."},
      {chosen.files && source.user_owned_files > 0 && !chosen.users, "storage_users_required",
       "Some files belong to users, so the users have to move, too."},
      {chosen.application_data && !source.object_id_references.empty(), "storage_object_ids",
       "These tables refer to files by IDs, which change when the files are moved. Leave the rows of these "
       "tables here, or refer to files by their names.",
       source.object_id_references},
      {chosen.application_data && !chosen.buckets && !source.bucket_references.empty(),
       "buckets_required_by_rows", "Rows in these tables refer to buckets, so the buckets have to move, too.",
       source.bucket_references},
      {facts.free_space < facts.needed_space, "disk_space",
       "The move needs " + megabytes(facts.needed_space) + " of disk space on this computer, and " +
           megabytes(facts.free_space) + " are free. Free up some space, then review the move again."},
      {facts.rehearsal && !facts.rehearsal->refused.empty(), "refused_objects",
       "The hosted database would refuse these, as a rehearsal of the move has shown.",
       facts.rehearsal ? facts.rehearsal->refused : std::vector<std::string>()},
      {!facts.accounts.empty(), "auth_schema", facts.accounts},
      {!facts.auth_settings.empty(), "auth_settings", facts.auth_settings},
  };
  // The name is part of the code, so each function is a finding of its own. Whoever looks for
  // these has to go by the beginning of the code.
  for (const auto& [name, reason] : facts.functions)
    rows.push_back({true,
                    "unsupported_function_" + name,
                    "Voveraze doesn’t take the edge function " + name + ": " + reason,
                    {name}});
  // Gives one finding for each secret, named in the code like the functions above. The message
  // holds the secret's name and not its value.
  for (const std::string& name : facts.local_secrets)
    rows.push_back(
        {true,
         "local_function_secret_" + name,
         "The secret " + name +
             " refers to this computer. Leave it out, and set the right one in the hosted project.",
         {name}});
  return rows;
}

std::vector<Row> list_warnings(const Facts& facts, const Plan& plan) {
  const auto& [chosen, source] = std::tie(plan.selection, plan.inventory);
  // Without a rehearsal the rows read the empty one, so they don't apply and need no test of their
  // own. `none` has a name because `rehearsal` refers to it until the function returns.
  const Rehearsal none = {}, &rehearsal = facts.rehearsal ? *facts.rehearsal : none;
  // The row on missing files compares all files with those that move: with 10 in all and 8 moving
  // it applies, and if files aren't chosen, a single one is enough. The row on space applies
  // exactly when the blocker "disk_space" doesn't, so one of the two is always shown. Definitions
  // written otherwise are mentioned only if nothing was refused, as the comparison would be
  // incomplete.
  return {
      {chosen.users && !chosen.application_data, "missing_profiles",
       "Users move without the rows that belong to them."},
      {chosen.application_data && facts.all_files > (chosen.files ? source.files : 0), "missing_files",
       "Some files stay here. Rows that refer to them will lead nowhere."},
      {chosen.users, "fresh_login", "Users keep their passwords, but have to sign in again."},
      {chosen.files && facts.by_account, "oauth_storage_limit",
       "Voveraze doesn’t say how large a file can be. If you have very large ones, check the hosted "
       "project’s limit first."},
      {chosen.files && source.files > 0, "file_times",
       "Files are created anew in the hosted project, so their dates are those of the move."},
      {!facts.database_settings.empty(), "database_settings",
       "These settings of the database stay here:", facts.database_settings},
      {!facts.owners.empty(), "other_owners",
       "All that arrives belongs to postgres. Where your application relies on one of these owners, run the "
       "statement in the hosted project.",
       facts.owners},
      {!facts.outside_database.empty(), "outside_database",
       "Only the database postgres moves, with the settings that lie in it. Bring these there by hand if "
       "your application needs them.",
       facts.outside_database},
      {facts.free_space >= facts.needed_space, "capture_space",
       "The move takes about " + megabytes(facts.needed_space) + " of disk space on this computer."},
      {rehearsal.refused.empty() && !rehearsal.reworded.empty(), "reworded_definitions",
       "PostgreSQL will write these definitions otherwise in the hosted project, or name them otherwise. "
       "They mean the same.",
       rehearsal.reworded},
      {!rehearsal.rights.refused.empty(), "platform_rights",
       "These rights on the platform’s own tables stay behind, as the hosted project’s owner may not change "
       "them.",
       rehearsal.rights.refused},
      {true, "external_effects",
       "Database functions, triggers and policies move as they are. Check them for URLs and keys that only "
       "work here."},
  };
}

// Takes the rows by value, so their texts can be moved into the findings. It appends, and leaves
// what `findings` holds already.
void add(std::vector<Row> rows, std::vector<Finding>& findings) {
  for (Row& row : rows) {
    if (!row.applies) continue;
    // Needed here as well, since lists from the facts and the rehearsal haven't been through
    // add_findings().
    shorten(row.objects);
    findings.push_back({std::move(row.code), std::move(row.message), std::move(row.objects)});
  }
}

}  // namespace

void add_findings(const Facts& facts, Plan& plan) {
  // A reference, so the lists are shortened in the plan itself.
  Inventory& source = plan.inventory;
  // Has to come before the rows are made, as they copy these lists. Whether a list is empty
  // decides whether its row applies.
  for (auto* list : {&source.user_references, &source.object_id_references, &source.bucket_references,
                     &source.obstacles, &source.unsupported_account_features})
    shorten(*list);
  // Calling add_findings() twice on one plan would give each finding twice, since nothing is
  // cleared first.
  add(list_blockers(facts, plan), plan.blockers);
  add(list_warnings(facts, plan), plan.warnings);
}

std::vector<std::string> make_checklist(const Selection& chosen, const std::string& address,
                                        std::size_t omitted_functions) {
  // These hold for any move. What follows depends on the selection, except for the two sentences
  // at the end.
  std::vector<std::string> list = {
      "Try everything with the hosted project first. Then give your app its URL and keys, which its "
      "dashboard shows.",
      "Check that users see what they should, signed in and not, and that they can open their files.",
      "Set up domains, network restrictions and backups there.",
      "Check that the organization’s plan has enough room for the database and the files."};
  if (chosen.smtp)
    list.push_back("Have the hosted project send you an email. Its mail server may not know it yet.");
  if (!chosen.functions.empty())
    list.push_back("Try the edge functions there. They have other limits, and reach other servers.");
  // With no function left behind, neither this sentence nor the next is added; a single one gets
  // its own wording.
  if (omitted_functions == 1)
    list.push_back("One edge function has stayed here. Deploy it there yourself if you need it.");
  if (omitted_functions > 1)
    list.push_back(std::to_string(omitted_functions) +
                   " edge functions have stayed here. Deploy those there yourself that you need.");
  // Goes through the known providers, so the sentences come in their order and not in that of the
  // selection. A chosen name that isn't among them adds nothing. The address is joined as it is,
  // so it mustn't end with a slash.
  for (const SignInProvider& provider : sign_in_providers)
    if (std::ranges::count(chosen.oauth_providers, provider.name))
      list.push_back("Enter " + address + "/auth/v1/callback at " + std::string(provider.title) +
                     " as a redirect URL, then try to sign in with it.");
  if (chosen.data_tables) list.push_back("Refresh the materialized views there. They have arrived empty.");
  list.push_back("Saved SQL, allowed origins and backups stay here.");
  list.push_back("This project stays here. What has changed in it since it was copied hasn’t moved.");
  return list;
}

}  // namespace kivo::moves
