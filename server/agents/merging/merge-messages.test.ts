import { expect, it } from "vitest";
import { commitRefusedHandBackMessage, conflictHandBackMessage } from "./merge-messages.js";

it.each([
  [
    "files",
    conflictHandBackMessage("b", ["ä.txt", "b c"]),
    "Conflicting files:\n  - ä.txt\n  - b c\n\nThe merge",
  ],
  [
    "no files",
    conflictHandBackMessage("b", []),
    "files:\n  (git did not name the files; run `git merge` again",
  ],
  [
    "unrelated histories",
    conflictHandBackMessage("b", [], { isUnrelated: true }),
    "files:\n  (none: the two have no commit in common",
  ],
  [
    "git's lines",
    commitRefusedHandBackMessage("b", "\n one\ntwo\n"),
    "git said:\n  one\n  two\n\nYour changes",
  ],
  [
    "no reason",
    commitRefusedHandBackMessage("b", " \n"),
    "git said:\n  (git gave no reason; run `git commit`",
  ],
])("tells the agent %s", (_, message, expected) => {
  expect(message).toContain(expected);
});
