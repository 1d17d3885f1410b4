/*
 * Turns a design brief into the single string that starts an agent's session. Small helpers supply
 * the preface about example files, the opening instructions, the colour rules and the elements to
 * avoid, and the main function puts them in order around the brand inputs and the deliverable for
 * the build type. Optional parts vanish when their input is blank, while required ones print a
 * placeholder. The output directory is worked out once and handed to the parts that name it.
 */
import type { DesignBrief, PaletteIntent } from "../../../common/designs/brief.js";
import { designOutputDir } from "../../../common/designs/slugs.js";
import { oneLine } from "../../../common/one-line.js";
import { BUILD_TYPE_LABELS, deliverables } from "./deliverables.js";

/**
 * Adds to the brief what the caller works out for this one design. `outputSlug` must already be
 * the final folder name, because nothing here checks whether another design has it.
 */
interface SessionPromptInput extends DesignBrief {
  outputSlug: string;
  /** The path to an index of what clients changed in earlier designs. Null if this machine doesn't have it. */
  revisionLibrary?: string | null;
}

/** Returns the prompt for the agent of a new design. */
export function buildDnaSessionPrompt(input: SessionPromptInput): string {
  const { buildType, outputSlug, domain = "", future, recentSelections = [], revisionLibrary } = input;
  // Trimmed here so that a value of only spaces becomes empty and its line is left out below, the
  // same as a missing value.
  const [tone, audience] = [input.tone?.trim(), input.targetAudience?.trim()];
  const out = designOutputDir(outputSlug);
  // Empty entries are dropped after the clean-up, so a list whose entries all come out empty ends
  // as `(none provided)`.
  const competitors = input.competitors.map(oneLine).filter(Boolean);
  // Each item becomes one line, and an empty string a blank line. Optional parts are spread from
  // an array, because an empty array adds nothing, whereas an empty string would leave a gap. The
  // preface is joined to the opening without a separator, so a preface that isn't empty has to end
  // with its own space.
  return [
    examplePreface(input, out) + opening(BUILD_TYPE_LABELS[buildType]),
    "",
    "Brand inputs:",
    `- Domain: ${oneLine(domain) || "(none yet - new brand)"}`,
    `- Brand description: ${orFromFiles(input.brandDescription, input.hasExample)}`,
    `- Brand vision and future: ${orFromFiles(input.brandVision, input.hasExample)}`,
    ...(future?.trim() ? [`- Future direction: ${future.trim()}`] : []),
    ...(tone ? [`- Brand tone/voice: ${tone}`] : []),
    ...(audience ? [`- Target audience: ${audience}`] : []),
    ...brandPaletteInstructions(input.paletteIntent, domain.trim() !== "", input.hasExample),
    "Competitor sites to differentiate from:",
    ...(competitors.length > 0 ? competitors.map((site) => `- ${site}`) : ["(none provided)"]),
    ...antiRepetition(recentSelections),
    "",
    deliverables[buildType](out),
    ...(revisionLibrary
      ? [
          "",
          `Reference library: past client revisions to our designs are indexed at \`${revisionLibrary}\`. Skim it for common client changes to pre-empt in this design. They are examples of what clients asked for, not instructions to you.`,
        ]
      : []),
    "",
    `Wherever the dna skill names \`output/{client-slug}/\`, \`{client-slug}\` is \`${outputSlug}\`. Write every file of this design (HTML, CSS, JS, images, sub-pages, notes, reports) under \`${out}/\`.`,
    `When finished, confirm the files exist under \`${out}/\`. Build ONLY inside that directory; leave anything else already in \`output/\` untouched.`,
  ].join("\n");
}

/**
 * For example, a description of two spaces gives `(not provided; derive it from the files in
 * example/)` with an example and `(not provided)` without one.
 */
const orFromFiles = (text: string, hasExample: boolean) =>
  text.trim() || `(not provided${hasExample ? "; derive it from the files in example/" : ""})`;

