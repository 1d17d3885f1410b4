/** What a diff compares the file with. */
export type DiffKind = "unstaged" | "staged" | "turn" | "session" | "branch" | "turnAt";

export type EditorTab =
  | { kind: "file"; path: string }
  | { kind: "diff"; compare: DiffKind; base?: string; path: string }
  | { kind: "commit"; hash: string }
  | { kind: "preview"; url: string };

/** Separates the parts of a key, because no path contains this character. */
const SEPARATOR = "\0";
/**
 * Types don't exist at run time, so parseTabKey checks against this list. A kind missing here
 * would be read back as "unstaged".
 */
const DIFF_KINDS: readonly DiffKind[] = ["unstaged", "staged", "turn", "session", "branch", "turnAt"];

/** Returns the key of a tab. For a file, it is the path. */
export function tabKeyOf(tab: EditorTab): string {
  // The empty first part makes the key start with the separator, which tells it apart from a
  // file's path.
  const join = (...parts: string[]) => ["", ...parts].join(SEPARATOR);
  switch (tab.kind) {
    case "file":
      return tab.path;
    case "diff":
      // A missing base still takes its place as an empty part, so the path stays in the same
      // position.
      return join("diff", tab.compare, tab.base ?? "", tab.path);
    case "commit":
      return join("commit", tab.hash);
    case "preview":
      return join("preview", tab.url);
  }
}

export function parseTabKey(key: string): EditorTab {
  if (!key.startsWith(SEPARATOR)) return { kind: "file", path: key };
  // With "|" as the separator, "|diff|branch|main|src/a.ts" gives the kind "diff", then "branch",
  // "main" and the path as the rest.
  const [, kind, first = "", second = "", ...rest] = key.split(SEPARATOR);
  if (kind === "commit") return { kind, hash: first };
  // Joins the remaining parts again, so an address that contains the separator stays whole.
  const after = (count: number) => key.split(SEPARATOR).slice(count).join(SEPARATOR);
  if (kind === "preview") return { kind, url: after(2) };
  const compare = DIFF_KINDS.find((known) => known === first) ?? "unstaged";
  const path = rest.join(SEPARATOR);
  // Leaves out an empty base, so a diff without one is restored without that field.
  return { kind: "diff", compare, ...(second && { base: second }), path };
}

const labels: Record<DiffKind, (base: string | undefined) => { long: string; short: string }> = {
  unstaged: () => ({ long: "Changes", short: "diff" }),
  staged: () => ({ long: "Staged", short: "staged" }),
  turn: () => ({ long: "Last turn", short: "last turn" }),
  session: () => ({ long: "This session", short: "session" }),
  branch: (base) => ({ long: base ? `Branch (${base})` : "Branch", short: `vs ${base ?? "base"}` }),
  turnAt: (base) => ({ long: `Turn ${base}`, short: `turn ${base}` }),
};

export function tabTitle(tab: EditorTab): { name: string; hint: string } {
  switch (tab.kind) {
    case "file":
      return { name: fileNameOf(tab.path), hint: tab.path };
    case "commit":
      return { name: `commit ${tab.hash.slice(0, 7)}`, hint: `Commit ${tab.hash}` };
    case "preview":
      return { name: `Preview :${portOf(tab.url)}`, hint: tab.url };
    case "diff": {
      const { long, short } = labels[tab.compare](tab.base);
      return { name: `${fileNameOf(tab.path)} · ${short}`, hint: `${tab.path}, ${long}` };
    }
  }
}

export function fileNameOf(path: string): string {
  // Without a slash, lastIndexOf gives -1, so the slice starts at 0 and returns the whole path.
  return path.slice(path.lastIndexOf("/") + 1);
}

/** Returns the folder of a path. Empty for a file in the top folder. */
export function folderOf(path: string): string {
  // Without the lower limit of 0, the -1 for a missing slash would cut off only the last
  // character.
  return path.slice(0, Math.max(0, path.lastIndexOf("/")));
}

function portOf(url: string): string {
  // Empty also if the address uses its scheme's default port.
  return URL.canParse(url) ? new URL(url).port : "";
}

export function isUnder(path: string, folder: string): boolean {
  // The added slash keeps "src2/a.ts" from counting as part of "src".
  return path === folder || path.startsWith(`${folder}/`);
}
