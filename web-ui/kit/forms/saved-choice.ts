import { useRef, useState } from "react";
import { errorSentence } from "../error-sentence.js";
import { showToast } from "../toast-store.js";
import { useIsShown } from "../use-is-shown.js";

/**
 * For a switch or select that saves at once. The control shows the stored value. If a change fails, `error` has the
 * reason until the next attempt. If the control is gone by then, a toast shows the reason.
 *
 * ```tsx
 * const browser = useSavedChoice((name: string) => save("linkBrowser", name));
 * <Field label="Open links in" error={browser.error}>
 * <Select value={config.linkBrowser} onChange={({ target }) => browser.choose(target.value)} …>
 * ```
 */
export function useSavedChoice<Value>(save: (value: Value) => Promise<unknown>) {
  const [state, setState] = useState<{ error: string | null; isSaving: boolean }>({
    error: null,
    isSaving: false,
  });
  const attempts = useRef(0);
  const isShown = useIsShown();
  const choose = async (value: Value) => {
    attempts.current += 1;
    const attempt = attempts.current;
    setState({ error: null, isSaving: true });
    let error: string | null = null;
    try {
      await save(value);
    } catch (reason) {
      error = errorSentence(reason);
    }
    if (!isShown()) {
      if (error) showToast(error, "error");
    } else if (attempt === attempts.current) setState({ error, isSaving: false });
  };
  return { ...state, choose: (value: Value) => void choose(value) };
}
