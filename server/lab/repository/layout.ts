export interface BlueprintNames {
  md: string;
  json: string;
  /** The folder with the blueprint's images. `UNNAMED_LEGACY_SET` has none. */
  assetsDir?: string;
}

export function blueprintNames(slug: string) {
  return { md: `${slug}.md`, json: `${slug}.json`, assetsDir: `${slug}.assets` };
}

/**
 * In the old layout, the files were directly in the project's folder. The first blueprint had these names without a
 * slug.
 */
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
