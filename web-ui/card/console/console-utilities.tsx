/*
 * Renders a strip of toggle buttons and, for each drawer that is shown, a panel with its header
 * and content. A press on a button goes to the drawer state, whose shown ids determine the layout
 * and the panels. Closing takes two steps: the drawer first stops being open but stays mounted as
 * closing, and is removed once the panel reports that it has closed.
 */
import { type ReactNode, useRef } from "react";
import { classNames } from "../../kit/class-names.js";
import { Icon } from "../../kit/icon.js";
import type { IconName } from "../../kit/icon-registry.js";
import { rpc } from "../../kit/rpc.js";
import { onDemand, Waiting } from "../../shell/on-demand.js";
import type { ConsoleUtilitiesProps } from "../card-props.js";
import { ClipActions, ClipDrawer } from "./clip-drawer.js";
import { type DrawerId, drawerIds, layoutUtilityDrawers } from "./drawer-layout.js";
import { useHostSize, useUtilityDrawers } from "./use-utility-drawers.js";
import { UtilityDrawer } from "./utility-drawer.js";

/**
 * The module is imported inside a function, so it is loaded separately, with the waiting text in
 * its place until then. The clip drawer is imported directly.
 */
const NotesDrawer = onDemand(
  () => import("./notes-drawer.js").then((file) => file.NotesDrawer),
  <Waiting text="Loading…" />,
);

const names: Record<DrawerId, { name: string; icon: IconName }> = {
  notes: { name: "Notes", icon: "notepad" },
  clip: { name: "Clip", icon: "clip" },
};

/** Says that these notes belong to the project, because the card has notes too. */
function WhoseNotes({ slug }: { slug: string }) {
  // Undefined until the project has been read, and then nothing is rendered in its place.
  const project = rpc.project.get.useQuery({ slug }).data;
  return (
    project && (
      <span className="truncate text-label text-muted">{`of ${project.name}, for all its cards`}</span>
    )
  );
}

/** A project's notes and copied texts, in drawers that slide over a terminal. */
export function ConsoleUtilities({ slug, expanded, top, onExpand }: ConsoleUtilitiesProps) {
  const strip = useRef<HTMLDivElement>(null);
  // Filled by the ref callbacks of the strip's buttons, so that closing a drawer can find the
  // button with the same id.
  const buttons = useRef<Partial<Record<DrawerId, HTMLButtonElement | null>>>({});
  const drawers = useUtilityDrawers(expanded, onExpand);
  const host = useHostSize(strip);
  // Counts the shown drawers, not the open ones, so a drawer that is still closing keeps its place
  // and the other one doesn't move until it is removed.
  const layout = layoutUtilityDrawers(host, drawers.shown.length, top);
  // These are only elements. A drawer's content is mounted, and starts its queries, when its id is
  // among the shown ones. `asked` decides which drawer may take the focus.
  const bodies: Record<DrawerId, { actions?: ReactNode; body: ReactNode }> = {
    notes: {
      actions: <WhoseNotes slug={slug} />,
      body: <NotesDrawer slug={slug} takesFocus={drawers.asked === "notes"} />,
    },
    clip: {
      actions: <ClipActions slug={slug} />,
      body: <ClipDrawer slug={slug} takesFocus={drawers.asked === "clip"} />,
    },
  };
  return (
    <>
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset is for the controls of a form. */}
      <div
        ref={strip}
        role="group"
        aria-label="Notes and clips"
        style={expanded ? { top } : undefined}
        className={classNames(
          "absolute left-1/2 z-22 flex h-6 -translate-x-1/2 overflow-hidden border border-hairline-strong bg-surface-2",
          expanded ? "rounded-b-control border-t-0" : "bottom-0 rounded-t-control border-b-0",
        )}
      >
        {drawerIds.map((id) => (
          <button
            key={id}
            ref={(button) => {
              // React passes null when the button is unmounted, hence the nullable type and the
              // `?.` where the focus is moved.
              buttons.current[id] = button;
            }}
            type="button"
            aria-pressed={expanded && drawers.open.includes(id)}
            onClick={() => drawers.press(id)}
            className="focus-inset flex items-center gap-1.5 px-2.5 text-label text-muted transition-colors hover:text-ink aria-pressed:bg-accent-soft aria-pressed:text-ink"
          >
            <Icon name={names[id].icon} className="size-3" />
            {names[id].name}
          </button>
        ))}
      </div>
      {drawers.shown.map((id, index) => (
        <UtilityDrawer
          key={id}
          name={names[id].name}
          actions={bodies[id].actions}
          position={{ top, left: layout.lefts[index], width: layout.width, height: layout.height }}
          isClosing={!drawers.open.includes(id)}
          onClose={() => {
            // Move the focus to the button that opens the drawer. Otherwise it would be lost when the drawer
            // disappears.
            buttons.current[id]?.focus();
            // Only starts the closing. `onClosed` below removes the drawer.
            drawers.close(id);
          }}
          onClosed={() => drawers.remove(id)}
        >
          {bodies[id].body}
        </UtilityDrawer>
      ))}
    </>
  );
}
