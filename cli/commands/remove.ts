import { counted } from "../../common/counted.js";
import { removedState } from "../../common/project-removal.js";
import { removeProject as removeHere } from "../../server/api/project/remove-project.js";
import { findLiveOwner } from "../../server/boot/ownership.js";
import { findNamedProject } from "../find-project.js";
import { type Prompter, terminalPrompter } from "../folder-trust-prompt.js";
import { openContext } from "../open-context.js";
import { oneLine, print } from "../output.js";
import { serverRpcClient } from "../server-client.js";

/**
 * Removes a project and ends its agents. If a server is running, it does both, because the agents are connected to it.
 */
export async function removeProject(project: string): Promise<void> {
  const context = await openContext();
  const { registry } = context;
  // If a project's record can't be read, the user can only name it by its folder in the data directory.
  const isUnreadable = registry.slugsInUse().includes(project) && !(await registry.resolveSlug(project));
  const { slug, name, cloudSynced } = isUnreadable
    ? { slug: project, name: project, cloudSynced: false }
    : findNamedProject(project, await registry.listWithSlugs());
  const prompter = terminalPrompter(process.stdin, process.stdout);
  if (prompter.isTTY) {
    const cards = await countCards(context, slug);
    const board = cards === null ? "board" : `board with ${counted(cards, "card")}`;
    if (!(await isMeant(name, removedState(cloudSynced === true, board), prompter)))
      return print("Nothing was removed.");
  }
  const owner = await findLiveOwner();
  if (owner) await serverRpcClient(owner.port).mutate("project.remove", { slug });
  else await removeHere(context, { slug });
  print(oneLine(`Removed project "${project}"`));
}

type Context = Awaited<ReturnType<typeof openContext>>;

/** Null if the cards can't be read, because the user must still be able to remove a damaged project. */
async function countCards({ registry }: Context, slug: string): Promise<number | null> {
  const board = await registry.getBoard(slug).catch(() => null);
  return board?.cards?.length ?? null;
}

async function isMeant(name: string, consequence: string, prompter: Prompter): Promise<boolean> {
  prompter.log(
    oneLine(
      `This unregisters "${name}" and ${consequence} ` +
        "The git repository on disk is not touched: your code stays where it is.",
    ),
  );
  return /^(y|yes)$/i.test((await prompter.ask("Remove it? [y/N] ")).trim());
}
