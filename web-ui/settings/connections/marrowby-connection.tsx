import { Button } from "../../kit/button.js";
import { Field } from "../../kit/field.js";
import { DraftKind } from "../../kit/forms/drafts.js";
import { UnsavedMark } from "../../kit/forms/unsaved-mark.js";
import { useDraft } from "../../kit/forms/use-draft.js";
import { Input } from "../../kit/input.js";
import { type RpcOutputs, rpc } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { useAction } from "../../kit/use-action.js";
import { ReadState } from "../../shell/read-state.js";
import { Tracker } from "./tracker.js";
import { TrackerStatus, useKeyTrouble, WATCHED } from "./tracker-status.js";

/** Connects this machine to Marrowby. */
export function MarrowbyConnection() {
  const status = rpc.marrowby.status.useQuery(undefined, WATCHED);
  return (
    <ReadState query={status}>
      {(data) => (data.configured ? <Connected {...data} /> : <Disconnected />)}
    </ReadState>
  );
}

/**
 * Returns a function that reloads everything that depends on the connection, so that boards show their tickets at once.
 */
function useRefresh() {
  const cache = rpc.useUtils();
  return () => Promise.all([cache.marrowby.invalidate(), cache.time.invalidate()]);
}

function Connected({ baseUrl, source }: RpcOutputs["marrowby"]["status"]) {
  const refresh = useRefresh();
  const verify = useAction(rpc.marrowby.verify, {
    failureText: "Marrowby rejected the saved token",
    failureKey: "marrowby token",
    onDone: ({ name }) => showToast(`Marrowby accepts the token for ${name}`, "success"),
  });
  const disconnect = useAction(rpc.marrowby.disconnect, {
    failureText: "Marrowby could not be disconnected",
    onDone: ({ revoked }) => {
      const text = revoked
        ? "Marrowby disconnected. Its token was revoked in Marrowby."
        : "Marrowby disconnected";
      showToast(text, "success");
      return refresh();
    },
  });
  const isBusy = verify.isBusy || disconnect.isBusy;
  const trouble = useKeyTrouble("marrowby");
  const connectionText = `${trouble ? "Set up for" : "Connected to"} ${baseUrl}`;
  return (
    <Tracker
      title="Marrowby"
      action={
        <>
          <Button type="button" size="sm" disabled={isBusy} onClick={() => verify.run()}>
            {verify.isBusy ? "Checking…" : "Verify"}
          </Button>
          <Button
            type="button"
            size="sm"
            aria-label="Disconnect Marrowby"
            disabled={isBusy}
            onClick={() => disconnect.run()}
          >
            Disconnect
          </Button>
        </>
      }
    >
      {trouble && <TrackerStatus tracker="marrowby" />}
      <p className="text-muted wrap-anywhere">
        {source === "quellan"
          ? `${connectionText} through your Quellan sign-in. Marrowby issued the token for this machine, and it is stored here only.`
          : `${connectionText}. Your token is stored on this machine only.`}
      </p>
    </Tracker>
  );
}

const EMPTY = { baseUrl: "", apiToken: "" };
const drafts = new DraftKind<typeof EMPTY>("marrowby-connection", { hasSecret: true });

function Disconnected() {
  const refresh = useRefresh();
  const draft = useDraft(drafts, "", EMPTY);
  const { baseUrl, apiToken } = draft.value;
  const connect = useAction(rpc.marrowby.connect, {
    failureText: "Marrowby rejected that token",
    failureKey: "marrowby token",
    onDone: ({ name }) => {
      draft.discard();
      showToast(`Connected to Marrowby as ${name}`, "success");
      return refresh();
    },
  });
  const canConnect = baseUrl.trim() !== "" && apiToken.trim() !== "" && !connect.isBusy;
  return (
    <Tracker title="Marrowby">
      <p className="note-width text-muted">
        Signing in to Quellan connects Marrowby for you. If it did not, or after Disconnect, sign out of
        Quellan and sign in again, or paste a token below.
      </p>
      <form
        className="flex flex-col items-start gap-3"
        onSubmit={(event) => {
          event.preventDefault();
          if (canConnect) connect.run({ baseUrl: baseUrl.trim(), apiToken: apiToken.trim() });
        }}
      >
        <div className="grid w-full gap-4 sm:grid-cols-2">
          <Field
            label="Marrowby address"
            hint="For example marrowby.example.com. https:// is added if you leave it out."
          >
            <Input
              value={baseUrl}
              placeholder="marrowby.example.com"
              onChange={({ target }) => draft.change({ baseUrl: target.value })}
            />
          </Field>
          <Field
            label="Integration token"
            hint="Marrowby > My Account > API tokens. It only works for ticket lookup and time logging."
          >
            <Input
              type="password"
              autoComplete="off"
              value={apiToken}
              placeholder="Paste your Marrowby token"
              onChange={({ target }) => draft.change({ apiToken: target.value })}
            />
          </Field>
        </div>
        <div className="flex flex-wrap items-center gap-2">
          <Button size="sm" disabled={!canConnect}>
            {connect.isBusy ? "Checking…" : "Connect Marrowby"}
          </Button>
          <UnsavedMark draft={draft} />
        </div>
      </form>
    </Tracker>
  );
}
