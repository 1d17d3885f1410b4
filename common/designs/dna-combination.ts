/** The elements that a design consists of. The team's next design should use others, so that it looks different. */
export interface DnaCombination {
  hash: string | null;
  selections: string[];
}

/** Reads the elements from a design's `design-dna.yml`. */
export function parseDnaCombination(text: string): DnaCombination {
  const hash = /^[ \t]*(?:combination_hash|dna_hash)[ \t]*:[ \t]*["']?([\w.-]+)/im.exec(text)?.[1] ?? null;
  const selections = new Set<string>();
  for (const [, value = ""] of text.matchAll(/^[ \t-]*selected[ \t]*:(.*)$/gim)) {
    const selection = selectionIn(value);
    if (selection && !/^(?:~|null)$/i.test(selection)) selections.add(selection);
  }
  return { hash, selections: [...selections] };
}

function selectionIn(text: string): string {
  const quoted = /^\s*(["'])(.*?)\1/.exec(text)?.[2];
  return (quoted ?? text.replace(/(?:^|\s)#.*$/, "")).trim();
}
