/*
 * Shows where the email connection for client notifications comes from and lets the user send a
 * test email. If the organization supplies the connection, its values are listed; otherwise the
 * reason from the feature gate takes their place. The test button depends on the gate alone and
 * keeps its result in its own state.
 */
import { useState } from "react";
import { Button } from "../../kit/button.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Failure } from "../../kit/failure.js";
import { Spinner } from "../../kit/loading.js";
import { rpc } from "../../kit/rpc.js";
import { useAction } from "../../kit/use-action.js";
import { FeatureGateReason, useFeatureGate } from "../../shell/feature-gate.js";
import { SettingsRow, SettingsSection } from "../dialog/settings-section.js";
import { OrgManagedNotice, OrgManagedValues, useConnection } from "./org-managed.js";

export default function ClientNotificationsPane() {
  const connection = useConnection("email");
  const gate = useFeatureGate("email");
  return (
    <SettingsSection
      title="Client notifications"
      hint="Email for client version notifications. Your organization sets the connection."
    >
      {connection?.source === "organization" ? (
        <>
          <OrgManagedNotice {...connection} />
          <OrgManagedValues {...connection} />
        </>
      ) : (
        <FeatureGateReason reason={gate.reason} />
      )}
      {gate.on && <EmailTestButton />}
    </SettingsSection>
  );
}

interface TestResult {
  text: string;
  isFailure: boolean;
}

function EmailTestButton() {
  const [result, setResult] = useState<TestResult | null>(null);
  // Gives both kinds of failure the same prefix and form, whether the server answered with an
  // error or the call itself failed.
  const fail = (reason: string) => setResult({ text: `Failed: ${reason}`, isFailure: true });
  const test = useAction(rpc.notify.sendTest, {
    // A call that succeeds can still report that the email wasn't sent, so `ok` is checked before
    // the success text. `||` also replaces an empty error text with "unknown error".
    onDone({ ok, to, error }) {
      if (!ok) return fail(error || "unknown error");
      setResult({ text: `Sent to ${to}. If it arrives, notifications will send.`, isFailure: false });
    },
    onFailed: (error) => fail(errorSentence(error, "unknown error")),
  });
  const send = () => {
    // Removes the old result first, so that it can't be taken for the result of the test now
    // running.
    setResult(null);
    test.run();
  };
  return (
    <SettingsRow
      label="Test the connection"
      hint="Sends a real email to your own address through your organization's email connection. Nothing else is sent."
      control={
        <Button type="button" size="sm" disabled={test.isBusy} onClick={send}>
          {test.isBusy && <Spinner />} Send test email
        </Button>
      }
    >
      {result?.isFailure ? <Failure>{result.text}</Failure> : <p role="status">{result?.text}</p>}
    </SettingsRow>
  );
}
