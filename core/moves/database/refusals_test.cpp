/*
 * Feeds explain_refusals() short scripts with failures written by hand and checks which objects it
 * names and how each sentence starts. The numbers in the failures are lines of the scripts, so a
 * line added to one of them moves all that follow. The last script comes from write_entries(), so
 * both functions have to agree on the form of the comments.
 */
#include "core/moves/database/refusals.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "common/files.h"
#include "common/temporary.h"

namespace kivo::moves {
namespace {

using testing::ElementsAre, testing::IsEmpty, testing::StartsWith;

TEST(Refusals, NameWhatFailsByItself) {
  const Temporary folder;
  files::atomic_write(folder / "script",
                      "-- TOC entry 5 (class 1259 OID 1)\n"
                      "-- Name: notes; Type: TABLE; Schema: public; Owner: -\n"
                      "CREATE TABLE public.notes ();\n"  // 3
                      "-- TOC entry 6 (class 1259 OID 2)\n"
                      "-- Dependencies: 5\n"
                      "-- Name: all notes; Type: VIEW; Schema: public; Owner: -\n"
                      "CREATE VIEW\n"
                      "  public.\"all notes\";\n"  // 8
                      "-- TOC entry 9 (class 0 OID 3)\n"
                      "-- Dependencies: 10\n"
                      "-- Data for Name: parts; Type: TABLE DATA; Schema: own; Owner: -\n"
                      "COPY own.parts FROM stdin;\n"
                      "-- Name: x; Type: TABLE; Schema: y; Owner: -\n"  // a row that looks like a comment
                      "\\.\n"                                           // 14
                      "-- TOC entry 11 (class 1259 OID 4)\n"
                      "-- Dependencies: 12 10\n"
                      "-- Name: parts parts_key; Type: FK CONSTRAINT; Schema: own; Owner: -\n"
                      "ALTER TABLE own.parts ADD;\n");  // 18
  const auto explain = [&](const std::string& said) { return explain_refusals(folder / "script", said); };
  // The view's entry 6 needs the table's entry 5, which failed before it, so only the table is
  // named.
  EXPECT_THAT(explain("psql:a:3: ERROR:  42501\npsql:a:8: ERROR:  42P01\n"),
              ElementsAre(StartsWith("Table public.notes takes rights that only a superuser has")));
  // The rows of entry 9 fail at the end of their COPY and spoil table 10, which the key in entry
  // 11 needs as well. The row that looks like a comment leaves the entry's name alone.
  EXPECT_THAT(explain("psql:a:14: ERROR:  23514\npsql:a:18: ERROR:  23503\n"),
              ElementsAre(StartsWith("Rows of own.parts break a condition")));
  // An unknown code is quoted; a notice and a line of another form are passed over.
  EXPECT_THAT(
      explain("psql:a:8: ERROR:  XX123\npsql:a:8: NOTICE:  00000\nnonsense"),
      ElementsAre(StartsWith("View public.all notes is refused by the hosted database (SQLSTATE XX123)")));

  files::atomic_write(folder / "script",
                      "-- TOC entry 5 (class 0 OID 0)\n"
                      "-- Name: TABLE notes; Type: ACL; Schema: public; Owner: -\n"
                      "GRANT SELECT ON TABLE public.notes TO clerk;\n");
  // The name of an ACL loses its leading TABLE.
  EXPECT_THAT(explain("psql:a:3: ERROR:  42704\n"), ElementsAre(StartsWith("A right on public.notes needs")));

  // What is set for the next table isn't this one's fault.
  files::atomic_write(folder / "script",
                      "-- TOC entry 5 (class 1259 OID 1)\n"
                      "-- Name: notes; Type: TABLE; Schema: public; Owner: -\n"
                      "CREATE TABLE public.notes ();\n\n"
                      "SET default_table_access_method = other;\n");
  EXPECT_THAT(explain("psql:a:5: ERROR:  22023\n"), IsEmpty());

  const std::string script =
      write_entries({"GRANT SELECT ON TABLE a TO anon;", "CREATE POLICY b ON c USING (true);"});
  files::atomic_write(folder / "script", script);
  EXPECT_THAT(explain("psql:b:7: ERROR:  42501\n"),
              ElementsAre(StartsWith("CREATE POLICY b ON c USING takes")));
}

}  // namespace
}  // namespace kivo::moves
