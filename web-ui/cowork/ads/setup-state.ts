import { DraftKind } from "../../kit/forms/drafts.js";
import { type Draft, useDraft } from "../../kit/forms/use-draft.js";
import { type RpcInputs, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { KeptState, useKeptState } from "../../shell/kept-state.js";
import { readTextFiles } from "../read-text-files.js";
import { type AdsAccountChoice, NO_ACCOUNT } from "./ads-accounts.js";
import { importKeywords, type KeywordImport, worthBidding } from "./keyword-import.js";

export interface SetupTexts {
  brief: string;
  dailyBudget: string;
  site: string;
  monthlyBudget: string;
  targetKeywords: string;
  competitors: string;
  averageOrderValue: string;
}

interface SetupFields extends SetupTexts {
  account: AdsAccountChoice;
  /** Of the last export that knew more than words. They are sent also when the keywords were changed since. */
  rows: KeywordImport["rows"];
}

/** What the last file brought, and what it took the place of; null as soon as somebody types. */
interface ReadKeywords {
  report: string;
  summary: string;
  before: Pick<SetupFields, "targetKeywords" | "rows">;
}

const EMPTY: SetupFields = {
  account: NO_ACCOUNT,
  brief: "",
  dailyBudget: "",
  site: "",
  monthlyBudget: "",
  targetKeywords: "",
  competitors: "",
  averageOrderValue: "",
  rows: null,
};

const drafts = new DraftKind<SetupFields>("ads-plan");
const lastFile = new KeptState<{ file: ReadKeywords | null }>({ file: null });

export type SetupDraft = Draft<SetupFields>;

export const useSetup = (): SetupDraft => useDraft(drafts, "", EMPTY);
export const useKeywordFile = () => useKeptState(lastFile, (state) => state.file);

/** Whatever is typed or undone there, the keywords are no longer those of the file. */
export function changeKeywords(draft: SetupDraft, change: Partial<ReadKeywords["before"]>): void {
  draft.change(change);
  lastFile.change({ file: null });
}

export async function readKeywordFile(draft: SetupDraft, chosen: File[]): Promise<void> {
  const [file] = await readTextFiles(chosen);
  if (!file) return;
  const found = importKeywords(file.name, file.text);
  if (!found) {
    showToast(
      `No keywords in ${file.name}. A Keyword Planner, Ahrefs, Search Console queries or plain one-per-line list all work — a pages export does not.`,
      "error",
    );
    return;
  }
  const { targetKeywords, rows } = draft.value;
  const { report, summary } = found;
  draft.change({ targetKeywords: found.keywords.join("\n"), rows: found.rows });
  lastFile.change({ file: { report, summary, before: { targetKeywords, rows } } });
}

/** As it stands; whoever types on meanwhile changes the next plan. */
export async function startSetup(draft: SetupDraft): Promise<void> {
  await draft.save(() => server.ads.startSetup.mutate(requestOf(draft.value)));
  lastFile.change({ file: null });
}

function requestOf({ account, brief, rows, ...state }: SetupFields): RpcInputs["ads"]["startSetup"] {
  const texts = {
    site: state.site,
    dailyBudget: state.dailyBudget,
    monthlyBudget: state.monthlyBudget,
    targetKeywords: state.targetKeywords,
    competitors: state.competitors,
    averageOrderValue: state.averageOrderValue,
  };
  const given = Object.entries(texts).flatMap(([key, text]) => (text.trim() ? [[key, text.trim()]] : []));
  return {
    accountId: account.id.trim(),
    accountName: account.name,
    authUser: account.authUser,
    brief: brief.trim(),
    ...Object.fromEntries(given),
    ...(rows && {
      keywordData: worthBidding(rows).map(({ keyword, volume, cpc, difficulty, organicPosition, bucket }) => {
        return { keyword, volume, cpc, difficulty, organicPosition, bucket };
      }),
    }),
  };
}
