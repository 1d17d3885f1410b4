/*
 * Reads and changes an organization's shared prompt templates through requests to its cloud.
 * Listing returns the stored records unnormalized, so code that compares them normalizes them
 * first. An update with starting values reads the list before it writes, to merge with what is
 * stored. Creation and seeding go through `makeOnce`, which gets one function that makes the
 * records and one that finds the result of an earlier attempt.
 */
import type { z } from "zod";
import { normalizeTemplate } from "../../../common/task-template.js";
import { mergeEdits } from "../../lib/edits/merge-edits.js";
import { addressPart } from "../../lib/plain-name.js";
import { RpcError } from "../../lib/rpc-error.js";
import { ANYTHING, aList } from "../../store/cloud/answer-shapes.js";
import { askCloud } from "../../store/cloud/ask-cloud.js";
import { isSameText, makeOnce } from "../../store/cloud/make-once.js";
import { requireCloud } from "../../store/cloud/require-cloud.js";
import type { StoreContext } from "../../store/context.js";
import { listBuiltinTemplates } from "../../store/templates/builtin-templates.js";
import type { teamTemplateSchema } from "./team-template.js";

type Context = Pick<StoreContext, "getCloudConfig">;
type TeamTemplate = z.infer<typeof teamTemplateSchema>;

const PATH = "/templates";

/** Returns the templates as the team cloud stores them. `normalizeTemplate` reads all their formats. */
export function listTeamTemplates(ctx: Context): Promise<unknown[]> {
  return askCloud(requireCloud(ctx), PATH, aList());
}

function change(ctx: Context, method: string, path: string, json?: object): Promise<unknown> {
  return askCloud(requireCloud(ctx), path, ANYTHING, { method, json });
}

export function createTeamTemplate(ctx: Context, template: TeamTemplate): Promise<unknown> {
  // Compares only the name and the prompt, so a stored template with the same two texts but
  // another group or other skills counts as this one.
  const isMade = (other: unknown) => {
    const { name, prompt } = normalizeTemplate(other);
    return isSameText(name, template.name) && isSameText(prompt, template.prompt);
  };
  return makeOnce<unknown>(requireCloud(ctx), {
    dedupeKey: ["template", template],
    make: () => change(ctx, "POST", PATH, template),
    find: async () => (await listTeamTemplates(ctx)).find(isMade) ?? null,
  });
}

/**
 * Updates a template. `began` has the values with which the user started editing, so that this doesn't overwrite what
 * colleagues have changed since.
 */
export async function updateTeamTemplate(
  ctx: Context,
  { id, began, ...changes }: { id: string; began?: object | undefined } & Partial<TeamTemplate>,
): Promise<unknown> {
  // With `began`, a template that is no longer stored ends in NOT_FOUND before any PATCH is sent.
  const patch = began ? await mergedChanges(ctx, id, changes, began) : changes;
  return change(ctx, "PATCH", pathOf(id), patch);
}

export function removeTeamTemplate(ctx: Context, { id }: { id: string }): Promise<unknown> {
  return change(ctx, "DELETE", pathOf(id));
}

/** Adds the built-in templates for a team that has none yet. */
export function seedBuiltinTemplates(ctx: Context): Promise<{ seeded: number }> {
  const seed = async () => {
    const known = (await listTeamTemplates(ctx)).map((template) => normalizeTemplate(template).id);
    const templates = listBuiltinTemplates();
    for (const { id, name, prompt, group = null, options = null, skills } of templates) {
      const template = { id, name, prompt, group, options, skills };
      // Waits for each request before the next. If one fails, the earlier templates stay stored,
      // and a later run skips them by their ids.
      if (!known.includes(id)) await change(ctx, "POST", PATH, template);
    }
    return { seeded: templates.length };
  };
  return makeOnce(requireCloud(ctx), {
    dedupeKey: ["built-in templates"],
    // One stored template is enough to seed nothing. `find` can't use this check, because a run
    // that stopped after 2 of 5 templates also leaves a list that isn't empty.
    make: async () => ((await listTeamTemplates(ctx)).length > 0 ? { seeded: 0 } : seed()),
    // If the response to an earlier attempt was lost, add only the templates that are still missing.
    find: seed,
  });
}

async function mergedChanges(ctx: Context, id: string, changes: Partial<TeamTemplate>, began: object) {
  const templates = (await listTeamTemplates(ctx)).map(normalizeTemplate);
  const stored = templates.find((template) => template.id === id);
  if (!stored)
    throw new RpcError("NOT_FOUND", "This template was deleted in the meantime. Nothing was saved.");
  const merged = await mergeEdits<object>(stored, changes, began);
  // Keeps only fields that the caller passed: if just `prompt` was edited, a merged object with
  // `id`, `name` and `prompt` shrinks to `prompt`.
  return Object.fromEntries(Object.entries(merged).filter(([field]) => field in changes));
}

function pathOf(id: string): string {
  return `${PATH}/${addressPart(id, "template")}`;
}
