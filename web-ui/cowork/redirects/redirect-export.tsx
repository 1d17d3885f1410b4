/*
 * Renders the advice on exporting and the work that remains for the user, entirely from its props.
 * It keeps no state and doesn't start the export itself. The two counts choose the headline and
 * the advice, and `missing` takes the place of the advice when there is nothing to export. The
 * leftovers in `byHand` are split by kind into lists that share one layout, and a kind without
 * entries is left out.
 */
import type { ReactNode, Ref } from "react";
import { counted } from "../../kit/counted.js";
import type { ByHand } from "./redirect-map.js";

interface ExportBoxProps {
  ref: Ref<HTMLElement>;
  /** The number of conflicts. Null if the decisions about them can't be read. */
  conflicts: number | null;
  undecided: number;
  /**
   * Null hides the lists. The conflict card sets it back to null when a decision is saved or
   * cleared, since the lists belong to the export before that.
   */
  byHand: ByHand | null;
  /** Says why there is nothing to export, and how to change that. */
  missing: ReactNode;
}

/** Explains how to get the corrected map back into the site, and what is left to do by hand. */
export function ExportBox({ ref, conflicts, undecided, byHand, missing }: ExportBoxProps) {
  // Unreadable decisions count as open, so the box never claims that everything is decided without
  // knowing it. With 5 conflicts and 0 undecided it says that every conflict is decided. With null
  // and 0 it shows no headline, only the advice for an unfinished map.
  const isOpen = undecided > 0 || conflicts === null;
  return (
    <section
      ref={ref}
      className="flex flex-col gap-3 rounded-card border border-hairline p-4"
      aria-label="Export"
    >
      <div>
        <p className="font-semibold">
          {conflicts === 0 && "Nothing to decide."}
          {conflicts !== 0 && !isOpen && "Every conflict is decided."}
          {undecided > 0 && `${undecided} still to decide.`}
        </p>
        {missing}
        <p className={missing ? "hidden" : "text-muted"}>
          {!isOpen
            ? "Export the corrected map, then import it over the original — it keeps each rule's id, so Rank Math updates in place rather than adding duplicates."
            : "You can export at any point; undecided conflicts are left exactly as they are."}
        </p>
      </div>
      <p className="text-muted">
        Export your current redirects first and keep that file. It carries the real ids, so it is both the
        backup and the thing corrections merge into.
      </p>
      {byHand && <HandWork byHand={byHand} />}
    </section>
  );
}

function HandWork({ byHand }: { byHand: ByHand }) {
  // The shorter names follow what the user has to do: remove a rule, or split one.
  const { unsafeDeletions: removals, skippedMultiSource: splits, otherFiles, circles } = byHand;
  // Two of the titles pass a singular and a plural to `counted`, because the verb changes along
  // with the noun. A removal with an empty destination is written as a 410, so "/old" without one
  // becomes "/old → 410".
  return (
    <>
      {circles.length > 0 && (
        <HandList
          title={`${counted(circles.length, "circle")} to be undone by hand`}
          text="Visitors of these pages are sent in a circle. Only you know where they should go: change one rule in each."
          lines={circles}
        />
      )}
      {otherFiles.length > 0 && (
        <HandList
          title={`${counted(otherFiles.length, "line")} to be changed in the other files`}
          text="The server follows these before it asks Rank Math, so the corrected rules have no effect there."
          lines={otherFiles}
        />
      )}
      {removals.length > 0 && (
        <HandList
          title={`${counted(removals.length, "duplicate rule needs", "duplicate rules need")} removing by hand`}
          text="Rank Math removes a redirect by its id, and each of these shares an id with a rule that should stay. Delete the extra copy in the Rank Math UI."
          lines={removals.map(({ source, destination }) => `${source} → ${destination || "410"}`)}
        />
      )}
      {splits.length > 0 && (
        <HandList
          title={`${counted(splits.length, "rule needs", "rules need")} splitting by hand`}
          text="Rank Math is holding each of these sources on an id it shares with other, unrelated sources. Changing the destination there would repoint the siblings too, so they were left out of the file. In Rank Math, open the rule, move the source onto its own redirect, and point it where it says below."
          lines={splits.map((row) => `${row.source} → ${row.intended_destination}`)}
        />
      )}
    </>
  );
}

/**
 * Takes finished lines, so each caller decides how its entries read. A long list scrolls inside
 * its own box and doesn't push the lists after it far down the page.
 */
function HandList({ title, text, lines }: { title: string; text: string; lines: readonly string[] }) {
  return (
    <div className="flex flex-col gap-1 border-t border-hairline pt-3">
      <p className="font-semibold">{title}</p>
      <p className="text-label text-muted">{text}</p>
      <ul className="max-h-60 overflow-auto font-mono text-label">
        {lines.map((line, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the list shows duplicates.
          <li key={index} className="wrap-anywhere">
            {line}
          </li>
        ))}
      </ul>
    </div>
  );
}
