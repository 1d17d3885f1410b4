import type { inferRouterInputs, inferRouterOutputs } from "@trpc/server";
import type { boardRouter } from "../../server/api/board/router.js";
import { mutate, query } from "../../server/lib/loopback-rpc.js";
import { explainServerError } from "../explain-server-error.js";

type Inputs = inferRouterInputs<typeof boardRouter>;
type Outputs = inferRouterOutputs<typeof boardRouter>;

export type NewCards = Inputs["agentCreateCards"]["cards"];
export type TimeDraft = Pick<Inputs["agentRunEnd"], "description" | "tagIds">;
export type BoardApi = ReturnType<typeof httpBoardApi>;

/** What an agent's session can do with its project's board. The local server decides whether each call is allowed. */
export function httpBoardApi({ url, slug, session }: { url: string; slug: string; session: string }) {
  const ask = <Name extends keyof Outputs>(name: Name, input: Inputs[Name]) =>
    explainErrors(query<Outputs[Name]>(url, `board.${name}`, input));
  const change = <Name extends keyof Outputs>(name: Name, input: Inputs[Name]) =>
    explainErrors(
      mutate<Outputs[Name]>(url, `board.${name}`, input),
      "The change may have been made anyway. Check with board_card_status before you try again.",
    );
  const agent = { slug, session };

  return {
    getColumns: () => ask("getColumns", { slug }),
    getCards: () => ask("getCards", { slug }),
    getCard: (cardId: string) => ask("getCard", { slug, cardId }),
    /** The new cards work in the same repositories as the session's own card, if it has one. */
    createCards: (cards: NewCards, baseRef?: string, ownCard?: string) =>
      change("agentCreateCards", { ...agent, cards, baseRef, ownCard }),
    addNote: (cardId: string, text: string) => change("agentAddNote", { slug, cardId, text }),
    cardStatus: () => ask("agentCardStatus", agent),
    addDependency: (cardId: string, after: string) =>
      change("agentAddDependency", { ...agent, cardId, after }),
    startCard: (cardId: string) => change("agentStartCard", { ...agent, cardId }),
    completeCard: (cardId: string) => change("agentCompleteCard", { ...agent, cardId }),
    runStart: (cardId: string, name?: string) => change("agentRunStart", { ...agent, cardId, agent: name }),
    runEnd: (cardId: string, draft: TimeDraft) => change("agentRunEnd", { ...agent, cardId, ...draft }),
  };
}

/** Explains errors to the agent. `whenInterrupted` says what a change may have done if there was no response. */
async function explainErrors<Output>(call: Promise<Output>, whenInterrupted = ""): Promise<Output> {
  const isAway = "Plenara isn't running. Its cards are safe. Ask the user to start it.";
  try {
    return await call;
  } catch (error) {
    throw new Error(explainServerError(error, { isAway, whenInterrupted }));
  }
}
