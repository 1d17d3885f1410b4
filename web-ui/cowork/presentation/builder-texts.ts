/*
 * Holds the editable texts of a client's page by item, and saves them. Each text has a last-resort
 * sender that goes through `sendOnClose`, while the save functions wait for the server and then
 * refresh the cowork list. Both ways use the same procedure for a text, so they must change
 * together.
 */
import { isWholeAddress } from "../../../common/web-address.js";
import type { SavedText } from "../../kit/forms/saved-text.js";
import { SavedTexts } from "../../kit/forms/saved-texts.js";
import { server } from "../../kit/rpc.js";
import { refreshCowork } from "../../shell/cowork/cowork-items.js";
import { sendOnClose } from "../../shell/send-on-close.js";

interface BuilderTexts {
  landing: SavedText;
  button: SavedText;
  radio: SavedText;
}

/**
 * Shared by the whole module, so repeated calls for an item look up the same keys.
 */
const kept = new SavedTexts("client-page");
/** Returns the texts of the client's page that the user can edit in the builder. */
export function builderTexts(itemId: string): BuilderTexts {
  return {
    landing: kept.textOf(`${itemId}/landing`, {
      isWhole: isWholeAddress,
      sendLast: (landingUrl) => sendOnClose("coworker", "setPortalLanding", { itemId, landingUrl }),
    }),
    button: kept.textOf(`${itemId}/button`, {
      isWhole: isWholeAddress,
      sendLast: (buttonUrl) => sendOnClose("coworker", "setPlanButton", { itemId, buttonUrl }),
    }),
    radio: kept.textOf(`${itemId}/radio`, {
      // A script is free text, so unlike the addresses it has no check for being whole.
      sendLast: (script) => sendOnClose("coworker", "setCreativeRadio", { itemId, script }),
    }),
  };
}

export async function saveLanding(itemId: string, landingUrl: string): Promise<void> {
  // If this rejects, the refresh is skipped and the caller receives the error.
  await server.coworker.setPortalLanding.mutate({ itemId, landingUrl });
  await refreshCowork();
}

export async function saveButton(itemId: string, buttonUrl: string): Promise<void> {
  await server.coworker.setPlanButton.mutate({ itemId, buttonUrl });
  await refreshCowork();
}

export async function saveRadio(itemId: string, script: string): Promise<void> {
  await server.coworker.setCreativeRadio.mutate({ itemId, script });
  await refreshCowork();
}
