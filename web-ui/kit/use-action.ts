import { errorSentence } from "./error-sentence.js";
import type { longCall } from "./rpc.js";
import { showToast, takeBackToast } from "./toast-store.js";
import { useIsShown } from "./use-is-shown.js";

interface ActionOptions<Input, Output> {
  /** Called also when the component is gone by then, and before what `run` was given. */
  onDone?: (output: Output, input: Input) => unknown;
  /** Takes the place of the toast. */
  onFailed?: (error: unknown, input: Input) => void;
  /** The toast's text when the failure has none. */
  failureText?: string;
  /** For a toast that is untrue once the action has succeeded, such as that a key was refused. */
  failureKey?: string;
  trpc?: typeof longCall;
}

export interface Action<Input, Output> {
  /**
   * Never throws. `then` is for the screen: it closes, opens or chooses something, for each of several runs, and only while
   * the component is shown. What belongs to the change itself is `onDone`.
   */
  run(input: Input, then?: (output: Output) => void): void;
  isBusy: boolean;
}

/** As much of a procedure's hook as is needed here. */
interface MutationProcedure<Input, Output> {
  useMutation(options: {
    trpc?: typeof longCall;
    onSuccess(output: Output, input: Input): unknown;
    onError(error: unknown, input: Input): void;
  }): { mutateAsync(input: Input): Promise<Output>; isPending: boolean };
}

/** A change whose failure shows the server's sentence in a toast. */
export function useAction<Input, Output>(
  procedure: MutationProcedure<Input, Output>,
  options: ActionOptions<Input, Output> = {},
): Action<Input, Output> {
  const { onDone, onFailed, failureText, failureKey, trpc } = options;
  const isShown = useIsShown();
  const mutation = procedure.useMutation({
    trpc,
    onSuccess: (output, input) => {
      if (failureKey) takeBackToast(failureKey);
      return onDone?.(output, input);
    },
    onError: (error, input) => {
      if (onFailed) onFailed(error, input);
      else showToast(errorSentence(error, failureText), "error", { key: failureKey });
    },
  });
  return {
    // The library's own callbacks for one call are left out when another one follows.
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
