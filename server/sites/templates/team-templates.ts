import type { z } from "zod";
import { addressPart } from "../../lib/plain-name.js";
import {
  cloudGet,
  cloudRequest,
  requireCloudConnection,
  unreadableAnswer,
} from "../../store/cloud/cloud-api.js";
import type { StoreContext } from "../../store/context.js";
import { listBuiltinTemplates } from "../../store/templates/builtin-templates.js";
import type { teamTemplateSchema } from "./team-template.js";

type Context = Pick<StoreContext, "getCloudConfig">;
type TeamTemplate = z.infer<typeof teamTemplateSchema>;

const PATH = "/templates";

/** As the team cloud has them; `normalizeTemplate` reads all their forms. */
export async function listTeamTemplates(ctx: Context): Promise<unknown[]> {
  const templates = await cloudGet(requireCloudConnection(ctx), PATH);
  if (Array.isArray(templates)) return templates;
  throw unreadableAnswer();
}

export function createTeamTemplate(ctx: Context, template: TeamTemplate): Promise<unknown> {
  return cloudRequest(requireCloudConnection(ctx), PATH, "POST", template);
}

export function updateTeamTemplate(
  ctx: Context,
  { id, ...changes }: { id: string } & Partial<TeamTemplate>,
): Promise<unknown> {
  return cloudRequest(requireCloudConnection(ctx), pathOf(id), "PATCH", changes);
}

export function removeTeamTemplate(ctx: Context, { id }: { id: string }): Promise<unknown> {
  return cloudRequest(requireCloudConnection(ctx), pathOf(id), "DELETE");
}

/** Gives a team that has none yet the built-in templates to start from. */
export async function seedBuiltinTemplates(ctx: Context): Promise<{ seeded: number }> {
  if ((await listTeamTemplates(ctx)).length > 0) return { seeded: 0 };
  const templates = listBuiltinTemplates();
  for (const { id, name, prompt, group = null, options = null, skills } of templates) {
    const template = { id, name, prompt, group, options, skills };
    await cloudRequest(requireCloudConnection(ctx), PATH, "POST", template);
  }
  return { seeded: templates.length };
}

function pathOf(id: string): string {
  return `${PATH}/${addressPart(id, "template")}`;
}
