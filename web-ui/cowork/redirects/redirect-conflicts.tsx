import { useEffect, useEffectEvent, useRef, useState } from "react";
import { counted } from "../../kit/counted.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Failure } from "../../kit/failure.js";
import { largeAnswer, type RpcOutputs, rpc } from "../../kit/rpc.js";
import { useSettled } from "../../shell/use-settled.js";
import { ProjectField } from "./map-form.js";
import { RedirectConflictCard } from "./redirect-conflict-card.js";
import { exportInput, isNothingLeft, leftByHand, pageAddress, type RedirectMap } from "./redirect-map.js";
import { useHasBeenSeen } from "./use-has-been-seen.js";

type Conflict = RpcOutputs["seo"]["analyse"]["conflicts"][number];
type Decisions = RpcOutputs["seo"]["listDecisions"];

/** Only this many cards are rendered at once, because thousands would take seconds. */
const PORTION = 40;

export interface KnownDecisions {
  /** The decisions by the id of their finding. Null until they have been read, and if no project is chosen. */
  byFinding: ReadonlyMap<string, Decisions[number]> | null;
  problem: string | null;
}

export function useDecisions(projectId: string | null): KnownDecisions {
  const query = rpc.seo.listDecisions.useQuery(
    { slug: projectId ?? "" },
    { enabled: projectId !== null, retry: false, trpc: largeAnswer },
  );
  return {
    byFinding: query.data ? new Map(query.data.map((decision) => [decision.findingId, decision])) : null,
    problem: query.error ? errorSentence(query.error) : null,
  };
}

/**
 * Returns the decision about a conflict, with its destination as the map writes it now. Null if the chosen destination
 * is no longer in the map. The export ignores such a decision too.
 */
export function heldDecision(
  decision: Decisions[number],
  { candidates }: Pick<Conflict, "candidates">,
  siteUrl: string,
): Decisions[number] | null {
  const { action, custom, destination: chosen } = decision;
  if (action !== "redirect" || custom || candidates.some(({ destination }) => destination === chosen))
    return decision;
  // Compare full addresses, because the decision may contain one. The map only lists pages as paths once the site's
  // address is known.
  const address = pageAddress(siteUrl, chosen);
  const now = address && candidates.find(({ destination }) => pageAddress(siteUrl, destination) === address);
  return now ? { ...decision, destination: now.destination } : null;
}

interface RedirectConflictsProps {
  map: RedirectMap;
  conflicts: readonly Conflict[];
  decisions: KnownDecisions;
  undecided: number;
}

export function RedirectConflicts({ map, conflicts, decisions, undecided }: RedirectConflictsProps) {
  const { siteUrl, projectId } = map;
  const settled = useSettled(siteUrl);
  if (conflicts.length === 0) {
    const { read } = map;
    const canExport = read !== null && exportInput(read) !== null;
    const isFixed =
      read?.analysis.areLinesJudged &&
      isNothingLeft(leftByHand(map)) &&
      (canExport || read.analysis.autoFixed === 0);
    return (
      <p>
        No conflicting redirects.
        {isFixed && " Everything wrong with this map was fixable without asking."}
      </p>
    );
  }
  return (
    <section aria-labelledby="redirect-conflicts" className="flex flex-col gap-4">
      <h3 id="redirect-conflicts" className="font-semibold">
        {decisions.problem
          ? counted(conflicts.length, "conflict")
          : `${undecided} of ${conflicts.length} still need a decision`}
      </h3>
      {projectId === null ? (
        <>
          <p className="text-warn">
            Pick a project to record decisions against, or these answers cannot be remembered.
          </p>
          <ProjectField projectId={projectId} />
        </>
      ) : (
        <>
          <Failure>{decisions.problem}</Failure>
          <ConflictCards slug={projectId} siteUrl={settled} conflicts={conflicts} decisions={decisions} />
        </>
      )}
    </section>
  );
}

interface ConflictCardsProps extends Pick<RedirectConflictsProps, "conflicts" | "decisions"> {
  slug: string;
  siteUrl: string;
}

function ConflictCards({ slug, siteUrl, conflicts, decisions }: ConflictCardsProps) {
  const [shown, setShown] = useState(PORTION);
  return (
    <>
      {conflicts.slice(0, shown).map((conflict) => (
        <RedirectConflictCard
          key={conflict.findingId}
          slug={slug}
          siteUrl={siteUrl}
          conflict={conflict}
          {...decisionOf(conflict, decisions, siteUrl)}
        />
      ))}
      {shown < conflicts.length && <MoreBelow key={shown} onSeen={() => setShown(shown + PORTION)} />}
    </>
  );
}

function decisionOf(conflict: Conflict, { byFinding }: KnownDecisions, siteUrl: string) {
  const stored = byFinding?.get(conflict.findingId);
  if (!stored) return {};
  const decision = heldDecision(stored, conflict, siteUrl);
  return decision ? { decision } : { lostChoice: stored.destination };
}

/** Shows more cards when the user scrolls to the end. */
function MoreBelow({ onSeen }: { onSeen: () => void }) {
  const element = useRef<HTMLParagraphElement>(null);
  const isSeen = useHasBeenSeen(element);
  const report = useEffectEvent(onSeen);
  useEffect(() => {
    if (isSeen) report();
  }, [isSeen]);
  return (
    <p ref={element} className="text-label text-faint">
      More below…
    </p>
  );
}
