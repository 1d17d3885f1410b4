/*
 * Contains the texts of the three tours that explain the board, Cowork and Focus. Each tour is a
 * component without props or state, put together from the small Paragraph, Bullets and Tiles
 * helpers so that they look alike. They return fragments, so the spacing between the blocks comes
 * from the element around them. The lists of columns, workflows and tools are written out here and
 * not read from the app, so they must be changed by hand when the app changes.
 */
import { Fragment, type ReactNode } from "react";
import { classNames } from "../../kit/class-names.js";
import { Icon, type IconName } from "../../kit/icon.js";

/**
 * Keeps the text at the width for notes, like the bullets below.
 */
const Paragraph = ({ children }: { children: ReactNode }) => <p className="note-width">{children}</p>;

/**
 * Expects li elements as children, because it renders only the list around them.
 */
const Bullets = ({ children }: { children: ReactNode }) => (
  <ul className="flex note-width list-disc flex-col gap-2 pl-5 marker:text-faint">{children}</ul>
);

/**
 * The order is the order on the screen. "Done" has to stay last and keep its exact name, because
 * BoardTour compares the title with it to choose the colour and to leave out the arrow.
 */
const columns = ["Backlog", "In Progress", "Review", "Done"];

/**
 * Draws the columns as a row of labels with arrows between them, so four columns give three
 * arrows. The row wraps if the space is too narrow.
 */
export function BoardTour() {
  return (
    <>
      <Paragraph>The board tracks tasks as cards that move through four columns, left to right:</Paragraph>
      <p className="flex flex-wrap items-center gap-2">
        {columns.map((title) => (
          <Fragment key={title}>
            <span
              className={classNames(
                "rounded-control border px-2.5 py-1 text-label font-medium",
                title === "Done" ? "border-done/40 bg-done/14 text-done-badge" : "border-hairline-strong",
              )}
            >
              {title}
            </span>
            {title !== "Done" && <Icon name="arrow-right" className="size-3 text-faint" />}
          </Fragment>
        ))}
      </p>
      <Bullets>
        <li>
          <strong>New Task</strong> creates a card and, when started, spawns a Claude Code session in its own
          git worktree, an isolated copy of the repo, so it can't collide with other work in progress.
        </li>
        <li>
          <strong>Review</strong> does not mean the task is done. It means read the session's work, then click{" "}
          <strong>Complete</strong> to merge the worktree back and move the card to Done.
        </li>
      </Bullets>
      <p className="note-width text-muted">
        In Focus you work with Claude directly, without a card. Memory holds what Claude remembers of the
        project.
      </p>
    </>
  );
}

/**
 * A pair instead of an object keeps the long lists below readable. The name is also the React key,
 * so it must be unique within a list, while an icon may occur twice, as "search" does among the
 * tools.
 */
type Tile = readonly [name: string, icon: IconName];

/**
 * Fits as many columns as there is room for, each at least 11rem wide. The min with 100% lets a
 * column shrink in a container narrower than that, where it would otherwise stick out.
 */
const Tiles = ({ tiles }: { tiles: readonly Tile[] }) => (
  <ul className="grid grid-cols-[repeat(auto-fill,minmax(min(11rem,100%),1fr))] gap-2">
    {tiles.map(([name, icon]) => (
      <li key={name} className="flex items-center gap-2 rounded-control bg-surface-2 px-3 py-2">
        <Icon name={icon} className="size-3.5 text-muted" /> {name}
      </li>
    ))}
  </ul>
);

/**
 * A selection, which the text above the tiles introduces as examples, so it needn't be complete.
 */
const workflows: readonly Tile[] = [
  ["Marketing", "megaphone"],
  ["Proposals", "file"],
  ["Vediza DAV", "palette"],
];

/**
 * Ends with advice on when to use the board and when Cowork. FocusTour closes with similar advice,
 * so the two should be changed together.
 */
export function CoworkTour() {
  return (
    <>
      <Paragraph>
        Cowork is a workflow launcher for AI work that does not need a Review step. Its cards look after
        themselves. Pick a workflow, for example:
      </Paragraph>
      <Tiles tiles={workflows} />
      <Paragraph>Content and research requests do not have their own tile: ask for them in a chat.</Paragraph>
      <Paragraph>
        Use the board when work should be tracked, run in isolation, and go through Review before it counts as
        Done. Use Cowork for quick, one-off requests you want answered directly.
      </Paragraph>
    </>
  );
}

/**
 * The tiles only display these names and can't be clicked.
 */
const tools: readonly Tile[] = [
  ["Saved Prompts", "bookmark"],
  ["Notes and checklists", "notepad"],
  ["Clipboard", "clipboard"],
  ["Transcript", "search"],
  ["Files", "paperclip"],
  ["Skills", "layers"],
  ["Text tools", "wrench"],
  ["Added TODOs", "list-check"],
  ["Bookmarks", "pin"],
  ["Outline", "diagram"],
  ["Regex tester", "search"],
  ["Compare text", "swap"],
  ["Timer", "stopwatch"],
];

/**
 * The only tour that compares all three ways of working. Its last paragraph repeats what the other
 * tours say about the board and Cowork, so a change to either concerns this text too.
 */
export function FocusTour() {
  return (
    <>
      <Paragraph>
        In Focus you work with Claude directly, without a card. A session can be saved, and its setup used
        again.
      </Paragraph>
      <Tiles tiles={tools} />
      <Bullets>
        <li>
          <strong>Track against a card</strong> creates a read-only card on a project board that follows the
          session: In Progress while it runs. Completing it moves the card to Done, unlinks it, and offers
          Teamwork time logging.
        </li>
        <li>
          <strong>Timer</strong> turns every run into an editable time entry. Log unlogged time to Teamwork,
          and measured time feeds the team's usage analytics.
        </li>
      </Bullets>
      <Paragraph>
        Use the board for tracked, isolated work that goes through Review. Use Cowork for quick, one-off
        answers with no card to look after. Use Focus for hands-on live sessions with terminal control and
        time tracking.
      </Paragraph>
    </>
  );
}
