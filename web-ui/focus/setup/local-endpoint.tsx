/*
 * Edits the address, model and key of a local endpoint as one text of three lines, so that they
 * are saved together and share one error. The stored record is joined into that text, each input
 * shows and replaces one line of it, and endpointOf turns the result back into a record for saving
 * and for the connection test.
 */
import type { FocusSession } from "../../../common/records/focus-session.js";
import { Button } from "../../kit/button.js";
import { Failure } from "../../kit/failure.js";
import { Field } from "../../kit/field.js";
import { useSavedText } from "../../kit/forms/saved-field.js";
import { Input } from "../../kit/input.js";
import { rpc } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { useAction } from "../../kit/use-action.js";
import { changeSetup, sendLastPatch } from "../session/setup-changes.js";
import { endpointOf, linesOf } from "./endpoint-text.js";
import { keptText } from "./typed-texts.js";

export function LocalEndpoint({ session: { id, localLlm } }: { session: FocusSession }) {
  // Both ways of saving, sendLast here and the usual one below, convert the text with endpointOf,
  // so they must stay alike. A text without an address or a model converts to null, which is what
  // isComplete tests for.
  const kept = keptText(id, "localLlm", {
    hasSecret: true,
    isComplete: (text) => endpointOf(text) !== null,
    sendLast: (text) => sendLastPatch(id, { localLlm: endpointOf(text) }),
  });
  // Joining turns missing values into empty lines, so a session without an endpoint gives two line
  // breaks and linesOf still finds three parts.
  const stored = [localLlm?.baseUrl, localLlm?.model, localLlm?.apiKey].join("\n");
  const { control, error } = useSavedText(
    stored,
    (text) => changeSetup(id, { localLlm: endpointOf(text) }),
    kept,
  );
  const test = useAction(rpc.focus.testLocalLlm, {
    onDone: (answer) =>
      answer.ok ? showToast("Endpoint reachable", "success") : showToast(answer.error || "Failed", "error"),
  });
  const lines = linesOf(control.value);
  // Built from the text as it is typed, not from the stored record, so the test button can try an
  // endpoint before it is saved.
  const endpoint = endpointOf(control.value);
  // Gives an input the shared control but only its own line as the value. Typing "m" into the
  // second field turns "base\n\n" into "base\nm\n"; with() copies the array, so the other two
  // lines are carried over unchanged.
  const line = (at: number) => ({
    ...control,
    value: lines[at] ?? "",
    onChange: ({ target }: { target: { value: string } }) =>
      control.onChange({ target: { value: lines.with(at, target.value).join("\n") } }),
  });
  return (
    <div className="flex flex-col gap-3 rounded-card border border-hairline p-3">
      <Field
        label="Endpoint base URL"
        hint="OpenAI-compatible, including /v1 — e.g. http://localhost:11434/v1"
      >
        <Input {...line(0)} spellCheck={false} />
      </Field>
      <Field label="Model name">
        <Input {...line(1)} spellCheck={false} />
      </Field>
      <Field label="API key (optional)">
        <Input {...line(2)} type="password" autoComplete="off" />
      </Field>
      <Failure>{error}</Failure>
      <Button
        type="button"
        className="self-start"
        disabled={!endpoint || test.isBusy}
        onClick={() => endpoint && test.run({ config: endpoint })}
      >
        {test.isBusy ? "Testing…" : "Test connection"}
      </Button>
    </div>
  );
}
