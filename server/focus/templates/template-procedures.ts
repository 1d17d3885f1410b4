import { randomUUID } from "node:crypto";
import { z } from "zod";
import { outsideLine } from "../../../common/outside/words.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import { RpcError } from "../../lib/rpc-error.js";
import { NOTHING } from "../../store/cloud/answer-shapes.js";
import { askCloud } from "../../store/cloud/ask-cloud.js";
import { nullIfMissing } from "../../store/cloud/cloud-error.js";
import { isMadeSince, makeOnce } from "../../store/cloud/make-once.js";
import { requireCloud } from "../../store/cloud/require-cloud.js";
import type { CloudAccess } from "../../store/context.js";
import type { FocusContext } from "../context.js";
import { sessionFromTemplate } from "./session-from-template.js";
import { shareFocusTemplate } from "./share-template.js";
import { type FocusTemplatePayload, focusTemplatePayloadSchema } from "./template-payload.js";
import { gitProjects, templateProject } from "./template-project.js";

const PATH = "/api/focus-templates";
const LIST_MS = 10_000;

const sharedTemplatesSchema = z.object({
  templates: z.array(
    z.object({
      id: z.string(),
      name: z.string(),
      author: z.string().catch(""),
      mine: z.boolean().catch(false),
      canDelete: z.boolean().catch(false),
      updatedAt: z.union([z.string(), z.number()]).catch(""),
      payload: z.unknown().optional(),
    }),
  ),
});

async function fetchTemplates(connection: CloudAccess) {
  return (await askCloud(connection, PATH, sharedTemplatesSchema, { silenceMs: LIST_MS })).templates;
}

export async function listSharedTemplates(ctx: FocusContext) {
  if (!ctx.getCloudConfig()) return { enabled: false, templates: [] };
  const templates = await fetchTemplates(requireCloud(ctx));
  return {
    enabled: true,
    templates: templates.map(({ payload, name, ...template }) => ({
      ...template,
      name: outsideLine(name),
      ...summaryOf(payload),
    })),
  };
}

/**
 * Describes a template for the list. If it comes from a newer version of Plenara, it can't be read, so the list only
 * shows its name and author.
 */
function summaryOf(value: unknown) {
  const { success, data } = focusTemplatePayloadSchema.safeParse(value);
  if (!success) return { valid: false, model: null, runtime: null, project: null, skillCount: 0, mcp: [] };
  const { model, runtime, project = null, skills, mcpServers } = data;
  return {
    valid: true,
    model,
    runtime,
    project,
    skillCount: skills.length,
    mcp: mcpServers.map(runWithSecrets),
  };
}

/**
 * Matches variables such as "${TOKEN}". Claude replaces them with their values on this computer when it starts the MCP
 * server.
 */
const VARIABLE = /\$\{([A-Za-z_][A-Za-z0-9_]*)(?=\}|:-)/g;

/** Returns the command or address of an MCP server, with the names of the user's variables that it would receive. */
function runWithSecrets(server: FocusTemplatePayload["mcpServers"][number]) {
  const { command = "", args, url = "", env, headers } = server;
  const texts = [command, ...args, url, ...Object.values(env), ...Object.values(headers)];
  const names = new Set(texts.flatMap((text) => Array.from(text.matchAll(VARIABLE), ([, name]) => name)));
  const { name, run } = runOf(server);
  return { name, run: names.size > 0 ? `${run} (gets your ${[...names].join(", ")})` : run };
}

/** Returns the command that starts an MCP server on this computer, or the server's address. */
function runOf({
  name,
  transport,
  command = "",
  args,
  url = "",
}: FocusTemplatePayload["mcpServers"][number]) {
  return { name, run: transport === "http" ? url : [command, ...args].join(" ").trim() };
}

export async function previewSharing(ctx: FocusContext, { sessionId }: { sessionId: string }) {
  const { session, payload, removed } = await prepareSharing(ctx, sessionId);
  return {
    update: session.sharedTemplateId !== undefined,
    project: payload.project ?? null,
    mcp: payload.mcpServers.map(runOf),
    removed,
  };
}

async function prepareSharing(ctx: FocusContext, sessionId: string) {
  const session = await (await ctx.getFocusStore()).get(sessionId);
  if (!session) throw new RpcError("NOT_FOUND", "Session not found");
  if (!session.isTemplate) throw new RpcError("BAD_REQUEST", "Save it as a template before sharing it");
  const project = await templateProject(ctx.registry, session.workingProjectDir);
  return { session, ...shareFocusTemplate(session, project) };
}

