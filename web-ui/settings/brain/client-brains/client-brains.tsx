/*
 * Lists the clients' brains with the state of their loading, and lets the user search them, set up
 * or edit loading, start a run and read its log. One overview query supplies the list, and the
 * editor opens as the detail beside it. Runs reach the screen in two ways: a manual start writes
 * its progress to `launches`, and a poll of the active runs merges job ids into the same state.
 * When the poll sees a change, it also refreshes the lists.
 */
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { Button } from "../../../kit/button.js";
import { counted } from "../../../kit/counted.js";
import { errorSentence } from "../../../kit/error-sentence.js";
import { ListWithDetail } from "../../../kit/list-with-detail.js";
import { cloudRead, longCall, rpc, server } from "../../../kit/rpc.js";
import { SearchInput } from "../../../kit/search-input.js";
import { pageCache } from "../../../shell/page-cache.js";
import { ReadState } from "../../../shell/read-state.js";
import type { EditorTarget, Overview } from "./load-form.js";
import { draftNameOf, LoadProfileEditor, loadDrafts } from "./profile-editor.js";
import { LoadRunLog } from "./run-log.js";
import { type Launch, LoadRunSummary, refreshRuns } from "./run-summary.js";

/**
 * Opening the panel again within a minute reuses the loaded overview, unless it has been
 * invalidated since.
 */
const FRESH_MS = 60_000;
const POLL_MS = 2_000;

/** Shows the clients' own brains, and how this machine fills them. */
export default function ClientBrainsPanel() {
  const query = rpc.brainLoad.list.useQuery(undefined, { ...cloudRead, staleTime: FRESH_MS });
  return (
    <ReadState query={query}>{(data) => (data.enabled ? <ClientBrains overview={data} /> : null)}</ReadState>
  );
}

