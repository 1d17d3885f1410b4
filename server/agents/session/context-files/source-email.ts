import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { outsideLine } from "../../../../common/outside/words.js";
import type { Card } from "../../../../common/records/board.js";
import { getCardAssetsDir } from "../../../store/paths.js";
import { SESSION_FILES } from "../session-files.js";
import { placeNewFiles, workspaceFolder } from "../workspace-files.js";

const { email: EMAIL_FILE, emailAssets: ASSETS_FOLDER } = SESSION_FILES;

type MailCard = Pick<Card, "id" | "title" | "sourceEmail">;

/** Writes the mail that a card was made from into the agent's workspace, with its attachments. Never throws. */
export async function injectSourceEmail(
  workspace: string,
  slug: string,
  card: MailCard,
): Promise<{ copied: number }> {
  if (!card.sourceEmail) return { copied: 0 };
  try {
    const assets = getCardAssetsDir(slug, card.id);
    const names = await namesOfAssets(assets, workspace);
    const paths = names.map((name) => `${ASSETS_FOLDER}/${name}`);
    return await placeNewFiles(workspace, [EMAIL_FILE, ...paths], async (place) => {
      const images: string[] = [];
      for (const name of names) {
        try {
          await place(`${ASSETS_FOLDER}/${name}`, await readFile(join(assets, name)));
          images.push(name);
        } catch {
          // The mail is still useful without this file.
        }
      }
      await place(EMAIL_FILE, `${sourceEmailMarkdown(card, images)}\n`);
      return { copied: images.length };
    });
  } catch {
    return { copied: 0 };
  }
}

/** Returns the names of the attachments. Empty if the workspace can't have a folder for them. */
async function namesOfAssets(assets: string, workspace: string): Promise<string[]> {
  const entries = await readdir(assets, { withFileTypes: true }).catch(() => []);
  const names = entries.filter((entry) => entry.isFile()).map((entry) => entry.name);
  if (names.length === 0) return [];
  const folder = await workspaceFolder(workspace, ASSETS_FOLDER).catch(() => null);
  return folder ? names.sort() : [];
}

export function sourceEmailMarkdown(card: MailCard, images: readonly string[]): string {
  const { subject, from, receivedAt, gmailUrl } = card.sourceEmail ?? {};
  const title = outsideLine(subject || card.title);
  const lines = [`# Source email: ${title}`, "", `- **From:** ${outsideLine(from || "unknown")}`];
  if (receivedAt) lines.push(`- **Received:** ${receivedAt}`);
  if (gmailUrl) lines.push(`- **Open in Gmail:** ${gmailUrl}`);
  lines.push("");
  if (images.length > 0) {
    lines.push(
      `## Attached images (${images.length})`,
      "",
      "Copied out of the message and into this worktree. Read them directly.",
      "",
      ...images.map((name) => `- \`${ASSETS_FOLDER}/${name}\``),
      "",
    );
  }
  return lines.join("\n");
}
