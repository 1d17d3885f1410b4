/** The fields of a blueprint that decide where the library lists it. */
interface ListedBlueprint {
  name: string;
  linkedDir: string;
  updatedAt: string;
}

export interface BlueprintGroup<Row> {
  folder: string;
  rows: Row[];
}

export function foldersOf(rows: readonly ListedBlueprint[]): string[] {
  return [...new Set(rows.map(({ linkedDir }) => linkedDir))].sort((one, other) => one.localeCompare(other));
}

/**
 * Filters the blueprints and groups them by folder. The blueprint that changed last comes first, and so does its
 * folder. An empty `folder` means all folders.
 */
export function groupBlueprints<Row extends ListedBlueprint>(
  rows: readonly Row[],
  filter: { search: string; folder: string },
): BlueprintGroup<Row>[] {
  const words = filter.search.trim().toLowerCase();
  const fits = ({ name, linkedDir }: Row) =>
    (!filter.folder || linkedDir === filter.folder) &&
    [name, linkedDir].some((text) => text.toLowerCase().includes(words));
  const groups = new Map<string, Row[]>();
  const newestFirst = (one: Row, other: Row) =>
    one.updatedAt < other.updatedAt ? 1 : one.updatedAt > other.updatedAt ? -1 : 0;
  for (const row of rows.filter(fits).sort(newestFirst)) {
    groups.set(row.linkedDir, [...(groups.get(row.linkedDir) ?? []), row]);
  }
  return [...groups].map(([folder, rows]) => ({ folder, rows }));
}
