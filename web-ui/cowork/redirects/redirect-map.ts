import { errorSentence } from "../../kit/error-sentence.js";
import { DraftKind } from "../../kit/forms/drafts.js";
import { useDraft } from "../../kit/forms/use-draft.js";
import { longCall, type RpcOutputs, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { KeptState, useKeptState } from "../../shell/kept-state.js";
import { pageCache } from "../../shell/page-cache.js";
import { onceAtATime, useIsUnderWay } from "../../shell/under-way.js";
import { appendLines, deadUrlDrafts, keepDeadUrlsFor, urlLines } from "./dead-urls.js";

export interface MapFile {
  name: string;
  text: string;
}

export type MapAnalysis = RpcOutputs["seo"]["analyse"];

/** What no file that is imported can mend. */
export type ByHand = MapAnalysis["byHand"];

/** As the last export has left it; before the first, as far as it is known. */
export const leftByHand = ({ byHand, read }: Pick<RedirectMap, "byHand" | "read">) =>
  byHand ?? read?.analysis.byHand ?? null;

export const isNothingLeft = (left: ByHand | null): boolean =>
  Object.values(left ?? {}).every((list) => list.length === 0);

interface MapFields {
  projectId: string | null;
  siteUrl: string;
  /** The client whose map was read with that site. */
  siteOf: string | null;
  pasted: string;
}

interface MapWork {
  /** Chosen or taken up again. */
  files: MapFile[];
  /** What was read last, and what it says. */
  read: { files: MapFile[]; analysis: MapAnalysis; hadSite: boolean } | null;
  /** What the last export left to be done by hand. */
  byHand: ByHand | null;
}

export interface RedirectMap extends MapFields, MapWork {}

const EMPTY: MapFields = { projectId: null, siteUrl: "", siteOf: null, pasted: "" };
const drafts = new DraftKind<MapFields>("redirect-map", { startsSomething: true });
const typed = drafts.entryOf("");

/** For the life of the page: starting a check closes the dialog, and the next question is about the same map. */
const work = new KeptState<MapWork>({ files: [], read: null, byHand: null });

export const changeMap = work.change;

/**
 * Returns what keeps the list that an export leaves. It belongs to the map and the decisions that the export was made
 * of, and is left out when those have changed meanwhile.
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
 * The addresses of a run that failed, behind those that were typed since. Their field stands below the map, once that is
 * read.
 */
export function bringBackDeadUrls(urls: readonly string[], useArchive: boolean): void {
  const entry = deadUrlDrafts.entryOf(typed.edits.typed.projectId ?? "");
  const text = entry.edits.typed.urls ?? "";
  const known = new Set(urlLines(text));
  const missing = urls.filter((url) => !known.has(url));
  entry.change({ urls: appendLines(text, missing), useArchive });
  if (!work.get().read) showToast("Read the map again: the dead URLs wait below it.", "info");
}

export const useMapDraft = () => useDraft(drafts, "", EMPTY);

export function useRedirectMap(): RedirectMap {
  const { value } = useMapDraft();
  return { ...value, ...useKeptState(work, (state) => state) };
}

/** The name of what came without a file. */
export const PASTED = "pasted";
const READING = "redirect map";
export const useIsReading = () => useIsUnderWay(READING);

/** Two files of one name can't stand side by side. */
export function addFiles(files: readonly MapFile[], added: readonly MapFile[]): MapFile[] {
  const names = new Set(added.map(({ name }) => name));
  return [...files.filter(({ name }) => !names.has(name)), ...added];
}

export function filesToRead({ files, pasted }: Pick<RedirectMap, "files" | "pasted">): MapFile[] {
  return pasted.trim() ? addFiles(files, [{ name: PASTED, text: pasted }]) : [...files];
}

/** The longest file and the others; of two that are equally long, the first. */
export function withLongestFirst(files: readonly MapFile[]): { redirectsCsv: string; files: MapFile[] } {
  const longest = files.reduce<MapFile | undefined>(
    (best, file) => (best && best.text.length >= file.text.length ? best : file),
    undefined,
  );
  return { redirectsCsv: longest?.text ?? "", files: files.filter((file) => file !== longest) };
}

/** What can be corrected, and the files that take part; null without an export that can be imported again. */
export function exportInput({
  files,
  analysis,
}: Pick<NonNullable<RedirectMap["read"]>, "files" | "analysis">) {
  const names = new Set(analysis.read.filter(({ format }) => format === "rankmath").map(({ name }) => name));
  const { redirectsCsv } = withLongestFirst(files.filter(({ name }) => names.has(name)));
  return redirectsCsv ? { redirectsCsv, files: files.filter(({ text }) => text !== redirectsCsv) } : null;
}

export function readMap(files: MapFile[], siteUrl: string): Promise<unknown> {
  return onceAtATime(READING, async () => {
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

/** Whoever chooses it only for the decisions finds the map there too the next time. */
export function chooseProject(projectId: string | null): void {
  const { siteOf, siteUrl = "" } = typed.edits.typed;
  const isOther = Boolean(siteOf && projectId !== siteOf);
  // What was typed for one client is no site of the next.
  // With a map open, its site is this client's by now.
  const isRead = work.get().read !== null;
  typeInMap({ projectId, ...(isOther ? { siteUrl: "", siteOf: null } : isRead && { siteOf: projectId }) });
  if (projectId) keepDeadUrlsFor(projectId);
  // The decisions are those of this client by now.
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
    // The map was read all the same; the files are needed again next time.
  }
  void pageCache.seo.storedMap.invalidate();
}

/** It is among the project's files now. */
function forgetPasted(files: readonly MapFile[]): void {
  const { pasted } = typed.edits.typed;
  if (files.some(({ name, text }) => name === PASTED && text === pasted)) typeInMap({ pasted: "" });
}

/** The address of a page on the site; pages elsewhere come with their own. */
export function pageAddress(siteUrl: string, page: string): string | null {
  if (/^https?:\/\//i.test(page)) return page;
  const site = siteUrl.trim().replace(/\/+$/, "");
  if (!site) return null;
  return `${/^https?:\/\//i.test(site) ? site : `https://${site}`}${page}`;
}
