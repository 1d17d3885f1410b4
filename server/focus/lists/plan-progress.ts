/*
 * Finds a plan's title and counts its checkboxes in one pass over the lines. A heading of any
 * level opens a new section, and each checkbox counts for the section opened last.
 */
import { parseHeading } from "./markdown-heading.js";

export interface PlanTask {
  heading: string;
  done: number;
  total: number;
}

export interface PlanProgress {
  title: string | null;
  done: number;
  total: number;
  /** The sections that have checkboxes. */
  tasks: PlanTask[];
}

const FENCE = /^\s*(?:```|~~~)/;
const CHECKBOX = /^\s*(?:[-*+]|\d+[.)])\s+\[([ xX])\]\s/;

/** Counts the checkboxes in a plan, and how many of them are ticked. */
export function planProgress(text: string): PlanProgress {
  let title: string | null = null;
  let isFenced = false;
  const sections: PlanTask[] = [];
  for (const line of text.split("\n")) {
    if (FENCE.test(line)) {
      // The fence lines themselves are skipped too.
      isFenced = !isFenced;
      continue;
    }
    if (isFenced) continue;
    const heading = parseHeading(line);
    if (heading) {
      // The first heading of level 1 gives the title. Later ones only open sections.
      if (heading.level === 1) title ??= heading.text;
      sections.push({ heading: heading.text, done: 0, total: 0 });
      continue;
    }
    const mark = CHECKBOX.exec(line)?.[1];
    if (mark === undefined) continue;
    if (sections.length === 0) sections.push({ heading: "Steps", done: 0, total: 0 });
    const section = sections.at(-1);
    if (!section) continue;
    section.total += 1;
    if (mark !== " ") section.done += 1;
  }
  // Drops sections without checkboxes, such as a title followed directly by the next heading. The
  // totals don't change by this.
  const tasks = sections.filter(({ total }) => total > 0);
  const sum = (key: "done" | "total") => tasks.reduce((all, task) => all + task[key], 0);
  return { title, done: sum("done"), total: sum("total"), tasks };
}
