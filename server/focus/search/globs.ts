import { posix } from "node:path";

/** Splits a list such as "*.md, src/{a,b}/**" into globs. A glob without a folder matches at any depth. */
export function splitGlobList(text: string | undefined): string[] {
  const pieces: string[] = [""];
  let depth = 0;
  for (const letter of text ?? "") {
    if (letter === "{") depth += 1;
    if (letter === "}" && depth > 0) depth -= 1;
    if (letter === "," && depth === 0) pieces.push("");
    else pieces.push(`${pieces.pop() ?? ""}${letter}`);
  }
  return pieces
    .map((piece) => piece.trim())
    .filter(Boolean)
    .map((piece) => (piece.includes("/") ? piece.replace(/^\.?\//, "") : `**/${piece}`));
}

/** Adds the contents of folders to a list of globs, because users type "src" for everything in it. */
export function withFolderContents(globs: readonly string[]): string[] {
  return globs.flatMap((glob) =>
    glob.split("/").at(-1)?.includes("*") ? [glob] : [glob, posix.join(glob, "**")],
  );
}

/** Converts a glob to a regular expression for whole relative paths. */
export function globToRegex(glob: string): RegExp {
  let source = "";
  for (let at = 0; at < glob.length; at++) {
    const rest = glob.slice(at);
    if (rest.startsWith("**/")) {
      source += "(?:.*/)?";
      at += 2;
    } else if (rest.startsWith("**")) {
      source += ".*";
      at += 1;
    } else if (rest.startsWith("{") && rest.includes("}")) {
      const end = rest.indexOf("}");
      source += `(?:${rest.slice(1, end).split(",").map(simpleSource).join("|")})`;
      at += end;
    } else source += simpleSource(glob[at] ?? "");
  }
  return new RegExp(`^${source}$`, "s");
}

function simpleSource(text: string): string {
  return text.replace(/[*?]|[^*?]+/g, (piece) =>
    piece === "*" ? "[^/]*" : piece === "?" ? "[^/]" : escapeRegex(piece),
  );
}

export function escapeRegex(text: string): string {
  return text.replace(/[.*+?^${}()|[\]\\/]/g, "\\$&");
}

/** Expands the groups in a glob, such as "{a,b}", because git doesn't support them. */
export function expandBraces(glob: string): string[] {
  const start = glob.indexOf("{");
  if (start < 0) return [glob];
  const alternatives: string[] = [""];
  let depth = 0;
  for (let at = start + 1; at < glob.length; at++) {
    const letter = glob[at] ?? "";
    if (letter === "}" && depth === 0) {
      const [prefix, suffix] = [glob.slice(0, start), glob.slice(at + 1)];
      return alternatives.flatMap((middle) => expandBraces(prefix + middle + suffix));
    }
    if (letter === "{") depth += 1;
    if (letter === "}") depth -= 1;
    if (letter === "," && depth === 0) alternatives.push("");
    else alternatives.push(`${alternatives.pop() ?? ""}${letter}`);
  }
  return [glob];
}
