/*
 * Renders the fields of a proposal and passes what the user types to the draft. Each section reads
 * its own part of the form through usePart, shows it in text fields or row lists, and gives
 * draft.edit a full replacement for that part. The sections hold no state themselves: a typed
 * letter goes into the draft and comes back from there as the new value. Storing, retrying and
 * choosing between two versions are left to the draft.
 */
import type { ReactNode } from "react";
import { Field } from "../../kit/field.js";
import { Input, Textarea } from "../../kit/input.js";
import { useKeptState } from "../../shell/kept-state.js";
import type { IntakeDraft } from "./intake-draft.js";
import { EMPTY_FORM, type IntakeForm } from "./intake-form.js";
import { NumberedSectionHeading } from "./numbered-section-heading.js";
import { type Column, RowListEditor } from "./row-list-editor.js";

interface SectionProps {
  draft: IntakeDraft;
}

/** Returns one part of the form, and renders again only when that part changes. */
function usePart<Name extends keyof IntakeForm>(draft: IntakeDraft, name: Name): IntakeForm[Name] {
  // The form is null until the stored draft has been read, so the shared EMPTY_FORM stands in and
  // a section never has to handle null. Rendering by part works because draft.edit copies only the
  // top level of the form: after an edit to the market, the overview is still the same object.
  return useKeptState(draft, ({ form }) => (form ?? EMPTY_FORM)[name]);
}

/** The form of a proposal, in the order in which the client reads it. */
export function IntakeSections({ draft }: SectionProps) {
  // The numbers are plain text in the headings, so a section that is added or moved here means
  // renumbering the later ones by hand. The client's name comes first, without a number.
  return (
    <>
      <Client draft={draft} />
      <Section n="01 . Overview" title="Campaign overview">
        <Overview draft={draft} />
      </Section>
      <Section n="02 . Market" title="Competitive context">
        <Market draft={draft} />
      </Section>
      <Section n="03 . Audience" title="Who we are reaching">
        <Audience draft={draft} />
      </Section>
      <Section n="04 . Packages" title="Good, better, best">
        <Packages draft={draft} />
      </Section>
      <Section n="05 . A La Carte" title="Add-ons">
        <AddOns draft={draft} />
      </Section>
      <Section n="06 . Timelines" title="How it rolls out">
        <Timelines draft={draft} />
      </Section>
      <Section n="07 . Strategy" title="The media plan">
        <Strategy draft={draft} />
      </Section>
      <Section n="08 . Creative" title="Creative approach">
        <Creative draft={draft} />
      </Section>
    </>
  );
}

function Section({ n, title, children }: { n: string; title: string; children: ReactNode }) {
  // The label gives the section an accessible name, with the same words as the visible heading.
  return (
    <section aria-label={title} className="flex min-w-0 flex-col gap-4">
      <NumberedSectionHeading n={n} title={title} />
      {children}
    </section>
  );
}

interface TextProps {
  label: string;
  placeholder: string;
  /**
   * Makes the field a Textarea with this many rows. Without it, the field is a single-line Input.
   */
  rows?: number;
  value: string;
  onChange: (text: string) => void;
}

function Text({ label, placeholder, rows, value, onChange }: TextProps) {
  const control = {
    placeholder,
    value,
    // The event type names only the part that both controls have in common, so the same props fit
    // Input and Textarea. Callers get the bare text instead of the event.
    onChange: ({ target }: { target: { value: string } }) => onChange(target.value),
  };
  return <Field label={label}>{rows ? <Textarea rows={rows} {...control} /> : <Input {...control} />}</Field>;
}

/** Shows a list with its own label. */
function Named({ name, children }: { name: string; children: ReactNode }) {
  // A label belongs to one control, but a list of rows has many, so a fieldset with a legend names
  // the whole group.
  return (
    <fieldset className="min-w-0">
      <legend className="mb-1.5 text-label font-medium text-muted">{name}</legend>
      {children}
    </fieldset>
  );
}

/**
 * This part of the form is a plain string, so the new text replaces it whole, with nothing to
 * copy.
 */
function Client({ draft }: SectionProps) {
  const client = usePart(draft, "client");
  return (
    <Text
      label="Client"
      placeholder="e.g. Lakeside Credit Union"
      value={client}
      onChange={(text) => draft.edit({ client: text })}
    />
  );
}

/**
 * Locations stay one text while the user types, and proposalOf splits them at line breaks,
 * dropping blank lines. "120 Main Street, Springfield" therefore stays one location despite its
 * comma.
 */
function Overview({ draft }: SectionProps) {
  const overview = usePart(draft, "overview");
  // Builds the value and the handler for one field. draft.edit merges only whole parts, so the
  // handler copies the rest of the overview: without that, typing a launch date would drop the
  // promotion, the narrative and the other fields.
  const control = (field: keyof IntakeForm["overview"]) => ({
    value: overview[field],
    onChange: (text: string) => draft.edit({ overview: { ...overview, [field]: text } }),
  });
  return (
    <>
      <Text label="Promotion" placeholder="e.g. Exclusive promotional CD rate" {...control("promotion")} />
      <Text label="Eligibility" placeholder="e.g. New and current members" {...control("eligibility")} />
      <Text
        label="Locations (one per line)"
        placeholder="120 Main Street, Springfield"
        rows={2}
        {...control("locations")}
      />
      <div className="grid gap-4 sm:grid-cols-2">
        <Text label="Launch date" placeholder="Monday, August 3, 2026" {...control("launchDate")} />
        <Text
          label="Promotional window"
          placeholder="6, 8, and 12-week flights"
          {...control("promotionalWindow")}
        />
      </div>
      <Text
        label="Narrative (rough notes; AI will polish)"
        placeholder="What is this campaign, in plain words"
        rows={3}
        {...control("narrative")}
      />
    </>
  );
}

