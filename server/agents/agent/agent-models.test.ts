import { expect, it } from "vitest";
import { parseModelList } from "./agent-models.js";

it("finds the models in the agent's output", () => {
  const text = [
    "\u001b[1mAvailable models\u001b[0m",
    "",
    "auto - Auto (current)",
    "gpt-5.2-codex-high - GPT-5.2 Codex High",
    "  sonnet-4.5-thinking - Claude 4.5 Sonnet (Thinking)  (default)",
    "",
    "Tip: use --model <id> to switch.",
  ].join("\r\n");
  expect(parseModelList(text)).toEqual([
    { id: "auto", label: "Auto" },
    { id: "gpt-5.2-codex-high", label: "GPT-5.2 Codex High" },
    { id: "sonnet-4.5-thinking", label: "Claude 4.5 Sonnet (Thinking)" },
  ]);
  expect(parseModelList("No models available for this account.\n")).toEqual([]);
});
