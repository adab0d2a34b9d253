// Where people write: SQL with the project's tables and columns at hand, or another language.
import {
  acceptCompletion,
  autocompletion,
  closeBrackets,
  closeBracketsKeymap,
  closeCompletion,
  completionKeymap,
  ifNotIn,
  selectedCompletion,
  type CompletionContext,
} from "@codemirror/autocomplete";
import { defaultKeymap, history, historyKeymap, indentWithTab } from "@codemirror/commands";
import { PostgreSQL, SQLDialect, sql, type SQLNamespace } from "@codemirror/lang-sql";
import { HighlightStyle, bracketMatching, syntaxHighlighting } from "@codemirror/language";
import { setDiagnostics } from "@codemirror/lint";
import { highlightSelectionMatches, searchKeymap } from "@codemirror/search";
import { Compartment, EditorState, Prec, type Extension } from "@codemirror/state";
import {
  EditorView,
  drawSelection,
  highlightActiveLine,
  highlightSpecialChars,
  keymap,
  lineNumbers,
} from "@codemirror/view";
import { tags } from "@lezer/highlight";
import { useEffect, useRef, useState, type MutableRefObject } from "react";
import { useLatest } from "../shared/parts/tasks";
import { typeOf, useCatalogue, type Table } from "./catalogue";
import { name } from "./database";

// The words that make up statements. The database knows many more, but nearly all of those are names, too.
const dialect = SQLDialect.define({
  ...PostgreSQL.spec,
  keywords:
    "add all alter analyze and any as asc begin between by cascade case cast check collate column comment commit " +
    "concurrently conflict constraint create cross current_date current_timestamp current_user database default " +
    "deferrable delete desc distinct do drop else enable end except exists explain extension false fetch filter " +
    "following for foreign from full function generated grant group having identity if ilike in index inner " +
    "insert intersect into is join key language lateral left like limit materialized merge natural not nothing " +
    "null nulls offset on only or order outer over owner partition policy preceding primary references refresh " +
    "rename replace restrict returning returns revoke right rollback row rows schema security select sequence " +
    "session set setof show similar some table temporary then to trigger truncate type union unique update using " +
    "vacuum values view volatile when where window with",
  builtin:
    "abs age array_agg array_length avg ceil coalesce concat count date_trunc dense_rank extract floor gen_random_uuid " +
    "generate_series greatest json_agg jsonb_agg jsonb_build_object lag lead least left length lower max md5 min now " +
    "nullif random rank regexp_replace replace round row_number split_part string_agg strpos substring sum to_char " +
    "to_date to_timestamp trim unnest upper",
});

const colours = HighlightStyle.define([
  { tag: [tags.keyword, tags.bool, tags.null], color: "var(--accent)", fontWeight: "600" },
  { tag: [tags.string, tags.special(tags.string)], color: "var(--good)" },
  { tag: tags.number, color: "var(--busy)" },
  { tag: [tags.comment, tags.punctuation], color: "var(--soft)" },
  { tag: tags.typeName, color: "var(--accent)" },
]);

const look = EditorView.theme({
  "&": { height: "100%", color: "var(--text)", backgroundColor: "var(--surface)" },
  "&.cm-focused": { outline: "none" }, // the frame has it
  ".cm-scroller": { font: "0.87rem/1.55 var(--code)" },
  ".cm-content": { caretColor: "var(--text)", padding: "0.6rem 0" },
  ".cm-cursor": { borderLeftColor: "var(--text)" },
  ".cm-gutters": { color: "var(--soft)", backgroundColor: "transparent", border: "none" },
  ".cm-activeLine": { backgroundColor: "color-mix(in srgb, var(--accent) 5%, transparent)" },
  "&.cm-focused > .cm-scroller > .cm-selectionLayer .cm-selectionBackground, .cm-selectionBackground": {
    backgroundColor: "color-mix(in srgb, var(--accent) 25%, transparent)",
  },
  ".cm-selectionMatch, &.cm-focused .cm-matchingBracket": {
    backgroundColor: "color-mix(in srgb, var(--accent) 18%, transparent)",
  },
  ".cm-tooltip, .cm-panels": {
    color: "var(--text)",
    backgroundColor: "var(--surface)",
    border: "1px solid var(--line)",
    borderRadius: "8px",
  },
  ".cm-tooltip-autocomplete ul li[aria-selected]": {
    color: "var(--on-accent)",
    backgroundColor: "var(--accent)",
  },
  ".cm-diagnostic-error": { borderLeftColor: "var(--bad)" },
  ".cm-lintRange-error": {
    backgroundImage: "none",
    textDecoration: "underline wavy var(--bad)",
    textUnderlineOffset: "3px",
  },
});

// The columns of all tables that the text names.
const columnsOf = (tables: Table[]) => (context: CompletionContext) => {
  const word = context.matchBefore(/[\w.]*/)!;
  if (word.text.includes(".") || (!word.text && !context.explicit)) return null;
  const words = new Set(context.state.doc.toString().match(/\w+/g));
  const options = tables
    .filter((table) => words.has(table.name))
    .flatMap((table) =>
      table.columns.map((column) => ({
        label: column.name,
        apply: name(column.name),
        detail: `${table.name}, ${typeOf(column)}`,
        boost: 1,
      })),
    );
  return { from: word.from, options, validFor: /^\w*$/ };
};

