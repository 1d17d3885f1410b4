import { errorSentence } from "../../kit/error-sentence.js";
import { longCall, type RpcOutputs, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { KeptState, useKeptState } from "../../shell/kept-state.js";
import { onceAtATime, useIsUnderWay } from "../../shell/under-way.js";

type Answer = RpcOutputs["capabilities"]["runDepartmentChip"];

export interface DepartmentTalk {
  question: string;
  answer: Answer | null;
  correction: string;
  isCorrected: boolean;
}

const EMPTY: DepartmentTalk = { question: "", answer: null, correction: "", isCorrected: false };

/** By chip, for the life of the page: an answer takes minutes, and nobody waits for it with folded hands. */
const talks = new KeptState<Record<string, DepartmentTalk | undefined>>({});

export const useDepartmentTalk = (id: string) => useKeptState(talks, (all) => all[id]) ?? EMPTY;

export function changeTalk(id: string, change: Partial<DepartmentTalk>): void {
  talks.change({ [id]: { ...(talks.get()[id] ?? EMPTY), ...change } });
}

const askName = (id: string) => `department chip ${id}`;
const correctionName = (id: string) => `correction ${id}`;

export function useIsAsking(id: string): { isAsking: boolean; isSending: boolean } {
  return { isAsking: useIsUnderWay(askName(id)), isSending: useIsUnderWay(correctionName(id)) };
}

export function askDepartment(id: string, question: string): Promise<unknown> {
  return onceAtATime(askName(id), async () => {
    changeTalk(id, { answer: null, correction: "", isCorrected: false });
    try {
      changeTalk(id, {
        answer: await server.capabilities.runDepartmentChip.mutate({ id, question }, longCall),
      });
    } catch (error) {
      showToast(errorSentence(error, "The chip did not answer"), "error");
    }
  });
}

export function sendCorrection(id: string, answerId: string, correction: string): Promise<unknown> {
  return onceAtATime(correctionName(id), async () => {
    try {
      await server.capabilities.correctAnswer.mutate({ answerId, correction });
      changeTalk(id, { correction: "", isCorrected: true });
      showToast("Correction recorded", "success");
    } catch (error) {
      showToast(errorSentence(error, "Couldn't record the correction"), "error");
    }
  });
}
