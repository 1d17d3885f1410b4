import { watchPageEnd } from "../../kit/forms/page-end.js";
import type { SavedText } from "../../kit/forms/saved-text.js";
import { SavedTexts } from "../../kit/forms/saved-texts.js";
import { server } from "../../kit/rpc.js";
import { refreshCowork } from "../../shell/cowork/cowork-items.js";
import { sendLastWords } from "../../shell/last-words.js";

interface BuilderTexts {
  landing: SavedText;
  button: SavedText;
  radio: SavedText;
}

const kept = new SavedTexts("client-page");
const RULES = { isSentLast: true };
/** By item. */
const texts = new Map<string, BuilderTexts>();

/** The texts of the client's page that are typed here. */
export function builderTexts(itemId: string): BuilderTexts {
  const known = texts.get(itemId) ?? {
    landing: kept.textOf(`${itemId}/landing`, RULES),
    button: kept.textOf(`${itemId}/button`, RULES),
    radio: kept.textOf(`${itemId}/radio`, RULES),
  };
  texts.set(itemId, known);
  return known;
}

export async function saveLanding(itemId: string, landingUrl: string): Promise<void> {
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

watchPageEnd({ leave: sendUnsaved });

function sendUnsaved(): void {
  for (const [itemId, { landing, button, radio }] of texts) {
    const { unsent: landingUrl } = landing;
    const { unsent: buttonUrl } = button;
    const { unsent: script } = radio;
    if (landingUrl !== null) sendLastWords("coworker", "setPortalLanding", { itemId, landingUrl });
    if (buttonUrl !== null) sendLastWords("coworker", "setPlanButton", { itemId, buttonUrl });
    if (script !== null) sendLastWords("coworker", "setCreativeRadio", { itemId, script });
  }
}
