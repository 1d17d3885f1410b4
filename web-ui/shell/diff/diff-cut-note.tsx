/** Shown above a patch that the server truncated. */
export function DiffCutNote({ truncated }: { truncated: boolean }) {
  if (!truncated) return null;
  return (
    <p role="status" className="shrink-0 border-b border-warn/40 bg-warn/10 px-4 py-1.5 text-label text-ink">
      This diff is larger than 1 MB. Only the first 1 MB is shown.
    </p>
  );
}
