import { TickRow } from "./tick-row.js";

interface NotFoundRowsProps {
  /** Chosen earlier, or by the template that the session began with. */
  names: readonly string[];
  onRemove: (name: string) => void;
}

/** At the top of a list: what is chosen and isn't in it any more can only be taken back. */
export function NotFoundRows({ names, onRemove }: NotFoundRowsProps) {
  return names.map((name) => (
    <TickRow key={name} title={name} isTicked onToggle={() => onRemove(name)}>
      <span className="min-w-0 truncate">{name}</span>
      <span className="ml-auto shrink-0 text-label text-faint">not found here</span>
    </TickRow>
  ));
}
