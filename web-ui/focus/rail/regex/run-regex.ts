const MAX_MATCHES = 1_000;

export interface RegexMatch {
  start: number;
  end: number;
  text: string;
  /** The text that each group matched. Empty for a group that didn't match. */
  groups: string[];
  named: Record<string, string>;
}

export interface RegexResult {
  error: string | null;
  matches: RegexMatch[];
  /** Whether there are more matches, which were left out. */
  truncated: boolean;
  replaced: string | null;
}

export interface RegexRequest {
  pattern: string;
  flags: string;
  text: string;
  replacement?: string;
}

export function failedRegex(error: string): RegexResult {
  return { error, matches: [], truncated: false, replaced: null };
}

export function runRegex({ pattern, flags, text, replacement }: RegexRequest): RegexResult {
  let expression: RegExp;
  let scan: RegExp;
  try {
    expression = new RegExp(pattern, flags);
    scan = flags.includes("g") ? expression : new RegExp(pattern, `${flags}g`);
  } catch (error) {
    return failedRegex(error instanceof Error ? error.message : String(error));
  }
  const matches: RegexMatch[] = [];
  let truncated = false;
  // An empty match can't cause an endless loop, because `matchAll` then continues at the next character.
  for (const match of text.matchAll(scan)) {
    if (matches.length === MAX_MATCHES) {
      truncated = true;
      break;
    }
    const [found, ...groups] = match;
    matches.push({
      start: match.index,
      end: match.index + found.length,
      text: found,
      groups: groups.map((group) => group ?? ""),
      named: Object.fromEntries(
        Object.entries(match.groups ?? {}).map(([name, value]) => [name, value ?? ""]),
      ),
    });
    if (!expression.global) break;
  }
  return {
    error: null,
    matches,
    truncated,
    replaced: replacement === undefined ? null : text.replace(expression, replacement),
  };
}
