import type { ClientBrain } from "../../../common/records/brain-load.js";
import { slugOfName } from "../../../common/slug.js";
import { errorMessage } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { brainNotConnected } from "../../store/cloud/require-cloud.js";
import type { StoreContext } from "../../store/context.js";
import type { BrainLoadClient } from "../brain-load/brain-load-client.js";
import { brainLoadClientOf } from "../brain-load/deps.js";
import { findOrCreateBrain } from "../brain-load/find-brain.js";
import { brainRefusalToRpcError } from "../memory/memory-clients.js";

export interface BrainProject {
  slug: string;
  name: string;
  active: number;
  pinned: number;
  /** The client brain that the project is linked to. */
  clientBrain: string | null;
  /** The client brain that a project without a link seems to belong to. */
  suggested: string | null;
  onMachine: boolean;
  /** Whether the team's memory gets what agents note about the project. Null if the project isn't on this machine. */
  syncSkerrow: boolean | null;
}

export function requireBrainClient({ config }: Pick<StoreContext, "config">): BrainLoadClient {
  const client = brainLoadClientOf(config);
  if (!client) throw brainNotConnected(config);
  return client;
}

export async function listProjectBrains(ctx: Pick<StoreContext, "config" | "registry">) {
  const client = requireBrainClient(ctx);
  const [overview, brains, local] = await Promise.all([
    client.overview(),
    client.listBrains(),
    ctx.registry.listWithSlugs(),
  ]);
  const clients = overview.filter(({ kind }) => kind === "client");
  const clientSlugs = new Set(clients.map(({ slug }) => slug));
  const onMachine = new Map(local.map((project) => [project.slug, project]));
  const projects = overview
    .filter(({ kind }) => kind === "project")
    .map(({ slug, name, active, pinned, client_brain_slug: linked }): BrainProject => {
      const project = onMachine.get(slug);
      return {
        slug,
        name,
        active,
        pinned,
        clientBrain: linked && clientSlugs.has(linked) ? linked : null,
        suggested: linked ? null : suggestBrain(slug, brains ?? []),
        onMachine: project !== undefined,
        syncSkerrow: project ? project.syncSkerrow !== false : null,
      };
    });
  const linkedTo = (slug: string) => brains?.find((brain) => brain.slug === slug)?.projects ?? [];
  const clientBrains =
    brains && clients.map(({ slug, name, active }) => ({ slug, name, active, projects: linkedTo(slug) }));
  return { projects, clientBrains };
}

/**
 * Returns the client brain that the project is named after. All words of the client's name must match, because "Müller
 * Bau" and "Müller Dental" are two clients. Null if there is none, or several. The brain's other projects don't help,
 * because most teams name projects after the kind of work.
 */
export function suggestBrain(project: string, brains: readonly ClientBrain[]): string | null {
  const words = wordsOf(project);
  const isNamed = (client: readonly string[]) =>
    client.length > 0 && client.every((start) => words.some((word) => word.startsWith(start)));
  const matching = brains.filter(({ slug, name }) => [slug, slugOfName(name)].map(wordsOf).some(isNamed));
  return matching.length === 1 ? (matching[0]?.slug ?? null) : null;
}

function wordsOf(text: string): string[] {
  const words = text.toLowerCase().split(/[-_]/);
  return words.filter((word) => word.length >= 3 && !IGNORED_WORDS.has(word));
}

/** The prefix of our own slugs, and legal forms, which project names leave out. */
const IGNORED_WORDS: ReadonlySet<string> = new Set(
  "client gmbh mbh ohg gbr inc ltd llc llp plc corp sarl srl".split(" "),
);

export async function setClientBrain(
  ctx: Pick<StoreContext, "config">,
  { project, brain }: { project: string; brain: string | null },
): Promise<void> {
  await requireBrainClient(ctx).setClientBrain(project, brain);
}

export async function createClientBrain(
  ctx: Pick<StoreContext, "config">,
  { project, name }: { project: string; name: string },
): Promise<{ slug: string }> {
  const client = requireBrainClient(ctx);
  const brains = (await client.listBrains()) ?? [];
  const slug = await findOrCreateBrain(client, { name, projects: [project] }, brains).catch(
    (error: unknown) => {
      throw brainRefusalToRpcError(error);
    },
  );
  await client.setClientBrain(project, slug).catch((error: unknown) => {
    throw new RpcError(
      "INTERNAL_SERVER_ERROR",
      `The client brain ${name} was created, but the project was not linked: ${errorMessage(error)}`,
    );
  });
  return { slug };
}
