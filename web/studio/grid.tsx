// A table that stays quick with hundreds of thousands of rows, since it draws only those in view.
import {
  memo,
  useEffect,
  useId,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  type ClipboardEvent,
  type KeyboardEvent,
  type MouseEvent,
} from "react";
import { Copy, Dialog, Icon, sizeText } from "../shared/parts/parts";
import { useLatest } from "../shared/parts/tasks";
import { csvOf, textOf, type Row } from "./database";

export interface GridColumn {
  member: string; // of each row
  title: string;
  icon?: "key" | "refers";
  hint?: string;
  isNumber?: boolean;
  lead?: { title: string; address: (row: Row) => string | null }; // from a cell to what it refers to
  order?: "ascending" | "descending";
}

interface GridProps {
  label: string;
  columns: GridColumn[];
  rows: Row[];
  editable?: boolean;
  onSort?: (column: number) => void;
  onOpen: (row: number, column: number) => void; // column -1: the whole row
  onSelect?: (first: number, last: number) => void; // the rows that are chosen, with Shift several
}

const height = 30; // of a row, as in studio.css
export const most = 500_000; // browsers can't scroll further than some millions of pixels
const longest = 400; // characters of a value that are shown
export const readable = 100_000; // those of a text that browsers lay out in a moment

interface LineProps {
  id: string;
  index: number;
  row: Row;
  columns: GridColumn[];
  chosen: boolean;
  active: number; // column, if it is in this row
  editable?: boolean;
}

const Line = memo(({ id, index, row, columns, chosen, active, editable }: LineProps) => (
  <div role="row" aria-rowindex={index + 2} data-row={index} className={chosen ? "row active" : "row"}>
    <div role="rowheader" data-column={-1}>
      {editable ? (
        <>
          <Icon name="edit" />
          <span className="unseen">Edit</span>
        </>
      ) : (
        index + 1
      )}
    </div>
    {columns.map(({ member, isNumber, lead }, column) => {
      const text = textOf(row[member]);
      const address = lead?.address(row);
      return (
        <div
          key={column}
          id={`${id}${index}.${column}`}
          role="gridcell"
          data-column={column}
          aria-selected={column === active}
          className={text === null ? "null" : isNumber ? "number" : undefined}
        >
          {address && (
            <a href={address} tabIndex={-1} title={lead!.title}>
              <Icon name="refers" />
              <span className="unseen">{lead!.title}</span>
            </a>
          )}
          {text === null ? "null" : text.slice(0, longest).replace(/\r?\n/g, " ")}
        </div>
      );
    })}
  </div>
));

