import type { ComponentType } from "react";
import { TIME_TRACKERS, type TimeDestination, TRACKER_SETTINGS } from "../../../common/time/trackers.js";
import { Button } from "../../kit/button.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Field } from "../../kit/field.js";
import { DraftKind } from "../../kit/forms/drafts.js";
import { UnsavedMark } from "../../kit/forms/unsaved-mark.js";
import { useDraft } from "../../kit/forms/use-draft.js";
import { Input } from "../../kit/input.js";
import { type RpcOutputs, rpc } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { useAction } from "../../kit/use-action.js";
import { Notice } from "../../shell/cards/notice.js";
import { ReadState } from "../../shell/read-state.js";
import { MarrowbyConnection } from "./marrowby-connection.js";
import { Tracker } from "./tracker.js";
import { TrackerStatus, useIsRefused, WATCHED } from "./tracker-status.js";

type Destination = RpcOutputs["time"]["destination"];

interface TrackerSection {
  Connection: ComponentType<{ isConnected: boolean }>;
  /** Describes the cards whose time always goes to this tracker, whatever the user has chosen. */
  ownCards?: string;
}

/** The page shows the trackers in this order. */
const SECTIONS: Record<TimeDestination, TrackerSection> = {
  clockify: { Connection: Clockify },
  marrowby: {
    Connection: MarrowbyConnection,
    ownCards: "Cards with a Marrowby ticket, or on a board linked to Marrowby",
  },
  teamwork: { Connection: Teamwork },
};

/** Lets the user choose which tracker gets their time, and connect each tracker. */
export default function TimeTrackingSettings() {
  const destination = rpc.time.destination.useQuery(undefined, WATCHED);
  return (
    <div className="flex flex-col gap-6">
      <p className="note-width text-muted">
        Where your time goes when you finish a task. This is your own setting — teammates on the other tracker
        keep theirs.
      </p>
      <ReadState query={destination}>
        {(data) => (
          <>
            {data.note && <Notice>{data.note.replace(TRACKER_SETTINGS, "below")}</Notice>}
            <DestinationChoice {...data} />
            {Object.entries(SECTIONS).map(([name, { Connection }]) => (
              <Connection key={name} isConnected={data.available.some((tracker) => tracker === name)} />
            ))}
          </>
        )}
      </ReadState>
    </div>
  );
}

/** Shows where the time of each kind of card is logged. */
function Routes({ routes, available }: Pick<Destination, "routes" | "available">) {
  const { marrowby, teamwork, others } = routes;
  const only = marrowby === others && teamwork === others ? others : null;
  const isRefused = useIsRefused(only);
  // If the tracker refuses the key, its own section below explains why.
  if (only) return isRefused ? null : <p>{`Your time goes to ${TIME_TRACKERS[only]}.`}</p>;
  const nameOf = (tracker: typeof others) => (tracker ? TIME_TRACKERS[tracker] : "not logged");
  return (
    <ul aria-label="Where your time goes" className="flex flex-col gap-1">
      {available.map((name) => {
        const { ownCards } = SECTIONS[name];
        return ownCards && <li key={name}>{`${ownCards}: ${TIME_TRACKERS[name]}`}</li>;
      })}
      <li>{`Cards on a board that logs time to Teamwork: ${nameOf(teamwork)}`}</li>
      <li>{`All other cards: ${nameOf(others)}`}</li>
    </ul>
  );
}

function DestinationChoice({ destination, available, routes, note }: Destination) {
  const cache = rpc.useUtils();
  const choose = useAction(rpc.time.setDestination, {
    failureText: "Could not save the destination",
    onDone: () => {
      showToast("Destination saved", "success");
      return cache.time.invalidate();
    },
  });
  if (available.length === 0) return note ? null : <p>No tracker is set up yet.</p>;
  if (available.length === 1) return <Routes routes={routes} available={available} />;
  return (
    // biome-ignore lint/a11y/useSemanticElements: browsers draw a frame around a fieldset.
    <div role="group" aria-label="Send my time to" className="flex flex-col gap-1.5">
      <span className="text-label font-medium text-muted">Send my time to</span>
      <div className="flex flex-wrap gap-2">
        {available.map((name) => (
          <Button
            key={name}
            type="button"
            size="sm"
            aria-pressed={name === destination}
            disabled={choose.isBusy}
            onClick={() => choose.run({ destination: name })}
          >
            {TIME_TRACKERS[name]}
          </Button>
        ))}
      </div>
      {destination && <Routes routes={routes} available={available} />}
    </div>
  );
}

