import { useState } from "react";
import { Button } from "../../kit/button.js";
import { DragArea } from "../../kit/drag/drag-area.js";
import { useDragHint } from "../../kit/drag/drag-context.js";
import { DragItem } from "../../kit/drag/drag-item.js";
import { DragList } from "../../kit/drag/drag-list.js";
import { orderAfterDrop } from "../../kit/drag/drag-order.js";
import type { Drop } from "../../kit/drag/drag-store.js";
import { Icon } from "../../kit/icon.js";
import { SurfaceCard } from "../../kit/surface-card.js";
import { Switch } from "../../kit/switch.js";

export const title = "Dragging";

type Columns = Record<string, string[]>;

const start: Columns = {
  Backlog: ["Read the settings once", "One writer for the record", "Name every control", "Cut long names"],
  "In progress": ["Draw the line"],
  Review: [],
};

/** Refuses one card in one column, as an example of a rule. */
const canDrop = (id: string, list: string) => id !== "Cut long names" || list !== "In progress";

export default function Dragging() {
  const [order, setOrder] = useState(Object.keys(start));
  const [columns, setColumns] = useState(start);
  const [isOff, setOff] = useState(false);
  const [event, setEvent] = useState("nothing yet");

  const onDrop = (drop: Drop) => {
    setEvent(`${drop.id}: ${drop.from} → ${drop.list}`);
    if (drop.kind === "column") return setOrder(orderAfterDrop(order, drop.id, drop));
    const left = (columns[drop.from] ?? []).filter((id) => id !== drop.id);
    const without = { ...columns, [drop.from]: left };
    setColumns({ ...without, [drop.list]: orderAfterDrop(without[drop.list] ?? [], drop.id, drop) });
  };
  return (
    <>
      <DragArea onDrop={onDrop} canDrop={canDrop} disabled={isOff}>
        <DragList
          id="board"
          kind="column"
          label="Board"
          axis="horizontal"
          className="flex gap-3 [--drag-gap:0.75rem]"
        >
          {order.map((name) => (
            <DragItem key={name} id={name} label={name} grip="marked" className="w-60">
              <Column
                name={name}
                cards={columns[name] ?? []}
                onOpen={(card) => setEvent(`${card}: opened`)}
              />
            </DragItem>
          ))}
        </DragList>
      </DragArea>
      <div className="flex items-center gap-6">
        <Switch checked={isOff} onChange={setOff} label="Not now, as during a search" />
        <output className="text-muted">{event}</output>
      </div>
    </>
  );
}

function Column(props: { name: string; cards: string[]; onOpen: (card: string) => void }) {
  const hint = useDragHint();
  return (
    <DragList
      id={props.name}
      kind="card"
      label={props.name}
      className="flex h-72 flex-col [--drag-gap:0.5rem] rounded-card border border-hairline bg-surface-1 transition-colors data-over:border-accent"
    >
      <header data-drag-grip="" className="cursor-grab p-3">
        <button
          type="button"
          data-drag-grip=""
          aria-describedby={hint}
          onClick={() => props.onOpen(props.name)}
          className="rounded-control"
        >
          {props.name}
        </button>
      </header>
      <div className="flex min-h-0 flex-1 flex-col gap-2 overflow-y-auto px-3 pt-1.5 pb-3">
        {props.cards.map((card) => (
          <DragItem key={card} id={card} label={card}>
            <SurfaceCard
              tabIndex={0}
              aria-describedby={hint}
              aria-label={card}
              role="group"
              onClick={() => props.onOpen(card)}
              onKeyDown={(event) => event.key === "Enter" && props.onOpen(card)}
              className="flex cursor-pointer items-center justify-between gap-2 p-3"
            >
              <span className="min-w-0 truncate">{card}</span>
              <Button
                variant="icon"
                aria-label={`Open ${card} elsewhere`}
                onClick={(event) => {
                  event.stopPropagation();
                  props.onOpen(`${card} (button)`);
                }}
              >
                <Icon name="menu-dots" />
              </Button>
            </SurfaceCard>
          </DragItem>
        ))}
      </div>
    </DragList>
  );
}