export function Grid({ label, columns, rows, editable, onSort, onOpen, onSelect }: GridProps) {
  const id = useId();
  const box = useRef<HTMLDivElement>(null);
  const [view, setView] = useState({ first: 0, count: 0 });
  const [active, setActive] = useState({ row: 0, column: 0, from: 0 }); // rows are chosen from there on
  const moved = useRef(false); // by the keyboard, so that the place has to come into view
  const count = Math.min(rows.length, most);

  const look = () => {
    const { scrollTop, clientHeight } = box.current!;
    const next = { first: Math.floor(scrollTop / height), count: Math.ceil(clientHeight / height) };
    setView((view) => (view.first === next.first && view.count === next.count ? view : next));
  };
  useLayoutEffect(() => {
    const size = new ResizeObserver(look);
    size.observe(box.current!);
    return () => size.disconnect();
  }, []);
  useEffect(() => {
    if (document.activeElement?.matches(".side a:focus-visible")) box.current!.focus(); // chosen by the keyboard
  }, []);

  useLayoutEffect(() => {
    if (!moved.current) return;
    moved.current = false;
    const place = document.getElementById(`${id}${active.row}.${active.column}`);
    place?.scrollIntoView({ block: "nearest", inline: "nearest" });
  }, [id, active]);

  const sorts = Boolean(onSort);
  const template = useMemo(() => {
    const step = Math.ceil(rows.length / 200);
    const some = rows.filter((_, index) => index % step === 0 || index === rows.length - 1);
    const room = columns.length > 1 ? 48 : longest; // for a query's plan
    const widths = columns.map(({ member, title, icon, lead }) => {
      const lengths = some.map((row) => (textOf(row[member]) ?? "null").length + (lead ? 3 : 0));
      const widest = Math.max(4, title.length + (icon ? 5 : 2) + (sorts ? 3 : 0), ...lengths);
      return `calc(${Math.min(widest, room)}ch + 1.5rem)`;
    });
    return `${editable ? 2.2 : 1.4 + String(count).length * 0.55}rem ${widths.join(" ")} 1fr`;
  }, [columns, rows, count, editable, sorts]);

  const first = Math.min(active.from, active.row);
  const last = Math.max(active.from, active.row);
  const tell = useLatest((first: number, last: number) => onSelect?.(first, last));
  useEffect(() => tell(first, last), [tell, first, last]);
  const choose = (row: number, column: number, more: boolean) =>
    setActive({ row, column, from: more ? Math.max(0, active.from) : row });
  const go = (row: number, column: number, more: boolean) => {
    const to = {
      row: Math.max(onSort && !more ? -1 : 0, Math.min(row, count - 1)),
      column: Math.max(0, Math.min(column, columns.length - 1)),
    };
    const { scrollTop, clientHeight } = box.current!;
    const top = to.row * height;
    if (to.row >= 0 && top < scrollTop) box.current!.scrollTop = top;
    if (top + 2 * height > scrollTop + clientHeight) box.current!.scrollTop = top + 2 * height - clientHeight;
    look();
    moved.current = true;
    choose(to.row, to.column, more);
  };
  const press = (event: KeyboardEvent) => {
    const { row, column } = active;
    const all = event.ctrlKey || event.metaKey;
    const page = Math.max(1, view.count - 2);
    const ways: Record<string, [row: number, column: number]> = {
      ArrowUp: [all ? 0 : row - 1, column],
      ArrowDown: [all ? count : row + 1, column],
      ArrowLeft: [row, all ? 0 : column - 1],
      ArrowRight: [row, all ? columns.length : column + 1],
      PageUp: [Math.max(0, row - page), column],
      PageDown: [row + page, column],
      Home: [all ? 0 : row, 0],
      End: [all ? count : row, columns.length],
    };
    const way = ways[event.key];
    if (way) go(...way, event.shiftKey);
    else if (event.key !== "Enter") return;
    else if (row < 0) onSort!(column);
    else if (row < count) onOpen(row, column);
    event.preventDefault();
  };

  const placeOf = (event: MouseEvent) => {
    const cell = (event.target as Element).closest<HTMLElement>("[data-column]");
    const row = cell?.closest<HTMLElement>("[data-row]");
    return row && { row: Number(row.dataset.row), column: Number(cell!.dataset.column) };
  };
  const click = (event: MouseEvent) => {
    const place = placeOf(event);
    if (!place) return;
    if (place.row < 0) return onSort?.(place.column);
    choose(place.row, Math.max(0, place.column), event.shiftKey);
    if (place.column < 0 && !event.shiftKey) onOpen(place.row, -1);
  };
  const open = (event: MouseEvent) => {
    const place = placeOf(event);
    if (place && place.row >= 0 && place.column >= 0) onOpen(place.row, place.column);
  };
  const copy = (event: ClipboardEvent) => {
    const column = columns[active.column];
    if (getSelection()?.toString() || active.row < 0 || !column) return;
    const titles = columns.map(({ title }) => title);
    const lines = rows
      .slice(first, last + 1)
      .map((row) => Object.fromEntries(columns.map(({ member, title }) => [title, row[member]])));
    const text =
      first === last
        ? (textOf(rows[active.row]?.[column.member]) ?? "")
        : csvOf({ columns: titles, rows: lines }, "\t");
    event.clipboardData.setData("text/plain", text);
    event.preventDefault();
  };

  const start = Math.max(0, view.first - 8);
  const drawn = rows.slice(start, Math.min(count, view.first + view.count + 8));
  const isDrawn = active.row < 0 || (start <= active.row && active.row < start + drawn.length);
  return (
    <div
      ref={box}
      className="grid wide"
      role="grid"
      aria-label={label}
      aria-rowcount={rows.length + 1}
      aria-colcount={columns.length}
      aria-activedescendant={isDrawn ? `${id}${active.row}.${active.column}` : undefined}
      tabIndex={0}
      style={{ "--columns": template, "--whole": `${(count + 1) * height + 2}px` } as React.CSSProperties}
      onScroll={look}
      onKeyDown={press}
      onMouseDown={(event) => {
        if (!event.shiftKey) return;
        event.preventDefault(); // chooses rows, not letters
        box.current!.focus();
      }}
      onClick={click}
      onDoubleClick={open}
      onCopy={copy}
    >
      <div role="row" className="row titles" aria-rowindex={1} data-row={-1}>
        <div role="columnheader">
          <span className="unseen">{editable ? "Edit" : "Number"}</span>
        </div>
        {columns.map(({ title, icon, hint, order }, column) => (
          <div
            key={column}
            id={`${id}-1.${column}`}
            role="columnheader"
            title={hint}
            data-column={column}
            aria-sort={order}
            className={active.row < 0 && column === active.column ? "active" : undefined}
          >
            {icon && <Icon name={icon} />}
            <span>{title}</span>
            {order && <Icon name={order === "ascending" ? "up" : "down"} />}
          </div>
        ))}
      </div>
      <div role="rowgroup" style={{ height: count * height, paddingTop: start * height }}>
        {drawn.map((row, index) => (
          <Line
            key={start + index}
            id={id}
            index={start + index}
            chosen={first <= start + index && start + index <= last}
            row={row}
            columns={columns}
            active={active.row === start + index ? active.column : -1}
            editable={editable}
          />
        ))}
      </div>
    </div>
  );
}

// A whole value, whose beginning a cell shows.
export function ValueDialog({
  column,
  value,
  onClose,
}: {
  column: string;
  value: unknown;
  onClose: () => void;
}) {
  const text = textOf(value);
  const isObject = typeof value === "object" && value !== null && !text!.startsWith("\\x");
  const shown = text === null ? "null" : isObject ? JSON.stringify(value, null, 2) : text;
  return (
    <Dialog title={column} onClose={onClose}>
      <pre className="whole" tabIndex={0}>
        {shown.slice(0, readable)}
      </pre>
      {shown.length > readable && (
        <p className="hint">This is only its beginning. All of it is copied: {sizeText(text!.length)}.</p>
      )}
      <footer>
        <button onClick={onClose}>Close</button>
        <Copy what="value" text={() => text ?? ""} />
      </footer>
    </Dialog>
  );
}
