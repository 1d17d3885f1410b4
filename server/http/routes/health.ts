import { dataOwner } from "../../store/data-owner.js";
import { type Answer, sendJson } from "../exchange.js";

/**
 * Lets the command line and the desktop application recognise a running server. They must not use one that is closing.
 */
export const answerHealth: Answer = async ({ response, site }) => {
  if (site.isClosing()) sendJson(response, 503, { closing: true });
  else sendJson(response, 200, { app: "plenara", version: site.version, owner: await dataOwner() });
};
