import { errorSentence } from "../../kit/error-sentence.js";
import { UnsavedStorage } from "../../kit/forms/unsaved-storage.js";
import { longCall, type RpcOutputs, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { KeptState, useKeptState } from "../../shell/kept-state.js";
import { runOnceAtATime, useIsUnderWay } from "../../shell/under-way.js";
import {
  dropUnsentTexts,
  forgetSentText,
  keepUnsentText,
  unsentText,
  useTypedText,
  useUnsentText,
} from "../../shell/unsent-text.js";

type Answer = RpcOutputs["capabilities"]["runDepartmentChip"];

export interface DepartmentTalk {
  /** The text in the question field. */
  question: string;
  /** The question that was answered last. */
  answered: string;
  answer: Answer | null;
  /** Why the latest question got no answer. Null if it got one. */
  failure: string | null;
  correction: string;
  isCorrected: boolean;
}

/** Here, `question` is the one that was answered last. */
type Answered = Omit<DepartmentTalk, "correction" | "answered">;
const UNANSWERED: Answered = { question: "", answer: null, failure: null, isCorrected: false };

/** The last answers by chip. They stay when the dialog closes or the page reloads, because an answer takes minutes. */
const answers = new KeptState<Record<string, Answered | undefined>>({});
const drawer = new UnsavedStorage("department answers", () =>
  Object.entries(answers.get()).flatMap(([name, value]) =>
    value?.answer ? [{ name, value, isOfTab: true }] : [],
  ),
);
for (const { name, value } of drawer.takeOwn()) if (isAnswered(value)) answers.change({ [name]: value });

function isAnswered(value: unknown): value is Answered {
  const { question, answer } = Object(value);
  return (
    typeof question === "string" && typeof answer?.answer === "string" && Array.isArray(answer.definitions)
  );
}

const questionKey = (id: string) => `department ${id} question`;
const correctionKey = (id: string) => `department ${id} correction`;

export function useDepartmentTalk(id: string): DepartmentTalk {
  const answered = useKeptState(answers, (all) => all[id]) ?? UNANSWERED;
  const [question] = useTypedText(questionKey(id), answered.question);
  return {
    ...answered,
    question,
    answered: answered.question,
    correction: useUnsentText(correctionKey(id)),
  };
}

export const typeQuestion = (id: string, text: string) => keepUnsentText(questionKey(id), text);
export const typeCorrection = (id: string, text: string) => keepUnsentText(correctionKey(id), text);

const askName = (id: string) => `department chip ${id}`;
const correctionName = (id: string) => `correction ${id}`;

export function useIsAsking(id: string): { isAsking: boolean; isSending: boolean } {
  return { isAsking: useIsUnderWay(askName(id)), isSending: useIsUnderWay(correctionName(id)) };
}

/**
 * Asks the chip a question. The last answer stays until the new one arrives. Returns why the chip didn't answer. Null
 * if it did, or if it is still working on another question.
 */
export function askDepartment(id: string, question: string): Promise<string | null> {
  const last = () => answers.get()[id] ?? UNANSWERED;
  return runOnceAtATime(askName(id), async () => {
    answers.change({ [id]: { ...last(), failure: null } });
    try {
      const answer = await server.capabilities.runDepartmentChip.mutate({ id, question }, longCall);
      answers.change({ [id]: { question, answer, failure: null, isCorrected: false } });
      // Delete the typed correction, because it was about the previous answer.
      typeCorrection(id, "");
      if (unsentText(questionKey(id)).trim() === question) dropUnsentTexts(questionKey(id));
      return null;
    } catch (error) {
      const failure = errorSentence(error, "The chip did not answer");
      answers.change({ [id]: { ...last(), failure } });
      return failure;
    }
  });
}

export function sendCorrection(id: string, answerId: string, correction: string): Promise<unknown> {
  return runOnceAtATime(correctionName(id), async () => {
    try {
      await server.capabilities.correctAnswer.mutate({ answerId, correction });
      forgetSentText(correctionKey(id), correction);
      answers.change({ [id]: { ...(answers.get()[id] ?? UNANSWERED), isCorrected: true } });
      showToast("Correction recorded", "success");
    } catch (error) {
      showToast(errorSentence(error, "Couldn't record the correction"), "error");
    }
  });
}
