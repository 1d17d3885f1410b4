import type { SelectOption } from "../../kit/select-options.js";

interface SidebarGroup {
  id: string;
  name: string;
  parentId: string | null;
}

/**
 * Returns the sidebar's groups with their full paths, because groups inside different groups can have the same name.
 */
export function groupOptions(groups: readonly SidebarGroup[]): SelectOption[] {
  const byId = new Map(groups.map((group) => [group.id, group]));
  const pathOf = (group: SidebarGroup) => {
    const way = new Set<SidebarGroup>();
    for (let at: SidebarGroup | undefined = group; at && !way.has(at); at = byId.get(at.parentId ?? "")) {
      way.add(at);
    }
    return [...way]
      .reverse()
      .map(({ name }) => name)
      .join(" / ");
  };
  return groups
    .map((group) => ({ value: group.id, label: pathOf(group) }))
    .sort((a, b) => a.label.localeCompare(b.label));
}
