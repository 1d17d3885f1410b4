import { useEffect, useRef } from "react";
import { longCall, type RpcInputs, rpc, server } from "../kit/rpc.js";
import { useAction } from "../kit/use-action.js";
import { refreshCowork } from "./cowork/cowork-items.js";
import { openCoworkItem } from "./window-events.js";

const FRESH_MS = 30_000;

/** Plain calls: the caller handles every outcome, a folder that is not trusted too. Both talk to the remote. */
export const completionClient = {
  approve: (input: RpcInputs["session"]["approve"]) => server.session.approve.mutate(input, longCall),
  retryPush: (input: RpcInputs["session"]["retryPush"]) => server.session.retryPush.mutate(input, longCall),
};

export function useCompletionClient() {
  return completionClient;
}

interface SkillQuestion {
  /** Of the session. Its conversation, which a skill is made of, comes with one of the changes. */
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

/** Opens the new Cowork item, unless told otherwise. */
export function useStartBuildYourOwn(onOpened: (itemId: string) => void = openCoworkItem) {
  return useAction(rpc.coworker.startBuildYourOwn, {
    trpc: longCall,
    failureText: "Couldn't start Build Your Own",
    onDone: ({ itemId }) => {
      void refreshCowork();
      onOpened(itemId);
    },
  });
}

/** Where the time of a board's cards is logged: see `cardTimeDestination`. */
export function useCardTimeDestinations(slug: string) {
  return rpc.time.cardDestinations.useQuery({ slug }, { staleTime: FRESH_MS });
}