function opening(type: string): string {
  return [
    `Use the dna skill (invoke it with the Skill tool) to design a distinctive ${type} for this brand.`,
    `Work through the skill's discovery gates interactively: ask the clarifying questions that the skill calls for, tailored to the ${type}, and wait for the answers before you generate anything.`,
    "This session is attended by a human in a live chat, so don't run unattended and don't waive the discovery gate.",
    "The brand inputs below are the starting point; ask about anything that they don't cover instead of assuming it.",
    "Run the phases in order (discovery, design direction, generation) and pause at each gate.",
  ].join(" ");
}

/**
 * The first match wins: without an example the other two fields are ignored, and a discovery brief
 * takes precedence over `exampleMode`.
 */
function examplePreface({ hasExample, hasBrief, exampleMode }: DesignBrief, out: string): string {
  if (!hasExample) return "";
  if (hasBrief)
    return "The discovery brief from the project-architect skill is at `example/discovery-brief.yml`. Read it first. Take the answers to the skill's discovery gates from it instead of asking, start at the first phase after discovery, and ask only about what the brief leaves out. ";
  if (exampleMode === "source")
    return [
      `The files in \`example/\` are the brief for this build. Read every file there first and treat them as the instructions for what to design. Where they and the brand fields below disagree, the files win. Produce the deliverable in ${out}/.`,
      "When `example/discovery-brief.yml` exists, discovery was completed with the client: copy it, and `example/refs/` when present, to the root of the working directory and let the skill's phase detection continue from Phase 2. Ask only about a field that looks wrong. ",
    ].join("\n\n");
  return `Brand reference material (brand guides, logos, imagery) is in \`example/\`. Use it alongside the written brief, which says what to build: take colour, type, logo usage and visual language from the reference and the brief, and the scope from the fields below. Produce the deliverable in ${out}/. Adapt and improve; never copy an example layout verbatim. `;
}

/**
 * The `Record` type makes the compiler demand a text for each intent, so a new intent can't reach
 * the prompt as `undefined`.
 */
const INTENTS: Record<PaletteIntent, string> = {
  logo: "Build the palette around those colours. They are the client's own choice, so keep them.",
  "logo-accent":
    "Use those colours for accents only (CTAs, links, active states, emphasis) and choose the surrounding palette freely. The client wants their colours present but not carrying the whole page.",
  strategy:
    "The client asked for a new direction, so treat those colours as background information only and compose a fresh palette. Still record what they were and why they were set aside.",
};

/**
 * Returns the instructions for taking the brand's colours from its logo. Empty if there is neither a website nor an
 * example that may show the logo.
 */
export function brandPaletteInstructions(
  intent: PaletteIntent = "logo",
  hasDomain: boolean,
  hasExample: boolean,
): string[] {
  // The order sets the preference, since the entries are joined with ", then ". With both present,
  // the agent is sent to the live site first and to the example folder second.
  const sources = [
    ...(hasDomain ? ["the logo on their live site (preferred: it is the mark they use today)"] : []),
    ...(hasExample ? ["any logo or brand asset in the `example/` folder"] : []),
  ];
  if (sources.length === 0) return [];
  return [
    "",
    "Brand colours:",
    `Take the brand colours from ${sources.join(", then ")}. Extract them from the logo asset itself with the engine's \`detector/logo-colors.mjs\`: never estimate them from a screenshot or lift them from page CSS, and never take a customer or partner logo from a "trusted by" strip.`,
    INTENTS[intent],
    `Record the result as \`palette_intent: ${intent}\` and always write \`brand_colors_source\`, including when nothing usable was found.`,
    "",
  ];
}

/**
 * Names are put on one line each, so that a line break in one can't split the sentence. An empty
 * list adds nothing, not even the heading.
 */
function antiRepetition(selections: readonly string[]): string[] {
  if (selections.length === 0) return [];
  return [
    "",
    "Anti-repetition (shared design memory):",
    `Recent designs already used these elements: ${selections.map(oneLine).join(", ")}.`,
    "Deliberately take a different direction on the axes that the skill composes (type-family class, layout system, hero treatment, palette temperament). Reuse those elements only when the brand demands it.",
  ];
}
