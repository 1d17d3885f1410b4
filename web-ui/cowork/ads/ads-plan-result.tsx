/*
 * Shows what a planning run has produced: the keywords, the budget advice and the proposed
 * campaigns, with a box for building them. The run's output goes through readSetupPlan, and every
 * section draws on the plan that returns. Sections with a guard disappear when their part of the
 * plan is empty, so a thin plan gives a short page and not a row of bare headings. The component
 * keeps no state of its own; useAdsRun supplies the output.
 */
import { timesText } from "../../../common/ads/format.js";
import { type AdsSetupPlan, readSetupPlan } from "../../../common/ads/setup-plan.js";
import { JobResultFrame } from "../jobs/job-result-frame.js";
import { Section } from "../section.js";
import { BuildPausedBox } from "./build-paused-box.js";
import { formatAdsCurrency } from "./format.js";
import { KeywordTable } from "./keyword-table.js";
import { ListSection, TextList } from "./result-parts.js";
import { SeoPriorityTable } from "./seo-priority-table.js";
import { type AdsRunProps, nameIn, useAdsRun } from "./use-ads-run.js";

export function AdsPlanResult({ item, onClose, onTryAgain }: AdsRunProps) {
  const { live, output } = useAdsRun(item);
  // Read again on each render, so the page follows the output as useAdsRun reports it.
  const plan = readSetupPlan(output);
  const { keywords, rejectedKeywords, conflicts, existing } = plan;
  // The title prefers the account name in the plan. If that is blank, nameIn gets the item's title
  // and the prefix it starts with, so the prefix there has to match the one written in front. The
  // build box and the proposed structure both depend on there being campaigns, so they appear
  // together.
  return (
    <JobResultFrame
      title={`Google Ads build · ${plan.accountName || nameIn(item.title, "Google Ads build · ")}`}
      item={item}
      onClose={onClose}
      live={live}
      onTryAgain={onTryAgain}
      note="It reads the account before proposing anything."
    >
      <Benchmark plan={plan} />
      {keywords.length > 0 && (
        <Section title="Keywords worth buying">
          <KeywordTable label="Keywords worth buying" rows={keywords} />
        </Section>
      )}
      {rejectedKeywords.length > 0 && (
        <Section title="Not worth buying">
          <p className="text-muted">
            As much of the answer as the list above — including keywords that were asked for.
          </p>
          <KeywordTable label="Not worth buying" rows={rejectedKeywords} muted />
        </Section>
      )}
      <ListSection title="What more budget would buy" texts={plan.budgetTiers} />
      <SeoPriorityTable priorities={plan.seoPriorities} />
      {plan.campaigns.length > 0 && <BuildPausedBox item={item} plan={plan} />}
      {conflicts.length > 0 && (
        <section className="flex flex-col gap-2 rounded-card border border-warn/40 p-4">
          <h3 className="font-semibold">Competes with what is already running</h3>
          <TextList texts={conflicts} />
        </section>
      )}
      <ListSection
        title="Already in the account"
        texts={existing.map(
          ({ name, cost, roas }) => `${name} · ${formatAdsCurrency(cost)} · ${timesText(roas)}`,
        )}
      />
      <ProposedStructure plan={plan} />
      <ListSection title="Track before bidding on this" texts={plan.conversionActions} />
      <ListSection title="Build order" texts={plan.buildOrder} isNumbered />
      <ListSection title="Before you spend" texts={plan.notes} />
    </JobResultFrame>
  );
}

/**
 * Lists the yardsticks the plan was made with, leaving out the ones it does not give.
 */
function Benchmark({ plan: { benchmarkBasis, priceBand, structure, phase } }: { plan: AdsSetupPlan }) {
  // Each entry is a label and its text, and the filter looks at the text alone. A plan with just a
  // price band and a phase gives two lines, still in this order.
  const lines = [
    ["Benchmark", benchmarkBasis],
    ["Price band", priceBand],
    ["Structure", structure],
    ["Conversion phase", phase],
  ].filter(([, text]) => text);
  // Without this, a plan with none of the four would show the heading over nothing.
  if (lines.length === 0) return null;
  return (
    <Section title="What this is judged against">
      {lines.map(([label, text]) => (
        <p key={label} className="max-w-[80ch] wrap-anywhere">
          <span className="text-muted">{label}:</span> {text}
        </p>
      ))}
    </Section>
  );
}

/**
 * Shows each campaign as a card with its ad groups inside, in the plan's order. Cards and groups
 * are keyed by position, which holds as long as the lists are not reordered or edited here.
 */
function ProposedStructure({ plan: { campaigns } }: { plan: AdsSetupPlan }) {
  if (campaigns.length === 0) return null;
  // The separator belongs to each detail, not to the name, so a missing one leaves no stray dot. A
  // campaign A with no type and a budget of $30/day reads "A · $30/day".
  return (
    <Section title="Proposed structure">
      {campaigns.map(({ name, type, dailyBudget, rationale, adGroups }, at) => (
        <article
          // biome-ignore lint/suspicious/noArrayIndexKey: two campaigns can have the same name, and none moves.
          key={at}
          className="flex flex-col gap-2 rounded-card border border-hairline p-4 wrap-anywhere"
        >
          <h4>
            <span className="font-semibold">{name}</span>
            {[type, dailyBudget].filter(Boolean).map((text) => (
              <span key={text} className="text-muted">
                {" "}
                · {text}
              </span>
            ))}
          </h4>
          {rationale && <p className="max-w-[80ch]">{rationale}</p>}
          {adGroups.map(({ name: group, keywords, headlines }, position) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: as above.
            <div key={position} className="max-w-[80ch] border-l border-hairline ps-3">
              <p className="font-medium">{group}</p>
              {keywords.length > 0 && <p className="text-muted">{keywords.join(", ")}</p>}
              {headlines.length > 0 && <p className="text-label text-muted">{headlines.join(" · ")}</p>}
            </div>
          ))}
        </article>
      ))}
    </Section>
  );
}
