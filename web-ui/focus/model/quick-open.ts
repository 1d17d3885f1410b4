const LIMIT = 50;
const FILE_NAME_BONUS = 1_000;
const WORD_STARTS = "/-_. ";

interface Scored {
  path: string;
  score: number;
}

/** Returns the best matches first. `recent` starts with the file that was opened last. */
export function rankQuickOpen(
  query: string,
  paths: readonly string[],
  recent: readonly string[],
  limit = LIMIT,
): string[] {
  if (query === "") {
    const known = new Set(paths);
    const first = new Set(recent.filter((path) => known.has(path)).slice(0, limit));
    for (const path of paths) {
      if (first.size >= limit) break;
      first.add(path);
    }
    return [...first];
  }
  const bonus = new Map(recent.map((path, index) => [path, (recent.length - index) * 0.001]));
  const wanted = query.toLowerCase();
  const hits = paths.flatMap((path): Scored[] => {
    const score = scoreOf(wanted, path);
    return score === null ? [] : [{ path, score: score + (bonus.get(path) ?? 0) }];
  });
  return best(hits, limit).map(({ path }) => path);
}

/** Filters by score first, because sorting all hits by name takes longer than finding them. */
function best(hits: readonly Scored[], limit: number): Scored[] {
  const scores = hits.map(({ score }) => score).sort((a, b) => b - a);
  const least = scores[limit - 1] ?? Number.NEGATIVE_INFINITY;
  return hits
    .filter(({ score }) => score >= least)
    .sort((a, b) => b.score - a.score || a.path.localeCompare(b.path))
    .slice(0, limit);
}

/**
 * Returns how well a path matches the query. Null if it doesn't contain the query's characters in this order. The query
 * must be in lower case.
 */
export function scoreOf(query: string, path: string): number | null {
  const text = path.toLowerCase();
  const inName = matchScore(query, text, text.lastIndexOf("/") + 1);
  const score = inName === null ? matchScore(query, text, 0) : inName + FILE_NAME_BONUS;
  return score === null ? null : score - 0.01 * path.length;
}

function matchScore(query: string, text: string, from: number): number | null {
  let score = 0;
  let last = -2;
  let next = from;
  for (const character of query) {
    const at = text.indexOf(character, next);
    if (at === -1) return null;
    score += 1;
    if (at === last + 1) score += 5;
    if (at === 0 || WORD_STARTS.includes(text[at - 1] ?? "")) score += 8;
    last = at;
    next = at + 1;
  }
  return score;
}
