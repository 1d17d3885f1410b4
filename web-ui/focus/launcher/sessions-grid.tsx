/*
 * Shows the start page's lists and runs what their tiles offer. One polled query supplies both
 * sessions and templates, which are split here and joined with the states, the board's projects
 * and the team's settings. The tiles get ready-made actions, and these either start work whose
 * result is opened later or set the state that shows a dialog. The dialogs are rendered once for
 * the whole grid, not in each tile.
 */
import { useEffect, useState } from "react";
import { CountBadge } from "../../kit/badge.js";
import { Button } from "../../kit/button.js";
import { EmptyList } from "../../kit/empty-list.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Failure } from "../../kit/failure.js";
import { isFocusFree } from "../../kit/focus-free.js";
import { useReadFailure } from "../../kit/read-failure.js";
import { Switch } from "../../kit/switch.js";
import { showToast } from "../../kit/toast-store.js";
import { useIsShown } from "../../kit/use-is-shown.js";
import { Waiting } from "../../shell/on-demand.js";
import { readStored, writeStored } from "../../shell/stored.js";
import { groupByProject, type SessionRow, splitSessionsAndTemplates } from "../model/session-list.js";
import { storeSetup } from "../session/setup-changes.js";
import { DeleteSessionDialog } from "./delete-session-dialog.js";
import { SectionHeading } from "./section-heading.js";
import {
  useBoardProjects,
  useCardStates,
  useDamagedSessions,
  useSessionRows,
  useTeamTemplates,
} from "./session-list.js";
import { PlayButton, SessionTile, type TileAction } from "./session-tile.js";
import { ShareTemplateDialog } from "./share-template-dialog.js";
import { duplicateSession, spawnFromTemplate, useSpawningTemplate } from "./start-session.js";
import { TeamTemplatesSection } from "./team-templates-section.js";

/**
 * Holds "project" or "none". Anything else, including no stored value, means that the sessions
 * aren't grouped.
 */
const GROUP_KEY = "voxbury:focusGroupBy";

/** Tiles are at least 250 px wide, but each row has at least two and at most seven. */
const COLUMNS =
  "grid grid-cols-[repeat(auto-fill,minmax(max(min(250px,(100%-1rem)/2),(100%-6rem)/7),1fr))] gap-x-4 gap-y-6";

interface SessionsGridProps {
  onOpen: (sessionId: string) => void;
  onNew: () => void;
  /**
   * Disables the New session button of the empty list, so that a second click can't create another
   * one.
   */
  isCreating: boolean;
  /** The session that the user has just left. Null if there is none. */
  cameFrom: string | null;
}

