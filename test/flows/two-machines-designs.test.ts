import { join } from "node:path";
import { expect, it } from "vitest";
import { type CloudRequest, git } from "../bench/index.js";
import { openMachineTeam, type TeamMachine } from "./team-machines.fixture.js";
import { atOnce, goThroughTroubles, type UserAction } from "./team-troubles.fixture.js";

/** The request that stores the list of all published designs. */
const gallery = {
  route: "PUT /api/design-files/showcase/**",
  when: ({ path }: CloudRequest) => path.endsWith("history.json"),
} as const;

const publishing: UserAction = {
  steps: ["PUT /api/design-files/designs/**", "POST /api/deployed-sites", gallery],
  async begin({ ann, bob, host, designs }, title) {
    const cards = new Map<TeamMachine, string>();
    const pageOf = ({ name }: TeamMachine) => `<h1>${name}: ${title}</h1>`;
    for (const machine of [ann, bob]) cards.set(machine, await machine.addDesign(title, pageOf(machine)));
    const cardOf = (machine: TeamMachine) => ({ slug: "vediza-dav", cardId: cards.get(machine) ?? "" });
    return {
      async press(machine) {
        const { board } = machine.api;
        const { showcaseError } = await board.publishPreview.mutate({
          ...cardOf(machine),
          clientSlug: "acme",
        });
        if (showcaseError) await board.regenerateShowcase.mutate();
      },
      count: (pressed) =>
        Promise.all(
          pressed.map(async (machine) => {
            const { cardId } = cardOf(machine);
            const { previewVersion, dnaRepoPath } =
              (await machine.api.board.getCard.query(cardOf(machine))) ?? {};
            const listed = async () => {
              const { publishes = [] } = JSON.parse((await host.read("history.json")) ?? "{}");
              return publishes.filter((one: { cardId: string }) => one.cardId === cardId).length;
            };
            // If the other machine has overwritten this machine's entry, this machine notices that some seconds later.
            await expect.poll(listed).toBeGreaterThan(0);
            const clone = join(machine.sandbox.dataDir, "dna-git");
            // Plenara must clean up what an interrupted publish has left, and nothing else.
            await expect.poll(() => git(clone, "for-each-ref", "refs/plenara-uploads/")).toBe("");
            const at = (repo: string, path: string) =>
              git(repo, "show", `main:${dnaRepoPath}/${path}`).catch(() => "{}");
            return {
              address: await host.read(`acme/v${previewVersion}/`),
              sources: await Promise.all([clone, designs].map((repo) => at(repo, "output/index.html"))),
              isRecorded: JSON.parse(await at(designs, "dna.json")).version === previewVersion,
              listed: await listed(),
              sites: host.sites.filter(({ repoPath }) => repoPath === dnaRepoPath).length,
            };
          }),
        ),
      once: [ann].map(published),
      both: [ann, bob].map(published),
    };
    function published(machine: TeamMachine) {
      const page = pageOf(machine);
      return { address: page, sources: [page, page], isRecorded: true, listed: 1, sites: 1 };
    }
  },
};

it("loses nothing and duplicates nothing when a design is published", () => goThroughTroubles(publishing));

it("keeps a client hidden if another machine publishes at the same moment", async () => {
  const { cloud, host, ann, bob } = await openMachineTeam();
  const publish = async ({ api, addDesign }: TeamMachine, clientSlug: string) => {
    const cardId = await addDesign(clientSlug, `<h1>${clientSlug}</h1>`);
    return api.board.publishPreview.mutate({ slug: "vediza-dav", cardId, clientSlug });
  };
  await publish(ann, "secret");
  await ann.api.board.setClientHidden.mutate({ key: "secret", hidden: true });
  await atOnce(cloud, gallery, [() => ann.api.board.regenerateShowcase.mutate(), () => publish(bob, "open")]);
  const shown = async () => {
    const page = await host.read("");
    return ["open", "secret"].filter((client) => page?.includes(`/${client}/v1`));
  };
  await expect.poll(shown).toEqual(["open"]);
});
