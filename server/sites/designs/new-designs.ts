import { join } from "node:path";
import type { DesignBrief } from "../../../common/designs/brief.js";
import { designSlug, uniqueDesignSlug } from "../../../common/designs/slugs.js";
import type { Card } from "../../../common/records/board.js";
import type { AgentsContext } from "../../agents/context.js";
import { entryExists } from "../../lib/file-there.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import { ANYTHING } from "../../store/cloud/answer-shapes.js";
import { askCloud } from "../../store/cloud/ask-cloud.js";
import { requireCloud } from "../../store/cloud/require-cloud.js";
import { getDesignDnaRepoDir, getDesignRepoDir } from "../../store/paths.js";
import { mergedDesigns } from "./design-dna-repo.js";
import { ensureDesignDnaProject } from "./design-project.js";
import { recentDnaCombinations } from "./recent-selections.js";
import { buildDnaSessionPrompt } from "./session-prompt.js";

/** Short, because a design can start without knowing what recent designs look like. */
const RECENT_LIMIT_MS = 5_000;

const choosing = new KeyedQueue();

/** Lets only one design at a time choose its folder name, otherwise two could choose the same one. */
export function withDnaSlugLock<T>(task: () => Promise<T>): Promise<T> {
  return choosing.run("", task);
}

/** Returns the folder names of all designs, merged or not. */
export async function takenDnaSlugs(
  cards: readonly Pick<Card, "dnaOutputSlug">[],
  repo: string,
): Promise<Set<string>> {
  const ofCards = cards.flatMap(({ dnaOutputSlug }) => dnaOutputSlug ?? []);
  return new Set([...ofCards, ...(await mergedDesigns(repo))]);
}

/**
 * The functions for a new design: its project, a folder name that no other design has, and the prompt for its agent.
 */
export function createNewDesignServices(context: () => AgentsContext) {
  const ensureProject = () => ensureDesignDnaProject(context().registry);
  return {
    ensureProject,
    withOutputSlug<T>(name: string, task: (outputSlug: string) => Promise<T>): Promise<T> {
      return withDnaSlugLock(async () => {
        const board = await context().getBoardManager(await ensureProject());
        const taken = await takenDnaSlugs(await board.getCards(), getDesignDnaRepoDir());
        return task(uniqueDesignSlug(designSlug(name), taken));
      });
    },
    recentSelections: () =>
      recentDnaCombinations(async (path) =>
        askCloud(requireCloud(context()), path, ANYTHING, { silenceMs: RECENT_LIMIT_MS }),
      ),
    async sessionPrompt(brief: DesignBrief, outputSlug: string): Promise<string> {
      const index = join(getDesignRepoDir(), "mutations", "INDEX.md");
      const revisionLibrary = (await entryExists(index)) ? index : null;
      return buildDnaSessionPrompt({ ...brief, outputSlug, revisionLibrary });
    },
  };
}
