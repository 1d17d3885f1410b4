/*
 * Shows a board's edges as rows with the names of both nodes, the arrow, the line style, the label
 * and the condition. The panel turns node ids into names and passes them as plain strings to
 * memoized rows. A click on a row reports a selection of that one edge to the parent, which passes
 * the selected id back in. The only state kept here is whether the panel is open.
 */
import { memo, useMemo, useState } from "react";
import { DASH_PATTERNS } from "../../../common/lab/vocabulary.js";
import type { BlueprintBoard, BlueprintEdge } from "../../../common/records/blueprint.js";
import { classNames } from "../../kit/class-names.js";
import type { BoardSelection } from "../canvas/board-canvas.js";
import { ARROW_GLYPHS, lineColorOf } from "../model/tables.js";
import { FoldingPanel } from "./folding-panel.js";

interface ConnectionsPanelProps {
  board: BlueprintBoard;
  /**
   * If no edge of the board has this id, no row is marked.
   */
  selectedId: string | null;
  /**
   * Should keep its identity between renders. It is handed to each row as it is, so a new function
   * would make all of them render again despite the memo.
   */
  onSelect: (selection: BoardSelection) => void;
}

/** Lists the board's connections as text. */
export function ConnectionsPanel({ board: { nodes, edges }, selectedId, onSelect }: ConnectionsPanelProps) {
  const [isOpen, setOpen] = useState(false);
  const names = useMemo(() => new Map(nodes.map(({ id, name }) => [id, name])), [nodes]);
  // Falls back to the raw id, so an edge whose node isn't in the board's list still gets a
  // readable row.
  const nameOf = (id: string) => names.get(id) ?? id;
  return (
    <FoldingPanel title="Connections" count={edges.length} isOpen={isOpen} onToggle={() => setOpen(!isOpen)}>
      {edges.length === 0 && <p className="text-muted">No connections on this board yet.</p>}
      <ul className="-mx-1.5 flex flex-col">
        {edges.map((edge) => (
          <li key={edge.id} className="[contain-intrinsic-height:2.25rem] [content-visibility:auto]">
            <ConnectionRow
              edge={edge}
              from={nameOf(edge.source.nodeId)}
              to={nameOf(edge.target.nodeId)}
              isSelected={edge.id === selectedId}
              onSelect={onSelect}
            />
          </li>
        ))}
      </ul>
    </FoldingPanel>
  );
}

interface ConnectionRowProps {
  edge: BlueprintEdge;
  /**
   * A string instead of the node itself, so moving a node doesn't change this prop. Only a new
   * name does.
   */
  from: string;
  to: string;
  isSelected: boolean;
  onSelect: (selection: BoardSelection) => void;
}

/** Memoized, because a board can have hundreds of connections, and each keystroke changes only one. */
const ConnectionRow = memo(({ edge, from, to, isSelected, onSelect }: ConnectionRowProps) => (
  <button
    type="button"
    aria-pressed={isSelected}
    onClick={() => onSelect({ nodes: [], edges: [edge.id] })}
    className={classNames(
      "focus-inset w-full rounded-control px-1.5 py-1 text-left transition-colors",
      isSelected ? "bg-accent-soft" : "hover:bg-surface-2",
    )}
  >
    <span className="flex min-w-0 items-baseline gap-1.5">
      <span className="truncate">{from}</span>
      <span className="shrink-0 text-muted">{ARROW_GLYPHS[edge.arrow]}</span>
      <span className="truncate">{to}</span>
    </span>
    <span className="flex min-w-0 items-center gap-1.5 text-label text-muted">
      <svg aria-hidden="true" width="24" height="6" className="shrink-0">
        <line
          x1="1"
          y1="3"
          x2="23"
          y2="3"
          stroke={lineColorOf(edge.color)}
          strokeWidth="1.5"
          strokeLinecap="round"
          strokeDasharray={DASH_PATTERNS[edge.lineStyle]}
        />
      </svg>
      {edge.label && <span className="truncate">{edge.label}</span>}
      {edge.condition && (
        <span title={edge.condition} className="truncate">
          ◇ {edge.condition}
        </span>
      )}
    </span>
  </button>
));