function ClientBrains({ overview }: { overview: Overview }) {
  const { configs, brains, runs, runErrors, foreign, departments } = overview;
  // Falls back to an empty list, so the brains are shown without entry counts while these load or
  // if they can't be read.
  const counts = rpc.brain.projects.useQuery(undefined, cloudRead).data?.clientBrains ?? [];
  // Runs once, when the list mounts. The order decides which draft opens if several are unsaved:
  // existing setups first, then setups begun from a brain, then the blank form.
  const [editor, edit] = useState<EditorTarget | null>(() => {
    // If the user left an unsaved setup by opening another tab, open it again.
    const targets = [
      ...configs.map((profile) => ({ profile, startWith: null })),
      ...brains.map(({ slug }) => ({ profile: null, startWith: slug })),
      { profile: null, startWith: null },
    ];
    const isKept = (target: EditorTarget) => loadDrafts.entryOf(draftNameOf(target)).isUnsaved;
    return targets.find(isKept) ?? null;
  });
  // Searches the current overview, so the editor gets the latest setup and uses its own copy only
  // if the setup is gone. An undefined slug, from a target without a setup, finds nothing.
  const profileOf = (slug: string | undefined) => configs.find(({ clientSlug }) => clientSlug === slug);
  const [search, setSearch] = useState("");
  const [logs, showLogs] = useState<readonly string[]>([]);
  const [launches, setLaunches] = useState<Readonly<Record<string, Launch>>>({});

  // Overwrites only the clients that were found, including an error left from an earlier start.
  // Other clients keep their last launch, even after their run has ended.
  const running = useRunning((found) => setLaunches((last) => ({ ...last, ...found })));
  // The empty launch replaces the client's previous job id or error before the call begins. A
  // failed call ends up as text in `launches` instead of a rejection, so callers may ignore the
  // promise.
  const start = async (clientSlug: string) => {
    // Builds on the latest state, because starts for several clients and the poll can overlap.
    const launch = (state: Launch) => setLaunches((last) => ({ ...last, [clientSlug]: state }));
    launch({});
    try {
      launch(await server.brainLoad.syncNow.mutate({ clientSlug }, longCall));
    } catch (error) {
      launch({ error: errorSentence(error) });
    }
    // Asks for the active runs at once, after success or failure, instead of waiting for the next
    // poll.
    await pageCache.brainLoad.running.invalidate();
  };

  // Setups whose brain is not in the overview still get a row, or nobody could edit them here.
  // With setups for "a" and "b" but a brain only for "a", "b" is added without projects.
  const orphans = configs
    .filter(({ clientSlug }) => !brains.some(({ slug }) => slug === clientSlug))
    .map(({ clientSlug, clientName }) => ({ slug: clientSlug, name: clientName, projects: [] }));
  const items = [...brains, ...orphans];
  // An empty search shows every item, because every string includes the empty string.
  const words = search.trim().toLowerCase();
  const shown = items.filter(({ slug, name, projects }) =>
    [name, slug, ...projects].some((text) => text.toLowerCase().includes(words)),
  );
  // Shows the bare id if the departments are not available or don't include it.
  const departmentName = (id: string | null) =>
    id === null ? "Organization-wide (everyone)" : (departments?.find((each) => each.id === id)?.name ?? id);
  return (
    <ListWithDetail
      className="flex flex-col gap-4"
      detail={
        editor && (
          <LoadProfileEditor
            target={{ ...editor, profile: profileOf(editor.profile?.clientSlug) ?? editor.profile }}
            overview={overview}
            onClose={() => edit(null)}
            onSaved={(clientSlug, runNow) => {
              // Compares by identity: if the user has opened another target while this one was
              // being saved, that editor stays open.
              edit((now) => (now === editor ? null : now));
              if (runNow) void start(clientSlug);
            }}
          />
        )
      }
    >
      <div className="flex flex-wrap items-center justify-between gap-3">
        <div className="w-80 max-w-full">
          <SearchInput
            aria-label="Search client brains"
            placeholder="Search by client or project"
            value={search}
            onChange={setSearch}
          />
        </div>
        <Button type="button" size="sm" onClick={() => edit({ profile: null, startWith: null })}>
          + New client brain
        </Button>
      </div>
      {items.length === 0 && <p className="text-muted">No client brains yet.</p>}
      {items.length > 0 && shown.length === 0 && (
        <p className="text-muted">{`No client brain matches "${search.trim()}".`}</p>
      )}
      <ul className="flex flex-col gap-3">
        {shown.map(({ slug, name, projects }) => {
          const profile = profileOf(slug);
          // Undefined if no count is known, which hides the number. A count of 0 is still shown.
          const entries = counts.find((brain) => brain.slug === slug)?.active;
          const isLogOpen = logs.includes(slug);
          const logButton = (
            <Button
              type="button"
              size="sm"
              variant="ghost"
              aria-expanded={isLogOpen}
              onClick={() => showLogs(isLogOpen ? logs.filter((other) => other !== slug) : [...logs, slug])}
            >
              {isLogOpen ? "Hide log" : "View log"}
            </Button>
          );
          return (
            <li key={slug} className="flex flex-col gap-2 rounded-card border border-hairline px-4 py-3">
              <div className="flex flex-wrap items-baseline justify-between gap-x-4">
                <h4 className="font-semibold wrap-anywhere">{name}</h4>
                <span className="digits text-label text-muted">
                  {entries !== undefined && `${counted(entries, "entry", "entries")} · `}
                  {counted(projects.length, "project")}
                </span>
              </div>
              {projects.length > 0 && (
                <p className="text-label text-muted wrap-anywhere">Projects: {projects.join(", ")}</p>
              )}
              {profile ? (
                <LoadRunSummary
                  profile={profile}
                  runs={runs[slug] ?? []}
                  runError={runErrors[slug]}
                  departmentName={departmentName(profile.saveTo)}
                  isForeign={foreign.includes(slug)}
                  launch={launches[slug]}
                  isUnderWay={running.some(({ clientSlug }) => clientSlug === slug)}
                  onSync={() => start(slug)}
                  logButton={logButton}
                  onEdit={() => edit({ profile, startWith: null })}
                />
              ) : (
                <div className="flex flex-wrap items-center gap-2">
                  <p className="mr-auto text-muted">
                    Loading from Drive and Gmail is not set up on this machine.
                  </p>
                  {logButton}
                  <Button type="button" size="sm" onClick={() => edit({ profile: null, startWith: slug })}>
                    Set up loading
                  </Button>
                </div>
              )}
              {isLogOpen && (
                <div className="border-t border-hairline pt-3">
                  <LoadRunLog clientSlug={slug} />
                </div>
              )}
            </li>
          );
        })}
      </ul>
    </ListWithDetail>
  );
}

/**
 * Returns the active runs, including those that the schedule or another window has started. `onFound` gets their job
 * ids whenever they change.
 */
function useRunning(onFound: (launches: Record<string, Launch>) => void) {
  const query = rpc.brainLoad.running.useQuery(undefined, { refetchInterval: POLL_MS });
  const { data } = query;
  // Remembers whether the last reported result had runs. As a ref, it changes without another
  // render.
  const hadRuns = useRef(false);
  // `onFound` is a new function on each render. As an effect event it stays out of the
  // dependencies, so a render alone doesn't refresh the lists.
  const report = useEffectEvent(onFound);
  useEffect(() => {
    // Skips empty results unless runs were reported before. In the sequence none, one, none, the
    // first does nothing, the second reports the run, and the third refreshes the lists because it
    // has ended.
    if (!data || (data.length === 0 && !hadRuns.current)) return;
    hadRuns.current = data.length > 0;
    report(Object.fromEntries(data.map(({ clientSlug, jobId }) => [clientSlug, { jobId }])));
    // Refresh the lists, because a run has started, got its job id or ended.
    void refreshRuns();
  }, [data]);
  return data ?? [];
}
