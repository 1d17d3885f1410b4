import { useState } from "react";
import { errorSentence } from "../../kit/error-sentence.js";
import { type RpcOutputs, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { useIsShown } from "../../kit/use-is-shown.js";
import { openStudioDesign } from "../../shell/window-events.js";
import type { DesignChoice, OpenDesign } from "../card-props.js";

type Lookup = (cardId: string) => Promise<RpcOutputs["studio"]["designIdForCard"]>;

const NO_DESIGN = "No design of this card is on this computer.";

/** Asks the server each time, because designs appear and disappear with the card's folders. */
const askServer: Lookup = (cardId) => server.studio.designIdForCard.query({ cardId });

/**
 * Returns a function that opens the design that a card created. If there are several, the function fills `choices`, and
 * the user chooses one.
 */
export function useOpenDesignForCard(cardId: string, lookup: Lookup = askServer): OpenDesign {
  const [busy, setBusy] = useState(false);
  const [choices, setChoices] = useState<readonly DesignChoice[]>([]);
  const isShown = useIsShown();
  const open = async () => {
    setBusy(true);
    try {
      const found = await lookup(cardId);
      if (!found) showToast(NO_DESIGN, "error");
      else if ("choices" in found) setChoices(found.choices);
      else if (isShown()) openStudioDesign(found.designId);
    } catch (error) {
      showToast(errorSentence(error), "error");
    } finally {
      setBusy(false);
    }
  };
  return { open: () => void open(), busy, choices, clearChoices: () => setChoices([]) };
}
