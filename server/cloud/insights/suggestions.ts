import { hostname } from "node:os";
import { createCard } from "../../agents/cards/create-card.js";
import type { AgentsContext } from "../../agents/context.js";
import { RpcError } from "../../lib/rpc-error.js";
import {
  type InsightsClient,
  insightsClientOf,
  type Spend,
  type Suggestion,
  type SuggestionState,
} from "./insights-client.js";

export async function listSuggestions(ctx: AgentsContext, machine = hostname()) {
  const client = insightsClientOf(ctx);
  if (!client)
    return { suggestions: [], lastRunAt: null, costHidden: false, otherMachines: 0, cloudDisabled: true };
  const answer = await client.suggestions();
  const suggestions = answer.suggestions.filter((suggestion) => concerns(suggestion, machine));
  const otherMachines = answer.suggestions.length - suggestions.length;
  return { ...answer, suggestions, otherMachines, cloudDisabled: false };
}

/**
 * Checks whether a suggestion is for this machine. Suggestions about a machine's folders are only useful on that
 * machine.
 */
function concerns({ category, machine_id: machine }: Suggestion, own: string): boolean {
  const shortName = (name: string) => name.split(".")[0]?.trim();
  return category !== "project" || !machine || shortName(machine) === shortName(own);
}

export async function spend(ctx: AgentsContext) {
  const client = insightsClientOf(ctx);
  return client
    ? { rows: (await client.spend()).rows, cloudDisabled: false }
    : { rows: [], cloudDisabled: true };
}

export async function recordSpend(ctx: AgentsContext, input: Spend): Promise<unknown> {
  return requireClient(ctx, "spend cannot be recorded").recordSpend(input);
}

export async function setSuggestionState(
  ctx: AgentsContext,
  { id, state }: { id: string; state: SuggestionState },
): Promise<unknown> {
  return requireClient(ctx, "suggestions cannot be updated").setSuggestionState(id, state);
}

function requireClient(ctx: AgentsContext, loss: string): InsightsClient {
  const client = insightsClientOf(ctx);
  if (!client) throw new RpcError("PRECONDITION_FAILED", `Cloud is not configured, so ${loss}.`);
  return client;
}

/** Creates a card from a suggestion, and marks the suggestion as accepted. */
export async function createTaskFrom(
  ctx: AgentsContext,
  input: { suggestionId: string; slug: string; title: string; body: string },
): Promise<{ cardId: string }> {
  const { id } = await createCard(ctx, {
    slug: input.slug,
    origin: "suggestion",
    wish: `suggestion ${input.suggestionId}`,
    card: { title: input.title, prompt: `${input.body}\n\nRaised by the weekly suggestions job.` },
  });
  await insightsClientOf(ctx)
    ?.setSuggestionState(input.suggestionId, "accepted")
    .catch(() => undefined);
  return { cardId: id };
}
