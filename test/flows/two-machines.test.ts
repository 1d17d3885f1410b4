import { appendFileSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { agentLog, git, makeRepo } from "../bench/index.js";
import type { MachineTeam, TeamMachine } from "./team-machines.fixture.js";
import { goThroughTroubles, type UserAction } from "./team-troubles.fixture.js";

const shop = "shop";
const card = (title: string) =>
  ({ title, prompt: "Fix it", columnId: "backlog", isolation: "worktree", baseRef: "main" }) as const;

/** Counts the cards with this title on a project's board: in the cloud, for Ann and for Bob. */
async function countCards({ cloud, ann, bob }: MachineTeam, slug: string, title: string): Promise<number[]> {
  const boards = [ann, bob].map(({ api }) => api.board.getCards.query({ slug }));
  const lists = [cloud.projects.get(slug)?.cards ?? [], ...(await Promise.all(boards))];
  return lists.map((cards) => cards.filter((one) => one.title === title).length);
}

const actions: Record<string, UserAction> = {
  "a card is made": {
    steps: ["POST /api/projects/*/cards"],
    async begin(team, title) {
      return {
        press: ({ api, name }) =>
          api.board.createCard.mutate({ slug: shop, ...card(title), wish: `${name} ${title}` }),
        count: () => countCards(team, shop, title),
        once: [1, 1, 1],
        both: [2, 2, 2],
      };
    },
  },
  "a card goes to another project": {
    steps: [
      "POST /api/projects/*/cards",
      "POST /api/projects/*/cards/*/comments",
      "DELETE /api/projects/*/cards/*",
    ],
    async begin(team, title) {
      const { id: cardId } = await team.ann.api.board.createCard.mutate({ slug: shop, ...card(title) });
      await team.ann.api.board.addComment.mutate({ slug: shop, cardId, body: "Mind the VAT" });
      return {
        async press({ api }) {
          const move = { sourceSlug: shop, destSlug: "blog", cardIds: [cardId] };
          const { skipped } = await api.board.moveCards.mutate(move);
          if (skipped[0]) throw new Error(skipped[0].reason);
        },
        async count() {
          const copy = team.cloud.projects.get("blog")?.cards.find((one) => one.title === title);
          const comments = await team.ann.api.board.listComments.query({
            slug: "blog",
            cardId: String(copy?.id),
          });
          return {
            shop: await countCards(team, shop, title),
            blog: await countCards(team, "blog", title),
            comments: comments.map(({ body }) => body),
          };
        },
        once: { shop: [0, 0, 0], blog: [1, 1, 1], comments: ["Mind the VAT"] },
      };
    },
  },
  "a card is deleted": {
    steps: ["DELETE /api/projects/*/cards/*"],
    async begin(team, title) {
      const { id: cardId } = await team.ann.api.board.createCard.mutate({ slug: shop, ...card(title) });
      return {
        press: ({ api }) => api.board.deleteCard.mutate({ slug: shop, cardId }),
        count: () => countCards(team, shop, title),
        once: [0, 0, 0],
      };
    },
  },
  "a card is completed": {
    steps: [{ route: "PUT /api/projects/*/cards/*", when: ({ body }) => Object(body).columnId === "done" }],
    async begin(team, title) {
      const { api, sandbox, folder } = team.ann;
      const file = `${title.replace(/\W/g, "-")}.txt`;
      const input = { ...card(title), prompt: `write: ${file} done\ncommit: Write it` };
      const { id: cardId } = await api.board.createCard.mutate({ slug: shop, ...input });
      const turns = () => agentLog(sandbox.agentDir).filter(({ event }) => event === "turn-end").length;
      const before = turns();
      await api.session.start.mutate({ slug: shop, cardId });
      await expect.poll(turns).toBe(before + 1);
      return {
        async press(machine) {
          const result = await machine.api.session.approve.mutate({ slug: shop, taskId: cardId });
          if (!result.ok) throw new Error(JSON.stringify(result));
        },
        async count() {
          const commits = await git(folder, "log", "--format=%h", "main", "--", file);
          const column = (await team.bob.api.board.getCard.query({ slug: shop, cardId }))?.columnId;
          return { cards: await countCards(team, shop, title), commits: commits.split("\n").length, column };
        },
        once: { cards: [1, 1, 1], commits: 1, column: "done" },
      };
    },
  },
  "a memory file is synced": {
    steps: ["PUT /api/brain/*/**"],
    async begin({ cloud, ann, bob }, title) {
      const wordsOf = ({ name }: TeamMachine) => `${name} learnt of ${title}.`;
      for (const machine of [ann, bob])
        appendFileSync(join(machine.folder, "CLAUDE.md"), `${wordsOf(machine)}\n`);
      const sync = async ({ api }: TeamMachine) => {
        const { errors } = await api.project.syncBrainNow.mutate({ slug: shop });
        if (errors.length > 0) throw new Error(JSON.stringify(errors));
      };
      const textsOf = ({ folder }: TeamMachine) =>
        readdirSync(folder)
          .filter((name) => name.startsWith("CLAUDE"))
          .map((name) => readFileSync(join(folder, name), "utf8"));
      return {
        press: sync,
        async count() {
          for (const machine of [ann, bob, ann]) await sync(machine);
          const texts = [
            cloud.brain.files(shop).get("CLAUDE.md")?.text ?? "",
            ...textsOf(ann),
            ...textsOf(bob),
          ];
          return [ann, bob].map((machine) => texts.some((text) => text.includes(wordsOf(machine))));
        },
        once: [true, true],
      };
    },
  },
  "a project is synced": {
    steps: ["POST /api/projects", "POST /api/projects/*/cards"],
    async begin(team, title) {
      const slug = title.replace(/\W+/g, "-");
      const titleOf = ({ name }: TeamMachine) => `${name}'s`;
      for (const { api, sandbox, name } of [team.ann, team.bob]) {
        const repoPath = await makeRepo({ sandbox, files: { "CLAUDE.md": "Be brief.\n" } });
        await api.project.add.mutate({ repoPath, name: slug, cloudSync: false });
        await api.board.createCard.mutate({ slug, ...card(`${name}'s`) });
      }
      return {
        async press({ api }) {
          // Confirms that both are the same project, if Plenara asks.
          const sync = (mergeBoards: boolean) => api.project.syncToVoxbury.mutate({ slug, mergeBoards });
          const { failures } = await sync(false).catch(() => sync(true));
          if (failures.length > 0) throw new Error(failures.join());
        },
        async count(pressed) {
          const cards = team.cloud.projects.get(slug)?.cards ?? [];
          return pressed.map((machine) => cards.filter((one) => one.title === titleOf(machine)).length);
        },
        once: [1],
        both: [1, 1],
      };
    },
  },
};

it.each(Object.entries(actions))("loses nothing and duplicates nothing when %s", (_, deed) =>
  goThroughTroubles(deed),
);
