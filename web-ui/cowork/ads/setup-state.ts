import { textOf } from "../../../common/json.js";
import { DraftKind } from "../../kit/forms/drafts.js";
import { type Draft, useDraft } from "../../kit/forms/use-draft.js";
import type { RpcInputs } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { KeptState, useKeptState } from "../../shell/kept-state.js";
import type { Asked } from "../jobs/asked.js";
import { readTextFiles } from "../read-text-files.js";
import { type AdsAccountChoice, accountOf, NO_ACCOUNT } from "./ads-accounts.js";
import { importKeywords, worthBidding } from "./keyword-import.js";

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
  /**
   * The figures from the keyword file that was read last. Null if it had none. They are sent even if the user has
   * changed the keywords since.
   */
  rows: readonly KeywordRow[] | null;
}

type KeywordRow = NonNullable<RpcInputs["ads"]["startSetup"]["keywordData"]>[number];

/**
 * What the last keyword file contained, and the values that it replaced, for "Undo". Forgotten as soon as the user
 * edits the keywords.
 */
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

const drafts = new DraftKind<SetupFields>("ads-plan", { startsSomething: true });
/** The last keyword file of each form, by the same name as the form's draft. */
const lastFiles = new KeptState<Record<string, ReadKeywords | undefined>>({});

export interface Setup {
  /** The item's id if its plan failed and is requested again. Empty for a new plan. */
  name: string;
  draft: Draft<SetupFields>;
}

export function useSetup(asked: Asked | undefined): Setup {
  const name = asked?.itemId ?? "";
  return { name, draft: useDraft(drafts, name, asked ? fieldsOf(asked) : EMPTY) };
}

export const useKeywordFile = ({ name }: Setup) => useKeptState(lastFiles, (files) => files[name]);
export const forgetKeywordFile = ({ name }: Setup) => lastFiles.change({ [name]: undefined });

/** Changes the keywords. They no longer match the file then, so this also forgets the file. */
export function changeKeywords(setup: Setup, change: Partial<ReadKeywords["before"]>): void {
  setup.draft.change(change);
  forgetKeywordFile(setup);
}

export async function readKeywordFile({ name, draft }: Setup, chosen: File[]): Promise<void> {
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
  lastFiles.change({ [name]: { report, summary, before: { targetKeywords, rows } } });
}

/** Restores the fields from a request that `requestOf` made. */
function fieldsOf({ request }: Asked): SetupFields {
  const texts = Object.keys(EMPTY).map((name) => [name, textOf(request[name])]);
  const { keywordData } = request;
  return {
    ...EMPTY,
    ...Object.fromEntries(texts),
    account: accountOf(request),
    rows: Array.isArray(keywordData) ? keywordData : null,
  };
}

export function requestOf({ account, brief, rows, ...state }: SetupFields): RpcInputs["ads"]["startSetup"] {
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
