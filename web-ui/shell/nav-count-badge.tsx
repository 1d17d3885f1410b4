const MAX_SHOWN = 99;

/** "3", "99+"; null for what is no count, or none to speak of. */
export function formatNavCount(count: number | null | undefined): string | null {
  if (count == null || !Number.isFinite(count) || count <= 0) return null;
  return count > MAX_SHOWN ? `${MAX_SHOWN}+` : String(Math.trunc(count));
}

/** How much waits behind an entry. Nothing when nothing does. */
export function NavCountBadge({ count }: { count: number | null | undefined }) {
  const text = formatNavCount(count);
  if (text === null) return null;
  return (
    <span className="digits inline-flex h-4 min-w-5 shrink-0 items-center justify-center rounded-pill bg-accent px-1 text-[0.625rem] leading-none font-semibold text-accent-ink">
      {text}
    </span>
  );
}
