/** The names of one blueprint's files. */
export interface BlueprintNames {
  md: string;
  json: string;
  /** The folder of its pictures. */
  assetsDir?: string;
}

export function blueprintNames(slug: string) {
  return { md: `${slug}.md`, json: `${slug}.json`, assetsDir: `${slug}.assets` };
}

/** Once the files lay directly in the folder. The first one there had no name of its own. */
export const UNNAMED_LEGACY_SET: BlueprintNames = { md: "SYSTEM-DESIGN.md", json: "system-design.json" };

export function legacyNames(slug: string) {
  return {
    md: `SYSTEM-DESIGN-${slug}.md`,
    json: `system-design-${slug}.json`,
    assetsDir: `SYSTEM-DESIGN-${slug}.assets`,
  };
}

export function boardImageName(boardKey: string): string {
  return `${boardKey}.png`;
}
