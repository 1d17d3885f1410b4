/*
 * Builds the text that an agent gets as its prompt. One function puts the paragraphs of the whole
 * prompt in order. The other describes the result the person chose, and its lines reach the prompt
 * through `resultLines`. Neither reads or writes a file: they only name paths, so the caller has
 * to create the folders before the agent starts.
 */
import { chipOpening } from "../../../../common/cowork/build-your-own.js";
import {
  type ChipResultSpec,
  RESULT_DESTINATIONS,
  RESULT_FORMATS,
  type ResultChoice,
  resultFilePath,
} from "../../../../common/cowork/results.js";
import { isStrictlyInside } from "../registry/capability.js";
import type { SkillEntry } from "./run-folder.js";

export interface RunInstructions {
  label: string;
  guidance: string;
  request: string;
  skills: readonly SkillEntry[];
  /**
   * Null leaves out the paragraph about the brand.
   */
  brandDir: string | null;
  resultLines?: readonly string[];
}

/** Returns the prompt for the agent that runs a chip. */
export function chipRunInstructions(run: RunInstructions): string {
  const { label, guidance, request, skills, brandDir, resultLines = [] } = run;
  // Paragraphs that don't apply are empty strings here and are filtered out at the end, so a new
  // optional paragraph can follow the same pattern. The request comes last, after all the rules.
  const paragraphs = [
    chipOpening(label),
    guidance,
    ...skills.flatMap(({ id, dir, hasSkillMd }) => [
      `The ${id} skill is in ${dir}.`,
      hasSkillMd ? `Read ${dir}/SKILL.md before you start.` : "",
    ]),
    skills.length > 0 ? "Files a SKILL.md mentions are in that skill's folder." : "",
    brandDir
      ? `Your organization's brand and voice are in ${brandDir}. Read voice.md before you write anything, and follow it.`
      : "",
    ...resultLines,
    "Work in the folder you start in. Write .chip-status.md and output/ there, never next to the skills or the brand, which are read-only.",
    "Keep .chip-status.md current as a checklist: - [x] for done, - [~] for what you are doing now, - [ ] for what is next. It is the status the person sees.",
    "Ask the person when you need something. Wait for the answer.",
    "Put what you make under output/.",
    "Never send an email. Save drafts only.",
    `The request:\n${request}`,
  ];
  return paragraphs.filter(Boolean).join("\n\n");
}

/**
 * Tells the agent from where each kind of result can load images. Mail programs and documents drop all other images. We
 * wouldn't notice that, but the client would.
 */
const IMAGES = {
  page: "Put images in as data: URLs or https links; a file next to the page won't show.",
  mail: "Put images in as https links only; mail programs show no others.",
  document: "Put no images in; the document gets the text alone.",
};

/**
 * Without `chipDir`, or with a layout path that leads out of it, the line about the layout is left
 * out and the rest stays the same.
 */
export function resultInstructions(
  { sections, layout }: ChipResultSpec,
  { format, destination }: ResultChoice,
  chipDir: string | undefined,
): string[] {
  const file = resultFilePath(format);
  // Only a page turns into the email itself. A PDF for the same destination is still a file, so it
  // keeps the rule for pages and may use data: URLs.
  const isMailBody = format === "page" && destination === "gmail-draft";
  // A Google document gets the text-only rule whatever its destination. A spreadsheet falls
  // through to the rule for pages, but its instructions below never use it.
  const images = isMailBody ? IMAGES.mail : format === "google-doc" ? IMAGES.document : IMAGES.page;
  return [
    `The person wants the result as ${RESULT_FORMATS[format].phrase}, ${RESULT_DESTINATIONS[destination].phrase}.`,
    format === "google-sheet"
      ? `Write the result as one CSV file at ${file}, with a header row.`
      : `Write the result as one HTML page at ${file}. Use headings, paragraphs, lists and tables. Put no scripts in it. ${images}${isMailBody ? " It becomes the body of an email draft, so keep every style inline." : ""}`,
    ...(sections.length > 0
      ? [
          [
            "The result has these sections, in this order:",
            ...sections.map(({ title, content }, index) => `${index + 1}. ${title}: ${content}`),
          ].join("\n"),
        ]
      : []),
    ...(layout && chipDir && isStrictlyInside(chipDir, layout)
      ? [`Follow the layout in ${chipDir}/${layout}.`]
      : []),
    `The app delivers ${file} when the person asks. Other files under output/ stay in the app.`,
  ];
}
