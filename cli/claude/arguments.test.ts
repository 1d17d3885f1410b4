/*
 * Checks which words `parseClaudeArgs` accepts, and the sentence it refuses the others with.
 */
import { expect, it } from "vitest";
import { parseClaudeArgs } from "./arguments.js";

// The last of two equal keys wins, only the first "=" splits a word, and blank optional values are
// left out. Repositories keep their order and lose duplicates.
it.each([
  [["name= Fix checkout tax "], { name: "Fix checkout tax" }],
  [
    ["name=a", "name=b", "prompt=x=1, y=2", "project=site"],
    { name: "b", prompt: "x=1, y=2", project: "site" },
  ],
  [["name=a", "prompt= ", "project="], { name: "a" }],
  [["name=a", "repos= app,,api , app"], { name: "a", repos: ["app", "api"] }],
])("reads %j", (words, request) => {
  expect(parseClaudeArgs(words)).toEqual(request);
});

it.each([
  [[], 'name= is required. Example: plenara claude name="Fix checkout tax"'],
  [["name="], 'name= is required. Example: plenara claude name="Fix checkout tax"'],
  [["tax"], 'Expected key=value, got "tax". Example: plenara claude name="Fix checkout tax"'],
  [["title=tax"], 'Unknown argument "title". Use project=, name=, prompt= or repos=.'],
  [["name=a", "repos= , "], "repos= needs at least one repository name. Example: repos=api,app"],
])("refuses %j", (words, sentence) => {
  // `toThrow` with a string accepts any message that contains it.
  expect(() => parseClaudeArgs(words)).toThrow(sentence);
});