const sharing = new KeyedQueue();

/** Shares a template with the team, or replaces the shared version. */
export async function shareTemplate(
  ctx: FocusContext,
  { sessionId }: { sessionId: string },
): Promise<{ id: string; removed: string[] }> {
  const connection = requireCloud(ctx);
  // Wait for an earlier click, so that this one replaces the version that the earlier one has shared.
  return sharing.run(sessionId, async () => {
    const { session, payload, removed } = await prepareSharing(ctx, sessionId);
    assertReadable(payload);
    const body = { name: session.name.trim() || "Untitled template", payload };
    const replaced = await replaceShared(connection, session.sharedTemplateId, body);
    if (replaced !== null) return { id: replaced, removed };
    const { id } = await makeOnce(connection, {
      dedupeKey: ["focus template", sessionId],
      make: () => askCloud(connection, PATH, createdSchema, { method: "POST", json: body }),
      find: async (since) => {
        const left = await findUnclaimed(ctx, connection, { name: body.name, since });
        return left && (await replaceShared(connection, left.id, body)) !== null ? left : null;
      },
    });
    await (await ctx.getFocusStore()).setSharedTemplateId(sessionId, id);
    return { id, removed };
  });
}

/** Finds a template that the user has shared but that no session refers to, because the response got lost. */
async function findUnclaimed(
  ctx: FocusContext,
  connection: CloudAccess,
  wanted: { name: string; since: number },
) {
  const sessions = await (await ctx.getFocusStore()).list();
  const claimed = new Set(sessions.map(({ sharedTemplateId }) => sharedTemplateId));
  return (await fetchTemplates(connection)).find(
    ({ id, mine, name, updatedAt }) =>
      mine && name === wanted.name && !claimed.has(id) && isMadeSince(updatedAt, wanted.since),
  );
}

const createdSchema = z.object({ id: z.string().min(1) });

/** Throws if the team's computers couldn't read the template. */
function assertReadable(payload: FocusTemplatePayload): void {
  const [problem] = focusTemplatePayloadSchema.safeParse(payload).error?.issues ?? [];
  if (problem) throw new RpcError("BAD_REQUEST", `This template can't be shared. ${problem.message}`);
}

/** Replaces the shared version of a template and returns its id. Null if the team has none. */
async function replaceShared(
  connection: CloudAccess,
  id: string | undefined,
  body: object,
): Promise<string | null> {
  if (id === undefined) return null;
  const replacing = askCloud(connection, pathOf(id), NOTHING, { method: "PUT", json: body });
  return nullIfMissing(replacing.then(() => id));
}

const pathOf = (id: string) => `${PATH}/${encodeURIComponent(id)}`;

export async function removeSharedTemplate(ctx: FocusContext, { id }: { id: string }): Promise<{ ok: true }> {
  await askCloud(requireCloud(ctx), pathOf(id), NOTHING, { method: "DELETE" });
  const store = await ctx.getFocusStore();
  for (const session of await store.list())
    if (session.sharedTemplateId === id) await store.setSharedTemplateId(session.id, null);
  return { ok: true };
}

/**
 * Creates a session from a colleague's template. The session works in this computer's own clone of the template's
 * project, if there is one.
 */
export async function useSharedTemplate(
  ctx: FocusContext,
  { id, includeMcp }: { id: string; includeMcp: boolean },
): Promise<{ id: string }> {
  const templates = await fetchTemplates(requireCloud(ctx));
  const template = templates.find((one) => one.id === id);
  if (!template) throw new RpcError("NOT_FOUND", "This template is no longer shared");
  const { data: payload } = focusTemplatePayloadSchema.safeParse(template.payload);
  if (!payload) {
    const sentence = "This version of Plenara can't read the template. Update Plenara and try again.";
    throw new RpcError("BAD_REQUEST", sentence);
  }
  const slug = payload.project?.slug;
  const project = (await gitProjects(ctx.registry)).find((one) => one.slug === slug);
  const setup = sessionFromTemplate(payload, {
    workingProjectDir: project?.repoPath ?? "",
    includeMcp,
    now: new Date().toISOString(),
    newId: randomUUID,
  });
  return { id: (await (await ctx.getFocusStore()).createFrom(outsideLine(template.name), setup)).id };
}
