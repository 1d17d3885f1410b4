/*
 * Draws one session or template as a tile: a picture area with the folder's name, labels on top of
 * it, and lines of text below. The row from the list supplies nearly everything, while the agent's
 * turn and pull request come from a separate state that may be missing. Small functions turn the
 * row's fields into short lines and leave out what is empty. The tile decides nothing itself:
 * opening, the actions and the play button all come from the parent.
 */
import type { ReactNode } from "react";
import { Badge } from "../../kit/badge.js";
import { classNames } from "../../kit/class-names.js";
import { counted } from "../../kit/counted.js";
import { ExternalLink } from "../../kit/external-link.js";
import { Icon } from "../../kit/icon.js";
import { IconButton } from "../../kit/icon-button.js";
import type { IconName } from "../../kit/icon-registry.js";
import { Spinner } from "../../kit/loading.js";
import type { RpcOutputs } from "../../kit/rpc.js";
import { StatusDot } from "../../kit/status-dot.js";
import { toneTextClasses } from "../../kit/tone.js";
import { timeAgo } from "../../shell/card-texts.js";
import { pullRequestBadge } from "../header/badge-rules.js";
import { colorFill, colorTint } from "../model/colors.js";
import type { SessionRow } from "../model/session-list.js";
import { shortModelLabel, trackedTimeText, turnBadge } from "../model/texts.js";

/**
 * A button in the corner of the picture, which appears when the tile is hovered or has the focus.
 */
export interface TileAction {
  /**
   * Also serves as the React key, so the labels within one tile must differ.
   */
  label: string;
  icon: IconName;
  /**
   * Changes just the colour on hover. If an action needs a confirmation, its run function has to
   * ask for it.
   */
  isDanger?: boolean;
  run: () => void;
}

interface SessionTileProps {
  row: SessionRow;
  /** What the agent is doing, and its branch. Only known for the first sessions of the list. */
  state: RpcOutputs["focus"]["cardStates"][number] | undefined;
  actions: readonly TileAction[];
  /**
   * Called by two buttons, the picture and the name, so both lead to the same place.
   */
  onOpen: () => void;
  /** The play button of a template. */
  play?: ReactNode;
}

/**
 * The picture's button fills its whole area, and the actions and the play button are placed over
 * it as siblings, because a button must not contain other buttons. The labels on top ignore the
 * pointer, so that clicks on them still reach the picture; the tracked time takes it back to show
 * its title.
 */
export function SessionTile({ row, state, actions, onOpen, play }: SessionTileProps) {
  // The fallback also supplies the initial in the circle, so an unnamed session shows "U". The
  // initial is taken by code point, which keeps an emoji at the start of a name from being cut in
  // half.
  const name = row.name || "Untitled session";
  const { isTemplate, color, workingProjectDir: folder } = row;
  // Without a state, the turn counts as "none", so the badge depends on whether the session is
  // running.
  const badge = turnBadge(row.running, state?.turn ?? "none");
  const tracked = trackedTimeText(row.trackedMs);
  // Takes the last part that isn't empty, for both kinds of slashes. "C:\work\shop\" splits into
  // "C:", "work", "shop" and an empty part, which is skipped, so the result is "shop". If no part
  // is left, this is undefined and the tile says "no folder".
  const folderName = folder.split(/[\\/]/).findLast(Boolean);
  return (
    <li data-session={row.id} className="group @container flex min-w-0 flex-col gap-2">
      <div className="relative">
        <div
          className={classNames(
            "relative aspect-video overflow-hidden rounded-card border border-hairline transition-colors",
            "focus-within:border-muted/60 hover:border-muted/60",
            colorTint(color),
          )}
        >
          <button
            type="button"
            aria-label={isTemplate ? `Edit template ${name}` : `Open ${name}`}
            onClick={onOpen}
            className="focus-inset absolute inset-0 flex flex-col items-center justify-center gap-1 rounded-card px-4"
          >
            <span
              title={folder || undefined}
              className={classNames("max-w-full truncate font-mono text-title", !folderName && "text-faint")}
            >
              {folderName ?? "no folder"}
            </span>
            <span className="text-label text-muted">{materialOf(row)}</span>
          </button>
          <span className="absolute top-1.5 right-1.5 flex rounded-control bg-surface-1 opacity-0 group-focus-within:opacity-100 group-hover:opacity-100">
            {actions.map(({ label, icon, isDanger, run }) => (
              <IconButton
                key={label}
                label={label}
                size="sm"
                className={isDanger ? "hover:text-blocked!" : undefined}
                onClick={run}
              >
                <Icon name={icon} />
              </IconButton>
            ))}
          </span>
          {play}
        </div>
        {/* In a narrow tile, these labels are below the picture, because they would cover the folder's name. */}
        <div className="pointer-events-none absolute inset-0 flex flex-wrap content-between items-end justify-between gap-1 p-2 @max-[10rem]:static @max-[10rem]:p-0">
          <span className="flex min-h-5 w-full flex-wrap gap-1 @max-[10rem]:min-h-0">
            {badge && (
              <Badge tone={badge.tone} className="bg-surface-1!">
                {badge.tone === "warn" && <StatusDot tone="warn" />}
                {badge.label}
              </Badge>
            )}
            {!row.saved && !isTemplate && <Badge className="bg-surface-1!">Unsaved</Badge>}
            {isTemplate && row.sharedTemplateId && <Badge className="bg-surface-1!">Shared</Badge>}
          </span>
          <span className="max-w-[60%] truncate font-mono text-label text-muted">{row.cardLink?.cardId}</span>
          {tracked && (
            <span
              title="Time tracked in this session"
              className="digits pointer-events-auto rounded-control bg-surface-1 px-1.5 text-label"
            >
              {tracked}
            </span>
          )}
        </div>
      </div>
      <div className="flex min-w-0 gap-2.5">
        <span
          aria-hidden="true"
          className={classNames(
            "flex size-8 shrink-0 items-center justify-center rounded-pill font-semibold",
            colorFill(color),
          )}
        >
          {[...name.trim()][0]?.toUpperCase()}
        </span>
        <div className="min-w-0 flex-1 text-label text-muted">
          <button
            type="button"
            title={name}
            onClick={onOpen}
            className="line-clamp-2 text-left text-body font-medium text-ink wrap-anywhere hover:underline"
          >
            {name}
          </button>
          <p className="truncate">{runtimeOf(row)}</p>
          <p className="truncate">{historyOf(row)}</p>
          {state?.pr && <PullRequestLine pr={state.pr} />}
        </div>
      </div>
    </li>
  );
}

