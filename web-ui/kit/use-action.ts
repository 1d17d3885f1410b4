import { errorSentence } from "./error-sentence.js";
import type { longCall } from "./rpc.js";
import { showToast, withdrawToast } from "./toast-store.js";
import { useIsShown } from "./use-is-shown.js";

interface ActionOptions<Input, Output> {
  /** Also called if the component is gone by then. Runs before the `then` of `run`. */
  onDone?: (output: Output, input: Input) => unknown;
  /** Replaces the toast. */
  onFailed?: (error: unknown, input: Input) => void;
  /** The toast's text if the error has none. */
  failureText?: string;
  /**
   * The key of a toast that is no longer true once the action succeeds, such as one that says that a key was refused.
   */
  failureKey?: string;
  trpc?: typeof longCall;
}

export interface Action<Input, Output> {
  /**
   * Never throws. `then` is for the screen: it closes, opens or selects something. It is called for each run, but only
   * while the component is shown. What belongs to the change itself goes into `onDone`.
   */
  run(input: Input, then?: (output: Output) => void): void;
  isBusy: boolean;
}

/** The part of a procedure's hook that is needed here. */
interface MutationProcedure<Input, Output> {
  useMutation(options: {
    trpc?: typeof longCall;
    onSuccess(output: Output, input: Input): unknown;
    onError(error: unknown, input: Input): void;
  }): { mutateAsync(input: Input): Promise<Output>; isPending: boolean };
}

/** Changes something on the server. If that fails, a toast shows the server's sentence. */
export function useAction<Input, Output>(
  procedure: MutationProcedure<Input, Output>,
  options: ActionOptions<Input, Output> = {},
): Action<Input, Output> {
  const { onDone, onFailed, failureText, failureKey, trpc } = options;
  const isShown = useIsShown();
  const mutation = procedure.useMutation({
    trpc,
    onSuccess: (output, input) => {
      if (failureKey) withdrawToast(failureKey);
      return onDone?.(output, input);
    },
    onError: (error, input) => {
      if (onFailed) onFailed(error, input);
      else showToast(errorSentence(error, failureText), "error", { key: failureKey });
    },
  });
  return {
    // Uses the promise, because the library skips the callbacks of a call if another one follows.
    run: (input, then) =>
      void mutation.mutateAsync(input).then(
        (output) => {
          if (isShown()) then?.(output);
        },
        () => {},
      ),
    isBusy: mutation.isPending,
  };
}
