/*
 * Shows the organization's own brand for reading only, with a link to the place where it is
 * edited. The brand row is read once and laid out as groups of labels and values, where a missing
 * value is spelled out instead of leaving a gap. Below the groups, a line that is polled on its
 * own tells what became of the brand guide on this machine. It updates without reading the brand
 * again.
 */
import type { ReactNode } from "react";
import type { OrgBrandRow } from "../../../common/records/brand.js";
import { ExternalLink } from "../../kit/external-link.js";
import { cloudRead, rpc } from "../../kit/rpc.js";
import { ReadState } from "../../shell/read-state.js";
import { SettingsSection } from "../dialog/settings-section.js";
import { colorText, withReason, writeBackText } from "./brand-texts.js";

/**
 * Within 30 seconds, opening the view again uses the cached brand without a new request.
 */
const FRESH_MS = 30_000;
/**
 * Repeated while the view is mounted, so a change of the status shows up within about three
 * seconds and the time of the reply.
 */
const WRITE_BACK_POLL_MS = 3_000;

/** Shows the organization's own brand. It can only be edited in Quellan. */
export default function OrgBrandView() {
  const brand = rpc.brand.org.useQuery(undefined, { ...cloudRead, staleTime: FRESH_MS });
  // The address is never considered stale, so one successful read is enough while it stays cached.
  // The link is left out until then.
  const url = rpc.brand.quellanOrganizationUrl.useQuery(undefined, { staleTime: Number.POSITIVE_INFINITY });
  return (
    <SettingsSection
      title="Your organization's brand"
      hint="What goes on the documents, proposals and client emails your team produces. Your clients' brands are under Client brands. It is edited in Quellan."
      action={
        url.data && (
          <ExternalLink className="sentence-link" href={url.data}>
            Edit in Quellan
          </ExternalLink>
        )
      }
    >
      <ReadState query={brand} failure={(sentence) => withReason("Could not load the brand", sentence)}>
        {(row) =>
          row ? (
            <OrgBrand row={row} />
          ) : (
            <p className="text-muted">
              No brand set. Everything your team produces comes out unbranded until an admin sets one in
              Quellan.
            </p>
          )
        }
      </ReadState>
    </SettingsSection>
  );
}

/**
 * Lays out a brand that exists; the parent handles a missing one. Any send policy other than
 * "send_allowed" is shown as drafts only, so an unset policy reads as the stricter one.
 */
function OrgBrand({ row }: { row: OrgBrandRow }) {
  // May be missing as a whole. The optional chaining below then passes undefined, and each voice
  // entry shows its text for an unset value.
  const { voice } = row;
  // Only chooses the word in the logo text, and matters only if `has_logo` is set.
  const isSvg = row.logo_type === "image/svg+xml";
  return (
    <>
      <Pairs>
        <Pair label="Company name" value={row.company_name} />
        <Pair label="Short name" value={row.short_name} />
        <Pair label="Legal name" value={row.legal_name} />
        <Pair label="Note about the name" value={row.name_note} />
        <Pair label="Tagline" value={row.tagline} />
        <Pair label="Site" value={row.site_url} />
        <Pair label="Primary colour" value={colorText(row.primary_color, row.primary_color_name)} />
        <Pair label="Secondary colour" value={colorText(row.secondary_color, row.secondary_color_name)} />
        <Pair label="Document font" value={row.document_font} />
        <Pair label="Founded" value={row.founded_year?.toString()} />
        <Pair label="Founding note" value={row.founded_note} />
      </Pairs>
      <Group title="Voice">
        <Pair label="Tone" value={voice?.tone} />
        <ListPair label="Banned words" items={voice?.bannedWords} />
        <ListPair label="Banned phrases" items={voice?.bannedPhrases} />
        <ListPair label="Rules" items={voice?.rules} />
      </Group>
      <Group title="Brand files">
        <Pair
          label="Brand guide"
          value={row.guide_yaml?.trim() ? "A brand guide is set." : "No brand guide yet."}
        />
        <Pair
          label="Logo"
          value={row.has_logo ? `A logo is set (${isSvg ? "SVG" : "PNG"}).` : "No logo yet."}
        />
        <Pair
          label="Email template"
          value={row.has_email_template ? "An email template is set." : "No email template yet."}
        />
      </Group>
      <Group title="Email">
        <Pair
          label="Send policy"
          value={
            row.email_send_policy === "send_allowed"
              ? "Sessions may send email for your organization."
              : "Drafts only. Sessions write drafts and never send."
          }
        />
      </Group>
      <BrandWriteBackStatus />
    </>
  );
}

/**
 * Renders nothing while there is no status, and nothing for a status that `writeBackText` answers
 * with null, so no empty paragraph takes up space. Because only `data` is used, a failed read
 * shows no error here.
 */
function BrandWriteBackStatus() {
  const status = rpc.brand.writeBackStatus.useQuery(undefined, { refetchInterval: WRITE_BACK_POLL_MS }).data;
  const text = status && writeBackText(status);
  return text ? <p className="max-w-[75ch] text-muted wrap-anywhere">{text}</p> : null;
}

/**
 * Each group has a list of its own. The fixed width of the label column in `Pairs` keeps the
 * values aligned from group to group.
 */
function Group({ title, children }: { title: string; children: ReactNode }) {
  return (
    <div>
      <h5 className="mb-2 font-semibold">{title}</h5>
      <Pairs>{children}</Pairs>
    </div>
  );
}

/**
 * The labels and values must be the grid's direct items to fall into its two columns. This is why
 * `Pair` and `ListPair` wrap theirs in an element with `contents`, which makes no box of its own.
 * On narrow screens there is one column, and the value stands below its label.
 */
function Pairs({ children }: { children: ReactNode }) {
  return (
    <dl className="grid items-baseline gap-x-6 gap-y-0.5 sm:gap-y-2 sm:grid-cols-[11rem_1fr]">{children}</dl>
  );
}

/**
 * Text made only of spaces counts as unset: "  " is trimmed to an empty string, so the faint "Not
 * set." appears. The class and the text use the same test and must stay in step.
 */
function Pair({ label, value }: { label: string; value: string | null | undefined }) {
  return (
    <div className="contents">
      <dt className="text-muted">{label}</dt>
      <dd className={value?.trim() ? "mb-2 wrap-anywhere sm:mb-0" : "mb-2 text-faint sm:mb-0"}>
        {value?.trim() || "Not set."}
      </dd>
    </div>
  );
}

/**
 * A missing list is treated like an empty one. The `Set` drops repeated items and keeps the first
 * of each, so ["a", "b", "a"] shows a and b. The item's text is the React key, which has to be
 * unique within the list.
 */
function ListPair({ label, items = [] }: { label: string; items?: readonly string[] }) {
  return (
    <div className="contents">
      <dt className="text-muted">{label}</dt>
      <dd className="mb-2 sm:mb-0">
        {items.length > 0 ? (
          <ul className="flex flex-wrap gap-1.5">
            {[...new Set(items)].map((item) => (
              <li key={item} className="rounded-control bg-surface-2 px-2 py-0.5 wrap-anywhere">
                {item}
              </li>
            ))}
          </ul>
        ) : (
          <span className="text-faint">None set.</span>
        )}
      </dd>
    </div>
  );
}
