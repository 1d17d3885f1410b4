/*
 * The model is simply the text of the folder's index.html.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";

export const loadSiteModel = async (folder) => readFileSync(join(folder, "index.html"), "utf8");
