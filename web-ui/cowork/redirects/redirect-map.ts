import { errorSentence } from "../../kit/error-sentence.js";
import { DraftKind } from "../../kit/forms/drafts.js";
import { useDraft } from "../../kit/forms/use-draft.js";
import { longCall, type RpcOutputs, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { KeptState, useKeptState } from "../../shell/kept-state.js";
import { pageCache } from "../../shell/page-cache.js";
import { runOnceAtATime, useIsUnderWay } from "../../shell/under-way.js";
import { appendLines, deadUrlDrafts, moveDeadUrlsTo, urlLines } from "./dead-urls.js";

export interface MapFile {
  name: string;
  text: string;
}

export type MapAnalysis = RpcOutputs["seo"]["analyse"];

/** Mistakes that the user has to correct by hand, because importing a file can't do it. */
export type ByHand = MapAnalysis["byHand"];

/**
 * Returns what is left to do by hand after the last export. Before the first export, returns what is known from reading
 * the map.
 */
export const leftByHand = ({ byHand, read }: Pick<RedirectMap, "byHand" | "read">) =>
  byHand ?? read?.analysis.byHand ?? null;

export const isNothingLeft = (left: ByHand | null): boolean =>
  Object.values(left ?? {}).every((list) => list.length === 0);

interface MapFields {
  projectId: string | null;
  siteUrl: string;
  /** The project that the site belongs to. Null if that isn't known. */
  siteOf: string | null;
  pasted: string;
}

interface MapWork {
  /** The files that the user has chosen, or those that were stored with the project earlier. */
  files: MapFile[];
  /** The files that were read last, and the result. */
  read: { files: MapFile[]; analysis: MapAnalysis; hadSite: boolean } | null;
  /** What the last export left to do by hand. Null before the first export. */
  byHand: ByHand | null;
}

export interface RedirectMap extends MapFields, MapWork {}

const EMPTY: MapFields = { projectId: null, siteUrl: "", siteOf: null, pasted: "" };
const drafts = new DraftKind<MapFields>("redirect-map", { startsSomething: true });
const typed = drafts.entryOf("");

/**
 * The open map. It stays until the page is reloaded, because starting a check closes the dialog, and the user's next
 * question is usually about the same map.
 */
const work = new KeptState<MapWork>({ files: [], read: null, byHand: null });

export const changeMap = work.change;

/**
 * Call this when an export starts. The returned function stores what the export leaves to do by hand, unless the map or
 * the decisions have changed in the meantime.
 */
export function beginExport(): (byHand: ByHand) => void {
  const left = leftByHand(work.get());
  const shown = left && { ...left };
  changeMap({ byHand: shown });
  return (byHand) => {
    if (work.get().byHand === shown) changeMap({ byHand });
  };
}
export const typeInMap = (fields: Partial<MapFields>) => typed.change(fields);

/**
 * Adds the addresses of a failed run to the form, after those that were typed since. If the form isn't visible because
 * no map has been read, tells the user to read the map again.
 */
export function restoreDeadUrls(urls: readonly string[], useArchive: boolean): void {
  const entry = deadUrlDrafts.entryOf(typed.edits.typed.projectId ?? "");
  const text = entry.edits.typed.urls ?? "";
  const known = new Set(urlLines(text));
  const missing = urls.filter((url) => !known.has(url));
  entry.change({ urls: appendLines(text, missing), useArchive });
  if (!work.get().read) showToast("Read the map again: the dead URLs are listed below it.", "info");
}

export const useMapDraft = () => useDraft(drafts, "", EMPTY);

export function useRedirectMap(): RedirectMap {
  const { value } = useMapDraft();
  return { ...value, ...useKeptState(work, (state) => state) };
}

/** The name of a map that was pasted instead of loaded from a file. */
export const PASTED = "pasted";
const READING = "redirect map";
export const useIsReading = () => useIsUnderWay(READING);

/** Adds files. A new file replaces one with the same name. */
export function addFiles(files: readonly MapFile[], added: readonly MapFile[]): MapFile[] {
  const names = new Set(added.map(({ name }) => name));
  return [...files.filter(({ name }) => !names.has(name)), ...added];
}

export function filesToRead({ files, pasted }: Pick<RedirectMap, "files" | "pasted">): MapFile[] {
  return pasted.trim() ? addFiles(files, [{ name: PASTED, text: pasted }]) : [...files];
}

/** Separates the longest file from the others. If two are equally long, the first one counts as the longest. */
export function withLongestFirst(files: readonly MapFile[]): { redirectsCsv: string; files: MapFile[] } {
  const longest = files.reduce<MapFile | undefined>(
    (best, file) => (best && best.text.length >= file.text.length ? best : file),
    undefined,
  );
  return { redirectsCsv: longest?.text ?? "", files: files.filter((file) => file !== longest) };
}

/**
 * Returns the file that can be corrected, with the others that affect its redirects. Null if no file is an export that
 * can be imported again.
 */
export function exportInput({
  files,
  analysis,
}: Pick<NonNullable<RedirectMap["read"]>, "files" | "analysis">) {
  const names = new Set(analysis.read.filter(({ format }) => format === "rankmath").map(({ name }) => name));
  const { redirectsCsv } = withLongestFirst(files.filter(({ name }) => names.has(name)));
  return redirectsCsv ? { redirectsCsv, files: files.filter(({ text }) => text !== redirectsCsv) } : null;
}

export function readMap(files: MapFile[], siteUrl: string): Promise<unknown> {
  return runOnceAtATime(READING, async () => {
    const { projectId = null } = typed.edits.typed;
    let analysis: MapAnalysis;
    try {
      analysis = await server.seo.analyse.mutate({ files, siteUrl, catchAlls: [] }, longCall);
    } catch (error) {
      showToast(errorSentence(error, "Couldn't read that map"), "error");
      return;
    }
    changeMap({ read: { files, analysis, hadSite: siteUrl.trim() !== "" }, byHand: null });
    typeInMap({ siteOf: projectId });
    if (projectId) await keep(projectId, files, siteUrl);
  });
}

/**
 * Chooses the project that the map belongs to. Also stores an open map in that project, so that the user finds it next
 * time.
 */
export function chooseProject(projectId: string | null): void {
  const { siteOf, siteUrl = "" } = typed.edits.typed;
  const isOther = Boolean(siteOf && projectId !== siteOf);
  // Clear a site that was typed for another client. Otherwise, if a map is open, its site belongs to the chosen client
  // from now on.
  const isRead = work.get().read !== null;
  typeInMap({ projectId, ...(isOther ? { siteUrl: "", siteOf: null } : isRead && { siteOf: projectId }) });
  if (projectId) moveDeadUrlsTo(projectId);
  // Forget what the last export left to do by hand, because it was based on another client's decisions.
  changeMap({ byHand: null });
  const { read } = work.get();
  if (projectId && read) void keep(projectId, read.files, siteUrl);
}

async function keep(slug: string, files: MapFile[], siteUrl: string): Promise<void> {
  try {
    const { saved } = await server.seo.saveMap.mutate({ slug, files, siteUrl }, longCall);
    if (saved) forgetPasted(files);
    else showToast("Read, but too large to keep — you will need the files again next time.", "info");
  } catch {
    // Ignore this, because the map has been read anyway. The user only needs the files again next time.
  }
  void pageCache.seo.storedMap.invalidate();
}

/** Empties the field for a pasted map once that map is one of the project's files. */
function forgetPasted(files: readonly MapFile[]): void {
  const { pasted } = typed.edits.typed;
  if (files.some(({ name, text }) => name === PASTED && text === pasted)) typeInMap({ pasted: "" });
}

/** Returns the full address of a page. Null if the page has only a path and the site isn't known. */
export function pageAddress(siteUrl: string, page: string): string | null {
  if (/^https?:\/\//i.test(page)) return page;
  const site = siteUrl.trim().replace(/\/+$/, "");
  if (!site) return null;
  return `${/^https?:\/\//i.test(site) ? site : `https://${site}`}${page}`;
}