/** Everything that the user can continue with: sessions, their own templates and the team's. */
export function SessionsGrid({ onOpen, onNew, isCreating, cameFrom }: SessionsGridProps) {
  const list = useSessionRows();
  const failure = useReadFailure(list);
  const damage = useDamagedSessions();
  // Reads the storage in an initializer function, so it happens on the first render and not again
  // with every poll.
  const [isGrouped, setGrouped] = useState(() => readStored(GROUP_KEY) === "project");
  // Keeps the id and not the row, so that the dialog gets the current row from each poll, with its
  // latest unlogged time and running state.
  const [deletedId, setDeletedId] = useState<string | null>(null);
  // Keeps the row as it was when its setup was stored, since the dialog needs only its id and
  // name.
  const [shared, setShared] = useState<SessionRow | null>(null);
  // The empty fallback is needed because the hooks below must run on every render, also before the
  // list has arrived.
  const { sessions, templates } = splitSessionsAndTemplates(list.data ?? []);
  // Only sessions are asked about, in the list's order, so the limit on the number of states is
  // spent on the first of them and not on templates.
  const states = useCardStates(sessions.map(({ id }) => id));
  const projects = useBoardProjects();
  // False until the answer arrives, so the action for sharing appears late rather than being
  // offered too early.
  const isTeamEnabled = useTeamTemplates().data?.enabled ?? false;
  const spawningId = useSpawningTemplate();
  const isShown = useIsShown();
  // A boolean, so that the effect below runs when the list first arrives. With the data itself as
  // its dependency, a later poll could move the focus again.
  const isThere = list.data !== undefined;
  useEffect(() => {
    // Leaves the focus alone if something else already has it.
    if (!isThere || cameFrom === null || !isFocusFree()) return;
    // The first button in a tile is its picture, so the user returns to the session they came
    // from. If its tile is gone, nothing happens.
    document.querySelector<HTMLElement>(`[data-session="${cameFrom}"] button`)?.focus();
  }, [isThere, cameFrom]);
  // A failure replaces the page only while there is no data at all. Once a list has arrived, it
  // stays visible even if a later poll fails.
  if (!list.data) return failure ? <Failure>{failure}</Failure> : <Waiting />;

  // Shared by duplicating and spawning, which take a while. Null means that there is nothing to
  // open, and isShown is asked after the wait, so that a user who has moved on isn't pulled into
  // the new session.
  const openWhenThere = async (id: Promise<string | null>) => {
    const sessionId = await id;
    if (sessionId && isShown()) onOpen(sessionId);
  };
  // If storing fails, the dialog stays closed and a toast tells why, so nothing outdated is
  // offered for sharing.
  const share = async (row: SessionRow) => {
    try {
      // Store the latest changes of the setup first, because the dialog shows what the server would share.
      await storeSetup(row.id);
      setShared(row);
    } catch (error) {
      showToast(errorSentence(error), "error");
    }
  };
  // Every session can be duplicated. A stopped one can also be deleted, and a running one only if
  // it is unsaved, under a label that says it will be ended. A session that is running and saved
  // therefore offers no deletion here.
  const sessionActions = ({ id, running, saved }: SessionRow): TileAction[] => {
    // A base for the two variants below. The empty label is replaced in both, so it isn't shown.
    const remove: TileAction = { label: "", icon: "trash", isDanger: true, run: () => setDeletedId(id) };
    return [
      {
        label: "Duplicate as a new session",
        icon: "copy",
        run: () => void openWhenThere(duplicateSession(id)),
      },
      ...(running ? [] : [{ ...remove, label: "Delete session" }]),
      ...(running && !saved ? [{ ...remove, label: "End & delete session" }] : []),
    ];
  };
  // A template that already has a shared id offers to update the team's copy instead of sharing it
  // anew, but both run the same function.
  const templateActions = (row: SessionRow): TileAction[] => [
    ...(isTeamEnabled
      ? [
          {
            label: row.sharedTemplateId ? "Update the team's copy" : "Share with team",
            icon: "users" as const,
            run: () => void share(row),
          },
        ]
      : []),
    { label: "Delete template", icon: "trash", isDanger: true, run: () => setDeletedId(row.id) },
  ];
  // Used for the flat list and for each project's group, so both look the same. A session without
  // a state, such as one beyond the limit, gets undefined, and its tile does without the turn and
  // the pull request.
  const tiles = (rows: readonly SessionRow[]) => (
    <ul className={COLUMNS}>
      {rows.map((row) => (
        <SessionTile
          key={row.id}
          row={row}
          state={states.find(({ id }) => id === row.id)}
          actions={sessionActions(row)}
          onOpen={() => onOpen(row.id)}
        />
      ))}
    </ul>
  );
  // The dialogs come last and don't belong to a tile, so the one for deleting stays open even if a
  // poll removes the tile that opened it. It then gets an undefined row.
  return (
    <div className="flex flex-col gap-8">
      <Failure>{damage}</Failure>
      <section>
        <SectionHeading title="Saved Sessions" count={sessions.length}>
          {sessions.length > 0 && (
            <Switch
              label="Group by project"
              checked={isGrouped}
              onChange={(isOn) => {
                setGrouped(isOn);
                // Stored next to the state change, so the choice is still there when the grid is
                // mounted again.
                writeStored(GROUP_KEY, isOn ? "project" : "none");
              }}
            />
          )}
        </SectionHeading>
        {sessions.length === 0 && (
          <EmptyList
            action={
              <Button type="button" size="sm" disabled={isCreating} onClick={onNew}>
                New session
              </Button>
            }
          >
            Sessions you save show up here. Start one with New session.
          </EmptyList>
        )}
        {isGrouped
          ? groupByProject(sessions, projects).map(({ label, rows }) => (
              <section key={label} className="mb-6">
                <h4 className="mb-2 flex items-center gap-2 font-semibold text-muted">
                  {label} <CountBadge>{rows.length}</CountBadge>
                </h4>
                {tiles(rows)}
              </section>
            ))
          : tiles(sessions)}
      </section>
      <section>
        <SectionHeading title="Reusable Templates" count={templates.length} />
        {templates.length === 0 && (
          <EmptyList>No templates yet. Open a saved session and choose Save as template.</EmptyList>
        )}
        <ul className={COLUMNS}>
          {templates.map((row) => (
            <SessionTile
              key={row.id}
              row={row}
              state={undefined}
              actions={templateActions(row)}
              onOpen={() => onOpen(row.id)}
              play={
                <PlayButton
                  name={row.name}
                  isSpawning={spawningId === row.id}
                  isBusy={spawningId !== null}
                  onPlay={() => void openWhenThere(spawnFromTemplate(row.id))}
                />
              }
            />
          ))}
        </ul>
      </section>
      <TeamTemplatesSection onOpen={onOpen} />
      {deletedId && (
        <DeleteSessionDialog
          sessionId={deletedId}
          row={list.data.find(({ id }) => id === deletedId)}
          onClose={() => setDeletedId(null)}
        />
      )}
      {shared && (
        <ShareTemplateDialog sessionId={shared.id} name={shared.name} onClose={() => setShared(null)} />
      )}
    </div>
  );
}
