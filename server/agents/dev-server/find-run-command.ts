import { answerOf } from "../agent/claude-answer.js";
import { extractJson, runHeadlessClaude } from "../agent/headless-claude.js";

/** How to start a project, as an agent has found out. */
export interface RunCommand {
  command: string;
  expectedUrl: string | null;
  /** The command that installs the project's dependencies. Null if none are missing. */
  install: string | null;
}

const LIMIT_MS = 120_000;
const TOOLS = ["Read", "Glob", "Grep"];
const SYSTEM_PROMPT =
  "You identify how to run a software project locally. You answer with JSON only, never prose.";

/** Asks an agent how to start the project. Null if there is nothing to run. Throws if the agent can't answer. */
export async function findRunCommand(folder: string, signal: AbortSignal): Promise<RunCommand | null> {
  const options = { cwd: folder, tools: TOOLS, signal };
  const run = await runHeadlessClaude(SYSTEM_PROMPT, runCommandPrompt(), LIMIT_MS, options);
  // If the run was stopped, nobody waits for the answer.
  if (signal.aborted) return null;
  return readRunCommand(answerOf(run));
}

export function readRunCommand(answer: string): RunCommand | null {
  const reply = extractJson(answer);
  const text = (value: unknown) => (typeof value === "string" && value.trim()) || null;
  const command = text(reply?.command);
  if (command === null) return null;
  return { command, expectedUrl: text(reply?.expectedUrl), install: text(reply?.install) };
}

export function runCommandPrompt(): string {
  return `Work out how to start this project's local development server.

Inspect the repository and identify the stack, whatever the language: Node, PHP, Python, Ruby, Go, Rust, Elixir, a Makefile, docker compose or anything else. Look at the manifests and scripts (package.json, composer.json, Makefile, Procfile, docker-compose.yml, pyproject.toml, Gemfile, mix.exs, Cargo.toml, README), and prefer whatever the project itself documents as its way to run locally.

Return only a JSON object, without prose or code fences, of this form:
{"command": string|null, "expectedUrl": string|null, "install": string|null}

Rules:
- "command" starts the server and stays in the foreground: not detached, not sent to the background with "&", not wrapped in nohup or a process manager.
- "expectedUrl" is your best guess at the local URL, for example "http://localhost:3000".
- "install" is a one-time install of the dependencies, only when they are clearly missing; otherwise null.
- When the project has no local development server, "command" is null. Never put a build, test or lint command in its place.
`;
}
