/*
 * Shows the blueprints in sections by folder, narrowed by a search text and a folder, with a form
 * to create one and a dialog to delete one. The parent owns the filter and the id of the last open
 * blueprint, while the state here holds just the open form and the blueprint to delete. Rows from
 * useLibrary feed both the folder choices and the groups. Until rows arrive, a failure or a
 * waiting sign takes their place. An empty library and a filter without matches get separate
 * messages.
 */
import { useEffect, useMemo, useState } from "react";
import { Button } from "../../kit/button.js";
import { EmptyList } from "../../kit/empty-list.js";
import { Failure } from "../../kit/failure.js";
import { isFocusFree } from "../../kit/focus-free.js";
import { ScreenColumn } from "../../kit/screen-column.js";
import { BeginButton, FilterBar, ScreenHeader } from "../../kit/screen-header.js";
import { SearchInput } from "../../kit/search-input.js";
import { optionsOf, Select } from "../../kit/select.js";
import { Delayed, Waiting } from "../../shell/on-demand.js";
import { foldersOf, groupBlueprints } from "../model/blueprint-groups.js";
import { BlueprintRow } from "./blueprint-row.js";
import { DeleteBlueprintDialog } from "./delete-blueprint-dialog.js";
import { NewBlueprintForm } from "./new-blueprint-form.js";
import { useLibrary } from "./use-library.js";

/**
 * Owned by the parent of the list. A change goes out through onFilter as a copy with one field
 * replaced, so the other field survives.
 */
export interface LibraryFilter {
  search: string;
  /** Empty for all folders. */
  folder: string;
}

interface BlueprintListProps {
  filter: LibraryFilter;
  onFilter: (filter: LibraryFilter) => void;
  /** The blueprint that the user had open before. Null if there is none. */
  lastOpen: string | null;
  onOpen: (id: string) => void;
}

export function BlueprintList({ filter, onFilter, lastOpen, onOpen }: BlueprintListProps) {
  const { rows, failure } = useLibrary();
  const [isCreating, setCreating] = useState(false);
  // Null keeps the delete dialog closed. Only the id is stored and the name is looked up in the
  // current rows, so the name turns undefined once the row is gone.
  const [deletedId, setDeletedId] = useState<string | null>(null);
  const folders = useMemo(() => foldersOf(rows ?? []), [rows]);
  // A kept filter can name a folder that no row has any more. With folders "/a" and "/b" and a
  // filter of "/c", this falls back to all folders, so the list doesn't go blank and the Select
  // still has a matching option. The parent's filter isn't changed.
  const folder = folders.includes(filter.folder) ? filter.folder : "";
  // The checked folder comes after the spread, so it overrides the one in the filter.
  const groups = groupBlueprints(rows ?? [], { ...filter, folder });
  // When the user returns to the list, the focus goes to the blueprint that was open.
  useEffect(() => {
    if (lastOpen === null || !isFocusFree()) return;
    // BlueprintRow puts this attribute on its main button. CSS.escape keeps an id with quotes or
    // backslashes from breaking the selector, and a blueprint without a row is skipped.
    document.querySelector<HTMLElement>(`[data-blueprint="${CSS.escape(lastOpen)}"]`)?.focus();
  }, [lastOpen]);
  return (
    <section aria-label="Lab" className="flex min-h-0 flex-1 flex-col">
      <ScreenHeader
        title="Lab"
        action={
          <BeginButton
            data-help="lab#new"
            aria-expanded={isCreating}
            onClick={() => setCreating(!isCreating)}
          >
            New blueprint
          </BeginButton>
        }
      />
      <FilterBar
        search={
          <div data-help="lab#blueprints">
            <SearchInput
              value={filter.search}
              placeholder="Search blueprints"
              aria-label="Search blueprints"
              onChange={(search) => onFilter({ ...filter, search })}
            />
          </div>
        }
      >
        <div data-help="lab#blueprints" className="max-w-72">
          <Select
            value={folder}
            aria-label="Folder"
            onChange={({ target: { value } }) => onFilter({ ...filter, folder: value })}
          >
            <option value="">All folders</option>
            {optionsOf(folders.map((value) => ({ value, label: value })))}
          </Select>
        </div>
      </FilterBar>
      <ScreenColumn width="table">
        {isCreating && (
          <NewBlueprintForm
            onClose={() => setCreating(false)}
            onCreated={(id) => {
              setCreating(false);
              onOpen(id);
            }}
          />
        )}
        {!rows && <Failure>{failure}</Failure>}
        {!rows && !failure && (
          <Delayed>
            <Waiting />
          </Delayed>
        )}
        {rows?.length === 0 && !isCreating && (
          <EmptyList
            action={
              <Button type="button" size="sm" onClick={() => setCreating(true)}>
                New blueprint
              </Button>
            }
          >
            No blueprints yet. New blueprint links one to a project folder.
          </EmptyList>
        )}
        {rows && rows.length > 0 && groups.length === 0 && <EmptyList>No blueprints match.</EmptyList>}
        {groups.map((group) => (
          <section key={group.folder} aria-label={group.folder}>
            <h3 title={group.folder} className="truncate pb-2 font-mono text-label text-muted">
              {group.folder}
            </h3>
            <ul className="overflow-hidden rounded-card border border-hairline bg-surface-1 shadow-card">
              {group.rows.map((row) => (
                <BlueprintRow
                  key={row.id}
                  row={row}
                  onOpen={() => onOpen(row.id)}
                  onDelete={() => setDeletedId(row.id)}
                />
              ))}
            </ul>
          </section>
        ))}
      </ScreenColumn>
      {deletedId !== null && (
        <DeleteBlueprintDialog
          id={deletedId}
          name={rows?.find(({ id }) => id === deletedId)?.name}
          onClose={() => setDeletedId(null)}
        />
      )}
    </section>
  );
}
