/*
 * Draws the choice between joining and creating from the state passed in, and reports the user's
 * choice through its change function. What is on offer decides the layout: two option cards if
 * both are possible, otherwise the plain view of the one that is, or neither. A failure to load
 * the team's projects is shown only when joining isn't offered, apart from the step's own failure.
 */
import { useId } from "react";
import { Failure } from "../../kit/failure.js";
import { Spinner } from "../../kit/loading.js";
import { CreateView } from "./create-view.js";
import { JoinView } from "./join-view.js";
import { OptionCard } from "./option-card.js";
import type { BrainStep as BrainState } from "./use-brain-step.js";

/** Asks whether to join a project of the team or create a new one. */
export function BrainStep({ state }: { state: BrainState }) {
  const { offersJoin, offersCreate, draft, change, teamFailure, failure } = state;
  // Both cards get the same name so that they form one group, and useId keeps it distinct from
  // other groups on the page.
  const name = useId();
  // Returns before the layout is picked, so neither view appears while the team's projects are
  // loading.
  if (state.isLoadingTeam) {
    return (
      <p className="flex items-center gap-2 text-muted">
        <Spinner /> Loading team projects…
      </p>
    );
  }
  return (
    <div className="flex flex-col gap-3">
      {offersJoin && offersCreate ? (
        <div role="radiogroup" aria-label="Which project it is" className="flex flex-col gap-2.5">
          <OptionCard
            name={name}
            title="Join a team project"
            isSelected={draft.choice === "join"}
            onSelect={() => change({ choice: "join" })}
          >
            <JoinView state={state} />
          </OptionCard>
          <OptionCard
            name={name}
            title="Create a new project"
            isSelected={draft.choice === "create"}
            onSelect={() => change({ choice: "create" })}
          >
            <CreateView state={state} />
          </OptionCard>
        </div>
      ) : offersJoin ? (
        <JoinView state={state} />
      ) : (
        offersCreate && <CreateView state={state} />
      )}
      {/* This isn't shown as an error, because most users have no team cloud. */}
      {!offersJoin && teamFailure && <p className="text-label text-faint">{teamFailure}</p>}
      <Failure>{failure}</Failure>
    </div>
  );
}
