import type { AgentsContext } from "../../agents/context.js";
import { isKnownClient, unknownRecipients } from "./known-client.js";

type Context = Pick<AgentsContext, "registry">;

/** Returns the ids of the projects where all recipients of a mail are saved as clients. */
export async function projectsOfClients({ registry }: Context, to: string): Promise<string[]> {
  return (await registry.list()).filter((project) => isKnownClient(to, project)).map(({ id }) => id);
}

/** Returns the recipients who aren't clients of a project whose knowledge the mail uses. */
export async function strangersToProjects(
  { registry }: Context,
  { to, projects }: { to: string; projects: readonly string[] },
): Promise<{ email: string; project: string }[]> {
  const chosen = (await registry.list()).filter(({ id }) => projects.includes(id));
  return chosen.flatMap((project) =>
    unknownRecipients(to, project).map((email) => ({ email, project: project.name })),
  );
}
