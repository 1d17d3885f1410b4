import { expect, it } from "vitest";
import { caretAfterChange } from "./caret-after-change.js";

const story = (name: string, text = "") => `## ${name}\n- As a user, I can:\n${text}\n- Done when:\n`;

it.each([
  ["between two changes", "First\nMine |\nLast", "First, theirs\nMine |\nLast, theirs"],
  [
    "in one of several like parts",
    `${story("A")}${story("B", "|")}${story("C")}`,
    `Intro\n\n${story("A")}${story("B", "|")}${story("C")}`,
  ],
  [
    "in like parts between two changes",
    `${story("A")}${story("A", "|")}${story("A")}End`,
    `Intro\n\n${story("A")}${story("A", "|")}${story("A")}The end`,
  ],
  ["behind a new line", "One\n|Mine\nLast", "One\nTheirs\n|Mine\nLast"],
  ["at the end, where others add lines too", "One\nTwo\n|", "One\nTwo\nTheirs\n|"],
  ["before what others add", "Mine|", "Mine|\n\nA note"],
  ["in a line that others correct", "Teh shop opens| at nien", "The shop opens| at nine"],
  [
    "in a corrected line that has moved",
    "Intro\nTeh shop| opens\nEnd",
    "More\nIntro\nThe shop| opens\nThe end",
  ],
  ["in a line that is gone", "One\nTwo|\nThree", "One\nThr|ee"],
  ["in a text that is gone", "One|", "|"],
])("keeps the caret %s", (_, old, now) => {
  const plain = (text: string) => text.replace("|", "");
  const caret = caretAfterChange(plain(old), plain(now), old.indexOf("|"));
  expect(`${plain(now).slice(0, caret)}|${plain(now).slice(caret)}`).toBe(now);
});
