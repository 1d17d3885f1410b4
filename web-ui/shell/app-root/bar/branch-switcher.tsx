import { type RefObject, useState } from "react";
import { classNames } from "../../../kit/class-names.js";
import { FloatingPanel } from "../../../kit/floating-panel.js";
import { Icon } from "../../../kit/icon.js";
import { Input } from "../../../kit/input.js";
import { returnFocus } from "../../../kit/layer.js";
import { Spinner } from "../../../kit/loading.js";
import { optionForEnter } from "../../../kit/select-options.js";

interface Branch {
  name: string;
  isRemote: boolean;
}

interface BranchSwitcherProps {
  /** Null if no branch is checked out. */
  current: string | null;
  branches: readonly Branch[];
  onOpen: () => void;
  /** Also called if the user selects the current branch. */
  onSelect: (name: string) => void;
  disabled: boolean;
  /**
   * Refers to the button that opens the list, so that the caller can focus it when the notice about a switch
   * disappears.
   */
  button: RefObject<HTMLButtonElement | null>;
  className?: string;
}

export function BranchSwitcher(props: BranchSwitcherProps) {
  const { current, branches, onOpen, onSelect, disabled, button, className } = props;
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <button
        ref={button}
        type="button"
        title="Switch branch"
        aria-haspopup="listbox"
        aria-expanded={isOpen}
        // Don't use `disabled`: choosing a branch gives the button the focus back, and a disabled button would lose it.
        aria-disabled={disabled}
        onClick={() => {
          if (disabled) return;
          if (!isOpen) onOpen();
          setOpen(!isOpen);
        }}
        className={classNames(
          "flex h-7 min-w-0 items-center gap-1.5 rounded-control px-2 text-muted transition-colors hover:bg-surface-2 hover:text-ink",
          className,
        )}
      >
        <Icon name="branch" className="size-3.5!" />
        <span className="min-w-0 truncate font-mono text-label text-ink">{current ?? "No branch"}</span>
        {disabled ? <Spinner className="size-3" /> : <Icon name="chevron-down" className="size-3!" />}
      </button>
      {isOpen && (
        <FloatingPanel trigger={button} onClose={() => setOpen(false)} className="flex w-56 flex-col">
          <BranchList
            current={current}
            branches={branches}
            onPick={(name) => {
              returnFocus(button);
              setOpen(false);
              onSelect(name);
            }}
          />
        </FloatingPanel>
      )}
    </>
  );
}

interface BranchListProps {
  current: string | null;
  branches: readonly Branch[];
  onPick: (name: string) => void;
}

function BranchList({ current, branches, onPick }: BranchListProps) {
  const [filter, setFilter] = useState("");
  const query = filter.trim().toLowerCase();
  const matches = branches.filter(({ name }) => name.toLowerCase().includes(query));
  const local = matches.filter(({ isRemote }) => !isRemote);
  const remote = matches.filter(({ isRemote }) => isRemote);
  const option = ({ name }: Branch) => (
    <BranchOption key={name} name={name} active={name === current} onPick={() => onPick(name)} />
  );
  return (
    <>
      <Input
        autoFocus
        value={filter}
        placeholder="Filter branches..."
        aria-label="Filter branches"
        onChange={(event) => setFilter(event.target.value)}
        onKeyDown={(event) => {
          if (event.key !== "Enter" || event.nativeEvent.isComposing) return;
          event.preventDefault();
          const branch = optionForEnter(matches, ({ name }) => name, filter);
          if (branch) onPick(branch.name);
        }}
        className="h-8! shrink-0"
      />
      <div role="listbox" aria-label="Branches" className="mt-1 max-h-72 min-h-0 overflow-y-auto">
        {local.map(option)}
        {remote.length > 0 && (
          <>
            {local.length > 0 && <hr className="my-1 border-hairline" />}
            <p className="px-2.5 py-1 text-label font-medium text-muted">Remote</p>
            {remote.map(option)}
          </>
        )}
        {matches.length === 0 && (
          <p className="px-2.5 py-1.5 text-muted">{query ? "No matching branch" : "No branches"}</p>
        )}
      </div>
    </>
  );
}

export function BranchOption({
  name,
  active,
  onPick,
}: {
  name: string;
  active: boolean;
  onPick: () => void;
}) {
  return (
    <button
      type="button"
      role="option"
      aria-selected={active}
      data-row=""
      tabIndex={-1}
      title={name}
      onClick={onPick}
      className={classNames(
        "focus-inset flex h-8 w-full items-center gap-2 rounded-control px-2 text-left transition-colors hover:bg-surface-2 focus:bg-surface-2",
        active && "text-accent",
      )}
    >
      <Icon name="check" className={classNames("size-3.5!", !active && "invisible")} />
      <span className="min-w-0 truncate font-mono text-label">{name}</span>
    </button>
  );
}
