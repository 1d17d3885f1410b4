/*
 * Turns the owners found on the board into menu entries that each set one owner filter. The
 * filter, the setter and the counts all arrive in `owners`, so the menu keeps no state of its own
 * and its check mark and trigger text follow from the current filter.
 */
import { DropdownMenu, type MenuItem } from "../../kit/dropdown-menu.js";
import type { OwnerFilter } from "../../shell/card-owner.js";
import type { BoardOwners } from "./use-owner-filter.js";

/**
 * Selects whose cards the board shows. Hidden if only one person has cards, unless the user must be able to remove an
 * earlier filter.
 */
export function OwnerMenu({ owners }: { owners: BoardOwners }) {
  const { filter, choose, counts, unassigned } = owners;
  if (counts.length < 2 && filter.kind === "everyone") return null;
  const item = (label: string, choice: OwnerFilter, isChosen: boolean): MenuItem => ({
    label: isChosen ? `✓ ${label}` : label,
    onSelect: () => choose(choice),
  });
  // Persons are told apart by name alone, and the chosen entry is found the same way. An owner
  // "Ada" with 3 cards gives "Ada (3)", or "✓ Ada (3)" while selected.
  const people = counts.map(({ name, count }) => {
    const isChosen = filter.kind === "person" && filter.name === name;
    return item(`${name} (${count})`, { kind: "person", name }, isChosen);
  });
  const nobodys = item(`Unassigned (${unassigned})`, { kind: "unassigned" }, filter.kind === "unassigned");
  const label = filterLabel(filter);
  return (
    <DropdownMenu
      trigger={<span className="truncate">{`Owner: ${label} ▾`}</span>}
      triggerVariant="ghost"
      triggerTitle={`Owner: ${label}`}
      triggerClassName="max-w-48 shrink!"
      items={[
        item("Mine", { kind: "mine" }, filter.kind === "mine"),
        ...people,
        ...(unassigned > 0 ? [nobodys] : []),
        ...(filter.kind === "everyone" ? [] : [item("Everyone", { kind: "everyone" }, false)]),
      ]}
    />
  );
}

/**
 * There is no default case, so that under strict checks TypeScript reports a new filter kind that
 * has no label here.
 */
function filterLabel(filter: OwnerFilter): string {
  switch (filter.kind) {
    case "everyone":
      return "Everyone";
    case "mine":
      return "Mine";
    case "unassigned":
      return "Unassigned";
    case "person":
      return filter.name;
  }
}
