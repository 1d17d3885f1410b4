/*
 * Builds an export of this machine's credentials, writes it to a file and prints a summary. An
 * unknown action or an empty export ends the command before a file is written.
 */
import { resolve } from "node:path";
import {
  buildKeysExport,
  defaultDestination,
  keysExportSummary,
  writeKeysExport,
} from "../../server/cloud/identity/keys-export.js";
import { loadConfig } from "../../server/store/config.js";
import { getBrainToken } from "../../server/store/tokens/minted-tokens.js";
import { fail, print } from "../output.js";

export async function exportKeys(
  action: string,
  { out, redacted = false }: { out?: string; redacted?: boolean },
): Promise<void> {
  if (action !== "export") return fail(`Unknown action: ${action}. Use "export".`);
  // One time serves both the document and the default destination, so the two can't disagree.
  const now = new Date();
  const document = buildKeysExport(await loadConfig(), { brainToken: getBrainToken(), redacted, now });
  if (document.keys.length === 0) return print("This machine has no configured credentials to export.");
  // A relative path given by the user counts from the working directory.
  const file = out === undefined ? defaultDestination(redacted, now) : resolve(out);
  const written = await writeKeysExport(document, file);
  if (!written.ok) return fail(`Refused to write the export: ${written.reason}`);
  // Reports the destination that the writer returned, not the one requested.
  print(keysExportSummary(document, written.destination).join("\n"));
}