function languageWith(tables: Table[]) {
  const schema: Record<string, Record<string, SQLNamespace>> = Object.create(null); // any name is possible
  for (const table of tables)
    (schema[table.schema] ??= Object.create(null))[table.name] = table.columns.map((column) => ({
      label: column.name,
      apply: name(column.name),
      detail: typeOf(column),
    }));
  const source = ifNotIn(["String", "LineComment", "BlockComment", "QuotedIdentifier"], columnsOf(tables));
  return [
    sql({ dialect, schema, defaultSchema: "public" }),
    dialect.language.data.of({ autocomplete: source }),
  ];
}

// Enter ends the line where the offered word stands there already.
const leaveWhole = keymap.of([
  {
    key: "Enter",
    run(view) {
      const offered = selectedCompletion(view.state)?.label;
      const { head } = view.state.selection.main;
      if (offered && view.state.sliceDoc(0, head).endsWith(offered)) closeCompletion(view);
      return false;
    },
  },
]);

interface EditorProps {
  view: MutableRefObject<EditorView | null>;
  label: string;
  text: string; // to begin with
  language?: Extension; // in place of SQL
  onChange: (text: string) => void;
  onSelect?: (selects: boolean) => void;
  keys: Record<string, () => void>; // "Mod-Enter"
  focus?: "start" | "end"; // of the text
}

export function Editor({ view, label, text, language: other, ...more }: EditorProps) {
  const place = useRef<HTMLDivElement>(null);
  const now = useRef(more);
  now.current = more;
  const { tables } = useCatalogue();
  const language = useRef(new Compartment());
  const [lines] = useState(() => Math.min(Math.max(text.split("\n").length, 9), 18)); // to begin with

  const begin = useLatest(() => {
    const keys = Object.keys(more.keys).map((key) => ({
      key,
      preventDefault: true,
      run: () => (now.current.keys[key]!(), true),
    }));
    const follow = EditorView.updateListener.of(({ docChanged, selectionSet, state }) => {
      if (docChanged) now.current.onChange(state.doc.toString());
      if (docChanged || selectionSet) now.current.onSelect?.(!state.selection.main.empty);
    });
    const editor = new EditorView({
      parent: place.current!,
      state: EditorState.create({
        doc: text,
        extensions: [
          Prec.highest(leaveWhole),
          keymap.of([
            ...keys,
            { key: "Tab", run: acceptCompletion },
            indentWithTab,
            ...closeBracketsKeymap,
            ...defaultKeymap,
            ...searchKeymap,
            ...historyKeymap,
            ...completionKeymap,
          ]),
          EditorView.contentAttributes.of({
            "aria-label": label,
            "aria-description": "Escape, then Tab leads to the next part of the page",
            tabindex: "0",
          }),
          lineNumbers(),
          highlightSpecialChars(),
          history(),
          drawSelection(),
          bracketMatching(),
          closeBrackets(),
          autocompletion({ icons: false }),
          highlightActiveLine(),
          highlightSelectionMatches(),
          EditorView.lineWrapping,
          syntaxHighlighting(colours),
          look,
          language.current.of(other ?? languageWith([])),
          follow,
        ],
      }),
    });
    view.current = editor;
    if (more.focus === "end") editor.dispatch({ selection: { anchor: editor.state.doc.length } });
    if (more.focus) editor.focus();
    return () => {
      view.current = null;
      editor.destroy();
    };
  });
  useEffect(begin, [begin]);

  useEffect(() => {
    if (other || tables)
      view.current?.dispatch({ effects: language.current.reconfigure(other ?? languageWith(tables!)) });
  }, [view, other, tables]);

  return <div ref={place} className="editor" style={{ height: `${lines * 1.35 + 1.3}rem` }} />;
}

// The selected text, or all where none is, and where it begins: to be run now.
export function takeText(view: EditorView) {
  closeCompletion(view);
  view.dispatch(setDiagnostics(view.state, []));
  const { state } = view;
  const { from, to } = state.selection.main;
  const selected = state.sliceDoc(from, to);
  return selected.trim() ? { sql: selected, start: from } : { sql: state.doc.toString(), start: 0 };
}

// The statements that may change or delete every row of a table, as they don't say which.
export function sweepingIn(sql: string) {
  const statements = dialect.language.parser.parse(sql).topNode.getChildren("Statement");
  const text = ({ from, to }: { from: number; to: number }) => sql.slice(from, to);
  return statements
    .filter((statement) => {
      const words = statement.getChildren("Keyword").map((word) => text(word).toLowerCase());
      return /^(delete|update|with)$/.test(words[0] ?? "") && !words.includes("where");
    })
    .map(text);
}

// Underlines the word at that place, and leads there.
export function markFault(view: EditorView, place: number, message: string) {
  const from = Math.min(place, view.state.doc.length);
  const word = /^(\w+|\S)?/.exec(view.state.sliceDoc(from, from + 100))![0];
  const fault = { from, to: from + word.length, severity: "error" as const, message };
  view.dispatch(setDiagnostics(view.state, [fault]), { effects: EditorView.scrollIntoView(from) });
}
