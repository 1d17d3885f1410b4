import { useEffect, useRef } from "react";
import { errorSentence } from "../kit/error-sentence.js";
import { longCall, type RpcInputs, rpc, server } from "../kit/rpc.js";
import { showToast } from "../kit/toast-store.js";
import { refreshCowork } from "./cowork/cowork-items.js";
import { openWhenMade } from "./open-when-made.js";
import { repeatOnceAllowed } from "./refusal.js";
import { runOnceAtATime, useIsUnderWay } from "./under-way.js";
import { openCoworkItem } from "./window-events.js";

const FRESH_MS = 30_000;

/**
 * The server's procedures for completing a card. The caller must handle every failure, also if the user hasn't allowed
 * the folder yet. Both are long calls, because they talk to the remote.
 */
export const completionClient = {
  approve: (input: RpcInputs["session"]["approve"]) =>
    repeatOnceAllowed(() => server.session.approve.mutate(input, longCall)),
  retryPush: (input: RpcInputs["session"]["retryPush"]) => server.session.retryPush.mutate(input, longCall),
};

interface SkillQuestion {
  /**
   * The state of the session. When it changes, the server is asked again, because the conversation that the skill is
   * made of may only exist since then.
   */
  state: string | undefined;
  isWanted?: boolean;
}

export function useCanTurnIntoSkill(
  slug: string,
  cardId: string,
  { state, isWanted = true }: SkillQuestion,
): boolean {
  const isAsked = isWanted && slug !== "" && cardId !== "";
  const { data, refetch } = rpc.coworker.canTurnIntoSkill.useQuery(
    { slug, cardId },
    { enabled: isAsked, staleTime: FRESH_MS },
  );
  const seen = useRef(state);
  useEffect(() => {
    if (!isAsked || seen.current === state) return;
    seen.current = state;
    void refetch();
  }, [isAsked, state, refetch]);
  return data === true;
}

/**
 * Returns a function that lets an agent turn the session into a chip, and whether that is being started. The new Cowork
 * item then opens. If the user is busy with something else, a notice offers to open it.
 */
export function useTurnIntoSkill(slug: string, cardId: string) {
  const name = `turn into a skill ${slug} ${cardId}`;
  const start = () =>
    runOnceAtATime(name, async () => {
      const lead = openWhenMade("An agent is turning the session into a chip.");
      try {
        const input = { fromSession: { slug, cardId } };
        const { itemId } = await server.coworker.startBuildYourOwn.mutate(input, longCall);
        void refreshCowork();
        lead(() => openCoworkItem(itemId));
      } catch (error) {
        showToast(errorSentence(error, "Couldn't start Build Your Own"), "error");
      }
    });
  return { isStarting: useIsUnderWay(name), start: () => void start() };
}

/** Returns where the time of a board's cards is logged, for `cardTimeDestination`. */
export function useCardTimeDestinations(slug: string) {
  return rpc.time.cardDestinations.useQuery({ slug }, { staleTime: FRESH_MS });
}
