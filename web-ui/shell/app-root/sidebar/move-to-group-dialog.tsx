import { Icon, type IconName } from "../../../kit/icon.js";
import { Modal } from "../../../kit/modal.js";
import { moveBetweenRows } from "../../../kit/move-between-rows.js";
import { pathTo } from "./levels.js";
import type { Group } from "./records.js";

interface MoveToGroupDialogProps {
  title: string;
  folders: readonly Group[];
  /** The ids of the groups that can't be the target, such as the moved group itself. */
  excludedIds: ReadonlySet<string>;
  /** Called with the id of a group, or with null for the top level. */
  onPick: (groupId: string | null) => void;
  onClose: () => void;
}

export function MoveToGroupDialog({ title, folders, excludedIds, onPick, onClose }: MoveToGroupDialogProps) {
  const targets = folders
    .filter(({ id }) => !excludedIds.has(id))
    .map(({ id }) => ({ id, path: pathText(id, folders) }))
    .sort((a, b) => a.path.localeCompare(b.path));
  return (
    // Unlike other dialogs, this one closes on a click outside, because the user hasn't typed anything that could be
    // lost.
    // biome-ignore lint/a11y/noStaticElementInteractions: Escape and the close button do the same.
    <div className="contents" onMouseDown={(event) => isBeside(event.target) && onClose()}>
      <Modal open size="sm" title={title} onClose={onClose} className="max-h-[70vh]!">
        {/* biome-ignore lint/a11y/noStaticElementInteractions: the rows inside handle the keys. */}
        <div onKeyDown={moveBetweenRows} className="-mx-2 flex flex-col">
          <TargetRow icon="home" name="Root (no group)" onPick={() => onPick(null)} />
          {targets.length > 0 && <hr className="my-1 border-hairline" />}
          {targets.map(({ id, path }) => (
            <TargetRow key={id} icon="folder" name={path} onPick={() => onPick(id)} />
          ))}
          {targets.length === 0 && (
            <p className="px-2.5 py-2 text-muted">
              No groups yet. Create one with "+ Group" in the tree view.
            </p>
          )}
        </div>
      </Modal>
    </div>
  );
}

function TargetRow({ icon, name, onPick }: { icon: IconName; name: string; onPick: () => void }) {
  return (
    <button
      type="button"
      data-row=""
      title={name}
      onClick={onPick}
      className="focus-inset flex min-h-8 w-full items-center gap-2 rounded-control px-2.5 text-left transition-colors hover:bg-surface-2"
    >
      <Icon name={icon} className="text-muted" />
      <span className="min-w-0 flex-1 truncate">{name}</span>
    </button>
  );
}

function pathText(id: string, groups: readonly Group[]): string {
  return pathTo(id, groups)
    .map(({ name }) => name)
    .join(" / ");
}

function isBeside(target: EventTarget): boolean {
  return target instanceof Element && !target.closest('[role="dialog"]');
}
