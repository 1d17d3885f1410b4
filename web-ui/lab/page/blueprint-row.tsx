/*
 * Draws one blueprint as a list item with its name, open proposals, counts and date. The delete
 * button is a sibling of the large open button, because buttons can't be nested, so a click on it
 * doesn't also open the blueprint. It is transparent until the row is hovered or it gets the focus
 * by keyboard.
 */
import { Badge } from "../../kit/badge.js";
import { counted } from "../../kit/counted.js";
import { Icon } from "../../kit/icon.js";
import { IconButton } from "../../kit/icon-button.js";
import type { RpcOutputs } from "../../kit/rpc.js";
import { dayText } from "../../shell/dates.js";

/**
 * One element of what blueprint.listAll returns, so the row follows the server's type without a
 * second definition.
 */
export type BlueprintSummary = RpcOutputs["blueprint"]["listAll"][number];

interface BlueprintRowProps {
  row: BlueprintSummary;
  onOpen: () => void;
  /**
   * Only asks for the deletion: the list answers with a dialog that has to be confirmed.
   */
  onDelete: () => void;
}

export function BlueprintRow({ row, onOpen, onDelete }: BlueprintRowProps) {
  const { name, boardCount, nodeCount, pendingProposals, updatedAt } = row;
  return (
    <li className="group relative border-b border-hairline last:border-b-0">
      <button
        type="button"
        data-help="lab#blueprints"
        data-blueprint={row.id}
        onClick={onOpen}
        className="focus-inset flex min-h-11 w-full items-center gap-3 py-1.5 pr-12 pl-3.5 text-left transition-colors hover:bg-surface-2"
      >
        <span className="min-w-0 truncate font-medium">{name}</span>
        {pendingProposals > 0 && <Badge tone="review">{counted(pendingProposals, "proposal")}</Badge>}
        <span className="digits ml-auto shrink-0 text-muted">
          {`${counted(boardCount, "board")} · ${counted(nodeCount, "component")}`}
        </span>
        <time dateTime={updatedAt} className="digits w-20 shrink-0 text-right text-label text-faint">
          {dayText(updatedAt)}
        </time>
      </button>
      <IconButton
        label="Delete blueprint"
        size="sm"
        onClick={onDelete}
        className="absolute inset-y-0 right-2 my-auto opacity-0 group-hover:opacity-100 focus-visible:opacity-100"
      >
        <Icon name="trash" />
      </IconButton>
    </li>
  );
}
