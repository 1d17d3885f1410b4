import { expect, it } from "vitest";
import type { FocusSession } from "../../../common/records/focus-session.js";
import { aSession } from "../session.fixture.js";
import { buildFocusFirstPrompt, type SetUpExtras } from "./set-up-lines.js";

const server = { name: "docs", transport: "http", args: [], env: {}, headers: {} } as const;

it.each<[string, Partial<FocusSession>, SetUpExtras, string[]]>([
  ["nothing for an empty session", { name: "\u0007\n" }, {}, []],
  [
    "everything in its order",
    {
      ...{ name: "My\r\nnotes\u0085", color: "red", skills: ["a", "b"], frontloadedContext: " Be kind.\n" },
      ...{ mcpServers: [{ ...server, args: [], env: {}, headers: {} }], detectedMcp: ["mail"] },
    },
    {
      designSkill: "Design.\n\n",
      labBlock: "Boards.",
      adoptedCard: { title: "A", prompt: " Do it ", notes: "n" },
    },
    [
      "/rename My notes",
      "/color red",
      "Load these skills for this session: a, b. Use these MCP servers when relevant: docs, mail.",
      "Design.",
      "Boards.",
      "Be kind.",
      'This session tracks the adopted board card "A".\n\nTask prompt from the card:\nDo it\n\nCard notes:\nn',
    ],
  ],
  ["no word of an empty card", {}, { adoptedCard: { title: "A", prompt: " " } }, []],
  [
    "a card's notes alone",
    {},
    { adoptedCard: { title: "A", prompt: "", notes: "n" } },
    ['This session tracks the adopted board card "A".\n\nCard notes:\nn'],
  ],
  [
    "which of a card's files are missing",
    {},
    { adoptedCard: { title: "A", prompt: "Do it" }, missingFiles: ["logo.png", "b.pdf"] },
    [
      'This session tracks the adopted board card "A".\n\nTask prompt from the card:\nDo it\n\n' +
        "These files of the card are not on this computer: logo.png, b.pdf",
    ],
  ],
])("types %s", (_, fields, extras, lines) => {
  expect(buildFocusFirstPrompt(aSession(fields), extras)).toEqual(lines);
});
