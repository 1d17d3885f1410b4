/*
 * Shows the outcome of an account review: a table of campaigns, the changes made, the findings and
 * a recommendation. The item's output is parsed by readReview, and the page and its table both
 * work from that one result. Most parts are left out while their data is empty. The option to send
 * the review on waits for more than data: the run must also have ended without a problem.
 */
import { byCost } from "../../../common/ads/evidence.js";
import { timesText } from "../../../common/ads/format.js";
import { type AdsReviewResult as Review, readReview } from "../../../common/ads/review.js";
import { DataTable } from "../../kit/data-table.js";
import { JobResultFrame } from "../jobs/job-result-frame.js";
import { Section } from "../section.js";
import { formatAdsCurrency } from "./format.js";
import { ListSection } from "./result-parts.js";
import { SendReviewOn } from "./send-review-on.js";
import { type AdsRunProps, nameIn, useAdsRun } from "./use-ads-run.js";

export function AdsReviewResult({ item, onClose, onTryAgain }: AdsRunProps) {
  // isRunning and problem serve one purpose here, which is to hold back SendReviewOn. Campaigns
  // may already be on show while a run is going or after it has failed, and such a review is not
  // offered for sending.
  const { live, output, isRunning, problem } = useAdsRun(item);
  const review = readReview(output);
  const { accountName, lagWarning, campaigns, changes, findings, recommendation, planForAdsTeam } = review;
  // A blank account name in the review falls back to what nameIn finds in the item's title.
  const name = accountName || nameIn(item.title, "Google Ads · ");
  return (
    <JobResultFrame
      title={`Google Ads · ${name}`}
      item={item}
      onClose={onClose}
      live={live}
      onTryAgain={onTryAgain}
      note="It drives a browser through several screens, so this takes minutes."
    >
      {lagWarning && <p className="max-w-[80ch] rounded-card border border-warn/40 p-4">{lagWarning}</p>}
      {campaigns.length > 0 && <CampaignTable review={review} />}
      {changes.length > 0 && (
        <Section title="What changed">
          <ul className="flex max-w-[80ch] flex-col gap-1 wrap-anywhere">
            {changes.map(({ when, who, campaign, change, undoneAfter }, at) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: one change can be made twice, and none moves.
              <li key={at}>
                <span className="text-muted">
                  {when} {who}
                </span>{" "}
                — {campaign}: {change}
                {undoneAfter && <span className="text-warn"> · undone after {undoneAfter}</span>}
              </li>
            ))}
          </ul>
        </Section>
      )}
      <ListSection title="Findings" texts={findings} />
      {recommendation && (
        <Section title="Recommendation">
          <p className="max-w-[80ch] rounded-card border border-accent/40 bg-accent-soft p-4 whitespace-pre-wrap wrap-anywhere">
            {recommendation}
          </p>
        </Section>
      )}
      <ListSection title="For the ads team" texts={planForAdsTeam} isNumbered />
      {!isRunning && !problem && campaigns.length > 0 && <SendReviewOn item={item} />}
    </JobResultFrame>
  );
}

/**
 * Rendered just for a review that has campaigns, which is why the table's text for no rows is
 * blank. The review type is imported as Review because its own name is taken by the component
 * above.
 */
function CampaignTable({ review }: { review: Review }) {
  const { windows, blended, blendedIfPaused, campaigns } = review;
  // The heading names the primary window, the one the table's figures are shown under.
  const { start, end } = windows.primary;
  // Keys are positions given after byCost has ordered the rows, so two campaigns with the same
  // name remain separate rows. The closing sentence needs blendedIfPaused; with A and B in its
  // paused list it begins "Pausing A, B takes the account to".
  return (
    <section className="flex flex-col gap-2">
      <h3 className="flex flex-wrap items-baseline gap-x-3 font-semibold">
        Campaigns · {start} to {end}
        <span className="font-normal text-muted">blended {timesText(blended)}</span>
      </h3>
      <DataTable
        label="Campaigns"
        empty=""
        rows={byCost(campaigns).map((campaign, at) => ({ ...campaign, key: String(at) }))}
        keyOf={({ key }) => key}
        columns={[
          { key: "name", label: "Campaign", cell: ({ name }) => name, className: "wrap-anywhere" },
          { key: "cost", label: "Cost", isNumber: true, cell: ({ cost }) => formatAdsCurrency(cost) },
          {
            key: "value",
            label: "Value",
            isNumber: true,
            cell: ({ conversionValue }) => formatAdsCurrency(conversionValue),
          },
          {
            key: "roas",
            label: "ROAS",
            isNumber: true,
            // The null test has to stay: JavaScript counts null as less than 1, so an unknown ROAS
            // would be marked as a loss. A ROAS of 0.8 is marked, while exactly 1 is not.
            cell: ({ roas }) => (
              <span className={roas !== null && roas < 1 ? "text-blocked" : undefined}>
                {timesText(roas)}
              </span>
            ),
          },
        ]}
      />
      {blendedIfPaused && (
        <p className="wrap-anywhere">
          Pausing {blendedIfPaused.paused.join(", ")} takes the account to {timesText(blendedIfPaused.roas)}{" "}
          blended.
        </p>
      )}
    </section>
  );
}
