import { expect, it } from "vitest";
import { expressionsIn, isSlow } from "./expressions/slow-expressions.js";

const LIMIT_MS = 1_200_000;

/** Expressions whose time grows with the square of the text's length, but which never read a long text. */
const ACCEPTED: readonly [file: string, expression: RegExp, reads: string][] = [
  [
    "common/cowork/chip-input-files.ts",
    /(?:[A-Za-z]:)?[\\/](?:[^\n"]*[\\/])?chip-runs[\\/][^\\/\s]+[\\/]input[\\/]/g,
    "a run's request, in the page alone",
  ],
  ["common/cowork/cowork-project.ts", /[^/\\]*$/, "the path of a project"],
  ["common/designs/object-key.ts", /\/+$/, "an address in the settings"],
  ["common/designs/slugs.ts", /-+$/, "a name that was cut before"],
  [
    "server/agents/agent/agent-models.ts",
    /^\s*(?:[*•]\s+)?([\w.:/[\]=,-]+)\s+-\s+(.+?)(?:\s+\((?:current|default)[^)]*\))*\s*$/,
    "what an agent lists",
  ],
  ["server/agents/agent/browser-reset.ts", /^\s*(\d+)\s+(\d+)\s+(.+?)\s*$/, "what ps prints"],
  ["server/agents/agent/browser-reset.ts", /--user-data-dir=\S*chrome-devtools-mcp/i, "what ps prints"],
  ["server/agents/agent/mcp-discovery.ts", /^(.+?):\s+.+\s-\s/, "what Claude lists"],
  ["server/agents/agent/mcp-entries.ts", /@.*$/, "the names of the program's own tools"],
  ["server/agents/agent/structured-call.ts", /\s*\n\s*/g, "the program's own prompts"],
  ["server/agents/agent/versions.ts", /\d+\.\d+\.\d+(?:-[0-9A-Za-z.]+)?/, "what an agent says of itself"],
  ["server/agents/git/git-log.ts", /^(.+?)\|(\s*\d+.*)$/, "the path of a file"],
  ["server/agents/worktrees/made-by-tools.ts", /([^/]+)\/$/, "the path of a folder"],
  ["server/agents/memory/conflict-copies.ts", /^.+\.conflict\..+\.[a-z0-9]+$/i, "the name of a file"],
  ["server/agents/terminal/screen-prompt.ts", /\s*│?\s*$/, "a row of a terminal"],
  ["server/api/machine/dependencies/probe.ts", /^\s*Command: *(.*?)\s*$/m, "what Claude says of a server"],
  ["server/api/machine/dependencies/windows-path.ts", /[\\/]+$/, "a folder of the search path"],
  ["server/boot/focus-services.ts", /\/+$/, "the path of a folder"],
  [
    "server/boot/migrations/migrate-data-dir.ts",
    /^gitdir: (.+)[/\\]\.git[/\\]worktrees[/\\][^/\\]+\s*$/,
    "a path that git wrote",
  ],
  ["server/cloud/identity/claim-credentials.ts", /\/+$/, "an address of the organization"],
  ["server/cloud/identity/organization-switcher.ts", /\/+$/, "an address in the settings"],
  ["server/cowork/ads/pages.ts", /\/+$/, "an address in the settings"],
  ["server/cowork/seo/archived-copy.ts", /\/+$/, "an address in the settings"],
  [
    "server/cowork/seo/scripts/scripts.ts",
    /first pass:.*?(\d+)\s+status-0/,
    "what the program's script prints",
  ],
  ["server/focus/cards/focus-worktree.ts", /-+$/, "a name that was cut before"],
  ["server/focus/chats/local-model.ts", /\/+$/, "an address in the settings"],
  ["server/focus/search/search-regex.ts", /^(?:[+*]|\{\d+,?\d*\})/, "what its user searches for"],
  ["server/http/routes/web-ui.ts", /^\/assets\/.*\.[0-9a-f]{8,}\./, "the address of a request"],
  ["server/sites/publish/publish-preview.ts", /\/+$/, "an address that the program made"],
  [
    "server/sites/repo/design-clone.ts",
    /pathspec '([\s\S]*)' did not match any files/,
    "what git says of a path",
  ],
  [
    "server/store/trust/git-scan/local-remotes.ts",
    /^.*\/(?:proc|dev)\/.*\/cwd(?=\/|$)/s,
    "an address of at most 4,096 characters",
  ],
];

it("recognises an expression that could block the server with a long text", () => {
  const slow = [
    /\/+$/,
    /<([^>]*)>/,
    /^\s*url/m,
    /(?:a+)+b/,
    /^On (?=[^\n]*\n?[^\n]*@)/m,
    /<link\b[^>]*\brel/i,
    /\bx.*y/,
    /^\s+|\s+$/g,
  ];
  const sound = [/\/$/, /<([^<>]*)>/, /^[ \t]*url/m, /(?<!a)a+b/, /^On [^\n]{1,300}@/gm, /"[^"]*"/g, /^x.*y/];
  expect(slow.filter((expression) => !isSlow(expression))).toEqual([]);
  expect(sound.filter(isSlow)).toEqual([]);
});

/**
 * A mail, a folder or a page with one long line could block the server, and all terminals with it. If a new expression
 * fails here, change it. Use `withoutEnd` to remove something from the end of a text. Exclude the opening character
 * from the text that follows it, as in `<[^<>]+>`. With the flag m, write `[ \t]` instead of `\s` after "^". If the
 * expression only reads short texts that don't come from outside, add it to the list.
 */
it("has no expression that a long text could make slow", { timeout: LIMIT_MS }, () => {
  const nameOf = (file: string, expression: RegExp) => `${file} ${expression}`;
  const left = new Set(ACCEPTED.map(([file, expression]) => nameOf(file, expression)));
  const found = [...expressionsIn("common"), ...expressionsIn("server")].map(({ file, expression }) => ({
    name: nameOf(file, expression),
    expression,
  }));
  const slow = found.filter(({ name, expression }) => !left.has(name) && isSlow(expression));
  expect(slow.map(({ name }) => name)).toEqual([]);
  const names = new Set(found.map(({ name }) => name));
  expect([...left].filter((name) => !names.has(name))).toEqual([]);
});