function Teamwork({ isConnected }: { isConnected: boolean }) {
  return (
    <Tracker title="Teamwork">
      {isConnected && <TrackerStatus tracker="teamwork" />}
      <p className="text-muted">
        {isConnected
          ? "Manage the site and key under Integrations."
          : "Not set up. Connect it under Integrations to log time there."}
      </p>
    </Tracker>
  );
}

const NO_CLOCKIFY = { apiKey: "", workspaceId: "" };
/** Identifies the notice that an API key was refused, so that a newer one replaces it. */
const KEY_FAILURE = "clockify key";
/** Identifies the notices that Clockify was connected or disconnected, so that a newer one replaces the other. */
const CONNECTION = "clockify connection";
const clockifyDrafts = new DraftKind<typeof NO_CLOCKIFY>("clockify-connection", { hasSecret: true });

function Clockify({ isConnected }: { isConnected: boolean }) {
  const cache = rpc.useUtils();
  const isRefused = useIsRefused(isConnected ? "clockify" : null);
  const draft = useDraft(clockifyDrafts, "", NO_CLOCKIFY);
  const { apiKey, workspaceId } = draft.value;
  // Also called after a failure, because the server stores a refused key too.
  const refresh = () => cache.time.invalidate();
  const connect = useAction(rpc.time.configureClockify, {
    failureKey: KEY_FAILURE,
    onDone: ({ name }) => {
      const sentence = name ? `Connected to Clockify as ${name}` : "Connected to Clockify";
      showToast(sentence, "success", { key: CONNECTION });
      draft.discard();
      return refresh();
    },
    onFailed: (error) => {
      showToast(errorSentence(error), "error", { key: KEY_FAILURE });
      void refresh();
    },
  });
  const disconnect = useAction(rpc.time.disconnectClockify, {
    onDone: () => {
      showToast("Clockify disconnected", "success", { key: CONNECTION });
      return refresh();
    },
  });
  // If the key was refused, also show the form, so that the user can correct the key.
  const hasForm = !isConnected || isRefused || draft.isChanged;
  return (
    <Tracker
      title="Clockify"
      action={
        isConnected && (
          <Button
            type="button"
            size="sm"
            aria-label="Disconnect Clockify"
            disabled={disconnect.isBusy}
            onClick={() => disconnect.run()}
          >
            Disconnect
          </Button>
        )
      }
    >
      {isConnected && <TrackerStatus tracker="clockify" />}
      {hasForm ? (
        <form
          className="flex flex-col items-start gap-3"
          onSubmit={(event) => {
            event.preventDefault();
            if (!apiKey.trim() || connect.isBusy) return;
            connect.run({
              apiKey: apiKey.trim(),
              ...(workspaceId.trim() && { workspaceId: workspaceId.trim() }),
            });
          }}
        >
          <div className="grid w-full gap-4 sm:grid-cols-2">
            <Field
              label="API key"
              hint="Clockify → Profile Settings → API. A workspace on a custom subdomain needs a key generated there."
            >
              <Input
                type="password"
                autoComplete="off"
                value={apiKey}
                placeholder="Paste your Clockify API key"
                onChange={({ target }) => draft.change({ apiKey: target.value })}
              />
            </Field>
            <Field
              label="Workspace id (optional)"
              hint="Only if you belong to several and do not want your active one."
            >
              <Input
                value={workspaceId}
                onChange={({ target }) => draft.change({ workspaceId: target.value })}
              />
            </Field>
          </div>
          <div className="flex flex-wrap items-center gap-2">
            <Button size="sm" disabled={!apiKey.trim() || connect.isBusy}>
              {connect.isBusy ? "Checking…" : "Connect Clockify"}
            </Button>
            <UnsavedMark draft={draft} />
          </div>
        </form>
      ) : (
        <p className="text-muted">Your key is stored on this machine only.</p>
      )}
    </Tracker>
  );
}
