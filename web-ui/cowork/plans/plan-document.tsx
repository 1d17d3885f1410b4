/*
 * Lays out a finished plan from top to bottom, without state or requests of its own. Optional
 * sections disappear when they have no content, while the summary, positioning and budget keep
 * their headings. The small helpers at the end render nothing for an empty text or list, so most
 * values can be passed to them unchecked. The channels share one entry layout for picture and
 * strategy, and hand in their own facts as children.
 */
import type { ReactNode } from "react";
import type { ChannelPlan, MarketingPlan, PlanOutput } from "../../../common/cowork/plans/marketing-plan.js";
import { CopyButton } from "../../kit/copy-button.js";
import { ExternalLink } from "../../kit/external-link.js";
import { PlanBulletList, PlanSection } from "./plan-section.js";

/**
 * Drops an empty part together with the colon: "Week 1" and "Launch" give "Week 1: Launch", but
 * "Week 1" and "" give just "Week 1".
 */
const joined = (first: string, second: string) => [first, second].filter(Boolean).join(": ");

/** Shows a finished plan. */
export function PlanDocument({ plan }: { plan: PlanOutput }) {
  // The budget may be absent, which is why it is read with `?.` below and its total then shows as
  // "not given".
  const { publishedUrl, heroImageUrl, personas, contentCalendar, budget, kpis, timeline } = plan;
  return (
    <article className="flex flex-col gap-4">
      {publishedUrl && <PublishedAt url={publishedUrl} />}
      {heroImageUrl && <Concept url={heroImageUrl} alt="Hero" />}
      <PlanSection heading="Executive summary">
        <Words>{plan.executiveSummary}</Words>
      </PlanSection>
      <PlanSection heading="Positioning">
        <Words>{plan.positioning}</Words>
      </PlanSection>
      {personas.length > 0 && (
        <PlanSection heading="Personas">
          {personas.map(({ name, description, needs }, index) => (
            <Entry key={keyOf(name, index)} title={name}>
              <Words>{description}</Words>
              {needs && <Words>Needs: {needs}</Words>}
            </Entry>
          ))}
        </PlanSection>
      )}
      <Channels channels={plan.channels} />
      {contentCalendar.length > 0 && (
        <PlanSection heading="Content calendar">
          {contentCalendar.map(({ period, theme, items }, index) => (
            <Entry key={keyOf(period, index)} title={joined(period, theme)}>
              <PlanBulletList items={items} />
            </Entry>
          ))}
        </PlanSection>
      )}
      <PlanSection heading="Budget">
        <Words>Total: {budget?.total || "not given"}</Words>
        {budget?.allocation.map(({ channel, amount, rationale }, index) => (
          <Entry key={keyOf(channel, index)} title={joined(channel, amount)}>
            <Words>{rationale}</Words>
          </Entry>
        ))}
      </PlanSection>
      {kpis.length > 0 && (
        <PlanSection heading="KPIs">
          <PlanBulletList items={kpis.map(({ metric, target }) => joined(metric, target))} />
        </PlanSection>
      )}
      {timeline.length > 0 && (
        <PlanSection heading="Timeline">
          {timeline.map(({ phase, duration, milestones }, index) => (
            <Entry key={keyOf(phase, index)} title={duration ? `${phase} (${duration})` : phase}>
              <PlanBulletList items={milestones} />
            </Entry>
          ))}
        </PlanSection>
      )}
    </article>
  );
}

/** Includes the index, because an agent may give two things the same name. */
const keyOf = (name: string, index: number) => `${index} ${name}`;

/** `client` is set if the published page was made for another client than the plan. */
export function PublishedAt({ url, client }: { url: string; client?: string | null }) {
  // Without a client, whether null, undefined or empty, the neutral wording is used. The address
  // is shown in full and can be copied as it is.
  return (
    <p className="wrap-anywhere">
      {client ? `The page for ${client} is at` : "Published at"}{" "}
      <ExternalLink href={url} className="sentence-link">
        {url}
      </ExternalLink>{" "}
      <CopyButton text={url} label="Copy" size="sm" />
    </p>
  );
}

/**
 * Keeps the line breaks of the text. The check only catches a lone empty value: a label followed
 * by a value arrives as an array, which is truthy even if the value is empty, so such callers must
 * check the value first.
 */
const Words = ({ children }: { children: ReactNode }) =>
  children && <p className="max-w-[80ch] whitespace-pre-line">{children}</p>;

/**
 * The title is one heading level below that of `PlanSection`, so entries belong inside a section.
 */
function Entry({ title, children }: { title: string; children: ReactNode }) {
  return (
    <div className="flex flex-col gap-1">
      <h4 className="font-semibold">{title}</h4>
      {children}
    </div>
  );
}

/**
 * Limits the height but scales the picture to fit, so that nothing of it is cropped.
 */
const Concept = ({ url, alt }: { url: string; alt: string }) => (
  <img src={url} alt={alt} className="max-h-96 w-full rounded-control bg-surface-2 object-contain" />
);

function Channels({ channels: { social, paid, email, seo } }: Pick<MarketingPlan, "channels">) {
  // Without this check, a plan that has no channels would show a section with a heading and
  // nothing below it.
  if (!social && !paid && !email && !seo) return null;
  return (
    <PlanSection heading="Channels">
      {social && (
        <ChannelEntry name="Social" plan={social}>
          <Fact name="Cadence" text={social.cadence} />
          <FactList name="Platforms" items={social.platforms} />
          <FactList name="Sample posts" items={social.samplePosts} />
        </ChannelEntry>
      )}
      {paid && (
        <ChannelEntry name="Paid" plan={paid}>
          <Fact name="Budget split" text={paid.budgetSplit} />
          <FactList name="Placements" items={paid.placements} />
        </ChannelEntry>
      )}
      {email && (
        <ChannelEntry name="Email" plan={email}>
          <Fact name="Cadence" text={email.cadence} />
          <FactList name="Campaigns" items={email.campaigns} />
        </ChannelEntry>
      )}
      {seo && (
        <ChannelEntry name="SEO" plan={seo}>
          <FactList name="Target keywords" items={seo.targetKeywords} />
          <FactList name="Content themes" items={seo.contentThemes} />
        </ChannelEntry>
      )}
    </PlanSection>
  );
}

interface ChannelEntryProps {
  name: string;
  /**
   * Only the picture and the strategy are read from this; whatever is particular to one channel
   * comes in as children.
   */
  plan: ChannelPlan;
  children: ReactNode;
}

/**
 * The name serves as the heading and also in the picture's alternative text, for example "Social
 * concept".
 */
function ChannelEntry({ name, plan: { imageUrl, strategy }, children }: ChannelEntryProps) {
  return (
    <Entry title={name}>
      {imageUrl && <Concept url={imageUrl} alt={`${name} concept`} />}
      <Words>{strategy}</Words>
      {children}
    </Entry>
  );
}

/**
 * Checks the text itself, because `Words` would take the label for content and print "Cadence:"
 * with nothing after it.
 */
const Fact = ({ name, text }: { name: string; text: string }) =>
  text && (
    <Words>
      {name}: {text}
    </Words>
  );

/**
 * The comparison yields false for an empty list, which React skips; a bare length would be printed
 * as 0.
 */
const FactList = ({ name, items }: { name: string; items: readonly string[] }) =>
  items.length > 0 && (
    <>
      <p>{name}:</p>
      <PlanBulletList items={items} />
    </>
  );
