/*
 * Prints a page by running headless Chrome on a copy in a temporary folder. That folder also holds
 * the browser profile and the printed file, and its removal is attempted after success and failure
 * alike. The target is replaced only once the PDF has been read completely, and errors on the way
 * are logged and returned as `error`.
 */
import { readFile, rm, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { pathToFileURL } from "node:url";
import { workspaceFolder } from "../../agents/session/workspace-files.js";
import { replaceFile } from "../../lib/atomic-write.js";
import { errorMessage, logWarning } from "../../lib/log.js";
import { makeBrowserTemp } from "../../lib/process/browser-folder.js";
import { findChrome } from "../../lib/process/find-chrome.js";
import { runChrome } from "../../lib/process/run-chrome.js";
import { currentBrand } from "../../store/brand/current-brand.js";
import { pageHead } from "./page-style.js";
import { printablePage } from "./printable-page.js";

const PDF_TIMEOUT_MS = 60_000;

/** Prints a page to a PDF file in a workspace. Keeps an earlier file if printing fails. */
export async function printHtmlToPdf(
  html: string,
  target: string,
  chrome = findChrome(),
): Promise<{ ok: true } | { error: string }> {
  if (!chrome) return { error: "Making a PDF needs Google Chrome on this computer." };
  const failed = { error: "The PDF couldn't be made." };
  let folder: string | undefined;
  try {
    folder = await makeBrowserTemp(chrome, "coworker-pdf-");
    const page = join(folder, "page.html");
    const printed = join(folder, "page.pdf");
    await writeFile(page, printablePage(html, pageHead(html, currentBrand())));
    const args = [
      "--headless",
      "--disable-gpu",
      "--no-pdf-header-footer",
      `--user-data-dir=${join(folder, "profile")}`,
      `--print-to-pdf=${printed}`,
      pathToFileURL(page).href,
    ];
    if (!(await runChrome(chrome, args, { timeoutMs: PDF_TIMEOUT_MS }))) return failed;
    // If Chrome left no file, this throws before the target is touched, so an earlier PDF stays in
    // place.
    const bytes = await readFile(printed);
    const parent = dirname(target);
    // For the target `/w/out/a.pdf`, this passes `/w` and `out`.
    await workspaceFolder(dirname(parent), basename(parent));
    await replaceFile(target, bytes, { mode: 0o644 });
    return { ok: true };
  } catch (error) {
    logWarning("cowork", `no PDF: ${errorMessage(error)}`);
    return failed;
  } finally {
    // An error thrown in `finally` would replace the result that is already being returned, so a
    // failed removal is ignored.
    if (folder) await rm(folder, { recursive: true, force: true, maxRetries: 5 }).catch(() => undefined);
  }
}
