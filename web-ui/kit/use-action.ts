import { errorSentence } from "./error-sentence.js";
import type { longCall } from "./rpc.js";
import { showToast, withdrawToast } from "./toast-store.js";
import { useIsShown } from "./use-is-shown.js";

interface ActionOptions<Input, Output> {
  /** Also called if the component is gone by then. Runs before the `then` of `run`. */
  onDone?: (output: Output, input: Input) => unknown;
  /** Called if the action fails, instead of showing a toast. */
  onFailed?: (error: unknown, input: Input) => void;
  /** The toast's text if the error has none. */
  failureText?: string;
  /**
   * The key of the toast about a failure. The toast with this key is removed once the action succeeds, because it is no
   * longer true.
   */
  failureKey?: string;
  trpc?: typeof longCall;
}

export interface Action<Input, Output> {
  /**
   * Never throws. `then` is for changes to the screen, such as closing, opening or selecting something. It is called
   * for each run, but only while the component is shown. What belongs to the action itself goes into `onDone`.
   */
  run(input: Input, then?: (output: Output) => void): void;
  isBusy: boolean;
}

/** The part of a procedure's hook that `useAction` needs. */
interface MutationProcedure<Input, Output> {
  useMutation(options: {
    trpc?: typeof longCall;
    onSuccess(output: Output, input: Input): unknown;
    onError(error: unknown, input: Input): void;
  }): { mutateAsync(input: Input): Promise<Output>; isPending: boolean };
}

/** Returns an action that changes something on the server. If it fails, a toast shows the server's message. */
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