/**
 * Passed to the editor as its blank row. Its keys also type the columns below, so a column for a
 * field that the row lacks doesn't compile.
 */
const competitor = { name: "", term: "", rate: "", min: "", notes: "" };
const competitorColumns: Column<keyof typeof competitor>[] = [
  { key: "name", ph: "Competitor", wide: true },
  { key: "term", ph: "Term" },
  { key: "rate", ph: "Rate" },
  { key: "min", ph: "Min" },
  { key: "notes", ph: "Notes", wide: true },
];

/**
 * The narrative and the competitors share one part of the form, so each handler copies the market
 * and replaces only its own half.
 */
function Market({ draft }: SectionProps) {
  const market = usePart(draft, "market");
  return (
    <>
      <Text
        label="Narrative"
        placeholder="The competitive landscape, in rough notes"
        rows={2}
        value={market.narrative}
        onChange={(narrative) => draft.edit({ market: { ...market, narrative } })}
      />
      <Named name="Competitors">
        <RowListEditor
          rows={market.competitors}
          cols={competitorColumns}
          blank={competitor}
          onChange={(competitors) => draft.edit({ market: { ...market, competitors } })}
        />
      </Named>
    </>
  );
}

const segment = { name: "", description: "", why: "" };
const segmentColumns: Column<keyof typeof segment>[] = [
  { key: "name", ph: "Segment" },
  { key: "description", ph: "Description", wide: true },
  { key: "why", ph: "Why them", wide: true },
];

/**
 * The segments are the only field of this part, so the handler builds it anew. A further field in
 * the audience would have to be copied along, as the market does it.
 */
function Audience({ draft }: SectionProps) {
  const { segments } = usePart(draft, "audience");
  return (
    <Named name="Segments">
      <RowListEditor
        rows={segments}
        cols={segmentColumns}
        blank={segment}
        onChange={(rows) => draft.edit({ audience: { segments: rows } })}
      />
    </Named>
  );
}

/**
 * The inclusions are one text here, but a list in the stored proposal. proposalOf splits them at
 * commas, except at a comma between two digits: "$2,500 media credit, signage" becomes "$2,500
 * media credit" and "signage", while "10,20" stays one entry.
 */
const offered = { name: "", price: "", summary: "", inclusions: "" };
const packageColumns: Column<keyof typeof offered>[] = [
  { key: "name", ph: "Package" },
  { key: "price", ph: "Price" },
  { key: "summary", ph: "Summary", wide: true },
  { key: "inclusions", ph: "Includes (comma-separated)", wide: true },
];

/**
 * The part is the list itself, so the rows from the editor replace it directly.
 */
function Packages({ draft }: SectionProps) {
  return (
    <RowListEditor
      rows={usePart(draft, "packages")}
      cols={packageColumns}
      blank={offered}
      noun="package"
      onChange={(packages) => draft.edit({ packages })}
    />
  );
}

const addOn = { name: "", price: "", description: "" };
const addOnColumns: Column<keyof typeof addOn>[] = [
  { key: "name", ph: "Item" },
  { key: "price", ph: "Price" },
  { key: "description", ph: "Description", wide: true },
];

function AddOns({ draft }: SectionProps) {
  return (
    <RowListEditor
      rows={usePart(draft, "aLaCarte")}
      cols={addOnColumns}
      blank={addOn}
      onChange={(aLaCarte) => draft.edit({ aLaCarte })}
    />
  );
}

/**
 * Milestones are typed as one text and split at commas by the same rule as the inclusions of a
 * package.
 */
const phase = { phase: "", dates: "", milestones: "" };
const phaseColumns: Column<keyof typeof phase>[] = [
  { key: "phase", ph: "Phase" },
  { key: "dates", ph: "Dates" },
  { key: "milestones", ph: "Milestones (comma-separated)", wide: true },
];

function Timelines({ draft }: SectionProps) {
  return (
    <RowListEditor
      rows={usePart(draft, "timelines")}
      cols={phaseColumns}
      blank={phase}
      noun="phase"
      onChange={(timelines) => draft.edit({ timelines })}
    />
  );
}

const channel = { channel: "", role: "", budget: "", kpi: "" };
const channelColumns: Column<keyof typeof channel>[] = [
  { key: "channel", ph: "Channel" },
  { key: "role", ph: "Role", wide: true },
  { key: "budget", ph: "Budget" },
  { key: "kpi", ph: "KPI" },
];

/**
 * Works like the market: both handlers copy the strategy, so that typing in the narrative keeps
 * the channels and the other way round.
 */
function Strategy({ draft }: SectionProps) {
  const strategy = usePart(draft, "strategy");
  return (
    <>
      <Text
        label="Narrative"
        placeholder="The strategy, in rough notes"
        rows={2}
        value={strategy.narrative}
        onChange={(narrative) => draft.edit({ strategy: { ...strategy, narrative } })}
      />
      <Named name="Channels">
        <RowListEditor
          rows={strategy.channels}
          cols={channelColumns}
          blank={channel}
          onChange={(channels) => draft.edit({ strategy: { ...strategy, channels } })}
        />
      </Named>
    </>
  );
}

/**
 * The approach is the only field of this part, so nothing else has to be copied.
 */
function Creative({ draft }: SectionProps) {
  const { approach } = usePart(draft, "creative");
  return (
    <Text
      label="Approach"
      placeholder="The creative direction, in rough notes"
      rows={2}
      value={approach}
      onChange={(text) => draft.edit({ creative: { approach: text } })}
    />
  );
}
