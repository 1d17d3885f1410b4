/*
 * Renders the plan as a stack of boxes, each of which appears only if it has something to say. It
 * keeps no state and doesn't decide whether cards can be created; that is up to the form. While
 * the user types, the plan can still be the one for the previous text.
 */
import type { RpcOutputs } from "../../kit/rpc.js";

/**
 * Each box adds its own border color. `wrap-anywhere` lets a long URL break instead of widening
 * the box.
 */
const BOX = "flex flex-col gap-1 rounded-card border p-4 wrap-anywhere";

interface BatchPlanPanelProps {
  /**
   * Derived from the server's output type, so a change to the plan there shows up here as a type
   * error.
   */
  plan: RpcOutputs["outreach"]["plan"];
  /** Open questions that aren't part of the server's plan, such as the one about the board. */
  asks: readonly string[];
}

/** Shows what would be created from the answers so far. */
export function BatchPlanPanel({ plan, asks }: BatchPlanPanelProps) {
  const { sizeWarning, prospects, rejected, duplicates } = plan;
  // Joins both sources so that the heading counts them together: two questions from the plan and
  // the one about the board give "3 still to answer". The texts serve as React keys, so no two
  // questions may read the same.
  const missing = [...plan.missing.map(({ ask }) => ask), ...asks];
  // The `status` role makes screen readers announce a changed plan without moving the focus away
  // from the field. A preview address is cut to one line, so its `title` carries the full text.
  return (
    <div role="status" className="flex flex-col gap-3">
      {missing.length > 0 && (
        <section className={`${BOX} border-warn/40`}>
          <h3 className="font-semibold">{missing.length} still to answer</h3>
          <ul className="list-disc ps-5">
            {missing.map((ask) => (
              <li key={ask}>{ask}</li>
            ))}
          </ul>
        </section>
      )}
      {sizeWarning && <p className={`${BOX} border-warn/40`}>{sizeWarning}</p>}
      {prospects.length > 0 && (
        <section className={`${BOX} border-hairline`}>
          <h3 className="font-semibold">The batch ({prospects.length})</h3>
          <ul className="flex flex-col gap-1.5">
            {prospects.map(({ slug, host, preview }) => (
              <li key={slug} className="min-w-0">
                <p>{host}</p>
                {preview && (
                  <p title={preview} className="truncate font-mono text-label text-muted">
                    {preview}
                  </p>
                )}
              </li>
            ))}
          </ul>
        </section>
      )}
      {rejected.length > 0 && (
        <section className={`${BOX} border-blocked/40`}>
          <h3 className="font-semibold">{rejected.length} line(s) not usable</h3>
          <ul>
            {rejected.map(({ line, reason }, at) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: the list may contain the same line twice.
              <li key={at}>
                {line} — {reason}
              </li>
            ))}
          </ul>
        </section>
      )}
      {duplicates.length > 0 && (
        <p className={`${BOX} border-hairline`}>{duplicates.length} duplicate line(s) collapsed.</p>
      )}
    </div>
  );
}
