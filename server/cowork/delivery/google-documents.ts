import { join } from "node:path";
import { lintDocumentText, summarizeFindings } from "../../../common/brand/brand-lint.js";
import { brandWritingRules } from "../../../common/brand/writing-rules.js";
import { fileNameOf } from "../../../common/file-name.js";
import { orgLabel } from "../../../common/org-brand.js";
import { claudeAnswer } from "../../agents/agent/claude-answer.js";
import { extractJson, runHeadlessClaude } from "../../agents/agent/headless-claude.js";
import { workspaceFolder } from "../../agents/session/workspace-files.js";
import { replaceFile } from "../../lib/atomic-write.js";
import { buildWordDocument } from "../../lib/documents/word-document.js";
import { entryExists } from "../../lib/file-there.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import { log } from "../../lib/log.js";
import { currentBrand } from "../../store/brand/current-brand.js";
import { withoutUserSettings } from "../../store/conversation-days.js";
import { ensureDir } from "../../store/json-file.js";
import { getDocumentExportsDir } from "../../store/paths.js";
import { type DocumentToExport, documentPrompt, sheetPrompt } from "./export-prompts.js";

/** `reason` says why Claude didn't answer. Absent if it did. */
export type ExportedDocument =
  { status: "exported"; docUrl: string } | { status: "local"; localPath: string; reason?: string };
export type ExportedSheet = { status: "exported"; sheetUrl: string } | { status: "failed"; reason?: string };

const EXPORT_LIMIT_MS = 300_000;
const DOCS_HOST = "docs.google.com";
const DRIVE_HOST = "drive.google.com";

/** Allows the agent only one tool of the user's Claude account, because the document may contain text by strangers. */
const OPTIONS = {
  tools: ["mcp__claude_ai_Google_Drive__create_file"],
  usersServers: true,
  // Load the account's tools at the start. Agents usually find them through a built-in search tool, which this agent
  // doesn't have.
  env: { ENABLE_TOOL_SEARCH: "false" },
};

/**
 * Creates a Google Doc in the user's account. If that fails, creates a Word file: in the workspace of a run, or else in
 * the folder for exports.
 */
export async function exportToGoogleDoc(
  document: DocumentToExport,
  workspacePath?: string,
): Promise<ExportedDocument> {
  const orgBrand = currentBrand();
  const findings = lintDocumentText(document.body, { orgBrand, surface: "document" });
  if (findings.length > 0) log("brand", `${document.title}: ${summarizeFindings(findings)}`);
  const rules = brandWritingRules("document", { orgBrand });
  const organization = orgLabel(orgBrand);
  const system = `You are a document producer for ${organization}. Use the Google Drive tools to create exactly one branded Google Doc from the content, following the branding rules exactly. Do not change sharing on any file.`;
  const { answer, reason } = await askForFile(system, documentPrompt(document, { rules, findings }));
  const docUrl = googleUrl(answer?.docUrl, [DOCS_HOST, DRIVE_HOST]);
  if (docUrl) return { status: "exported", docUrl: docUrl.href };
  const localPath = await saveWordFile(document, workspacePath);
  return { status: "local", localPath, ...(reason !== undefined && { reason }) };
}

export async function exportToGoogleSheet(sheet: { title: string; csv: string }): Promise<ExportedSheet> {
  const organization = orgLabel(currentBrand());
  const system = `You are a spreadsheet producer for ${organization}. Use the Google Drive tools to create exactly one Google Sheet from the CSV. Do not change sharing on any file.`;
  const { answer, reason } = await askForFile(system, sheetPrompt(sheet));
  const sheetUrl = googleUrl(answer?.sheetUrl, [DOCS_HOST]);
  return sheetUrl?.pathname.startsWith("/spreadsheets/")
    ? { status: "exported", sheetUrl: sheetUrl.href }
    : { status: "failed", ...(reason !== undefined && { reason }) };
}

async function askForFile(system: string, prompt: string) {
  const extraArgs = await withoutUserSettings();
  const run = await runHeadlessClaude(system, prompt, EXPORT_LIMIT_MS, { ...OPTIONS, extraArgs });
  const { reason } = claudeAnswer(run);
  return { reason, answer: reason === undefined ? extractJson(run.stdout) : null };
}

/**
 * Only accepts a Google address from the agent. The agent has read text by strangers, so its answer could lead
 * anywhere.
 */
function googleUrl(value: unknown, hosts: readonly string[]): URL | null {
  const url = typeof value === "string" && URL.canParse(value) ? new URL(value) : null;
  return url?.protocol === "https:" && hosts.includes(url.host) ? url : null;
}

const files = new KeyedQueue();

/** Saves a Word file without replacing an older one, because another item with the same title may link to it. */
async function saveWordFile({ title, body }: DocumentToExport, workspacePath?: string): Promise<string> {
  const bytes = await buildWordDocument({ title, body, author: currentBrand().companyName });
  const folder = workspacePath ? await workspaceFolder(workspacePath, "output") : getDocumentExportsDir();
  return files.run(folder, async () => {
    await ensureDir(folder);
    const name = fileNameOf(title, "document");
    let path = join(folder, `${name}.docx`);
    for (let count = 2; await entryExists(path); count++) path = join(folder, `${name}-${count}.docx`);
    await replaceFile(path, bytes, { mode: 0o644 });
    return path;
  });
}
