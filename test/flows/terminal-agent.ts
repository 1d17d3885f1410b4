import { agentEvent, apiOf, bytesReceived, startServer } from "../bench/index.js";
import type { Site } from "./session-server.js";

/** Starts a card's agent, which waits for the mark "go" before it carries out the orders. */
export async function startAgent(site: Site, orders: string) {
  const id = await site.addCard({ prompt: `until: go\n${orders}` });
  const server = await startServer(site.sandbox);
  const api = apiOf(server);
  await api.session.start.mutate({ slug: "site", cardId: id });
  await agentEvent(site.sandbox.agentDir, "order", ({ verb }) => verb === "until");
  return { id, server, api };
}

/** Returns what the agent has received after its prompt. */
export function typedTo({ sandbox }: Site): string | undefined {
  return bytesReceived(sandbox.agentDir).toString().split("\x1b[201~\r").at(-1);
}

/** Returns the numbers in the lines that an agent has printed. */
export function numbersIn(lines: readonly string[]): string {
  return lines.flatMap((line) => /^number (\d+)$/.exec(line)?.[1] ?? []).join();
}

export function numbersUpTo(count: number): string {
  return Array.from({ length: count }, (_, at) => at + 1).join();
}