/**
 * Drops false, undefined and empty parts before joining, so callers can write conditions inline
 * and no stray separator appears. If nothing is left, the result is an empty string.
 */
const joined = (parts: readonly (string | false | undefined)[]) => parts.filter(Boolean).join(" · ");

/**
 * With no skills and 3 MCP servers, the parts are false and "3 MCP", which gives just "3 MCP".
 */
function materialOf({ skillCount, mcpCount }: SessionRow): string {
  return joined([skillCount > 0 && counted(skillCount, "skill"), mcpCount > 0 && `${mcpCount} MCP`]);
}

/**
 * A local runtime hides the model's name. With effort "high" it gives "local model · high effort",
 * and without an effort just "local model".
 */
function runtimeOf({ runtime, model, effort }: SessionRow): string {
  return joined([
    runtime === "local" ? "local model" : model && shortModelLabel(model),
    effort && `${effort} effort`,
  ]);
}

/**
 * The last part is always present, so this line isn't empty even for a new session. Templates tell
 * when they were edited, and sessions when they were last used.
 */
function historyOf({ injectionCount, noteCount, isTemplate, updatedAt, lastSpawnedAt }: SessionRow): string {
  const used = lastSpawnedAt ? `used ${timeAgo(lastSpawnedAt)}` : "never run";
  return joined([
    injectionCount > 0 && counted(injectionCount, "prompt"),
    noteCount > 0 && counted(noteCount, "note"),
    isTemplate ? `edited ${timeAgo(updatedAt)}` : used,
  ]);
}

/**
 * The type is taken from pullRequestBadge itself, so the two can't drift apart.
 */
function PullRequestLine({ pr }: { pr: Parameters<typeof pullRequestBadge>[0] }) {
  // The "done" tone borrows the text colour of "review"; every other tone uses its own.
  const { label, title, tone, url } = pullRequestBadge(pr);
  return (
    <p className="truncate">
      <ExternalLink
        href={url}
        title={title}
        className={classNames("hover:underline", toneTextClasses[tone === "done" ? "review" : tone])}
      >
        {label}
      </ExternalLink>
    </p>
  );
}

/**
 * The two flags differ on purpose: isBusy disables the buttons of all templates during a creation,
 * while isSpawning marks the one that was clicked.
 */
interface PlayButtonProps {
  name: string;
  /** Whether a session is being created from this template. */
  isSpawning: boolean;
  /** Whether a session is being created from any template. */
  isBusy: boolean;
  onPlay: () => void;
}

/** Creates a session from a template and starts it. */
export function PlayButton({ name, isSpawning, isBusy, onPlay }: PlayButtonProps) {
  // Invisible until the tile is hovered or focused, through the group class on the tile's list
  // item, so it has to be rendered inside one. While its own template is being spawned, it stays
  // visible to show the spinner.
  return (
    <button
      type="button"
      title="Spawn a new session from this template"
      aria-label={`Spawn a new session from ${name || "this template"}`}
      disabled={isBusy}
      onClick={onPlay}
      className={classNames(
        "absolute top-1/2 left-1/2 flex size-12 -translate-1/2 items-center justify-center rounded-pill bg-accent text-title text-accent-ink shadow-float transition-opacity",
        "group-focus-within:opacity-100 group-hover:opacity-100",
        isSpawning ? "opacity-100" : "opacity-0",
      )}
    >
      {isSpawning ? <Spinner /> : <Icon name="play" />}
    </button>
  );
}
