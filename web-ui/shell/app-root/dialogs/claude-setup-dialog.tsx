import { useEffect, useEffectEvent, useState } from "react";
import { Button } from "../../../kit/button.js";
import { errorSentence } from "../../../kit/error-sentence.js";
import { Failure } from "../../../kit/failure.js";
import { Modal } from "../../../kit/modal.js";
import { type RpcInputs, rpc, server } from "../../../kit/rpc.js";
import { useAction } from "../../../kit/use-action.js";
import { pageCache } from "../../page-cache.js";
import { SetupTerminal } from "./setup-terminal.js";

type Step = RpcInputs["claudeSetup"]["start"]["step"];

const POLL_MS = 3000;

const steps: Record<Step, { action: string; text: string }> = {
  install: {
    action: "Install Claude Code",
    text: "Plenara runs your tasks with Claude Code, and it is not installed on this computer. The official installer runs in the terminal below.",
  },
  login: {
    action: "Sign in to Claude",
    text: "Claude Code is installed but not signed in. Start it below and follow its sign-in steps with your own Claude account.",
  },
};

/** Helps the user to install Claude Code and to sign in. Closes by itself once both are done. */
export function ClaudeSetupDialog({ onClose }: { onClose: () => void }) {
  const [running, setRunning] = useState<{ step: Step; since: number } | null>(null);
  /** How many steps were started. Each one gets its own terminal view. */
  const [starts, setStarts] = useState(0);
  const [error, setError] = useState<string | null>(null);
  const poll = { refetchInterval: running ? POLL_MS : (false as const) };
  const status = rpc.claudeSetup.status.useQuery(undefined, poll);
  const life = rpc.claudeSetup.alive.useQuery(undefined, { ...poll, enabled: running !== null });
  const stop = useAction(rpc.claudeSetup.stop, { onFailed: () => {} });
  const start = useAction(rpc.claudeSetup.start, { onFailed: (reason) => setError(errorSentence(reason)) });

  const readStatus = useEffectEvent(() => void status.refetch());
  // Ignore a response from before the step was started, because it says nothing about this step.
  const hasEnded = running !== null && life.data?.alive === false && life.dataUpdatedAt >= running.since;
  useEffect(() => {
    if (!hasEnded) return;
    setRunning(null);
    readStatus();
  }, [hasEnded]);

  const isReady = status.data?.installed === true && status.data.loggedIn;
  const stopSignIn = useEffectEvent(() => {
    if (running?.step === "login") stop.run(undefined);
    setRunning(null);
    // Check the tools again, otherwise the notice about missing tools would still list Claude Code.
    if (starts > 0)
      void server.dependencies.recheck.mutate().then(() => pageCache.dependencies.status.invalidate());
  });
  useEffect(() => {
    // End the sign-in, otherwise Claude would wait for a first prompt in a terminal that is no longer visible.
    if (isReady) stopSignIn();
  }, [isReady]);

  if (!status.data || isReady) return null;
  const step: Step = status.data.installed ? "login" : "install";
  const begin = () => {
    setError(null);
    start.run({ step }, () => {
      setRunning({ step, since: Date.now() });
      setStarts((count) => count + 1);
    });
  };
  const close = () => {
    // Also stops a step that has already ended, because the server keeps its last screen until it is stopped.
    if (starts > 0) stop.run(undefined);
    onClose();
  };
  return (
    <Modal
      open
      size="lg"
      title="Set up Claude Code"
      onClose={close}
      footer={
        <>
          <Button type="button" variant="ghost" onClick={close}>
            Not now
          </Button>
          <Button type="button" onClick={() => void status.refetch()}>
            Check again
          </Button>
          <Button
            type="button"
            variant="primary"
            disabled={start.isBusy || running?.step === step}
            onClick={begin}
          >
            {steps[step].action}
          </Button>
        </>
      }
    >
      <p>{steps[step].text}</p>
      <Failure className="mt-3">{error}</Failure>
      {starts > 0 && (
        <div className="mt-4 flex h-80 flex-col overflow-hidden rounded-card border border-hairline">
          <SetupTerminal key={starts} />
        </div>
      )}
    </Modal>
  );
}
