/** Splits a text at each match of the query. The query is plain text, not a pattern. */
export function splitAtMatches(text: string, query: string): { text: string; isMatch: boolean }[] {
  if (!query) return [{ text, isMatch: false }];
  const pattern = new RegExp(`(${query.replace(/[.*+?^${}()|[\]\\]/g, "\\$&")})`, "gi");
  return text
    .split(pattern)
    .map((part, index) => ({ text: part, isMatch: index % 2 === 1 }))
    .filter((part) => part.text !== "");
}

export function MarkedText({ text, query }: { text: string; query: string }) {
  return splitAtMatches(text, query).map((part, index) =>
    part.isMatch ? (
      // biome-ignore lint/suspicious/noArrayIndexKey: the parts have no id.
      <mark key={index} className="rounded-[2px] bg-warn/30 text-ink">
        {part.text}
      </mark>
    ) : (
      part.text
    ),
  );
}
