/*
 * Searches archived projects and items with the same text, shows both as sections of rows, and
 * restores a row on request. The search text is trimmed and shortened once, then used for both
 * queries, the highlighting and the message for no results. Each Restore button calls the one
 * restore function with its own server call and texts. That function hands the work to
 * changeCowork and takes care of the busy state and the keyboard focus around it.
 */
import { keepPreviousData } from "@tanstack/react-query";
import { type MouseEvent, type ReactNode, useState } from "react";
import { Button } from "../../kit/button.js";
import { counted } from "../../kit/counted.js";
import { Icon, type IconName } from "../../kit/icon.js";
import { rpc, server } from "../../kit/rpc.js";
import { ReadState } from "../../shell/read-state.js";
import { rowFocusKeeper } from "../../shell/row-focus.js";
import { useSettled } from "../../shell/use-settled.js";
import { changeCowork } from "./cowork-changes.js";
import { HighlightMatches } from "./highlight-matches.js";
import { displayTitle, itemTypeIcon } from "./titles.js";

/** The server refuses a longer search text. */
const MAX_QUERY_CHARACTERS = 200;

/** Lists archived projects and archived items, which the user can restore. */
export function ArchivedWorkList({ search }: { search: string }) {
  // Trims before it cuts, so that leading spaces don't use up the limit: three spaces and 200
  // letters still give all 200 letters.
  const query = useSettled(search.trim().slice(0, MAX_QUERY_CHARACTERS));
  // Keeps the results of the previous search on screen while those of the next one load. Otherwise
  // the list would give way to the waiting text whenever the query changes.
  const options = { placeholderData: keepPreviousData };
  const projects = rpc.coworker.listArchivedProjects.useQuery({ query }, options);
  const items = rpc.coworker.listArchivedItems.useQuery({ query }, options);
  // One flag for the whole list: while a row is being restored, the Restore buttons of all rows
  // are disabled.
  const [isBusy, setBusy] = useState(false);
  // The button is taken out of the event right in the parameters, because React resets
  // currentTarget once the handler has returned to it, which happens at the first await.
  const restore = async (
    { currentTarget }: MouseEvent<HTMLElement>,
    change: () => Promise<unknown>,
    failureText: string,
    doneText?: string,
  ) => {
    // Has to run before the change, while the pressed button is still in the page. A successful
    // restore can remove its row.
    const keepFocus = rowFocusKeeper(currentTarget);
    setBusy(true);
    await changeCowork(change, failureText, doneText);
    // Also reached when the server refuses the change, since changeCowork then returns false
    // instead of throwing.
    setBusy(false);
    // Waits for the next frame to give React time to render the new rows and enable the buttons
    // again. A disabled button can't take the focus.
    requestAnimationFrame(keepFocus);
  };
  // The inner ReadState is only rendered with the projects at hand, so the sum of both lengths,
  // and with it the message for no results, is based on two loaded lists.
  return (
    <ReadState query={projects} waiting="Loading archived…">
      {(foundProjects) => (
        <ReadState query={items} waiting="Loading archived…">
          {(foundItems) => (
            <>
              {foundProjects.length + foundItems.length === 0 && (
                <p className="py-2 text-muted wrap-anywhere">
                  {query ? `Nothing archived matches "${query}".` : "Nothing archived."}
                </p>
              )}
              <Section title="Projects">
                {foundProjects.map(({ id, name, itemCount }) => (
                  <Row
                    key={id}
                    icon="folder"
                    title={name}
                    text={<HighlightMatches text={name} query={query} />}
                    below={counted(itemCount, "archived item")}
                    isBusy={isBusy}
                    onRestore={(event) =>
                      restore(
                        event,
                        () => server.coworker.restoreProject.mutate({ id }),
                        "Could not restore project",
                        `Restored "${name}"`,
                      )
                    }
                  />
                ))}
              </Section>
              <Section title="Items">
                {foundItems.map(({ id, type, title, snippet }) => (
                  <Row
                    key={id}
                    icon={itemTypeIcon(type)}
                    title={title}
                    text={<HighlightMatches text={displayTitle(title)} query={query} />}
                    below={snippet && <HighlightMatches text={snippet} query={query} />}
                    isBusy={isBusy}
                    onRestore={(event) =>
                      restore(event, () => server.coworker.unarchiveItem.mutate({ id }), "Could not restore")
                    }
                  />
                ))}
              </Section>
            </>
          )}
        </ReadState>
      )}
    </ReadState>
  );
}

/**
 * The children are typed as an array so that their number can be read. With none, the heading is
 * left out too.
 */
function Section({ title, children }: { title: string; children: readonly ReactNode[] }) {
  if (children.length === 0) return null;
  return (
    <section aria-label={title}>
      <h3 className="px-1 py-1.5 text-label font-medium text-muted">{title}</h3>
      <ul>{children}</ul>
    </section>
  );
}

interface RowProps {
  icon: IconName;
  /**
   * The plain text, for the tooltips. The visible text is a separate prop because it holds the
   * marked matches.
   */
  title: string;
  text: ReactNode;
  /**
   * A falsy value, such as an empty snippet, leaves out the second line.
   */
  below: ReactNode;
  isBusy: boolean;
  onRestore: (event: MouseEvent<HTMLElement>) => void;
}

/**
 * With content-visibility, the browser skips the rendering work for rows outside the view. The
 * intrinsic size gives such a row an assumed height of 2.25rem until it has been rendered once,
 * which keeps the scrollbar from jumping much.
 */
function Row({ icon, title, text, below, isBusy, onRestore }: RowProps) {
  return (
    <li className="flex items-center gap-2 px-1 py-1 [contain-intrinsic-size:auto_2.25rem] [content-visibility:auto]">
      <Icon name={icon} className="size-3.5 shrink-0 text-muted" />
      <span title={title} className="min-w-0 flex-1">
        <span className="block truncate">{text}</span>
        {below && <span className="block truncate text-label text-muted">{below}</span>}
      </span>
      <Button
        type="button"
        variant="ghost"
        size="sm"
        className="px-1.5!"
        title={`Restore ${title}`}
        disabled={isBusy}
        onClick={onRestore}
      >
        Restore
      </Button>
    </li>
  );
}
