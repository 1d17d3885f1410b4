import { dataOwner } from "../../store/data-owner.js";
import { type Answer, sendJson } from "../exchange.js";

/** By this the command line and the desktop recognise a running server; one that is going is not to be joined. */
export const answerHealth: Answer = async ({ response, site }) => {
  if (site.isClosing()) sendJson(response, 503, { closing: true });
  else sendJson(response, 200, { app: "plenara", version: site.version, owner: await dataOwner() });
};
