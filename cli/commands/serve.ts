import { AGENT_CARD } from "../../server/agents/terminal/terminal-env.js";
import { startServerCommand } from "../../server/boot/start-server-command.js";
import { fail } from "../output.js";
import { startUp } from "../start-up.js";

/**
 * Starts the server. Runs if the command line has no command. A card's agent can't start a server for the data
 * directory that has its card, because the server would end with the card.
 */
export async function serve(options: { open: boolean }): Promise<void> {
  const card = process.env[AGENT_CARD];
  if (card && (await isCardInDataDir(card))) {
    return fail("Ask the user to start Plenara; here it would end with this card.");
  }
  await startServerCommand(await startUp(""), options);
}

/**
 * Checks whether the card is in this data directory. For its work, an agent may start a server of its own with other
 * data.
 */
async function isCardInDataDir(cardId: string): Promise<boolean> {
  const [{ ProjectRegistry }, { SessionManager }] = await Promise.all([
    import("../../server/store/projects/project-registry.js"),
    import("../../server/store/sessions/session-manager.js"),
  ]);
  const projects = await new ProjectRegistry().listWithSlugs().catch(() => []);
  const records = await Promise.all(
    projects.map(({ slug }) => new SessionManager(slug).get(cardId).catch(() => null)),
  );
  return records.some((record) => record !== null);
}
