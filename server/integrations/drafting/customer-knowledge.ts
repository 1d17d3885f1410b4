/*
 * Gathers background for a prompt: memories that match a query, and the most recently changed
 * cards of each project. The projects are loaded in parallel, and a source that fails just
 * contributes nothing. The results are then joined as two lists, with memories first, and cut to a
 * total length.
 */
import { oneLine } from "../../../common/one-line.js";
import { TRASH_COLUMN } from "../../../common/records/columns.js";
import type { AgentsContext } from "../../agents/context.js";
import { platformCloudConfig, usableCloud } from "../../store/cloud/platform-cloud-config.js";
import { toProjectSlug } from "../../store/projects/project-metas.js";

type Context = Pick<AgentsContext, "config" | "registry" | "brain" | "getBoardManager">;

const MAX_CHARACTERS = 4_000;
const MAX_HITS = 6;
const MAX_CARDS = 6;

/**
 * Returns what the team remembers about some projects, and their recent cards, as text for a prompt. Empty if there is
 * nothing.
 */
export async function loadCustomerKnowledge(
  ctx: Context,
  projects: readonly string[],
  query: string,
): Promise<string> {
  const found = await Promise.all(
    projects.map(async (project) => {
      // If the lookup fails, the given name is used as the slug.
      const slug = await toProjectSlug(project).catch(() => project);
      return Promise.all([
        // Ignore errors, because a draft with less knowledge is better than none.
        memoriesOf(ctx, slug, query).catch(() => []),
        recentCards(ctx, slug).catch(() => []),
      ]);
    }),
  );
  // Leaves out the title of an empty list, so the text is empty if nothing was found.
  const section = (title: string, lines: string[]) => (lines.length > 0 ? [title, ...lines] : []);
  const text = [
    ...section(
      "Customer knowledge (from project memory):",
      found.flatMap(([memories]) => memories),
    ),
    ...section(
      "Recent related work:",
      found.flatMap(([, cards]) => cards),
    ),
  ].join("\n");
  // The cut takes from the end, so cards are lost before memories. Two projects with six memories
  // of 300 characters each already need 3,600 of the 4,000. The note about the cut comes on top of
  // the limit.
  return text.length > MAX_CHARACTERS ? `${text.slice(0, MAX_CHARACTERS)}\n...(truncated)` : text;
}

async function memoriesOf({ config, brain }: Context, slug: string, query: string): Promise<string[]> {
  const cloud = usableCloud(platformCloudConfig(config));
  if (!cloud) return [];
  const hits = await brain.searchMemory(slug, query, MAX_HITS, cloud);
  return hits.map(({ title, body }) => `- ${title}: ${squeezed(body, 300)}`);
}

async function recentCards({ getBoardManager }: Context, slug: string): Promise<string[]> {
  const cards = await (await getBoardManager(slug)).getCards(undefined, { excludeColumns: [TRASH_COLUMN] });
  // Newest first. A card without a date compares as an empty string and so comes last.
  return cards
    .toSorted((a, b) => (b.updatedAt ?? "").localeCompare(a.updatedAt ?? ""))
    .slice(0, MAX_CARDS)
    .map(({ title, notes, prompt }) => {
      // Empty notes fall back to the prompt. If that is empty too, the entry is just the title,
      // without a colon.
      const snippet = squeezed(notes || prompt, 200);
      return `- ${title}${snippet && `: ${snippet}`}`;
    });
}

/**
 * Puts the text on one line, so that each entry stays a single list item, and then shortens it.
 * The dots come on top of the limit, so 300 allows up to 303 characters.
 */
function squeezed(text: string, limit: number): string {
  const line = oneLine(text);
  return line.length > limit ? `${line.slice(0, limit)}...` : line;
}
