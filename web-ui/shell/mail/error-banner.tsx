/**
 * Shows an error that screen readers announce at once, or nothing without a text.
 */
export function ErrorBanner({ text }: { text: string | null }) {
  if (!text) return null;
  return (
    <p
      role="alert"
      className="rounded-control border border-blocked/40 bg-blocked/14 px-3 py-2 text-blocked-badge wrap-anywhere"
    >
      {text}
    </p>
  );
}
