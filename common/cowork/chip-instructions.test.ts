import { expect, it } from "vitest";
import { chipGuidance, isTaughtByDescription } from "./chip-instructions.js";

const description = "Put all prices into the result.";

it.each([
  ["a chip with a skill", { hasSkill: true }, ""],
  ["a chip that builds on another one", { dependsOn: [{ id: "audit" }] }, ""],
  ["a chip without either", { hasSkill: false, dependsOn: [] }, description],
  [
    "a document, which shares its skill with all others",
    { dependsOn: [{ id: "project-architect" }] },
    description,
  ],
  ["a chip with guidance of its own", { briefGuidance: "Be brief." }, "Be brief."],
])(
  "gives the agent of %s only instructions that a reviewer has seen or was told about",
  (_, chip, expected) => {
    expect(chipGuidance({ id: "plan", description, ...chip })).toBe(expected);
    expect(isTaughtByDescription({ id: "plan", ...chip })).toBe(expected === description);
  },
);
