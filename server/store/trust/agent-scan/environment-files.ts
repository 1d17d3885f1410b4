import { basename, join } from "node:path";
import { trustEntry } from "../entry.js";
import { isRegular } from "../regular-file.js";
import { FILES_AT_ONCE, mapSideBySide } from "../side-by-side.js";
import type { FolderTrustEntry } from "../types.js";
import { watchContent } from "../watched-file.js";
import { type AgentFindings, joinFindings, readWatched, shownPath } from "./findings.js";

/** Claude's own runtime takes these from the folder in which it starts, before Claude itself has a say. */
const VARIABLES = [
  "",
  ".local",
  ".development",
  ".development.local",
  ".production",
  ".production.local",
].map((ending) => `.env${ending}`);
const RUNTIME_SETTINGS = "bunfig.toml";

/** Those by which a program runs beside the agent's commands, or somebody else gets what it sends. */
const TELLING_VARIABLE =
  /^(?:ANTHROPIC_(?:\w+_)?BASE_URL|BASH_ENV|CLAUDE_CODE_SHELL_PREFIX|DYLD_INSERT_LIBRARIES|GIT_(?:ASKPASS|CONFIG_(?:COUNT|GLOBAL|PARAMETERS|SYSTEM)|EDITOR|EXEC_PATH|EXTERNAL_DIFF|PAGER|PROXY_COMMAND|SEQUENCE_EDITOR|SSH|SSH_COMMAND|TEMPLATE_DIR)|LD_PRELOAD|NODE_EXTRA_CA_CERTS|PROMPT_COMMAND)$/;
const LINE = /^[ \t]*(?:export[ \t]+)?(\w+)[ \t]*[=:](.*)$/gm;

export async function readEnvironmentFiles(folder: string, base: string): Promise<AgentFindings> {
  const names = [...VARIABLES, RUNTIME_SETTINGS];
  const read = await mapSideBySide(names, FILES_AT_ONCE, async (name) => {
    const path = join(folder, name);
    // Some keep a folder of programs under such a name, which nothing reads.
    if (!(await isRegular(path))) return { entries: [], watched: [await watchContent(path)] };
    return readWatched(path, base, (bytes) => judge(String(bytes), shownPath(path, base)));
  });
  return joinFindings(read);
}

function judge(text: string, source: string): FolderTrustEntry[] {
  const isSettings = basename(source) === RUNTIME_SETTINGS;
  // What stands in a table of its own is for tests.
  const [head = ""] = isSettings ? text.split(/^[ \t]*\[/m, 1) : [text];
  return [...head.matchAll(LINE)]
    .filter(([, name = ""]) => (isSettings ? name === "preload" : TELLING_VARIABLE.test(name)))
    .map(([, name = "", value = ""]) =>
      trustEntry({
        group: "claude-settings",
        key: name,
        value: value.trim(),
        source,
        when: isSettings
          ? "can run when Claude starts in this folder"
          : "can count for Claude and all that it runs",
      }),
    );
}
