/*
 * Shows a finished conversion audit as a result page: findings in the main view, the account's
 * conversion actions in the sidebar. It holds no state, and leaving or closing is up to the
 * callbacks of the form that renders it.
 */
import { classNames } from "../../kit/class-names.js";
import { ResultPage } from "../results/result-page.js";
import { auditText, type ConversionAudit, conversionsText, kindOf, NOTHING_CHANGED } from "./audit-text.js";

interface ConversionAuditResultProps {
  /** The account's name, or its id if the name is unknown. */
  account: string;
  audit: ConversionAudit;
  /**
   * In the audit form, this clears the kept result, which brings the form back.
   */
  onBack: () => void;
  /**
   * In the audit form, this clears the kept result too, and then closes the dialog.
   */
  onClose: () => void;
}

/**
 * The keys must cover each severity that a finding can have, because the view looks the classes up
 * by it.
 */
const TINTS = {
  high: "border-blocked/40 bg-blocked/10",
  medium: "border-warn/40 bg-warn/10",
  low: "border-hairline",
};

export function ConversionAuditResult({ account, audit, onBack, onClose }: ConversionAuditResultProps) {
  // These `actions` are objects with a name and a conversion figure. A finding's own `actions` are
  // just names, so the view renames them to `concerned` to keep the two apart. An empty
  // `dateRange` leaves out the sentence about the period.
  const { itemId, summary, dateRange, findings, actions } = audit;
  return (
    <ResultPage
      title={`Conversion audit · ${account}`}
      itemId={itemId}
      body={auditText(account, audit)}
      summary={
        <p>
          {summary}
          {dateRange && ` Read over ${dateRange}.`}
        </p>
      }
      sidebar={
        <section className="flex flex-col gap-2">
          <h3 className="font-semibold">What the account reports ({actions.length} actions)</h3>
          {/* biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls, also by keyboard. */}
          <div tabIndex={0} className="max-h-96 overflow-y-auto">
            <table className="w-full text-left text-label">
              <tbody>
                {actions.map((action, at) => (
                  // biome-ignore lint/suspicious/noArrayIndexKey: two actions can have the same name, and none moves.
                  <tr key={at} className="border-t border-hairline align-top">
                    <td className="py-1.5 pe-2 wrap-anywhere">{action.name}</td>
                    <td className="py-1.5 pe-2 text-muted">{kindOf(action)}</td>
                    <td className="digits py-1.5 text-right">{conversionsText(action.conversions)}</td>
                  </tr>
                ))}
              </tbody>
            </table>
          </div>
        </section>
      }
      onBack={onBack}
      backLabel="Another account"
      onClose={onClose}
      view={
        <div className="flex flex-col gap-3">
          {findings.map(({ severity, rule, detail, actions: concerned }) => (
            <article
              key={`${rule} ${concerned.join()}`}
              className={classNames("max-w-[80ch] rounded-card border p-4", TINTS[severity])}
            >
              <p>{detail}</p>
              {concerned.length > 0 && (
                <ul className="mt-2 list-disc ps-5 text-muted">
                  {concerned.map((name) => (
                    <li key={name}>{name}</li>
                  ))}
                </ul>
              )}
            </article>
          ))}
          <p className="max-w-[80ch] text-muted">{NOTHING_CHANGED}</p>
        </div>
      }
    />
  );
}
