import { appendFileSync, readdirSync } from "node:fs";
import { join } from "node:path";
import type { Sandbox } from "./sandbox.js";

interface Growth {
  answers: number;
  /** Adds this many bytes of tool output, which users never see. */
  toolBytes?: number;
}

const TOOL_BYTES = 200_000;
const CODE =
  'const total = prices.reduce((sum, price) => sum + price, 0);\nconsole.log("The total is", total);';
const TABLE =
  "| Week | Work | Who |\n|---|---|---|\n| 1 | Research | Ann |\n| 2 | Writing | Ben |\n| 3 | Review | Cem |";

/** Returns an answer with tables and code, as agents write them. It ends with its number. */
function answer(number: number): string {
  const parts = [
    `## Step ${number}`,
    "Here is what I found, and **why** it matters for the plan. ".repeat(3),
  ];
  if (number % 3 === 0) parts.push(TABLE);
  if (number % 4 === 0) parts.push(`\`\`\`ts\n${CODE}\n\`\`\``);
  return [...parts, "- first\n- second", `End of answer ${number}.`].join("\n\n");
}

let lines = 0;

function line(role: "user" | "assistant", content: unknown): string {
  const uuid = `long-${++lines}`;
  return `${JSON.stringify({ type: role, uuid, isSidechain: false, message: { role, content } })}\n`;
}

/** Adds answers to the only conversation in a sandbox, as if it had lasted for weeks. */
export function lengthenConversation({ claudeConfigDir }: Sandbox, { answers, toolBytes = 0 }: Growth): void {
  const projects = join(claudeConfigDir, "projects");
  const [file] = readdirSync(projects, { recursive: true, encoding: "utf8" }).filter((name) =>
    name.endsWith(".jsonl"),
  );
  if (!file) throw new Error("No agent has said anything yet.");
  const path = join(projects, file);
  for (let left = toolBytes; left > 0; left -= TOOL_BYTES) {
    appendFileSync(path, line("user", [{ type: "tool_result", content: "x".repeat(TOOL_BYTES) }]));
  }
  const talk = Array.from({ length: answers }, (_, at) => {
    const question = at % 5 === 0 ? line("user", `Question ${at + 1}`) : "";
    return question + line("assistant", [{ type: "text", text: answer(at + 1) }]);
  });
  appendFileSync(path, talk.join(""));
}
