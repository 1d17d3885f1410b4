import { TickRow } from "./tick-row.js";

interface NotFoundRowsProps {
  /** The entries that were selected earlier, or by the template that the session was created from. */
  names: readonly string[];
  onRemove: (name: string) => void;
}

/** Lists selected entries that no longer exist. The user can only remove them. */
export function NotFoundRows({ names, onRemove }: NotFoundRowsProps) {
  return names.map((name) => (
    <TickRow key={name} title={name} isTicked onToggle={() => onRemove(name)}>
      <span className="min-w-0 truncate">{name}</span>
      <span className="ml-auto shrink-0 text-label text-faint">not found here</span>
    </TickRow>
  ));
}
