/*
 * Draws one foldable section per palette group, with its built-in types, the custom types of the
 * same domain and a button for creating another. The groups are sorted for the open board on each
 * render, while the component keeps which are unfolded and which dialog is showing. Clicks on a
 * tile go up through `onAdd`, and creating or deleting a custom type is left to the two dialogs,
 * which get `lab` for that.
 */
import { useState } from "react";
import type { BlueprintDomain } from "../../../common/lab/vocabulary.js";
import type { CustomNodeType } from "../../../common/records/blueprint.js";
import { Icon } from "../../kit/icon.js";
import { toggled } from "../../kit/toggled.js";
import type { PaletteType } from "../model/board-edits.js";
import type { OpenBlueprint } from "../model/open-blueprint.js";
import { PALETTE_GROUPS } from "../model/tables.js";
import { CreateTypeDialog } from "./create-type-dialog.js";
import { DeleteTypeDialog } from "./delete-type-dialog.js";
import { PaletteTile } from "./palette-tile.js";

interface PaletteProps {
  /**
   * Not read here, only handed on to the create and delete dialogs.
   */
  lab: OpenBlueprint;
  /** The group of types that suits the open board. It is listed first, and is open at the start. */
  domain: BlueprintDomain;
  /**
   * The custom types of all domains in one list. Each unfolded group filters out its own.
   */
  customTypes: readonly CustomNodeType[];
  /** Called when the user clicks a type or presses a key on it. The canvas handles types that are dropped on it. */
  onAdd: (type: PaletteType) => void;
}

/** The types that can be added to the board. */
export function Palette({ lab, domain, customTypes, onAdd }: PaletteProps) {
  // The initial value only counts on the first render, so a later change of `domain` has to be
  // applied separately below.
  const [open, setOpen] = useState<readonly BlueprintDomain[]>([domain]);
  // The domain that `open` was last reset for. Comparing it with the prop shows when the user has
  // moved to a board of another domain.
  const [context, setContext] = useState(domain);
  const [creatingIn, setCreatingIn] = useState<BlueprintDomain | null>(null);
  const [deleting, setDeleting] = useState<CustomNodeType | null>(null);
  // Setting state during render makes React render again at once, before the old groups reach the
  // screen. The condition is needed to stop this: after `setContext` the two are equal, so the
  // next pass skips the block. Groups that the user had unfolded by hand are folded again.
  if (domain !== context) {
    setContext(domain);
    setOpen([domain]);
  }
  const toggle = (group: BlueprintDomain) => setOpen(toggled(open, group));
  return (
    <section
      aria-label="Palette"
      data-blueprint-palette=""
      data-help="lab#canvas"
      className="flex w-44 shrink-0 flex-col gap-2 overflow-y-auto border-r border-hairline bg-surface-1 p-2.5"
    >
      {groupsFor(domain).map(({ group, label, types }) => (
        <div key={group}>
          <h3>
            <button
              type="button"
              data-blueprint-palette-group={group}
              aria-expanded={open.includes(group)}
              onClick={() => toggle(group)}
              className="focus-inset flex h-7 w-full items-center gap-1.5 rounded-control px-1 text-label font-medium text-faint transition-colors hover:text-muted"
            >
              <Icon name={open.includes(group) ? "chevron-down" : "chevron-right"} className="size-2.5!" />
              {label}
            </button>
          </h3>
          {open.includes(group) && (
            <ul className="flex flex-col gap-1 pt-1">
              {types.map((type) => (
                <li key={type}>
                  <PaletteTile item={{ type }} onAdd={onAdd} />
                </li>
              ))}
              {customTypes
                .filter((customType) => customType.domain === group)
                .map((customType) => (
                  <li key={customType.id}>
                    <PaletteTile
                      item={{ type: "custom", customType }}
                      onAdd={onAdd}
                      onDelete={() => setDeleting(customType)}
                    />
                  </li>
                ))}
              <li>
                <button
                  type="button"
                  onClick={() => setCreatingIn(group)}
                  className="focus-inset flex h-8 w-full items-center gap-2 rounded-control px-2 text-label text-muted transition-colors hover:bg-surface-2 hover:text-ink"
                >
                  <Icon name="sparkles" className="size-3.5!" />
                  Create custom
                </button>
              </li>
            </ul>
          )}
        </div>
      ))}
      {creatingIn && <CreateTypeDialog lab={lab} domain={creatingIn} onClose={() => setCreatingIn(null)} />}
      {deleting && <DeleteTypeDialog lab={lab} customType={deleting} onClose={() => setDeleting(null)} />}
    </section>
  );
}

/** Sorts the group that suits the board first, then the one that suits every board. */
function groupsFor(domain: BlueprintDomain) {
  // A lower rank comes first. For a board whose own domain is "system", that group gets 0 and all
  // others get 2, so rank 1 isn't used.
  const rank = (group: BlueprintDomain) => (group === domain ? 0 : group === "system" ? 1 : 2);
  // Sorts a copy, because `sort` works in place and would reorder the shared table for later
  // renders. The sort is stable, so groups of equal rank keep their order from the table.
  return [...PALETTE_GROUPS].sort((one, other) => rank(one.group) - rank(other.group));
}
