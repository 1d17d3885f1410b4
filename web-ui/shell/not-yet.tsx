import { Button } from "../kit/button.js";

interface NotYetProps {
  name: string;
  onBack?: () => void;
  backLabel?: string;
}

/** Stands at the place of a screen that comes later. */
export function NotYet({ name, onBack, backLabel = "Back to the board" }: NotYetProps) {
  return (
    <section className="flex min-h-0 flex-1 flex-col items-center justify-center gap-2 p-6 text-center">
      <h2 className="text-title">{name}</h2>
      <p className="text-muted">This screen is not part of this version yet.</p>
      {onBack && (
        <Button type="button" size="sm" className="mt-2" onClick={onBack}>
          {backLabel}
        </Button>
      )}
    </section>
  );
}
