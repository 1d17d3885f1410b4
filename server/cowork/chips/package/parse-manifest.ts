/*
 * Checks an already parsed `chip.json` field by field and builds a typed manifest from it. Each
 * helper returns a valid value or throws a `ChipPackageProblem` whose sentence tells what to
 * correct. The id, label, description, family and tools are required, while the dependency and the
 * sample may be missing.
 */
import {
  CHIP_ID,
  type ChipManifest,
  type ChipSample,
  DOCUMENT_FAMILIES,
} from "../../../../common/cowork/chip-package.js";
import { isObject, type JsonObject } from "../../../../common/json.js";
import { ALLOWED_CHIP_TOOLS } from "../../../agents/agent/chip-settings.js";
import { ChipPackageProblem } from "./read-pinned-file.js";

/** Reads the content of `chip.json`. Throws the first problem that it finds. */
export function parseChipManifest(value: unknown): ChipManifest {
  if (!isObject(value)) throw problem("chip.json should hold one object describing the chip.");
  const id = words(value, "id");
  if (!CHIP_ID.test(id)) {
    throw problem(`The chip id "${id}" isn't valid. Use letters, numbers, dashes and underscores only.`);
  }
  const label = words(value, "label");
  const description = words(value, "description");
  // `find` returns the entry of the list itself, which gives the family its narrow type without a
  // cast.
  const family = DOCUMENT_FAMILIES.find((name) => name === value.family);
  if (!family) {
    throw problem(`chip.json needs a "family" of either ${DOCUMENT_FAMILIES.join(" or ")}.`);
  }
  const tools = toolsOf(value.tools);
  const dependsOn = dependencyOf(value.dependsOn);
  // Only known fields are carried over, so an extra key in `chip.json` is dropped without an
  // error.
  return { id, label, family, description, tools, dependsOn, sample: sampleOf(value.sample) };
}

const problem = (sentence: string) => new ChipPackageProblem(sentence);

function words(manifest: JsonObject, key: "id" | "label" | "description"): string {
  const text = manifest[key];
  // Trimming only decides whether there is any text. The value is returned as written, with its
  // outer spaces.
  if (typeof text === "string" && text.trim()) return text;
  throw problem(`chip.json needs a "${key}" with some text in it.`);
}

function toolsOf(value: unknown): string[] {
  const isText = (tool: unknown): tool is string => typeof tool === "string";
  if (!Array.isArray(value) || !value.every(isText)) {
    throw problem('chip.json needs "tools" as a list of tool names.');
  }
  // An empty list passes, since there is no tool to object to. For `["Read", "Bash"]`, the
  // sentence names `Bash`, the first tool that isn't allowed.
  const unknown = value.find((tool) => !ALLOWED_CHIP_TOOLS.includes(tool));
  if (unknown === undefined) return value;
  throw problem(`The chip asks for the tool "${unknown}", which chips can't use yet.`);
}

function dependencyOf(value: unknown): string | null {
  if (value === undefined || value === null) return null;
  // The pattern also refuses a path such as `../x`, which would be harmful in an id that becomes
  // part of a folder name.
  if (typeof value === "string" && CHIP_ID.test(value)) return value;
  throw problem(
    `The chip's "dependsOn" isn't a valid skill id. Use letters, numbers, dashes and underscores only.`,
  );
}

function sampleOf(value: unknown): ChipSample | null {
  if (value === undefined || value === null) return null;
  // Unlike a label, the summary may be empty. What the input object contains isn't checked here.
  if (isObject(value) && typeof value.summary === "string" && isObject(value.input)) {
    return { summary: value.summary, input: value.input };
  }
  throw problem(`The chip's "sample" needs a "summary" text and an "input" object.`);
}
