const MAX_SHOWN = 99;

/** Returns a text such as "3" or "99+". Null if there is nothing to count. */
export function formatNavCount(count: number | null | undefined): string | null {
  if (count == null || !Number.isFinite(count) || count <= 0) return null;
  return count > MAX_SHOWN ? `${MAX_SHOWN}+` : String(Math.trunc(count));
}

/** Shows how many things wait behind an entry. Shows nothing if there are none. */
export function NavCountBadge({ count }: { count: number | null | undefined }) {
  const text = formatNavCount(count);
  if (text === null) return null;
  return (
    <span className="digits inline-flex h-4 min-w-5 shrink-0 items-center justify-center rounded-pill bg-accent px-1 text-[0.625rem] leading-none font-semibold text-accent-ink">
      {text}
    </span>
  );
}
