/*
 * Renders the parts of a plan or audit that consist mainly of figures: the budget split, the
 * reported conversion actions, and the email volume with its flows. Each section takes the whole
 * raw output, reads its own fields through tolerant readers, and leaves out what is missing or
 * malformed. Tabular data goes through one shared table, and simple sentences go through `Lines`.
 * The sections share no state, so one can be absent without affecting the others.
 */
import type { JsonObject } from "../../../common/json.js";
import { numberOf, textOf } from "../../../common/json.js";
import { classNames } from "../../kit/class-names.js";
import { counted } from "../../kit/counted.js";
import { Section } from "../section.js";
import { Lines } from "./content-parts.js";
import { formatDollars, formatShare, recordOf, recordsOf, textsOf } from "./output-fields.js";

const nameOf = ({ label, platform }: JsonObject) => textOf(label) || textOf(platform);
const WARNING = "text-warn";

interface RowsProps {
  label: string;
  /**
   * Cells are already formatted text. A missing figure is an empty string and not a shorter row,
   * so that the columns stay aligned.
   */
  rows: readonly (readonly string[])[];
}

/**
 * Shows a table whose last column has numbers. Only the first cell of a row may break within words, otherwise the
 * browser would squeeze the narrow cells.
 */
function Rows({ label, rows }: RowsProps) {
  // With three cells, the first gets a minimum width, the second wraps only between words, and the
  // third does so too but is also aligned right. If the table is still too wide, the surrounding
  // element scrolls instead of the page.
  return (
    <div className="overflow-x-auto">
      <table aria-label={label} className="w-full max-w-2xl text-left">
        <tbody>
          {rows.map((cells, at) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: rows never move.
            <tr key={at} className="border-t border-hairline">
              {cells.map((cell, position) => (
                <td
                  // biome-ignore lint/suspicious/noArrayIndexKey: as above.
                  key={position}
                  className={classNames(
                    "py-1.5 pe-3 align-top",
                    position === 0 ? "min-w-32" : "wrap-normal",
                    position === cells.length - 1 && "digits text-right",
                  )}
                >
                  {cell}
                </td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}

/**
 * The split, the dropped platforms and the warning appear independently of each other. The review
 * time is inside the split's section, so it isn't shown without at least one allocation row.
 */
export function BudgetSplitSection({ output }: { output: JsonObject }) {
  // Entries that aren't objects are dropped here, so the code below can read fields from each row
  // without checking it first.
  const [rows, dropped] = [recordsOf(output.allocation), recordsOf(output.dropped)];
  const [weeks, warning] = [numberOf(output.reviewWeeks), textOf(output.warning)];
  return (
    <>
      {rows.length > 0 && (
        <Section title="The split">
          <Rows
            label="The split"
            rows={rows.map((row) => [nameOf(row), formatDollars(row.monthly), formatShare(row.share)])}
          />
          {weeks !== null && <p className="text-muted">Review after {counted(weeks, "week")}</p>}
        </Section>
      )}
      {dropped.length > 0 && (
        <Section title="Left out">
          <Lines texts={dropped.map((row) => [nameOf(row), textOf(row.reason)].filter(Boolean).join(": "))} />
        </Section>
      )}
      {warning && <p className={WARNING}>{warning}</p>}
    </>
  );
}

export function ConversionActionsSection({ output }: { output: JsonObject }) {
  // Actions without a name are removed before the count in the heading, so the heading and the
  // table agree. Of two entries, one of them nameless, the heading counts 1.
  const actions = recordsOf(output.actions).filter(({ name }) => textOf(name) !== "");
  const dateRange = textOf(output.dateRange);
  // A date range alone is enough for the section: it then reports 0 actions for that period, which
  // differs from having no data.
  if (actions.length === 0 && !dateRange) return null;
  // Rounds to at most two decimals without padding: in an English locale, 3.14159 becomes 3.14 and
  // 5 stays 5. A value that isn't a number leaves its cell empty.
  const figure = (value: unknown) =>
    numberOf(value)?.toLocaleString(undefined, { maximumFractionDigits: 2 }) ?? "";
  return (
    <Section title={`What the account reports (${actions.length} actions)`}>
      {dateRange && <p className="text-muted">Read over {dateRange}.</p>}
      <Rows
        label="What the account reports"
        rows={actions.map(({ name, primary, conversions }) => [
          textOf(name),
          primary === true ? "Primary" : "Secondary",
          figure(conversions),
        ])}
      />
    </Section>
  );
}

export function EmailVolumeSection({ output }: { output: JsonObject }) {
  const { campaigns, flowEmails, worstCasePerSubscriberPerMonth: worst, warnings } = recordOf(output.volume);
  // Each entry holds the text before the number, the number or null, and the text after it.
  const counts = [
    ["Campaigns: ", numberOf(campaigns), ""],
    ["Flow emails: ", numberOf(flowEmails), ""],
    ["Worst case for one subscriber: ", numberOf(worst), " a month"],
  ] as const;
  // Compares with null, so that a count of 0 still gets its line. A worst case of 9 gives "Worst
  // case for one subscriber: 9 a month".
  const lines = counts.flatMap(([before, count, after]) => (count === null ? [] : [before + count + after]));
  const flows = recordsOf(output.flows);
  return (
    <>
      {(lines.length > 0 || textsOf(warnings).length > 0) && (
        <Section title="Volume">
          <Lines texts={lines} />
          <Lines texts={textsOf(warnings)} className={WARNING} />
        </Section>
      )}
      {flows.length > 0 && (
        <Section title="Flows">
          {flows.map(({ label, kind, emails, needs }, at) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: flows never move.
            <div key={at}>
              <p>
                {textOf(label) || textOf(kind)}
                {numberOf(emails) !== null && ` · ${numberOf(emails)} emails`}
              </p>
              {textOf(needs) && <p className="text-muted">{textOf(needs)}</p>}
            </div>
          ))}
        </Section>
      )}
    </>
  );
}
