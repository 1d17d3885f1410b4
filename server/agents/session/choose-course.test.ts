import { expect, it } from "vitest";
import { chooseCourse, type KnownWork } from "./choose-course.js";

const finished: KnownWork = {
  ...{ conversation: "here", hasMoved: false, isCompleted: false },
  ...{ isPromptChanged: false, isPromptOwed: false, isOwed: false, isTurnOpen: false },
};
const atWork = { isTurnOpen: true };
const changed = { isPromptChanged: true };

it.each<[string, Partial<KnownWork>, string, string, string]>([
  ["has never worked here", { conversation: "gone" }, "new: prompt", "asked", "new: prompt"],
  [
    "was interrupted before it got any text",
    { conversation: "unspoken" },
    "new: prompt",
    "new: owed",
    "new: owed",
  ],
  [
    "was interrupted like that, and its prompt was changed",
    { conversation: "unspoken", ...changed },
    ...(["new: prompt", "new: prompt", "new: prompt"] as const),
  ],
  ["worked in another folder", { hasMoved: true, ...atWork }, "new: prompt", "asked", "same: continue"],
  ["was completed", { isCompleted: true, ...atWork }, "new: prompt", "same: nothing", "same: nothing"],
  ["has another prompt now", { ...changed, ...atWork }, "same: prompt", "same: continue", "same: continue"],
  [
    "has another prompt than it was to be given",
    { ...changed, isPromptOwed: true, isOwed: true },
    ...(["same: prompt", "same: prompt", "same: prompt"] as const),
  ],
  ["was not given all", { isOwed: true, ...atWork }, "same: owed", "same: owed", "same: owed"],
  ["was at work", atWork, "same: continue", "same: continue", "same: continue"],
  ["had finished", {}, "same: continue", "same: nothing", "same: nothing"],
])(
  "after an agent that %s, chooses how a start, a resume and a restart continue",
  (_, known, ...expected) => {
    const courses = (["start", "resume", "restart"] as const).map((action) => {
      const course = chooseCourse({ ...finished, ...known }, action);
      return course ? `${course.isNew ? "new" : "same"}: ${course.says}` : "asked";
    });
    expect(courses).toEqual(expected);
  },
);
