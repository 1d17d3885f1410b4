/*
 * Builds a server context with a single project inside a sandbox and hands a test the parts it
 * acts on. The board's store and the caller of the board's procedures come from the same context,
 * so a test can set up a card through `add` or `board`, act on it through `call` and read the
 * outcome back from the store.
 */
import { defaultConfig } from "../../../common/records/default-config.js";
import type { ProjectMeta } from "../../../common/records/project.js";
import { openSandbox, type Sandbox, type TeamCloud } from "../../../test/bench/index.js";
import type { OpenedContext } from "../../boot/create-server-context.js";
import { createServerContext } from "../../boot/create-server-context.js";
import type { BoardStore, CardInput } from "../../store/board/board-store.js";
import { boardRouter } from "./router.js";

export interface OpenBoard {
  sandbox: Sandbox;
  ctx: OpenedContext;
  board: BoardStore;
  call: ReturnType<typeof boardRouter.createCaller>;
  /** Creates a card and returns its id. */
  add(title: string, more?: Partial<CardInput>): Promise<string>;
  columnOf(cardId: string): Promise<string | undefined>;
}

/** Opens a project "shop" for tests. Its board is on this machine, even with a team cloud. */
export async function openBoard({
  repo = "",
  meta = {},
  cloud,
}: {
  repo?: string;
  meta?: Partial<ProjectMeta>;
  cloud?: TeamCloud;
} = {}): Promise<OpenBoard> {
  const sandbox = openSandbox({ apply: true });
  const ctx = createServerContext(defaultConfig());
  // Has to come before the project is added and its board is opened, so that both steps already
  // find the cloud's address.
  if (cloud) ctx.getCloudConfig = () => ({ workersUrl: `${cloud.url}/`, apiToken: cloud.token });
  await ctx.registry.add(repo, "Shop");
  if (Object.keys(meta).length > 0) await ctx.registry.updateMeta("shop", meta);
  const board = await ctx.getBoardManager("shop");
  return {
    sandbox,
    ctx,
    board,
    call: boardRouter.createCaller(ctx),
    async add(title, more = {}) {
      const input = { title, prompt: `Do ${title}`, columnId: "backlog", baseRef: "main" };
      // `more` is spread last, so it wins over the defaults: `{ columnId: "trash" }` puts the new
      // card straight into the trash.
      return (await board.createCard({ ...input, isolation: "worktree", ...more })).id;
    },
    // A card that doesn't exist gives undefined instead of an error, so a test can poll until a
    // card is gone.
    columnOf: async (cardId) => (await board.getCard(cardId))?.columnId,
  };
}
