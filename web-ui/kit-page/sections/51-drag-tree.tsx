import { useState } from "react";
import { DragArea } from "../../kit/drag/drag-area.js";
import { useDragHint } from "../../kit/drag/drag-context.js";
import { DragItem } from "../../kit/drag/drag-item.js";
import { DragList } from "../../kit/drag/drag-list.js";
import { orderAfterDrop } from "../../kit/drag/drag-order.js";
import type { Drop } from "../../kit/drag/drag-store.js";

export const title = "Dragging in a tree";

/** The contents of each group, by the group's name. "" is the top level. */
type Tree = Record<string, { groups: string[]; projects: string[] }>;

const start: Tree = {
  "": { groups: ["Clients", "Tools"], projects: ["plenara"] },
  Clients: { groups: ["Old clients"], projects: ["shop", "bakery"] },
  "Old clients": { groups: [], projects: ["museum"] },
  Tools: { groups: [], projects: [] },
};

const kinds = { group: "groups", project: "projects" } as const;

export default function DragTree() {
  const [tree, setTree] = useState(start);
  const onDrop = (drop: Drop) => {
    const part = drop.kind === "group" ? "groups" : "projects";
    const [from, to] = [drop.from, drop.list].map((list) => list.slice(list.indexOf(":") + 1));
    const next = structuredClone(tree);
    const [source, target] = [next[from ?? ""], next[to ?? ""]];
    if (!source || !target) return;
    source[part] = source[part].filter((id) => id !== drop.id);
    target[part] = orderAfterDrop(target[part], drop.id, drop);
    setTree(next);
  };
  // A group can't be moved into itself or into one of its own groups.
  const holds = (group: string, list: string): boolean =>
    list.endsWith(`:${group}`) || !!tree[group]?.groups.some((inner) => holds(inner, list));
  return (
    <DragArea onDrop={onDrop} canDrop={(id, list) => !holds(id, list)}>
      <div className="w-64 [--drag-gap:0px] rounded-card border border-hairline bg-surface-1 p-2">
        <Level parent="" tree={tree} />
      </div>
    </DragArea>
  );
}

function Level({ parent, tree }: { parent: string; tree: Tree }) {
  const level = tree[parent];
  const name = parent || "Top level";
  if (!level) return null;
  return (
    <div className={parent && "ml-3"}>
      {(["group", "project"] as const).map((kind) => (
        <DragList
          key={kind}
          id={`${kind}:${parent}`}
          kind={kind}
          label={name}
          className="flex min-h-1 flex-col rounded-control data-over:bg-accent-soft"
        >
          {level[kinds[kind]].map((id) => (
            <div key={id}>
              <DragItem id={id} label={id}>
                <Row name={id} isGroup={kind === "group"} />
              </DragItem>
              {kind === "group" && <Level parent={id} tree={tree} />}
            </div>
          ))}
        </DragList>
      ))}
    </div>
  );
}

function Row({ name, isGroup }: { name: string; isGroup: boolean }) {
  const hint = useDragHint();
  return (
    <button
      type="button"
      data-drag-grip=""
      aria-describedby={hint}
      className="focus-inset h-8 w-full truncate rounded-control px-2 text-left hover:bg-surface-2"
    >
      {isGroup ? `▸ ${name}` : name}
    </button>
  );
}
