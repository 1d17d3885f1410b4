import type { RpcInputs } from "../../kit/rpc.js";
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

interface SetupState extends SetupTexts {
  account: AdsAccountChoice;
  /** Of the last export that knew more than words. They are sent also when the keywords were changed since. */
  rows: KeywordImport["rows"];
  /** What the last file brought, and what it took the place of; null as soon as somebody types. */
  file: { report: string; summary: string; before: Pick<SetupState, "targetKeywords" | "rows"> } | null;
}

const EMPTY: SetupState = {
  account: NO_ACCOUNT,
  brief: "",
  dailyBudget: "",
  site: "",
  monthlyBudget: "",
  targetKeywords: "",
  competitors: "",
  averageOrderValue: "",
  rows: null,
  file: null,
};

/** For the life of the page, until a plan has begun. */
const setup = new KeptState(EMPTY);

export const useSetup = () => useKeptState(setup, (state) => state);
export const changeSetup = setup.change;
export const clearSetup = () => setup.change(EMPTY);

export async function readKeywordFile(chosen: File[]): Promise<void> {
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
  const { targetKeywords, rows } = setup.get();
  const { report, summary } = found;
  setup.change({
    targetKeywords: found.keywords.join("\n"),
    rows: found.rows,
    file: { report, summary, before: { targetKeywords, rows } },
  });
}

/** As it stands; whoever types on meanwhile changes the next plan. */
export function setupRequest(): RpcInputs["ads"]["startSetup"] {
  const { account, brief, rows, ...state } = setup.get();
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
