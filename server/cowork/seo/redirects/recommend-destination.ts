/**
 * Suggests which of several competing destinations fits an address best, by comparing the words in
 * their URLs. These words say little about a page, so they never count as a match.
 */
const IGNORED = new Set([
  ...["p", "c", "product", "products", "category", "learn", "t"],
  ...["the", "a", "and", "for"],
]);

/**
 * Drops segments that are only digits, but keeps digits within a segment: "/p/blue-widget-2000"
 * gives "blue", "widget" and "2000".
 */
function wordsOf(url: string): string[] {
  return url
    .toLowerCase()
    .split("/")
    .filter((segment) => segment !== "" && !/^\d+$/.test(segment))
    .flatMap((segment) => segment.split(/[^a-z0-9]+/))
    .filter((word) => word !== "" && !IGNORED.has(word));
}

/**
 * Returns the destination with a word of the source that no other destination contains. Null if there is none, or if
 * there are several.
 */
export function recommendDestination(
  source: string,
  destinations: readonly string[],
): { destination: string; why: string } | null {
  if (destinations.length < 2) return null;
  const sought = new Set(wordsOf(source));
  const candidates = destinations.map((destination) => ({
    destination,
    shared: [...new Set(wordsOf(destination))].filter((word) => sought.has(word)),
  }));
  const [best, second] = candidates
    .map(({ destination, shared }) => ({
      destination,
      shared,
      unique: shared.filter(
        (word) =>
          !candidates.some((other) => other.destination !== destination && other.shared.includes(word)),
      ),
    }))
    .sort(
      (a, b) =>
        b.unique.length - a.unique.length ||
        b.shared.length - a.shared.length ||
        a.destination.localeCompare(b.destination),
    );
  // The list is sorted by unique words, so the second entry is enough to tell whether another
  // destination has one too. The other sort keys only order entries that tie.
  if (!best || best.unique.length === 0 || (second?.unique.length ?? 0) > 0) return null;
  const words = best.unique.map((word) => `"${word}"`).join(", ");
  return {
    destination: best.destination,
    why: `The source URL contains ${words}, which only this destination matches.`,
  };
}
